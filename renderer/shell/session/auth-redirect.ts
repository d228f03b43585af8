import type { AuthUser } from './auth-replies.ts'

/** Where to go after signing in: a path of this application, as the address gave it, or the fallback. */
export function sanitizeAuthRedirect(value: unknown, fallback = '/'): string {
  const wanted: unknown = Array.isArray(value) ? value[0] : value
  const path = typeof wanted === 'string' ? wanted.trim() : ''
  return path.startsWith('/') && !LEADS_AWAY.test(path) && !path.startsWith('/auth') ? path : fallback
}

/** The same after setting a password. */
export function sanitizePasswordSetupRedirect(value: unknown, fallback = '/'): string {
  const path = sanitizeAuthRedirect(value, fallback)
  return path.startsWith('/setup-password') ? fallback : path
}

/** Accounts that sign in by e-mail code may have none. */
export function userHasPassword(user: AuthUser | null | undefined): boolean {
  return user?.has_password ?? user?.requires_password_setup === false
}

/** Browsers read a backslash as a slash and skip control characters, so both can hide another host. */
// oxlint-disable-next-line no-control-regex
const LEADS_AWAY = /^\/[/\\]|[\u0000-\u001f\u007f]/
