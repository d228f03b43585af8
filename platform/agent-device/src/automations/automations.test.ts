/*
 * Follows automations from being added to the end of their runs, mostly on a device whose clock
 * stands still until a test moves it. The usual path is to let time pass, claim what is due, begin
 * the occurrence as a message, and have the journal record how the run ended. Restarts are played
 * by afterKill, whose device goes on with the same stored data. The last tests turn to the model
 * that such a run works with.
 */
import { create } from '@bufbuild/protobuf'
import { AutomationGoalStatus, AutomationOccurrenceStatus as Status } from '@quillstead/agent-protocol/local_runtime'
import { ErrorCategory, ErrorCode } from '@quillstead/agent-protocol/common'
import { DeviceDirectModelRouteSchema } from '@quillstead/agent-protocol/runtime'
import { InteractionKind } from '@quillstead/agent-protocol/tool_records'
import { refuse } from '@quillstead/test-model-provider/turns'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { LOST_WORDS } from '../content/content-store.ts'
import { openTestDevice, requestTool, startConversation, type TestDevice, userOf } from '../conversations.fixture.ts'
import { openTestAgent, routeTo } from '../loop/agent-loop.fixture.ts'
import { automationDefinition, automationsOf, type Schedule } from './automations.fixture.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR
/**
 * One hour before the daily rule of the fixture is due, so adding HOUR makes its first run due on
 * the dot.
 */
const MONDAY = Date.parse('2026-01-05T07:00Z')

let now: number
let device: TestDevice
let automations: ReturnType<typeof automationsOf>
beforeEach(() => {
  now = MONDAY
  // The device reads the variable through this function, so assigning to now moves its clock as
  // well.
  device = openTestDevice({ now: () => now })
  automations = automationsOf(device)
})
afterEach(() => device.close())

/** Has the run that was begun last come to its end. */
function finish(run: string, outcome: 'completed' | 'failed' | 'cancelled' = 'completed'): void {
  // Stands in for the agent loop, which isn't at work on this device: the journal hears of the
  // start and then of the end.
  device.journal.begin(run)
  // Used for failures alone. The name of its code is what the occurrence later shows as its error.
  const error = {
    code: ErrorCode.UNAUTHENTICATED,
    category: ErrorCategory.GENERAL,
    safeMessage: 'The key is refused.',
    retryable: false,
  }
  device.journal.end(run, outcome === 'failed' ? { outcome, error } : { outcome })
}

test('what was missed for days comes once, and is skipped when it is too late for that', async () => {
  const daily = await automations.add()
  const once = await automations.add({ schedule: { schedule: { case: 'onceAtUnixMs', value: BigInt(MONDAY + HOUR) } } })
  // Nothing is due at 07:00. Both automations wait for 08:00, so that is when to ask again.
  expect(await automations.claim()).toMatchObject({ claims: [], nextDueAtUnixMs: BigInt(MONDAY + HOUR) })

  // Thursday, 09:00. The daily run was due four times, from Monday to Thursday, and makes one
  // claim; its next is on Friday at 08:00. The single time, Monday at 08:00, is 73 hours late
  // where the window allows 24, so it is skipped and its automation completed.
  now = MONDAY + 3 * DAY + 2 * HOUR
  const { claims, nextDueAtUnixMs } = await automations.claim()
  expect(claims.map(({ goal }) => goal?.goalId)).toEqual([daily])
  expect(nextDueAtUnixMs).toBe(BigInt(MONDAY + 4 * DAY + HOUR))
  expect(await automations.get(once)).toMatchObject({
    status: AutomationGoalStatus.COMPLETED,
    latestOccurrence: { status: Status.SKIPPED },
  })
  // A claim that waits for its worker is no reason to ask again at once.
  expect(await automations.claim()).toMatchObject({ claims: [], nextDueAtUnixMs })
})

test('a claim is free again for another worker, after its lease, and in another process', async () => {
  await automations.add()
  now += HOUR
  // Gathers the id from each claim. A single one at the end shows that the same occurrence was
  // handed on, not a new one made each time.
  const ids = new Set<string>()
  const expectClaim = async (worker?: string) => {
    const { claims } = await automations.claim(worker)
    expect(claims).toHaveLength(1)
    ids.add(claims[0]!.occurrence!.occurrenceId)
  }
  await expectClaim()
  // No time has passed, so the first worker's lease still runs, and yet another worker gets the
  // claim.
  await expectClaim('other')
  // Exactly the length of the lease: at this moment the same worker may claim again.
  now += 300_000
  await expectClaim('other')
  // After a restart the lease no longer counts, even for a worker of the same name and with no
  // time gone by.
  const restarted = device.afterKill()
  automations = automationsOf(restarted)
  await expectClaim('other')
  restarted.close()
  expect(ids.size).toBe(1)
})

