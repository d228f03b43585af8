/*
 * Drives goals through a test device: messages and changes of status go in, and the tests check
 * which runs the device is then given and what state the goal shows. take, work, fail and judge
 * play the agent, and each expects exactly one run in device.given and removes it. The order of
 * these calls is therefore part of what is tested, and a run too many or too few breaks the next
 * call. The clock is faked, so waits of minutes or a day pass at once.
 */
import { randomUUID } from 'node:crypto'
import { ErrorCategory, ErrorCode } from '@quillstead/agent-protocol/common'
import { OutputChannel } from '@quillstead/agent-protocol/records'
import { PermissionMode } from '@quillstead/agent-protocol/snapshot'
import {
  StandingGoalPhase as Phase,
  StandingGoalPursuitStatus as PursuitStatus,
  StandingGoalRiskClass,
  StandingGoalStatus as Status,
  StandingGoalWaitKind as Wait,
} from '@quillstead/agent-protocol/standing_goal'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { automationsOf } from '../../automations/automations.fixture.ts'
import {
  openTestDevice,
  projectionOf,
  startConversation,
  type TestDevice,
  type userOf,
} from '../../conversations.fixture.ts'
import type { Verdict } from '../../loop/evaluation.ts'
import { decide, goalsOf } from '../goals.fixture.ts'

const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS

let device: TestDevice
let chat: ReturnType<typeof userOf>
let goals: ReturnType<typeof goalsOf>
beforeEach(async () => {
  // Date is faked along with the timers, so the time kept in a barrier and the timer that waits
  // for it move together. What is not listed, such as setImmediate, stays real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  device = openTestDevice()
  chat = await startConversation(device.port)
  goals = goalsOf(device, chat.id)
})
afterEach(() => {
  device.close()
  vi.useRealTimers()
})

/** What the agent works on. */
function take(kind: string): string {
  expect(device.given).toHaveLength(1)
  // splice empties the list, so a later check for [] shows that nothing has begun since.
  const [run] = device.given.splice(0)
  expect(device.journal.read(run!).kind).toBe(kind)
  device.journal.begin(run!)
  return run!
}

/** The agent calls a tool, or only talks, and comes to the end of the step. */
function work(kind: 'answer' | 'pursuit', ...calls: [tool: string, args: string][]): void {
  const { journal } = device
  const run = take(kind)
  for (const [key, args] of calls) {
    // The arguments serve as the result too, so two calls with the same tool and arguments differ
    // in nothing but their ids.
    const [id, request] = [{ value: randomUUID() }, journal.store(args, 'application/json')]
    const call = { invocationId: id, toolRef: { key }, toolCallId: 'a', requestRef: request }
    journal.append(run, { case: 'toolInvocationRequested', value: call })
    journal.append(run, { case: 'toolInvocationStarted', value: { invocationId: id } })
    journal.append(run, { case: 'toolInvocationSucceeded', value: { invocationId: id, resultRef: request } })
  }
  const output = { channel: OutputChannel.ASSISTANT_TEXT, messageId: randomUUID(), outputId: randomUUID() }
  journal.openOutput(run, output).write('I am at it.')
  journal.end(run, { outcome: 'completed' })
}

const BUSY = {
  code: ErrorCode.DEPENDENCY_UNAVAILABLE,
  category: ErrorCategory.GENERAL,
  safeMessage: 'Busy.',
  retryable: true,
}

/**
 * The run ends without a tool call, so if it is not retryable there is nothing to judge and the
 * goal asks at once.
 */
function fail(kind: 'answer' | 'pursuit', retryable: boolean): void {
  device.journal.end(take(kind), { outcome: 'failed', error: { ...BUSY, retryable } })
}

/**
 * Takes and answers the evaluation in one go. Tests that need it to stay open use take, and decide
 * if it gets a verdict.
 */
function judge(verdict: Verdict['verdict'], part?: Partial<Verdict>): void {
  decide(device.journal, take('evaluation'), verdict, part)
}

