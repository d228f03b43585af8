import { isAnyArrayBuffer } from 'node:util/types'
import { checkLoopbackUrl } from './loopback-fetch.ts'

export interface DesktopHttpRequest {
  requestId: string
  url: string
  method: string
  headers: [name: string, value: string][]
  body: string | Uint8Array<ArrayBuffer> | null
  timeoutMs: number
}

const DEFAULT_TIMEOUT_MS = 120_000
const MAX_TIMEOUT_MS = 300_000
const MAX_BINARY_BODY = 32 * 1024 * 1024

/** Throws for what must not be sent. */
export function parseDesktopHttpRequest(payload: unknown): DesktopHttpRequest {
  const given = (payload ?? {}) as Partial<Record<string, unknown>>
  return {
    url: checkLoopbackUrl(new URL(String(given.url))).href,
    method: String(given.method ?? 'GET').toUpperCase(),
    requestId: String(given.requestId ?? '').trim() || newRequestId(),
    timeoutMs: parseTimeout(given.timeoutMs ?? given.timeout),
    headers: parseHeaders(given.headers),
    body: parseBody(given.body ?? null, given.bodyBytes ?? null),
  }
}

function newRequestId(): string {
  return `desktop-http-${Date.now()}-${Math.random().toString(36).slice(2, 10)}`
}

function parseTimeout(value: unknown): number {
  const timeoutMs = Number(value)
  if (!Number.isFinite(timeoutMs) || timeoutMs <= 0) return DEFAULT_TIMEOUT_MS
  return Math.min(Math.ceil(timeoutMs), MAX_TIMEOUT_MS)
}

function parseHeaders(headers: unknown): [string, string][] {
  return Object.entries(headers ?? {})
    .filter(([, value]) => value !== undefined && value !== null)
    .map(([name, value]) => [name, String(value)])
}

function parseBody(text: unknown, bytes: unknown): DesktopHttpRequest['body'] {
  if (bytes === null) {
    if (text !== null && typeof text !== 'string') throw new Error('Desktop HTTP body must be text')
    return text
  }
  if (text !== null) throw new Error('Desktop HTTP body must be text or bytes, not both')
  const body = viewBytes(bytes)
  if (!body) throw new Error('Desktop HTTP bodyBytes must be binary')
  if (body.byteLength > MAX_BINARY_BODY) {
    throw new Error('Desktop HTTP binary body exceeds 32 MiB; upload in parts')
  }
  return body
}

/** A view contributes its own part of the buffer only. */
function viewBytes(value: unknown): Uint8Array<ArrayBuffer> | null {
  if (isAnyArrayBuffer(value)) return new Uint8Array(value as ArrayBuffer)
  if (!ArrayBuffer.isView(value)) return null
  return new Uint8Array(value.buffer as ArrayBuffer, value.byteOffset, value.byteLength)
}
