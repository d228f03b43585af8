import { randomUUID } from 'node:crypto'
import { readdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { TEST_PICTURE } from '@quillstead/test-model-provider/picture'
import { TEST_PICTURE_MODEL, type TestModelProviderOptions } from '@quillstead/test-model-provider/server'
import { call, type Turn } from '@quillstead/test-model-provider/turns'
import { afterEach, expect, test, vi } from 'vitest'
import { automationsOf } from '../../automations/automations.fixture.ts'
import { startConversation } from '../../conversations.fixture.ts'
import { openTestAgent, routeTo, type TestAgent } from '../../loop/agent-loop.fixture.ts'
import type { PictureCalls } from '../../loop/picture-calls.ts'
import type { ToolRound } from '../../tool-contract/tool.ts'
import { TEST_TEXTS } from '../tools.fixture.ts'
import { createPictureTools } from './picture-tool.ts'

let agent: TestAgent
afterEach(() => agent.close())

const make = (name = 'plan.png', prompt = 'A hill') => [call('image_generation_tool', { prompt, name })]

/** To a model beside which there is one that makes pictures, perhaps elsewhere. */
function withPictures({ provider }: TestAgent, maker: object = {}, base_url = provider.baseUrl, vision = false) {
  const route = routeTo(provider, 'openai', { vision })
  const { connection_id, credential_ref, provider: address } = route
  const picture_maker = {
    connection_id,
    credential_ref,
    provider: { ...address, base_url },
    model_id: TEST_PICTURE_MODEL,
    ...maker,
  }
  return { model_selection: { ...route, picture_maker } }
}

test.each<TestModelProviderOptions['pictures']>(['whole', 'by address'])(
  'a picture that comes %s lies in the folder, and nothing gives way to it',
  async (pictures) => {
    agent = await openTestAgent({ turns: [make()], pictures })
    const { workspace, device, chat, provider } = agent
    await writeFile(path.join(workspace, 'plan.png'), 'Mine')
    const run = await agent.ask('Draw a plan', withPictures(agent, {}, provider.baseUrl, true))
    expect(await agent.outcome(run)).toMatchObject({
      status: 'completed',
      calls: [{ result: { title: 'plan 2.png', path: 'plan 2.png', status: 'ready' } }],
    })
    expect(provider.prompts).toEqual(['A hill'])
    expect(await readFile(path.join(workspace, 'plan.png'), 'utf8')).toBe('Mine')
    expect(await readFile(path.join(workspace, 'plan 2.png'))).toEqual(TEST_PICTURE)
    const { artifacts } = await device.port.listArtifacts(chat.id)
    expect(artifacts).toMatchObject([
      { kind: 'image', title: 'plan 2.png', current_version_view: { content_ref: { media_type: 'image/png' } } },
    ])
    // The model sees what has become of its words.
    expect(JSON.stringify(provider.requests.at(-1)!.body.messages)).toContain(TEST_PICTURE.toString('base64'))
  },
)

test('without a folder a picture is a file of the conversation', async () => {
  agent = await openTestAgent({ turns: [make(), ['There.'], make()], pictures: 'whole' })
  const chat = await startConversation(agent.device.port)
  for (const text of ['Draw', 'Another']) {
    await agent.reaches(await chat.say(text, randomUUID(), withPictures(agent)), 'completed')
  }
  const { nodes } = await agent.device.port.listResourceChildren(chat.id)
  expect(nodes.map(({ name }) => name)).toEqual(['plan 2.png', 'plan.png'])
})

test.each<[string, Turn, string]>([
  ['a refusal', make(), 'No hills here'],
  ['a place elsewhere', make('../plan.png'), 'outside'],
])('%s is told in a sentence, and leaves nothing behind', async (_, turn, reason) => {
  agent = await openTestAgent({ turns: [turn], pictures: { refusal: 'No hills here' } })
  const run = await agent.ask('Draw', withPictures(agent))
  expect(await agent.outcome(run)).toMatchObject({
    calls: [{ status: 'failed', result: { error: expect.stringContaining(reason) } }],
  })
  expect(await readdir(agent.workspace)).toEqual([])
})

test('a conversation has the tool if a model that makes pictures is connected', async () => {
  agent = await openTestAgent()
  const { credentials, provider } = agent
  const isOffered = async (connectionIds: string[], message: object, pictureMaker?: object) => {
    credentials.connections.mockReturnValue({ connectionIds, defaultRoute: { pictureMaker } as never })
    const chat = await startConversation(agent.device.port)
    const model_selection = routeTo(provider, 'openai')
    await agent.reaches(await chat.say('Draw', undefined, { model_selection, ...message }), 'completed')
    return JSON.stringify(provider.requests.at(-1)!.body.tools).includes('image_generation_tool')
  }
  const elsewhere = withPictures(agent, { connection_id: 'painters' })
  expect(await isOffered(['test', 'painters'], elsewhere)).toBe(true)
  expect(await isOffered(['test'], elsewhere)).toBe(false)
  const { provider: address } = routeTo(provider, 'openai')
  const maker = { connectionId: 'new', credentialRef: '', modelId: 'flux', provider: { baseUrl: address.base_url } }
  expect(await isOffered(['test', 'new'], {}, maker)).toBe(true)
  expect(await isOffered(['test'], {})).toBe(false)
})

/** Makes what costs money elsewhere. */
function paidCalls(): PictureCalls & { paid: string[] } {
  const paid: string[] = []
  return {
    paid,
    choose: (wanted) => wanted,
    async make({ modelId }, prompt) {
      paid.push(`${modelId}: ${prompt}`)
      return TEST_PICTURE
    },
  }
}

const ELSEWHERE = 'https://pictures.test/v1'

test.each([
  ['trusted', 'the user', 'waiting', 0],
  ['trusted', 'an automation', 'completed', 1],
  ['deny', 'an automation', 'completed', 0],
  ['full_access', 'the user', 'completed', 1],
])('in the mode "%s" a run of %s is %s, with so many pictures paid for: %i', async (mode, who, status, count) => {
  const pictureCalls = paidCalls()
  agent = await openTestAgent({ turns: [make()], pictureCalls, mode })
  const automations = automationsOf(agent.device)
  const due = async () =>
    (await automations.client.automationEnqueueNow({ goalId: await automations.add() })).occurrence!
  const message = who === 'the user' ? {} : { message_id: (await due()).occurrenceId }
  const run = await agent.ask('Draw', { ...withPictures(agent, {}, ELSEWHERE), ...message })
  expect((await agent.outcome(run)).status).toBe(status)
  expect(pictureCalls.paid).toHaveLength(count)
})

test('a lasting "yes" counts for the model and the provider that the user has read', async () => {
  const pictureCalls = paidCalls()
  agent = await openTestAgent({ turns: [make('a'), make('b'), ['Two.'], make('c', 'A lake')], pictureCalls })
  const run = await agent.ask('Draw', withPictures(agent, {}, ELSEWHERE))
  expect((await agent.question()).prompt).toMatchObject({
    question: 'makePicture',
    description: 'A hill',
    paid_to: 'flux-test (pictures.test)',
    session_reusable: true,
    lasting: { for: 'pictures', names: ['flux-test (pictures.test)'] },
  })
  await agent.decide('approve_session')
  await agent.reaches(run, 'completed')
  expect(pictureCalls.paid).toEqual(['flux-test: A hill', 'flux-test: A hill'])

  const other = await agent.ask('And a lake', withPictures(agent, { model_id: 'flux-large' }, ELSEWHERE))
  expect((await agent.outcome(other)).status).toBe('waiting')
  await agent.decide('approve')
  await agent.reaches(other, 'completed')
  expect(pictureCalls.paid.slice(2)).toEqual(['flux-large: A lake'])
})

test('killed while a picture is being made, the device pays for no other before the user knows', async () => {
  const waitsForever = vi.fn<PictureCalls['make']>((_maker, _prompt, signal) => {
    return new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason as Error)))
  })
  const pictureCalls: PictureCalls = { choose: (wanted) => wanted, make: waitsForever }
  agent = await openTestAgent({ turns: [make()], pictureCalls, mode: 'full_access' })
  const run = await agent.say('Draw', withPictures(agent, {}, ELSEWHERE))
  await vi.waitFor(() => expect(waitsForever).toHaveBeenCalledOnce())
  const later = agent.device.afterKill()
  const { toolCalls, route } = later.journal.read(run)
  expect(toolCalls).toMatchObject([{ status: 'result_unknown' }])
  expect(later.given).toEqual([])

  const { pictureMaker } = route!
  const round = { conversationId: agent.chat.id, folder: agent.workspace, pictureMaker } as ToolRound
  const [tool] = createPictureTools({ ...later, texts: TEST_TEXTS, pictures: pictureCalls }).tools(round)
  const ask = () => tool!.leave({ prompt: 'A hill', name: 'plan' }, { folder: agent.workspace } as never, run)
  await expect(ask()).rejects.toThrow('may have cost money')
  expect(await ask()).toMatchObject({ reach: 'paid' })
  expect(waitsForever).toHaveBeenCalledOnce()
  later.close()
})
