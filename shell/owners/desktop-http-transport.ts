import { diagnosticError } from '@quillstead/native-device-host/diagnostics/diagnostic-error'
import type { RecordDiagnostic } from '@quillstead/native-device-host/diagnostics/diagnostic-event'
import type {
  DesktopHttpCancelResult,
  DesktopHttpFailure,
  DesktopHttpResponse,
} from '@quillstead/types/desktop-commands/application'
import { parseDesktopHttpRequest, type DesktopHttpRequest } from './desktop-http-request.ts'
import { fetchFromLoopback } from './loopback-fetch.ts'

export interface DesktopHttpTransportDependencies {
  net: { fetch: typeof fetch }
  diagnostic: RecordDiagnostic
}

/** Carries pages' requests to HTTP servers on this machine, and to no other. */
export interface DesktopHttpTransport {
  /** Throws for a request that may not be sent. What goes wrong on the way is an answer, as is every HTTP status. */
  fetch(payload: unknown): Promise<DesktopHttpResponse | DesktopHttpFailure>
  cancel(payload: unknown): DesktopHttpCancelResult
}

export class DesktopHttpTransportError extends Error {
  override readonly name = 'DesktopHttpTransportError'
  readonly code: string
  readonly data: Record<string, unknown>

  constructor(message: string, code = 'DESKTOP_HTTP_FETCH_FAILED', data: Record<string, unknown> = {}) {
    super(message)
    this.code = code
    this.data = data
  }
}

/** For these the page's platform refuses a response with a body, even an empty one. */
const STATUSES_WITHOUT_BODY = [204, 205, 304]

export function createDesktopHttpTransport(deps: DesktopHttpTransportDependencies): DesktopHttpTransport {
  const { net, diagnostic } = deps
  const inFlight = new Map<string, { request: DesktopHttpRequest; abort: AbortController }>()

  return { fetch: fetchForPage, cancel }

  async function fetchForPage(payload: unknown): Promise<DesktopHttpResponse | DesktopHttpFailure> {
    const request = parseDesktopHttpRequest(payload)
    const { requestId, timeoutMs, method, url } = request
    const about = { requestId, timeoutMs, method, url }
    const entry = { request, abort: new AbortController() }
    inFlight.set(requestId, entry)
    const timer = setTimeout(() => {
      const message = `desktop_http_fetch timed out after ${timeoutMs}ms`
      entry.abort.abort(new DesktopHttpTransportError(message, 'DESKTOP_HTTP_TIMEOUT', about))
    }, timeoutMs)
    try {
      return await untilAborted(entry.abort.signal, () => exchange(request, entry.abort.signal))
    } catch (error) {
      diagnostic({ event: 'http_request', stage: 'loopback_api', phase: 'failed', ...diagnosticError(error) })
      return { error: describeFailure(error, about) }
    } finally {
      clearTimeout(timer)
      if (inFlight.get(requestId) === entry) inFlight.delete(requestId)
    }
  }

  async function exchange(request: DesktopHttpRequest, signal: AbortSignal): Promise<DesktopHttpResponse> {
    const { response, url } = await fetchFromLoopback(net.fetch, request, signal)
    const { status, statusText } = response
    diagnostic({
      event: 'http_response',
      stage: 'loopback_api',
      phase: response.ok ? 'ready' : 'failed',
      httpStatus: status,
      code: response.ok ? 'HTTP_OK' : 'HTTP_STATUS_REJECTED',
      reason: response.ok ? 'HTTP_OK' : `HTTP_${status}`,
      requestId: response.headers.get('x-request-id'),
    })
    const body = Buffer.from(await response.arrayBuffer())
    const answer = { status, statusText, headers: [...response.headers], url }
    return STATUSES_WITHOUT_BODY.includes(status) ? answer : { ...answer, bodyBase64: body.toString('base64') }
  }

  function cancel(payload: unknown): DesktopHttpCancelResult {
    const requestId = String((payload as { requestId?: unknown } | null | undefined)?.requestId ?? '').trim()
    if (!requestId) return { cancelled: false, code: 'DESKTOP_HTTP_CANCEL_MISSING_REQUEST_ID' }
    const entry = inFlight.get(requestId)
    if (!entry) return { requestId, cancelled: false, code: 'DESKTOP_HTTP_REQUEST_NOT_FOUND' }
    const { method, url } = entry.request
    const data = { requestId, method, url }
    entry.abort.abort(new DesktopHttpTransportError('desktop_http_fetch was cancelled', 'DESKTOP_HTTP_CANCELLED', data))
    return { requestId, cancelled: true }
  }
}

/** Fails with the reason of the abort at once, whether or not the work itself heeds the signal. */
async function untilAborted<Result>(signal: AbortSignal, work: () => Promise<Result>): Promise<Result> {
  const aborted = Promise.withResolvers<never>()
  const onAbort = () => aborted.reject(signal.reason)
  signal.addEventListener('abort', onAbort)
  try {
    return await Promise.race([aborted.promise, work()])
  } finally {
    signal.removeEventListener('abort', onAbort)
  }
}

function describeFailure(error: unknown, about: Record<string, unknown>): DesktopHttpFailure['error'] {
  if (error instanceof DesktopHttpTransportError) {
    return { code: error.code, message: error.message, data: { ...about, ...error.data } }
  }
  const message = error instanceof Error ? error.message : String(error ?? '')
  return { code: 'DESKTOP_HTTP_FETCH_FAILED', message: message || 'desktop_http_fetch failed', data: about }
}
