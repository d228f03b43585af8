/*
 * Checks who gets an answer from the service and what an answer may give away. Most tests send
 * requests to a whole service, so that the guards run in their real order. The one about browser
 * headers uses a bare app with a single hook. Refusals are told apart by status: 403 for a wrong
 * host or origin, 401 for a missing or unknown token.
 */
import { expect, it } from 'vitest'
import { createApp } from './app.ts'
import { keepAnswersInert } from './guard.ts'
import { PAGE, signInByCode, startTestService, type Question } from './service.fixture.ts'

// Each row changes one header of a request that would otherwise succeed, and undefined leaves that
// header out. Browsers send the word `null` as the origin of a sandboxed frame, which differs from
// sending none.
it.each<[string, Question['headers'], number]>([
  ['the page', {}, 200],
  ['the shell, which has no origin', { origin: undefined }, 200],
  ['another web page', { origin: 'https://stranger.test' }, 403],
  ['a frame without an origin of its own', { origin: 'null' }, 403],
  ['a page whose name leads to this computer', { host: 'stranger.test:8011' }, 403],
  ['somebody who knows no token', { authorization: undefined }, 401],
  ['somebody who guesses a token', { authorization: 'Bearer AAAA' }, 401],
])('answers %s', async (_, headers, status) => {
  const service = await startTestService()
  const token = await signInByCode(service)
  expect(await service.ask('GET /v1/auth/me', { token, headers })).toMatchObject({ status })
})

it('lets no stranger send a form, nor ask whether it may', async () => {
  const service = await startTestService()
  const headers = { origin: 'https://stranger.test' }
  // A browser sends `text/plain` across origins without asking first, so a preflight can't stop
  // this one. The empty list of mails shows that the handler never ran.
  const form = { ...headers, 'content-type': 'text/plain' }
  const body = { email: 'ada@example.com', scene: 'register' }
  expect(await service.ask('POST /v1/auth/email/send-code', { headers: form, body })).toMatchObject({ status: 403 })
  expect(service.mails).toEqual([])
  const preflight = {
    'access-control-request-method': 'PUT',
    'access-control-request-headers': 'authorization,x-script-id',
  }
  const mayI = (asker: object) => service.ask('OPTIONS /v1/auth/me', { headers: { ...preflight, ...asker } })
  expect(await mayI(headers)).toMatchObject({ status: 403 })
  // Without an origin of its own the question comes from the service's page, and is granted. The
  // requested headers are allowed by name.
  expect(await mayI({})).toMatchObject({
    status: 204,
    headers: {
      'access-control-allow-origin': PAGE,
      'access-control-allow-methods': 'GET, POST, PUT, PATCH, DELETE',
      'access-control-allow-headers': 'authorization,x-script-id',
      'access-control-max-age': '7200',
    },
  })
})

it('answers 404 where nothing is built, and takes the JSON type without a body', async () => {
  const { ask } = await startTestService()
  // No token is sent, yet the answer is 404 and not 401, because the login check passes over
  // unknown routes.
  expect(await ask('POST /v1/market/items')).toMatchObject({ status: 404, json: { success: false, code: 'not_found' } })
  expect(await ask('POST /v1/auth/logout')).toMatchObject({ status: 200 })
  const broken = await ask('POST /v1/auth/refresh', { headers: { 'content-type': 'application/xml' }, body: {} })
  expect(broken).toMatchObject({ status: 400, json: { code: 'incomplete_request' } })
})

// The charset must not disturb the comparison of types. An SVG can carry scripts, so it is both
// saved and sandboxed, while a PNG may be shown.
it.each([
  ['text/html; charset=utf-8', 'attachment', undefined],
  ['image/svg+xml', 'attachment', 'sandbox'],
  ['image/png', undefined, undefined],
])('lets a browser make no more of %s than it should', async (mediaType, disposition, policy) => {
  const app = createApp()
  keepAnswersInert(app)
  app.get('/file', async (_request, reply) => reply.type(mediaType).send('content'))
  const { headers } = await app.inject('/file')
  expect(headers).toMatchObject({ 'x-content-type-options': 'nosniff', 'cache-control': 'no-store' })
  expect([headers['content-disposition'], headers['content-security-policy']]).toEqual([disposition, policy])
})

it('tells of a fault without a word of what was sent', async () => {
  const service = await startTestService()
  // Without its table the handler fails for real, in the middle of a request that holds an
  // address.
  service.store.run('DROP TABLE mail_codes')
  const body = { email: 'ada@example.com', scene: 'register' }
  const answer = await service.ask('POST /v1/auth/email/send-code', { body })
  expect(answer).toMatchObject({ status: 500, json: { code: 'fault', detail: { retryable: true } } })
  const about = { method: 'POST', route: '/api/v1/auth/email/send-code' }
  expect(service.logged).toMatchObject([[expect.any(String), about]])
  // Log and answer are searched together, and for the beginning of the address only, so that a
  // shortened one would be found too.
  expect(JSON.stringify([service.logged, answer.json])).not.toContain('ada@')
})

it('fails when a test wants it to', async () => {
  const service = await startTestService()
  const signOut = () => service.ask('POST /v1/auth/logout')
  // The route is given in full, with `/api`, unlike in `ask`. Two failures are ordered, so the
  // third request gets through.
  service.fail('POST /api/v1/auth/logout', 503, 2)
  expect([await signOut(), await signOut(), await signOut()].map(({ status }) => status)).toEqual([503, 503, 200])
})
