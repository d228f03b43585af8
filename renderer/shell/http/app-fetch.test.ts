/*
 * Sends requests through `appFetch` and `webFetch` against a fake API and, where a test installs
 * one, a fake desktop shell. Both record what reaches them, so the recorded calls tell which way a
 * request took and in what form. On top of the transport the tests cover aborts, errors from the
 * shell, the renewal of an expired sign-in and the network status.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { installDesktopBridge, type DesktopCall } from '../bridge/desktop-bridge.fixture.ts'
import { appFetch } from './app-fetch.ts'
import { API, installApi, reply, signIn } from './http.fixture.ts'
import { networkStatusMonitor } from './network-status.ts'
import { webFetch } from './web-fetch.ts'

const LOCAL = 'http://127.0.0.1:8011/api/v1/notes'
/**
 * The form in which the shell answers: headers as pairs and the body in Base64.
 */
const answer = (status = 200, body = '') => ({ status, headers: [['X-A', '1']], bodyBase64: btoa(body) })

interface SentToShell {
  requestId: string
  method: string
  headers: Record<string, string>
  bodyBytes: ArrayBuffer
}

function firstSent([call]: DesktopCall[]): SentToShell {
  if (!call) throw new Error('Nothing was sent to the shell')
  return call.payload as SentToShell
}

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

test('only requests to this computer go through the shell, and only where there is one', async () => {
  const seen = installApi(() => reply('page'))
  // No shell is installed yet, so even a local address is fetched by the page.
  expect(await (await appFetch(LOCAL)).json()).toBe('page')
  const { calls } = installDesktopBridge(() => answer(201, '"shell"'))
  const response = await appFetch('http://[::1]:8080/x', {
    method: 'POST',
    headers: { 'X-B': '2', 'X-Client-Auth-Recovery-Managed': '1' },
    body: 'text',
    timeout: 50,
  })
  expect([response.status, response.headers.get('x-a'), await response.json()]).toEqual([201, '1', 'shell'])
  expect(calls).toMatchObject([
    {
      command: 'desktop_http_fetch',
      payload: { url: 'http://[::1]:8080/x', method: 'POST', body: 'text', timeoutMs: 50 },
    },
  ])
  // The marker for sign-in recovery is meant for the page's side and must not travel on.
  expect(Object.keys(firstSent(calls).headers)).toEqual(['X-B'])
  // Also a loopback address, yet it goes through the page: with the very first request that makes
  // two there and one in the shell.
  await appFetch('http://127.0.0.2/x')
  expect([seen.length, calls.length]).toEqual([2, 1])
})

test('a request object brings along what the call doesn’t name', async () => {
  const { calls } = installDesktopBridge(() => answer())
  await appFetch(new Request(LOCAL, { method: 'PUT', headers: { 'X-B': '2' }, body: 'words' }))
  // A request object gives out its body only as a stream or as read data, so even text arrives as
  // bytes here, not as `body`.
  const { method, bodyBytes } = firstSent(calls)
  expect([method, new TextDecoder().decode(bodyBytes)]).toEqual(['PUT', 'words'])

  const seen = installApi(() => reply(''))
  await webFetch(new Request(`${API}/x`, { headers: { 'X-B': '2' } }))
  expect(seen[0]?.headers.get('X-B')).toBe('2')
})

test('bodies other than text travel as bytes with their type, up to 32 MiB', async () => {
  const { calls } = installDesktopBridge(() => answer(204))
  const send = (body: BodyInit) => appFetch(LOCAL, { method: 'POST', body })
  // `Response` refuses any body with status 204, even an empty one, so the decoded answer has to
  // become null.
  expect((await send(new Blob(['a,b'], { type: 'text/csv' }))).body).toBeNull()
  const { headers, bodyBytes } = firstSent(calls)
  // The caller named no headers, so the only one is the type taken from the blob.
  expect([bodyBytes.byteLength, Object.values(headers)]).toEqual([3, ['text/csv']])

  // 2 ** 25 bytes are exactly 32 MiB and pass; one byte more is refused before the shell hears of
  // it, as is a stream. That leaves two calls, the blob and this one.
  await send(new Uint8Array(2 ** 25))
  await expect(send(new Uint8Array(2 ** 25 + 1))).rejects.toThrow(
    new RangeError('Desktop HTTP binary body exceeds 32 MiB; upload in parts'),
  )
  await expect(send(new ReadableStream())).rejects.toThrow('Streaming request bodies require nativeFetch')
  expect(calls).toHaveLength(2)
})

