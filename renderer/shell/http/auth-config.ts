export interface TokenProvider {
  getToken(): string | null
  getRefreshToken?(): string | null
}

/** Where requests find the sign-in, and who renews it. */
export interface HttpAuthConfig {
  readonly tokenProvider: TokenProvider
  /**
   * Gets a reply that says 401, its body unread, and answers the new access token, or nothing when the sign-in has
   * ended. Without a way to the service it rejects with the code "AUTH_REFRESH_UNAVAILABLE".
   */
  readonly onAuthError?: (response: Response) => Promise<string | null>
}

const storedTokens: TokenProvider = {
  getToken: () => localStorage.getItem('auth_token'),
  getRefreshToken: () => localStorage.getItem('refresh_token'),
}

let webConfig: HttpAuthConfig = { tokenProvider: storedTokens }
let desktopConfig: HttpAuthConfig = { tokenProvider: storedTokens }

/** For requests that the page sends itself. */
export function configureHttpAuth(changes: Partial<HttpAuthConfig>): void {
  webConfig = { ...webConfig, ...changes }
}

export function getHttpAuthConfig(): HttpAuthConfig {
  return webConfig
}

export function buildAuthHeaders(headers: Record<string, string> = {}): Record<string, string> {
  return withBearer(headers, webConfig)
}

/** For requests that may go through the shell, and for commands that need a token. */
export function configureDesktopHttpAuth(changes: Partial<HttpAuthConfig>): void {
  desktopConfig = { ...desktopConfig, ...changes }
}

export function getDesktopHttpAuthConfig(): HttpAuthConfig {
  return desktopConfig
}

export function getAccessToken(): string | null {
  return desktopConfig.tokenProvider.getToken()
}

export function withAuthorizationHeader(headers: Record<string, string> = {}): Record<string, string> {
  return withBearer(headers, desktopConfig)
}

function withBearer(headers: Record<string, string>, { tokenProvider }: HttpAuthConfig): Record<string, string> {
  const token = tokenProvider.getToken()
  return token ? { ...headers, Authorization: `Bearer ${token}` } : { ...headers }
}
