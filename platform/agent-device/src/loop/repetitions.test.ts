import { call, type Step } from '@quillstead/test-model-provider/turns'
import { afterEach, expect, test } from 'vitest'
import { openTestAgent, type TestAgent } from './agent-loop.fixture.ts'

let agent: TestAgent
afterEach(() => agent.close())

async function alternate(...steps: Step[]) {
  const turns = Array.from({ length: 14 }, () => steps.map((step) => [step])).flat()
  agent = await openTestAgent({ mode: 'full_access', turns })
  return agent.outcome(await agent.ask('Go'))
}

test('a model that goes in circles is told, and then stopped', async () => {
  const { status, calls, failure } = await alternate(call('list_directory'), call('read_file', { path: 'none' }))
  expect([status, calls.length]).toEqual(['failed', 26])
  expect(failure!.code).toBe('run_goes_in_circles')
  const told = agent.provider.requests.map(({ body }) => String(body.messages.at(-1)!.content))
  expect(told.findIndex((result) => result.includes('this same call 10 times'))).toBe(20)
})

test('whoever waits for something may look again and again', async () => {
  const sleep = call('run_terminal_command', { command: 'sleep 0.001', description: 'Waits' })
  expect(await alternate(call('list_directory'), sleep)).toMatchObject({ status: 'completed' })
})
