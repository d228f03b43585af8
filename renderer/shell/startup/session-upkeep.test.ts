/*
 * Exercises the upkeep of a sign-in under fake timers: starting the agent, trying again, renewing
 * the token and confirming a sign-in after an outage. keepUp joins reactive sign-in and startup
 * objects to a runtime that writes its calls to a list, and `seen` empties that list once the
 * watchers have run. A test changes the sign-in, asks `seen` and gets what has happened since the
 * last question. keepVerifyingSignIn is tested apart, with a smaller sign-in of its own.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick, reactive } from 'vue'
import { createSessionUpkeep, keepVerifyingSignIn } from './session-upkeep.ts'

// Set before each upkeep is created, so its pauses of up to 45 minutes pass only when a test
// advances them.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** Keeps up a sign-in whose agent starts as `start` says. */
function keepUp(start: () => Promise<unknown> = async () => {}) {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  const auth = reactive({
    token: '',
    user: null as { id: string } | null,
    isSessionVerified: false,
    lastAuthNetworkError: null as unknown,
    refreshAccessToken: vi.fn(async () => true),
  })
  const startup = reactive({ coldBootInProgress: false })
  const steps: string[] = []
  // Writes the call down, then returns the test's own promise, which decides whether the start
  // succeeds, fails or stays open.
  const record = (name: string) => (trigger: string) => (steps.push(`${name} ${trigger}`), start())
  const upkeep = createSessionUpkeep({
    auth,
    startup,
    runtime: {
      ensureReadyForColdBoot: record('cold'),
      ensureReadyForRouteAccess: record('warm'),
      markSignedOut: (reason) => void steps.push(`signed out ${reason}`),
    },
    expire: async (reason) => void steps.push(`expire ${reason}`),
  })
  return {
    auth,
    startup,
    upkeep,
    /** What has happened since the last question. */
    async seen() {
      // Vue's watchers run first, then the promises and timers that are due now; reading earlier
      // could miss a reaction.
      await nextTick()
      await vi.advanceTimersByTimeAsync(0)
      return steps.splice(0)
    },
  }
}

test('the agent starts with every sign-in that the service has confirmed, and hears of its end', async () => {
  const { auth, startup, upkeep, seen } = keepUp()
  upkeep.installAuthWatcher()
  // A second installation must not add a second watcher: the list below holds one entry, not two.
  upkeep.installAuthWatcher()
  expect(await seen()).toEqual(['signed out missing_auth_token'])
  // A token without a confirmed user starts nothing.
  auth.token = 'one'
  expect(await seen()).toEqual([])
  // Both fields change in the same tick, so the watcher reacts once to the finished state.
  Object.assign(auth, { user: { id: 'ann' }, isSessionVerified: true })
  expect(await seen()).toEqual(['warm auth:auth_token_changed'])
  // From here on a change of the token leads to the cold start instead of the warm one.
  startup.coldBootInProgress = true
  auth.token = 'two'
  expect(await seen()).toEqual(['cold startup:auth_token_changed'])
  Object.assign(auth, { token: '', user: null })
  expect(await seen()).toEqual(['signed out auth_token_cleared'])
  // The session still counts as verified from before, so the new user's agent starts at once, with
  // the reason of a first start and not of a changed token.
  Object.assign(auth, { token: 'three', user: { id: 'bo' } })
  expect(await seen()).toEqual(['cold startup:startup'])
  // The new user is not confirmed yet, so the agent only hears that the former one is gone.
  Object.assign(auth, { token: 'four', user: { id: 'cy' }, isSessionVerified: false })
  expect(await seen()).toEqual(['signed out auth_user_changed'])
})

