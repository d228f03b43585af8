import { expect, it } from 'vitest'
import { PAGE, register, startTestService, type Question } from './service.fixture.ts'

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
  const { token } = await register(service)
  expect(await service.ask('GET /v1/auth/me', { token: token.access_token, headers })).toMatchObject({ status })
})

it('lets no stranger send a form, nor ask whether it may', async () => {
  const service = await startTestService()
  const headers = { origin: 'https://stranger.test' }
  const form = { ...headers, 'content-type': 'text/plain' }
  const body = { email: 'ada@example.com', scene: 'register' }
  expect(await service.ask('POST /v1/auth/email/send-code', { headers: form, body })).toMatchObject({ status: 403 })
  expect(service.mails).toEqual([])
  const preflight = { 'access-control-request-method': 'PUT', 'access-control-request-headers': 'authorization,x-script-id' }
  expect(await service.ask('OPTIONS /v1/auth/me', { headers: { ...headers, ...preflight } })).toMatchObject({ status: 403 })
  expect(await service.ask('OPTIONS /v1/auth/me', { headers: preflight })).toMatchObject({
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
  expect(await ask('POST /v1/market/items')).toMatchObject({ status: 404, json: { success: false, code: 'not_found' } })
  expect(await ask('POST /v1/auth/logout')).toMatchObject({ status: 200 })
  const broken = await ask('POST /v1/auth/refresh', { headers: { 'content-type': 'application/xml' }, body: {} })
  expect(broken).toMatchObject({ status: 400, json: { code: 'incomplete_request' } })
})

it('tells of a fault without a word of what was sent', async () => {
  const service = await startTestService()
  service.store.run('DROP TABLE mail_codes')
  const answer = await service.ask('POST /v1/auth/email/send-code', { body: { email: 'ada@example.com', scene: 'register' } })
  expect(answer).toMatchObject({ status: 500, json: { code: 'fault', detail: { retryable: true } } })
  expect(service.logged).toMatchObject([[expect.any(String), { method: 'POST', route: '/api/v1/auth/email/send-code' }]])
  expect(JSON.stringify([service.logged, answer.json])).not.toContain('ada@')
})

it('fails when a test wants it to', async () => {
  const service = await startTestService()
  const { token } = await register(service)
  const refresh = () => service.ask('POST /v1/auth/refresh', { body: { refresh_token: token.refresh_token } })
  service.fail('POST /api/v1/auth/refresh', 503, 2)
  expect([await refresh(), await refresh(), await refresh()].map(({ status }) => status)).toEqual([503, 503, 200])
})
