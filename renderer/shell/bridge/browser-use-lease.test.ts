/*
 * Follows the leases through a subscription, as a page would, while a fake clock that starts at 0
 * decides when they end. The leases live in the module and outlast a test, so each test has to
 * leave none behind. The last test checks the names of scopes and profiles instead.
 */
import { browserUseProfileId, browserUseScopeId } from '@quillstead/types/device-surfaces'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  acquireBrowserUseInteractiveLease,
  markBrowserUseInteractiveLeaseStale,
  releaseBrowserUseInteractiveLease,
  subscribeBrowserUseInteractiveLeases,
  type BrowserUseInteractiveLease,
} from './browser-use-lease.ts'

let held: readonly BrowserUseInteractiveLease[] = []
let stop = () => {}
beforeEach(() => {
  vi.useFakeTimers({ now: 0 })
  stop = subscribeBrowserUseInteractiveLeases((leases) => (held = leases))
})
afterEach(() => {
  // Every lease has a timer, so running them all empties the shared state. This must come before
  // the real clock returns, which would drop the timers and keep the leases.
  vi.runAllTimers()
  stop()
  vi.useRealTimers()
})

const scopeId = browserUseScopeId('c1')

test('a renewed lease stays the same lease, with a new end and nothing left of the old request', () => {
  const first = acquireBrowserUseInteractiveLease({ scopeId, runId: 'r1', phase: 'hard', reason: 'click', ttlMs: 1000 })
  vi.advanceTimersByTime(900)
  markBrowserUseInteractiveLeaseStale({ scopeId, reason: 'user_navigate' })
  expect(held).toMatchObject([{ stale: true, reason: 'user_navigate' }])

  const { leaseId, startedAt } = first
  expect(acquireBrowserUseInteractiveLease({ scopeId, ttlMs: 1000 })).toEqual({
    leaseId,
    startedAt,
    capability: 'browser_use',
    scopeId,
    owner: 'agent',
    expiresAt: new Date(1900).toISOString(),
    stale: false,
  })
  // Renewed at 900 for 1000 ms, the lease ends at 1900. It is still held at 1899, so the first
  // timer, due at 1000, was cancelled.
  vi.advanceTimersByTime(999)
  expect(held).toHaveLength(1)
  vi.advanceTimersByTime(1)
  expect(held).toEqual([])
})

test('a call that ended late doesn’t take the lease of the next', () => {
  acquireBrowserUseInteractiveLease({ scopeId, runId: 'r1', toolCallId: 't2' })
  releaseBrowserUseInteractiveLease({ scopeId, runId: 'r1', toolCallId: 't1' })
  releaseBrowserUseInteractiveLease({ scopeId: browserUseScopeId('c2') })
  expect(held).toHaveLength(1)
  releaseBrowserUseInteractiveLease({ scopeId })
  expect(held).toEqual([])
})

test('every owner has a browser of its own', () => {
  expect(browserUseScopeId(' ')).toBe('browser:agent-runtime:pending')
  // An owner really called "pending" must not share a scope with one that isn't known yet.
  expect(new Set(['pending', 'c1', 'c2', ''].map(browserUseScopeId)).size).toBe(4)
  expect(browserUseProfileId('c1', 'conversation')).not.toBe(browserUseProfileId('c2', 'conversation'))
  expect(browserUseProfileId('c1', 'shared')).toBe(browserUseProfileId('c2', 'shared'))
})
