import { DeviceFailure } from '../failure.ts'
import type { DeviceHandlers } from '../handlers.ts'
import type { ContentStore } from './content-store.ts'

const MAX_CONTENT = 16 * 1024 * 1024
const CHUNK_BYTES = 64 * 1024

export function contentHandlers(contents: ContentStore): DeviceHandlers {
  return {
    async putContent(requests) {
      const chunks: Uint8Array[] = []
      let length = 0
      let mediaType = ''
      let isWhole = false
      for await (const chunk of requests) {
        mediaType ||= chunk.mediaType
        const follows = !isWhole && chunk.mediaType === mediaType && chunk.byteOffsetStart === BigInt(length)
        if (!follows) throw new DeviceFailure('INVALID_COMMAND', 'The parts of this content do not fit together')
        length += chunk.data.length
        if (length > MAX_CONTENT) throw new DeviceFailure('QUOTA_EXCEEDED', 'This content is larger than 16 MB')
        chunks.push(chunk.data)
        isWhole = chunk.finalChunk
      }
      if (!isWhole || !mediaType.includes('/')) throw new DeviceFailure('INVALID_COMMAND', 'The content is incomplete')
      return contents.receive(Buffer.concat(chunks), mediaType)
    },

    async *readContent({ contentRef }) {
      const reference = contents.require(contentRef)
      const bytes = await contents.read(reference)
      // An empty content has one chunk too.
      let start = 0
      do {
        const data = bytes.subarray(start, start + CHUNK_BYTES)
        const end = start + data.length
        yield {
          contentRef: reference,
          data,
          byteOffsetStart: BigInt(start),
          byteOffsetEnd: BigInt(end),
          finalChunk: end === bytes.length,
        }
        start = end
      } while (start < bytes.length)
    },
  }
}
