/*
 * Checks which reports the service takes and which it turns down, and what it says about updates.
 * Each test starts its own service and sends one valid request, then changes a single detail to
 * provoke a refusal. Events need a login, whereas update reports and the update file are asked for
 * without one.
 */
import { expect, it } from 'vitest'
import { signInByCode, startTestService } from '../service.fixture.ts'

it('takes what the application reports, but nothing else', async () => {
  const service = await startTestService()
  const accessToken = await signInByCode(service)
  // Valid as it stands; the refusals below spread it and replace one thing.
  const event = {
    event_id: 'evt_1_2',
    event_name: 'client.auth.login_failed',
    event_version: 1,
    occurred_at: '2030-01-01T00:00:00.000Z',
    success: false,
    error_code: 'auth_login_rejected',
    sample_rate: 1,
    properties: { method: 'email' },
    privacy_level: 'safe',
  }
  const send = (events: object[], token = accessToken) =>
    service.ask('POST /v1/client-analytics/events:batch', {
      token,
      body: {
        batch_id: 'batch_1',
        sdk: { name: 'quillstead-desktop-telemetry', version: '1.0.0' },
        context: { anonymous_id: 'anon_1', client_app: 'desktop' },
        sent_at: '2030-01-01T00:00:01.000Z',
        payload_bytes: 300,
        events,
      },
    })
  expect(await send([event])).toMatchObject({ status: 200, json: { success: true } })
  // 'client.auth' has one segment after 'client', and the schema wants at least two.
  expect(await send([{ ...event, event_name: 'client.auth' }])).toMatchObject({ status: 400 })
  expect(await send([event], 'nobody')).toMatchObject({ status: 401 })

  const build = { current_version: '1.2.3', channel: 'stable', platform: 'mac', arch: 'arm64' }
  // No token is passed, because this route is open.
  const tell = (event_type: string) =>
    service.ask('POST /v1/desktop-updates/events', {
      body: { installation_id: 'i', ...build, event_type, extra_data: {} },
    })
  expect(await tell('desktop.update.checked')).toMatchObject({ status: 200 })
  expect(await tell('checked')).toMatchObject({ status: 400 })
})

it('offers no update of the version that runs', async () => {
  const service = await startTestService()
  const reply = await service.ask('GET /desktop-updates/stable/mac/latest-darwin-arm64.json')
  expect(reply).toMatchObject({ status: 200, json: { version: '1.2.3' } })
  // The answer names the running version, 1.2.3, and has no `package` that could be fetched.
  expect(reply.json).not.toHaveProperty('package')
})
