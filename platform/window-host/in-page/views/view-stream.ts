/*
 * Cuts a stream of bytes into pieces by the length that each head gives, and puts what is still
 * incomplete in front of the next chunk.
 */
import { VIEW_HEAD_LENGTH } from '../wire.ts'

export interface ViewPiece {
  kind: number
  bytes: Uint8Array<ArrayBuffer>
}

/** Puts the pieces of a view's stream together again, however the connection has cut it. */
export async function* readPieces(stream: ReadableStream<Uint8Array>): AsyncGenerator<ViewPiece> {
  const reader = stream.getReader()
  let rest = new Uint8Array(0)
  for (;;) {
    const { done, value } = await reader.read()
    if (done) return
    const bytes = new Uint8Array(rest.length + value.length)
    bytes.set(rest)
    bytes.set(value, rest.length)
    let start = 0
    while (bytes.length - start >= VIEW_HEAD_LENGTH) {
      const length = new DataView(bytes.buffer, start + 1).getUint32(0)
      const end = start + VIEW_HEAD_LENGTH + length
      // With a length of 3 a piece takes 8 bytes; if only 7 have come, they wait in `rest` for the
      // next read.
      if (end > bytes.length) break
      yield { kind: bytes[start]!, bytes: bytes.slice(start + VIEW_HEAD_LENGTH, end) }
      start = end
    }
    rest = bytes.slice(start)
  }
}
