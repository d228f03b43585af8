/*
 * Tests what single events make of a conversation, and how output, rows and streamed text are
 * merged into it. Most tests build a snapshot from fixtures, apply one or more events directly and
 * compare the result, without the admission that filters duplicates. An event built without a
 * sequence is transient here and one with sequence 1 durable, which decides whether late news is
 * ignored or taken seriously. Checks with toBe make sure that untouched maps and rows stay the
 * same objects.
 */
import { expect, test } from 'vitest'
import {
  aConversation,
  AGENT,
  anActivity,
  anApproval,
  anArtifact,
  anEvent,
  anItem,
  aRun,
} from './conversation.fixture.ts'
import { applyConversationEvent } from './event-reducer.ts'
import type { ConversationDomainEvent, ObservedOutput } from './events.ts'
import { ActivityId, ApprovalId, ArtifactId, ConversationId, ParticipantId, RunId } from './identifiers.ts'
import type { ConversationSnapshot } from './snapshot.ts'
import { insertTimelineOrder, mergeStreamText } from './timeline-merge.ts'

const RUN = RunId('run')

test('replaces the conversation, and counts on', () => {
  const old = aConversation({}, { revision: 10 })
  // Holds neither the run nor the item that the event brings along. The item names the run, so
  // this also shows that the run is stored first.
  const snapshot = aConversation({ items: [anItem('b', { order: 2 })] }, { revision: 3 })
  const next = applyConversationEvent(
    old,
    anEvent('conversation.snapshot.replaced', {
      snapshot,
      snapshotCursor: 7,
      recentEventIds: [],
      run: aRun('run'),
      item: anItem('a', { runId: RUN }),
    }),
  )
  // The revision is one more than the larger of 10 and 3, so it grows even though the replacement
  // is behind.
  expect(next).toMatchObject({ revision: 11, replay: { cursor: 7 }, timelineOrder: ['a', 'b'] })
  expect(next.runs.has(RUN)).toBe(true)
  // The item went into a new order and not into the snapshot that the event carries.
  expect(snapshot.timelineOrder).toEqual(['b'])
})

test('a new version of an item keeps its place, and what it does not tell anew', () => {
  const question = anItem('question', {
    order: 5,
    attachments: [{ name: 'a.txt', kind: 'file' }],
    requestedSkillRefs: ['write@1'],
    tool: { name: 'read', detail: 'a.txt' },
  })
  const old = aConversation({ items: [anItem('first', { order: 4 }), question] })
  // Leaves out attachments and skill references, which must survive, and has another order, which
  // must not count. Its tool has no detail, only an error to be added to the stored one.
  const version = anItem('question', { order: 1, occurredAt: 9, status: 'failed', tool: { name: 'read', error: true } })
  // Transient, so the new status "failed" isn't taken over, while the tool's error is.
  const late = applyConversationEvent(old, anEvent('timeline.item.upserted', { item: version }))
  expect(late.timelineOrder).toBe(old.timelineOrder)
  expect(late.timeline.get(version.id)).toEqual({ ...question, tool: { name: 'read', detail: 'a.txt', error: true } })
  // The same version in a durable event does change the status.
  const known = applyConversationEvent(old, anEvent('timeline.item.upserted', { item: version }, { sequence: 1 }))
  expect(known.timeline.get(version.id)?.status).toBe('failed')
  expect(known.timeline.get(old.timelineOrder[0]!)).toBe(old.timeline.get(old.timelineOrder[0]!))
})

test('late news never reopens a run, nor a failure outlives its run', () => {
  const ended = aConversation({ runs: [aRun('run', { status: 'completed' })] })
  // The fixture's run is running, which would reopen the completed one. A transient event is
  // passed over without an error; the revision counts on all the same, from 0 to 1.
  const late = applyConversationEvent(ended, anEvent('run.upserted', { run: aRun('run') }))
  expect(late).toMatchObject({ revision: 1 })
  expect(late.runs).toBe(ended.runs)

  const failure = {
    code: 'x',
    category: 'y',
    safeMessage: 'z',
    retryable: false,
    ledgerRecordId: 'record',
    correlationId: 'correlation',
    conversationSequence: '1',
  }
  const running = aConversation({ runs: [aRun('run', { errorCode: 'old' })] })
  // Carries a failure although the run has completed, and no error code. The failure is dropped
  // and the stored "old" is cleared.
  const change = anEvent('run.status.changed', { runId: RUN, status: 'completed', failure, finishedAt: 50 })
  const run = applyConversationEvent(running, change).runs.get(RUN)
  // The strict comparison also notices members that are present but undefined, so cleared ones
  // have to be gone altogether.
  expect(run).toStrictEqual(aRun('run', { status: 'completed', finishedAt: 50, updatedAt: 100 }))
})

