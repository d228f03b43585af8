/*
 * Runs the real session store on a fresh Pinia, signed out and then signed in, without opening a
 * connection.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { useAuthStore } from '../../../shell/session/auth-store.ts'
import { useHostedProjectSessionStore } from './hosted-project-session-store.ts'

beforeEach(() => void setActivePinia(createPinia()))
afterEach(() => useAuthStore().clearAuth())

test('screens learn of another login, and nobody who is signed out reaches a project', async () => {
  const store = useHostedProjectSessionStore()
  const reference = { kind: 'hosted', projectId: '', canonicalHomeBinding: '' } as const
  // Refused before a session is made, so the empty reference isn't looked at.
  await expect(store.acquire(reference)).rejects.toThrow('登录会话已结束')
  const before = store.generation
  useAuthStore().setAuth('access', { id: 'ann' }, 'refresh', crypto.randomUUID())
  // Read without waiting for a tick: the generation has to grow during setAuth itself.
  expect(store.generation).toBeGreaterThan(before)
  const left = new Error('left')
  // Somebody is signed in now, so the abort is what rejects, with the caller's own reason.
  await expect(store.acquire(reference, AbortSignal.abort(left))).rejects.toBe(left)
})
