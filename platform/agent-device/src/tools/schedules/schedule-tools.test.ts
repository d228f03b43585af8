/*
 * Plays a scripted model against a test agent and follows one task from its creation through a
 * change to a pause. Each step that alters the task waits for approval, and the results are read
 * back from the finished runs and the stored automations. The second half reuses the id created in
 * the first, so the order matters.
 */
import { call } from '@quillstead/test-model-provider/turns'
import { afterEach, expect, test } from 'vitest'
import { automationsOf } from '../../automations/automations.fixture.ts'
import { openTestAgent, type TestAgent } from '../../loop/agent-loop.fixture.ts'

let agent: TestAgent
afterEach(() => agent.close())

/**
 * The repeated part alone is 2,000 characters, so a prompt that shortened the instruction would
 * fail the check for the whole text.
 */
const INSTRUCTION = `Write the news into news.md. ${'Be brief. '.repeat(200)}`

test('people say what shall come back, and agree to all of it each time', async () => {
  agent = await openTestAgent({
    turns: [[call('schedules_create', { name: 'News', instruction: INSTRUCTION, cron: '0 8 * * *' })]],
  })
  const run = await agent.ask('Every morning at eight, write me the news')
  expect((await agent.question()).prompt).toMatchObject({
    description: expect.stringMatching(/0 8 \* \* \*[^]*Write the news/),
    session_reusable: false,
    task: { name: 'News', instruction: INSTRUCTION, schedule: { kind: 'cron', expr: '0 8 * * *' } },
  })
  expect(JSON.stringify((await agent.question()).prompt)).toContain(INSTRUCTION)
  await agent.decide('approve')
  await agent.reaches(run, 'completed')
  const { job: created } = (await agent.outcome(run)).calls[0]!.result as { job: { id: string } }
  expect(created).toMatchObject({ name: 'News', schedule: 'cron 0 8 * * *', enabled: true })
  const automations = automationsOf(agent.device)
  const { workspaceId } = agent.device.journal.read(run)
  expect(await automations.list()).toMatchObject([
    { goalId: created.id, execution: { workspaceId, sessionTarget: 2, approvalPolicy: 1 } },
  ])

  const { id } = created
  // Each array is one turn of the model. The last holds three calls: a list and two creations, one
  // for a day that doesn't exist and one for a time gone by.
  agent.provider.play(
    [call('schedules_update', { id, every_minutes: 90 })],
    [call('schedules_control', { id, action: 'pause' })],
    // Nobody is asked about what can't be.
    [
      call('schedules_list'),
      ...['2099-02-30T08:00', '2020-01-01T08:00'].map((at) =>
        call('schedules_create', { name: 'A', instruction: 'B', at }),
      ),
    ],
  )
  const next = await agent.ask('Rather every 90 minutes, but not now')
  // Two approvals serve the update and the pause. Waiting in between lets the second question come
  // up before it is answered; the last turn needs none.
  await agent.decide('approve')
  await agent.reaches(next, 'waiting')
  await agent.decide('approve')
  await agent.reaches(next, 'completed')
  const { calls } = await agent.outcome(next)
  const job = { id, name: 'News', schedule: 'every 90 minutes', enabled: false }
  expect(calls.map(({ status }) => status)).toEqual(['completed', 'completed', 'completed', 'failed', 'failed'])
  expect(calls[2]!.result).toMatchObject({ jobs: [job] })
})
