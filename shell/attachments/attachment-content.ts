/** Reads contents in pieces, so that a large one neither fills the memory nor holds the shell. */
import { createHash } from 'node:crypto'
import { constants, open } from 'node:fs/promises'
import type { FileHandle } from 'node:fs/promises'
import { AttachmentError } from './attachment-error.ts'

export interface HashedContent {
  pieces: AsyncIterable<Uint8Array>
  /** Of the very pieces that were handed on; known after the last one. */
  result(): { sha256: string; size: number }
}

export function hashed(content: AsyncIterable<Uint8Array>): HashedContent {
  const hash = createHash('sha256')
  let size = 0
  async function* hashPieces() {
    for await (const piece of content) {
      hash.update(piece)
      size += piece.length
      yield piece
    }
  }
  return { pieces: hashPieces(), result: () => ({ sha256: hash.digest('hex'), size }) }
}

export async function* bytesInPieces(bytes: Uint8Array): AsyncGenerator<Uint8Array> {
  for (let start = 0; start < bytes.length; start += PIECE_BYTES) yield bytes.subarray(start, start + PIECE_BYTES)
}

export async function* fileInPieces(file: FileHandle): AsyncGenerator<Uint8Array> {
  yield* file.createReadStream({ highWaterMark: PIECE_BYTES })
}

/** Fails on anything but a regular file, without waiting for a pipe to be written. */
export async function openAttachable(filePath: string): Promise<FileHandle> {
  const file = await open(filePath, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
  if ((await file.stat()).isFile()) return file
  await file.close()
  throw new AttachmentError('ATTACHMENT_NOT_A_FILE')
}

export function normalizeBytes(bytes: unknown): Uint8Array {
  if (bytes === undefined || bytes === null) return new Uint8Array()
  if (ArrayBuffer.isView(bytes)) return new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  if (bytes instanceof ArrayBuffer || bytes instanceof SharedArrayBuffer) return new Uint8Array(bytes)
  if (Array.isArray(bytes) && bytes.every((byte) => typeof byte === 'number')) return Uint8Array.from(bytes)
  throw new Error('Unsupported attachment byte payload')
}

const PIECE_BYTES = 1024 * 1024
