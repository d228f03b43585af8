import { randomUUID } from 'node:crypto'
import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createTestModelProvider, TEST_MODEL } from '@quillstead/test-model-provider/server'
import { call, hold } from '@quillstead/test-model-provider/turns'
import { expect, onTestFinished, test, vi } from 'vitest'
import { projectionOf, startConversation } from '../../platform/agent-device/src/conversations.fixture.ts'
import type { Assistant } from '../../scripts/talk/assistant.ts'
import { createConversation, say } from '../../scripts/talk/conversation.ts'
import { connectModel } from '../../scripts/talk/model.ts'
import { startBuiltAssistant } from './built-assistant.ts'
import { everythingWritten } from './everything-written.ts'

async function ownFolder(): Promise<string> {
  const folder = await mkdtemp(path.join(tmpdir(), 'assistant-'))
  vi.stubEnv('TMPDIR', folder)
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
  })
  return folder
}

async function start(folder: string): Promise<Assistant> {
  const assistant = await startBuiltAssistant(folder)
  onTestFinished(() => assistant.close())
  return assistant
}

test('from a fresh folder to a conversation that outlives a killed device, with no key written anywhere', async () => {
  const folder = await ownFolder()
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

test('a folder that is added while the agent works and a terminal runs can be used at once', async () => {
  const write = call('write_file', { path: 'made.txt', content: 'Hello' })
  const provider = await createTestModelProvider({
    format: 'openai',
    turns: ({ body: { messages } }) => {
      if (messages.at(-1)!.role === 'tool') return ['Done.']
      return JSON.stringify(messages).includes('Wait') ? ['I wait ', hold(), 'no more.'] : [write]
    },
  })
  onTestFinished(() => provider.close())
  const folder = await ownFolder()
  const assistant = await start(folder)
  const { runtime, port, notes, workspaceRoots } = assistant
  const model = { model_id: TEST_MODEL, provider: { base_url: provider.baseUrl, api_format: 'openai' } }
  await connectModel(assistant, model, 'key')
  const part = { model_selection: notes.model }
  const working = await startConversation(port())
  const run = await working.say('Wait', undefined, part)
  await vi.waitFor(() => expect(provider.requests).toHaveLength(1))
  const { process: before } = runtime.status()
  const program = { conversationId: working.id, cwd: '.', program: 'sleep', arguments: ['600'] }
  const open = (workspaceId: string) => runtime.runtimeServiceClient().terminalOpen({ ...program, workspaceId })
  const { session: terminal } = await open(assistant.deviceId)

  const added = { runtimeScopeId: randomUUID(), path: path.join(folder, 'added') }
  await mkdir(added.path)
  workspaceRoots.push(added)
  expect(await runtime.renewBootstrap()).toBe(true)
  expect((await open(added.runtimeScopeId)).session).toMatchObject({ cwd: added.path, selected: true })
  const { sessions } = await runtime.runtimeServiceClient().terminalList({ conversationId: working.id })
  expect(sessions[0]).toEqual({ ...terminal, selected: false })
  const inside = await startConversation(port(), { workspace_id: added.runtimeScopeId })
  await inside.say('Make it', undefined, part)
  await vi.waitFor(async () => expect(await readFile(path.join(added.path, 'made.txt'), 'utf8')).toBe('Hello'))

  provider.release()
  await vi.waitFor(async () => {
    const { runs } = await projectionOf(port(), working.id)
    expect(runs).toMatchObject([{ run_id: run, status: 'completed' }])
  })
  expect(runtime.status().process).toEqual(before)
})

test('somebody at a terminal sees what the agent asks, answers it, and stops the agent', async () => {
  const command = { command: 'printf Hi', description: 'Greets' }
  const question = { kind: 'single_select', title: 'Which one?', options: [{ label: 'Red' }, { label: 'Blue' }] }
  const provider = await createTestModelProvider({
    format: 'openai',
    turns: [
      [call('run_terminal_command', command)],
      [call('interaction_request', question)],
      ['Blue it is.'],
      [hold()],
    ],
  })
  onTestFinished(() => provider.close())
  const assistant = await start(await ownFolder())
  await connectModel(
    assistant,
    { model_id: TEST_MODEL, provider: { base_url: provider.baseUrl, api_format: 'openai' } },
    'key',
  )

  const stop = new AbortController()
  const typed = ['what?', 'yes', '2']
  let shown = ''
  const terminal = {
    print: (text: string) => void (shown += text),
    ask: async () => typed.shift() ?? null,
    stopped: stop.signal,
    [Symbol.dispose]() {},
  }
  await say(assistant, 'Greet me', terminal)
  for (const part of ['Run this command?', 'printf Hi', '2. Blue', 'Blue it is.']) expect(shown).toContain(part)
  const answers = provider.requests.at(-1)!.body.messages.filter(({ role }) => role === 'tool')
  expect(answers).toMatchObject([{ content: 'Hi' }, { content: '{"value":"Blue"}' }])

  const stopped = say(assistant, 'Go on for ever', terminal)
  await vi.waitFor(() => expect(provider.requests).toHaveLength(4))
  stop.abort()
  await stopped
  expect(shown).toContain('[run_cancelled]')
})
