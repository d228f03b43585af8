import { getLogger } from '../diagnostics/logger.ts'
import { messageOf } from '../diagnostics/thrown-values.ts'
import { acquireClientBlockingOverlay } from '../state/client-blocking.ts'

export interface RouteAuthState {
  readonly isAuthenticated: boolean
  readonly hasStoredSession: boolean
  readonly isSessionVerified: boolean
  readonly lastAuthNetworkError: unknown
  initAuth(): Promise<boolean>
}

/** "unavailable" says that the sign-in can't be verified right now. */
export type RouteAccess = 'authenticated' | 'expired' | 'unavailable'

/** Whether the user may see a screen that needs a sign-in. Covers the page while it asks the service. Never rejects. */
export async function verifyRouteAuthentication(auth: RouteAuthState): Promise<RouteAccess> {
  if (auth.isAuthenticated) return 'authenticated'
  if (!auth.hasStoredSession || auth.isSessionVerified) return 'expired'
  const uncover = acquireClientBlockingOverlay({ source: 'route-access', reason: 'auth_verification' })
  try {
    if ((await auth.initAuth()) && isAuthenticated(auth)) return 'authenticated'
    return auth.lastAuthNetworkError && auth.hasStoredSession ? 'unavailable' : 'expired'
  } catch (error) {
    getLogger('RouteAccess').warn('Route auth verification failed', { message: messageOf(error) })
    return auth.lastAuthNetworkError ? 'unavailable' : 'expired'
  } finally {
    uncover()
  }
}

/** Asked anew: it may have changed since the first question. */
function isAuthenticated(auth: RouteAuthState): boolean {
  return auth.isAuthenticated
}
