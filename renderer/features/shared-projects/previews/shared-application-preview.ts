/*
 * Turns the root document of a web application into a bundle that a preview host can open. The
 * root names a source tree and a site bundle; both are read and checked against each other before
 * a file of the site is fetched. Sizes are counted from the declared lengths first and compared
 * with what arrives later, and one failure stops the other reads and zeroes the bytes gathered so
 * far. A caller that already holds the conversation and the root can prepare the bundle itself;
 * otherwise the opening function retains the conversation, reads the root and hands the result to
 * the host.
 */
import { sameContentRef } from '@quillstead/artifact-contract/content-ref'
import { normalizeMediaType } from '@quillstead/artifact-contract/media-types'
import type { FileContentDescriptor } from '@quillstead/types/file-reference'
import type { ContentRef } from '@quillstead/types/product-record'
import type { ProjectedArtifact } from '@quillstead/types/projection'
import { translate } from '../../../shell/text/translate.ts'
import {
  type ApplicationPreview,
  type ApplicationPreviewHost,
  newPreviewSession,
  type PreviewBundle,
  type PreviewFile,
  verifyPreviewBundle,
} from '../../browser-runner/index.ts'
import type { SharedProjectConnection } from '../hosted/session/shared-project-connection.ts'
import type { SharedConversationRead } from '../hosted/files/shared-project-history.ts'
import {
  parseWebProjectDocument,
  parseWebProjectSiteBundle,
  parseWebProjectSourceTree,
  verifyWebProjectClosure,
  type WebProjectDocument,
  type WebProjectSiteBundle,
} from '../hosted/sites/web-project-documents.ts'

export type { ApplicationPreview, ApplicationPreviewHost }

export type ContentPort = Pick<SharedProjectConnection, 'readContent'>
export type RetainingPort = Pick<SharedProjectConnection, 'readContent' | 'retainConversation'>

/** The message of the error of an application that isn't built yet. */
export const APPLICATION_NOT_READY = 'SHARED_APPLICATION_PREVIEW_NOT_READY'

const WEB_PROJECT_MEDIA_TYPE = 'application/vnd.quillstead.web-application+json'
const MAX_DEPENDENCIES = 512
const MIB = 1024 * 1024
const MAX_DOCUMENT_BYTES = MIB
const MAX_SITE_FILE_BYTES = 20 * MIB
const MAX_ALL_BYTES = 100 * MIB
const MAX_READS_AT_ONCE = 3
const LIFETIME_MS = 600_000

/** Opens an application of a shared conversation in a frame of its own. */
export async function openSharedApplicationPreview(
  port: RetainingPort,
  read: SharedConversationRead,
  { artifact_origin: origin, primary }: Pick<FileContentDescriptor, 'artifact_origin' | 'primary'>,
  host: ApplicationPreviewHost,
  signal: AbortSignal,
): Promise<ApplicationPreview> {
  const artifact = read.snapshot.artifacts.find(
    ({ artifact_id, kind, current_version, current_content_ref: content }) => {
      // Without an origin the comparison of ids fails first, so origin.version is never reached on
      // undefined.
      const isNamed =
        kind === 'application' && artifact_id === origin?.artifact_id && current_version === origin.version
      return isNamed && content.content_id === primary.content_id && content.sha256 === primary.sha256
    },
  )
  if (!artifact) throw new Error(translate('sharedProject.applicationChanged', {}, '应用文件版本已经变化'))
  const retained = port.retainConversation(read)
  try {
    const document = await port.readContent(retained, artifact.current_content_ref, signal)
    try {
      const bundle = await prepareSharedApplicationPreview(port, retained, artifact, document, signal)
      // Awaited here, so that the document is zeroed and the conversation closed only after the
      // host has answered.
      return await host.open(bundle, signal)
    } finally {
      document.fill(0)
    }
  } finally {
    retained.close()
  }
}

