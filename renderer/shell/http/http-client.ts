import { createConsoleLogger } from '../diagnostics/console-logger.ts'
import { isAbortError, isNetworkError, networkFailureMessage } from '../diagnostics/ui-error.ts'
import { codeOf } from '../diagnostics/thrown-values.ts'
import { interfaceLocale } from '../text/i18n.ts'
import { getApiRoot } from './api-origin.ts'
import { buildAuthHeaders, getHttpAuthConfig } from './auth-config.ts'
import { ApiError, responseErrorMessage } from './api-error.ts'
import { AUTH_RECOVERY_HEADER } from './observed-fetch.ts'
import { checkReplyLimit, readProtocolReply } from './protocol-reply.ts'
import { startDeadline } from './request-deadline.ts'
import { webFetch } from './web-fetch.ts'

export { ApiError }

export interface HttpRequestOptions extends Omit<RequestInit, 'headers'> {
  headers?: Record<string, string>
  /** In milliseconds, for one try with its answer; without it a request waits as long as the platform does. */
  timeout?: number
  /** Sends no token of the client's own, and treats a 401 like any other refusal. */
  skipAuth?: boolean
}

type ReadReply<Result> = (response: Response, signal: AbortSignal | undefined) => Promise<Result>

/**
 * Talks to the product API on behalf of the user who is signed in. Every failure is an `ApiError`, except an abort and
 * the failure to renew the sign-in for lack of a network.
 */
export class HttpClient {
  readonly #baseUrl: string | undefined

  constructor(baseUrl?: string) {
    this.#baseUrl = baseUrl
  }

  /** Answers the parsed JSON reply, as all but the last two do. */
  request(path: string, options: HttpRequestOptions = {}): Promise<unknown> {
    return this.#exchange(path, options, readJson)
  }

  get(path: string, options: HttpRequestOptions = {}): Promise<unknown> {
    return this.request(path, { ...options, method: 'GET' })
  }

  post(path: string, body?: unknown, options: HttpRequestOptions = {}): Promise<unknown> {
    return this.request(path, { ...options, method: 'POST', body: toJson(body) })
  }

  put(path: string, body?: unknown, options: HttpRequestOptions = {}): Promise<unknown> {
    return this.request(path, { ...options, method: 'PUT', body: toJson(body) })
  }

  patch(path: string, body?: unknown, options: HttpRequestOptions = {}): Promise<unknown> {
    return this.request(path, { ...options, method: 'PATCH', body: toJson(body) })
  }

  delete(path: string, options: HttpRequestOptions = {}): Promise<unknown> {
    return this.request(path, { ...options, method: 'DELETE' })
  }

  postBinary(path: string, bytes: BufferSource, options: HttpRequestOptions = {}): Promise<unknown> {
    const headers = { ...options.headers, 'Content-Type': 'application/octet-stream' }
    return this.request(path, { ...options, headers, method: 'POST', body: bytes })
  }

  upload(path: string, form: FormData, options: HttpRequestOptions = {}): Promise<unknown> {
    return this.request(path, { ...options, method: 'POST', body: form })
  }

  getBlob(path: string, options: HttpRequestOptions = {}): Promise<Blob> {
    return this.#exchange(path, { ...options, method: 'GET' }, (response) => response.blob())
  }

  /** Answers a reply of the agent protocol. */
  async requestBytes(path: string, options: HttpRequestOptions = {}, maxBytes = 65_536): Promise<Uint8Array> {
    checkReplyLimit(maxBytes)
    return this.#exchange(path, options, (response, signal) => readProtocolReply(response, maxBytes, signal))
  }

  async #exchange<Result>(path: string, options: HttpRequestOptions, read: ReadReply<Result>): Promise<Result> {
    try {
      const url = (this.#baseUrl ?? getApiRoot()) + path
      return await exchangeAsSignedIn(url, options, read)
    } catch (error) {
      throw describeFailure(error, options.signal)
    }
  }
}

/** The one that every service uses. */
export const httpClient = new HttpClient()

const logger = createConsoleLogger('HttpClient')

