/*
 * Runs a durable projection against a scripted conversation and projector, and checks how it
 * opens, follows, recovers, rereads and closes. Before each test it reads up to the first record,
 * takes the second from the ledger and subscribes, so tests begin with "read to 1" and "second" in
 * the log. The projector's log tells what has been put into it, while the list of notices tells
 * what listeners were told. The last two tests need no session of their own: they check which
 * failures are final and when projector state may be replaced.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AgentRuntimeStreamError } from '../../agent-runtime/port/errors.ts'
import { RuntimeDurableProjection } from './durable-projection.ts'
import { isTerminalProjectionFailure } from './projection-errors.ts'
import { replaceProjectorState } from './projector-replacement.ts'
import { anId, cursorAt, timeAt } from './records.fixture.ts'
import { ScriptedConversation, ScriptedProjector } from './scripted-conversation.fixture.ts'

let conversation: ScriptedConversation
let projector: ScriptedProjector
let durable: RuntimeDurableProjection
let heard: string[]
const onSubscriptionError = vi.fn()

beforeEach(async () => {
  conversation = new ScriptedConversation()
  conversation.add('first')
  conversation.add('second')
  projector = new ScriptedProjector()
  heard = []
  onSubscriptionError.mockClear()
  durable = new RuntimeDurableProjection(anId(1), conversation.port, projector, { onSubscriptionError })
  // Listening starts before opening, or "opening" and the first "live" would be missed.
  durable.subscribe(({ kind, connectivity }) => heard.push(kind === 'connectivity' ? connectivity : kind))
  // The projection covers one record during the first read, so the second has to come from the
  // ledger. Afterwards the limit is lifted, and later reads reach the newest record.
  conversation.projected = 1
  await durable.open()
  conversation.projected = undefined
  await subscribed(1)
})

// These collections belong to the class, which lets them reach projectors that are created during
// a test. Left filled, they would change the tests that follow.
afterEach(() => {
  durable.close()
  ScriptedProjector.broken.clear()
  ScriptedProjector.newWindows.clear()
  ScriptedProjector.olderRuns.clear()
})

/**
 * Counts ended subscriptions too, so 2 means that one has been replaced.
 */
const subscribed = (times: number) => vi.waitFor(() => expect(conversation.subscriptions).toHaveLength(times))
const shows = (...log: string[]) => vi.waitFor(() => expect(projector.log).toEqual(log))

test('a conversation is read to its end and then followed, each record once', async () => {
  const third = conversation.add('third')
  // Adding the record has delivered it already, so this is a repetition, and the log must still
  // show "third" once.
  conversation.subscriptions[0]!.push(third)
  conversation.add('fourth')
  await shows('read to 1', 'second', 'third', 'fourth')
  expect(durable.cursor).toBe(cursorAt(4))
  expect(durable.conversationSequence).toBe('4')
  // The log has three records after the read but listeners hear of two: "second" was taken in
  // before the conversation went live.
  expect(heard).toEqual(['opening', 'live', 'record', 'record'])
})

test('a record that is missing ends it for good, and everybody hears of it', async () => {
  // This uses up sequence 3 without putting a record into the conversation, so "third" arrives as
  // 4.
  conversation.ledger.event('lost')
  conversation.add('third')
  await vi.waitFor(() => expect(onSubscriptionError).toHaveBeenCalledOnce())
  const gap = 'Agent Runtime Ledger sequence gap: expected 3, received 4'
  expect(heard.at(-1)).toBe('failed')
  // The stored failure is thrown by whatever needs the open state, and opening again gives the
  // same error instead of another attempt.
  expect(() => durable.cursor).toThrow(gap)
  await expect(durable.open()).rejects.toThrow(gap)
})

test('after an outage it goes on from where it was, at once when somebody needs it', async () => {
  conversation.subscriptions[0]!.end()
  await vi.waitFor(() => expect(heard).toEqual(['opening', 'live', 'offline', 'recovering']))
  // The next attempt is still waiting out its pause. Opening ends that pause even though the
  // conversation counts as open.
  expect(conversation.subscriptions).toHaveLength(1)
  await durable.open()
  await subscribed(2)
  expect(conversation.subscriptions[1]!.cursor).toBe(cursorAt(2))
  expect(durable.connectivity).toBe('live')
  // The one read is that of the setup: following resumes from cursor 2 without reading everything
  // anew.
  expect(conversation.reads).toBe(1)
})

