/*
 * Plays the pages that sign somebody in: each newFlow holds one id and secret and offers the steps
 * as calls, so several pages can ask for the same address side by side. The tests read codes from
 * the service and move service.clock by hand to pass expiry, the life of a code and the limits.
 * Much turns on the difference between a code, which flows of one address may share, and the
 * tries, which each flow counts for itself.
 */
import { randomUUID } from 'node:crypto'
import { expect, it, vi } from 'vitest'
import { createProjects } from '../collaboration/projects.ts'
import { signIn, signInByCode, startTestService, type TestService } from '../service.fixture.ts'

const MINUTE = 60_000

/** What a page keeps of a flow. */
function newFlow({ ask }: TestService, email = 'ada@example.com', secret: string = randomUUID()) {
  const id = randomUUID()
  const headers = { 'x-auth-flow-secret': secret }
  const step = (name: string, body: object = {}) => ask(`POST /v1/auth/flows/${id}/${name}`, { headers, body })
  return {
    id,
    start: (method = 'email') =>
      ask('POST /v1/auth/flows', {
        headers,
        body: { flow_id: id, method, email, client_type: 'desktop', redirect_uri: 'https://page.test/auth' },
      }),
    read: () => ask(`GET /v1/auth/flows/${id}`, { headers }),
    verify: (code: string) => step('verify', { code }),
    step,
  }
}

it('leads to an account and a login, whichever steps a page repeats', async () => {
  const service = await startTestService()
  const flow = newFlow(service)
  // The second start finds the flow by its id and merely describes it, hence the single mail
  // below.
  for (let time = 0; time < 2; time++) {
    expect((await flow.start()).json.data).toEqual({
      status: 'pending',
      notice: "This computer's own sign-in service sends no email: the code is shown over this page.",
    })
  }
  expect(service.mails).toHaveLength(1)
  // Both steps come too early: registration needs a verified flow, and claim a ready one.
  expect(await flow.step('registration')).toMatchObject({ status: 400 })
  expect(await flow.step('claim')).toMatchObject({ status: 404 })

  expect((await flow.verify(service.code())).json.data).toEqual({ status: 'verified' })
  for (let time = 0; time < 2; time++) {
    expect((await flow.step('registration', { idempotency_key: 'k' })).json.data).toEqual({ status: 'ready' })
  }
  const claim = async () => (await flow.step('claim', { idempotency_key: 'k' })).json.data
  // The first claim begins a login and the second renews it, so the session is the same although
  // the tokens are issued twice.
  const [first, second] = [await claim(), await claim()]
  expect(first.user).toMatchObject({ email: 'ada@example.com', username: 'ada', has_password: false })
  expect(second.token.login_session_id).toBe(first.token.login_session_id)
  // Tokens of the first claim must go on working after the second, as either answer may be the one
  // that a page kept.
  for (const { token } of [first, second]) {
    expect(await service.ask('GET /v1/auth/me', { token: token.access_token })).toMatchObject({ status: 200 })
    const body = { refresh_token: token.refresh_token }
    expect(await service.ask('POST /v1/auth/refresh', { body })).toMatchObject({ status: 200 })
  }
  expect((await flow.step('ack')).json.data).toEqual({ status: 'completed' })
  // The acknowledged flow is completed and no longer ready, so it hands out no more tokens.
  expect(await flow.step('claim')).toMatchObject({ status: 404 })

  const { access_token: token } = first.token
  const password = { new_password: 'abc123', new_password_confirm: 'abc123' }
  const initialize = () => service.ask('PUT /v1/auth/password/initialize', { token, body: password })
  expect((await initialize()).json.data.user.has_password).toBe(true)
  // Initializing is for accounts without a password; the second call finds the one that was just
  // set.
  expect(await initialize()).toMatchObject({ status: 400, json: { code: 'password_exists' } })
  expect((await signIn(service, undefined, 'abc123')).json.data.user.id).toBe(first.user.id)
})

/**
 * Surely wrong: 000000, unless that happens to be the code, and then 000001.
 */
const wrongCode = ({ code }: TestService) => (code() === '000000' ? '000001' : '000000')

it('fails at its own fifth wrong code, whatever others have tried', async () => {
  const service = await startTestService()
  const flow = newFlow(service)
  const stranger = newFlow(service)
  await flow.start()
  await stranger.start()
  const code = service.code()
  const wrong = wrongCode(service)
  // Takes the stranger's tries from five to one. Each answer is a refusal, yet the flow stays
  // pending.
  for (let time = 0; time < 4; time++) {
    expect(await stranger.verify(wrong)).toMatchObject({ status: 400, json: { code: 'code_wrong' } })
  }
  expect((await stranger.read()).json.data.status).toBe('pending')
  // The fifth wrong code is answered with a status and not with a refusal. After that even the
  // right code changes nothing.
  expect((await stranger.verify(wrong)).json.data).toEqual({ status: 'failed' })
  expect((await stranger.verify(code)).json.data).toEqual({ status: 'failed' })

  // After a minute a start sends a new code. The first flow still holds the code it began with, so
  // both codes are right, each for its own flow.
  service.clock.now += MINUTE
  const later = newFlow(service)
  expect(await later.start()).toMatchObject({ status: 200 })
  expect(service.mails).toHaveLength(2)
  expect((await flow.verify(code)).json.data).toEqual({ status: 'verified' })
  expect((await later.verify(service.code())).json.data).toEqual({ status: 'verified' })
})

