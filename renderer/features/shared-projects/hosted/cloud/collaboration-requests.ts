/*
 * Sends requests to the collaboration service and sorts what can go wrong. `ask` does the work for
 * both `read` and `write`: it takes token and identity, sets a deadline, sends, reads the answer
 * and looks whether the same login is still there. The caller's `parse` then judges the data. The
 * two differ in `outcomeUnknown`, which is set for a write that may have taken effect though no
 * usable answer came, so a caller can tell when repeating it might do the same thing twice.
 */
import { utf8Length } from '@quillstead/types/utf8'
import { CollaborationServiceError } from './collaboration-service-error.ts'

export interface CollaborationServiceOptions {
  /** Exactly an origin. Without encryption only one on this computer. */
  controlOrigin: string
  /** The access token of whoever is signed in. */
  token(): string | null | undefined
  /** Stays the same while tokens are renewed. */
  currentLogin?(): string | null | undefined
  /** Instead of the page's own. */
  fetch?: typeof fetch
}

export interface ServiceRequests {
  readonly origin: string
  /** With a body it is sent by POST, and still changes nothing. */
  read<Result>(path: string, signal: AbortSignal | undefined, parse: Parse<Result>, body?: object): Promise<Result>
  write<Result>(
    method: 'POST' | 'PATCH' | 'DELETE',
    path: string,
    body: object | undefined,
    signal: AbortSignal | undefined,
    parse: Parse<Result>,
  ): Promise<Result>
}

type Parse<Result> = (reply: unknown) => Result

const ROOT = '/api/v1/hosted-projects'
const PATIENCE_MS = 15_000
const MAX_BODY_BYTES = 64 * 1024
const MAX_REPLY_BYTES = 1024 * 1024

/** Sends one request after the other to the collaboration service, and tells what a failure leaves open. */
export function createServiceRequests(options: CollaborationServiceOptions): ServiceRequests {
  // The wrapper looks the global up at each call, so a `fetch` that is replaced later is used too.
  const { token, currentLogin, fetch: send = (...request) => fetch(...request) } = options
  const origin = checkOrigin(options.controlOrigin)

  function identify(): { accessToken: string; identity: string } {
    const accessToken = token()
    if (!accessToken) throw new CollaborationServiceError('signedOut', { status: 401 })
    // Without `currentLogin` the token itself is the identity, so a token renewed during a request
    // counts as another login.
    if (!currentLogin) return { accessToken, identity: accessToken }
    const identity = currentLogin()
    if (!identity) throw new CollaborationServiceError('loginMissing', { status: 401 })
    return { accessToken, identity }
  }

  async function ask(request: { method: string; path: string; body?: object; isWrite: boolean }, signal?: AbortSignal) {
    const { accessToken, identity } = identify()
    const { method, path, isWrite } = request
    const deadline = new AbortController()
    const abort = () => deadline.abort(signal?.reason)
    // Runs on until the answer has been read, not just until it begins.
    const timer = setTimeout(() => deadline.abort(), PATIENCE_MS)
    signal?.addEventListener('abort', abort, { once: true })
    let isSent = false
    try {
      // A signal that is already aborted fires no event, so the listener above would miss it.
      signal?.throwIfAborted()
      const body = request.body && encodeBody(request.body)
      // Set before sending, since a request that fails may still have arrived. What fails earlier,
      // such as a body that is too large, has changed nothing.
      isSent = true
      const response = await send(`${origin}${ROOT}${path}`, {
        method,
        body,
        signal: deadline.signal,
        redirect: 'error',
        credentials: 'omit',
        cache: 'no-store',
        referrerPolicy: 'no-referrer',
        headers: {
          Authorization: `Bearer ${accessToken}`,
          Accept: 'application/json',
          ...(body !== undefined && { 'Content-Type': 'application/json' }),
        },
      })
      if (!response.ok) throw refusalOf(response.status, isWrite)
      const reply = await readReply(response)
      // Asks the same function that `identify` took the identity from. An answer for one login
      // must not reach the next one.
      const isSameIdentity = (currentLogin ?? token)() === identity
      if (!isSameIdentity) throw new CollaborationServiceError('loginChanged', { status: 401, outcomeUnknown: isWrite })
      return reply
    } catch (error) {
      if (error instanceof CollaborationServiceError) throw error
      const outcomeUnknown = isWrite && isSent
      throw new CollaborationServiceError(outcomeUnknown ? 'unclear' : 'unavailable', { outcomeUnknown, cause: error })
    } finally {
      clearTimeout(timer)
      signal?.removeEventListener('abort', abort)
    }
  }

  return {
    origin,
    async read(path, signal, parse, body) {
      const reply = await ask({ method: body ? 'POST' : 'GET', path, body, isWrite: false }, signal)
      try {
        return parse(reply)
      } catch (cause) {
        throw new CollaborationServiceError('invalidReply', { status: 200, cause })
      }
    },
    async write(method, path, body, signal, parse) {
      const reply = await ask({ method, path, body, isWrite: true }, signal)
      try {
        return parse(reply)
      } catch (cause) {
        // The service has accepted the request, but its answer can't be used, so what came of it
        // counts as unknown.
        throw new CollaborationServiceError('incomplete', { status: 200, outcomeUnknown: true, cause })
      }
    },
  }
}

function checkOrigin(text: string): string {
  const url = URL.parse(text)
  const isLoopback = ['localhost', '127.0.0.1', '[::1]'].includes(url?.hostname ?? '')
  const isSafe = url?.protocol === 'https:' || (url?.protocol === 'http:' && isLoopback)
  // `origin` has no path and no default port, so a trailing slash or a written-out `:443` makes it
  // differ and fail. Text that can't be parsed gives null and fails as well.
  if (url?.origin !== text || !isSafe) throw new Error('协作服务地址无效')
  return text
}

function encodeBody(body: object): string {
  const text = JSON.stringify(body)
  // Bytes count, not characters: 22,000 Chinese characters take 66,000 bytes in UTF-8 and are over
  // the 65,536.
  if (utf8Length(text) > MAX_BODY_BYTES) throw new RangeError('The request is too large')
  return text
}

function refusalOf(status: number, isWrite: boolean): CollaborationServiceError {
  if (status === 401) return new CollaborationServiceError('loginOver', { status })
  if (status === 403 || status === 404) return new CollaborationServiceError('noAccess', { status })
  // On a write a 503 leaves the outcome open, while a 409 counts as settled. On a read neither
  // does.
  return new CollaborationServiceError('refused', { status, outcomeUnknown: isWrite && status >= 500 })
}

/** What the answer holds, which may be null. */
async function readReply({ body }: Response): Promise<unknown> {
  if (!body) throw new TypeError('The answer is empty')
  const decoder = new TextDecoder('utf-8', { fatal: true })
  const reader = body.getReader()
  let text = ''
  let total = 0
  for (;;) {
    const { value, done } = await reader.read()
    if (done) break
    total += value.byteLength
    if (total > MAX_REPLY_BYTES) {
      // Nobody waits for the end of it.
      void reader.cancel().catch(() => {})
      throw new RangeError('The answer is too large')
    }
    // A character split between two chunks is held back until the next one. The last `decode`
    // below throws if half a character is left, as the decoder is fatal.
    text += decoder.decode(value, { stream: true })
  }
  const reply: unknown = JSON.parse(text + decoder.decode())
  if (typeof reply !== 'object' || reply === null || !('data' in reply)) throw new TypeError('The answer has no data')
  return reply.data
}
