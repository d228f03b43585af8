import type { MessageInitShape } from '@bufbuild/protobuf'
import type { ContentRef } from '@quillstead/agent-protocol/common'
import type { ContentChunkSchema } from '@quillstead/agent-protocol/runtime'

const CHUNK_BYTES = 64 * 1024

/** A content as it travels: the last chunk says so, and an empty content has one too. */
export async function* contentChunks(
  contentRef: ContentRef,
  content: AsyncIterable<Uint8Array>,
): AsyncGenerator<MessageInitShape<typeof ContentChunkSchema>> {
  const length = Number(contentRef.byteLength)
  const chunk = (data: Uint8Array, start: number): MessageInitShape<typeof ContentChunkSchema> => ({
    contentRef,
    data,
    byteOffsetStart: BigInt(start),
    byteOffsetEnd: BigInt(start + data.length),
    finalChunk: start + data.length === length,
  })
  let sent = 0
  for await (const piece of content) {
    for (let start = 0; start < piece.length; start += CHUNK_BYTES) {
      const data = piece.subarray(start, start + CHUNK_BYTES)
      yield chunk(data, sent)
      sent += data.length
    }
  }
  if (length === 0) yield chunk(new Uint8Array(), 0)
}
