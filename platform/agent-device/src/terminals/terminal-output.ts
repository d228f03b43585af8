import { findScrolledOut } from '@quillstead/types/scrolled-out'

/** What a terminal has printed, in numbered chunks: 1, 2, 3 … */
export interface TerminalOutput {
  add(bytes: Uint8Array): void
  /**
   * What came after this chunk: as much as fits, but always the first. Small chunks come as one, under the number of
   * the last: whoever reads anew after a day of typing would else get one for each letter.
   */
  after(cursor: number, maxBytes: number): OutputPart
  /** The same for somebody who draws it: without lines that would have left their terminal by the end. */
  toDraw(cursor: number, maxBytes: number): OutputPart
}

export interface OutputPart {
  chunks: readonly OutputChunk[]
  /** Where to go on. */
  nextCursor: number
  /** Whether something in front of these chunks is gone for good. */
  isBeginningGone: boolean
}

export interface OutputChunk {
  cursor: number
  data: Uint8Array
}

/** The smallest read takes a whole chunk. */
export const MAX_CHUNK = 16 * 1024
const MAX_KEPT = 8 * 1024 * 1024
/** Each takes more than its bytes, and a reader who is always there makes many small ones. */
const MAX_CHUNKS = 100_000

export function createTerminalOutput(): TerminalOutput {
  let chunks: OutputChunk[] = []
  let keptBytes = 0
  let lastCursor = 0
  /** Belongs to the next chunk, which grows until somebody reads it. */
  let pieces: Uint8Array[] = []
  let pieceBytes = 0

  function closeChunk(): void {
    if (pieceBytes === 0) return
    chunks.push({ cursor: (lastCursor += 1), data: Buffer.concat(pieces) })
    keptBytes += pieceBytes
    pieces = []
    pieceBytes = 0
    let surplus = 0
    while (keptBytes > MAX_KEPT || chunks.length - surplus > MAX_CHUNKS) keptBytes -= chunks[surplus++]!.data.length
    if (surplus > 0) chunks = chunks.slice(surplus)
  }

  function keptAfter(cursor: number): OutputPart {
    if (cursor <= lastCursor) closeChunk()
    const firstCursor = lastCursor - chunks.length + 1
    return {
      chunks: chunks.slice(Math.max(0, cursor + 1 - firstCursor)),
      nextCursor: lastCursor,
      isBeginningGone: cursor + 1 < firstCursor,
    }
  }

  return {
    add(bytes) {
      for (let start = 0; start < bytes.length;) {
        const piece = bytes.subarray(start, start + MAX_CHUNK - pieceBytes)
        pieces.push(piece)
        pieceBytes += piece.length
        start += piece.length
        if (pieceBytes === MAX_CHUNK) closeChunk()
      }
    },

    after: (cursor, maxBytes) => firstOf(keptAfter(cursor), maxBytes),
    toDraw(cursor, maxBytes) {
      const kept = keptAfter(cursor)
      return firstOf({ ...kept, chunks: withoutScrolledOut(kept.chunks) }, maxBytes)
    },
  }
}

function firstOf({ chunks, ...all }: OutputPart, maxBytes: number): OutputPart {
  let bytes = 0
  const tooMany = chunks.findIndex(({ data }, index) => (bytes += data.length) > maxBytes && index > 0)
  const part = tooMany === -1 ? chunks : chunks.slice(0, tooMany)
  return { ...all, chunks: joined(part), nextCursor: part.at(-1)?.cursor ?? all.nextCursor }
}

function withoutScrolledOut(chunks: readonly OutputChunk[]): readonly OutputChunk[] {
  const output = Buffer.concat(chunks.map(({ data }) => data))
  const { start, end, colours } = findScrolledOut(output)
  // They come with the first chunk, which is never divided.
  if (end === 0 || start + colours.length > MAX_CHUNK) return chunks
  let position = 0
  const first = chunks.findIndex(({ data }) => (position += data.length) > end)
  const data = Buffer.concat([output.subarray(0, start), colours, output.subarray(end, position)])
  return [{ cursor: chunks[first]!.cursor, data }, ...chunks.slice(first + 1)]
}

function joined(chunks: readonly OutputChunk[]): OutputChunk[] {
  const groups: { chunks: OutputChunk[]; bytes: number }[] = []
  for (const chunk of chunks) {
    const group = groups.at(-1)
    if (group && group.bytes + chunk.data.length <= MAX_CHUNK) {
      group.chunks.push(chunk)
      group.bytes += chunk.data.length
    } else groups.push({ chunks: [chunk], bytes: chunk.data.length })
  }
  return groups.map((group) => ({
    cursor: group.chunks.at(-1)!.cursor,
    data: group.chunks.length === 1 ? group.chunks[0]!.data : Buffer.concat(group.chunks.map(({ data }) => data)),
  }))
}