/** Renews an expired sign-in once and repeats the request once. */
async function exchangeAsSignedIn<Result>(
  url: string,
  options: HttpRequestOptions,
  read: ReadReply<Result>,
): Promise<Result> {
  const { skipAuth, timeout, signal } = options
  const token = currentToken()
  const session = currentSession()
  // No answer meant for one session may reach the next.
  const checkSession = () => {
    if (skipAuth || (!signal?.aborted && currentSession() === session)) return
    throw new DOMException('Request authentication context changed', 'AbortError')
  }
  const send = async () => {
    const deadline = startDeadline(timeout, signal ?? undefined)
    const init = { ...options, headers: buildHeaders(options), signal: deadline.signal }
    const response = await deadline.watch(webFetch(url, init))
    return { response, deadline }
  }

  let { response, deadline } = await send()
  try {
    checkSession()
    if (response.status === 401 && !skipAuth) {
      deadline.end()
      const newToken = token && (await renewToken(token, response))
      checkSession()
      if (!newToken) throw new ApiError('认证失败，请重新登录', 401)
      logger.info('Token刷新成功，重试请求', { url })
      ;({ response, deadline } = await send())
      checkSession()
    }
    const readAnswer: ReadReply<Result | ApiError> = response.ok ? read : readRefusal
    const result = await deadline.watch(readAnswer(response, deadline.signal))
    checkSession()
    if (!(result instanceof ApiError)) return result
    logger.error('HTTP请求失败', result, { url, status: response.status, method: options.method ?? 'GET' })
    throw result
  } finally {
    deadline.end()
  }
}

function currentToken(): string {
  return getHttpAuthConfig().tokenProvider.getToken() || ''
}

/** A session keeps its refresh token as long as it lives. */
function currentSession(): string {
  return getHttpAuthConfig().tokenProvider.getRefreshToken?.() || currentToken()
}

async function renewToken(oldToken: string, refusal: Response): Promise<string | null | undefined> {
  const { onAuthError } = getHttpAuthConfig()
  if (!onAuthError) return null
  // Another request may have renewed it meanwhile.
  const token = currentToken()
  return token && token !== oldToken ? token : onAuthError(refusal)
}

function buildHeaders({ headers, skipAuth, body }: HttpRequestOptions): Headers {
  // What the service says to the user has to be in the language of the interface.
  const built = new Headers({ 'Content-Type': 'application/json', 'Accept-Language': interfaceLocale.value })
  const layers = [headers, skipAuth ? {} : buildAuthHeaders(), { [AUTH_RECOVERY_HEADER]: '1' }]
  for (const [name, value] of layers.flatMap((layer) => Object.entries(layer ?? {}))) built.set(name, value)
  // The platform names the boundary between the parts.
  if (body instanceof FormData) built.delete('Content-Type')
  return built
}

function toJson(body: unknown): string | undefined {
  return body ? JSON.stringify(body) : undefined
}

async function readJson(response: Response): Promise<unknown> {
  const text = await response.text()
  try {
    return JSON.parse(text)
  } catch (error) {
    logger.error('解析响应JSON失败', error)
    throw new ApiError('响应格式错误', 0, error)
  }
}

async function readRefusal(response: Response, signal: AbortSignal | undefined): Promise<ApiError> {
  const { status, statusText } = response
  const text = await response.text().catch(() => {
    signal?.throwIfAborted()
    // It is a refusal all the same, though its body broke off.
    return ''
  })
  const body = parseOrEmpty(text)
  return new ApiError(responseErrorMessage(body, `请求失败: ${status} ${statusText}`), status, body)
}

function parseOrEmpty(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return {}
  }
}

function describeFailure(error: unknown, signal: AbortSignal | null | undefined): unknown {
  const isAbort = isAbortError(error) || (signal?.aborted && error === signal.reason)
  if (error instanceof ApiError || isAbort || codeOf(error) === 'AUTH_REFRESH_UNAVAILABLE') return error
  if (isNetworkError(error)) return new ApiError(networkFailureMessage(error), 0, error, 'NETWORK_UNAVAILABLE')
  return new ApiError(error instanceof Error ? error.message : '网络请求失败', 0, error)
}