/** Nothing begins any earlier. */
function passTime(minutes: number): void {
  // Stops 100 ms short and then goes 100 ms past the time, so the wake has to fall in between. The
  // caller's next take shows that a run has begun.
  vi.advanceTimersByTime(minutes * MINUTE_MS - 100)
  expect(device.given).toEqual([])
  vi.advanceTimersByTime(200)
}

const phase = async () => (await goals.current()).progress!.phase
const barrier = async () => (await goals.current()).pursuit!.waitBarrier

test('a page sees every step on the way, and the list of conversations where it stands', async () => {
  const run = await chat.say('Write a book')
  const draft = await goals.draft()
  expect(draft.progress!.phase).toBe(Phase.READY)
  await goals.change(Status.ACTIVE, { newPursuitId: run, initialRunId: run }, draft)
  // The run has been given but not begun, which counts as CONTINUING.
  expect(await phase()).toBe(Phase.CONTINUING)
  work('answer', ['write', 'one'])
  expect(await goals.current()).toMatchObject({ progress: { phase: Phase.EVALUATING, runNumber: 1 } })
  judge('continue')
  expect(await goals.current()).toMatchObject({ progress: { phase: Phase.CONTINUING, runNumber: 2 } })
  // Begun without being taken, so it stays in device.given for the call of work further down.
  device.journal.begin(device.given[0]!)
  expect(await phase()).toBe(Phase.EXECUTING)
  expect(await device.port.listConversationCatalogV2({ lifecycle: 'active' })).toMatchObject({
    conversations: [
      { standing_goal_status: 'active', pursuit_status: 'running', execution: { pursuit: { running: 1 } } },
    ],
  })
  work('pursuit', ['write', 'two'])
  judge('achieved', { evidence: [1] })
  // The answer and one pursuit step make 2 runs. Evaluations do not count as runs.
  expect(await goals.current()).toMatchObject({
    status: Status.ACHIEVED,
    progress: { phase: Phase.ACHIEVED, runNumber: 2 },
    pursuit: { pursuitId: run, status: PursuitStatus.ACHIEVED, budgetUsage: { runs: 2 } },
  })
})

test('a goal may be set after its first run has ended', async () => {
  const run = await chat.say('Write a book')
  work('answer')
  // The run has ended by now, so setting the goal leads straight to an evaluation, with no further
  // step before it.
  await goals.start(run)
  judge('achieved', { evidence: [1] })
  expect((await goals.current()).status).toBe(Status.ACHIEVED)
})

// The third case cites evidence, but the same write was done before, so it is no news.
test.each<[string, (step: number) => [string, string][], Partial<Verdict>]>([
  ['only talks', () => [], {}],
  ['only looks', (step) => [['device.workspace.file.read@3', `${step}`]], {}],
  ['does the same again', () => [['write', 'one']], { evidence: [1, 2] }],
])('an agent that %s stops and asks, until the user says something', async (_, calls, part) => {
  await goals.start(await chat.say('Write a book'))
  work('answer', ['write', 'one'])
  judge('continue')
  // The first write leaves the count at 0, and these steps make it 1, 2 and 3. The barrier is
  // checked before each of them, since the goal must not stop any earlier.
  for (let step = 1; step <= 3; step += 1) {
    expect(await barrier()).toBeUndefined()
    work('pursuit', ...calls(step))
    judge('continue', part)
  }
  expect(device.given).toEqual([])
  expect(await barrier()).toMatchObject({ kind: Wait.USER_INPUT, reason: expect.stringContaining('nothing new') })

  await chat.say('Begin with the hero')
  work('answer')
  judge('continue')
  work('pursuit', ['write', 'two'])
  judge('continue')
  // Two answers, three fruitless steps and the last write make 6 runs. The message set the
  // failures back to 0, the answer without a tool call made them 1, and the new write cleared them
  // again.
  expect(await goals.current()).toMatchObject({ pursuit: { budgetUsage: { runs: 6, consecutiveFailures: 0 } } })
})

