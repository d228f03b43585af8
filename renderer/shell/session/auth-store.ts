import { defineStore } from 'pinia'
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { getLogger } from '../diagnostics/logger.ts'
import { notifyTelemetryAuthenticated } from '../telemetry/telemetry.ts'
import { authApi, type FirstPassword } from './auth-api.ts'
import { userHasPassword } from './auth-redirect.ts'
import { normalizeLoginSessionId, type AuthUser } from './auth-replies.ts'
import { AUTH_SILENCE_MS, readProfile, renewAccessToken, revokeAccessToken } from './auth-service.ts'
import { createAuthSessionController } from './auth-session-controller.ts'
import { createExpiryHandling } from './expiry-handling.ts'
import { sessionHooks } from './session-hooks.ts'
import { createSignInActions } from './sign-in-actions.ts'
import { followStoredSignIn, readStoredSignIn, writeStoredSignIn, type StoredSignIn } from './stored-sign-in.ts'

const SIGNED_OUT: StoredSignIn = { accessToken: '', refreshToken: '', loginSessionId: null, user: null }

/** Holds the one account that is signed in, and keeps it in the page's storage. */
export const useAuthStore = defineStore('auth', () => {
  const token = ref('')
  const refreshToken = ref('')
  const loginSessionId = ref<string | null>(null)
  const user = ref<AuthUser | null>(null)
  const isSessionVerified = ref(false)
  const authVerificationInProgress = ref(false)
  const loading = ref(false)
  /** Why the service could not be asked the last time, if it couldn't. The sign-in is kept then. */
  const lastAuthNetworkError = shallowRef<unknown>(null)

  const isHeld = () => Boolean(token.value || user.value)
  const { expire, whileLeaving, isLeaving } = createExpiryHandling({ isHeld, clear: clearAuth })
  hold(readStoredSignIn())

  const { initAuth, refreshAccessToken, logout } = createAuthSessionController({
    snapshot: () => ({
      accessToken: token.value,
      refreshToken: refreshToken.value,
      loginSessionId: loginSessionId.value,
      user: user.value,
      verified: isSessionVerified.value,
      networkUnavailable: Boolean(lastAuthNetworkError.value),
    }),
    async clear(reason) {
      // The user has to hear of it as long as there is a sign-in to lose. Nobody waits until the page has moved.
      if (reason !== 'explicit_logout' && isHeld()) void expire(reason)
      else clearAuth()
    },

    fetchUser(accessToken) {
      // A stored sign-in was good before, and its user works on while the service is away. It is asked again then.
      const canGoOn = user.value !== null && !isSessionVerified.value && !lastAuthNetworkError.value
      return readProfile(accessToken, canGoOn ? AUTH_SILENCE_MS : undefined)
    },
    refresh: renewAccessToken,
    async revoke(credentialKey) {
      await sessionHooks().stopRuntime()
      try {
        const isCurrent = credentialKey === (refreshToken.value || token.value)
        if (isCurrent) await revokeAccessToken(token.value)
      } catch (error) {
        sessionHooks().resumeRuntime()
        throw error
      }
    },

    onFailure(kind, error) {
      lastAuthNetworkError.value = error
      getLogger('AuthStore').warn('The sign-in service could not be asked', { kind, error })
    },
    setNetworkUnavailable(unavailable) {
      if (!unavailable) lastAuthNetworkError.value = null
    },
    setVerified,
    setVerifying: (verifying) => void (authVerificationInProgress.value = verifying),

    applyUser(newUser) {
      user.value = newUser
      storeChanges({ user: newUser })
    },
    applyLoginSessionId(id) {
      loginSessionId.value = id
      storeChanges({ loginSessionId: id })
    },
    applyAccessToken(accessToken) {
      token.value = accessToken
      storeChanges({ accessToken })
    },
  })

  function hold(signIn: StoredSignIn) {
    token.value = signIn.accessToken
    refreshToken.value = signIn.refreshToken
    loginSessionId.value = signIn.loginSessionId
    user.value = signIn.user
    isSessionVerified.value = false
    lastAuthNetworkError.value = null
    // A verification that still runs is another sign-in's, and won't report its end any more.
    authVerificationInProgress.value = false
  }

  function setVerified(verified: boolean) {
    isSessionVerified.value = verified
    if (verified && user.value) notifyTelemetryAuthenticated()
  }

  /** Takes over a new sign-in, which the service has just confirmed. */
  function setAuth(accessToken: string, newUser: AuthUser, newRefreshToken?: string | null, sessionId?: string | null) {
    const signIn: StoredSignIn = {
      accessToken,
      refreshToken: newRefreshToken ?? '',
      loginSessionId: normalizeLoginSessionId(sessionId),
      user: newUser,
    }
    hold(signIn)
    writeStoredSignIn(signIn)
    setVerified(true)
  }

  function clearAuth() {
    storeChanges(SIGNED_OUT)
    hold(SIGNED_OUT)
  }

  /** Another window may just have stored another sign-in, which isn't this page's to change. */
  function storeChanges(changes: Partial<StoredSignIn>) {
    const stored = readStoredSignIn()
    const isOwn = stored.refreshToken === refreshToken.value || stored.accessToken === token.value
    if (isOwn) writeStoredSignIn(changes)
  }

  /** Merges what the service has saved of the user's profile. */
  function updateUser(changes: AuthUser) {
    if (!user.value) return
    Object.assign(user.value, changes)
    storeChanges({ user: user.value })
  }

  async function initializePassword(form: FirstPassword): Promise<void> {
    const account = user.value?.id
    const saved = await authApi.initializePassword(form)
    if (user.value?.id === account) updateUser({ ...saved, has_password: true })
  }

  /** Another window has signed in, signed out or renewed the sign-in. */
  function followOtherWindows() {
    const signIn = readStoredSignIn()
    if (signIn.refreshToken && signIn.refreshToken === refreshToken.value) {
      token.value = signIn.accessToken
      user.value = signIn.user ?? user.value
    } else if (signIn.accessToken) {
      if (signIn.accessToken === token.value) return
      hold(signIn)
      initAuth().catch((error: unknown) => getLogger('AuthStore').error('Verifying the sign-in failed', error))
    } else if (isHeld()) {
      hold(SIGNED_OUT)
      void expire('signed_out_in_another_window')
    }
  }
  onScopeDispose(followStoredSignIn(followOtherWindows))

  return {
    token,
    refreshToken,
    user,
    loginSessionId,
    isSessionVerified,
    lastAuthNetworkError,
    loading,
    authVerificationInProgress,
    isAuthenticated: computed(() => Boolean(token.value && user.value && isSessionVerified.value)),
    hasStoredSession: computed(() => Boolean(token.value)),
    hasPassword: computed(() => userHasPassword(user.value)),
    setAuth,
    updateUser,
    ...createSignInActions({ loading, setAuth }),
    initializePassword,
    initAuth,
    refreshAccessToken,
    logout: () => whileLeaving(logout),
    whileLeaving,
    isLeaving,
    clearAuth,
    /** Ends a sign-in that the service no longer accepts; others call `handleAuthExpiry`. */
    expire,
  }
})
