/*
 * Checks the root of a presentation and makes a preview from it that can go on reading slides
 * after the function has returned. For that it retains the conversation separately and ties its
 * reads to one controller, which dispose aborts. A native manifest may be larger and has no limit
 * in total; an editable one must keep to a budget and have 1 to 120 pages. On failure the retained
 * conversation is given back at once; on success the caller has to call dispose.
 */
import { sameContentRef } from '@quillstead/artifact-contract/content-ref'
import {
  isEditablePresentationManifest,
  parseRuntimeEditablePresentationManifest,
} from '@quillstead/artifact-contract/editable-presentation-manifest'
import { isRuntimeOfficePresentationManifest } from '@quillstead/artifact-contract/native-presentation-manifest'
import type { ContentRef } from '@quillstead/types/product-record'
import type { ProjectedArtifact } from '@quillstead/types/projection'
import type { PresentationPreview } from '../../../artifacts/model/presentation-record.ts'
import type { PreviewArtifact } from '../../../artifacts/model/preview-artifact.ts'
import { presentationPreviewFromRecord } from '../../../artifacts/presentation/preview-from-record.ts'
import { readPresentationRoot } from '../../../artifacts/reading/presentation-reading.ts'
import type { SharedConversationRead } from '../hosted/files/shared-project-history.ts'
import { isCurrentArtifact, type RetainingPort } from './shared-application-preview.ts'

export interface SharedPresentationPreview {
  preview: PresentationPreview
  dispose: () => void
}

const MIB = 1024 * 1024
const MAX_NATIVE_ROOT_BYTES = 2 * MIB
const MAX_ROOT_BYTES = MIB
const MAX_PAGES = 120
/** Of a presentation that isn't read page by page. */
const MAX_ALL_BYTES = 128 * MIB

/** A presentation of a shared conversation. It reads its slides while somebody looks at them, until it is disposed. */
export async function readSharedPresentationPreview(
  port: RetainingPort,
  read: SharedConversationRead,
  artifact: ProjectedArtifact,
  rootBytes: Uint8Array,
  signal: AbortSignal,
): Promise<SharedPresentationPreview> {
  signal.throwIfAborted()
  const { current_content_ref: root, current_dependency_refs: dependencies, kind } = artifact
  const isWhole = rootBytes.length <= MAX_NATIVE_ROOT_BYTES && String(rootBytes.length) === root.byte_length
  ensure(kind === 'presentation' && isWhole && isCurrentArtifact(read, artifact))
  const manifest: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(rootBytes))
  const isNative = isRuntimeOfficePresentationManifest(manifest)
  // Infinity stays Infinity whatever is subtracted, so a native presentation never runs out.
  // Otherwise a root of 1 MiB leaves 127 MiB for everything read later, repeated reads included.
  let budget = isNative ? Number.POSITIVE_INFINITY : MAX_ALL_BYTES - rootBytes.length
  if (!isNative) {
    // The first check let up to 2 MiB through, because the kind of manifest is known only after
    // parsing.
    ensure(rootBytes.length <= MAX_ROOT_BYTES)
    ensureEditable(manifest, artifact)
  }

  // The conversation's own read is closed once all is there, and slides are read later.
  const retained = port.retainConversation(read)
  const life = new AbortController()
  // Can run twice, when an abort is followed by the catch below; aborting the controller again
  // does nothing.
  const dispose = () => {
    life.abort(new DOMException('The presentation is closed', 'AbortError'))
    retained.close()
  }
  // The budget is charged before the read starts, so reads running side by side can't overspend it
  // together.
  const readOwn = async (content: ContentRef, wanted?: AbortSignal) => {
    budget -= Number(content.byte_length)
    ensure(dependencies.some((dependency) => sameContentRef(dependency, content)) && budget >= 0)
    const bytes = await port.readContent(
      retained,
      content,
      wanted ? AbortSignal.any([life.signal, wanted]) : life.signal,
    )
    ensure(String(bytes.length) === content.byte_length)
    return bytes as Uint8Array<ArrayBuffer>
  }
  // Nothing is awaited between the first abort check and this line, so an abort can't slip by
  // before the listener exists.
  signal.addEventListener('abort', dispose, { once: true })
  try {
    // Slides are read after this function returns, when the caller may have zeroed its own bytes.
    const own = Uint8Array.from(rootBytes)
    const { presentation } = await readPresentationRoot(shownArtifact(artifact), root, own, readOwn, life.signal)
    signal.throwIfAborted()
    ensure(presentation)
    return { preview: presentationPreviewFromRecord(presentation), dispose }
  } catch (error) {
    dispose()
    throw error
  } finally {
    // From here on the caller's signal no longer ends the presentation; only dispose does.
    signal.removeEventListener('abort', dispose)
  }
}

/** Lists of pictures on the web are refused: they would tell strangers who looks at them. */
function ensureEditable(value: unknown, { artifact_id, current_version }: ProjectedArtifact): void {
  ensure(isEditablePresentationManifest(value))
  const { previews, htmlDelivery } = parseRuntimeEditablePresentationManifest(value)
  ensure(previews.length > 0 && previews.length <= MAX_PAGES)
  // The delivery is optional, but one that names another artifact or version is refused.
  ensure(!htmlDelivery || (htmlDelivery.artifactId === artifact_id && htmlDelivery.artifactVersion === current_version))
}

function shownArtifact(artifact: ProjectedArtifact): PreviewArtifact {
  // The update time also serves as the creation time.
  const { artifact_id: id, title, updated_at: updatedAt, current_content_ref: root } = artifact
  return {
    id,
    workspaceId: '',
    kind: 'file',
    title,
    path: '',
    mimeType: root.media_type,
    size: Number(root.byte_length),
    availability: 'available',
    source: 'agent-runtime',
    backing: 'runtime',
    createdAt: updatedAt,
    updatedAt,
    runtimeVersion: artifact.current_version,
    runtimeContentRef: root,
    runtimeDependencyRefs: artifact.current_dependency_refs,
  }
}

function ensure(condition: unknown): asserts condition {
  if (!condition) throw new Error('SHARED_PRESENTATION_PREVIEW_INVALID')
}