test('a step that fails is tried again later, and the third time in a row the agent asks', async () => {
  await goals.start(await chat.say('Write a book'))
  fail('answer', true)
  expect(device.isBusy()).toBe(true)
  // The waits are 1 ** 3 and 2 ** 3 minutes. The failure after the second is the third in a row,
  // so the goal asks and no wait of 27 minutes follows.
  for (const minutes of [1, 8]) {
    expect(await barrier()).toMatchObject({ kind: Wait.RETRY_BACKOFF, reason: 'Busy.' })
    passTime(minutes)
    fail('pursuit', true)
  }
  expect(await barrier()).toMatchObject({ kind: Wait.USER_INPUT, reason: 'Busy.' })
  // Going on sets the failures back to 0, so the barrier below comes from a single error that is
  // not retryable, not from the limit.
  await goals.change(Status.ACTIVE)
  fail('pursuit', false)
  expect(await barrier()).toMatchObject({ kind: Wait.USER_INPUT })
})

test('a budget that is used up is asked for again', async () => {
  await goals.start(await chat.say('Write a book'), { budget: { ...goals.definition().budget, maxRuns: 2 } })
  work('answer', ['write', '1'])
  judge('continue')
  work('pursuit', ['write', '2'])
  judge('continue')
  expect(await barrier()).toMatchObject({ kind: Wait.USER_INPUT, reason: expect.stringContaining('2 steps') })
  // Going on grants the whole budget anew: 2 runs are used up, and 2 more may follow before the
  // goal asks again.
  await goals.change(Status.ACTIVE)
  work('pursuit', ['write', '3'])
  judge('continue')
  work('pursuit', ['write', '4'])
  judge('continue')
  expect(await barrier()).toMatchObject({ kind: Wait.USER_INPUT })
})

test('a goal waits for what has to happen first, and each look in vain makes it more patient', async () => {
  await goals.start(await chat.say('Tell me when the letter has come'))
  work('answer')
  // The verdict asks for 15 minutes each time, while the least wait after 1, 2 and 3 fruitless
  // looks is 10, 20 and 40. The larger number wins, which gives 15, 20 and 40.
  for (const minutes of [15, 20, 40]) {
    judge('waiting', { look_again_in_minutes: 15 })
    expect(await barrier()).toMatchObject({ kind: Wait.EXTERNAL_DEPENDENCY, reason: 'So it is.' })
    passTime(minutes)
    work('pursuit')
  }
  judge('waiting', { waits_for_user: true })
  expect(await barrier()).toMatchObject({ kind: Wait.USER_INPUT })
  // A barrier for the user has no time, so even a whole day does not wake the goal.
  vi.advanceTimersByTime(DAY_MS)
  expect(device.given).toEqual([])
})

test('an automation that speaks in the same conversation lends a goal neither its model nor its leave', async () => {
  const byUser = { permission_mode: 'supervised', requested_model_class: 'chat.balanced' }
  await goals.start(await chat.say('Write a book', randomUUID(), byUser))
  work('answer', ['write', 'one'])
  judge('continue')
  // Left at work, so the automation's message comes in the middle of a step and is answered after
  // it.
  const step = take('pursuit')
  const automations = automationsOf(device)
  const { occurrence } = await automations.client.automationEnqueueNow({ goalId: await automations.add() })
  const alone = { permission_mode: 'full_access', requested_model_class: 'chat.fast' }
  await chat.say('Sum up the day', occurrence!.occurrenceId, alone)
  device.journal.end(step, { outcome: 'completed' })
  work('answer')
  judge('continue')
  // The step after the automation's answer has the settings of the user's first message again, not
  // chat.fast and full access.
  expect(device.journal.read(take('pursuit'))).toMatchObject({
    modelClass: 'chat.balanced',
    features: { permissionMode: PermissionMode.SUPERVISED },
  })
})

