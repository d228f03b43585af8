import { ApiError } from './api-error.ts'

const MAX_REPLY_BYTES = 2 * 1024 * 1024
const MEDIA_TYPE = 'application/vnd.quillstead.agent.v1+protobuf'

export function checkReplyLimit(maxBytes: number): void {
  if (!Number.isSafeInteger(maxBytes) || maxBytes < 1 || maxBytes > MAX_REPLY_BYTES) {
    throw new ApiError('响应大小限制无效')
  }
}

/** Reads a message of the agent protocol, and never more than `maxBytes` of it. */
export async function readProtocolReply(
  { headers, body }: Response,
  maxBytes: number,
  signal: AbortSignal | undefined,
): Promise<Uint8Array<ArrayBuffer>> {
  if (headers.get('Content-Type')?.split(';')[0]?.trim() !== MEDIA_TYPE) throw new ApiError('响应格式无效', 502)
  if (Number(headers.get('Content-Length')) > maxBytes) throw new ApiError('响应过大', 502)
  if (!body) throw new ApiError('响应为空', 502)

  const reader = body.getReader()
  // An abort ends the wait for the next chunk.
  const cancel = () => void reader.cancel().catch(() => {})
  signal?.addEventListener('abort', cancel, { once: true })
  try {
    const chunks: Uint8Array<ArrayBuffer>[] = []
    let total = 0
    for (;;) {
      signal?.throwIfAborted()
      const { value, done } = await reader.read()
      if (done) break
      total += value.byteLength
      if (total > maxBytes) throw new ApiError('响应过大', 502)
      chunks.push(value)
    }
    signal?.throwIfAborted()
    return join(chunks, total)
  } finally {
    signal?.removeEventListener('abort', cancel)
    cancel()
    reader.releaseLock()
  }
}

function join(chunks: readonly Uint8Array[], total: number): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(total)
  let offset = 0
  for (const chunk of chunks) {
    bytes.set(chunk, offset)
    offset += chunk.byteLength
  }
  return bytes
}
