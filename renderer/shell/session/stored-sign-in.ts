import { getLogger } from '../diagnostics/logger.ts'
import { normalizeLoginSessionId, type AuthUser } from './auth-replies.ts'

export interface StoredSignIn {
  accessToken: string
  refreshToken: string
  loginSessionId: string | null
  user: AuthUser | null
}

/** Requests of the page find the tokens here, too. */
const KEYS = {
  accessToken: 'auth_token',
  refreshToken: 'refresh_token',
  loginSessionId: 'login_session_id',
  user: 'user_info',
} as const

export function readStoredSignIn(): StoredSignIn {
  return {
    accessToken: read(KEYS.accessToken) ?? '',
    refreshToken: read(KEYS.refreshToken) ?? '',
    loginSessionId: normalizeLoginSessionId(read(KEYS.loginSessionId)),
    user: parseUser(read(KEYS.user)),
  }
}

/** What is empty or null is removed. Without storage the sign-in lasts as long as the page. */
export function writeStoredSignIn({ user, ...texts }: Partial<StoredSignIn>): void {
  if (user !== undefined) write(KEYS.user, user && JSON.stringify(user))
  for (const name of ['loginSessionId', 'refreshToken', 'accessToken'] as const) {
    if (texts[name] !== undefined) write(KEYS[name], texts[name])
  }
}

/**
 * Calls the listener after another window has changed the stored sign-in. The entries arrive one by one, and half of an
 * old sign-in with half of a new one would look like a revoked one, so it waits for the last.
 */
export function followStoredSignIn(listener: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const follow = ({ key }: StorageEvent) => {
    if (key !== null && !Object.values<string>(KEYS).includes(key)) return
    clearTimeout(timer)
    timer = setTimeout(listener, 100)
  }
  window.addEventListener('storage', follow)
  return () => {
    clearTimeout(timer)
    window.removeEventListener('storage', follow)
  }
}

function read(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

function write(key: string, value: string | null): void {
  try {
    if (value) localStorage.setItem(key, value)
    else localStorage.removeItem(key)
  } catch (error) {
    getLogger('AuthStore').warn('Part of the sign-in could not be stored', { key, error })
    // What doesn't fit in must not leave the value of an earlier sign-in behind.
    if (value) write(key, null)
  }
}

function parseUser(json: string | null): AuthUser | null {
  try {
    const user = JSON.parse(json ?? 'null') as AuthUser | null
    return typeof user === 'object' ? user : null
  } catch {
    return null
  }
}