test('another attempt sends what the first one did, though the automation has been edited', async () => {
  const goalId = await automations.add()
  now += HOUR
  const [claim] = (await automations.claim()).claims
  const { occurrenceId, claimToken } = claim!.occurrence!
  const definition = automationDefinition({ name: 'Other', objective: Buffer.from('Other') })
  // The edit falls between the claim and its failure, so a second attempt that read the automation
  // again would send "Other".
  await automations.client.automationReplace({ goalId, expectedRevision: 1n, definition })
  // Holds the occurrence back for a second. Until then there is nothing to claim, and the answer
  // names that moment as the next due time.
  const failure = { occurrenceId, claimToken, error: 'LOST', retryAtUnixMs: BigInt(now + 1000) }
  await automations.client.automationFailClaim(failure)
  expect(await automations.claim()).toMatchObject({ claims: [], nextDueAtUnixMs: BigInt(now + 1000) })
  now += 1000
  const [again] = (await automations.claim()).claims
  expect(again).toMatchObject({ occurrence: { occurrenceId, claimAttempt: 2 }, goal: { name: 'Daily' } })

  // Once the run has begun, whatever is said of the claim is old news.
  const run = await automations.begin(occurrenceId)
  const { claimToken: token } = again!.occurrence!
  await automations.client.automationFailClaim({ occurrenceId, claimToken: token, error: 'LOST' })
  // The revision is 2 from the one edit. Claims, failures and runs don't count as changes, or else
  // a page would be refused for something that the user didn't do.
  expect(await automations.get(goalId)).toMatchObject({ revision: 2n, latestOccurrence: { runId: run, status: 3 } })
})

test('the end of a run closes its occurrence, and an interrupted one isn’t repeated', async () => {
  const goalId = await automations.add()
  const expected = [
    { status: Status.SUCCEEDED },
    { status: Status.FAILED, error: 'UNAUTHENTICATED' },
    { status: Status.CANCELLED },
  ]
  for (const [index, outcome] of (['completed', 'failed', 'cancelled'] as const).entries()) {
    // From 07:00 to 07:00 of the next day one 08:00 goes by, so each round has one claim, 23 hours
    // late and still within the window.
    now += DAY
    const [claim] = (await automations.claim()).claims
    finish(await automations.begin(claim!.occurrence!.occurrenceId), outcome)
    expect((await automations.get(goalId)).latestOccurrence).toMatchObject(expected[index]!)
  }
  const { occurrence } = await automations.client.automationEnqueueNow({ goalId })
  // An occurrence made by hand can be begun by its id without being claimed. The journal then has
  // the run under way, which is how the restart below finds it.
  device.journal.begin(await automations.begin(occurrence!.occurrenceId))
  await expect(automations.client.automationEnqueueNow({ goalId })).rejects.toMatchObject({
    details: { reason: 'running' },
  })
  const restarted = device.afterKill()
  automations = automationsOf(restarted)
  // The run can't report its own end any more, so the restart closes its occurrence as failed. The
  // revision shows that this isn't an edit.
  expect(await automations.get(goalId)).toMatchObject({
    revision: 1n,
    latestOccurrence: { status: Status.FAILED, error: 'RUN_INTERRUPTED' },
  })
  expect((await automations.claim()).claims).toEqual([])
  restarted.close()
})

