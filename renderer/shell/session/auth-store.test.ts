/*
 * Checks the sign-in store from outside, through its state, local storage, the current path and
 * the number of alerts. A fake service answers by endpoint name, and a new Pinia over the same
 * local storage plays a reloaded page. Most tests sign in first and then install the answers they
 * are about, because `startSignedIn` installs a service that knows only `login`. Time is faked, so
 * time-outs pass only when a test advances the clock.
 */
import { createPinia, disposePinia, setActivePinia, type Pinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { clientFeedback } from '../feedback/client-feedback.ts'
import { getHttpAuthConfig } from '../http/auth-config.ts'
import { httpClient } from '../http/http-client.ts'
import { installApi, reply, type SeenRequest } from '../http/http.fixture.ts'
import { handleAuthExpiry } from './auth-expiry.ts'
import { useAuthStore } from './auth-store.ts'
import { installHttpAuthentication } from './http-authentication.ts'
import { configureSessionHooks } from './session-hooks.ts'

/**
 * Has to be a canonical UUID: `normalizeLoginSessionId` turns anything else into null, and a null
 * id reported for a sign-in that holds one counts as another login and ends it.
 */
const LOGIN = '5f0c7a52-3f1e-4c59-9d4e-2b8f6a1c7d30'
const ann = { id: 'ann', email: 'ann@mail.test', has_password: false }
const tokens = { access_token: 'access-1', refresh_token: 'refresh-1', login_session_id: LOGIN }
/**
 * The body repeats the status because `askAuthService` accepts an answer only when both the HTTP
 * status and `reply.status` say so.
 */
const accept = (data: unknown = {}) => reply({ status: 200, success: true, data })
const refuse = (status = 401, message = 'no') => reply({ status, success: false, message }, status)

/**
 * Follows the order of this list, not the order of writing, so the tests can compare whole arrays.
 */
const storedKeys = () =>
  ['auth_token', 'refresh_token', 'login_session_id', 'user_info'].filter((key) => localStorage.getItem(key) !== null)

let pinia: Pinia
let path = '/workbench/new'
const alert = vi.spyOn(clientFeedback, 'alert').mockImplementation(() => {})
const stopRuntime = vi.fn(async () => {})
const detachRuntime = vi.fn(async () => {})
const resumeRuntime = vi.fn()

/** Answers by the last part of the path; whatever isn't named can't be reached. */
function installService(answers: Record<string, (request: SeenRequest) => Response | Promise<Response>>) {
  return installApi((request) => {
    // The last segment is the name, so `/api/v1/auth/refresh` is answered by `refresh` and
    // `/v1/notes` by `notes`.
    const answer = answers[request.url.split('/').at(-1) ?? '']
    // Fails as `fetch` does without a network, so `installService({})` is a complete outage.
    if (!answer) throw new TypeError('Failed to fetch')
    return answer(request)
  })
}

/** A page that starts anew with what is stored. */
function startPage() {
  // Stops the earlier page's stores and drops their state, so that only local storage carries the
  // sign-in over.
  disposePinia(pinia)
  setActivePinia((pinia = createPinia()))
  installHttpAuthentication()
  return useAuthStore()
}

async function startSignedIn() {
  installService({ login: () => accept({ token: tokens, user: ann }) })
  const store = startPage()
  expect(await store.login({ identifier: 'ann@mail.test', password: 'x' })).toMatchObject({ success: true })
  return store
}

beforeEach(() => {
  for (const method of ['warn', 'error', 'info'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  vi.useFakeTimers({ now: 1e12 })
  setActivePinia((pinia = createPinia()))
  path = '/workbench/new'
  const replace = async (next: string) => void (path = next)
  configureSessionHooks({
    navigation: { getCurrentPath: () => path, replace },
    stopRuntime,
    resumeRuntime,
    detachRuntime,
  })
})

afterEach(() => {
  disposePinia(pinia)
  // Left in place, these entries would make the next test start signed in.
  localStorage.clear()
  vi.useRealTimers()
  vi.clearAllMocks()
})

test('a sign-in outlives the page, and an outage of the service', async () => {
  await startSignedIn()
  installService({})
  const offline = startPage()
  expect(await offline.initAuth()).toBe(false)
  expect([offline.hasStoredSession, offline.isAuthenticated]).toEqual([true, false])
  expect(offline.lastAuthNetworkError).toBeInstanceOf(TypeError)

  // The login answer had no username, so finding `Ann` below shows that the profile was taken from
  // this reply. Its login session id must match the stored one, or the sign-in would end.
  installService({ me: () => accept({ user: { ...ann, username: 'Ann' }, login_session_id: LOGIN }) })
  expect(await offline.initAuth()).toBe(true)
  expect([offline.isAuthenticated, offline.user?.username, offline.lastAuthNetworkError]).toEqual([true, 'Ann', null])
  expect(alert).not.toHaveBeenCalled()
})

test('a service that accepts and never answers holds nobody up, and counts again once it does', async () => {
  await startSignedIn()
  const silence = vi.fn(() => new Promise<Response>(() => {}))
  installService({ me: silence })
  const store = startPage()
  const first = store.initAuth()
  // Exactly `AUTH_SILENCE_MS`. The abort reaches the store as the `DOMException` from
  // `withinTime`, and the stored sign-in stays.
  await vi.advanceTimersByTimeAsync(2000)
  expect(await first).toBe(false)
  expect([store.hasStoredSession, store.lastAuthNetworkError]).toEqual([true, expect.any(DOMException)])

  // A slow one is only found out by whoever waits longer.
  const answer = accept({ user: ann, login_session_id: LOGIN })
  // 5000 ms lies between `AUTH_SILENCE_MS` (2000) and `AUTH_TIMEOUT_MS` (15 000), so this answer
  // arrives only if the second attempt isn't cut off at the short limit.
  const slow = () => new Promise<Response>((resolve) => setTimeout(() => resolve(answer), 5000))
  installService({ me: slow })
  const second = store.initAuth()
  await vi.advanceTimersByTimeAsync(5000)
  expect([await second, store.isAuthenticated]).toEqual([true, true])
})

test('a sign-in is kept though the user’s record doesn’t fit into the storage any more', async () => {
  // A record of somebody else is there beforehand. If the failed write merely left it, Bob's
  // details would stand beside Ann's tokens, so the key has to be gone afterwards.
  localStorage.setItem('user_info', '{"id":"bob"}')
  const storage = localStorage
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.getItem(key),
    removeItem: (key: string) => storage.removeItem(key),
    setItem(key: string, value: string) {
      if (key === 'user_info') throw new DOMException('full', 'QuotaExceededError')
      storage.setItem(key, value)
    },
  })
  await startSignedIn()
  // Put back before the test ends, since `afterEach` calls `clear`, which the stub doesn't have.
  vi.stubGlobal('localStorage', storage)
  expect(storedKeys()).toEqual(['auth_token', 'refresh_token', 'login_session_id'])
  expect(startPage()).toMatchObject({ hasStoredSession: true, user: null })
})

test('a new sign-in ends the wait for an old one', async () => {
  await startSignedIn()
  installService({
    me: () => new Promise(() => {}),
    // The new refresh token changes the credential key from `refresh-1` to `refresh-2`, which is
    // how the controller tells that the pending verification belongs to an earlier sign-in.
    login: () => accept({ token: { ...tokens, refresh_token: 'refresh-2' }, user: ann }),
  })
  const store = startPage()
  const verification = store.initAuth()
  expect(store.authVerificationInProgress).toBe(true)
  await store.login({ identifier: 'ann@mail.test', password: 'x' })
  // Long enough for the old read to run into its time limit. Its failure must then neither touch
  // the new sign-in nor raise the progress flag again.
  await vi.advanceTimersByTimeAsync(15_000)
  expect(await verification).toBe(false)
  expect([store.isAuthenticated, store.authVerificationInProgress]).toEqual([true, false])
})

test('an expired sign-in ends with one word to the user, wherever it was noticed', async () => {
  const store = await startSignedIn()
  installService({ notes: () => refuse(), refresh: () => refuse() })
  const requests = [httpClient.get('/v1/notes'), httpClient.get('/v1/notes')]
  // Two refused requests and two direct reports of expiry overlap. Both requests fail for their
  // callers, yet the user gets one alert and the runtime is detached once.
  const outcomes = await Promise.allSettled([...requests, handleAuthExpiry('a'), handleAuthExpiry('b')])
  expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'rejected', 'fulfilled', 'fulfilled'])
  expect([store.token, storedKeys(), path]).toEqual(['', [], '/auth'])
  expect([alert.mock.calls.length, detachRuntime.mock.calls.length]).toEqual([1, 1])

  path = '/settings'
  // With no sign-in left to lose there is nothing to announce, but the user is still led to the
  // sign-in page, so the count stays at 1.
  await handleAuthExpiry('with nothing held')
  expect([alert.mock.calls.length, path]).toEqual([1, '/auth'])
})

