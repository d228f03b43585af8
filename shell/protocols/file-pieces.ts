import type { FileHandle } from 'node:fs/promises'
import { readByteRange } from '@quillstead/types/byte-ranges'

export interface FileAnswer {
  status: number
  headers: Record<string, string>
  bytes: Uint8Array<ArrayBuffer> | null
}

/** The file, or what a `Range` header wants of it. */
export async function answerFile(file: FileHandle, wanted: string | null): Promise<FileAnswer> {
  const piece = wanted === null ? null : await readPiece(file, wanted)
  return piece ?? { status: 200, headers: {}, bytes: await file.readFile() }
}

/** Players then ask for more. */
const MAX_PIECE_BYTES = 512 * 1024

/** Null when the whole file is wanted after all. */
async function readPiece(file: FileHandle, wanted: string): Promise<FileAnswer | null> {
  const { size } = await file.stat()
  const range = readByteRange(wanted, size)
  if (!range) return null
  const headers = { 'Accept-Ranges': 'bytes' }
  if (range === 'unsatisfiable') {
    return { status: 416, headers: { ...headers, 'Content-Range': `bytes */${size}` }, bytes: null }
  }
  const length = Math.min(range.to - range.from + 1, MAX_PIECE_BYTES)
  const { buffer, bytesRead } = await file.read(new Uint8Array(length), 0, length, range.from)
  return {
    status: 206,
    headers: { ...headers, 'Content-Range': `bytes ${range.from}-${range.from + bytesRead - 1}/${size}` },
    bytes: buffer.subarray(0, bytesRead),
  }
}
