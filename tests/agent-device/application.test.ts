import { randomUUID } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { privateConversationKey } from '@quillstead/agent-protocol/private-conversation'
import { decodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import type { FilePage } from '@quillstead/types/file-reference'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { beforeAll, expect, it, vi } from 'vitest'
import type { DeviceRuntimeStatus } from '../../platform/native-device-host/runtime/background-device-runtime.ts'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { temporaryFolder } from '../shell/running-application.ts'
import { type Application, openApplication } from './signed-in-application.ts'

beforeAll(prepareBuild)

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
  const third = await start()
  await follow(conversationId)
  expect(await agent('product_list_conversations')).toMatchObject({ conversations: [{ title: 'Better plans' }] })

  await application.quit()
  await vi.waitFor(() => expect(() => process.kill(third.process.pid!, 0)).toThrow('ESRCH'))
})
