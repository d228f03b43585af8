/*
 * Runs the route check against a hand-made auth state. Each row gives the starting fields, what
 * asking the service changes or throws, and the expected verdict; the page has to be covered
 * during the question and uncovered after it.
 */
import { expect, test, vi } from 'vitest'
import { clientBlockingOverlayActive } from '../state/client-blocking.ts'
import { verifyRouteAuthentication, type RouteAuthState } from './route-access.ts'

/**
 * A stored but unverified sign-in, the state in which the check has to ask.
 */
const stored = { isAuthenticated: false, hasStoredSession: true, isSessionVerified: false, lastAuthNetworkError: null }

test.each<[Partial<RouteAuthState>, (state: RouteAuthState) => Partial<RouteAuthState> | Error, string]>([
  [{ isAuthenticated: true }, () => new Error('not asked'), 'authenticated'],
  [{ hasStoredSession: false }, () => new Error('not asked'), 'expired'],
  [{ isSessionVerified: true }, () => new Error('not asked'), 'expired'],
  [{}, () => ({ isAuthenticated: true }), 'authenticated'],
  [{}, () => ({ lastAuthNetworkError: new TypeError('Failed to fetch') }), 'unavailable'],
  [{}, () => ({ hasStoredSession: false }), 'expired'],
  [{}, () => new Error('broken'), 'expired'],
])('a screen for %o', async (start, verify, access) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const state: RouteAuthState = {
    ...stored,
    ...start,
    async initAuth() {
      expect(clientBlockingOverlayActive.value).toBe(true)
      const change = verify(state)
      if (change instanceof Error) throw change
      // Changed in place, because the check reads the fields of this same object again once
      // `initAuth` has resolved.
      Object.assign(state, change)
      return state.isAuthenticated
    },
  }
  expect(await verifyRouteAuthentication(state)).toBe(access)
  expect(clientBlockingOverlayActive.value).toBe(false)
})