test('a message goes before the next step, and nobody judges what is out of date', async () => {
  await goals.start(await chat.say('Write a book'))
  work('answer', ['write', 'one'])
  const evaluation = take('evaluation')
  const message = await chat.say('In French, please')
  // This evaluation is at work, so it is asked to stop, and the message is given once it has
  // ended.
  expect(device.journal.read(evaluation).status).toBe('cancelling')
  device.journal.end(evaluation, { outcome: 'cancelled' })
  expect(device.given).toEqual([message])
  work('answer')

  const waiting = take('evaluation')
  device.journal.retryLater(waiting, BUSY, new Date(Date.now() + MINUTE_MS))
  expect(await phase()).toBe(Phase.EVALUATING)
  await chat.say('And funny')
  // Nobody works on an evaluation that waits for a retry, so it is cancelled without the test
  // having to end it.
  expect(device.journal.read(waiting).status).toBe('cancelled')
  work('answer')
  judge('continue')

  const step = take('pursuit')
  const other = await chat.say('And short')
  // A message does not interrupt a step under way. Once the step ends, the message is taken up in
  // place of an evaluation.
  expect(device.given).toEqual([])
  device.journal.end(step, { outcome: 'completed' })
  expect(device.given).toEqual([other])
})

test('a paused goal lets its step finish and begins no other, and then takes up what was left', async () => {
  await goals.start(await chat.say('Write a book'))
  const run = take('answer')
  await goals.change(Status.PAUSED)
  device.journal.end(run, { outcome: 'completed' })
  expect(device.given).toEqual([])
  expect(await phase()).toBe(Phase.PAUSED)
  await goals.change(Status.ACTIVE)
  // The step ended during the pause and was not judged then, so its evaluation comes first now.
  const evaluation = take('evaluation')
  await goals.change(Status.PAUSED)
  // The evaluation was running when the goal paused, so it was kept. Its verdict is used on going
  // on, and the next run is a pursuit, not a second evaluation.
  decide(device.journal, evaluation, 'continue')
  expect(device.given).toEqual([])
  await goals.change(Status.ACTIVE)

  // Whoever stops a step pauses the goal.
  const stopped = take('pursuit')
  await chat.cancel(stopped)
  device.journal.end(stopped, { outcome: 'cancelled' })
  expect((await goals.current()).status).toBe(Status.PAUSED)
  await goals.change(Status.ACTIVE)
  // A step that was stopped is not judged. A new one takes its place.
  take('pursuit')
})

test('a goal that is cancelled or deleted stops what works towards it', async () => {
  for (const isDeleted of [false, true]) {
    vi.advanceTimersByTime(1)
    const run = await chat.say('Write a book')
    await goals.start(run)
    take('answer')
    const { goalId, revision: expectedRevision } = await goals.current()
    if (isDeleted) await goals.client.standingGoalDelete({ goalId, expectedRevision })
    else await goals.change(Status.CANCELLED)
    // The run is still at work, so it goes to cancelling first and the test has to end it.
    expect(device.journal.read(run).status).toBe('cancelling')
    device.journal.end(run, { outcome: 'cancelled' })
    expect(device.given).toEqual([])
    // Both rounds leave one goal: the cancelled one of the first round stays in the list, and the
    // deleted one of the second is gone.
    expect((await goals.client.standingGoalList({ conversationId: chat.id })).goals).toHaveLength(1)
  }
})

test('the user confirms that a goal of high risk is reached', async () => {
  const completion = { ...goals.definition().completion, riskClass: StandingGoalRiskClass.HIGH_RISK }
  await goals.start(await chat.say('Sell the house'), { completion })
  work('answer', ['sell', 'house'])
  judge('achieved', { evidence: [1] })
  expect(await barrier()).toMatchObject({ kind: Wait.COMPLETION_CONFIRMATION })
  // A goal that waits for confirmation cannot just be set going again. Confirming is a call of its
  // own, which names the revisions of both goal and pursuit.
  await expect(goals.change(Status.ACTIVE)).rejects.toMatchObject({ code: 'RUNTIME_PRECONDITION_FAILED' })
  const { goalId, revision: expectedGoalRevision, pursuit } = await goals.current()
  const { pursuitId, revision: expectedPursuitRevision } = pursuit!
  const request = { goalId, pursuitId, expectedGoalRevision, expectedPursuitRevision }
  const { goal } = await goals.client.standingGoalConfirmCompletion(request)
  expect(goal).toMatchObject({ status: Status.ACHIEVED })
})