test('a refused refresh leads to the sign-in page by itself', async () => {
  const store = await startSignedIn()
  installService({ notes: () => refuse(), refresh: () => refuse() })
  await expect(httpClient.get('/v1/notes')).rejects.toMatchObject({ name: 'AbortError' })
  expect([store.hasStoredSession, alert.mock.calls.length, path]).toEqual([false, 1, '/auth'])
})

test('an outage during a refresh is no refusal', async () => {
  const store = await startSignedIn()
  // A status of 500 or more makes `parseAuthServiceResponse` throw instead of answering, so the
  // controller sees an outage and keeps the sign-in.
  installService({ notes: () => refuse(), refresh: () => reply({}, 503) })
  await expect(httpClient.get('/v1/notes')).rejects.toMatchObject({ code: 'AUTH_REFRESH_UNAVAILABLE' })
  expect([store.isAuthenticated, path]).toEqual([true, '/workbench/new'])

  installService({
    // The request goes out with `access-1`, is refused, and succeeds only when repeated with
    // `access-2`. The renewal brings no refresh token, so `refresh-1` must stay stored.
    notes: ({ headers }) => (headers.get('Authorization') === 'Bearer access-2' ? reply('fine') : refuse()),
    refresh: () => accept({ access_token: 'access-2', login_session_id: LOGIN }),
  })
  expect(await httpClient.get('/v1/notes')).toBe('fine')
  expect([localStorage.getItem('auth_token'), localStorage.getItem('refresh_token')]).toEqual(['access-2', 'refresh-1'])
})