it('has an address wait after a hundred wrong codes in an hour, and tells whoever runs the service', async () => {
  const paused = vi.fn()
  const service = await startTestService(undefined, undefined, { paused })
  // Taken before the clock moves, as the end of the pause is reckoned from here.
  const { now } = service.clock
  const flow = newFlow(service)
  await flow.start()
  // Twenty flows with five wrong codes each make the hundred; one flow alone would fail after its
  // fifth.
  for (let number = 0; number < 20; number++) {
    const stranger = newFlow(service)
    await stranger.start()
    for (let time = 0; time < 5; time++) await stranger.verify(wrongCode(service))
  }
  const waits = { status: 400, json: { code: 'code_paused' } }
  // The first flow has all its tries left and the right code, but the pause holds for the address,
  // for verifying and for starting alike.
  expect(await flow.verify(service.code())).toMatchObject(waits)
  expect(await newFlow(service).start()).toMatchObject(waits)
  // Told once, not for each attempt, along with the time when the pause ends.
  expect(paused.mock.calls).toEqual([['ada@example.com', new Date(now + 60 * MINUTE)]])
  expect(await newFlow(service, 'bob@example.com').start()).toMatchObject({ status: 200 })

  // The pause is over at exactly sixty minutes. The first flow expired long before, so a new one
  // is needed.
  service.clock.now += 60 * MINUTE
  const next = newFlow(service)
  await next.start()
  expect((await next.verify(service.code())).json.data).toEqual({ status: 'verified' })
})

it('lets the code that is still shown serve a new flow of the same address', async () => {
  const service = await startTestService()
  const given = newFlow(service)
  await given.start()
  // Cancelling ends the flow but not its code, which the next flow takes over without a second
  // mail.
  expect((await given.step('cancel')).json.data).toEqual({ status: 'cancelled' })
  const flow = newFlow(service)
  expect((await flow.start()).json.data.notice).toBe('The code that was shown a moment ago still holds.')
  expect(service.mails).toHaveLength(1)
  expect((await flow.verify(service.code())).json.data).toEqual({ status: 'verified' })
})

it('belongs to whoever knows its secret', async () => {
  const service = await startTestService()
  const flow = newFlow(service)
  await flow.start()
  // Long enough for the schema, so it is the comparison that answers 404, as for an unknown flow.
  // Without the header the schema itself answers 400.
  const headers = { 'x-auth-flow-secret': 'another secret of someone' }
  expect(await service.ask(`GET /v1/auth/flows/${flow.id}`, { headers })).toMatchObject({ status: 404 })
  expect(await service.ask(`GET /v1/auth/flows/${flow.id}`)).toMatchObject({ status: 400 })
})

it('ends after ten minutes, and says that there is no Google here', async () => {
  const service = await startTestService()
  const flow = newFlow(service)
  await flow.start()
  // Exactly ten minutes is already too late: a flow lasts only while its end is greater than the
  // present time.
  service.clock.now += 10 * MINUTE
  expect((await flow.read()).json.data).toEqual({ status: 'expired' })
  expect((await flow.verify(service.code())).json.data).toEqual({ status: 'expired' })
  expect(await newFlow(service).start('google')).toMatchObject({ status: 422, json: { code: 'not_available_here' } })
})

it('has five codes a minute for strangers, who keep nobody out that belongs here', async () => {
  const service = await startTestService()
  const token = await signInByCode(service, 'ada@example.com')
  // Begins a fresh minute, so that ada's own sign-in takes none of the five places.
  service.clock.now += MINUTE
  const start = async (email: string) => (await newFlow(service, email).start()).status
  for (const name of ['a', 'b', 'c', 'd', 'e']) expect(await start(`${name}@example.com`)).toBe(200)
  // The sixth stranger within the minute is refused, while ada, who has an account, still gets a
  // code.
  expect(await start('bob@example.com')).toBe(400)
  expect(await start('ada@example.com')).toBe(200)

  const { id: accountId } = (await service.ask('GET /v1/auth/me', { token })).json.data.user
  const project = { id: randomUUID(), accountId, deviceId: randomUUID(), workspaceId: 'novel', name: '', binding: '' }
  // Registered directly in the store, as an invitation needs a project that ada owns.
  createProjects(service.store, () => service.clock.now).register(project)
  const invite = (email: string) =>
    service.ask(`POST /v1/hosted-projects/${project.id}/invitations`, {
      token,
      body: {
        target: { kind: 'verified_email', email },
        role: 'viewer',
        can_edit_files: false,
        can_start_run: false,
        expires_in_seconds: 86_400,
        max_redemptions: 1,
      },
    })
  // Invited with a capital letter and let in without one: an open invitation makes bob belong
  // here, whereas eve still has to wait.
  expect(await invite('Bob@example.com')).toMatchObject({ status: 200 })
  expect(await start('bob@example.com')).toBe(200)
  expect(await start('eve@example.com')).toBe(400)
  service.clock.now += MINUTE
  expect(await start('eve@example.com')).toBe(200)
})
