import { expect, test, vi } from 'vitest'
import { offerTask } from '../../platform/cloud/families/task-hub.fixture.ts'
import { CLOUD_ORIGIN } from '../../platform/cloud/origin.ts'
import { PAGE, signInByCode, startTestService } from '../../platform/cloud/service.fixture.ts'
import { dispatchTaskHubExternalLink } from '../../shell/owners/task-hub-external-links.ts'

const HOSTILE = [
  'http://jobs.example.com/',
  'javascript:alert(1)',
  'file:///etc/passwd',
  'quillstead://app/settings',
  'https://127.0.0.1/',
  'https://2130706433/',
  'https://[::ffff:7f00:1]/',
  'https://user:secret@jobs.example.com/',
  'https://jobs.example.com:8443/',
  'https://jobs.example.com/?next=https://evil.example',
  'https://jobs.example.com/?session_id=1',
  'https://router.example/',
  'https://moving.example/',
  'no address',
]

test('the shell opens what the service offers, and no hostile address among it', async () => {
  const publicAddress = '93.184.216.34'
  let lookups = 0
  const lookUp = async (host: string) => {
    if (host === 'router.example') return ['192.168.1.1']
    return [host === 'moving.example' ? `93.184.216.${++lookups}` : publicAddress]
  }
  const service = await startTestService(undefined, undefined, { lookUp })
  service.clock.now = Date.now()
  const access_token = await signInByCode(service)
  const openExternal = vi.fn(async (_url: string) => {})

  async function open(id: string) {
    const body = { entry_point: 'catalog', idempotency_key: id }
    const { json } = await service.ask(`POST /v1/task-hub/catalog/items/${id}:open-source`, {
      token: access_token,
      body,
    })
    const { decision_token } = json.data as unknown as { decision_token: string }
    return dispatchTaskHubExternalLink(
      { decision_token, access_token, api_origin: CLOUD_ORIGIN },
      { shell: { openExternal }, fetchImpl: askDirectly, dnsLookup: lookUp },
    )
  }
  /** Past the network, which this test does without. */
  async function askDirectly(url: unknown, { headers, body }: RequestInit = {}) {
    const response = await service.app.inject({
      method: 'POST',
      url: new URL(String(url)).pathname,
      headers: { ...(headers as Record<string, string>), host: '127.0.0.1:8011', origin: PAGE },
      payload: String(body),
    })
    return new Response(response.body, { status: response.statusCode })
  }

  for (const [index, url] of HOSTILE.entries()) {
    offerTask(service.store, `hostile-${index}`, { url })
    await expect(open(`hostile-${index}`), url).rejects.toMatchObject({ name: 'TaskHubExternalLinkSecurityError' })
  }
  expect(openExternal).not.toHaveBeenCalled()

  offerTask(service.store, 'good', { url: 'https://jobs.example.com/42' })
  expect(await open('good')).toMatchObject({ status: 'open_dispatched', acknowledged: true })
  expect(openExternal.mock.calls).toEqual([['https://jobs.example.com/42']])
})
