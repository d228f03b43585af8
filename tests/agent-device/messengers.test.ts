import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { writeConnectorProgram } from '@quillstead/test-feishu/connector-program'
import { createTestFeishu } from '@quillstead/test-feishu/server'
import { createTestModelProvider, TEST_MODEL } from '@quillstead/test-model-provider/server'
import { pause, type ReceivedRequest, type Turn } from '@quillstead/test-model-provider/turns'
import type { ChannelOperation, ChannelRecords, ChannelRequest } from '@quillstead/types/channel-records'
import { expect, onTestFinished, test, vi } from 'vitest'
import { projectionOf, userOf } from '../../platform/agent-device/src/conversations.fixture.ts'
import { createConversation } from '../../scripts/talk/conversation.ts'
import { connectModel } from '../../scripts/talk/model.ts'
import { startBuiltAssistant } from './built-assistant.ts'
import { everythingWritten } from './everything-written.ts'

const LAST_MOMENT = 6

/** Says again what it was asked last, slowly enough to be cut off. */
function answer({ body }: ReceivedRequest): Turn {
  // One that was cut off before anything came of it stands in front of it.
  const mark =
    JSON.stringify(body.messages.at(-1))
      .match(/mark-\d+/g)
      ?.at(-1) ?? 'nothing'
  return ['You said ', pause(100), mark, pause(100), '.']
}

/** An agent on a device of its own, with a bot at a service that repeats whatever isn't confirmed. */
async function startAgent() {
  const folder = await mkdtemp(path.join(tmpdir(), 'messengers-'))
  vi.stubEnv('TMPDIR', folder)
  const service = await createTestFeishu({ repeatAfterMs: 200 })
  const provider = await createTestModelProvider({ format: 'openai', turns: answer })
  const assistant = await startBuiltAssistant(folder)
  onTestFinished(async () => {
    await assistant.runtime.stop()
    await assistant.close()
    await Promise.all([service.close(), provider.close()])
    vi.unstubAllEnvs()
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
  })
  const { runtime, port, notes, deviceId } = assistant
  const model = { model_id: TEST_MODEL, provider: { base_url: provider.baseUrl, api_format: 'openai' } }
  await connectModel(assistant, model, 'key')
  await userOf(port(), await createConversation(assistant)).say('Hello', undefined, { model_selection: notes.model })

  // Notes whose process it is and which, and then becomes the connector.
  const connector = await writeConnectorProgram(folder, service.url)
  const program = path.join(folder, 'noted-connector')
  const noteFile = path.join(folder, 'connector.json')
  const whose = 'JSON.stringify([process.ppid, process.pid])'
  const note = `require('node:fs').writeFileSync(${JSON.stringify(noteFile)}, ${whose})`
  await writeFile(program, `#!/usr/bin/env node\n${note}\nrequire(${JSON.stringify(connector)})\n`)
  assistant.channelConnectors.push({ provider: 'channel.feishu', program })
  await runtime.renewBootstrap()

  /** Waits for the one of the device that runs now: others may have left their note behind. */
  const connectorPid = () =>
    vi.waitFor(async () => {
      const [device, pid] = JSON.parse(await readFile(noteFile, 'utf8')) as [number, number]
      expect(device).toBe(runtime.status().process.pid)
      return pid
    })
  async function killConnector() {
    const pid = await connectorPid()
    await rm(noteFile)
    process.kill(pid, 'SIGKILL')
  }

  async function ask<Name extends ChannelOperation>(operation: Name, request: ChannelRequest = {}) {
    const question = { operation, requestJson: JSON.stringify(request) }
    const { answer: given } = await runtime.runtimeServiceClient().askChannels(question)
    if (given.case !== 'recordJson') throw new Error(given.value)
    return JSON.parse(given.value) as ChannelRecords[Name]
  }

  const bot = service.createBot({ region: 'lark' })
  const placement = { kind: 'device', device_id: deviceId }
  const configuration = { domain: 'Lark', app_id: bot.app.appId }
  const body = { account_id: randomUUID(), placement, configuration, secret: { app_secret: bot.app.secret } }
  await ask('setupProviderAccount', { providerId: 'feishu', body })
  await vi.waitFor(() => expect(bot.connections).toBe(1))
  return { folder, assistant, provider, bot, ask, connectorPid, killConnector }
}

