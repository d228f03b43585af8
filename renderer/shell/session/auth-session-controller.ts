import type { AuthUser } from './auth-replies.ts'

/** The sign-in as its owner holds it. */
export interface AuthSessionSnapshot {
  accessToken: string
  refreshToken: string
  loginSessionId: string | null
  user: AuthUser | null
  /** Whether the service has confirmed it since the page started. */
  verified: boolean
  networkUnavailable: boolean
}

export interface AuthProfile {
  user: AuthUser
  loginSessionId: string | null
}

export interface AuthRefresh {
  accessToken: string
  loginSessionId: string | null
}

export type AuthClearReason =
  | 'missing_credentials'
  /** The service refused the sign-in, or knows it under another login session id. */
  | 'confirmed_revoke'
  | 'explicit_logout'

/** What the controller needs of the owner of the sign-in. */
export interface AuthSessionPort {
  snapshot(): AuthSessionSnapshot
  clear(reason: AuthClearReason): Promise<void>
  /** Null when the service refuses the token. Rejects only when it can't be reached or is unavailable, as `refresh`. */
  fetchUser(accessToken: string): Promise<AuthProfile | null>
  refresh(refreshToken: string): Promise<AuthRefresh | null>
  /** Signs out at the service. */
  revoke(credentialKey: string): Promise<void>
  setNetworkUnavailable(unavailable: boolean): void
  setVerified(verified: boolean): void
  setVerifying?(verifying: boolean): void
  onFailure(kind: 'read' | 'refresh', error: unknown): void

  /** Takes over both at once, in place of the two that follow. */
  applyProfile?(profile: AuthProfile): Promise<void>
  applyUser?(user: AuthUser): void
  applyLoginSessionId?(id: string | null): void
  /** Takes over both at once, in place of the next and the id's. */
  applyRefresh?(refresh: AuthRefresh): Promise<void>
  applyAccessToken?(token: string): void

  /** Unless false, a refresh also confirms the user. */
  refreshVerifiesUser?: boolean
  shouldRefreshBeforeRead?(accessToken: string): boolean
  /** The owner's own way to sign out; then it clears the sign-in itself. */
  retireBeforeLogout?(): Promise<void>
}

/** Each operation answers whether it succeeded. */
export interface AuthSessionController {
  getCurrentUser(): Promise<boolean>
  refreshAccessToken(): Promise<boolean>
  /** Verifies the stored sign-in, and refreshes it when needed. */
  initAuth(): Promise<boolean>
  /** Rejects when the service doesn't confirm; the user is still signed in then. */
  logout(): Promise<boolean>
}

/**
 * Verifies, refreshes and ends the sign-in. Only a refusal by the service ends it, never an outage. What was asked for
 * one sign-in never touches the next: its late answers are dropped.
 */