test('a start that can’t succeed yet is tried again ever later, until the sign-in changes', async () => {
  // This code marks a failure worth another try, unlike the one in the next test.
  const failure = Object.assign(new Error('not yet'), { code: 'DEVICE_HOST_UNAVAILABLE' })
  const { auth, upkeep, seen } = keepUp(() => Promise.reject(failure))
  Object.assign(auth, { token: 'one', user: { id: 'ann' }, isSessionVerified: true })
  upkeep.installAuthWatcher()
  expect(await seen()).toEqual(['cold startup:startup'])
  // The pause doubles from 2 seconds and stops growing at 60: after 32 it would be 64. The count
  // goes on rising.
  for (const [delay, count] of [
    [2000, 1],
    [4000, 2],
    [8000, 3],
    [16_000, 4],
    [32_000, 5],
    [60_000, 6],
    [60_000, 7],
  ]) {
    // One millisecond before the pause ends nothing may have happened; the last one brings the
    // next try.
    await vi.advanceTimersByTimeAsync(delay! - 1)
    expect(await seen()).toEqual([])
    await vi.advanceTimersByTimeAsync(1)
    expect(await seen()).toEqual([`cold startup:retry_${count}`])
  }
  Object.assign(auth, { token: '', user: null })
  // Takes the sign-out itself off the list, so the last check would show only a retry that
  // outlived it.
  await seen()
  // Ten minutes is well beyond the longest pause, so a retry still waiting would have run.
  await vi.advanceTimersByTimeAsync(600_000)
  expect(await seen()).toEqual([])
})

test('a start that failed for good, or belongs to an earlier sign-in, has no consequences', async () => {
  const answers = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const { auth, upkeep, seen } = keepUp(() => answers[0]!.promise)
  Object.assign(auth, { token: 'one', user: { id: 'ann' }, isSessionVerified: true })
  // Starts by hand before the watcher exists, so a start is already open when the token changes.
  void upkeep.autoStartAgentRuntime('startup', 'silent')
  upkeep.installAuthWatcher()
  await seen()
  auth.token = 'two'
  await seen()
  // All starts share this promise, so the one for `one` and the one for `two` fail together, and
  // neither may be tried again.
  answers[0]!.reject(Object.assign(new Error('no'), { code: 'AGENT_RUNTIME_BROKEN' }))
  await vi.advanceTimersByTimeAsync(600_000)
  expect(await seen()).toEqual([])
})

test('the sign-in is renewed in time, again after an outage, and ends only when the service says so', async () => {
  const { auth, upkeep, seen } = keepUp()
  Object.assign(auth, { token: 'one', user: { id: 'ann' }, isSessionVerified: true })
  upkeep.installAuthWatcher()
  await vi.advanceTimersByTimeAsync(45 * 60_000)
  expect(auth.refreshAccessToken).toHaveBeenCalledTimes(1)

  auth.refreshAccessToken.mockResolvedValue(false)
  auth.lastAuthNetworkError = new Error('offline')
  // Two requests at the same time share one renewal: the count goes from 1 to 2, not to 3.
  await Promise.all([upkeep.refreshAuthSession('a'), upkeep.refreshAuthSession('b')])
  expect(auth.refreshAccessToken).toHaveBeenCalledTimes(2)
  // After an outage the renewal is tried again by itself within half a minute.
  await vi.advanceTimersByTimeAsync(30_000)
  expect(auth.refreshAccessToken).toHaveBeenCalledTimes(3)

  auth.lastAuthNetworkError = null
  // The token changes while the renewal is under way, so this refusal arrives for a token that is
  // no longer the current one.
  auth.refreshAccessToken.mockImplementationOnce(async () => ((auth.token = 'of somebody else'), false))
  await upkeep.refreshAuthSession('late')
  await seen()
  // The mock above served one call only, so this one gets false again. With no network error and
  // the same token it counts as a refusal.
  await upkeep.refreshAuthSession('refused')
  expect(await seen()).toEqual(['expire auth_session_refresh_failed:refused'])
})

test('a sign-in that could not be confirmed is confirmed when the service is back', async () => {
  const auth = reactive({
    isSessionVerified: false,
    lastAuthNetworkError: null as unknown,
    initAuth: vi.fn(async () => {
      // No failure that the page knows: it says nothing about the sign-in, so the page asks on.
      auth.lastAuthNetworkError = new Error('HTTP 425')
      return false
    }),
  })
  keepVerifyingSignIn(auth)
  // The sign-in starts without an error, so it is this change that sets the asking going.
  auth.lastAuthNetworkError = new TypeError('Failed to fetch')
  await nextTick()
  // The first try comes after 2 seconds and the next 4 seconds later, so these six seconds hold
  // two.
  await vi.advanceTimersByTimeAsync(2000 + 4000)
  expect(auth.initAuth).toHaveBeenCalledTimes(2)
  Object.assign(auth, { isSessionVerified: true, lastAuthNetworkError: null })
  await nextTick()
  // A confirmed sign-in ends the asking, so the count stays at two.
  await vi.advanceTimersByTimeAsync(600_000)
  expect(auth.initAuth).toHaveBeenCalledTimes(2)
})
