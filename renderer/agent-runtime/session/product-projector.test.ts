/*
 * Feeds ledger records one at a time through a projector and checks the conversation snapshot that
 * stands after each. The helpers build on one another: `say`, `begin` and `callTool` describe
 * events, `event` makes a record of them, and `show` applies it, projects and validates. Each
 * projection is handed the one before, so a test can check which objects were carried over as well
 * as what they hold. Projector, ledger, contents and last snapshot are shared module variables,
 * made anew for each test, so the order of calls within a test matters.
 */
import type { ProductConversation } from '@quillstead/types/conversations'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import { beforeEach, expect, test } from 'vitest'
import { validateConversationSnapshot } from '../../conversation/domain/snapshot-check.ts'
import { type ConversationSnapshot, orderedTimelineItems } from '../../conversation/domain/snapshot.ts'
import {
  anId,
  Contents,
  CONVERSATION_ID,
  cursorAt,
  Ledger,
  SIGNAL,
  timeAt,
  wireRef,
} from '../../conversation/ledger/records.fixture.ts'
import { RuntimeProductProjector } from './product-projector.ts'

/**
 * Tests that need a second run or activity take ids from `anId(20)` upwards, which keeps them
 * apart from these.
 */
const [USER, AGENT, ACTIVITY, RUN, HELPER] = [anId(11), anId(12), anId(13), anId(14), anId(15)]

/**
 * This view never moves on: its cursor stays at 0 and its lists of active runs and activities stay
 * empty, while `show` passes the record's own sequence beside it. The runs and activities that the
 * tests see come from the records that were applied.
 */
const VIEW: ProductConversation = {
  schema_version: 'quillstead.product.agent.v1',
  tenant_id: anId(3),
  conversation_id: CONVERSATION_ID,
  kind: 'direct',
  title: 'Tea',
  lifecycle: 'active',
  home_epoch: '1',
  latest_cursor: cursorAt(0),
  active_activity_ids: [],
  active_run_ids: [],
  execution_owner_participant_id: AGENT,
  participants: [
    { participant_id: USER, kind: 'user', display_name: 'Ada', joined_at: timeAt(0) },
    { participant_id: AGENT, kind: 'agent', display_name: 'Assistant', joined_at: timeAt(0) },
    { participant_id: HELPER, kind: 'agent', display_name: 'Ben', joined_at: timeAt(0) },
  ],
  context_branches: [],
  created_at: timeAt(0),
  updated_at: timeAt(0),
}

let contents: Contents
let ledger: Ledger
let projector: RuntimeProductProjector
let last: ConversationSnapshot | undefined

// The projector takes the `contents` instance, so that has to exist first. A `last` left over from
// another test would offer that test's objects for reuse.
beforeEach(() => {
  contents = new Contents()
  ledger = new Ledger()
  projector = new RuntimeProductProjector(CONVERSATION_ID, contents)
  last = undefined
})

/** What the screen shows after this record. */
async function show(record: ProductLedgerRecord): Promise<ConversationSnapshot> {
  // Has to be finished before projecting, because `projectConversation` reads messages, runs and
  // activities as they stand at that moment.
  await projector.apply(record, SIGNAL)
  const conversationSequence = record.conversation_seq
  // Spreading undefined adds nothing, so the first projection of a test gets no `previous` at all.
  const previous = last && { previous: last }
  last = projector.projectConversation({ view: VIEW, conversationSequence, connectivity: 'live', ...previous })
  // Checks every state in between too, so a test fails at the very record that spoils the
  // snapshot, even if it looks only at the end.
  expect(validateConversationSnapshot(last)).toEqual([])
  return last
}

/**
 * `fields` comes last and replaces the default run and activity. Passing `run_id: undefined`
 * explicitly therefore clears the run, which the retraction below relies on.
 */
const event = (type: string, data: object = {}, fields: Partial<ProductLedgerRecord> = {}) =>
  show(ledger.event(type, { ...data }, { run_id: RUN, activity_id: ACTIVITY, ...fields }))

