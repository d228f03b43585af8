import type { DesktopAgentRuntimeSession } from '@quillstead/types/agent-runtime-device'

/** The page's sign-in. Its members are read anew each time. */
export interface SignIn {
  readonly token: string
  readonly refreshToken: string
  readonly user: unknown
  readonly isSessionVerified: boolean
  /** Why the service could not be asked the last time, if it couldn't. */
  readonly lastAuthNetworkError: unknown
  /** Asks the service for the stored sign-in. Answers whether it stands. */
  initAuth(): Promise<boolean>
}

export interface VerifiedSessionDependencies {
  signIn(): SignIn
  /** Where the account is. Throws when the application has no such place. */
  apiOrigin(): string
}

/**
 * Gives the session that a device may work for: only one that the sign-in service has confirmed. While the service is
 * away, this computer knows whether it has done so before.
 */
export interface VerifiedSession {
  currentVerifiedSession(): DesktopAgentRuntimeSession | null
  /** Rejects with the code of what is in the way. */
  ensureVerifiedQuillsteadSession(): Promise<DesktopAgentRuntimeSession>
  /** Tells the sign-ins of a page apart. Renewing one doesn't change it; empty when nobody is signed in. */
  signInKey(): string
}

export function createVerifiedSession({ signIn, apiOrigin }: VerifiedSessionDependencies): VerifiedSession {
  function currentVerifiedSession(): DesktopAgentRuntimeSession | null {
    const { token, refreshToken, user, isSessionVerified, lastAuthNetworkError } = signIn()
    if (!token || !user || !(isSessionVerified || lastAuthNetworkError)) return null
    return {
      schemaVersion: 'quillstead.desktop.agent-runtime-session.v1',
      apiOrigin: apiOrigin(),
      accessToken: token,
      refreshToken,
    }
  }

  return {
    currentVerifiedSession,
    async ensureVerifiedQuillsteadSession() {
      if (!signIn().token) throw sessionNotReady('AUTH_SESSION_MISSING')
      const known = currentVerifiedSession()
      if (known) return known
      const isConfirmed = await signIn().initAuth()
      const isUnreachable = Boolean(signIn().lastAuthNetworkError)
      const session = currentVerifiedSession()
      if (session && (isConfirmed || isUnreachable)) return session
      throw sessionNotReady(isUnreachable ? 'AUTH_SESSION_NETWORK_UNAVAILABLE' : 'AUTH_SESSION_EXPIRED')
    },
    signInKey: () => signIn().refreshToken || signIn().token,
  }
}

export function isSameSession(one: DesktopAgentRuntimeSession | null, other: DesktopAgentRuntimeSession | null) {
  return (
    one !== null &&
    other !== null &&
    one.apiOrigin === other.apiOrigin &&
    one.accessToken === other.accessToken &&
    one.refreshToken === other.refreshToken
  )
}

type SessionFailure =
  | 'AUTH_SESSION_MISSING'
  | 'AUTH_SESSION_EXPIRED'
  | 'AUTH_SESSION_NETWORK_UNAVAILABLE'
  | 'DEVICE_IDENTITY_HELPER_CANCELLED'

export function sessionNotReady(code: SessionFailure): Error {
  return Object.assign(new Error('AI Assistant session is not ready'), { code })
}
