import { randomUUID } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { privateConversationKey } from '@quillstead/agent-protocol/private-conversation'
import { decodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import { createTestModelProvider, TEST_MODEL } from '@quillstead/test-model-provider/server'
import { refuse } from '@quillstead/test-model-provider/turns'
import type { FilePage } from '@quillstead/types/file-reference'
import type { ModelConnectionRecord, ModelProviderRow } from '@quillstead/types/model-connections'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { expect, it, vi } from 'vitest'
import { projectionOf, startConversation } from '../../platform/agent-device/src/conversations.fixture.ts'
import type { DeviceRuntimeStatus } from '../../platform/native-device-host/runtime/background-device-runtime.ts'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { forAllTests } from '../shell/end-of-use.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { everythingWritten } from './everything-written.ts'
import { portOver, routeOf } from './product-port.ts'
import { type Application, openApplication } from './signed-in-application.ts'

/** One for all tests, which the last one quits. */
const opened = forAllTests(async () => {
  await prepareBuild()
  const folder = await temporaryFolder()
  return { folder, application: await openApplication(folder) }
})

const SCHEMA = { schema_version: 'quillstead.product.agent.v1' }

async function createConversation({ agent }: Application): Promise<string> {
  const conversationId = randomUUID()
  const request = { ...SCHEMA, conversation_id: conversationId, kind: 'direct', title: 'Talk' }
  await agent('product_create_conversation', { request, idempotencyKey: privateConversationKey(conversationId) })
  return conversationId
}

async function rename({ agent }: Application, conversationId: string, title: string): Promise<void> {
  const expected_cursor = await positionOf(agent, conversationId)
  const request = { ...SCHEMA, conversation_id: conversationId, title, expected_cursor }
  await agent('product_set_conversation_title', { conversationId, request, idempotencyKey: randomUUID() })
}

async function positionOf(agent: Application['agent'], conversationId: string): Promise<object> {
  const { latest_cursor } = await agent<{ latest_cursor: string }>('product_get_conversation', { conversationId })
  return decodeAgentLedgerCursor(latest_cursor)
}

it('serves its pages over reloads, new folders and killed devices', async () => {
  const { folder, application } = opened()
  const { page, agent, start, follow, kinds } = application
  const [first, joined] = await Promise.all([start(), start()])
  expect([first.ready, joined.process.pid]).toEqual([true, first.process.pid])

  const conversationId = await createConversation(application)
  const old = await follow(conversationId)
  await rename(application, conversationId, 'Plans')
  await vi.waitFor(async () => expect(await kinds()).toEqual(['connected', 'record']))

  await page.evaluate('location.reload()')
  await vi.waitFor(async () => expect(await page.evaluate('typeof events')).toBe('undefined'))
  await vi.waitFor(async () => expect(await page.evaluate('typeof __QUILLSTEAD_DESKTOP__')).toBe('object'))
  expect(await agent('product_unsubscribe_records', old)).toMatchObject({ alreadyReleased: true })
  await follow(conversationId)
  await rename(application, conversationId, 'Better plans')
  await vi.waitFor(async () => expect(await kinds()).toEqual(['connected', 'record']))

  await mkdir(path.join(folder, 'project'))
  await writeFile(path.join(folder, 'project/plan.md'), '')
  const added = await application.call<WorkspaceRecord>('quillstead_workspace_register', {
    path: path.join(folder, 'project'),
  })
  const target = { workspace_id: added.runtimeScopeId }
  const files = await agent<FilePage>('product_list_files', { target, query: { scope: 'project' } })
  expect(files.entries.map(({ name }) => name)).toEqual(['plan.md'])
  const second = await agent<DeviceRuntimeStatus>('device_status')
  expect(second.process.runtimeInstanceId).toBe(first.process.runtimeInstanceId)
  expect(await kinds()).toEqual(['connected', 'record'])

  process.kill(second.process.pid!, 'SIGKILL')
  await vi.waitFor(async () =>
    expect(await page.evaluate('events.at(-1)')).toMatchObject({
      kind: 'error',
      error: { code: 'UNAVAILABLE', retryable: true },
    }),
  )
  await start()
  await follow(conversationId)
  expect(await agent('product_list_conversations')).toMatchObject({ conversations: [{ title: 'Better plans' }] })
})

it('answers with connected models, retries with a better key, and leaves nothing running', async () => {
  const { folder, application } = opened()
  const [provider, ownServer] = await Promise.all([
    createTestModelProvider({ format: 'anthropic' }),
    createTestModelProvider({ format: 'openai', wantsKey: false }),
  ])
  const { process: device } = await application.start()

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
  // Before anything was said there has been no other choice than that of new ones.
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
  await vi.waitFor(() => expect(() => process.kill(device.pid!, 0)).toThrow('ESRCH'))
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
