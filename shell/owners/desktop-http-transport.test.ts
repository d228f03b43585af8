import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { DiagnosticEvent } from '@quillstead/native-device-host/diagnostics/diagnostic-event'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { createDesktopHttpTransport } from './desktop-http-transport.ts'

const events: DiagnosticEvent[] = []
const transport = createDesktopHttpTransport({ net: { fetch }, diagnostic: (event) => events.push(event) })
let answer: (request: IncomingMessage, response: ServerResponse, body: Buffer) => void
let server: Server
let origin: string

beforeAll(async () => {
  server = createServer(async (request, response) => answer(request, response, Buffer.concat(await request.toArray())))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})

afterAll(() => {
  server.closeAllConnections()
  server.close()
})

beforeEach(() => {
  events.length = 0
  answer = (request, response, body) => {
    response.writeHead(200, { 'x-request-id': 'r1' })
    const { method, url, headers } = request
    response.end(JSON.stringify({ method, url, headers, body: [...body] }))
  }
})

async function send(payload: object) {
  const response = await transport.fetch({ url: `${origin}/path`, ...payload })
  if ('error' in response) throw new Error(response.error.message)
  const text = Buffer.from(response.bodyBase64 ?? '', 'base64').toString()
  return { ...response, received: JSON.parse(text || 'null') }
}

test('sends method, headers and exactly the bytes of a view, and answers with the whole response', async () => {
  const { received, ...response } = await send({
    method: 'put',
    headers: { 'x-number': 7, 'x-absent': null },
    bodyBytes: new Uint8Array([9, 1, 2, 9]).subarray(1, 3),
  })
  expect(received).toMatchObject({ method: 'PUT', url: '/path', headers: { 'x-number': '7' }, body: [1, 2] })
  expect(received.headers).not.toHaveProperty('x-absent')
  expect(response).toMatchObject({ status: 200, statusText: 'OK', url: `${origin}/path` })
  expect(response.headers).toContainEqual(['x-request-id', 'r1'])
  expect(events).toEqual([
    expect.objectContaining({ event: 'http_response', phase: 'ready', code: 'HTTP_OK', requestId: 'r1' }),
  ])
})

test.each([
  { url: 'not a url' },
  { url: 'file:///etc/hosts', message: 'desktop_http_fetch only supports http/https URLs: file:' },
  { url: 'http://127.0.0.2/', message: 'desktop_http_fetch only allows loopback hosts: 127.0.0.2' },
  { url: 'http://localhost.example/', message: 'desktop_http_fetch only allows loopback hosts: localhost.example' },
  { body: 'text', bodyBytes: new ArrayBuffer(1), message: 'Desktop HTTP body must be text or bytes, not both' },
  { bodyBytes: [1, 2], message: 'Desktop HTTP bodyBytes must be binary' },
  { bodyBytes: new ArrayBuffer(33554433), message: 'Desktop HTTP binary body exceeds 32 MiB; upload in parts' },
  { body: 7, message: 'Desktop HTTP body must be text' },
])('throws before sending: $message', async ({ message, ...payload }) => {
  const { fetch } = createDesktopHttpTransport({
    net: { fetch: () => expect.unreachable() },
    diagnostic: () => {},
  })
  await expect(fetch({ url: 'http://LOCALHOST/', method: 'POST', ...payload })).rejects.toThrow(message)
})

test('every status is an answer, and some have no body at all', async () => {
  answer = (_request, response) => response.writeHead(500).end('{"reason":"broken"}')
  expect(await send({})).toMatchObject({ status: 500, received: { reason: 'broken' } })
  expect(events.at(-1)).toMatchObject({ phase: 'failed', code: 'HTTP_STATUS_REJECTED', reason: 'HTTP_500' })
  answer = (_request, response) => response.writeHead(204).end()
  expect(await transport.fetch({ url: origin })).not.toHaveProperty('bodyBase64')
})

