/*
 * Finds the file behind an artifact whose stored content is merely a JSON description.
 * `resolveArtifactFile` chooses by media type and kind: a note is turned into Markdown in memory,
 * while presentations and images first yield a reference whose bytes are then fetched through the
 * caller's `read`. Null tells the caller that there is nothing to resolve; a broken presentation
 * or image manifest throws an `AgentRuntimeDeviceCommandError` instead.
 */
import { isJsonMediaType } from '@quillstead/artifact-contract/media-types'
import type { ProductArtifact } from '@quillstead/types/artifacts'
import { sha256Hex } from '@quillstead/types/digests'
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import type { ContentRef } from '@quillstead/types/product-record'
import { trimmedText } from '@quillstead/types/untested-values'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { AgentRuntimeDeviceCommandError } from './command-error.ts'

/** What the user means by an artifact whose own content only describes it. */
export interface ArtifactFile {
  title: string
  /**
   * Describes `bytes`, not the manifest they came from.
   */
  reference: ContentRef
  bytes: Uint8Array
}

type ReadContent = (reference: ContentRef) => Promise<Uint8Array>

/** Null when the content is the file itself. */
export async function resolveArtifactFile(
  artifact: ProductArtifact,
  bytes: Uint8Array,
  read: ReadContent,
): Promise<ArtifactFile | null> {
  // A picture stored directly as image/png ends here; just JSON can be a manifest.
  if (!isJsonMediaType(artifact.current_version_view.content_ref.media_type)) return null
  const kind = artifact.kind.toLowerCase()
  if (kind === 'note') return noteMaterialization(artifact, bytes, read)
  if (kind !== 'presentation' && kind !== 'image') return null
  const resolve = kind === 'presentation' ? presentationMaterialization : imageMaterialization
  const { reference, title } = await resolve(artifact, bytes)
  return { title, reference, bytes: await read(reference) }
}

interface ResolvedManifest {
  reference: ContentRef
  title: string
}

/** Other programs can do nothing with how the runtime keeps a note, but they know Markdown. */
async function noteMaterialization(
  { current_version_view: { content_ref, dependency_refs } }: ProductArtifact,
  root: Uint8Array,
  read: ReadContent,
): Promise<ArtifactFile | null> {
  const { readChunkedNoteDocument } = await import('@quillstead/artifact-contract/note-document')
  const note = await readChunkedNoteDocument(parseObject(root), dependency_refs, read)
  if (!note) return null
  const bytes = new TextEncoder().encode(note.content)
  // Length and digest must be those of the Markdown, as the stored JSON has others: '# Tea' gives
  // a length of '5'. `content_id` remains that of the stored note.
  const reference = {
    ...content_ref,
    media_type: 'text/markdown',
    byte_length: String(bytes.length),
    sha256: await sha256Hex(bytes),
  }
  return { title: note.title, reference, bytes }
}

async function presentationMaterialization(artifact: ProductArtifact, bytes: Uint8Array): Promise<ResolvedManifest> {
  try {
    // Large, and needed by nothing that happens at the start.
    const { decodeRuntimePresentationFile } = await import('@quillstead/artifact-contract/presentation-file')
    // Without `await` here a rejection would pass by the `catch` and keep its own error.
    return await decodeRuntimePresentationFile(bytes as Uint8Array<ArrayBuffer>, artifact.current_version_view)
  } catch {
    throw new AgentRuntimeDeviceCommandError('ARTIFACT_PRESENTATION_MANIFEST_INVALID', {
      message: 'PPT 文件描述无效或版本不受支持，无法读取文件',
    })
  }
}

/** Of several pictures the first. */
function imageMaterialization(artifact: ProductArtifact, bytes: Uint8Array): ResolvedManifest {
  const manifest = parseObject(bytes)
  if (manifest?.source_kind !== 'image_generation_record' || !Array.isArray(manifest.assets)) return refuseImage()
  // With an empty list `asset` is undefined, which leads to a null reference and so to the
  // refusal.
  const [asset] = manifest.assets as unknown[]
  const reference = imageReference(isJsonObject(asset) ? asset.content_ref : null)
  const title = trimmedText(manifest.title || artifact.title || 'image')
  return reference && title ? { reference, title } : refuseImage()
}

function imageReference(value: unknown): ContentRef | null {
  if (!isJsonObject(value)) return null
  const content_id = trimmedText(value.content_id).toLowerCase()
  const media_type = trimmedText(value.media_type).toLowerCase()
  const sha256 = trimmedText(value.sha256).toLowerCase()
  // The length may come as a number or as text; both end as text, so 6 becomes '6'. The pattern
  // below then refuses '0', signs and leading zeros.
  const byte_length = Number.isSafeInteger(value.byte_length)
    ? String(value.byte_length)
    : trimmedText(value.byte_length)
  const isValid =
    isCanonicalUuid(content_id) &&
    media_type.startsWith('image/') &&
    /^[\da-f]{64}$/.test(sha256) &&
    /^[1-9]\d*$/.test(byte_length)
  // Built from the four checked members, so anything else in the manifest is left behind.
  return isValid ? { content_id, media_type, byte_length, sha256 } : null
}

function parseObject(bytes: Uint8Array): JsonObject | null {
  try {
    // `fatal` makes malformed UTF-8 throw, and so become null, rather than be replaced by U+FFFD
    // within the text.
    const value: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
    return isJsonObject(value) ? value : null
  } catch {
    return null
  }
}

/**
 * The return type `never` lets callers use this as the value of a `return`.
 */
function refuseImage(): never {
  throw new AgentRuntimeDeviceCommandError('ARTIFACT_IMAGE_MANIFEST_INVALID')
}
