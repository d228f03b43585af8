/*
 * Runs the session runtime against a simulated page, where the sign-in is a plain object, the
 * device's answers are scripted and the clock is moved by hand. Each test changes the sign-in or
 * the answers, calls the runtime as a page would, and compares the commands sent to the shell and
 * the resulting state. The order of commands matters as much as their number, because it shows
 * whether a start was shared, reused or repeated. Promises held open by a test let a user leave,
 * change or cancel in the middle of a command.
 */
import type { AgentRuntimeDeviceStatus } from '@quillstead/types/agent-runtime-device'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createDeviceCommands } from '../port/device-commands.ts'
import { AgentRuntimeProductVerticalUnavailableError } from '../port/errors.ts'
import { createPublishedState } from './published-state.ts'
import { createDesktopSessionRuntime } from './session-runtime.ts'

beforeEach(() => {
  // The polls and the time limits run on this clock, and so does Date.now, which lets a test
  // compare a settling time exactly.
  vi.useFakeTimers()
  // Keeps the log out of the test output. The spies still record the calls, which the test of a
  // long start reads.
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const START = 'agent_runtime_device_start'
const STATUS = 'agent_runtime_device_status'
const STOP = 'agent_runtime_device_stop'
const DETACH = 'agent_runtime_device_detach'
const AUTHORIZE = 'agent_runtime_device_authorize_vault'
const CANCEL = 'agent_runtime_device_cancel_vault_authorization'
const PRODUCT = 'agent_runtime_product_readiness'

/**
 * The code is the message too, so a test can look for it with toThrow as well as by the member.
 */
const failure = (code: string) => Object.assign(new Error(code), { code })

/**
 * The changes are spread last and not merged deeply. A process given there replaces the whole
 * default, while "ready: false" alone leaves process.ready true.
 */
function statusOf(runtimeInstanceId: string, changes: Partial<AgentRuntimeDeviceStatus> = {}) {
  const process = { ready: true, pid: 7, runtimeInstanceId }
  return { ready: true, startupProgress: null, lastFailure: null, vaultAuthorization: null, process, ...changes }
}

/** A page where Ann is signed in. Each command gets what `answers` has for it, by default a ready device. */
function openPage({ isDesktop = true } = {}) {
  // The runtime gets this same object at every call, so a test can change the sign-in in the
  // middle of a run. By default it is verified, and verifying it anew would fail.
  const signIn = {
    token: 'ann-1',
    refreshToken: 'ann',
    user: { id: 'ann' } as object | null,
    isSessionVerified: true,
    lastAuthNetworkError: null as unknown,
    initAuth: vi.fn(async () => false),
  }
  const answers: Record<string, (payload: unknown) => unknown> = {}
  const sent: string[] = []
  const published = createPublishedState()
  const expireSignIn = vi.fn(async (_reason: string) => {})
  const runtime = createDesktopSessionRuntime({
    isDesktopClient: () => isDesktop,
    signIn: () => signIn,
    apiOrigin: () => 'https://api.test',
    device: createDeviceCommands(async <Answer>(command: string, payload?: unknown) => {
      // Noted before the answer is made, so commands that fail are counted too.
      sent.push(command)
      // A plain null or undefined from an answer is replaced by the ready device. Only a promise
      // can deliver null to the runtime.
      return (answers[command]?.(payload) ?? statusOf('one')) as Answer
    }),
    published,
    expireSignIn,
  })
  return {
    runtime,
    signIn,
    answers,
    expireSignIn,
    published,
    // Another user means a new refresh token and user object. A test that changes the access token
    // alone shows a renewal instead.
    signInAs: (name: string) => Object.assign(signIn, { token: `${name}-1`, refreshToken: name, user: { id: name } }),
    /** The commands since the last question. */
    sent: () => sent.splice(0),
    // State and reason in one text. Before the first change the reason is empty, which leaves
    // "signed_out " with a space at its end.
    state: () => `${runtime.getSnapshot().state} ${runtime.getSnapshot().reason}`,
  }
}

test('all who need the device share one start, and later ones only ask whether it is still the same', async () => {
  const { runtime, answers, sent, state, published } = openPage()
  const start = vi.fn(() => statusOf('one'))
  answers[START] = start
  // Both calls are made before the start has answered, so the second has to join the first.
  const [read, sending] = await Promise.all([
    runtime.ensureControlPlaneReadyForRead('catalog:list'),
    runtime.ensureReadyForRouteAccess(),
  ])
  // The very same object shows that the two waited for one run.
  expect(read).toBe(sending)
  expect(start.mock.calls).toEqual([
    [
      {
        schemaVersion: 'quillstead.desktop.agent-runtime-session.v1',
        apiOrigin: 'https://api.test',
        accessToken: 'ann-1',
        refreshToken: 'ann',
      },
    ],
  ])
  // The reason comes from the caller who began the run, not from the one who joined it.
  expect([sent(), state()]).toEqual([[START], 'ready read:catalog:list'])
  // Verifying and starting are two busy states in a row, which count as one generation.
  expect(published.readiness.value).toMatchObject({ state: 'ready', generation: 1 })

  await runtime.ensureReadyForColdBoot('again')
  // The reused device leaves the reason of the first run in place, although "again" asked this
  // time.
  expect([sent(), state()]).toEqual([[STATUS], 'ready read:catalog:list'])
  // A different instance id means that the device was replaced since, and so a start follows the
  // question.
  answers[STATUS] = () => statusOf('two')
  await runtime.ensureReadyForColdBoot('again')
  expect([sent(), state()]).toEqual([[STATUS, START], 'ready cold_boot:again'])
})

test('a renewed sign-in starts the device anew, which so gets the new token', async () => {
  const { runtime, signIn, sent } = openPage()
  await runtime.ensureReadyForRouteAccess()
  signIn.token = 'ann-2'
  await runtime.ensureReadyForRouteAccess()
  // No status is asked for in between: the ready session no longer equals the current one, which
  // settles it before the device is asked.
  expect(sent()).toEqual([START, START])
})

// The last column tells whether an ordinary request tries again. The third row has a code that
// isn't usable as one, so the reason ends in the general start failure.
test.each([
  ['DEVICE_HOST_UNAVAILABLE', 'degraded route:a:DEVICE_HOST_UNAVAILABLE', true],
  ['DEVICE_ACTOR_CHANGED', 'fatal route:a:DEVICE_ACTOR_CHANGED', false],
  ['not a code', 'fatal route:a:AGENT_RUNTIME_DEVICE_START_FAILED', false],
])('after the failure "%s" the state is "%s"', async (code, expected, isTriedAgain) => {
  const { runtime, answers, signInAs, sent, state } = openPage()
  answers[START] = () => Promise.reject(failure(code))
  await expect(runtime.ensureReadyForRouteAccess('a')).rejects.toThrow(code)
  expect([sent(), state()]).toEqual([[START], expected])

  await expect(runtime.ensureReadyForRouteAccess('b')).rejects.toThrow(code)
  // After a fatal failure the request is rejected with the same error, and nothing is sent.
  expect(sent()).toEqual(isTriedAgain ? [START] : [])
  // A retry on purpose reaches the device even after a fatal failure.
  await expect(runtime.retryReadiness()).rejects.toThrow(code)
  signInAs('bea')
  await expect(runtime.ensureReadyForRouteAccess('b')).rejects.toThrow(code)
  // One start belongs to the retry and one to the new user, whom the failure of the former session
  // doesn't bind.
  expect(sent()).toEqual([START, START])
})

test('a device that ends as soon as it is ready starts again for the next who needs it', async () => {
  const { runtime, answers, sent, state } = openPage()
  // The retryable flag is enough by itself to make the failure a transient one.
  answers[START] = () => Promise.reject(Object.assign(failure('RUNTIME_NOT_READY'), { retryable: true }))
  await expect(runtime.ensureReadyForRouteAccess('a')).rejects.toThrow()
  expect(state()).toBe('degraded route:a:RUNTIME_NOT_READY')
  // Without a scripted answer the command gets the ready device again.
  delete answers[START]
  await runtime.ensureReadyForRouteAccess('b')
  expect(sent()).toEqual([START, START])
})

test('a device that answers without being ready has failed', async () => {
  const { runtime, answers } = openPage()
  // Only the process is unready here, while the status itself says ready. Both have to be true.
  const process = { ready: false, pid: null, runtimeInstanceId: null }
  answers[START] = () => statusOf('one', { process })
  const message = 'Agent Runtime Device did not become ready'
  await expect(runtime.ensureReadyForRouteAccess()).rejects.toMatchObject({
    message,
    code: 'AGENT_RUNTIME_DEVICE_NOT_READY',
  })
  // Now the device names a cause, whose code takes the place of the general one.
  answers[START] = () => statusOf('one', { process, lastFailure: { startupCause: { code: 'DEVICE_HOST_RESTORING' } } })
  await expect(runtime.retryReadiness()).rejects.toMatchObject({ message, code: 'DEVICE_HOST_RESTORING' })
})

test.each([
  ['nobody is signed in', { token: '' }, 'expired', 'AUTH_SESSION_MISSING'],
  ['the service refuses the sign-in', { isSessionVerified: false }, 'expired', 'AUTH_SESSION_EXPIRED'],
])('no device starts when %s', async (_case, changes, expected, code) => {
  const { runtime, signIn, expireSignIn, sent, state } = openPage()
  // In the second case no network error is noted, so the service has really refused the sign-in.
  Object.assign(signIn, changes)
  await expect(runtime.ensureReadyForRouteAccess()).rejects.toMatchObject({ code })
  expect([sent(), state()]).toEqual([[], `${expected} route:route:${code}`])
  const told = expected === 'expired' ? [[`desktop_runtime_ready_auth_failed:route:route:${code}`]] : []
  expect(expireSignIn.mock.calls).toEqual(told)
})

test('while the service can’t be asked, the shell knows whether the sign-in is good', async () => {
  const { runtime, signIn, sent } = openPage()
  // The same unverified sign-in as in the refused case, except that a network error explains it.
  // That is enough to let the start go ahead.
  Object.assign(signIn, { isSessionVerified: false, lastAuthNetworkError: new Error('offline') })
  await runtime.ensureReadyForRouteAccess()
  expect(sent()).toEqual([START])
})

test('a stored sign-in is verified first', async () => {
  const { runtime, signIn, sent } = openPage()
  signIn.isSessionVerified = false
  // The assignment sets the flag that the runtime reads, and its value is also the answer true.
  signIn.initAuth.mockImplementation(async () => (signIn.isSessionVerified = true))
  await runtime.ensureReadyForColdBoot()
  expect(sent()).toEqual([START])
})

test.each([
  ['succeeds', (start: PromiseWithResolvers<unknown>) => start.resolve(statusOf('one'))],
  ['fails', (start: PromiseWithResolvers<unknown>) => start.reject(failure('AUTH_SESSION_EXPIRED'))],
])('a start that %s after the user has left changes nothing, and the next user gets a start', async (_end, settle) => {
  const { runtime, answers, signInAs, expireSignIn, sent, state } = openPage()
  const first = Promise.withResolvers<unknown>()
  answers[START] = () => first.promise
  // The expectation is attached before the promise can reject, since a rejection that nobody
  // handles would fail the run.
  const left = expect(runtime.ensureReadyForColdBoot()).rejects.toMatchObject({ code: 'AUTH_SESSION_MISSING' })
  // Moves no time, but lets the waiting promises go on until the start has been sent.
  await vi.advanceTimersByTimeAsync(0)
  runtime.markSignedOut('left')
  signInAs('bea')
  // Affects the second start only, as the first already holds its own promise.
  answers[START] = () => statusOf('two')
  const next = runtime.ensureReadyForColdBoot('next')
  settle(first)
  await left
  expect(await next).toMatchObject({ status: statusOf('two') })
  expect([sent(), state()]).toEqual([[START, START], 'ready cold_boot:next'])
  // In the failing case the late error says that the sign-in has expired. It must not sign out the
  // user who came after.
  expect(expireSignIn).not.toHaveBeenCalled()
})

test('who joins the start of another account gets one of their own', async () => {
  const { runtime, answers, signInAs, sent } = openPage()
  const first = Promise.withResolvers<unknown>()
  answers[START] = () => first.promise
  const ann = expect(runtime.ensureReadyForRouteAccess()).rejects.toMatchObject({ code: 'AUTH_SESSION_MISSING' })
  await vi.advanceTimersByTimeAsync(0)
  // Nobody tells the runtime of the change here. It has to notice by itself that the running start
  // is for someone else.
  signInAs('bea')
  const bea = runtime.ensureReadyForRouteAccess()
  answers[START] = () => statusOf('two')
  // Would be a fatal failure for a user who is still there, yet the second request goes on to a
  // start of its own.
  first.reject(failure('DEVICE_ACTOR_CHANGED'))
  await ann
  expect(await bea).toMatchObject({ status: statusOf('two') })
  expect(sent()).toEqual([START, START])
})

test('signing out waits for no start, and the start that it ends counts as no failure', async () => {
  const { runtime, answers, sent, state, published } = openPage()
  const start = Promise.withResolvers<unknown>()
  const stop = Promise.withResolvers<unknown>()
  Object.assign(answers, { [START]: () => start.promise, [STOP]: () => stop.promise })
  const starting = expect(runtime.ensureReadyForColdBoot()).rejects.toMatchObject({ code: 'AUTH_SESSION_MISSING' })
  await vi.advanceTimersByTimeAsync(0)
  const stopping = runtime.stopForSignOut()
  // The stop is sent while the start is still open, so signing out can't hang on a slow device.
  expect(sent()).toEqual([START, STOP])
  start.reject(failure('DEVICE_HOST_UNAVAILABLE'))
  await vi.advanceTimersByTimeAsync(0)
  // The start has failed, but its run waits for the leaving to finish before it judges the
  // failure, so the state hasn't moved.
  expect(published.readiness.value.state).toBe('runtime_starting')
  stop.resolve(statusOf('one', { ready: false }))
  await stopping
  await starting
  // Neither degraded nor fatal: the failure was a result of the stop.
  expect(state()).toBe('signed_out signed_out')
})

test('who misses the device of a leaving user can’t start it again, unless the user stays after all', async () => {
  const { runtime, answers, signInAs, sent, state } = openPage()
  await runtime.ensureReadyForRouteAccess()
  const stop = Promise.withResolvers<unknown>()
  answers[STOP] = () => stop.promise
  const stopping = runtime.stopForSignOut()
  runtime.markRuntimeLost()
  // While the user is leaving, word of a lost device changes nothing.
  expect(state()).toBe('ready route:route')
  const missing = { code: 'AUTH_SESSION_MISSING' }
  await expect(runtime.ensureControlPlaneReadyForRead()).rejects.toMatchObject(missing)
  stop.resolve(null)
  await stopping
  // The sign-in object still holds the first user, so it is the finished stop that keeps the
  // device from starting.
  await expect(runtime.ensureControlPlaneReadyForRead()).rejects.toMatchObject(missing)
  expect([sent(), state()]).toEqual([[START, STOP], 'signed_out signed_out'])

  // A retry on purpose shows that the user stays, and lifts the block.
  await runtime.retryReadiness()
  await runtime.stopForSignOut()
  signInAs('bea')
  await runtime.ensureReadyForRouteAccess()
  // The next user isn't blocked by the second stop, which was made for the former one.
  expect(sent()).toEqual([START, STOP, START])
})

test('a device that can’t be left stays ready, and the next user isn’t signed out by a late answer', async () => {
  const { runtime, answers, signIn, signInAs, state } = openPage()
  await runtime.ensureReadyForRouteAccess()
  answers[STOP] = () => Promise.reject(failure('DEVICE_HOST_UNAVAILABLE'))
  await expect(runtime.stopForSignOut()).rejects.toThrow('DEVICE_HOST_UNAVAILABLE')
  // The stop failed, so the device may still run, and the state goes on saying so.
  expect(state()).toBe('ready route:route')

  const detach = Promise.withResolvers<unknown>()
  answers[DETACH] = () => detach.promise
  // The sign-in is emptied first, and the next user arrives while the detaching is still open.
  Object.assign(signIn, { token: '', refreshToken: '', user: null })
  const detached = runtime.detachForAuthExpiry()
  signInAs('bea')
  await runtime.ensureReadyForRouteAccess('bea')
  detach.resolve(null)
  await detached
  // The late answer would otherwise overwrite the state of the new user with a signed-out one.
  expect(state()).toBe('ready route:bea')
})

test('a lost device is started by the next who needs it', async () => {
  const { runtime, sent, state } = openPage()
  runtime.markRuntimeLost()
  // With no ready device there is nothing to lose, and the initial state remains.
  expect(state()).toBe('signed_out ')
  await runtime.ensureReadyForRouteAccess()
  runtime.markRuntimeLost()
  // Degraded and not fatal, so that the next request may start the device again.
  expect(state()).toBe('degraded runtime_lost')
  await runtime.ensureControlPlaneReadyForRead()
  expect([sent(), state()]).toEqual([[START, START], 'ready read:control_read'])
})

test('the agent’s word that the sign-in is over ends it', async () => {
  const { runtime, expireSignIn, state } = openPage()
  await runtime.ensureReadyForRouteAccess()
  await runtime.handleRuntimeAuthExpired('records', failure('AUTH_SESSION_EXPIRED'))
  expect(state()).toBe('expired records:AUTH_SESSION_EXPIRED')
  // The sign-in is ended with the same reason as the state has, behind a prefix that tells where
  // it came from.
  expect(expireSignIn).toHaveBeenCalledWith('desktop_runtime_auth_expired:records:AUTH_SESSION_EXPIRED')
})

test('who prepares the device shortly after another costs nothing', async () => {
  const { runtime, sent } = openPage()
  await runtime.prewarmForInteraction()
  // One millisecond short of the 15 seconds within which a further call does nothing.
  await vi.advanceTimersByTimeAsync(14_999)
  await runtime.prewarmForInteraction()
  expect(sent()).toEqual([START])
  // An interval of zero switches the limit off, and the device is asked for its status.
  await runtime.prewarmForInteraction('focus', { minIntervalMs: 0 })
  // Counted from the call just before, this reaches the full 15 seconds, so the last call asks
  // again.
  await vi.advanceTimersByTimeAsync(15_000)
  await runtime.prewarmForInteraction()
  expect(sent()).toEqual([STATUS, STATUS])
})

test('a message is only sent to an agent that takes it', async () => {
  const { runtime, answers, sent } = openPage()
  answers[PRODUCT] = () => ({ ready: false, blockers: ['DEVICE_IDENTITY_UNAVAILABLE'] })
  // Turns the rejection into a value, so that its class and its blockers can both be checked.
  const refusal = await runtime.assertReadyForSend().catch((error: unknown) => error)
  expect(refusal).toBeInstanceOf(AgentRuntimeProductVerticalUnavailableError)
  expect(refusal).toMatchObject({ blockers: ['DEVICE_IDENTITY_UNAVAILABLE'] })
  await expect(runtime.recoverRuntimeCredential()).rejects.toThrow(AgentRuntimeProductVerticalUnavailableError)
  // The device itself is ready and starts once. It is the second question, to the product, that
  // refuses each time.
  expect(sent()).toEqual([START, PRODUCT, PRODUCT])
})

test('what the device is at shows while it starts, and a long start is noted', async () => {
  const { runtime, answers, published } = openPage()
  const start = Promise.withResolvers<unknown>()
  answers[START] = () => start.promise
  // One phase for each poll: the first second brings a known one, the next an unknown one, and all
  // later ones "starting".
  const phases = ['checking_integrity', 'counting_sheep']
  answers[STATUS] = () => statusOf('one', { ready: false, startupProgress: { phase: phases.shift() ?? 'starting' } })
  const ready = runtime.ensureReadyForRouteAccess()
  await vi.advanceTimersByTimeAsync(1000)
  expect(published.readiness.value).toMatchObject({ startupStage: 'checking_integrity', generation: 1 })
  await vi.advanceTimersByTimeAsync(1000)
  // A phase that isn't in the list of shown stages leaves the last known one in place.
  expect(published.readiness.value).toMatchObject({ startupStage: 'checking_integrity' })
  // Together with the two seconds before, this reaches the 8000 milliseconds at which a long start
  // is noted.
  await vi.advanceTimersByTimeAsync(6000)
  const noted = expect.objectContaining({ stage: 'starting', elapsedMs: 8000, state: 'runtime_starting' })
  // Looked for among the info calls, because the device has told of its stages. Without any, the
  // note would be a warning.
  expect(vi.mocked(console.info).mock.calls).toContainEqual(expect.arrayContaining([noted]))
  start.resolve(statusOf('one'))
  await ready
  // Compared as a whole, to show that the start time and the stage are gone once the device is
  // ready.
  expect(published.readiness.value).toEqual({
    state: 'ready',
    reason: 'route:route',
    generation: 1,
    settledAt: Date.now(),
  })
  // Neither the poll nor the timer of the note may outlive the run.
  expect(vi.getTimerCount()).toBe(0)
})

test('a plain browser has no device to wait for', async () => {
  const { runtime, sent, state } = openPage({ isDesktop: false })
  const ready = { state: 'ready', status: null }
  expect(await runtime.assertReadyForSend()).toEqual(ready)
  expect(await runtime.authorizeVaultAccess()).toEqual(ready)
  expect(state()).toBe('ready non_desktop_runtime')
  await runtime.stopForSignOut()
  // Signing out changes the state here too, but no command is sent at any point.
  expect([sent(), state()]).toEqual([[], 'signed_out signed_out'])
})

test('the vault is opened once for all who ask, and then the device starts', async () => {
  const { runtime, answers, sent, published } = openPage()
  const consent = Promise.withResolvers<unknown>()
  answers[AUTHORIZE] = () => consent.promise
  const progress = { phase: 'waiting', completed: 1, total: 5, entry: 'identity' }
  // The same status command that tells of a start also carries the progress of the vault.
  answers[STATUS] = () => statusOf('one', { vaultAuthorization: progress })
  const authorized = Promise.all([runtime.authorizeVaultAccess(), runtime.authorizeVaultAccess()])
  // Shown at once, before the shell has answered anything.
  expect(published.vaultAuthorizationProgress.value).toMatchObject({ phase: 'checking' })
  // Half a second is enough for one question about the progress, hence the single status below.
  await vi.advanceTimersByTimeAsync(500)
  expect(published.vaultAuthorizationProgress.value).toEqual(progress)
  consent.resolve(null)
  await authorized
  // Two callers, but one request for the vault and one start, which comes only after the consent.
  expect(sent()).toEqual([AUTHORIZE, STATUS, START])
  expect(published.vaultAuthorizationProgress.value).toBeNull()
  expect(vi.getTimerCount()).toBe(0)
})

test('a refused vault stays closed until the user tries again', async () => {
  const { runtime, answers, sent, published } = openPage()
  answers[AUTHORIZE] = () => Promise.reject(failure('DEVICE_IDENTITY_VAULT_AUTHORIZATION_NOT_RETAINED'))
  await expect(runtime.authorizeVaultAccess()).rejects.toThrow('NOT_RETAINED')
  // The reason ends in a vault code and the state is fatal, so both signals are on.
  expect([published.needsVaultAuthorization.value, published.readinessNeedsAttention.value]).toEqual([true, true])
  await expect(runtime.ensureReadyForRouteAccess()).rejects.toThrow('NOT_RETAINED')
  // The ordinary request ran into the kept failure and sent nothing.
  expect(sent()).toEqual([AUTHORIZE])
  delete answers[AUTHORIZE]
  await runtime.authorizeVaultAccess()
  expect(published.needsVaultAuthorization.value).toBe(false)
})

test('a withdrawn request for the vault ends, and can be made again', async () => {
  const { runtime, answers, sent, state, published } = openPage()
  const consent = Promise.withResolvers<unknown>()
  const cancelled = Promise.withResolvers<unknown>()
  Object.assign(answers, { [AUTHORIZE]: () => consent.promise, [CANCEL]: () => cancelled.promise })
  const helperCancelled = { code: 'DEVICE_IDENTITY_HELPER_CANCELLED' }
  const withdrawn = expect(runtime.authorizeVaultAccess()).rejects.toMatchObject(helperCancelled)
  await vi.advanceTimersByTimeAsync(0)
  // Two cancellations at once share one command.
  const withdrawing = Promise.all([runtime.cancelVaultAccess(), runtime.cancelVaultAccess()])
  expect(published.vaultAuthorizationProgress.value).toMatchObject({ phase: 'cancelling' })
  // While the cancelling runs, a new request is turned away at once and doesn't wait for the old
  // one.
  await expect(runtime.authorizeVaultAccess()).rejects.toMatchObject(helperCancelled)
  consent.reject(failure('DEVICE_IDENTITY_HELPER_CANCELLED'))
  cancelled.resolve(null)
  await withdrawing
  await withdrawn
  expect(sent()).toEqual([AUTHORIZE, CANCEL])
  // The reason carries the code for a needed authorization and not that of the cancelled helper,
  // as only the former makes the page ask for the vault again.
  expect(state()).toBe('fatal vault_authorization:DEVICE_IDENTITY_VAULT_AUTHORIZATION_REQUIRED')
  expect([published.needsVaultAuthorization.value, published.vaultAuthorizationProgress.value]).toEqual([true, null])

  // Unlike the refusal in the test before, a withdrawal isn't held against the session: an
  // ordinary request gets through although the state was fatal.
  await runtime.ensureReadyForRouteAccess()
  expect(published.needsVaultAuthorization.value).toBe(false)
})