test('what a record that fails has brought shows as soon as it can be read', async () => {
  ScriptedProjector.broken.add('third')
  conversation.projected = 2
  conversation.add('third')
  // The projection is behind, so the record comes once more: in vain.
  await vi.waitFor(() => expect(conversation.reads).toBeGreaterThan(1))
  // Now the projection itself contains the third record, so the projector need not apply it and a
  // fresh read gets past it.
  conversation.projected = 3
  await vi.waitFor(async () => {
    // Each call cuts the current pause short, which spares the test the growing delays.
    await durable.open()
    expect(projector.log).toEqual(['read to 3'])
  })
  expect(durable.connectivity).toBe('live')
  expect(onSubscriptionError).not.toHaveBeenCalled()
})

test('another branch is read anew, and followed from there', async () => {
  conversation.add('context_branch_activated')
  await subscribed(2)
  await shows('read to 3')
  // The branch record is not announced as a record: listeners get one snapshot that already
  // includes it.
  expect(heard).toEqual(['opening', 'live', 'snapshot'])
  expect(conversation.subscriptions[1]!.cursor).toBe(cursorAt(3))
})

test('when the runtime has dropped old records, it says from which projection to go on', async () => {
  conversation.add('third')
  await shows('read to 1', 'second', 'third')
  const details = {
    schema_version: 'quillstead.product.agent.v1',
    code: 'cursor_compacted',
    category: 'general',
    message: 'Too old',
    retryable: false,
    correlation_id: anId(4),
    snapshot_id: anId(103),
    resume_cursor: cursorAt(3),
  } as const
  conversation.subscriptions[0]!.end(new AgentRuntimeStreamError(details))
  await subscribed(2)
  // The snapshot replaces the whole state, so the single records from before are gone from the
  // log.
  expect(projector.log).toEqual(['read to 3'])
  // The same snapshot now comes with a cursor one record back, behind what shows. That is not
  // followed, and the subscription ends for good.
  conversation.subscriptions[1]!.end(new AgentRuntimeStreamError({ ...details, resume_cursor: cursorAt(2) }))
  await vi.waitFor(() => expect(onSubscriptionError).toHaveBeenCalledOnce())
})

test('several who want it read anew get that one after the other, and records go on', async () => {
  await Promise.all([durable.refresh(), durable.refresh()])
  // One read from the setup and one for each refresh: calls made together queue up and don't share
  // a result.
  expect(conversation.reads).toBe(3)
  conversation.add('third')
  await shows('read to 2', 'third')
  conversation.failures.push(new Error('away'))
  // Unlike the first opening, a refresh doesn't repeat a failed read but hands the error to its
  // caller. What showed before stays, and following starts again, so "fourth" still arrives.
  await expect(durable.refresh()).rejects.toThrow('away')
  conversation.add('fourth')
  await shows('read to 2', 'third', 'fourth')
})

test('older messages come until there are some, also when the history changes meanwhile', async () => {
  ScriptedProjector.newWindows.add(anId(101))
  await durable.loadOlder(250)
  // The window at 3 brings nothing to show, so the same call goes on to the one at 2.
  expect(conversation.windows).toEqual(['3', '2'])
  expect(projector.log).toEqual(['read to 1', 'second', 'window 1'])
  expect(durable.historyCursor).toBe('1')

  conversation.beforeWindow = () => {
    // The hook removes itself first, or each further window would retract another message. It then
    // holds the read back until the retraction shows, so that the window returns to a changed
    // history.
    conversation.beforeWindow = () => {}
    conversation.add('message_retracted')
    return vi.waitFor(() => expect(projector.log).toContain('message_retracted'))
  }
  await durable.loadOlder()
  // What was read last no longer counts, so it begins with the newest window again.
  expect(conversation.windows.slice(2)).toEqual(['1', undefined, '3', '2'])
  // One notice for each call: the window that was dropped on the way is not announced.
  expect(heard.filter((kind) => kind === 'history')).toHaveLength(2)
})

