/** What others take of the browser runner. */
export type { ApplicationPreview, ApplicationPreviewHost } from './application-preview-host.ts'
export {
  newPreviewSession,
  verifyPreviewBundle,
  type PreviewBundle,
  type PreviewFile,
  type ReadPreviewFile,
} from './preview-bundle.ts'