// A rejection is an answer, so the row counts as completed; an expired question was not answered,
// and its row is cancelled.
test.for([
  ['rejected', 'completed'],
  ['expired', 'cancelled'],
] as const)('an approval that is %s ends its rows as %s', ([status, expected]) => {
  const approvalId = ApprovalId('approval')
  const row = anItem('row', { kind: 'approval', status: 'pending', approvalId })
  const old = aConversation({ runs: [aRun('run')], approvals: [anApproval('approval')], items: [row] })
  const next = applyConversationEvent(old, anEvent('approval.status.changed', { approvalId, status, resolvedAt: 90 }))
  // 90 comes from the payload and 100 is the time of the event. The row takes the latter as its
  // time of change.
  expect(next.approvals.get(approvalId)).toMatchObject({ status, resolvedAt: 90, updatedAt: 100 })
  expect(next.timeline.get(row.id)).toMatchObject({ status: expected, updatedAt: 100 })
})

test('remembers when the conversation was last live', () => {
  const sync = (snapshot: ConversationSnapshot, status: 'live' | 'offline', occurredAt: number) =>
    applyConversationEvent(snapshot, anEvent('sync.status.changed', { status, cursor: 3 }, { occurredAt }))
  const live = sync(aConversation(), 'live', 50)
  // Going offline at 60 keeps the 50 of the live status before it. No error code was given, so the
  // member must be missing.
  expect(sync(live, 'offline', 60).sync).toStrictEqual({ status: 'offline', cursor: 3, lastSyncedAt: 50 })
})

// Each case gives the error code, the whole message and the event that causes them. The last two
// try to reopen a completed run: the first needs a sequence, since a transient run.upserted would
// be ignored, while a run that comes with an approval request is checked in a transient event too.
test.for<[string, string, ConversationDomainEvent]>([
  [
    'foreign_conversation',
    'Replacement snapshot other belongs to another conversation',
    anEvent('conversation.snapshot.replaced', {
      snapshot: aConversation({}, { id: ConversationId('other') }),
      snapshotCursor: 0,
      recentEventIds: [],
    }),
  ],
  [
    'missing_entity',
    'Run other does not exist',
    anEvent('run.status.changed', { runId: RunId('other'), status: 'running' }),
  ],
  [
    'invalid_reference',
    'Parent activity other does not exist',
    anEvent('activity.upserted', { activity: anActivity('new', { parentActivityId: ActivityId('other') }) }),
  ],
  [
    'invalid_reference',
    'Run execution scope cannot be empty',
    anEvent('run.upserted', { run: aRun('new', { context: { ...aRun('new').context, executionScopeKey: ' ' } }) }),
  ],
  [
    'invalid_reference',
    'Run conversation does not exist',
    anEvent('run.upserted', {
      run: aRun('new', { context: { ...aRun('new').context, conversationId: ConversationId('other') } }),
    }),
  ],
  [
    'invalid_reference',
    'Approval participant other does not exist',
    anEvent('approval.requested', {
      approval: anApproval('new', { requestedBy: ParticipantId('other') }),
      item: anItem('new'),
    }),
  ],
  [
    'invalid_reference',
    'Timeline artifact other does not exist',
    anEvent('timeline.item.upserted', { item: anItem('new', { artifactIds: [ArtifactId('other')] }) }),
  ],
  [
    'invalid_transition',
    'Run ended cannot transition completed -> running',
    anEvent('run.upserted', { run: aRun('ended') }, { sequence: 1 }),
  ],
  [
    'invalid_transition',
    'Run ended cannot transition completed -> running',
    anEvent('approval.requested', { approval: anApproval('new'), item: anItem('new'), run: aRun('ended') }),
  ],
])('refuses what does not fit: %s, %s', ([code, message, event]) => {
  // One run can still go on and the other has ended; whatever is called "other" in the cases is
  // missing here.
  const snapshot = aConversation({ runs: [aRun('run'), aRun('ended', { status: 'completed' })] })
  expect(() => applyConversationEvent(snapshot, event)).toThrow(expect.objectContaining({ code, message }))
})

