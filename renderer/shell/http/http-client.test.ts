/*
 * Drives one `HttpClient` from its public methods down to a stubbed `fetch`, so headers, renewal,
 * time limits and parsing are checked together. `signIn` sets the tokens and the renewal callback,
 * `installApi` sets the answer and returns the list of requests that reached `fetch`, and the
 * assertions compare that list with what the caller got. The client and the network status monitor
 * are shared by the tests, while the stubs end with each test, so a test installs its own API
 * before it sends.
 */
import { expect, test, vi } from 'vitest'
import { installDesktopBridge } from '../bridge/desktop-bridge.fixture.ts'
import { HttpClient } from './http-client.ts'
import { API, installApi, reply, signIn } from './http.fixture.ts'
import { networkStatusMonitor } from './network-status.ts'

/**
 * Can be built before any test has stubbed the address, because the client without a base URL asks
 * for the API root at each request.
 */
const client = new HttpClient()
vi.spyOn(console, 'error').mockImplementation(() => {})
vi.spyOn(console, 'warn').mockImplementation(() => {})

test('requests carry the sign-in and JSON', async () => {
  signIn()
  const seen = installApi(() => reply({ data: 1 }))
  // Reads what reached `fetch`, after the client has merged its layers of headers; null stands for
  // a header that was not sent.
  const sent = (index: number) =>
    ['Authorization', 'Content-Type', 'Accept'].map((name) => seen[index]?.headers.get(name) ?? null)
  // The lower-case name is deliberate: header names ignore case, so the client's own token
  // replaces this one instead of joining it, while the caller's Accept stays.
  const headers = { authorization: 'Bearer old', Accept: 'text/plain' }
  expect(await client.post('/v1/notes', { text: 'a' }, { headers })).toEqual({ data: 1 })
  expect(seen[0]).toMatchObject({ url: `${API}/api/v1/notes`, init: { method: 'POST', body: '{"text":"a"}' } })
  expect(sent(0)).toEqual(['Bearer access-1', 'application/json', 'text/plain'])

  // With `skipAuth` the caller's Authorization is left alone. The form goes without a
  // Content-Type, since only the platform knows the boundary it will write.
  await client.upload('/v1/files', new FormData(), { skipAuth: true, headers: { Authorization: 'Bearer other' } })
  expect(sent(1)).toEqual(['Bearer other', null, null])
})

test('an expired token is renewed once, for all who meet it', async () => {
  // The new token is stored before the callback first yields. The second request to see a 401
  // therefore finds "access-2" in place of its "access-1" and takes it without a renewal of its
  // own.
  const tokens = signIn(async () => {
    renewals++
    return (tokens.access = 'access-2')
  })
  let renewals = 0
  const seen = installApi(({ headers }) =>
    headers.get('Authorization') === 'Bearer access-2' ? reply('fine') : reply({ message: 'expired' }, 401),
  )
  expect(await Promise.all([client.get('/v1/a'), client.get('/v1/b')])).toEqual(['fine', 'fine'])
  // Four requests: two refused with the old token and two repeated with the new one.
  expect([renewals, seen.length]).toEqual([1, 4])
})

test('a refusal is final when the token is fresh, missing or not the client’s own', async () => {
  const renew = vi.fn(async () => 'access-2')
  const tokens = signIn(renew)
  const seen = installApi(() => reply({ message: 'not yours' }, 401))
  await expect(client.get('/v1/a')).rejects.toMatchObject({ status: 401, message: 'not yours' })
  // The repeat is refused as well and ends the matter: one renewal, two requests, and the
  // service's own message reaches the caller.
  expect([renew.mock.calls.length, seen.length]).toEqual([1, 2])

  await expect(client.get('/v1/a', { skipAuth: true })).rejects.toMatchObject({ status: 401, message: 'not yours' })
  // With no token there is nothing to renew, so the client's own text replaces that of the
  // service. The refresh token is unchanged, so this doesn't count as a change of session.
  tokens.access = ''
  await expect(client.get('/v1/a')).rejects.toMatchObject({ status: 401, message: '认证失败，请重新登录' })
  expect(renew).toHaveBeenCalledOnce()
})

test('an outage during the renewal is no refusal', async () => {
  const outage = Object.assign(new Error('offline'), { code: 'AUTH_REFRESH_UNAVAILABLE' })
  signIn(() => Promise.reject(outage))
  installApi(() => reply({}, 401))
  // `toBe` asks for the very same error: wrapped in an `ApiError` with status 401 it would look as
  // if the sign-in had ended.
  await expect(client.get('/v1/a')).rejects.toBe(outage)
})

// The two rows hit different checks: the first changes the session before the response arrives,
// the second after it, when only the check behind the reading can notice. An own `text` on the
// response hides the one of its prototype.
test.each([
  ['while the request runs', (change: () => void) => installApi(() => (change(), reply('secret')))],
  [
    'while its answer is read',
    (change: () => void) => installApi(() => Object.assign(reply(''), { text: async () => (change(), '"secret"') })),
  ],
])('an answer for one session never reaches the next: a change %s', async (_, install) => {
  const tokens = signIn()
  // Only the refresh token changes; it identifies the session, so a merely renewed access token
  // would not end the request.
  install(() => (tokens.refresh = 'refresh-of-another-user'))
  await expect(client.get('/v1/a')).rejects.toMatchObject({
    name: 'AbortError',
    message: 'Request authentication context changed',
  })
})

