import { randomUUID } from 'node:crypto'
import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { decodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import { beforeAll, expect, it, vi } from 'vitest'
import { CLOUD_ORIGIN } from '../../platform/cloud/origin.ts'
import type { DeviceRuntimeStatus } from '../../platform/device-host/runtime/background-device-runtime.ts'
import { createLocalServices } from '../../platform/local-services.ts'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { signIn } from '../../scripts/talk/sign-in.ts'
import { privateConversationKey } from '../../shell/agent-runtime-device/product-port/contract/private-conversation.ts'
import { startApplication } from '../shell/application-window.ts'
import { temporaryFolder } from '../shell/running-application.ts'

beforeAll(prepareBuild)

const SCHEMA = { schema_version: 'quillstead.product.agent.v1' }

/** The whole application with somebody signed in, whose page keeps the events of its streams. */
async function openApplication(folder: string) {
  let code = ''
  const services = createLocalServices({
    version: '1.0.0',
    apiOrigin: CLOUD_ORIGIN,
    cloudPort: null,
    developmentServerUrl: null,
    notice: (_owner, notice) => void (code = notice.text),
  })
  const { page, call, quit } = await startApplication(folder, services)
  const session = await signIn(services.fetch, CLOUD_ORIGIN, () => code)
  const agent = <Reply = object>(command: string, payload: object = {}) =>
    call<Reply>(`agent_runtime_${command}`, payload)

  return {
    page,
    call,
    agent,
    start: () => agent<DeviceRuntimeStatus>('device_start', session),
    /** Follows the conversation from where it is now, in the document that the page shows. */
    async follow(conversationId: string) {
      await page.evaluate(`globalThis.events ??= []
        __QUILLSTEAD_DESKTOP__.on('agent-runtime-records', ({ payload }) => events.push(payload))`)
      const { latest_cursor: cursor } = await agent<{ latest_cursor: string }>('product_get_conversation', {
        conversationId,
      })
      const subscription = await agent('product_subscribe_records', { conversationId, cursor })
      await agent('product_activate_records_subscription', subscription)
      await vi.waitFor(async () => expect(await page.evaluate('events.at(-1)?.kind')).toBe('connected'))
      return subscription
    },
    kinds: () => page.evaluate('events.map(({ kind }) => kind)'),
    async quit() {
      await quit()
      await services.close()
    },
  }
}

type Application = Awaited<ReturnType<typeof openApplication>>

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

it('serves its pages over reloads, new folders and killed devices, and leaves nothing running', async () => {
  const folder = await temporaryFolder()
  const application = await openApplication(folder)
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
  await application.call('quillstead_workspace_register', { path: path.join(folder, 'project') })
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
  const third = await start()
  await follow(conversationId)
  expect(await agent('product_list_conversations')).toMatchObject({ conversations: [{ title: 'Better plans' }] })

  await application.quit()
  await vi.waitFor(() => expect(() => process.kill(third.process.pid!, 0)).toThrow('ESRCH'))
})
