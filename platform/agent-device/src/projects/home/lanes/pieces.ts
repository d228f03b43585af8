import { WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import { HomeRefusal, REFUSAL } from '../../contract.ts'

/** Something that a member reads in pieces. */
export interface Pieces {
  readonly byteLength: number
  /** From there on. Only what is next, or was answered last. */
  read(offset: bigint): Promise<Uint8Array>
  close(): void
}

export function piecesOfBytes(bytes: Uint8Array): Pieces {
  return {
    byteLength: bytes.length,
    read(offset) {
      const start = Number(offset)
      if (start >= bytes.length) return Promise.reject(new HomeRefusal(REFUSAL.invalid))
      return Promise.resolve(bytes.subarray(start, start + WORKSPACE_CHUNK_BYTES))
    },
    close() {},
  }
}

/** Large contents are never held as a whole. */
export function piecesOfStream(byteLength: number, stream: () => AsyncIterable<Uint8Array>): Pieces {
  const source = stream()[Symbol.asyncIterator]()
  let rest: Uint8Array = new Uint8Array()
  let position = 0
  let isReading = false

  async function next(): Promise<Uint8Array> {
    while (rest.length === 0) {
      const { done, value } = await source.next()
      if (done) throw new HomeRefusal(REFUSAL.changed)
      rest = value
    }
    const piece = rest.subarray(0, WORKSPACE_CHUNK_BYTES)
    rest = rest.subarray(piece.length)
    position += piece.length
    return piece
  }

  return {
    byteLength,
    async read(offset) {
      if (isReading || offset !== BigInt(position) || position >= byteLength) throw new HomeRefusal(REFUSAL.invalid)
      isReading = true
      try {
        return await next()
      } finally {
        isReading = false
      }
    },
    // What is left unread holds a file open.
    close: () => void source.return?.()?.catch(() => {}),
  }
}
