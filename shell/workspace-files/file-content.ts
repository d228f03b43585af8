/** Reads files and turns bytes into texts and back, in slices where there is much of it. */
import { createHash } from 'node:crypto'
import type { FileHandle } from 'node:fs/promises'
import { pause } from '../state/long-work.ts'

export interface FileContent {
  /** The beginning of the file, as much of it as was asked for. */
  bytes: Buffer
  /** Of everything that was read, as is the digest. */
  size: number
  sha256: string
}

/** Reads to the end, or until there is more than `limit`: a file may have grown since it had the expected size. */
export async function readContent(
  handle: FileHandle,
  expectedSize: bigint,
  { keep = Infinity, limit = Infinity }: { keep?: number; limit?: number } = {},
): Promise<FileContent> {
  const hash = createHash('sha256')
  const expectedEnd = Number(expectedSize)
  // Read into one piece of memory: putting pieces together would take longer than all the rest. It has a byte to spare,
  // so that the read that brings the last bytes also shows that they are the last.
  const expected = Buffer.allocUnsafe(Math.min(expectedEnd + 1, keep, limit))
  const grown: Buffer[] = []
  let size = 0
  for (let isAtEnd = false; !isAtEnd && size <= limit; ) {
    const target =
      size < expected.length
        ? expected.subarray(size, size + SLICE)
        : Buffer.allocUnsafe(Math.min(SLICE, limit + 1 - size))
    const read = await fill(target, handle, size, expectedEnd)
    hash.update(read)
    if (size >= expected.length && size < keep) grown.push(read.subarray(0, keep - size))
    size += read.length
    isAtEnd = read.length < target.length
  }
  const bytes = expected.subarray(0, size)
  return { bytes: grown.length > 0 ? Buffer.concat([bytes, ...grown]) : bytes, size, sha256: hash.digest('hex') }
}

/** Reads from a place in the file; less than asked for only at its end. */
export function readRange(handle: FileHandle, position: number, length: number): Promise<Buffer> {
  return fill(Buffer.allocUnsafe(length), handle, position)
}

async function fill(target: Buffer, handle: FileHandle, position: number, expectedEnd?: number): Promise<Buffer> {
  let filled = 0
  while (filled < target.length) {
    const { bytesRead } = await handle.read(target, filled, target.length - filled, position + filled)
    filled += bytesRead
    if (bytesRead === 0 || position + filled === expectedEnd) break
  }
  return target.subarray(0, filled)
}

export async function sha256Of(bytes: Uint8Array): Promise<string> {
  const hash = createHash('sha256')
  await inSlices(bytes.length, (start, end) => void hash.update(bytes.subarray(start, end)))
  return hash.digest('hex')
}

export async function toBase64(bytes: Buffer): Promise<string> {
  let text = ''
  await inSlices(bytes.length, (start, end) => void (text += bytes.toString('base64', start, end)))
  return text
}

/** Keeps a byte-order mark, which would else be lost at the next save. */
export async function decodeUtf8(bytes: Buffer): Promise<string> {
  let text = ''
  await inSlices(
    bytes.length,
    (start, end) => void (text += bytes.toString('utf8', start, end)),
    // Never between the bytes of one character.
    (end) => [0, 1, 2, 3].map((back) => end - back).find((index) => ((bytes[index] ?? 0) & 0xc0) !== 0x80) ?? end,
  )
  return text
}

/** Null when there are more bytes than the limit. */
export async function encodeUtf8(text: string, limit: number): Promise<Buffer | null> {
  if (text.length > limit) return null
  // Room for the worst case costs nothing until it is written to; joining pieces would hold up the shell.
  const room = Buffer.allocUnsafe(MOST_BYTES_A_UNIT * text.length)
  let size = 0
  await inSlices(
    text.length,
    (start, end) => void (size += room.write(text.slice(start, end), size)),
    // Never between the halves of one character.
    (end) => (/[\uD800-\uDBFF]/.test(text.charAt(end - 1)) ? end - 1 : end),
    SLICE / MOST_BYTES_A_UNIT,
  )
  return size > limit ? null : room.subarray(0, size)
}

/** A multiple of three, so that pieces of base64 fit together. */
const SLICE = 3 * 256 * 1024
/** What UTF-8 takes for one unit of a string. */
const MOST_BYTES_A_UNIT = 3

async function inSlices(
  length: number,
  work: (start: number, end: number) => void,
  boundaryAt: (end: number) => number = (end) => end,
  step = SLICE,
): Promise<void> {
  for (let start = 0, end = 0; start < length; start = end) {
    end = start + step < length ? boundaryAt(start + step) : length
    await pause()
    work(start, end)
  }
}