test('an abort ends the call at once and has the shell stop', async () => {
  // The shell never answers, so only the abort can end the call. The cancel command fails as well,
  // and that must not replace the `AbortError`.
  const pending = new Promise(() => {})
  const { calls } = installDesktopBridge(({ command }: DesktopCall) =>
    command === 'desktop_http_fetch' ? pending : Promise.reject(new Error('too late')),
  )
  const controller = new AbortController()
  const call = appFetch(LOCAL, { signal: controller.signal })
  // The abort has to come after the request has reached the shell, or there would be nothing to
  // cancel.
  await vi.waitFor(() => expect(calls).toHaveLength(1))
  controller.abort()
  await expect(call).rejects.toMatchObject({ name: 'AbortError' })
  const { requestId } = firstSent(calls)
  expect(calls[1]).toEqual({
    command: 'desktop_http_cancel',
    payload: { requestId, reason: 'renderer_signal_aborted' },
  })
})

// A cancellation by the shell looks to the caller like an abort of his own. Without a message from
// the shell the error names the command.
test.each([
  [
    { code: 'DESKTOP_HTTP_TIMEOUT', message: 'timed out' },
    { name: 'DesktopHttpError', code: 'DESKTOP_HTTP_TIMEOUT' },
  ],
  [{ code: 'DESKTOP_HTTP_CANCELLED' }, { name: 'AbortError', message: 'desktop_http_fetch was cancelled' }],
])('the shell answers %o', async (error, expected) => {
  installDesktopBridge(() => ({ error }))
  await expect(appFetch(LOCAL)).rejects.toMatchObject(expected)
})

test('an expired sign-in is renewed for whoever doesn’t do it himself', async () => {
  const renew = vi.fn(async () => 'access-2')
  signIn(renew)
  const status = vi.fn(() => 401)
  installApi(() => reply('', status()))
  // Counts the renewals that one request sets off. The API refuses every time, so the status stays
  // 401 even when the renewal succeeds.
  const refuse = async (send: typeof appFetch, path: string, headers: Record<string, string>) => {
    renew.mockClear()
    expect((await send(API + path, { headers })).status).toBe(401)
    return renew.mock.calls.length
  }
  const current = { Authorization: 'Bearer access-1' }
  // A token other than the current one tells the two apart: `appFetch` still renews, `webFetch`
  // leaves it alone.
  const old = { Authorization: 'Bearer access-0' }
  expect(await refuse(appFetch, '/api/v1/notes', current)).toBe(1)
  expect(await refuse(appFetch, '/api/v1/notes', old)).toBe(1)
  expect(await refuse(webFetch, '/api/v1/notes', current)).toBe(1)
  expect(await refuse(webFetch, '/api/v1/notes', old)).toBe(0)
  expect(await refuse(webFetch, '/api/v1/notes', {})).toBe(0)
  expect(await refuse(webFetch, '/api/v1/auth/refresh', current)).toBe(0)
  expect(await refuse(webFetch, '/elsewhere', current)).toBe(0)
  expect(await refuse(webFetch, '/api/v1/notes', { ...current, 'X-Client-Auth-Recovery-Managed': '1' })).toBe(0)

  // A renewal that fails in an ordinary way leaves the caller with the 401; one that fails for
  // want of a network passes its error on.
  renew.mockRejectedValueOnce(new Error('broken'))
  expect((await appFetch(`${API}/api/v1/notes`, { headers: current })).status).toBe(401)
  renew.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  await expect(appFetch(`${API}/api/v1/notes`, { headers: current })).rejects.toThrow('Failed to fetch')
})

test('a broken listener of the network status doesn’t break requests; strangers don’t count', async () => {
  installApi(({ url }) => (url.startsWith(API) ? reply('', 503) : Promise.reject(new TypeError('Failed to fetch'))))
  await expect(webFetch('https://elsewhere.test/api/x')).rejects.toThrow()
  await webFetch(`${API}/api/v1/auth/me`)
  expect(networkStatusMonitor.current.status).toBe('reconnecting')
  // The monitor is shared, and the next good reply has it call this listener. The request must
  // still deliver its 200, and the listener is taken off afterwards.
  const stop = networkStatusMonitor.onRecovery(() => {
    throw new Error('broken')
  })
  installApi(() => reply('fine'))
  expect((await webFetch(`${API}/api/v1/auth/me`)).status).toBe(200)
  stop()
})
