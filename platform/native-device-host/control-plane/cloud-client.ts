import type { DesktopAgentRuntimeSession } from '@quillstead/types/agent-runtime-device'
import { DeviceHostError } from '../errors.ts'

export interface CloudClient {
  configure(session: DesktopAgentRuntimeSession): void
  clear(): void
  /** Where the session belongs. Fails without one. */
  apiOrigin(): string
  /** Empty without one. It stays the same for as long as the user is signed in. */
  refreshToken(): string
  /**
   * Answers what the cloud's answer holds. A refusal of the cloud's own comes as `CloudRefusal`. A signal that times out
   * says that the cloud can't be reached.
   */
  ask<Data>(method: 'GET' | 'POST', path: string, body?: object, signal?: AbortSignal): Promise<Data>
}

/** The cloud has understood the request and won't do it. */
export class CloudRefusal extends DeviceHostError {
  /** The service's word for the reason. */
  readonly refusal: string

  constructor(refusal: string) {
    super('DEVICE_CONTROL_PLANE_REFUSED', `The cloud service refused a request of the agent runtime: ${refusal}`)
    this.refusal = refusal
  }
}

const PATIENCE_MS = 30_000

/** Speaks for the signed-in user. Keeps the session in memory only. */
export function createCloudClient(fetchImpl: typeof fetch): CloudClient {
  let session: DesktopAgentRuntimeSession | null = null
  let renewal: { refreshToken: string; accessToken: Promise<string> } | null = null

  function current(): DesktopAgentRuntimeSession {
    if (!session) throw new DeviceHostError('AUTH_SESSION_MISSING', 'Nobody is signed in')
    return session
  }

  async function send(url: URL, init: RequestInit, signal?: AbortSignal): Promise<Response> {
    const patience = AbortSignal.timeout(PATIENCE_MS)
    try {
      return await fetchImpl(url, {
        ...init,
        redirect: 'error',
        signal: signal ? AbortSignal.any([signal, patience]) : patience,
      })
    } catch (error) {
      const isTooLate = patience.aborted || isTimeOut(signal?.reason)
      if (signal?.aborted && !isTooLate) throw error
      throw isTooLate ? unreachable('DEVICE_CONTROL_PLANE_TIMEOUT', error) : unreachable(undefined, error)
    }
  }

  /** The access token lasts an hour, the application much longer. */
  function renewed({ apiOrigin, refreshToken }: DesktopAgentRuntimeSession): Promise<string> {
    if (renewal?.refreshToken !== refreshToken) {
      const accessToken = renew(apiOrigin, refreshToken).finally(() => (renewal = null))
      renewal = { refreshToken, accessToken }
    }
    return renewal.accessToken
  }

  async function renew(apiOrigin: string, refreshToken: string): Promise<string> {
    const url = new URL('/api/v1/auth/refresh', apiOrigin)
    const response = await send(url, jsonRequest('POST', { refresh_token: refreshToken }))
    const { data, refusal } = await answerOf<{ access_token: string }>(response)
    // The page ends the sign-in for this, so nothing else may look like it.
    if (refusal) throw new DeviceHostError('AUTH_SESSION_EXPIRED', 'The sign-in is over')
    if (!data) throw unreachable()
    if (session?.refreshToken === refreshToken) session = { ...session, accessToken: data.access_token }
    return data.access_token
  }

  return {
    configure: (configured) => void (session = configured),
    clear: () => void (session = null),
    apiOrigin: () => current().apiOrigin,
    refreshToken: () => session?.refreshToken ?? '',

    async ask<Data>(method: 'GET' | 'POST', path: string, body?: object, signal?: AbortSignal): Promise<Data> {
      const asker = current()
      const url = new URL(path, asker.apiOrigin)
      const request = (token: string) => send(url, jsonRequest(method, body, token), signal)
      let response = await request(asker.accessToken)
      if (response.status === 401) response = await request(await renewed(asker))
      const { data, refusal } = await answerOf<Data>(response)
      if (data !== undefined) return data
      // A token that was renewed a moment ago is good, whatever the service says.
      if (!refusal || response.status === 401) throw unreachable()
      throw new CloudRefusal(refusal)
    },
  }
}

function jsonRequest(method: string, body?: object, token?: string): RequestInit {
  return {
    method,
    headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
    body: body && JSON.stringify(body),
  }
}

/**
 * Something else may answer in the service's place, with whatever it likes: the sign-in page of a network, for example.
 * Only the service itself names the reason of a refusal.
 */
async function answerOf<Data>(response: Response): Promise<{ data?: Data; refusal?: string }> {
  const { ok, status } = response
  const body = (await response.json().catch(() => null)) as { data?: Data; code?: unknown } | null
  if (ok) return { data: body?.data }
  const isRefusal = status >= 400 && status < 500 && status !== 429 && typeof body?.code === 'string'
  return isRefusal ? { refusal: String(body.code) } : {}
}

function isTimeOut(reason: unknown): boolean {
  return reason instanceof DOMException && reason.name === 'TimeoutError'
}

function unreachable(code = 'DEVICE_CONTROL_PLANE_UNAVAILABLE', cause?: unknown): DeviceHostError {
  return new DeviceHostError(code, 'The cloud service cannot be reached', { retryable: true, cause })
}