test('follows redirects on this machine as a browser does', async () => {
  const echo = answer
  answer = (request, response, body) => {
    if (request.url === '/path') response.writeHead(302, { location: '/next#part' }).end('moved')
    else echo(request, response, body)
  }
  const { url, received } = await send({ method: 'POST', body: 'form', headers: { authorization: 'Bearer key' } })
  expect(url).toBe(`${origin}/next`)
  expect(received).toMatchObject({ method: 'GET', body: [], headers: { authorization: 'Bearer key' } })
  expect(received.headers).not.toHaveProperty('content-type')

  const elsewhere = origin.replace('127.0.0.1', 'localhost')
  answer = (request, response, body) => {
    if (request.url === '/path') response.writeHead(307, { location: `${elsewhere}/next` }).end()
    else echo(request, response, body)
  }
  const kept = await send({ method: 'POST', body: 'form', headers: { authorization: 'Bearer key' } })
  expect(kept.received).toMatchObject({ method: 'POST', body: [...Buffer.from('form')] })
  expect(kept.received.headers).not.toHaveProperty('authorization')
})

test.each(['http://example.com/', '//169.254.1.1/', 'file:///etc/hosts', '/path'])(
  'a redirect to %s ends as a failed request',
  async (location) => {
    answer = (_request, response) => response.writeHead(307, { location }).end()
    const about = { requestId: 'r', timeoutMs: 120_000, method: 'GET', url: `${origin}/path` }
    expect(await transport.fetch({ url: `${origin}/path`, requestId: 'r' })).toEqual({
      error: { code: 'DESKTOP_HTTP_FETCH_FAILED', message: expect.any(String), data: about },
    })
    expect(events.at(-1)).toMatchObject({ event: 'http_request', phase: 'failed' })
  },
)

test('a silent server ends with the time-out, a cancelled request at once', async () => {
  answer = () => {}
  expect(await transport.fetch({ url: origin, timeoutMs: 19.5 })).toMatchObject({
    error: { code: 'DESKTOP_HTTP_TIMEOUT', message: 'desktop_http_fetch timed out after 20ms' },
  })
  const pending = transport.fetch({ url: origin, requestId: ' mine ' })
  expect(transport.cancel({ requestId: 'mine' })).toEqual({ requestId: 'mine', cancelled: true })
  expect(await pending).toMatchObject({ error: { code: 'DESKTOP_HTTP_CANCELLED', data: { timeoutMs: 120_000 } } })
  expect(transport.cancel({ requestId: 'mine' })).toMatchObject({ code: 'DESKTOP_HTTP_REQUEST_NOT_FOUND' })
  expect(transport.cancel({ requestId: ' ' })).toMatchObject({ code: 'DESKTOP_HTTP_CANCEL_MISSING_REQUEST_ID' })
})

test('of two requests with one id the later one is cancelled, also after the earlier one has ended', async () => {
  const earlier = Promise.withResolvers<Response>()
  const net = {
    fetch: vi
      .fn()
      .mockReturnValueOnce(earlier.promise)
      .mockReturnValue(new Promise(() => {})),
  }
  const { fetch, cancel } = createDesktopHttpTransport({ net, diagnostic: () => {} })
  const first = fetch({ url: 'http://[::1]:8080', requestId: 'same' })
  const second = fetch({ url: 'http://localhost', requestId: 'same' })
  earlier.resolve(new Response('done'))
  expect(await first).toMatchObject({ status: 200 })
  expect(cancel({ requestId: 'same' })).toMatchObject({ cancelled: true })
  expect(await second).toMatchObject({ error: { code: 'DESKTOP_HTTP_CANCELLED' } })
})

test.each([
  [{ timeoutMs: 0, timeout: 5000 }, 120_000],
  [{ timeoutMs: null, timeout: 5000 }, 5000],
  [{ timeoutMs: 'soon' }, 120_000],
  [{ timeoutMs: 999_999 }, 300_000],
])('reads the time-out of %j', async (payload, timeoutMs) => {
  const net = { fetch: () => Promise.reject(new TypeError('net::ERR_CONNECTION_REFUSED')) }
  const { fetch } = createDesktopHttpTransport({ net, diagnostic: () => {} })
  expect(await fetch({ url: 'http://localhost', ...payload })).toMatchObject({
    error: { code: 'DESKTOP_HTTP_FETCH_FAILED', message: 'net::ERR_CONNECTION_REFUSED', data: { timeoutMs } },
  })
})