test('a time-out also ends an answer that stops half-way, and leaves the caller’s own abort alone', async () => {
  vi.useFakeTimers()
  signIn()
  // The headers arrive at once but the body never does, so nothing except the signal given to
  // `fetch` can end the reading.
  installApi(({ init }) => {
    const stalled = new Promise<never>((_, reject) =>
      init.signal?.addEventListener('abort', () => reject(init.signal?.reason)),
    )
    return Object.assign(reply(''), { text: () => stalled })
  })
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it comes.
  const slow = expect(client.get('/v1/a', { timeout: 1000 })).rejects.toMatchObject({
    name: 'ApiError',
    message: '请求超时: 1000ms',
    status: 0,
  })
  await vi.advanceTimersByTimeAsync(1000)
  await slow

  const controller = new AbortController()
  const left = expect(client.get('/v1/a', { timeout: 1000, signal: controller.signal })).rejects.toBe('left the page')
  // Half of the 1000 ms has passed, so the abort comes first, and its reason must arrive
  // unwrapped, not as a time-out.
  await vi.advanceTimersByTimeAsync(500)
  controller.abort('left the page')
  await left
  // Neither the time-out nor the abort may leave a timer behind.
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})

test('failures say what went wrong', async () => {
  signIn()
  installApi(() => reply({ error: { detail: { message: '名称重复' } } }, 422))
  await expect(client.get('/v1/a')).rejects.toMatchObject({ status: 422, message: '名称重复' })
  // The body is no JSON, so the message is built from status and status text, and `data` falls
  // back to an empty object.
  installApi(() => new Response('<html>', { status: 500, statusText: 'Oops' }))
  await expect(client.get('/v1/a')).rejects.toMatchObject({ status: 500, message: '请求失败: 500 Oops', data: {} })
  // A function, so that the rejection arises only when the body is read. The status was already
  // known by then and must survive.
  const breakOff = () => Promise.reject(new TypeError('network error'))
  installApi(() => Object.assign(reply({}, 409), { text: breakOff }))
  await expect(client.get('/v1/a')).rejects.toMatchObject({ status: 409, data: {} })
  // A success with an empty body is an error, as empty text is no JSON; `reply('')` further down
  // sends two quotation marks, which parse.
  installApi(() => new Response(''))
  await expect(client.get('/v1/a')).rejects.toMatchObject({ status: 0, message: '响应格式错误' })
  installApi(() => Promise.reject(new TypeError('Failed to fetch')))
  await expect(client.get('/v1/a')).rejects.toMatchObject({ status: 0, code: 'NETWORK_UNAVAILABLE' })
  // This is the monitor that the whole module shares; the successful request below also brings it
  // back to "online".
  expect(networkStatusMonitor.current.status).toBe('reconnecting')
  installApi(() => reply(''))
  await client.get('/v1/a')
  expect(networkStatusMonitor.current.status).toBe('online')
})

test('without an address of the service the desktop client says so at the request', async () => {
  // No `installApi` here: the address has to be missing, and the complaint must come as a
  // rejection of the request.
  installDesktopBridge()
  await expect(client.get('/v1/a')).rejects.toThrow('缺少生产 API 地址配置（QUILLSTEAD_API_ORIGIN）')
})

/**
 * A body of that many zero bytes; `headers` can add to the content type or replace it.
 */
const protocolReply = (bytes: number, headers: Record<string, string> = {}) =>
  new Response(new Uint8Array(bytes), {
    headers: { 'Content-Type': 'application/vnd.quillstead.agent.v1+protobuf; v=1', ...headers },
  })

test('protocol replies keep their bounds', async () => {
  signIn()
  const seen = installApi(() => protocolReply(100))
  // The limit is inclusive: 100 bytes pass at 100 and fail at 99.
  expect(await client.requestBytes('/v1/a', {}, 100)).toHaveLength(100)
  await expect(client.requestBytes('/v1/a', {}, 99)).rejects.toMatchObject({ message: '响应过大', status: 502 })
  // Zero, a fraction and 2,097,153 are refused before anything is sent, which is why `seen` still
  // holds two requests below.
  for (const limit of [0, 1.5, 2 ** 21 + 1]) {
    await expect(client.requestBytes('/v1/a', {}, limit)).rejects.toMatchObject({ message: '响应大小限制无效' })
  }
  expect(seen).toHaveLength(2)
  // The body has one byte, so the declared length of 101 alone is enough for the refusal.
  installApi(() => protocolReply(1, { 'Content-Length': '101' }))
  await expect(client.requestBytes('/v1/a', {}, 100)).rejects.toMatchObject({ message: '响应过大' })
  installApi(() => reply({}))
  await expect(client.requestBytes('/v1/a')).rejects.toMatchObject({ message: '响应格式无效' })
})
