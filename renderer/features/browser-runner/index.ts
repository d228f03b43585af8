/** What others take of the browser runner. */
export {
  ApplicationPreviewError,
  createApplicationPreviewHost,
  type ApplicationPreview,
  type ApplicationPreviewHost,
} from './application-preview-host.ts'
export { createDirectoryPreviewBundle } from './directory-preview-bundle.ts'
export {
  newPreviewSession,
  verifyPreviewBundle,
  type PreviewBundle,
  type PreviewFile,
  type ReadPreviewFile,
} from './preview-bundle.ts'
export { SITE_RUNNER } from './site-runner.ts'