test('signing out needs the runtime stopped and the service’s word, or an expired token', async () => {
  const store = await startSignedIn()
  // Fails once only. This sign-out stops before the runtime is down, so there is nothing to
  // resume; the next one stops it, is turned down with 500 and has to resume it.
  stopRuntime.mockRejectedValueOnce(new Error('busy'))
  await expect(store.logout()).rejects.toThrow('busy')
  installService({ logout: () => refuse(500) })
  expect(resumeRuntime).not.toHaveBeenCalled()
  await expect(store.logout()).rejects.toMatchObject({ status: 500 })
  expect([store.isAuthenticated, resumeRuntime.mock.calls.length]).toEqual([true, 1])

  // A 401 here means that the token is signed out already, which `revokeAccessToken` counts as
  // success.
  const seen = installService({ logout: () => refuse() })
  expect(await store.logout()).toBe(true)
  expect(seen[0]?.headers.get('Authorization')).toBe('Bearer access-1')
  expect([store.hasStoredSession, storedKeys(), alert.mock.calls.length]).toEqual([false, [], 0])
})

test.each([
  ['is no news to who signs out', () => accept(), 0],
  ['counts for who then stays signed in', () => refuse(500), 1],
])('what the service refuses meanwhile %s', async (_, answer, alerts) => {
  const store = await startSignedIn()
  installService({
    notes: () => refuse(),
    refresh: () => refuse(),
    async logout() {
      // Sent from inside the sign-out's own answer, so the refusal arrives while the store is
      // leaving but still signed in.
      await expect(httpClient.get('/v1/notes')).rejects.toThrow()
      expect([store.isAuthenticated, store.isLeaving]).toEqual([true, true])
      return answer()
    },
  })
  await store.logout().catch(() => {})
  // The sign-in is gone in both rows: by the sign-out in the first, by the refused refresh in the
  // second, where the user has to be told.
  expect([store.hasStoredSession, store.isLeaving, alert.mock.calls.length]).toEqual([false, false, alerts])
})

