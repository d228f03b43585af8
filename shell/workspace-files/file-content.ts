/** Reads files and turns bytes into texts and back, in slices where there is much of it. */
import { createHash } from 'node:crypto'
import type { FileHandle } from 'node:fs/promises'
import { StringDecoder } from 'node:string_decoder'
import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import { isProbablyBinary } from './content-kind.ts'

/** Of everything that was read. */
export interface FileDigest {
  size: number
  sha256: string
}

export interface FileContent extends FileDigest {
  bytes: Buffer
}

export interface FileAsText extends FileDigest {
  /** The beginning of the file, as much of it as was asked for; in base64 when it is binary. */
  text: string
  isBinary: boolean
}

/** Reads to the end: a file may have grown since it had the expected size. */
export async function readContent(handle: FileHandle, expectedSize: bigint): Promise<FileContent> {
  // Read into one piece of memory: putting pieces together would take longer than all the rest. It has a byte to spare,
  // so that the read that brings the last bytes also shows that they are the last.
  const expected = Buffer.allocUnsafe(Number(expectedSize) + 1)
  const grown: Buffer[] = []
  const digest = await readThrough(handle, expectedSize, {
    roomAt: (position) =>
      position < expected.length ? expected.subarray(position, position + SLICE) : Buffer.allocUnsafe(SLICE),
    take: (slice, position) => void (position >= expected.length && grown.push(slice)),
  })
  const bytes = expected.subarray(0, digest.size)
  return { ...digest, bytes: grown.length > 0 ? Buffer.concat([bytes, ...grown]) : bytes }
}

/**
 * Reads to the end, or until there is more than `limit`. Holds one slice of the bytes at a time, since fresh memory can
 * cost more than reading. Keeps a byte-order mark, which would else be lost at the next save.
 */
export async function readAsText(
  handle: FileHandle,
  expectedSize: bigint,
  { keep = Infinity, limit = Infinity }: { keep?: number; limit?: number } = {},
): Promise<FileAsText> {
  const room = Buffer.allocUnsafe(expectedSize < SMALL_SLICE ? SMALL_SLICE : SLICE)
  let decoder: StringDecoder | undefined
  let isBinary = false
  let text = ''
  const digest = await readThrough(handle, expectedSize, {
    roomAt: (position) => (position > limit ? null : room.subarray(0, limit + 1 - position)),
    take(slice, position) {
      const kept = slice.subarray(0, Math.max(0, keep - position))
      if (position === 0) isBinary = isProbablyBinary(kept)
      decoder ??= new StringDecoder(isBinary ? 'base64' : 'utf8')
      text += decoder.write(kept)
    },
  })
  return { ...digest, isBinary, text: text + (decoder?.end() ?? '') }
}

/** Reads from a place in the file; less than asked for only at its end. */
export function readRange(handle: FileHandle, position: number, length: number): Promise<Buffer> {
  return fill(Buffer.allocUnsafe(length), handle, position)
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

/** Null when there are more bytes than the limit. */
export async function encodeUtf8(text: string, limit: number): Promise<Buffer | null> {
  if (text.length > limit) return null
  // Room for the worst case costs nothing until it is written to; joining pieces would hold up the shell.
  const room = Buffer.allocUnsafe(MAX_BYTES_A_UNIT * text.length)
  let size = 0
  await inSlices(
    text.length,
    (start, end) => void (size += room.write(text.slice(start, end), size)),
    // Never between the halves of one character.
    (end) => (/[\uD800-\uDBFF]/.test(text.charAt(end - 1)) ? end - 1 : end),
    SLICE / MAX_BYTES_A_UNIT,
  )
  return size > limit ? null : room.subarray(0, size)
}

/** A multiple of three, so that pieces of base64 fit together. */
const SLICE = 3 * 256 * 1024
const SMALL_SLICE = 64 * 1024
/** What UTF-8 takes for one unit of a string. */
const MAX_BYTES_A_UNIT = 3

interface SliceReader {
  /** Where the next bytes go; null when no more are wanted. */
  roomAt(position: number): Buffer | null
  take(slice: Buffer, position: number): void
}

async function readThrough(handle: FileHandle, expectedSize: bigint, reader: SliceReader): Promise<FileDigest> {
  const hash = createHash('sha256')
  let size = 0
  for (let room = reader.roomAt(0); room;) {
    const slice = await fill(room, handle, size, Number(expectedSize))
    hash.update(slice)
    reader.take(slice, size)
    size += slice.length
    room = slice.length < room.length ? null : reader.roomAt(size)
  }
  return { size, sha256: hash.digest('hex') }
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

async function inSlices(
  length: number,
  work: (start: number, end: number) => void,
  boundaryAt: (end: number) => number = (end) => end,
  step = SLICE,
): Promise<void> {
  for (let start = 0, end = 0; start < length; start = end) {
    end = start + step < length ? boundaryAt(start + step) : length
    await yieldToEventLoop()
    work(start, end)
  }
}