// The columns are the words for the title, the concurrency policy, the state of the new occurrence
// after the second claim, and how many claims that one brings.
test.each([
  ['skips', 1, Status.SKIPPED, 0],
  ['waits', 2, Status.QUEUED, 0],
  ['takes the place of the other', 3, Status.CLAIMED, 1],
])('what is due during a run %s, as the user wants', async (_, concurrencyPolicy, status, claimed) => {
  const goalId = await automations.add({ concurrencyPolicy })
  now += HOUR
  const run = await automations.begin((await automations.claim()).claims[0]!.occurrence!.occurrenceId)
  // Tuesday, 08:00: the next run is due while Monday's hasn't ended.
  now += DAY
  const { claims } = await automations.claim()
  // For 0 the expected list is empty, so this checks the number of claims as well as the run that
  // a claim is to replace.
  expect(claims.map(({ replaceRunId }) => replaceRunId)).toEqual(Array(claimed).fill(run))
  const goal = await automations.get(goalId)
  expect(goal.latestOccurrence?.status).toBe(status)
  expect(goal.runningConversationId).toBeDefined()
  finish(run)
  expect((await automations.get(goalId)).runningConversationId).toBeUndefined()
  // With the run over, the occurrence that waited can be claimed. The skipped one stays skipped,
  // and the one claimed above is still held by its worker.
  expect((await automations.claim()).claims).toHaveLength(status === Status.QUEUED ? 1 : 0)
})

test('what is to go after its next run goes after a success, and rests after a failure', async () => {
  const ids = [await automations.add({ deleteAfterRun: true }), await automations.add({ deleteAfterRun: true })]
  // What the user begins by hand isn't the run that they mean.
  const { occurrence: ownRun } = await automations.client.automationEnqueueNow({ goalId: ids[0]! })
  await automations.claim()
  finish(await automations.begin(ownRun!.occurrenceId))
  expect(await automations.list()).toHaveLength(2)
  now += HOUR
  for (const { occurrence, goal } of (await automations.claim()).claims) {
    // Both automations are due. The first succeeds and is deleted; the second fails, so it is the
    // one left in the list, paused.
    finish(await automations.begin(occurrence!.occurrenceId), goal!.goalId === ids[0] ? 'completed' : 'failed')
  }
  const left = await automations.list()
  expect(left).toMatchObject([{ goalId: ids[1], status: AutomationGoalStatus.PAUSED }])
  // Pages refuse a list where something rests and has a next run.
  expect(left[0]!.nextRunAtUnixMs).toBeUndefined()
})

test('a single time counts once, and whoever wants another run is asked for a new one', async () => {
  const schedule = { schedule: { case: 'onceAtUnixMs', value: BigInt(now + HOUR) } }
  const goalId = await automations.add({ schedule })
  now += HOUR
  finish(await automations.begin((await automations.claim()).claims[0]!.occurrence!.occurrenceId))
  // The time is still within its window of a day, so lateness isn't the cause: firstRun refuses
  // because an occurrence of that time has a run. Naming revision 1 works, as completing an
  // automation doesn't raise it.
  const enable = automations.client.automationChangeStatus({
    goalId,
    expectedRevision: 1n,
    status: AutomationGoalStatus.ACTIVE,
  })
  await expect(enable).rejects.toThrow('This time has passed')
  expect((await automations.claim()).claims).toEqual([])
})

test('pausing and deleting take back what hasn’t begun, and a run under way goes on', async () => {
  const [paused, deleted, running] = [await automations.add(), await automations.add(), await automations.add()]
  now += HOUR
  const { claims } = await automations.claim()
  // All three are claimed before anything is paused, so taking back is tried on occurrences that a
  // worker holds already.
  const occurrenceOf = (id: string) => claims.find(({ goal }) => goal!.goalId === id)!.occurrence!.occurrenceId
  const run = await automations.begin(occurrenceOf(running))
  const pause = { expectedRevision: 1n, status: AutomationGoalStatus.PAUSED }
  for (const goalId of [paused, running]) await automations.client.automationChangeStatus({ goalId, ...pause })
  await automations.client.automationDelete({ goalId: deleted })
  // The worker still knows these ids, but a message for an occurrence that was taken back is
  // refused.
  for (const id of [paused, deleted]) await expect(automations.begin(occurrenceOf(id))).rejects.toThrow()
  expect(device.given).toEqual([run])
  finish(run)
  // The automation was paused in the middle of this run, and the outcome is recorded all the same.
  expect((await automations.get(running)).latestOccurrence?.status).toBe(Status.SUCCEEDED)
})

test('a next run that lies ahead is worked out anew at each start', async () => {
  const goalId = await automations.add()
  // The clock is years ahead for a while, and the claim moves the next run to 2 January 2031. Were
  // that kept once the clock is right again, the daily run would stay away for five years.
  now = Date.parse('2031-01-01T09:00Z')
  await automations.claim()
  now = MONDAY
  const restarted = device.afterKill()
  expect((await automationsOf(restarted).get(goalId)).nextRunAtUnixMs).toBe(BigInt(MONDAY + HOUR))
  restarted.close()
})