test('killed at any moment, the agent hears each message once, and the chat gets one answer', async () => {
  const { folder, assistant, provider, bot, ask, connectorPid, killConnector } = await startAgent()
  const { runtime, port } = assistant
  const answersTo = (message: string) => bot.said.filter(({ replyTo }) => replyTo === message).map(({ text }) => text)
  const first = bot.hear('mark-0')
  await vi.waitFor(() => expect(answersTo(first)).toEqual([expect.stringContaining('pairing code')]))
  expect(JSON.stringify(provider.requests.map((request) => request.body))).not.toContain('mark-0')
  const [stranger] = (await ask('loadCatalog')).identities
  const { id: identityId, account_id: accountId, revision: expected_revision } = stranger!
  await ask('claimIdentity', { accountId, identityId, body: { expected_revision } })
  await vi.waitFor(() => expect(answersTo(first)[1]).toBe('You said mark-0.'))

  const written: string[] = []
  for (let moment = 1; moment <= LAST_MOMENT; moment++) {
    written.push(bot.hear(`mark-${moment}`))
    await delay(moment * 60)
    // The one, the other, or both.
    if (moment % 3 !== 1) await killConnector()
    if (moment % 3 !== 2) {
      process.kill(runtime.status().process.pid!, 'SIGKILL')
      await vi.waitFor(() => expect(runtime.status().ready).toBe(false))
      await runtime.start()
    }
    await vi.waitFor(() => expect(answersTo(written.at(-1)!)).toHaveLength(1))
  }
  await vi.waitFor(() => expect(written.every((message) => bot.isConfirmed(message))).toBe(true))
  for (const [index, message] of written.entries()) {
    expect([[`You said mark-${index + 1}.`], [expect.stringContaining('cut off')]]).toContainEqual(answersTo(message))
  }
  const [binding, ...others] = (await ask('loadCatalog')).bindings
  expect(others).toEqual([])
  const { messages, runs } = await projectionOf(port(), binding!.conversation_id)
  const texts = await Promise.all(
    messages
      .filter(({ role }) => role === 'user')
      .map(async ({ content_ref }) => Buffer.from(await port().readContent(content_ref)).toString()),
  )
  expect(texts.map((text) => /mark-\d+/.exec(text)![0])).toEqual(texts.map((_, index) => `mark-${index}`))
  expect(runs).toHaveLength(LAST_MOMENT + 1)

  // The secret goes to the service alone, and is nobody's to see here.
  const pids = [runtime.status().process.pid!, await connectorPid()]
  const ofProcesses = pids
    .flatMap((pid) => ['cmdline', 'environ'].map((name) => `/proc/${pid}/${name}`))
    .filter((file) => existsSync(file))
  const everything = [
    ...(await everythingWritten(folder)),
    ...(await Promise.all(ofProcesses.map((file) => readFile(file, 'latin1')))),
    JSON.stringify(await ask('loadCatalog')),
  ]
  expect(everything.some((text) => text.includes(`mark-${LAST_MOMENT}`))).toBe(true)
  for (const text of everything) expect(text).not.toContain(bot.app.secret)

  // Whoever signs out takes their bot along.
  const { length } = bot.said
  await runtime.stop()
  await vi.waitFor(() => expect(bot.connections).toBe(0))
  const unheard = bot.hear('Are you there?')
  await delay(300)
  expect([bot.isConfirmed(unheard), bot.said.length]).toEqual([false, length])
})