/** The rows after each output, as their texts with what is special about them. */
function rowsAfter(...outputs: Partial<ObservedOutput>[]): string[] {
  // The rows name this run, and an item may only refer to records that exist.
  let snapshot = aConversation({ runs: [aRun('run')] })
  for (const output of outputs) {
    // An output that brings its own item replaces the default one.
    const payload = { item: anItem('answer'), ...output }
    snapshot = applyConversationEvent(snapshot, anEvent('run.output.observed', payload))
  }
  // Goes by the order and not by the map, so a row that is missing from the order or misplaced in
  // it shows in the result.
  return snapshot.timelineOrder.map((id) => {
    const { text, status, provisional } = snapshot.timeline.get(id)!
    return [id, text, status, ...(provisional ? ['provisional'] : [])].join(' ')
  })
}

const says = (id: string, text: string, fields: object = {}) =>
  anItem(id, { text, runId: RUN, status: 'streaming', ...fields })

// The interim output has an id of its own and no text, yet adds no row: it closes the streamed
// one, which becomes provisional. The final text "It is noon" carries on "It is" and takes over
// that row with its id.
test('an answer that showed before its run ended becomes the final one', () => {
  const streamed = { item: says('answer', 'It is') }
  const interim = { item: says('interim', ''), messagePhase: 'interim', alreadyStreamed: true } as const
  const complete = {
    item: says('final', 'It is noon', { status: 'completed' }),
    messagePhase: 'complete',
    responsePreviewed: true,
  } as const
  expect(rowsAfter(streamed, interim)).toEqual(['answer It is completed provisional'])
  expect(rowsAfter(streamed, interim, complete)).toEqual(['answer It is noon completed'])
  // This text doesn't carry on "It is", so the provisional row stays and the final answer gets its
  // own, placed behind by order 2.
  const other = { ...complete, item: says('final', 'Sorry, it is noon', { status: 'completed', order: 2 }) }
  expect(rowsAfter(streamed, interim, other)).toEqual([
    'answer It is completed provisional',
    'final Sorry, it is noon completed',
  ])
})

// Offsets count characters of the whole text: "It " fills 0 to 2, "is" begins at 3 and " noon" at
// 5. The second "is" is written over the first and changes nothing.
test('pieces of a stream add up, also when some come twice', () => {
  const piece = (text: string, offset: number, fields: object = {}): Partial<ObservedOutput> => ({
    item: says('answer', text, fields),
    messagePhase: 'delta',
    stream: { id: 'stream', mode: 'delta', offset, recovery: true },
  })
  expect(rowsAfter(piece('It ', 0), piece('is', 3), piece('is', 3), piece(' noon', 5))).toEqual([
    'answer It is noon streaming',
  ])
  // Has the id of the streamed row but an empty text, which must not wipe out "It is".
  const interim = { item: says('answer', ''), messagePhase: 'interim' } as const
  // The last piece would make the row stream again.
  expect(rowsAfter(piece('It is', 0), interim, piece('It', 0, { order: 0 }))).toEqual([
    'answer It is completed provisional',
  ])
  // Has no stream and no offset, so its text is simply put at the end.
  const append = { item: says('answer', '!'), textMode: 'append' }
  expect(rowsAfter({ item: says('answer', 'Yes') }, append)).toEqual(['answer Yes! streaming'])
})

test('internal output does not show, and takes back what showed of it', () => {
  const hidden = { item: says('hidden', 'plan'), transcriptVisibility: 'internal' } as const
  const shown = { item: says('answer', 'plan') }
  // Internal output from the start makes no row.
  expect(rowsAfter(hidden)).toEqual([])
  // The same text alone isn't enough to take a row back; the output must also say that it was
  // already streamed. The row goes then although its id is another.
  expect(rowsAfter(shown, hidden)).toEqual(['answer plan streaming'])
  expect(rowsAfter(shown, { ...hidden, alreadyStreamed: true })).toEqual([])
})