const say = (id: string, text: string, run_id = RUN) =>
  event('message_accepted', { message_id: id, content_ref: wireRef(contents.refer(text)) }, { run_id })

/**
 * The order is that of a real turn: the user's activity, then the run's admission with the agent
 * as participant, then its first attempt. Other ids put a second turn beside the first.
 */
async function begin(run_id = RUN, activity_id = ACTIVITY): Promise<void> {
  const own = { run_id, activity_id }
  const activity = { kind: 'ACTIVITY_KIND_CHAT', root_activity_id: activity_id, policy_snapshot_ref: 'any' }
  await event('activity_started', activity, { ...own, participant_id: USER })
  await event('run_admitted', {}, { ...own, participant_id: AGENT })
  await event('run_started', { attempt_number: 1 }, own)
}

/**
 * Returns the snapshot after the success only. The request refers to an empty object, so paths and
 * names that a test finds later can come only from `result`.
 */
async function callTool(id: string, tool: string, result: object): Promise<ConversationSnapshot> {
  const request_ref = wireRef(contents.refer({}))
  await event('tool_invocation_requested', { invocation_id: id, tool_ref: { key: tool }, request_ref })
  return event('tool_invocation_succeeded', { invocation_id: id, result_ref: wireRef(contents.refer(result)) })
}

/**
 * Gives one line for each item in timeline order. An item with empty text keeps the space after
 * the colon, as in `message completed: `.
 */
const rows = (snapshot: ConversationSnapshot) =>
  orderedTimelineItems(snapshot).map(({ kind, status, text }) => `${kind} ${status}: ${text}`)

test('a question stands there before anybody works on it, and stays the user’s', async () => {
  const asked = await say('question', 'Tea?')
  // The record names RUN already, but no run has been admitted yet, so the item must not show one.
  expect(asked.timeline.values().next().value).not.toHaveProperty('runId')
  await begin()
  const answered = await show({ ...ledger.frame({ inline_utf8: 'Warm.', message_id: 'answer' }), run_id: RUN })
  expect(rows(answered)).toEqual(['message completed: Tea?', 'message streaming: Warm.'])
  // Admission has now given the question its run, while its turn is still named by its own message
  // id.
  expect(orderedTimelineItems(answered)).toMatchObject([
    { participantId: USER, runId: RUN, turnId: 'question' },
    { participantId: AGENT, runId: RUN, id: 'rust:message:answer:stream:output' },
  ])
  expect(answered.runs.get(RUN as never)?.sourceMessageId).toBe('question')
  const ended = await event('run_completed')
  expect(rows(ended)).toEqual(['message completed: Tea?', 'message completed: Warm.'])
})

test('while an answer grows, everything else stays the same objects', async () => {
  await say('question', 'Tea?')
  await begin()
  await callTool('call', 'web.fetch@1', { text: 'long' })
  // Offsets count bytes: `Wa` fills bytes 0 and 1, so `rm` starts at 2 and the two join to `Warm`.
  const frame = (text: string, index: number, start: number) =>
    ledger.frame({ inline_utf8: text, frame_index: String(index), byte_offset_start: String(start) })
  const before = await show({ ...frame('Wa', 0, 0), run_id: RUN })
  const after = await show({ ...frame('rm', 1, 2), run_id: RUN })
  // Pairs each item's object before the second frame with the one after it, in the order question,
  // call, answer.
  const [question, call, answer] = after.timelineOrder.map((id) => [before.timeline.get(id), after.timeline.get(id)])
  expect(question![0]).toBe(question![1])
  expect(call![0]).toBe(call![1])
  expect(answer![1]).toMatchObject({ text: 'Warm' })
  // `toBe` compares identity, so a map built anew with equal content would fail. `timeline` isn't
  // in the list because the answer inside it has changed.
  for (const part of ['timelineOrder', 'participants', 'runs', 'activities', 'approvals', 'artifacts'] as const) {
    expect(after[part]).toBe(before[part])
  }
})

