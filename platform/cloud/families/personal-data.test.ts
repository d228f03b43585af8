/*
 * Gives one account some data, erases it and counts what is left beside a second account. The
 * order matters: the rows have to exist before the erasure, or the counts at the end would prove
 * nothing.
 */
import { expect, test } from 'vitest'
import { register, signIn, signInByCode, startTestService } from '../service.fixture.ts'

test('a deleted account is gone with all that it had, and the others stay', async () => {
  const service = await startTestService()
  const { token } = await register(service)
  const other = await signInByCode(service, 'bea@example.com')
  const preference = '/v1/product-system-capabilities/browser-automation/preference'
  const change = { product: 'quillstead', enabled: false, expected_revision: 1 }
  // Leaves a preference and, with the next call, an unused mail code, one row for each of two
  // tables counted below.
  await service.ask(`PUT ${preference}`, { token: token.access_token, body: change })
  await service.ask('POST /v1/auth/email/send-code', { body: { email: 'ada@example.com', scene: 'reset_password' } })

  const erase = (scope: string) =>
    service.ask('POST /v1/me/erasure', {
      token: token.access_token,
      body: { scope },
      headers: { 'accept-language': 'zh-CN' },
    })
  // A narrower scope is refused and deletes nothing, so the same token still serves for the full
  // erasure.
  expect(await erase('conversations')).toMatchObject({ status: 422, json: { code: 'not_available_here' } })
  const receipt = {
    request_id: expect.stringMatching(/^[0-9a-f-]{36}$/) as string,
    status: 'queued',
    eta: '不到一分钟',
  }
  expect(await erase('account_full')).toMatchObject({ status: 200, json: receipt })

  // The login went with the account, so its access token no longer counts.
  expect(await erase('account_full')).toMatchObject({ status: 401 })
  const refresh = { refresh_token: token.refresh_token }
  expect(await service.ask('POST /v1/auth/refresh', { body: refresh })).toMatchObject({ status: 400 })
  expect(await signIn(service)).toMatchObject({ status: 400 })
  const remaining = ['accounts', 'logins', 'capability_preferences', 'mail_codes'].map(
    (table) => service.store.get<{ count: number }>(`SELECT count(*) AS count FROM ${table}`)!.count,
  )
  // The one account and the one login are those of the other person.
  expect(remaining).toEqual([1, 1, 0, 0])
  expect(await service.ask('GET /v1/auth/me', { token: other })).toMatchObject({ status: 200 })
})