test('what is read anew reaches back as far as what was shown', async () => {
  const runAt = (minute: number) => {
    return { run_id: anId(minute), activity_id: anId(1), status: 'completed', admitted_at: timeAt(minute) } as const
  }
  for (const number of [0, 1, 2]) {
    ScriptedProjector.newWindows.add(anId(100 + number))
    ScriptedProjector.olderRuns.set(anId(100 + number), runAt(number))
  }
  // The oldest run that shows is from minute 1. Reading therefore goes back through window 2 to
  // window 1 and stops there, although window 0 has a run as well.
  projector.runs.set(anId(1), runAt(1))
  await durable.refresh()
  expect(projector.log).toEqual(['read to 2', 'window 2', 'window 1'])
  expect(durable.historyCursor).toBe('1')
})

test('a run that has ended already is not active any more', () => {
  const [open, ended] = [anId(20), anId(21)]
  const run = {
    run_id: ended,
    activity_id: anId(22),
    status: 'completed',
    admitted_at: '',
    finished_at: 'now',
  } as const
  projector.runs.set(ended, run)
  // The first run is unknown and counts as active until its records arrive. The second has a
  // finishing time, so a late receipt can't revive it.
  durable.recordAdmission({ resources: [open, ended].map((id) => ({ kind: 'run', id })) })
  expect([...projector.activeRunIds]).toEqual([open])
  // Without its last nine characters the cursor no longer passes as one of this conversation.
  // There are no resources, so the cursor alone causes the error.
  const last_cursor = cursorAt(1).replace(/.{9}$/, '')
  expect(() => durable.recordAdmission({ last_cursor, resources: [] })).toThrow()
})

test('it can be closed at any time', async () => {
  conversation.failures.push(new Error('away'))
  const other = new RuntimeDurableProjection(anId(1), conversation.port, new ScriptedProjector())
  const opening = other.open()
  // Closing has to happen after the failed read, while the opening is still trying. The pending
  // call must then reject instead of hanging.
  await vi.waitFor(() => expect(other.connectivity).toBe('recovering'))
  other.close()
  await expect(opening).rejects.toThrow('closed while recovering')
  await expect(other.open()).rejects.toThrow('durable session is closed')
  expect(other.connectivity).toBe('closed')
})

// The failures are plain objects, so they are judged by their fields, not by their class. Not
// being retryable isn't enough to be final: a cancelled command and a compacted cursor can both be
// got over.
test.each([
  [{ name: 'AgentRuntimeDataAuthorityError' }, true],
  [{ runtimeCode: 'PARTICIPANT_NOT_AUTHORIZED', retryable: false }, true],
  [{ details: { code: 'internal', retryable: false } }, true],
  [{ runtimeCode: 'CANCELLED', retryable: false }, false],
  [{ code: 'AGENT_RUNTIME_DEVICE_COMMAND_FAILED', runtimeCode: null, retryable: false }, false],
  [{ code: 'DESKTOP_COMMAND_FAILED', runtimeCode: 'INTERNAL', retryable: false }, true],
  [{ details: { code: 'cursor_compacted', retryable: false } }, false],
  [new Error('away'), false],
])('%o is final: %s', (failure, isFinal) => {
  expect(isTerminalProjectionFailure(failure)).toBe(isFinal)
})

test('a projector only takes over the state of its own kind', () => {
  // Even a subclass without any changes counts as another kind.
  class OtherProjector extends ScriptedProjector {}
  const staged = Object.assign(new ScriptedProjector(), { log: ['new'] })
  expect(() => replaceProjectorState(projector, new OtherProjector())).toThrow('different implementation')
  expect(() => replaceProjectorState(projector, Object.assign(staged, { more: 1 }))).toThrow('shape drifted')
  // Both refusals come before anything is copied: the staged log "new" has not reached the live
  // projector.
  expect(projector.log).toEqual(['read to 1', 'second'])
})
