import { useAuthStore } from './auth-store.ts'

/**
 * Ends an expired sign-in, tells the user and leads to the sign-in page; once, whoever notices it meanwhile. The reason
 * is only logged. Never rejects.
 */
export function handleAuthExpiry(reason: string): Promise<void> {
  return useAuthStore().expire(reason)
}
