import { statusOf } from '../diagnostics/thrown-values.ts'
import { getAccessToken } from '../http/auth-config.ts'
import { httpClient } from '../http/http-client.ts'
import { useAuthStore } from '../session/auth-store.ts'

/** One request about the abilities that the product brings along. */
export interface SystemCapabilityCall {
  method: 'GET' | 'PUT'
  /** Below the API root. */
  path: string
  body?: object
  signal?: AbortSignal
}

export type SendSystemCapabilityCall = (call: SystemCapabilityCall) => Promise<unknown>

/**
 * Speaks for the account that is signed in now. `guard` throws once that has changed: the client's own renewal would
 * send the same request for whoever is signed in by then.
 */
export function createSystemCapabilityRequests(guard: () => void): SendSystemCapabilityCall {
  async function send({ method, path, body, signal }: SystemCapabilityCall): Promise<unknown> {
    guard()
    signal?.throwIfAborted()
    const token = getAccessToken()
    if (!token) throw new Error('SYSTEM_CAPABILITY_ACCOUNT_UNAVAILABLE')
    const options = { signal, skipAuth: true, headers: { Authorization: `Bearer ${token}` } }
    return method === 'GET' ? httpClient.get(path, options) : httpClient.put(path, body, options)
  }

  return async (call) => {
    try {
      return await send(call)
    } catch (error) {
      // A token lives an hour, and a window stays open for days.
      const isTooOld = statusOf(error) === 401
      if (!isTooOld || !(await useAuthStore().refreshAccessToken())) throw error
      return send(call)
    }
  }
}
