import { memberOf, statusOf } from '../diagnostics/thrown-values.ts'
import { appFetch } from '../http/app-fetch.ts'
import { buildApiUrl } from '../http/api-origin.ts'
import { AUTH_RECOVERY_HEADER } from '../http/observed-fetch.ts'
import { interfaceLocale } from '../text/i18n.ts'
import { authApi } from './auth-api.ts'
import {
  AuthServiceUnavailableError,
  normalizeLoginSessionId,
  parseAuthServiceResponse,
  readUser,
  type AuthServiceReply,
} from './auth-replies.ts'
import type { AuthProfile, AuthRefresh } from './auth-session-controller.ts'

export interface AuthAnswer {
  reply: AuthServiceReply
  /** The HTTP status. */
  status: number
  ok: boolean
  /** Whether the service did what it was asked for. */
  accepted: boolean
}

export interface AuthRequest {
  method?: 'GET' | 'POST'
  body?: object
  headers?: Record<string, string>
  timeoutMs?: number
}

export const AUTH_TIMEOUT_MS = 15_000
/** For whoever waits while they could go on without the service, which may accept and never answer. */
export const AUTH_SILENCE_MS = 2000

/** Asks the sign-in service. Throws when it gives no answer, never for a refusal. */
export function askAuthService(path: string, request: AuthRequest): Promise<AuthAnswer> {
  const { method = 'POST', body, headers, timeoutMs } = request
  return withinTime(timeoutMs, async (signal) => {
    const response = await appFetch(buildApiUrl(`/api/v1/auth${path}`), {
      method,
      headers: {
        ...(body && { 'Content-Type': 'application/json' }),
        // Refusals are for the user to read. On the way through the shell nobody else adds this.
        'Accept-Language': interfaceLocale.value,
        ...headers,
      },
      body: body && JSON.stringify(body),
      signal,
    })
    const { ok, status } = response
    const reply = await parseAuthServiceResponse(response)
    return { reply, status, ok, accepted: ok && reply.status === 200 }
  })
}

/** Null when the service refuses the token. */
export async function readProfile(accessToken: string, timeoutMs = AUTH_TIMEOUT_MS): Promise<AuthProfile | null> {
  const headers = { ...NO_RECOVERY, Authorization: `Bearer ${accessToken}` }
  const { accepted, reply } = await askAuthService('/me', { method: 'GET', headers, timeoutMs })
  if (!accepted) return null
  const user = readUser(reply)
  // Nobody was refused here.
  if (!user) throw new AuthServiceUnavailableError('登录服务返回了无效响应，请稍后重试。', 502)
  return { user, loginSessionId: readLoginSessionId(reply) }
}

/** Null when the service refuses to renew the sign-in. The refresh token stays as it is. */
export async function renewAccessToken(refreshToken: string): Promise<AuthRefresh | null> {
  const { ok, reply } = await askAuthService('/refresh', {
    body: { refresh_token: refreshToken },
    headers: NO_RECOVERY,
    timeoutMs: AUTH_TIMEOUT_MS,
  })
  const accessToken = memberOf(reply.data, 'access_token')
  const isRenewed = ok && (reply.success === true || reply.status === 200)
  return isRenewed && typeof accessToken === 'string' && accessToken
    ? { accessToken, loginSessionId: readLoginSessionId(reply) }
    : null
}

/** A token that the service doesn't know any more is signed out already. */
export async function revokeAccessToken(accessToken: string): Promise<void> {
  try {
    await authApi.logout(accessToken)
  } catch (error) {
    if (statusOf(error) !== 401) throw error
  }
}

/** These requests are part of renewing the sign-in: a 401 must not renew it once more. */
const NO_RECOVERY = { [AUTH_RECOVERY_HEADER]: '1' }

function readLoginSessionId({ data }: AuthServiceReply): string | null {
  return normalizeLoginSessionId(memberOf(data, 'login_session_id'))
}

async function withinTime<Result>(
  timeoutMs: number | undefined,
  work: (signal?: AbortSignal) => Promise<Result>,
): Promise<Result> {
  if (timeoutMs === undefined) return work()
  const controller = new AbortController()
  const timer = setTimeout(() => controller.abort(), timeoutMs)
  try {
    return await work(controller.signal)
  } catch (error) {
    // What an engine says about an abort isn't for users. This name and word are worded as a time-out.
    throw controller.signal.aborted ? new DOMException('Sign-in request timeout', 'TimeoutError') : error
  } finally {
    clearTimeout(timer)
  }
}