// Each row damages the stored bytes in its own way. The first two spoil the message, so the name
// is lost and LOST_WORDS stands in. The third changes one character, the hour of the rule, so the
// message can still be read and keeps its name.
test.each<[string, (definition: Buffer) => Buffer, string]>([
  ['can’t be read', (definition) => definition.fill(0xee), LOST_WORDS],
  ['has a torn rule', (definition) => definition.fill('?', definition.indexOf('0 8 *')), LOST_WORDS],
  [
    'is due by no rule',
    (definition) => definition.fill('x', definition.indexOf('8 *'), definition.indexOf('8 *') + 1),
    'Daily',
  ],
])('an automation that %s rests, and all others go on', async (_, tear, name) => {
  const [torn, whole] = [await automations.add(), await automations.add()]
  const row = device.store.first<{ definition: Uint8Array }>('SELECT definition FROM automation WHERE id = ?', torn)!
  // Written straight to the table, since the store's own checks would let none of this in.
  device.store.run('UPDATE automation SET definition = ? WHERE id = ?', tear(Buffer.from(row.definition)), torn)
  const restarted = device.afterKill()
  const goals = await automationsOf(restarted).list()
  restarted.close()
  expect(goals.find(({ goalId }) => goalId === torn)).toMatchObject({ name, status: AutomationGoalStatus.PAUSED })
  // One damaged row mustn't keep the device from starting, nor stop the automations beside it.
  expect(goals.find(({ goalId }) => goalId === whole)).toMatchObject({ status: AutomationGoalStatus.ACTIVE })
})

test('refusals say why', async () => {
  const cron = (value: string): Schedule => ({ case: 'cronExpression', value })
  // February has no 31st day. Four fields, six fields and a minute of 99 are no rules. An interval
  // of 999 ms is one short of a second, and the last time is a day and 1 ms old, 1 ms beyond the
  // window.
  const refused: [string, Schedule, string?][] = [
    ['never', cron('0 9 31 2 *')],
    ['cron', cron('0 9 * *')],
    ['cron', cron('0 0 9 * * *')],
    ['cron', cron('99 9 * * *')],
    ['zone', cron('0 9 * * *'), 'Europe/Nowhere'],
    ['interval', { case: 'interval', value: { everyMillis: 999n, anchorUnixMs: 0n } }],
    ['past', { case: 'onceAtUnixMs', value: BigInt(MONDAY - DAY - 1) }],
  ]
  for (const [reason, schedule, timezone = 'UTC'] of refused) {
    await expect(automations.add({ schedule: { schedule }, timezone })).rejects.toMatchObject({ details: { reason } })
  }
  const goalId = await automations.add()
  // A new automation has revision 1, so 0 stands for a state that is out of date.
  const stale = { goalId, expectedRevision: 0n, definition: automationDefinition() }
  await expect(automations.client.automationReplace(stale)).rejects.toMatchObject({
    code: 'RUNTIME_CONFLICT',
    details: { reason: 'changed' },
  })
  // A blank name, a name of 202 bytes, an objective that isn't UTF-8 and a retry without attempts.
  // They fail before the timing is looked at, so just the code is checked: there is no reason to
  // go with it.
  for (const part of [{ name: ' ' }, { name: 'é'.repeat(101) }, { objective: Buffer.from([0xff]) }, { retry: {} }]) {
    await expect(automations.add(part)).rejects.toMatchObject({ code: 'INVALID_REQUEST' })
  }
})

test('a question that nobody answers is over before the next day', async () => {
  await automations.add()
  now += HOUR
  const run = await automations.begin((await automations.claim()).claims[0]!.occurrence!.occurrenceId)
  device.journal.begin(run)
  const prompt = device.journal.store('{}', 'application/json')
  const invocationId = requestTool(device.journal, run)
  device.journal.ask(run, { kind: InteractionKind.APPROVAL, invocationId, prompt, responseSchema: 'approval' })
  // Tuesday, 04:00, four hours before the next daily run.
  now += 20 * HOUR
  const restarted = device.afterKill()
  // The restart hands the run to the agent again, so it no longer waits for the answer.
  expect(restarted.given).toEqual([run])
  restarted.close()
})

