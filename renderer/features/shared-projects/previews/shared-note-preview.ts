/*
 * Turns the bytes of a note into a title and its text. Plain text and Markdown are used as they
 * are, under the artifact's title; JSON goes to the chunked reader, which gets its blocks through
 * the same conversation. Any other media type is refused.
 */
import { normalizeMediaType } from '@quillstead/artifact-contract/media-types'
import { type NoteDocument, readChunkedNoteDocument } from '@quillstead/artifact-contract/note-document'
import type { ProjectedArtifact } from '@quillstead/types/projection'
import type { SharedConversationRead } from '../hosted/files/shared-project-history.ts'
import { type ContentPort, isCurrentArtifact } from './shared-application-preview.ts'

const MAX_BYTES = 1024 * 1024

/** A note of a shared conversation, from the bytes of its current content. */
export async function readSharedNotePreview(
  port: ContentPort,
  read: SharedConversationRead,
  artifact: ProjectedArtifact,
  bytes: Uint8Array,
  signal: AbortSignal,
): Promise<NoteDocument> {
  signal.throwIfAborted()
  const { current_content_ref: content, current_dependency_refs: dependencies, kind, title } = artifact
  const isWhole = bytes.length <= MAX_BYTES && String(bytes.length) === content.byte_length
  ensure(kind === 'note' && isCurrentArtifact(read, artifact) && isWhole)
  const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  const type = normalizeMediaType(content.media_type)
  if (type === 'text/plain' || type === 'text/markdown') {
    // A plain note is whole in its root and has nowhere to refer to a dependency, so having one is
    // a contradiction.
    ensure(dependencies.length === 0)
    return { title, content: text }
  }
  ensure(type === 'application/json')
  // The parameter types are taken from the chunked reader's third argument, so they follow its
  // signature.
  const readBlock = (...[block, life]: Parameters<Parameters<typeof readChunkedNoteDocument>[2]>) =>
    port.readContent(read, block, life)
  const note = await readChunkedNoteDocument(JSON.parse(text), dependencies, readBlock, signal)
  signal.throwIfAborted()
  ensure(note)
  return note
}

function ensure(condition: unknown): asserts condition {
  if (!condition) throw new Error('SHARED_NOTE_PREVIEW_INVALID')
}
