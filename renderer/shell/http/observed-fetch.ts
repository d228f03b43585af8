import type { ConsoleLogger } from '../diagnostics/console-logger.ts'
import { getLogger } from '../diagnostics/logger.ts'
import { isAbortError, isNetworkError } from '../diagnostics/ui-error.ts'
import { isApiRequest, isAuthRecoverableRequest, requestOrigin } from './api-request.ts'
import type { HttpAuthConfig } from './auth-config.ts'
import { networkStatusMonitor } from './network-status.ts'

/** Set to "1" on a request whose sender renews the sign-in itself. It is never sent. */
export const AUTH_RECOVERY_HEADER = 'X-Client-Auth-Recovery-Managed'

export interface AppRequestInit extends RequestInit {
  /** In milliseconds; only requests through the shell know it. */
  timeout?: number
}

export type AppFetch = (input: RequestInfo | URL, init?: AppRequestInit) => Promise<Response>

export interface SentRequest {
  url: string
  method: string
  headers: Headers
  signal: AbortSignal | undefined
}

export interface FetchRoute {
  send: (url: string) => AppFetch
  authConfig: () => HttpAuthConfig
  /** Whether this Authorization header stands for the sign-in as it is now: an older one needs no renewal. */
  isCurrent: (authorization: string) => boolean
  log: {
    started(request: SentRequest): void
    finished(request: SentRequest, status: number): void
    failed(request: SentRequest, error: unknown): void
  }
}

/**
 * A fetch that tells the network status monitor how requests to the product API went, and has an expired sign-in
 * renewed. It never repeats a request.
 */
export function createObservedFetch(route: FetchRoute): AppFetch {
  return async (input, init = {}) => {
    const request = describeRequest(input, init)
    const { url, headers, signal } = request
    const isRecoveryManaged = headers.get(AUTH_RECOVERY_HEADER) === '1'
    if (isRecoveryManaged) headers.delete(AUTH_RECOVERY_HEADER)

    route.log.started(request)
    try {
      const response = await route.send(url)(input, { ...init, headers })
      if (isApiRequest(url)) tellMonitor(() => networkStatusMonitor.responded(requestOrigin(url), response.status))
      if (response.status === 401 && !isRecoveryManaged) await renewSignIn(route, request, response)
      route.log.finished(request, response.status)
      return response
    } catch (error) {
      if (!signal?.aborted && isApiRequest(url)) {
        tellMonitor(() => networkStatusMonitor.failed(requestOrigin(url), error))
      }
      route.log.failed(request, error)
      throw error
    }
  }
}

/** What is to be sent. A `Request` object brings along whatever `init` doesn't name. */
export function describeRequest(input: RequestInfo | URL, init: RequestInit): SentRequest {
  const given = input instanceof Request ? input : undefined
  return {
    url: given?.url ?? String(input),
    method: init.method ?? given?.method ?? 'GET',
    headers: new Headers(init.headers ?? given?.headers),
    signal: init.signal ?? given?.signal,
  }
}

/** `transport` names the way that a request takes. */
export function createRequestLog(
  log: Pick<ConsoleLogger, 'debug' | 'warn' | 'error'>,
  transport: (url: string) => string,
): FetchRoute['log'] {
  return {
    started: ({ url, method }) => log.debug('发起请求', { url, method, transport: transport(url) }),
    finished: ({ url }, status) => log.debug('请求完成', { url, status }),
    failed({ url }, error) {
      if (isCancellation(error)) log.debug('请求已取消', { url })
      else if (isNetworkError(error)) log.warn('请求暂时不可达', { url, error: String(error) })
      else log.error('请求失败', error, { url })
    },
  }
}

/** Also knows the errors by which libraries say that they were aborted. */
export function isCancellation(error: unknown): boolean {
  return isAbortError(error) || (error instanceof Error && /abort/i.test(error.message))
}

async function renewSignIn({ authConfig, isCurrent }: FetchRoute, request: SentRequest, response: Response) {
  const { url, headers } = request
  const authorization = headers.get('Authorization')
  const { onAuthError } = authConfig()
  if (!onAuthError || !isAuthRecoverableRequest(url) || authorization === null || !isCurrent(authorization)) return
  try {
    await onAuthError(response.clone())
  } catch (error) {
    if (isNetworkError(error)) throw error
    logger().warn('处理鉴权失败回调异常', { url, status: response.status, error })
  }
}

/** Whoever listens to the monitor can't turn an answer into a failure. */
function tellMonitor(tell: () => void): void {
  try {
    tell()
  } catch (error) {
    logger().error('A listener of the network status failed', error)
  }
}

const logger = () => getLogger('HttpFetch')
