import { requireApiOrigin } from '../../../../shell/http/api-origin.ts'
import { webFetch } from '../../../../shell/http/web-fetch.ts'
import { useAuthStore } from '../../../../shell/session/auth-store.ts'
import { CollaborationServiceClient } from './collaboration-service-client.ts'

/** The collaboration service for whoever is signed in on this page at the moment. */
export function createPageCollaborationService(): CollaborationServiceClient {
  const auth = useAuthStore()
  const token = () => auth.token
  const currentLogin = () => (auth.token ? auth.loginSessionId : null)
  return new CollaborationServiceClient({
    controlOrigin: requireApiOrigin(),
    token,
    currentLogin,
    fetch: repeatedWhenRenewed(webFetch, token, currentLogin),
  })
}

/**
 * Access tokens last an hour. `send` renews one that was refused, but doesn't repeat the request: it is sent once more
 * with the new one, unless that is somebody else's.
 */
export function repeatedWhenRenewed(
  send: typeof fetch,
  token: () => string,
  currentLogin: () => string | null,
): typeof fetch {
  return async (input, init) => {
    const [refused, login] = [token(), currentLogin()]
    const response = await send(input, init)
    const renewed = token()
    const isRenewed = renewed !== '' && renewed !== refused && currentLogin() === login
    if (response.status !== 401 || !isRenewed) return response
    const headers = new Headers(init?.headers)
    headers.set('Authorization', `Bearer ${renewed}`)
    return send(input, { ...init, headers })
  }
}
