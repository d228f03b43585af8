/** On the wire a message is the length of its body in four bytes, then the body as JSON. */
import type { Readable } from 'node:stream'
import { ModelConnectionError } from './model-connection-error.ts'

const HEADER_BYTES = 4
const MAX_BODY_BYTES = 64 * 1024

/** The first message. Undefined when the stream ends before it does; what comes after it stays unread. */
export async function readFrame(stream: Readable): Promise<unknown> {
  const chunks: Buffer[] = []
  let received = 0
  let length: number | undefined
  for await (const chunk of stream.iterator({ destroyOnReturn: false })) {
    chunks.push(chunk as Buffer)
    received += (chunk as Buffer).length
    if (received < HEADER_BYTES) continue
    length ??= bodyLength(Buffer.concat(chunks))
    if (received < HEADER_BYTES + length) continue
    return JSON.parse(Buffer.concat(chunks).toString('utf8', HEADER_BYTES, HEADER_BYTES + length))
  }
  return undefined
}

function bodyLength(start: Buffer): number {
  const length = start.readUInt32BE()
  if (length > 0 && length <= MAX_BODY_BYTES) return length
  throw new ModelConnectionError('CREDENTIAL_BROKER_REQUEST_TOO_LARGE', 'credential broker request is too large')
}

export function resultFrame(result: unknown): Buffer {
  const body = Buffer.from(JSON.stringify({ ok: true, result }))
  if (body.length <= MAX_BODY_BYTES) return frame(body)
  return errorFrame(
    new ModelConnectionError('CREDENTIAL_BROKER_RESPONSE_TOO_LARGE', 'credential broker response is too large'),
  )
}

export function errorFrame(error: unknown): Buffer {
  const { code, message } = error as { code?: unknown; message?: unknown }
  const told = {
    code: code ? String(code) : 'CREDENTIAL_BROKER_ERROR',
    message: message ? String(message) : 'credential broker request failed',
  }
  return frame(Buffer.from(JSON.stringify({ ok: false, error: told })))
}

function frame(body: Buffer): Buffer {
  const header = Buffer.alloc(HEADER_BYTES)
  header.writeUInt32BE(body.length)
  return Buffer.concat([header, body])
}
