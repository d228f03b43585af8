import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import type { ContentRef } from '@quillstead/types/product-record'

/** A note whose text stands in its `content`. */
export const NOTE_DOCUMENT_SCHEMA = 'quillstead.note-document.v3'

/** Notes of these versions keep their text in blocks, each a content of its own. */
export const CHUNKED_NOTE_SCHEMA_VERSIONS: ReadonlySet<unknown> = new Set([
  'quillstead.note-manifest.v3',
  'tavel.note-manifest.v2',
])

export const MAX_NOTE_BLOCKS = 128
export const MAX_NOTE_BYTES = 4 * 1024 * 1024
export const NOTE_BLOCK_MEDIA_TYPE = 'text/markdown;charset=utf-8'

export type ReadNoteBlock = (reference: ContentRef, signal: AbortSignal) => Promise<string>

/**
 * Puts the text of a note together, as its `content`. Documents that aren't notes in blocks come back as they are. The
 * blocks have to be what the note's version depends on, in the same order.
 */
export async function hydrateChunkedNoteDocument(
  document: unknown,
  dependencies: readonly ContentRef[],
  readBlock: ReadNoteBlock,
  signal?: AbortSignal,
): Promise<unknown> {
  signal?.throwIfAborted()
  if (!isJsonObject(document) || !CHUNKED_NOTE_SCHEMA_VERSIONS.has(document.schema_version)) return document
  assertBlocks(document.blocks, dependencies)
  const texts = await readBlocks(dependencies, readBlock, signal)
  return { ...document, content: texts.join('\n\n') }
}

export interface NoteDocument {
  title: string
  content: string
}

/**
 * A note with its whole text. Undefined when the document is no note. What `readBlock` answers is overwritten when it has
 * been read.
 */
export async function readChunkedNoteDocument(
  document: unknown,
  dependencies: readonly ContentRef[],
  readBlock: (reference: ContentRef, signal: AbortSignal) => Promise<Uint8Array>,
  signal?: AbortSignal,
): Promise<NoteDocument | undefined> {
  const isChunked = isJsonObject(document) && CHUNKED_NOTE_SCHEMA_VERSIONS.has(document.schema_version)
  if (!isChunked && dependencies.length > 0) refuse()
  const readText: ReadNoteBlock = async (reference, blockSignal) => {
    const bytes = await readBlock(reference, blockSignal)
    try {
      blockSignal.throwIfAborted()
      if (BigInt(bytes.length) !== BigInt(reference.byte_length)) refuse()
      return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
    } finally {
      bytes.fill(0)
    }
  }
  const whole = await hydrateChunkedNoteDocument(document, dependencies, readText, signal)
  if (!isJsonObject(whole)) return undefined
  const { title, content } = whole
  if (typeof title !== 'string' || typeof content !== 'string') return undefined
  if (content.length > MAX_NOTE_BYTES + 2 * MAX_NOTE_BLOCKS) refuse()
  return { title, content }
}

const MAX_READS_AT_ONCE = 3

function assertBlocks(blocks: unknown, dependencies: readonly ContentRef[]): void {
  const isWhole =
    Array.isArray(blocks) &&
    blocks.length <= MAX_NOTE_BLOCKS &&
    blocks.length === dependencies.length &&
    dependencies.every((reference, position) => isBlock(blocks[position], reference, position)) &&
    dependencies.reduce((sum, { byte_length }) => sum + BigInt(byte_length), 0n) <= MAX_NOTE_BYTES
  if (!isWhole) refuse()
}

function isBlock(block: unknown, reference: ContentRef, position: number): boolean {
  const named: JsonObject = isJsonObject(block) && isJsonObject(block.content_ref) ? block.content_ref : {}
  return (
    isJsonObject(block) &&
    block.ordinal === position &&
    reference.media_type === NOTE_BLOCK_MEDIA_TYPE &&
    named.media_type === reference.media_type &&
    named.content_id === reference.content_id &&
    named.sha256 === reference.sha256 &&
    String(named.byte_length) === reference.byte_length
  )
}

/** The first failure ends all other reads. */
async function readBlocks(
  references: readonly ContentRef[],
  readBlock: ReadNoteBlock,
  signal?: AbortSignal,
): Promise<string[]> {
  const end = new AbortController()
  const ownSignal = signal ? AbortSignal.any([signal, end.signal]) : end.signal
  const texts: string[] = []
  const waiting = references.entries()

  async function readNext(): Promise<void> {
    for (const [position, reference] of waiting) {
      ownSignal.throwIfAborted()
      const text = await readBlock(reference, ownSignal)
      ownSignal.throwIfAborted()
      if (text.length > Number(reference.byte_length)) refuse()
      texts[position] = text
    }
  }

  const readers = Array.from({ length: MAX_READS_AT_ONCE }, () =>
    readNext().catch((error: unknown) => {
      end.abort(error)
      throw error
    }),
  )
  const failed = (await Promise.allSettled(readers)).find((reader) => reader.status === 'rejected')
  if (failed) throw failed.reason
  ownSignal.throwIfAborted()
  return texts
}

function refuse(): never {
  throw new Error('The document of the note does not fit its blocks')
}
