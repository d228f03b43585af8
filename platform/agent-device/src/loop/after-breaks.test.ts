import { breakOff, call, refuse, runOut, send, think, type Turn } from '@quillstead/test-model-provider/turns'
import { afterEach, expect, test } from 'vitest'
import { openTestAgent, type TestAgent } from './agent-loop.fixture.ts'

let agent: TestAgent
afterEach(() => agent.close())

const LIST = call('list_directory')
const BREAKS: Readonly<Record<string, Turn>> = {
  'an empty answer': [],
  'an answer of blanks': [' \n\n'],
  'nothing but thoughts': [think('Hm')],
  'nothing but thoughts in the text': ['<think>Hm</think>'],
  'thoughts in the text that never end': ['<think>Hm'],
  'an answer that broke off': ['Half', breakOff()],
  'thoughts that broke off': [think('Hm'), breakOff()],
  'a call that broke off': ['Half', LIST, breakOff()],
  'an answer that is cut off': ['Half', runOut()],
  'a call that is cut off': [call('write_file', '{"path":"a","content":"Half'), runOut()],
  'half a call in the text': ['<tool_call>{"name":"list_dir', runOut()],
  'a refusal': [refuse(400, 'No')],
  'an error in the middle': ['Half', send({ type: 'error', error: { message: 'No' } })],
}

test.each(['openai', 'anthropic'] as const)(
  '%s: a strict provider goes on after whatever has gone wrong',
  async (format) => {
    agent = await openTestAgent({ format })
    const { provider, chat } = agent
    for (const [name, turn] of Object.entries(BREAKS)) {
      for (const before of [[], [[LIST]]]) {
        provider.play(...before, turn)
        const run = await agent.ask(`Go: ${name}`)
        // Nobody waits for another try. It may have begun just now.
        await chat.cancel(run).catch(() => {})
        expect(await agent.outcome(await agent.ask('Go on')), name).toMatchObject({ status: 'completed' })
      }
    }
  },
)
