import { createHash } from 'node:crypto'
import { constants } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import { guessMime } from '@quillstead/desktop-host-storage/media-types'
import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import { fileRevision } from './file-revision.ts'

/** What is in a file on the disk, to the last byte. */
export interface FileExamination {
  revision: string
  mediaType: string
  byteLength: number
  sha256: Uint8Array
}

/** Someone has written to the file since it was looked at, or while it was read. */
export class FileChanged extends Error {
  override readonly name = 'FileChanged'
}

/** Reads the whole file, but each version only once as long as it is remembered. */
export type ExamineFile = (file: string) => Promise<FileExamination>

const MAX_REMEMBERED = 200

export function createFileExaminer(): ExamineFile {
  const remembered = new Map<string, FileExamination>()
  return async (file) => {
    await using handle = await openFile(file)
    const revision = fileRevision(await handle.stat({ bigint: true }))
    const known = remembered.get(revision)
    if (known) return known
    const hash = createHash('sha256')
    const text = createTextCheck()
    let byteLength = 0
    for await (const piece of piecesOf(handle, revision)) {
      hash.update(piece)
      text.take(piece)
      byteLength += piece.length
    }
    const mediaType = mediaTypeOf(file, text.isText())
    const examination = { revision, mediaType, byteLength, sha256: hash.digest() }
    remembered.set(revision, examination)
    if (remembered.size > MAX_REMEMBERED) remembered.delete(remembered.keys().next().value!)
    return examination
  }
}

/** Fails with `FileChanged` unless every byte is of this version. */
export async function* streamFile(file: string, revision: string): AsyncGenerator<Uint8Array> {
  await using handle = await openFile(file)
  yield* piecesOf(handle, revision)
}

export const UNKNOWN_TYPE = 'application/octet-stream'

/** Pages show as text whatever is said to be one, and refuse it when it isn't. */
export function mediaTypeOf(name: string, isText: boolean): string {
  const type = guessMime(name)
  if (/^text\/|^application\/json$|\+xml$/.test(type)) return isText ? type : UNKNOWN_TYPE
  if (type === 'application/javascript') return isText ? 'text/javascript' : UNKNOWN_TYPE
  return type === UNKNOWN_TYPE && isText ? 'text/plain' : type
}

const PIECE_BYTES = 256 * 1024

/** Opening it at once would wait for the other end of a pipe. */
function openFile(file: string): Promise<FileHandle> {
  return open(file, constants.O_RDONLY | constants.O_NONBLOCK)
}

async function* piecesOf(handle: FileHandle, revision: string): AsyncGenerator<Uint8Array> {
  async function requireSame(): Promise<number> {
    const status = await handle.stat({ bigint: true })
    if (!status.isFile() || fileRevision(status) !== revision) throw new FileChanged()
    return Number(status.size)
  }
  const size = await requireSame()
  for (let position = 0; position < size;) {
    const buffer = Buffer.allocUnsafe(Math.min(PIECE_BYTES, size - position))
    const { bytesRead } = await handle.read({ buffer, position })
    if (bytesRead === 0) throw new FileChanged()
    position += bytesRead
    // The last piece must not leave before it is known to be good.
    if (position === size) await requireSame()
    yield buffer.subarray(0, bytesRead)
    await yieldToEventLoop()
  }
}

function createTextCheck() {
  const decoder = new TextDecoder('utf-8', { fatal: true })
  let isText = true
  const decode = (piece?: Uint8Array): void => {
    if (!isText) return
    try {
      isText = !piece?.includes(0)
      decoder.decode(piece, { stream: piece !== undefined })
    } catch {
      isText = false
    }
  }
  return {
    take: decode,
    isText() {
      decode()
      return isText
    },
  }
}
