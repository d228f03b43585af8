import { networkFailureMessage } from '../diagnostics/ui-error.ts'
import { ApiError } from '../http/api-error.ts'
import { configureDesktopHttpAuth, configureHttpAuth, type HttpAuthConfig } from '../http/auth-config.ts'
import { useAuthStore } from './auth-store.ts'

/** From now on the page's requests carry the sign-in of the store, which renews it when a request is refused. */
export function installHttpAuthentication(): void {
  const store = useAuthStore()
  const config: HttpAuthConfig = {
    tokenProvider: {
      getToken: () => store.token || null,
      getRefreshToken: () => store.refreshToken || null,
    },
    async onAuthError() {
      if (await store.refreshAccessToken()) return store.token
      const outage = store.lastAuthNetworkError
      // A service that can't be asked hasn't refused anybody.
      if (outage) throw new ApiError(networkFailureMessage(outage), 0, outage, 'AUTH_REFRESH_UNAVAILABLE')
      return null
    },
  }
  configureHttpAuth(config)
  configureDesktopHttpAuth(config)
}
