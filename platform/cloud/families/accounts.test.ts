/*
 * Sends requests to a freshly started service and checks both the answers and what they leave
 * behind, such as a login that has ended or a profile that has stayed the same. Each test starts
 * its own service, so accounts, mails and clock are not carried over from one test to the next.
 * Codes are read from the service's mails, and time passes only where a test adds to
 * `service.clock.now` or real time is involved elsewhere. Most checks compare stable codes rather
 * than wording; the last test covers the wording in two languages.
 */
import { describe, expect, it } from 'vitest'
import { register, signIn, startTestService, type Question } from '../service.fixture.ts'

/**
 * Matches lowercase UUIDs only, with a version digit from 1 to 8 and a variant digit of 8, 9, a or
 * b.
 */
const UUID = /^[\da-f]{8}-[\da-f]{4}-[1-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/
const MINUTE = 60_000
const HOUR = 60 * MINUTE

it('registers an account with the code that only the person at this computer sees', async () => {
  const service = await startTestService()
  const asked = await service.ask('POST /v1/auth/email/send-code', {
    body: { email: ' Ada@Example.com ', scene: 'register' },
  })
  expect(asked).toMatchObject({ status: 200, json: { status: 200, success: true } })
  expect(service.mails).toEqual([
    {
      to: 'ada@example.com',
      purpose: 'register',
      code: expect.stringMatching(/^\d{6}$/),
      subject: 'Registration code for ada@example.com',
      lifetimeMs: 10 * MINUTE,
    },
  ])
  // The answer goes to whoever asked, so the code in it would let anyone register an address they
  // can't read mail for.
  expect(JSON.stringify(asked)).not.toContain(service.code())

  const password = { password: 'abc123', password_confirm: 'abc123' }
  const body = { email: 'ada@example.com', code: service.code(), username: '艾达_1', ...password }
  // A closure, so that exactly the same request can be sent twice: the first use registers, the
  // second finds the code spent.
  const send = () => service.ask('POST /v1/auth/email/register', { body })
  const { json } = await send()
  expect(json.data.token.login_session_id).toMatch(UUID)
  expect(json.data.user).toEqual({
    id: expect.stringMatching(UUID),
    email: 'ada@example.com',
    username: '艾达_1',
    full_name: '',
    bio: '',
    avatar_url: '',
    has_password: true,
    requires_password_setup: false,
  })
  // The code is used up.
  expect(await send()).toMatchObject({ status: 400, json: { code: 'code_over' } })
})

it('keeps a login and its refresh token through any number of refreshes, until it is signed out', async () => {
  const service = await startTestService()
  const { token } = await register(service)
  const me = (accessToken: string) => service.ask('GET /v1/auth/me', { token: accessToken })
  // Sends the refresh token from the registration each time, never a newer one, so the token has
  // to stay valid after it was used.
  const refresh = () => service.ask('POST /v1/auth/refresh', { body: { refresh_token: token.refresh_token } })

  const refreshed = await refresh()
  expect(refreshed.json.data).toMatchObject({
    refresh_token: token.refresh_token,
    login_session_id: token.login_session_id,
    expires_in: 3600,
    token_type: 'Bearer',
  })
  // A refresh adds an access token without ending the earlier one; both lead to the same login.
  for (const accessToken of [token.access_token, refreshed.json.data.access_token]) {
    expect((await me(accessToken)).json.data).toMatchObject({
      user: { email: 'ada@example.com' },
      login_session_id: token.login_session_id,
    })
  }
  // The two kinds of token can't stand in for each other: a refresh token opens no route, and an
  // access token refreshes nothing.
  expect(await me(token.refresh_token)).toMatchObject({ status: 401 })
  const wrong = { body: { refresh_token: token.access_token } }
  expect(await service.ask('POST /v1/auth/refresh', wrong)).toMatchObject({ status: 400 })

  // `expires_in` is 3600 seconds, which is 3,600,000 ms or one `HOUR`. At exactly that moment the
  // token already counts as expired.
  service.clock.now += HOUR
  expect(await me(token.access_token)).toMatchObject({ status: 401, json: { code: 'signed_out' } })
  // Also with the token that has just expired, and again when there is nothing left to end.
  for (let time = 0; time < 2; time++) {
    // Both rounds must succeed: the first ends the login although its access token has expired,
    // the second finds it ended.
    expect(await service.ask('POST /v1/auth/logout', { token: token.access_token })).toMatchObject({ status: 200 })
  }
  // Signing out ends the login itself, so its refresh token is worth nothing either.
  expect(await refresh()).toMatchObject({ status: 400, json: { code: 'login_over' } })
})

it('forgets a login that nobody used for 90 days', async () => {
  const service = await startTestService()
  const { token } = await register(service)
  const refresh = () => service.ask('POST /v1/auth/refresh', { body: { refresh_token: token.refresh_token } })
  // Day 89 is still within the limit. The next jump is measured from the refresh made here, and
  // exactly 90 idle days are already too many.
  service.clock.now += 89 * 24 * HOUR
  expect(await refresh()).toMatchObject({ status: 200 })
  service.clock.now += 90 * 24 * HOUR
  expect(await refresh()).toMatchObject({ status: 400 })
})

it('says the same of a wrong password and of an address without an account', async () => {
  const service = await startTestService()
  await register(service)
  const wrong = await signIn(service, 'ada@example.com', 'wrong1')
  expect(wrong).toMatchObject({ status: 400, json: { success: false, code: 'wrong_sign_in' } })
  // Compares the whole answer, message included, since any difference would tell a stranger which
  // addresses have accounts.
  expect((await signIn(service, 'bob@example.com', 'wrong1')).json).toEqual(wrong.json)
  expect(await signIn(service, 'ADA@example.com')).toMatchObject({ status: 200 })
})

describe('a new password', () => {
  it('ends the other logins of the account', async () => {
    const service = await startTestService()
    const { token: other } = await register(service)
    // A second login of the same account. It makes the change and must survive it, while the one
    // from the registration must not.
    const { token } = (await signIn(service)).json.data
    const change = (old_password: string) =>
      service.ask('PUT /v1/auth/password', {
        token: token.access_token,
        body: { old_password, new_password: 'fresh123', new_password_confirm: 'fresh123' },
      })
    // A wrong old password must change nothing, or the next call with the right one would fail.
    expect(await change('wrong1')).toMatchObject({ status: 400, json: { code: 'wrong_old_password' } })
    expect(await change('correct7horse')).toMatchObject({ status: 200 })

    // This access token is refused although its hour isn't over: ending a login takes effect at
    // once.
    expect(await service.ask('GET /v1/auth/me', { token: other.access_token })).toMatchObject({ status: 401 })
    expect(await service.ask('GET /v1/auth/me', { token: token.access_token })).toMatchObject({ status: 200 })
    expect(await signIn(service)).toMatchObject({ status: 400 })
    // `undefined` keeps the default address of `signIn`, so that only the password differs from
    // the call before.
    expect(await signIn(service, undefined, 'fresh123')).toMatchObject({ status: 200 })
  })

  it('can be had by a code, which ends every login', async () => {
    const service = await startTestService()
    const { token } = await register(service)
    const reset = (code: string) =>
      service.ask('POST /v1/auth/email/reset-password', {
        body: { email: 'ada@example.com', code, new_password: 'fresh123', new_password_confirm: 'fresh123' },
      })
    // Kept before the next mail goes out, because `service.code()` gives the newer code
    // afterwards.
    const registrationCode = service.code()
    await service.ask('POST /v1/auth/email/send-code', { body: { email: 'ada@example.com', scene: 'reset_password' } })
    // Two codes of six digits can happen to be equal. The old one would then be right, so its
    // check is left out instead of failing by chance.
    const isAnother = registrationCode !== service.code()
    if (isAnother) expect(await reset(registrationCode)).toMatchObject({ json: { code: 'code_wrong' } })
    expect(await reset(service.code())).toMatchObject({ status: 200 })
    // Nobody is signed in while resetting, so there is no login to spare, unlike with a change of
    // password.
    expect(await service.ask('GET /v1/auth/me', { token: token.access_token })).toMatchObject({ status: 401 })
    expect(await signIn(service, undefined, 'fresh123')).toMatchObject({ status: 200 })
  })
})

it('changes the given parts of a profile only, and never the address, which nobody has proved', async () => {
  const service = await startTestService()
  const { token } = await register(service)
  const change = (body: object) => service.ask('PUT /v1/auth/me', { token: token.access_token, body })
  // Set on its own first: the next change doesn't mention `bio`, so finding it there afterwards
  // shows that fields left out are kept.
  await change({ bio: 'Counts' })
  // The account's own address is accepted in other capitals, and spaces around the username are
  // dropped.
  expect((await change({ username: ' countess ', email: 'Ada@example.com' })).json.data.user).toMatchObject({
    username: 'countess',
    email: 'ada@example.com',
    bio: 'Counts',
  })
  // The new `bio` travels with a refused address, to show that a refusal stores no part of the
  // request.
  const taken = { email: 'bob@example.com', bio: 'Robs' }
  expect(await change(taken)).toMatchObject({ status: 400, json: { code: 'email_stays' } })
  const me = await service.ask('GET /v1/auth/me', { token: token.access_token })
  expect(me.json.data.user).toMatchObject({ email: 'ada@example.com', bio: 'Counts' })
  // Spaces within a name are refused, while those around it were merely trimmed above.
  expect(await change({ username: 'a b c' })).toMatchObject({ status: 400, json: { code: 'username_characters' } })
  expect(await change({ bio: 7 })).toMatchObject({ status: 400, json: { code: 'incomplete_request' } })
})

it.each<[string, Question['headers'], string]>([
  ['English', {}, 'The two passwords differ.'],
  ['Chinese', { 'accept-language': 'zh-CN,zh;q=0.9,en;q=0.8' }, '两次输入的密码不一致'],
])('refuses in %s', async (_, headers, message) => {
  const { ask } = await startTestService()
  // The passwords differ in their last digit, and no code was ever sent. Getting
  // `password_mismatch` therefore also shows that the passwords are compared before the code is
  // looked at.
  const body = { email: 'ada@example.com', code: '000000', password: 'abc123', password_confirm: 'abc124' }
  expect(await ask('POST /v1/auth/email/register', { body, headers })).toMatchObject({
    status: 400,
    json: { status: 400, success: false, message, detail: { code: 'password_mismatch', message, retryable: false } },
  })
})