test('a goal outlives the device, and goes on where it was', async () => {
  await goals.start(await chat.say('Write a book'))
  work('answer', ['write', 'one'])
  judge('continue')
  take('pursuit')
  // The step is at work when the device is killed. After the restart it is judged, not begun
  // again, and a second kill before the verdict leads to an evaluation once more.
  const restarted = device.afterKill()
  expect(restarted.given.map((run) => restarted.journal.read(run).kind)).toEqual(['evaluation'])
  const again = restarted.afterKill()
  expect(again.given.map((run) => again.journal.read(run).kind)).toEqual(['evaluation'])
  const { pursuit } = await goalsOf(again, chat.id).current()
  // The answer and the step that was cut off count once each, however often the device starts
  // again.
  expect(pursuit).toMatchObject({ status: PursuitStatus.RUNNING, budgetUsage: { runs: 2 } })
  restarted.close()
  again.close()
})

test('a goal goes with the message that has set it, and rests with its conversation and on other branches', async () => {
  const [first, second] = [randomUUID(), randomUUID()]
  await chat.say('Hello', first)
  work('answer')
  await goals.start(await chat.say('Write a book', second))
  work('answer')
  judge('waiting', { waits_for_user: true })
  // The new branch leaves out the message that set the goal. Its run is no longer shown, so the
  // goal pauses.
  const left = await chat.branchAt(first)
  expect((await goals.current()).status).toBe(Status.PAUSED)
  await chat.goTo(left)
  await goals.change(Status.ACTIVE)
  // The pause has replaced the wait, so going on has the finished step judged again and does not
  // begin a new one.
  judge('waiting', { waits_for_user: true })
  // Taking back the message that set the goal removes the goal, where leaving its branch just
  // paused it.
  await chat.takeBack(second)
  expect((await goals.client.standingGoalList({ conversationId: chat.id })).goals).toEqual([])

  await goals.start(await chat.say('Write a poem'))
  take('answer')
  const policy = { ...(await chat.head()), active_run_policy: 'cancel_then_archive' }
  await device.port.archiveConversation(chat.id, policy, 'archive')
  expect((await goals.current()).status).toBe(Status.PAUSED)
  await expect(goals.change(Status.ACTIVE)).rejects.toMatchObject({ code: 'RUNTIME_PRECONDITION_FAILED' })
})

test('whoever has not seen the latest state changes nothing, and a conversation has one goal at a time', async () => {
  const draft = await goals.draft()
  const { goalId } = draft
  const create = (part: object = {}, id = goalId) =>
    goals.client.standingGoalCreate({ goalId: id, definition: goals.definition(part) })
  // The same definition under the same id gives back revision 1. Another title under that id, or
  // another id in the same conversation, is a conflict.
  expect((await create()).goal).toMatchObject({ goalId, revision: 1n })
  await expect(create({ title: 'Another' })).rejects.toMatchObject({ code: 'RUNTIME_CONFLICT' })
  await expect(create({}, randomUUID())).rejects.toMatchObject({ code: 'RUNTIME_CONFLICT' })
  const definition = goals.definition({ title: 'A poem' })
  const replace = () => goals.client.standingGoalReplace({ goalId, expectedRevision: 1n, definition })
  expect((await replace()).goal).toMatchObject({ title: 'A poem', revision: 2n })
  // The first call raised the revision to 2, so the same request, which still expects 1, is out of
  // date.
  await expect(replace()).rejects.toMatchObject({ code: 'RUNTIME_CONFLICT' })
  await expect(goals.change(Status.ACTIVE, {}, draft)).rejects.toMatchObject({ code: 'RUNTIME_CONFLICT' })
  await expect(goals.change(Status.PAUSED)).rejects.toMatchObject({ code: 'RUNTIME_PRECONDITION_FAILED' })
  await expect(goals.client.standingGoalGet({ goalId: 'none' })).rejects.toMatchObject({ code: 'RUNTIME_NOT_FOUND' })

  await goals.change(Status.ACTIVE)
  // No run was named on starting, so the goal begins with a step of its own, which is a pursuit
  // and not an answer.
  work('pursuit')
  judge('achieved', { evidence: [1] })
  // Once a goal is achieved, its conversation can have another.
  await goals.draft()
  // A step and an evaluation have run, yet the conversation shows a single message.
  expect((await projectionOf(device.port, chat.id)).messages).toHaveLength(1)
})
