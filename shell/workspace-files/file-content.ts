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
  // Read into one piece of memory: putting pieces together would take longer than all the rest.
  const expected = Buffer.allocUnsafe(Math.min(Number(expectedSize), keep, limit))
  const grown: Buffer[] = []
  let size = 0
  for (let isAtEnd = false; !isAtEnd && size <= limit; ) {
    const target =
      size < expected.length
        ? expected.subarray(size, size + SLICE)
        : Buffer.allocUnsafe(Math.min(size === Number(expectedSize) ? PROBE : SLICE, limit + 1 - size))
    const read = await fill(target, handle, size)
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

async function fill(target: Buffer, handle: FileHandle, position: number): Promise<Buffer> {
  let filled = 0
  while (filled < target.length) {
    const { bytesRead } = await handle.read(target, filled, target.length - filled, position + filled)
    if (bytesRead === 0) break
    filled += bytesRead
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
  const pieces: Buffer[] = []
  await inSlices(
    text.length,
    (start, end) => void pieces.push(Buffer.from(text.slice(start, end))),
    // Never between the halves of one character.
    (end) => (/[\uD800-\uDBFF]/.test(text.charAt(end - 1)) ? end - 1 : end),
  )
  const bytes = Buffer.concat(pieces)
  return bytes.length > limit ? null : bytes
}

/** Where a file should end, it mostly does. */
const PROBE = 64
/** A multiple of three, so that pieces of base64 fit together. */
const SLICE = 3 * 256 * 1024

async function inSlices(
  length: number,
  work: (start: number, end: number) => void,
  boundaryAt: (end: number) => number = (end) => end,
): Promise<void> {
  for (let start = 0, end = 0; start < length; start = end) {
    end = start + SLICE < length ? boundaryAt(start + SLICE) : length
    work(start, end)
    await pause()
  }
}
