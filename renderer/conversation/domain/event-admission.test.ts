/*
 * Tests how events are admitted: which are applied, refused or taken for duplicates, and what each
 * outcome does to the replay state. Events are built from a head that sets delivery and sequence;
 * here a head with only a sequence makes a durable event, and an empty one a transient event.
 * Several checks use toBe, because an untouched conversation has to stay the same object.
 */
import { expect, test } from 'vitest'
import { aConversation, anApproval, anEvent, anItem, aRun } from './conversation.fixture.ts'
import { admitConversationEvent } from './event-admission.ts'
import { ApprovalId, ConversationEventId, ConversationId, RunId } from './identifiers.ts'

/**
 * Refers to no stored record, so the head alone decides how it fares.
 */
const titled = (head: Parameters<typeof anEvent>[2]) => anEvent('conversation.metadata.updated', { title: 'New' }, head)
/**
 * Its head can be in order, but it names a run that isn't stored, so the failure comes from the
 * reducer.
 */
const refused = (head: Parameters<typeof anEvent>[2]) =>
  anEvent('run.status.changed', { runId: RunId('missing'), status: 'running' }, head)

test('a durable event counts once, also a refused one', () => {
  const known = ConversationEventId('known')
  const old = aConversation({}, { replay: { cursor: 7, recentEventIds: [known] } })
  const admit = (event: ReturnType<typeof anEvent>) => admitConversationEvent(old, event)
  // The event id is new here, but 7 isn't past the cursor of 7.
  expect(admit(titled({ sequence: 7 }))).toMatchObject({ disposition: 'duplicate', appliedEventIds: [] })
  // 8 is past the cursor, so only the known id gives the event away.
  expect(admit(titled({ sequence: 8, eventId: known })).disposition).toBe('duplicate')
  for (const [event, disposition] of [
    [titled({ sequence: 8 }), 'applied'],
    [refused({ sequence: 8 }), 'rejected'],
  ] as const) {
    // Each event meets the conversation with cursor 7 first, then the one that came out of it with
    // cursor 8.
    const outcome = admit(event)
    expect(outcome.disposition).toBe(disposition)
    expect(outcome.conversation.replay.cursor).toBe(8)
    expect(admitConversationEvent(outcome.conversation, event).disposition).toBe('duplicate')
  }
  expect(admit(refused({ sequence: 8 })).rejections).toMatchObject([
    { type: 'run.status.changed', code: 'missing_entity', message: 'Run missing does not exist' },
  ])
})

test('a transient event leaves no trace of its coming', () => {
  const old = aConversation()
  const event = titled({})
  const once = admitConversationEvent(old, event)
  expect(once).toMatchObject({ disposition: 'applied', appliedEventIds: [event.eventId] })
  // The same object, not an equal one: without a sequence there is nothing to advance.
  expect(once.conversation.replay).toBe(old.replay)
  expect(admitConversationEvent(once.conversation, event).disposition).toBe('applied')
  expect(admitConversationEvent(old, refused({})).conversation).toBe(old)
})

// The second head has two faults, and the source sequence is checked before the delivery, so its
// message wins.
test.for([
  [{ conversationId: ConversationId('other') }, 'foreign_conversation', /^Event event-\d+ belongs to another/],
  [{ sourceSequence: 0, sequence: 3, delivery: 'transient' }, 'invalid_sequence', 'Event source sequence must be'],
  [{ sequence: 3, delivery: 'transient' }, 'invalid_sequence', 'Transient events cannot carry a durable sequence'],
  [{ sequence: 1.5, delivery: 'durable' }, 'invalid_sequence', 'Event sequence must be a positive integer'],
] as const)('refuses a malformed event: %j', ([head, code, message]) => {
  const old = aConversation()
  const { conversation, disposition, rejections } = admitConversationEvent(old, titled(head))
  expect(conversation).toBe(old)
  expect(disposition).toBe('rejected')
  expect(rejections).toMatchObject([{ code, message: expect.stringMatching(message) }])
})

test('nobody is asked any more for a run that has ended, and the question ends as the same row each time', () => {
  const approvalId = ApprovalId('approval')
  const row = anItem('row', { kind: 'approval', status: 'pending', approvalId })
  const running = aConversation({ runs: [aRun('run')], approvals: [anApproval('approval')], items: [row] })
  const end = (finishedAt?: number) =>
    anEvent('run.status.changed', { runId: RunId('run'), status: 'failed', finishedAt }, { occurredAt: 100 })

  const { conversation } = admitConversationEvent(running, end(70))
  expect(conversation.approvals.get(approvalId)).toMatchObject({ status: 'cancelled', resolvedAt: 70, updatedAt: 70 })
  expect(conversation.timeline.get(row.id)).toMatchObject({ status: 'cancelled', updatedAt: 70 })
  // Starts again from the same stored approval, so the settled one is remembered and the row made
  // from it is the same object too.
  const again = admitConversationEvent(running, end(70)).conversation
  expect(again.timeline.get(row.id)).toBe(conversation.timeline.get(row.id))
  // A finish at 80 doesn't match the remembered 70, so the approval is settled anew.
  expect(admitConversationEvent(running, end(80)).conversation.timeline.get(row.id)?.updatedAt).toBe(80)
})