/** Puts a site together from contents of the conversation, once all that it consists of agrees. */
export async function prepareSharedApplicationPreview(
  port: ContentPort,
  read: SharedConversationRead,
  artifact: ProjectedArtifact,
  documentBytes: Uint8Array,
  signal: AbortSignal,
): Promise<PreviewBundle> {
  signal.throwIfAborted()
  const { current_content_ref: root, current_dependency_refs: dependencies } = artifact
  // All of this is checked before the JSON is parsed. byte_length is a decimal string, hence the
  // comparison as text.
  const isWhole =
    isCurrentArtifact(read, artifact) &&
    artifact.kind === 'application' &&
    normalizeMediaType(root.media_type) === WEB_PROJECT_MEDIA_TYPE &&
    documentBytes.length <= MAX_DOCUMENT_BYTES &&
    String(documentBytes.length) === root.byte_length &&
    dependencies.length <= MAX_DEPENDENCIES
  ensure(isWhole)
  const document = parseWebProjectDocument(parseJson(documentBytes))
  const { siteBundleRef, sourceTreeRef } = document
  // Has a message of its own, so that callers can tell an application without a finished build
  // from a broken one.
  if (document.build.status !== 'ready' || !siteBundleRef) throw new Error(APPLICATION_NOT_READY)

  let total = documentBytes.length
  // Counts declared lengths before the content is fetched. Five files of 20 MiB each pass the
  // limit per file, but together with the documents they exceed 100 MiB, so the fifth is refused.
  // An empty content, or a length that is no number, is refused too.
  const admit = (content: ContentRef, limit: number) => {
    const length = Number(content.byte_length)
    total += length
    const isDeclared = dependencies.some((dependency) => sameContentRef(dependency, content))
    ensure(length > 0 && length <= limit && isDeclared && total <= MAX_ALL_BYTES)
  }
  // Promise.all rejects at the first failure but doesn't stop the other reads; aborting this
  // controller does.
  const failing = new AbortController()
  const life = AbortSignal.any([signal, failing.signal])
  const readExactly = async (content: ContentRef) => {
    life.throwIfAborted()
    const bytes = await port.readContent(read, content, life)
    ensure(String(bytes.length) === content.byte_length)
    return bytes
  }
  const readManifest = async (content: ContentRef) => {
    const bytes = await readExactly(content)
    try {
      return parseJson(bytes)
    } finally {
      bytes.fill(0)
    }
  }

  const files: PreviewFile[] = []
  try {
    admit(sourceTreeRef, MAX_DOCUMENT_BYTES)
    admit(siteBundleRef, MAX_DOCUMENT_BYTES)
    const [sourceTree, siteBundle] = await Promise.all([
      readManifest(sourceTreeRef).then(parseWebProjectSourceTree),
      readManifest(siteBundleRef).then(parseWebProjectSiteBundle),
    ])
    verifyWebProjectClosure({ document, sourceTree, siteBundle, rootContentRef: root, dependencyRefs: dependencies })
    for (const { contentRef } of siteBundle.files) admit(contentRef, MAX_SITE_FILE_BYTES)

    // One iterator is shared by three loops, so each file is taken once. Of five files, 0, 1 and 2
    // start together, and whichever loop is done first takes 3.
    const waiting = siteBundle.files.entries()
    const readNext = async () => {
      for (const [index, { path, mediaType, contentRef }] of waiting) {
        const bytes = await readExactly(contentRef)
        // The index keeps the order of the site bundle, whichever read ends first. The copy
        // belongs to the preview, so the buffer that was read can be zeroed.
        files[index] = { path, mediaType, sha256: contentRef.sha256, byteLength: bytes.length, bytes: bytes.slice() }
        bytes.fill(0)
      }
    }
    await Promise.all(Array.from({ length: MAX_READS_AT_ONCE }, readNext))
    const bundle = bundleOf(siteBundle, document.previewProfile, files)
    await verifyPreviewBundle(bundle)
    // The caller may have given up during the verification; throwing here still passes through the
    // cleanup below.
    signal.throwIfAborted()
    return bundle
  } catch (error) {
    failing.abort(error)
    // After a failure the array can have holes where reads hadn't finished, hence the optional
    // access.
    for (const file of files) file?.bytes?.fill(0)
    throw error
  }
}

/** Whether that version is the one which the conversation shows. */
export function isCurrentArtifact({ snapshot }: SharedConversationRead, wanted: ProjectedArtifact): boolean {
  return snapshot.artifacts.some(
    ({ artifact_id, current_version, kind, current_content_ref }) =>
      artifact_id === wanted.artifact_id &&
      current_version === wanted.current_version &&
      kind === wanted.kind &&
      sameContentRef(current_content_ref, wanted.current_content_ref),
  )
}

/**
 * Any profile other than static_safe becomes interactive-isolated. A spa site that names no
 * fallback gets its entrypoint instead: with index.html as entrypoint, the fallback is index.html.
 */
function bundleOf(
  site: WebProjectSiteBundle,
  profile: WebProjectDocument['previewProfile'],
  files: readonly PreviewFile[],
): PreviewBundle {
  const { entrypoint, routing, sourceRevisionHash } = site
  return {
    ...newPreviewSession(LIFETIME_MS),
    entrypoint,
    sourceRevisionHash,
    previewProfile: profile === 'static_safe' ? 'static-safe' : 'interactive-isolated',
    routing:
      routing.mode === 'spa' ? { mode: 'spa', fallback: routing.fallback ?? entrypoint } : { mode: 'multi-page' },
    files,
  }
}

function parseJson(bytes: Uint8Array): unknown {
  // With fatal set, malformed UTF-8 throws instead of turning into replacement characters.
  return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
}

function ensure(condition: unknown): asserts condition {
  if (!condition) throw new Error('SHARED_APPLICATION_PREVIEW_INVALID')
}
