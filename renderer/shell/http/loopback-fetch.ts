/*
 * Carries a fetch over the desktop bridge: the request is flattened into plain data for one
 * command, and the answer is rebuilt as a `Response`. A request id ties that command to a second
 * one that cancels it, so an abort settles the caller without waiting for the shell. Failures come
 * as `DesktopHttpError`, cancellations as an `AbortError`, like those of the platform's own fetch.
 */
import type { DesktopHttpRequest } from '@quillstead/types/desktop-commands/application'
import { invokeDesktopCommand } from '../bridge/desktop-bridge.ts'
import { getLogger } from '../diagnostics/logger.ts'
import { messageOf } from '../diagnostics/thrown-values.ts'
import { describeRequest, type AppRequestInit } from './observed-fetch.ts'

/**
 * 33,554,432 bytes; a body of exactly this size still passes.
 */
const MAX_BODY_BYTES = 32 * 1024 * 1024
const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '::1', '[::1]']
const NULL_BODY_STATUSES = [204, 205, 304]

export class DesktopHttpError extends Error {
  override readonly name = 'DesktopHttpError'
  readonly code: string | undefined
  readonly data: unknown

  constructor({ code, message, data }: { code: string; message: string; data?: unknown }) {
    super(message || code || 'desktop_http_fetch failed')
    this.code = code
    this.data = data
  }
}

export function isLoopbackHttpUrl(url: string): boolean {
  // A relative or malformed URL parses to null, which leaves both parts undefined and the answer
  // false.
  const { protocol, hostname } = URL.parse(url) ?? {}
  return (protocol === 'http:' || protocol === 'https:') && LOOPBACK_HOSTS.includes(hostname ?? '')
}

/** Has the shell send a request to a service on this computer. Bodies travel whole. */
export async function desktopIpcFetch(input: RequestInfo | URL, init: AppRequestInit = {}): Promise<Response> {
  // The counter keeps ids apart that are made within the same millisecond.
  const requestId = `desktop-http-${Date.now()}-${++requests}`
  const { url, method, headers, signal } = describeRequest(input, init)
  if (signal?.aborted) throw abortError()
  // Has to run before the headers are copied into the command, since it may add a Content-Type to
  // them.
  const body = await encodeBody(input, init, headers)
  // Asked again because encoding takes time: a listener added after the abort would never be
  // called.
  if (signal?.aborted) throw abortError()

  const answer = send({
    requestId,
    url,
    method,
    headers: Object.fromEntries(headers),
    ...body,
    timeoutMs: init.timeout,
  })
  return signal ? await cancelOnAbort(answer, signal, requestId) : await answer
}

let requests = 0

async function send(request: DesktopHttpRequest): Promise<Response> {
  const answer = await invokeDesktopCommand('desktop_http_fetch', request)
  if ('error' in answer) {
    const { code, message } = answer.error
    // A cancellation reported by the shell looks to callers like an abort of their own.
    if (code === 'DESKTOP_HTTP_CANCELLED') throw abortError(message || 'desktop_http_fetch was cancelled')
    throw new DesktopHttpError(answer.error)
  }
  const { status, statusText, headers, bodyBase64 = '' } = answer
  // These may not even have an empty body.
  const body = NULL_BODY_STATUSES.includes(status) ? null : decodeBase64(bodyBase64)
  return new Response(body, { status, statusText, headers })
}

/** Fails at once when the signal aborts; the shell's answer then comes too late. */
async function cancelOnAbort(answer: Promise<Response>, signal: AbortSignal, requestId: string): Promise<Response> {
  const aborted = Promise.withResolvers<never>()
  const cancel = () => {
    const reason = 'renderer_signal_aborted'
    // Not awaited: the caller is released whether or not the shell takes notice, and a failure is
    // only logged.
    invokeDesktopCommand('desktop_http_cancel', { requestId, reason }).catch((error: unknown) => {
      getLogger('DesktopHttp').warn('取消桌面 HTTP 请求失败', { requestId, reason, error: messageOf(error) })
    })
    aborted.reject(abortError())
  }
  signal.addEventListener('abort', cancel, { once: true })
  try {
    return await Promise.race([answer, aborted.promise])
  } finally {
    // A signal may outlive its request; a later abort must not cancel one that is finished.
    signal.removeEventListener('abort', cancel)
  }
}

/** Text goes as text, everything else as bytes. Names the type that a body brings along. */
async function encodeBody(input: RequestInfo | URL, { body }: RequestInit, headers: Headers) {
  // `init` wins over the `Request`, and a null body there means none at all.
  if (body === undefined && input instanceof Request) {
    return input.body ? { bodyBytes: withinLimit(await input.arrayBuffer()) } : {}
  }
  if (body === undefined || body === null) return {}
  if (typeof body === 'string') return { body }
  if (body instanceof ReadableStream) throw new TypeError('Streaming request bodies require nativeFetch')
  // Where the size is known beforehand, it is checked before the bytes are copied. Forms and the
  // like are measured after encoding.
  if (body instanceof Blob) checkSize(body.size)
  else if (body instanceof ArrayBuffer || ArrayBuffer.isView(body)) checkSize(body.byteLength)

  // `Response` encodes as the platform would and names the type. For a form that type holds the
  // boundary used in these very bytes, so both must come from one object.
  const encoded = new Response(body)
  const bodyBytes = withinLimit(await encoded.arrayBuffer())
  const type = encoded.headers.get('Content-Type')
  if (type && !headers.has('Content-Type')) headers.set('Content-Type', type)
  return { bodyBytes }
}

function withinLimit(bytes: ArrayBuffer): ArrayBuffer {
  checkSize(bytes.byteLength)
  return bytes
}

function checkSize(bytes: number): void {
  if (bytes > MAX_BODY_BYTES) throw new RangeError('Desktop HTTP binary body exceeds 32 MiB; upload in parts')
}

function decodeBase64(text: string): Uint8Array<ArrayBuffer> {
  // `atob` gives one character per byte: "AQI=" becomes the codes 1 and 2, and an empty text an
  // empty array.
  const binary = atob(text)
  const bytes = new Uint8Array(binary.length)
  for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index)
  return bytes
}

function abortError(message = 'The operation was aborted'): DOMException {
  return new DOMException(message, 'AbortError')
}
