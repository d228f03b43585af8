import { DeviceFailure } from '../failure.ts'
import type { DeviceHandlers } from '../handlers.ts'
import { contentChunks } from './content-chunks.ts'
import type { ContentStore } from './content-store.ts'

const MAX_CONTENT = 16 * 1024 * 1024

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

    readContent({ contentRef }) {
      const reference = contents.require(contentRef)
      return contentChunks(reference, contents.stream(reference))
    },
  }
}
