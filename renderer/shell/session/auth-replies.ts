import { isCanonicalUuid } from '@quillstead/types/uuid'
import { memberOf } from '../diagnostics/thrown-values.ts'

/** As the service describes the user; it may add fields of its own. */
export interface AuthUser {
  id?: string
  email?: string | null
  username?: string | null
  full_name?: string | null
  bio?: string | null
  avatar_url?: string | null
  has_password?: boolean | null
  requires_password_setup?: boolean | null
  [field: string]: unknown
}

/** What every endpoint answers: 200 stands for success. Members are still of any type. */
export interface AuthServiceReply {
  success?: unknown
  status?: unknown
  message?: unknown
  detail?: unknown
  data?: unknown
}

/** The service gave no answer that says anything about the request. */
export class AuthServiceUnavailableError extends Error {
  override readonly name = 'AuthServiceUnavailableError'
  readonly status: number

  constructor(message: string, status: number) {
    super(message)
    this.status = status
  }
}

/** Tells a refusal, which it answers, from a service that is unavailable, which it throws. */
export async function parseAuthServiceResponse(response: Response): Promise<AuthServiceReply> {
  const { ok, status } = response
  if (status >= 500 || [408, 425, 429].includes(status)) {
    throw new AuthServiceUnavailableError('登录服务暂时不可用，请稍后重试。', status)
  }
  const reply = parseRecord(await response.text())
  if (reply) return reply
  if (ok) throw new AuthServiceUnavailableError('登录服务返回了无效响应，请稍后重试。', 502)
  return { status, message: '登录请求未通过，请重试。' }
}

export interface AuthTokenResult {
  access_token: string
  refresh_token?: string
  user: AuthUser
  login_session_id?: string
}

/** Reads what a sign-in brings. */
export function parseAuthTokenResponse(reply: unknown): AuthTokenResult {
  const tokens = readTokens(reply)
  const user = memberOf(memberOf(reply, 'data'), 'user')
  if (!tokens.access_token || !isUser(user)) throw new Error('认证响应缺少 access_token 或 user')
  return { ...tokens, access_token: tokens.access_token, user }
}

export interface RefreshTokenResult {
  access_token: string
  refresh_token?: string
  login_session_id?: string
  expires_in: unknown
  token_type: unknown
}

export function parseRefreshTokenResponse(reply: unknown): RefreshTokenResult {
  const tokens = readTokens(reply)
  const data = memberOf(reply, 'data')
  if (!tokens.access_token) throw new Error('刷新令牌响应缺少 access_token')
  return {
    ...tokens,
    access_token: tokens.access_token,
    expires_in: memberOf(data, 'expires_in'),
    token_type: memberOf(data, 'token_type'),
  }
}

/** The user in a reply: a member of its data, or the data itself without what isn't the user's. */
export function readUser(reply: unknown): AuthUser | null {
  const data = memberOf(reply, 'data')
  const user = memberOf(data, 'user')
  if (isUser(user)) return user
  if (!isUser(data)) return null
  const fields = Object.entries(data).filter(([name]) => !SESSION_FIELDS.includes(name))
  return fields.length > 0 ? Object.fromEntries(fields) : null
}

/** Only the canonical form of a UUID counts. */
export function normalizeLoginSessionId(value: unknown): string | null {
  return isCanonicalUuid(value) ? value : null
}

const SESSION_FIELDS = [
  'user',
  'token',
  'access_token',
  'refresh_token',
  'login_session_id',
  'expires_in',
  'token_type',
]

function readTokens(reply: unknown) {
  const data = memberOf(reply, 'data')
  const read = (name: string) => {
    const value = memberOf(memberOf(data, 'token'), name) ?? memberOf(data, name)
    return typeof value === 'string' && value ? value : undefined
  }
  const refreshToken = read('refresh_token')
  const loginSessionId = read('login_session_id')
  return {
    access_token: read('access_token'),
    ...(refreshToken && { refresh_token: refreshToken }),
    ...(loginSessionId && { login_session_id: loginSessionId }),
  }
}

function isUser(value: unknown): value is AuthUser {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

function parseRecord(text: string): AuthServiceReply | null {
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'object' ? value : null
  } catch {
    return null
  }
}
