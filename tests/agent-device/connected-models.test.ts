import { createTestModelProvider, TEST_MODEL } from '@quillstead/test-model-provider/server'
import { refuse } from '@quillstead/test-model-provider/turns'
import type { ModelConnectionRecord, ModelProviderRow } from '@quillstead/types/model-connections'
import { beforeAll, expect, it, vi } from 'vitest'
import { projectionOf, startConversation } from '../../platform/agent-device/src/conversations.fixture.ts'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { temporaryFolder } from '../shell/running-application.ts'
import { everythingWritten } from './everything-written.ts'
import { portOver, routeOf } from './product-port.ts'
import { openApplication } from './signed-in-application.ts'

beforeAll(prepareBuild)

it('answers with connected models, and retries with a better key', async () => {
  const folder = await temporaryFolder()
  const [provider, ownServer] = await Promise.all([
    createTestModelProvider({ format: 'anthropic' }),
    createTestModelProvider({ format: 'openai', wantsKey: false }),
  ])
  const application = await openApplication(folder)
  await application.start()

  const save = async (connection_id: string, base_url: string, api_mode: string, secret?: string) => {
    const draft = { connection_id, provider_id: 'custom', kind: 'custom_endpoint', base_url, api_mode }
    const payload = { connection: { ...draft, allow_insecure_http: true }, secret }
    const { connection } = await application.call<Saved>('model_connection_upsert', payload)
    return connection
  }
  const first = await save('custom:keyed', provider.baseUrl, 'anthropic', 'sk-marked-1')
  const open = await save('custom:open', ownServer.baseUrl, 'openai')

  const port = portOver(application)
  const outcomeOf = (run: string, conversation: string) =>
    vi.waitFor(async () => {
      const { runs } = await projectionOf(port, conversation)
      const status = runs.find(({ run_id }) => run_id === run)?.status
      expect(status).toMatch(/completed|failed/)
      return status
    })
  // Before any conversation there has been no other choice than that of new ones.
  await application.call('model_default_set', { connectionId: open.connection_id, modelId: TEST_MODEL })
  const daily = await startConversation(port, { kind: 'automation', title: 'Daily' })
  expect(await outcomeOf(await daily.say('Sum up the day'), daily.id)).toBe('completed')
  expect([provider, ownServer].map(({ requests }) => requests.length)).toEqual([0, 1])

  const user = await startConversation(port)
  const withModel = (connection: ModelConnectionRecord) => ({ model_selection: routeOf(connection) })

  expect(await outcomeOf(await user.say('Hello', undefined, withModel(open)), user.id)).toBe('completed')
  provider.play([refuse(401, 'Unknown key')], [refuse(401, 'Unknown key')])
  const messageId = crypto.randomUUID()
  const failed = await user.say('Hello', messageId, withModel(first))
  expect(await outcomeOf(failed, user.id)).toBe('failed')
  await save('custom:keyed', provider.baseUrl, 'anthropic', 'sk-marked-2')
  expect(await outcomeOf(await user.retry(failed, 1, messageId), user.id)).toBe('completed')
  expect(provider.requests.map(({ headers }) => headers['x-api-key'])).toEqual([
    'sk-marked-1',
    'sk-marked-1',
    'sk-marked-2',
  ])

  // A page can send no key elsewhere.
  const elsewhere = { ...routeOf(first), provider: { base_url: ownServer.baseUrl, api_format: 'openai' } }
  await expect(user.say('Hello', undefined, { model_selection: elsewhere })).rejects.toThrow()

  // A restart finds everything, also before anybody has signed in.
  await application.quit()
  const restarted = await openApplication(folder)
  const { providers } = await restarted.call<{ providers: ModelProviderRow[] }>('model_connection_list', {})
  const connected = providers.filter(({ connection_revision }) => connection_revision > 0)
  expect(connected.map(({ availability, model_descriptors: [model] }) => [availability, model?.id])).toEqual([
    ['ready', TEST_MODEL],
    ['ready', TEST_MODEL],
  ])
  await restarted.quit()

  await Promise.all([provider.close(), ownServer.close()])
  for (const text of await everythingWritten(folder)) expect(text).not.toContain('sk-marked')
})

interface Saved {
  connection: ModelConnectionRecord
}
