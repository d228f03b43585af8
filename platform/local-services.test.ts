/*
 * Checks how the local services start and where they lead the shell. `create` fills in defaults,
 * keeps the notices on display in an array and closes the services when the test ends. The first
 * test starts a cloud service in a temporary folder and registers an account with the code from a
 * notice. The second looks only at the addresses that are answered when nothing has to be started.
 */
import { expect, it, onTestFinished } from 'vitest'
import { temporaryFolder } from './cloud/service.fixture.ts'
import { CLOUD_ORIGIN } from './cloud/origin.ts'
import { createLocalServices, type LocalServicesOptions } from './local-services.ts'

function create(options: Partial<LocalServicesOptions> = {}) {
  const notices: { title: string; text: string }[] = []
  const services = createLocalServices({
    version: '1.2.3',
    apiOrigin: CLOUD_ORIGIN,
    cloudPort: null,
    developmentServerUrl: null,
    notice(_owner, notice) {
      notices.push(notice)
      // Taking a notice back removes it from the array, so the array shows what is still on
      // display.
      return () => void notices.splice(notices.indexOf(notice), 1)
    },
    ...options,
  })
  onTestFinished(services.close)
  return { ...services, notices }
}

it('starts the cloud service on a port of its own, which the shell finds under the fixed address', async () => {
  const services = create()
  // Before `start` no port is known, so the fixed address must fail like a closed port.
  const early = services.fetch(`${CLOUD_ORIGIN}/api/v1/auth/me`)
  await expect(early).rejects.toThrow('net::ERR_CONNECTION_REFUSED')

  const { resolverRules, publicEndpoints } = await services.start(temporaryFolder())
  expect(resolverRules).toEqual([`MAP 127.0.0.1:8011 ${publicEndpoints[0]}`])
  const ask = async (name: string, body: object) => {
    const headers = { 'content-type': 'application/json' }
    const url = `${CLOUD_ORIGIN}/api/v1/auth/email/${name}`
    const request = new Request(url, { method: 'POST', headers, body: JSON.stringify(body) })
    return (await services.fetch(request)).json()
  }
  // A mistyped address, which nobody needs once the right one has been proved.
  expect(await ask('send-code', { email: 'aad@example.com', scene: 'register' })).toMatchObject({ success: true })
  expect(await ask('send-code', { email: 'ada@example.com', scene: 'register' })).toMatchObject({ success: true })
  expect(services.notices).toEqual([
    { title: 'Registration code for aad@example.com', text: expect.any(String), isCode: true },
    { title: 'Registration code for ada@example.com', text: expect.stringMatching(/^\d{6}$/), isCode: true },
  ])

  const password = { password: 'abc123', password_confirm: 'abc123' }
  // The second notice belongs to the address that registers below; the first one's code is for the
  // mistyped address.
  const code = services.notices[1]?.text
  expect(await ask('register', { email: 'ada@example.com', code, ...password })).toMatchObject({ success: true })
  // One registration has withdrawn both notices, the mistyped address's too.
  expect(services.notices).toEqual([])
})

it('leads to a service that runs already, or to none when the cloud is elsewhere', async () => {
  // The folder needn't exist: with a port given, `startCloud` is never called.
  expect(await create({ cloudPort: 4711 }).start('/nowhere')).toEqual({
    resolverRules: ['MAP 127.0.0.1:8011 127.0.0.1:4711'],
    publicEndpoints: ['127.0.0.1:4711'],
    cloudOrigin: 'http://127.0.0.1:4711',
  })
  // With the cloud elsewhere `start` returns before it looks at ports, so there are no rules and
  // no endpoints.
  expect(await create({ apiOrigin: 'https://api.example' }).start('/nowhere')).toEqual({
    resolverRules: [],
    publicEndpoints: [],
  })
})