test('the day after a refused key brings the next run', async () => {
  // Only Date is faked. Timers stay real, or else the agent's work and the waiting below would
  // stand still.
  vi.useFakeTimers({ toFake: ['Date'], now: MONDAY })
  onTestFinished(() => void vi.useRealTimers())
  const agent = await openTestAgent({ turns: [[refuse(401)], [refuse(401)], ['All is well.']] })
  onTestFinished(agent.close)
  const daily = automationsOf(agent.device)
  const goalId = await daily.add()
  // The same automation has to bring a claim on the second day, so the failure of the first
  // mustn't have paused it.
  for (const expected of [{ status: Status.FAILED, error: 'UNAUTHENTICATED' }, { status: Status.SUCCEEDED }]) {
    vi.setSystemTime(Date.now() + DAY)
    const [claim] = (await daily.claim()).claims
    await daily.begin(claim!.occurrence!.occurrenceId, { model_selection: routeTo(agent.provider, 'openai') })
    // The agent works on its own after the message is sent, so the outcome is waited for instead
    // of read at once.
    await vi.waitFor(async () => expect((await daily.get(goalId)).latestOccurrence).toMatchObject(expected))
  }
})

test('before any other model was used, that of new conversations counts', async () => {
  // Connections are given when a device is opened, so this test needs its own. The first is closed
  // here because afterEach closes just the one that the variable holds by then.
  device.close()
  const route = { connectionId: 'custom:one', modelId: 'connected', credentialRef: '' }
  const defaultRoute = create(DeviceDirectModelRouteSchema, route)
  device = openTestDevice({ connections: () => ({ connectionIds: ['custom:one', 'custom:two'], defaultRoute }) })
  const { id } = await startConversation(device.port, { kind: 'automation', title: 'Daily' })
  const run = await userOf(device.port, id).say('Sum up the day')
  // The message named no model and none was used before, so the default route is taken.
  expect(device.journal.read(run).route?.modelId).toBe('connected')
  expect(device.growth.profile().effective_policy).toMatchObject({ state: 'resolved' })

  const used = { connection_id: 'custom:two', model_id: 'used', provider: {}, credential_ref: '' }
  await (await startConversation(device.port)).say('Hello', undefined, { model_selection: used })
  // A model that was really used goes ahead of the default, which remains as the second choice.
  expect(device.routes.usable().map(({ modelId }) => modelId)).toEqual(['used', 'connected'])
})

test('an automation works with the model of its conversation, or else with the latest that has a key', async () => {
  device.close()
  // Read anew through the function below, so the test can end a connection later by assigning
  // another list.
  let connectionIds = ['first', 'latest', 'gone']
  device = openTestDevice({
    now: () => now,
    hasKey: (credentialRef) => !credentialRef.endsWith('gone'),
    connections: () => ({ connectionIds }),
  })
  automations = automationsOf(device)
  const route = (model_id: string) => ({
    model_selection: {
      route_kind: 'device_direct',
      connection_id: model_id,
      model_id,
      provider: { base_url: 'https://models.example', api_format: 'openai' },
      credential_ref: `quillstead-secure://model-credentials/${model_id}`,
      vision: false,
    },
  })
  const chat = await startConversation(device.port)
  await chat.say('Hello', undefined, route('first'))
  // Moves the clock by 1 ms between messages, so that it is clear which model was used last.
  now += 1
  // The model "gone" is used last but has no key, which leaves "latest" as the newest one that can
  // work.
  for (const model of ['latest', 'gone']) {
    await (await startConversation(device.port)).say('Hello', undefined, route(model))
    now += 1
  }
  await automations.add()
  await automations.add()
  now += HOUR
  const [own, other] = (await automations.claim()).claims.map(({ occurrence }) => occurrence!.occurrenceId)
  // The first occurrence is sent in the chat that used "first" and keeps to it. The other gets a
  // new conversation without a model of its own.
  const runs = [await chat.say('Sum up the day', own), await automations.begin(other!)]
  expect(runs.map((run) => device.journal.read(run).route?.modelId)).toEqual(['first', 'latest'])
  // Where the connection ends during the work, another takes over.
  connectionIds = ['latest']
  // The same runs answer differently now, so the route isn't fixed when a run is made but follows
  // the connections that are left.
  expect(runs.map((run) => device.journal.read(run).route?.modelId)).toEqual(['latest', 'latest'])
})