test('files that tools write belong to the answer, and are missing once they are gone', async () => {
  await begin()
  await callTool('write', 'device.workspace.file.write@1', { path: 'a/tea.md' })
  // The rename takes `a/tea.md` away, so the artifact of the first call turns missing and a new
  // one appears under `to_path`. That name holds half a surrogate pair, which must come through
  // unaltered. `plain` has no extension and falls back to the general media type.
  const files = [
    { operation: 'rename', path: 'a/tea.md', to_path: 'half \ud83d.png' },
    { operation: 'create', path: 'plain' },
  ]
  const { artifacts } = await callTool('patch', 'device.workspace.file.patch@2', { files })
  expect([...artifacts.values()].map(({ name, mediaType, availability }) => [name, mediaType, availability])).toEqual([
    ['tea.md', 'text/markdown', 'missing'],
    ['half \ud83d.png', 'image/png', 'available'],
    ['plain', 'application/octet-stream', 'available'],
  ])
})

test('what the user takes back is gone, with everything that came of it', async () => {
  await say('first', 'Tea?')
  await begin()
  await event('run_completed')
  const [run, activity] = [anId(20), anId(21)]
  await say('second', 'Milk?', run)
  await begin(run, activity)
  const both = await event('run_cancelled', {}, { run_id: run })
  expect(both.runs.size).toBe(2)
  // The record has no run of its own and names the one to remove in `source_run_id`. Before it
  // both runs were there, the cancelled one included, so it is the retraction that removes the
  // second.
  const rest = await event('message_retracted', { message_id: 'second', source_run_id: run }, { run_id: undefined })
  // The first run ended without a word, and still leaves a completed message with empty text.
  expect(rows(rest)).toEqual(['message completed: Tea?', 'message completed: '])
  expect([...rest.runs.keys()]).toEqual([RUN])
  expect([...rest.activities.keys()]).toEqual([ACTIVITY])
})

test('an evaluation shows nowhere', async () => {
  // Start, admission and text follow as in an ordinary turn, yet an activity of this kind keeps
  // its run and its words out of the snapshot as well.
  const activity = { kind: 'ACTIVITY_KIND_EVALUATION', root_activity_id: ACTIVITY, policy_snapshot_ref: 'any' }
  await event('activity_started', activity)
  await event('run_admitted')
  await event('run_started')
  const snapshot = await show({ ...ledger.frame({ inline_utf8: 'Good' }), run_id: RUN })
  expect([snapshot.runs.size, snapshot.activities.size, snapshot.timeline.size]).toEqual([0, 0, 0])
})

test('a sub-agent’s work bears its name, and is told at the call that began it', async () => {
  await begin()
  await event('tool_invocation_requested', { invocation_id: 'call', request_ref: wireRef(contents.refer({})) })
  const [run_id, activity_id] = [anId(20), anId(21)]
  const own = { run_id, activity_id }
  const kind = 'ACTIVITY_KIND_DELEGATION'
  const started = { kind, root_activity_id: ACTIVITY, parent_activity_id: ACTIVITY, policy_snapshot_ref: 'any' }
  await event('activity_started', started, own)
  const objective_ref = wireRef(contents.refer('Look around'))
  // Two links are tested here: `parent_invocation_id` leads back to the open tool call, and the
  // same `delegation_id` comes again in the admission. The title `Ben` is the display name of
  // HELPER, who is admitted as participant.
  const origin = { delegation_id: anId(23), parent_invocation_id: 'call', objective_ref }
  await event('delegation_context_projected', origin, own)
  const admission = { parent_run_id: RUN, delegation_id: anId(23) }
  const { activities, timeline } = await event('run_admitted', admission, { ...own, participant_id: HELPER })
  expect(activities.get(activity_id as never)).toMatchObject({
    title: 'Ben',
    status: 'running',
    metadata: { objective: 'Look around' },
  })
  expect([...timeline.values()].find(({ kind: item }) => item === 'tool')?.tool?.dispatchActivityId).toBe(activity_id)
})