test('output brings the records that it names, and leaves alone a run that it only makes sure of', () => {
  const old = aConversation({
    activities: [anActivity('parent', { metadata: { a: 1, b: 1 } })],
    runs: [aRun('run', { status: 'completed', startedAt: 5 }), aRun('running', { startedAt: 5 })],
  })
  // The records depend on each other: the item names the file, the file the child and the child
  // its parent. They fit only if activities are stored before artifacts and artifacts before the
  // item.
  const output: ObservedOutput = {
    item: anItem('new', { runId: RUN, artifactIds: [ArtifactId('file')] }),
    activities: [
      anActivity('parent', { ownerParticipantId: AGENT, metadata: { b: 2 } }),
      anActivity('child', { parentActivityId: ActivityId('parent') }),
    ],
    artifacts: [anArtifact('file', { activityId: ActivityId('child') })],
    run: aRun('run', { status: 'queued' }),
  }
  const apply = (fields: Partial<ObservedOutput>, sequence: number) =>
    applyConversationEvent(old, anEvent('run.output.observed', { ...output, ...fields }, { sequence }))
  // Durable, and queued against a completed run, which would fail in the ordinary mode.
  const next = apply({ runMode: 'ensure' }, 1)
  expect(next.runs).toBe(old.runs)
  // Metadata is merged key by key: the new b wins and the a that isn't mentioned stays.
  expect(next.activities.get(ActivityId('parent'))?.metadata).toEqual({ a: 1, b: 2 })
  expect(next.timelineOrder).toEqual(['new'])
  // Sequence 0 makes the event transient, so the late run is passed over; with sequence 1 the same
  // output is refused.
  expect(apply({}, 0).runs).toBe(old.runs)
  expect(() => apply({}, 1)).toThrow('Run run cannot transition completed -> queued')
  // The first start time stands, 5 and not 9, while the finish is taken over.
  const running = apply({ run: aRun('running', { startedAt: 9, finishedAt: 9 }) }, 1).runs.get(RunId('running'))
  expect(running).toMatchObject({ startedAt: 5, finishedAt: 9 })
})

// Cumulative text replaces what is stored, and a delta without an offset is appended. Offset 5
// would leave a gap behind the three stored characters and 1.5 is no position, so both change
// nothing. At offset 2, "XY" overwrites "cd" and keeps "ef", and "cde" overwrites the "c" and runs
// on past the end.
test.for([
  ['abc', 'x', 'cumulative', undefined, 'x'],
  ['abc', 'x', 'delta', undefined, 'abcx'],
  ['abc', 'x', 'delta', 5, 'abc'],
  ['abc', 'x', 'delta', 1.5, 'abc'],
  ['abcdef', 'XY', 'delta', 2, 'abXYef'],
  ['abXYef', 'XY', 'delta', 2, 'abXYef'],
  ['abc', 'cde', 'delta', 2, 'abcde'],
] as const)('%s and %s, %s at %s, are %s', ([stored, incoming, mode, offset, expected]) => {
  expect(mergeStreamText(stored, incoming, { id: 'stream', mode, offset })).toBe(expected)
})

test('a new item stands where its order says, behind its equals', () => {
  const { timeline, timelineOrder } = aConversation({
    items: [
      anItem('a', { order: 1 }),
      anItem('b', { order: 2 }),
      anItem('d', { order: 2, occurredAt: 3 }),
      anItem('e', { order: 3 }),
    ],
  })
  const insert = (id: string, order: number, occurredAt: number) => {
    const item = anItem(id, { order, occurredAt })
    // The item has to be in the map already, because the function gets only its id, while the
    // order doesn't know it yet.
    return insertTimelineOrder(timelineOrder, new Map([...timeline, [item.id, item]]), item.id).join('')
  }
  // Between b and d the order 2 is shared, so the time decides. Otherwise order comes before time:
  // 0 goes first despite the late 9, and 4 goes last despite the early 0.
  expect([insert('c', 2, 2), insert('c', 2, 1), insert('c', 0, 9), insert('c', 4, 0)]).toEqual([
    'abcde',
    'abcde',
    'cabde',
    'abdec',
  ])
  // An id that already has its place gives back the same array.
  expect(insertTimelineOrder(timelineOrder, timeline, timelineOrder[0]!)).toBe(timelineOrder)
})
