/*
 * Checks through whole runs of a test agent how plans are counted, kept by branch, and refused.
 * Each test gets a fresh `agent`, whose provider plays the calls that `use` hands it.
 */
import { call } from '@quillstead/test-model-provider/turns'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openTestAgent, type TestAgent } from '../../loop/agent-loop.fixture.ts'

let agent: TestAgent
beforeEach(async () => void (agent = await openTestAgent()))
afterEach(() => agent.close())

/**
 * Plays one call as the model's turn, and returns its result with the id of the run's message, by
 * which a test can branch or take back.
 */
async function use(tool: string, args: object = {}): Promise<{ message: string; result: unknown }> {
  agent.provider.play([call(tool, args)])
  const run = await agent.ask('Go on')
  return {
    message: agent.device.journal.read(run).message.messageId,
    result: (await agent.outcome(run)).calls[0]!.result,
  }
}

const plan = (...contents: string[]) => ({ steps: contents.map((content) => ({ content, status: 'pending' })) })

test('each update is the whole plan, and each branch has its own', async () => {
  const first = await use('plan_update', { ...plan('Look', 'Build'), phase: 'Looking' })
  expect(first.result).toEqual({
    revision: 1,
    phase: 'Looking',
    steps: [
      { id: 'step-1', content: 'Look', status: 'pending' },
      { id: 'step-2', content: 'Build', status: 'pending' },
    ],
  })
  const second = await use('plan_update', plan('Build'))
  expect(second.result).toMatchObject({ revision: 2, steps: [{ content: 'Build' }] })

  // The new branch starts at the first message, so it knows revision 1 and counts on to 2.
  const left = await agent.chat.branchAt(first.message)
  expect((await use('plan_update', plan('Rest'))).result).toMatchObject({ revision: 2 })
  await agent.chat.goTo(left)
  // Back on the branch that was left, revision 2 is the latest, which makes this one 3.
  expect((await use('plan_update', plan('Rest'))).result).toMatchObject({ revision: 3 })
  // This drops revision 2 and the 3 that came after it, so the count goes on from 1.
  await agent.chat.takeBack(second.message)
  expect((await use('plan_update', plan('Rest'))).result).toMatchObject({ revision: 2 })
})

test('a plan without steps, or with a status of its own, is refused', async () => {
  for (const steps of [[], [{ content: 'Look', status: 'soon' }]]) {
    expect((await use('plan_update', { steps })).result).toEqual({ error: expect.stringContaining('steps') })
  }
})
