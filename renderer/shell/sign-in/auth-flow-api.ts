import { memberOf } from '../diagnostics/thrown-values.ts'
import { BaseApiService } from '../http/api-service.ts'
import type { AuthUser } from '../session/auth-replies.ts'
import { AUTH_TIMEOUT_MS } from '../session/auth-service.ts'

export type AuthFlowMethod = 'email' | 'google'

export interface AuthFlowRequest {
  /** Made by the client: whoever repeats a request means the same flow. */
  flow_id: string
  method: AuthFlowMethod
  application_id?: string
  client_type: string
  client_app: string
  email?: string
  /** Where the links of the service lead back to. */
  redirect_uri: string
  marketing_email_consent: boolean
}

export type AuthFlowStatus = (typeof STATUSES)[number]

/** How a flow stands. */
export interface AuthFlowReply {
  /** Missing when the service says nothing that this client knows. */
  status?: AuthFlowStatus
  /** "originating_client": it goes on in the client that started it. */
  continuation?: string
  /** The page on which Google asks the user. */
  auth_url?: string
  /** What the user has to know, such as where the code appears when no mail is sent. */
  notice?: string
  /** These two come with a claim. */
  token?: { access_token?: string; refresh_token?: string; login_session_id?: string }
  user?: AuthUser
}

/** A sign-in in steps at the cloud service. Whoever knows a flow's secret owns it; no call needs a sign-in. */
export class AuthFlowApi extends BaseApiService {
  constructor() {
    super('/v1/auth/flows')
  }

  start(request: AuthFlowRequest, secret: string): Promise<AuthFlowReply> {
    return this.#send('POST', '', secret, request)
  }

  read(flowId: string, secret: string): Promise<AuthFlowReply> {
    return this.#send('GET', `/${encodeURIComponent(flowId)}`, secret)
  }

  /** Such as "verify", "registration", "ack" or "cancel". */
  action(flowId: string, secret: string, name: string, body: object = {}): Promise<AuthFlowReply> {
    return this.#send('POST', `/${encodeURIComponent(flowId)}/${name}`, secret, body)
  }

  /** Exchanges a flow that is ready for tokens. */
  claim(flowId: string, secret: string, idempotencyKey: string): Promise<AuthFlowReply> {
    return this.action(flowId, secret, 'claim', { idempotency_key: idempotencyKey })
  }

  async #send(method: string, path: string, secret: string, body?: object): Promise<AuthFlowReply> {
    const reply = await this.client.request(this.buildPath(path), {
      method,
      body: body && JSON.stringify(body),
      headers: { 'X-Auth-Flow-Secret': secret },
      skipAuth: true,
      timeout: AUTH_TIMEOUT_MS,
    })
    return readReply(memberOf(reply, 'data'))
  }
}

const STATUSES = ['pending', 'verified', 'ready', 'completed', 'failed', 'cancelled', 'expired'] as const

function readReply(data: unknown): AuthFlowReply {
  const token = memberOf(data, 'token')
  const user = memberOf(data, 'user')
  return {
    status: STATUSES.find((known) => known === memberOf(data, 'status')),
    continuation: textMember(data, 'continuation'),
    auth_url: textMember(data, 'auth_url'),
    notice: textMember(data, 'notice'),
    token: {
      access_token: textMember(token, 'access_token'),
      refresh_token: textMember(token, 'refresh_token'),
      login_session_id: textMember(token, 'login_session_id'),
    },
    user: typeof user === 'object' && user !== null ? { ...user } : undefined,
  }
}

function textMember(record: unknown, name: string): string | undefined {
  const value = memberOf(record, name)
  return typeof value === 'string' && value ? value : undefined
}
