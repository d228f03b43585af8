import { StandingGoalPhase as Phase, StandingGoalStatus as Status } from '@quillstead/agent-protocol/standing_goal'
import { call, type ReceivedRequest, refuse, type Turn } from '@quillstead/test-model-provider/turns'
import { afterEach, expect, test, vi } from 'vitest'
import { projectionOf } from '../conversations.fixture.ts'
import { goalsOf } from '../goals/goals.fixture.ts'
import { openTestAgent, type TestAgent } from './agent-loop.fixture.ts'

let agent: TestAgent
afterEach(() => agent.close())

const isEvaluation = ({ body }: ReceivedRequest): boolean => JSON.stringify(body.tools).includes('evaluation_decide')
const told = ({ body }: ReceivedRequest): string => JSON.stringify(body.messages)
const decide = (verdict: string, evidence: number[] = []): Turn => [
  call('runtime_evaluation_decide', { verdict, summary: `It is ${verdict}.`, evidence }),
]

/** An agent that writes one file after another, and whoever judges what comes of it. */
async function openWriter(...verdicts: Turn[]): Promise<ReturnType<typeof goalsOf>> {
  let step = 0
  agent = await openTestAgent({
    turns(request) {
      if (isEvaluation(request)) return verdicts.shift()!
      const isWritten = request.body.messages.at(-1)!.role === 'tool'
      return isWritten ? [`Step ${step} is done.`] : [call('write_file', { path: `${(step += 1)}.txt`, content: 'x' })]
    },
  })
  return goalsOf(agent.device, agent.chat.id)
}

test('a goal goes on by itself until there is proof that it is reached', async () => {
  const goals = await openWriter(decide('continue', [2]), decide('achieved', [99]), decide('achieved', [3]))
  await goals.start(await agent.say('Write a book'))
  await vi.waitFor(async () => expect((await goals.current()).status).toBe(Status.ACHIEVED))
  expect(await goals.current()).toMatchObject({
    pursuit: { budgetUsage: { runs: 3, toolInvocations: 3n, consecutiveFailures: 0 } },
    latestEvaluation: { evidenceCount: 1, deterministic: false },
  })
  const steps = agent.provider.requests.filter((request) => !isEvaluation(request))
  expect(told(steps.at(-1)!)).toContain('What is missing is proof')
  // Nobody but the user speaks in the user's name, and of those who judge nobody hears.
  const { messages } = await projectionOf(agent.device.port, agent.chat.id)
  expect(messages.filter(({ role }) => role === 'user')).toHaveLength(1)
  expect(told(steps.at(-1)!)).not.toContain('evaluation_decide')
  // Step by step the agent hears of the goal in the same words, since providers know them again.
  expect(steps.at(-1)!.body.messages[0]).toEqual(steps.at(-2)!.body.messages[0])
  expect(told(steps.at(-1)!)).toContain('It has an end')
})

test.each<[string, Turn[], string]>([
  ['is refused', [[refuse(401)], [refuse(401)]], 'unauthenticated'],
  ['gives no verdict', Array.from({ length: 3 }, () => ['Well, well.']), 'model_response_invalid'],
])('when the model %s, the goal waits until the user tries again', async (_, turns, runtimeCode) => {
  const goals = await openWriter(...turns, decide('achieved', [1]))
  await goals.start(await agent.say('Write a book'))
  const retry = await vi.waitFor(async () => {
    const { status, progress } = await goals.current()
    expect({ status, progress }).toMatchObject({
      status: Status.ACTIVE,
      progress: { phase: Phase.EVALUATING, evaluationRetry: { runtimeCode, retryable: false } },
    })
    return progress!.evaluationRetry!
  })
  const { recoveryRunId, recoveryAttempt } = retry
  const request = {
    ...(await agent.chat.head()),
    expected_attempt_number: recoveryAttempt,
    action: 'retry_dependency',
  }
  await agent.device.port.resumeRun(recoveryRunId, request, 'resume')
  await vi.waitFor(async () => expect((await goals.current()).status).toBe(Status.ACHIEVED))
})
