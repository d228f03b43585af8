import { call, refuse, reply } from '@quillstead/test-model-provider/turns'
import { afterEach, expect, test } from 'vitest'
import { openTestAgent, routeTo, type TestAgent } from './agent-loop.fixture.ts'

let agent: TestAgent
afterEach(() => agent.close())

test.each([
  ['openai', refuse(400, 'gemma does not support tools')],
  ['openai', refuse(404, 'No endpoints found that support tool use.')],
  ['openai', refuse(500, 'tools param requires --jinja flag')],
  ['openai', reply({ error: { message: 'Function calling is not enabled for this model' } })],
  ['anthropic', refuse(400, 'tools: Extra inputs are not permitted')],
] as const)('%s: a model that knows no tools talks, and the user reads why (%#)', async (format, refusal) => {
  agent = await openTestAgent({
    format,
    turns: ({ body }) => {
      if (body.model !== 'small') return [call('list_directory')]
      return body.tools ? [refusal] : ['Hello.']
    },
  })
  const model_selection = routeTo(agent.provider, format, { model_id: 'small' })
  const first = await agent.outcome(await agent.ask('Hello', { model_selection }))
  expect(first).toMatchObject({
    status: 'completed',
    said: [expect.stringMatching(/^Hello\.\n\n> This model can’t.*“.*(tool|function)/i)],
  })
  const second = await agent.outcome(await agent.ask('你好', { model_selection }))
  expect(second.said).toEqual(['Hello.'])
})

test('a model that knows no tools hears in words what another has done with them', async () => {
  agent = await openTestAgent({ turns: [[call('list_directory')], ['Empty.']] })
  await agent.ask('What is here?')
  agent.provider.play([refuse(400, 'No support for tools')], ['Hi.'])
  const run = await agent.ask('你好', { model_selection: routeTo(agent.provider, 'openai', { model_id: 'small' }) })
  expect((await agent.outcome(run)).said).toEqual([expect.stringContaining('这个模型无法使用工具')])
  const { messages, tools } = agent.provider.requests.at(-1)!.body
  expect(tools).toBeUndefined()
  expect(messages.map(({ role }) => role)).toEqual(['system', 'user', 'assistant', 'user'])
  expect(messages[2]).toMatchObject({ content: expect.stringMatching(/list_directory.*Empty\.$/s) })
})
