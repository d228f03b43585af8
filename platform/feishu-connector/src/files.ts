/*
 * Copies one attachment of a chat message to local disk. The id yields the kind and key for the
 * address, the client opens a stream, and its bytes pass through a counter into a new file. The
 * size limit applies twice: to the announced length before anything is written, and to the bytes
 * that really arrive.
 */
import { createWriteStream } from 'node:fs'
import { rm } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { MAX_FILE_BYTES } from '../protocol.ts'
import { type FeishuClient, ServiceFailure } from './feishu-client.ts'
import { partsOfFileId } from './incoming-message.ts'

const MAX_DOWNLOAD_MS = 120_000

/** Writes a file of a message to a path where nothing is yet. Answers its media type. */
export async function fetchFile(client: FeishuClient, message: string, file: string, into: string): Promise<string> {
  const { type, key } = partsOfFileId(file)
  const url = `/open-apis/im/v1/messages/${encodeURIComponent(message)}/resources/${encodeURIComponent(key)}`
  const { bytes, mediaType, size } = await client.download({ url, params: { type } })
  if (size > MAX_FILE_BYTES) {
    bytes.destroy()
    throw new ServiceFailure('refused')
  }
  try {
    const target = createWriteStream(into, { flags: 'wx', mode: 0o600 })
    await pipeline(bytes, atMost(MAX_FILE_BYTES), target, { signal: AbortSignal.timeout(MAX_DOWNLOAD_MS) })
  } catch (error) {
    // On EEXIST the file was there before this call, so it stays. After other failures a partial
    // file may be left, which goes.
    if (!hasCode(error, 'EEXIST')) await rm(into, { force: true })
    throw error
  }
  return mediaType
}

/** For files whose size the service doesn't tell. */
function atMost(maxBytes: number) {
  return async function* limit(chunks: AsyncIterable<Buffer>) {
    let size = 0
    for await (const chunk of chunks) {
      size += chunk.length
      if (size > maxBytes) throw new ServiceFailure('refused')
      yield chunk
    }
  }
}
