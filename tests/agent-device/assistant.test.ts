import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Assistant, startAssistant } from '../../scripts/talk/assistant.ts'
import { createConversation } from '../../scripts/talk/conversation.ts'
import { connectModel } from '../../scripts/talk/model.ts'
import { everythingWritten } from './everything-written.ts'

async function start(folder: string): Promise<Assistant> {
  const assistant = await startAssistant(folder)
  onTestFinished(() => assistant.close())
  return assistant
}

test('from a fresh folder to a conversation that outlives a killed device, with no key written anywhere', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'assistant-'))
  vi.stubEnv('TMPDIR', folder)
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
  })

  const first = await start(folder)
  const provider = { base_url: 'https://models.test/v1', api_format: 'openai' }
  const key = await connectModel(first, { model_id: 'm', provider }, 'sk-marked-key')
  expect(key).toMatchObject({ status: 'active', configured: true })
  const conversationId = await createConversation(first)
  process.kill(first.runtime.status().process.pid!, 'SIGKILL')
  await vi.waitFor(() => expect(first.runtime.status().ready).toBe(false))

  const second = await start(folder)
  expect(second.runtimeRoot).toBe(first.runtimeRoot)
  const { conversations } = await second.port().listConversations({})
  expect(conversations).toMatchObject([{ conversation_id: conversationId }])

  const written = await everythingWritten(folder)
  expect(written.some((content) => content.includes(conversationId))).toBe(true)
  for (const content of written) expect(content).not.toContain('marked-key')
})
