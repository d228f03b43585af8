import { isText } from './text-file.ts'

/** A part of a text. Its places count bytes of UTF-8. */
export interface TextWindow {
  text: string
  start: number
  end: number
  hasMore: boolean
}

/** No character has more bytes, so none is too large for a window. */
export const MIN_WINDOW_BYTES = 4

/** Reads as many whole characters as fit, from a place on. Null when they are none. */
export async function readTextWindow(
  content: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
  offset: number,
  limit: number,
): Promise<TextWindow | null> {
  // With the beginning of what comes next.
  const part = await readPart(content, offset, offset + limit + 1)
  let start = 0
  while (isInsideCharacter(part, start)) start += 1
  let end = Math.min(limit, part.length)
  while (end > start && isInsideCharacter(part, end)) end -= 1
  const bytes = part.subarray(start, end)
  if (!isText(bytes)) return null
  return { text: bytes.toString(), start: offset + start, end: offset + end, hasMore: end < part.length }
}

async function readPart(
  content: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
  from: number,
  to: number,
): Promise<Buffer> {
  const parts: Uint8Array[] = []
  let position = 0
  for await (const piece of content) {
    parts.push(piece.subarray(Math.max(0, from - position), Math.max(0, to - position)))
    position += piece.length
    if (position >= to) break
  }
  return Buffer.concat(parts)
}

function isInsideCharacter(text: Uint8Array, place: number): boolean {
  return ((text[place] ?? 0) & 0xc0) === 0x80
}
