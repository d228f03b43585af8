/*
 * Runs the controller against a fake owner and checks what it answers, which calls reach the owner
 * in what order, and what is left of the sign-in. The port reads and writes the shared `held`,
 * while `calls` collects requests and clear reasons; both start afresh before each test. Later
 * tests replace port methods or keep promises open, so that the sign-in changes while a request is
 * under way.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import {
  createAuthSessionController,
  type AuthProfile,
  type AuthRefresh,
  type AuthSessionPort,
  type AuthSessionSnapshot,
} from './auth-session-controller.ts'

const outage = new TypeError('Failed to fetch')
const profile: AuthProfile = { user: { id: 'ann' }, loginSessionId: 'login-1' }
const renewal: AuthRefresh = { accessToken: 'access-2', loginSessionId: 'login-1' }

let held: AuthSessionSnapshot
const calls: string[] = []

/** An owner whose service gives the answers in turn. */
function createOwner(reads: (AuthProfile | Error | null)[], refreshes: (AuthRefresh | Error | null)[] = []) {
  const answer = async <Answer>(name: string, answers: (Answer | Error)[]) => {
    calls.push(name)
    const next = answers.shift()
    // Null is an answer, a refusal; undefined means the queue is empty. The controller takes this
    // error for an outage, so a surplus request shows as an extra entry in `calls`, not as this
    // message.
    if (next === undefined) throw new Error(`One ${name} too many`)
    if (next instanceof Error) throw next
    return next
  }
  const port: AuthSessionPort = {
    // A copy, because the setters change `held` in place: the controller still compares its
    // earlier snapshot after waiting.
    snapshot: () => ({ ...held }),
    async clear(reason) {
      calls.push(reason)
      // Without tokens the credential key is null, which tells the controller that the sign-in is
      // gone and spares a second clear.
      held = { ...held, accessToken: '', refreshToken: '', user: null, loginSessionId: null, verified: false }
    },
    fetchUser: () => answer('read', reads),
    refresh: () => answer('refresh', refreshes),
    revoke: async (key) => void calls.push(`revoke ${key}`),
    setNetworkUnavailable: (networkUnavailable) => void (held.networkUnavailable = networkUnavailable),
    setVerified: (verified) => void (held.verified = verified),
    onFailure: () => {},
    applyUser: (user) => void (held.user = user),
    applyLoginSessionId: (id) => void (held.loginSessionId = id),
    applyAccessToken: (token) => void (held.accessToken = token),
  }
  return port
}

beforeEach(() => {
  calls.length = 0
  held = {
    accessToken: 'access-1',
    refreshToken: 'refresh-1',
    loginSessionId: 'login-1',
    user: null,
    verified: false,
    networkUnavailable: false,
  }
})

// Columns: reads, refreshes, result, calls. For the expired token, the null read leads to a
// refresh, then `access-2` is read and confirmed, so the start answers true.
test.each([
  ['a confirmed sign-in', [profile], [], true, ['read']],
  ['an outage', [outage], [], false, ['read']],
  ['an expired token', [null, profile], [renewal], true, ['read', 'refresh', 'read']],
  ['an outage after an expired token', [null], [outage], false, ['read', 'refresh']],
  ['an outage after the refresh', [null, outage], [renewal], false, ['read', 'refresh', 'read']],
  ['a refusal', [null], [null], false, ['read', 'refresh', 'confirmed_revoke']],
  ['a refusal after the refresh', [null, null], [renewal], false, ['read', 'refresh', 'read', 'confirmed_revoke']],
  ['another login', [{ ...profile, loginSessionId: 'login-2' }], [], false, ['read', 'confirmed_revoke']],
  [
    'a refresh without its login',
    [null],
    [{ ...renewal, loginSessionId: null }],
    false,
    ['read', 'refresh', 'confirmed_revoke'],
  ],
])('the start meets %s', async (_, reads, refreshes, isVerified, expected) => {
  // In these rows an outage is the last answer, so no later one lowers the flag again.
  const isUnavailable = [...reads, ...refreshes].includes(outage)
  expect(await createAuthSessionController(createOwner(reads, refreshes)).initAuth()).toBe(isVerified)
  expect(calls).toEqual(expected)
  const isKept = !expected.includes('confirmed_revoke')
  expect([held.refreshToken !== '', held.networkUnavailable]).toEqual([isKept, isUnavailable])
})

test('a token that is known to be old is refreshed first, and only once', async () => {
  const port = createOwner([null], [renewal])
  port.shouldRefreshBeforeRead = (token) => token === 'access-1'
  expect(await createAuthSessionController(port).initAuth()).toBe(false)
  // The refusal of `access-2` ends the sign-in at once, as the one refresh has been used.
  expect(calls).toEqual(['refresh', 'read', 'confirmed_revoke'])
})

test('with nothing to verify nobody is asked', async () => {
  held.accessToken = held.refreshToken = ''
  expect(await createAuthSessionController(createOwner([])).initAuth()).toBe(false)
  expect([calls, held.verified]).toEqual([[], true])
})

test('everybody who wants a refresh shares one', async () => {
  const controller = createAuthSessionController(createOwner([], [renewal, renewal]))
  expect(await Promise.all([controller.refreshAccessToken(), controller.refreshAccessToken()])).toEqual([true, true])
  expect(calls).toEqual(['refresh'])
  // The shared refresh left the map when it settled, so the same key starts a new one, which takes
  // the second renewal.
  expect(await controller.refreshAccessToken()).toBe(true)
})

test('late answers never touch the next sign-in', async () => {
  const port = createOwner([])
  const read = Promise.withResolvers<AuthProfile | null>()
  const refresh = Promise.withResolvers<AuthRefresh | null>()
  port.fetchUser = () => read.promise
  port.refresh = () => refresh.promise
  const setVerified = vi.spyOn(port, 'setVerified')
  const controller = createAuthSessionController(port)
  const late = [controller.initAuth(), controller.refreshAccessToken(), controller.getCurrentUser()]
  // The key turns from `refresh-1` to `refresh-of-bob` before either answer arrives. Otherwise the
  // null read would lead on to a refresh and the rejection would raise `networkUnavailable`.
  held.refreshToken = 'refresh-of-bob'
  read.resolve(null)
  refresh.reject(outage)
  expect(await Promise.all(late)).toEqual([false, false, false])
  expect([calls, held.networkUnavailable, setVerified.mock.calls]).toEqual([[], false, []])
})

test('a sign-out counts once the service has confirmed it', async () => {
  const port = createOwner([])
  const controller = createAuthSessionController(port)
  port.revoke = () => Promise.reject(outage)
  await expect(controller.logout()).rejects.toBe(outage)
  expect(held.accessToken).toBe('access-1')

  // Another sign-in appears while the service confirms, so the controller answers false and clears
  // nothing; of the three sign-outs only the last reaches `clear`.
  port.revoke = async () => void (held.refreshToken = 'refresh-of-bob')
  expect(await controller.logout()).toBe(false)
  port.revoke = async () => {}
  expect(await controller.logout()).toBe(true)
  expect(calls).toEqual(['explicit_logout'])
})
