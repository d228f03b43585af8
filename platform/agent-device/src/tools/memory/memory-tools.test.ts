import { call } from '@quillstead/test-model-provider/turns'
import { afterEach, expect, test } from 'vitest'
import { projectionOf, startConversation } from '../../conversations.fixture.ts'
import { openTestAgent, routeTo, type TestAgent } from '../../loop/agent-loop.fixture.ts'

let agent: TestAgent
afterEach(() => agent.close())

const remember = (content: string) => [call('user_memory_remember', { fact_key: 'tea', content })]
const lastRequest = () => JSON.stringify(agent.provider.requests.at(-1)!.body.messages)

test('an open conversation hears of what was put right elsewhere, and once', async () => {
  agent = await openTestAgent({ mode: 'full_access', turns: [remember('The user likes green tea')] })
  await agent.ask('Remember that I like green tea')
  const other = await startConversation(agent.device.port)
  const route = { model_selection: routeTo(agent.provider, 'openai') }
  const tell = async (text: string) => agent.reaches(await other.say(text, undefined, route), 'completed')
  await tell('Hello')
  expect(lastRequest()).toContain('green tea')

  agent.provider.play(remember('The user likes black tea'))
  await agent.ask('No, black')
  await tell('What do I like?')
  await tell('Thanks')
  expect(lastRequest()).not.toContain('green tea')
  expect(lastRequest().match(/black tea/g)).toHaveLength(1)
  await agent.ask('And here?')
  expect(lastRequest()).not.toContain('told you to remember')
})

test('whoever has a message answered anew, or goes back, is still known', async () => {
  agent = await openTestAgent({ mode: 'full_access', turns: [remember('The user is allergic to nuts')] })
  await agent.ask('Remember that I am allergic to nuts')
  const { port } = agent.device
  const other = await startConversation(port)
  const route = { model_selection: routeTo(agent.provider, 'openai') }
  const tell = async (text: string) => {
    const run = await other.say(text, undefined, route)
    await agent.reaches(run, 'completed')
    return run
  }
  const run = await tell('Hello')
  const [hello] = (await projectionOf(port, other.id)).messages
  await agent.reaches(await other.retry(run, 1, hello!.message_id, route), 'completed')
  expect(lastRequest().match(/allergic/g)).toHaveLength(1)
  await tell('What may I eat?')
  expect(lastRequest().match(/allergic/g)).toHaveLength(1)

  const empty = await startConversation(port)
  await agent.reaches(await empty.say('Hi', undefined, route), 'completed')
  agent.provider.play(remember('The user likes pears'))
  await agent.ask('I like pears')
  await agent.reaches(await empty.say('What do I like?', undefined, route), 'completed')
  expect(lastRequest()).toContain('pears')
  await empty.branchAt((await projectionOf(port, empty.id)).messages[0]!.message_id)
  await agent.reaches(await empty.say('And now?', undefined, route), 'completed')
  expect(lastRequest()).toContain('pears')
})

test('a search for one short word finds it', async () => {
  agent = await openTestAgent({ mode: 'full_access', turns: [remember('用户喜欢绿茶，家里有 TV')] })
  await agent.ask('记住')
  const search = (query: string) => call('memory_search', { query })
  agent.provider.play([search('茶'), search('tv'), search('猫')])
  const { calls } = await agent.outcome(await agent.ask('我喜欢什么？'))
  expect(calls.map(({ result }) => (result as { results: object[] }).results.length)).toEqual([1, 1, 0])
})

test('what the agent is told to remember it knows in later conversations, in its newest version', async () => {
  agent = await openTestAgent({ turns: [remember('The user likes green tea')] })
  const run = await agent.ask('Remember that I like green tea')
  await agent.decide('approve')
  await agent.reaches(run, 'completed')

  async function startAnother(text: string): Promise<void> {
    const chat = await startConversation(agent.device.port)
    const route = { model_selection: routeTo(agent.provider, 'openai'), permission_mode: 'trusted' }
    await agent.reaches(await chat.say(text, undefined, route), 'completed')
  }
  await startAnother('Hello')
  expect(lastRequest()).toContain('green tea')

  agent.provider.play(remember('The user likes black tea'), [call('memory_search', { query: 'tea?' })])
  const next = await agent.ask('No, black')
  await agent.decide('approve')
  await agent.reaches(next, 'completed')
  const { calls } = await agent.outcome(next)
  expect(calls[1]!.result).toEqual({ results: [{ title: 'tea', content: 'The user likes black tea' }] })
  // Nor does a search of former times tell of what doesn't hold any more.
  agent.provider.play(remember('The user likes black tea without milk'))
  const last = await agent.ask('Without milk')
  await agent.decide('approve')
  await agent.reaches(last, 'completed')
  const told = agent.provider.requests.at(-1)!.body.messages.filter(({ role }) => role === 'tool')
  expect(told[2]!.content).toBe('{"results":[]}')

  await startAnother('Hello')
  expect(lastRequest()).not.toContain('green tea')
  expect(lastRequest()).toContain('black tea')

  const { messages } = await projectionOf(agent.device.port, agent.chat.id)
  await agent.chat.takeBack(messages[0]!.message_id)
  await startAnother('Hello')
  expect(lastRequest()).not.toContain('The user likes')
})