test('the form hears what went wrong in the user’s words', async () => {
  const store = startPage()
  const message = async (login: (request: SeenRequest) => Response | Promise<Response>) => {
    installService({ login })
    const result = store.login({ identifier: 'a', password: 'b' })
    // Only the answer that never comes needs these 15 seconds; the other attempts settle without
    // the limit.
    await vi.advanceTimersByTimeAsync(15_000)
    return (await result).message
  }
  expect(await message(() => refuse(400, '密码错误'))).toBe('密码错误')
  expect(await message(() => new Response('<html>', { status: 403 }))).toBe('登录请求未通过，请重试。')
  expect(await message(() => refuse(429))).toBe('登录服务暂时不可用，请稍后重试。')
  expect(await message(() => accept({ token: tokens }))).toBe('认证响应缺少 access_token 或 user')
  expect(await message(() => accept({ user: ann }))).toBe('认证响应缺少 access_token 或 user')
  expect(await message(() => new Promise(() => {}))).toBe('登录超时，请检查网络连接后重试。')
  expect([store.loading, store.hasStoredSession]).toEqual([false, false])

  // Tokens and user fields lie side by side in `data`. The stored record must equal `ann`, with
  // none of the tokens in it.
  expect(await message(() => accept({ ...tokens, ...ann }))).toBe('登录成功')
  expect(JSON.parse(localStorage.getItem('user_info') ?? '')).toEqual(ann)
})

test('windows follow one another', async () => {
  const store = await startSignedIn()
  const changeElsewhere = async (entries: Record<string, string>) => {
    localStorage.clear()
    for (const [key, value] of Object.entries(entries)) {
      localStorage.setItem(key, value)
      // Browsers send this event only to the other windows, so the test sends it itself. One
      // follows each entry, which lets the store see the half-written states in between.
      window.dispatchEvent(new StorageEvent('storage', { key }))
    }
    // Also announces a sign-out, where `entries` is empty and the loop sends nothing.
    window.dispatchEvent(new StorageEvent('storage', { key: 'auth_token' }))
    await vi.advanceTimersByTimeAsync(200)
  }
  const seen = installService({ me: () => accept({ user: { id: 'bob' }, login_session_id: LOGIN }) })
  const renewed = { user_info: JSON.stringify(ann), refresh_token: 'refresh-1', auth_token: 'access-2' }
  await changeElsewhere({ ...renewed, login_session_id: LOGIN })
  // The refresh token is the same, so this is a renewal of the same sign-in and nobody asks the
  // service again.
  expect([store.token, store.isAuthenticated, seen.length]).toEqual(['access-2', true, 0])

  // Another refresh token means another sign-in. No login session id is stored with it, so any id
  // the service reports is accepted.
  await changeElsewhere({ refresh_token: 'refresh-of-bob', auth_token: 'access-of-bob', user_info: '{"id":"bob"}' })
  expect([store.user?.id, store.isAuthenticated]).toEqual(['bob', true])
  expect(getHttpAuthConfig().tokenProvider.getToken()).toBe('access-of-bob')

  await changeElsewhere({})
  expect([store.hasStoredSession, path, alert.mock.calls.length]).toEqual([false, '/auth', 0])
})

test.each([
  ['renewed', () => accept({ access_token: 'access-2', login_session_id: LOGIN })],
  ['refused', () => refuse()],
])('a late answer, %s, leaves alone who signed in in another window meanwhile', async (_, answer) => {
  const store = await startSignedIn()
  const bob = { user_info: '{"id":"bob"}', refresh_token: 'refresh-of-bob', auth_token: 'access-of-bob' }
  installService({
    refresh() {
      // Storage changes without an event, so the store can't have heard of Bob when the answer
      // arrives. Neither a renewal nor a clearing may overwrite his entries.
      localStorage.clear()
      for (const [key, value] of Object.entries(bob)) localStorage.setItem(key, value)
      return answer()
    },
  })
  await store.refreshAccessToken()
  expect(localStorage).toMatchObject(bob)
})

test('a first password is known at once', async () => {
  const store = await startSignedIn()
  expect(store.hasPassword).toBe(false)
  // The answer has neither `has_password` nor an e-mail address, so the first must be set by the
  // store and the second kept from the record it held.
  installService({ initialize: () => accept({ user: { id: 'ann' } }) })
  await store.initializePassword({ new_password: 'x', new_password_confirm: 'x' })
  expect([store.hasPassword, store.user?.email]).toEqual([true, 'ann@mail.test'])
})