export function createAuthSessionController(port: AuthSessionPort): AuthSessionController {
  const refreshes = new Map<string, Promise<boolean>>()
  const verifications = new Map<string, Promise<boolean>>()
  const currentKey = () => credentialKey(port.snapshot())

  async function getCurrentUser(): Promise<boolean> {
    const before = port.snapshot()
    const key = credentialKey(before)
    if (!before.accessToken) {
      await port.clear('missing_credentials')
      return false
    }
    let profile: AuthProfile | null
    try {
      profile = await port.fetchUser(before.accessToken)
    } catch (error) {
      if (currentKey() !== key) return false
      port.onFailure('read', error)
      port.setNetworkUnavailable(true)
      return false
    }
    if (currentKey() !== key) return false
    port.setNetworkUnavailable(false)
    if (profile) {
      if (isOtherLogin(before, profile)) {
        await port.clear('confirmed_revoke')
        return false
      }
      await adoptProfile(profile)
      if (currentKey() !== key) return false
    }
    port.setVerified(profile !== null)
    return profile !== null
  }

  async function refreshAccessToken(): Promise<boolean> {
    const before = port.snapshot()
    const key = credentialKey(before)
    if (!before.refreshToken || key === null) {
      port.setNetworkUnavailable(false)
      await port.clear('missing_credentials')
      return false
    }
    return singleFlight(refreshes, key, () => refresh(before, key))
  }

  async function refresh(before: AuthSessionSnapshot, key: string): Promise<boolean> {
    let result: AuthRefresh | null
    try {
      result = await port.refresh(before.refreshToken)
    } catch (error) {
      if (currentKey() !== key) return false
      port.onFailure('refresh', error)
      port.setNetworkUnavailable(true)
      port.setVerified(before.verified && port.snapshot().user !== null)
      return false
    }
    if (currentKey() !== key) return false
    port.setNetworkUnavailable(false)
    if (!result || isOtherLogin(before, result)) {
      await port.clear('confirmed_revoke')
      return false
    }
    await adoptRefresh(result)
    if (currentKey() !== key) return false
    const isConfirmed = port.refreshVerifiesUser === false ? before.verified : true
    port.setVerified(isConfirmed && port.snapshot().user !== null)
    return true
  }

  async function initAuth(): Promise<boolean> {
    const before = port.snapshot()
    const key = credentialKey(before)
    if (!before.accessToken || key === null) {
      port.setVerified(true)
      return false
    }
    return singleFlight(verifications, key, async () => {
      port.setVerifying?.(true)
      try {
        return await verify(before.accessToken, key)
      } finally {
        const newKey = currentKey()
        if (newKey === key || newKey === null) port.setVerifying?.(false)
      }
    })
  }

  async function verify(accessToken: string, key: string): Promise<boolean> {
    const refreshFirst = port.shouldRefreshBeforeRead?.(accessToken) ?? false
    if (refreshFirst && !(await refreshOrEnd(key))) return false

    if (await getCurrentUser()) return currentKey() === key
    if (currentKey() !== key || port.snapshot().networkUnavailable) return false
    if (refreshFirst) {
      await port.clear('confirmed_revoke')
      return false
    }
    if (!(await refreshOrEnd(key))) return false
    const isVerified = await getCurrentUser()
    if (currentKey() !== key) return false
    if (!isVerified) await endUnlessUnavailable()
    return isVerified
  }

  async function refreshOrEnd(key: string): Promise<boolean> {
    const isRefreshed = await refreshAccessToken()
    if (currentKey() !== key) return false
    if (!isRefreshed) await endUnlessUnavailable()
    return isRefreshed
  }

  async function endUnlessUnavailable(): Promise<void> {
    if (!port.snapshot().networkUnavailable) await port.clear('confirmed_revoke')
  }

  async function logout(): Promise<boolean> {
    const key = currentKey()
    await port.retireBeforeLogout?.()
    if (key !== null) await port.revoke(key)
    if (port.retireBeforeLogout) return true
    if (currentKey() !== key) return false
    await port.clear('explicit_logout')
    return true
  }

  async function adoptProfile(profile: AuthProfile): Promise<void> {
    if (port.applyProfile) return port.applyProfile(profile)
    port.applyUser?.(profile.user)
    port.applyLoginSessionId?.(profile.loginSessionId)
  }

  async function adoptRefresh(result: AuthRefresh): Promise<void> {
    if (port.applyRefresh) return port.applyRefresh(result)
    port.applyLoginSessionId?.(result.loginSessionId)
    port.applyAccessToken?.(result.accessToken)
  }

  return { getCurrentUser, refreshAccessToken, initAuth, logout }
}

/** A refresh never changes it; another sign-in does. */
function credentialKey({ refreshToken, accessToken }: AuthSessionSnapshot): string | null {
  return refreshToken || accessToken || null
}

/** A sign-in without a stored id accepts any. */
function isOtherLogin(before: AuthSessionSnapshot, reported: { loginSessionId: string | null }): boolean {
  return before.loginSessionId !== null && before.loginSessionId !== reported.loginSessionId
}

function singleFlight(
  running: Map<string, Promise<boolean>>,
  key: string,
  start: () => Promise<boolean>,
): Promise<boolean> {
  const current = running.get(key)
  if (current) return current
  const started = start().finally(() => running.delete(key))
  running.set(key, started)
  return started
}
