/*
 * Checks that a conversation survives being encoded and decoded, and that damaged checkpoints are
 * refused at the right place. One rich conversation, `view`, is shared by most tests. `storedWith`
 * encodes it, passes it through JSON and changes a single place, so each case differs from a good
 * checkpoint by one value. The refusals compare part of the message, and the accepted variants
 * must decode to `view` itself.
 */
import { expect, test } from 'vitest'
import { decodeConversationCheckpoint, encodeConversationCheckpoint } from './checkpoint.ts'
import {
  aConversation,
  anActivity,
  anApproval,
  anArtifact,
  anItem,
  aParticipant,
  aRun,
} from './conversation.fixture.ts'
import { ActivityId, ApprovalId, ArtifactId, InteractionRequestId, RunId } from './identifiers.ts'
import type { ConversationRun, RunFailure } from './snapshot.ts'

/**
 * Sixteen digits repeated four times give the 64 that a digest needs.
 */
const SHA256 = '0123456789abcdef'.repeat(4)
/**
 * Has no `dependencyRef` or `diagnosticRef`, so the round trip also covers a failure without its
 * optional fields.
 */
const failure: RunFailure = {
  code: 'quota',
  category: 'policy',
  safeMessage: 'No more',
  retryable: true,
  ledgerRecordId: 'record',
  correlationId: 'correlation',
  conversationSequence: '12',
}
const runId = RunId('run')

/**
 * The ids are out of order on purpose for the paths below. Items are shown as b, a, c, d but
 * stored by id, so `timeline.0` is "a" with the interaction and `timeline.1` is "b" with the
 * attachment. Likewise `runs.0` is "later" with the wait, and `runs.1` is "run" with the failure.
 */
const conversation = aConversation(
  {
    activities: [anActivity('chat', { metadata: { b: [1, { d: null, c: true }], a: 'x' } })],
    runs: [
      aRun('run', { status: 'failed', failure, errorCode: 'quota', turnId: 'turn', finishedAt: 2.5 }),
      aRun('later', { status: 'waiting', wait: { reason: 'retry_backoff', nextAttempt: 2, resumeNotBefore: 9 } }),
    ],
    approvals: [anApproval('approval', { operation: { detail: ' rm a\n', detailMode: 'code' } })],
    artifacts: [anArtifact('file', { links: { assets: ['a'] }, provenance: { sourceUrl: '' } })],
    items: [
      anItem('b', {
        text: ' Look:\n',
        runId,
        attachments: [
          {
            name: 'a.png',
            kind: 'image',
            contentRef: { content_id: 'c', media_type: 'image/png', byte_length: '0', sha256: SHA256 },
          },
        ],
      }),
      anItem('a', {
        kind: 'interaction',
        interaction: {
          id: InteractionRequestId('question'),
          type: 'text_input',
          status: 'pending',
          title: 'Name?',
          options: [{ id: '1', value: 'v', label: 'l', disabled: true }],
          selectedOptions: [],
          timeoutSeconds: 60,
          remainingSeconds: 0,
          allowCancel: true,
          allowSkip: false,
          allowOther: false,
          textInput: { defaultValue: '', rows: 0 },
        },
      }),
      anItem('c', { kind: 'tool', tool: { name: 'read', result: null, arguments: { path: 'a' } } }),
      anItem('d', { kind: 'approval', approvalId: ApprovalId('approval'), artifactIds: [ArtifactId('file')] }),
    ],
  },
  { revision: 5, title: 'Notes', sync: { status: 'live', cursor: 4, lastSyncedAt: 3 } },
)
const view = { conversation, window: { droppedTimelineItems: 3 } }

/** As it comes back from a store, with `value` at a place such as "runs.0.status". */
function storedWith(place?: string, value?: unknown): unknown {
  // The trip through JSON makes a fresh copy, so the changes below never reach `view`, which the
  // tests share. It also drops properties that are undefined, as a store of JSON would.
  const checkpoint = JSON.parse(JSON.stringify(encodeConversationCheckpoint(view)))
  if (!place) return checkpoint
  const names = place.split('.')
  const last = names.pop()!
  // Walks to the owner of the last name, starting at the root of the checkpoint. For
  // "conversation.runs.0.attempt" it passes "conversation", "runs" and "0", and "attempt" is then
  // set on that run.
  const owner = names.reduce((record, name) => record[name], checkpoint)
  // Undefined stands for a missing field, so the property is removed and not set to undefined.
  if (value === undefined) delete owner[last]
  else owner[last] = value
  return checkpoint
}

test('a conversation comes back as it was stored', () => {
  expect(decodeConversationCheckpoint(storedWith())).toStrictEqual(view)
  const { activities } = decodeConversationCheckpoint(storedWith()).conversation
  // `toStrictEqual` ignores the order of an object's keys, so the text is compared as well. The
  // fixture has `b` before `a` and `d` before `c`, and both levels must come back sorted.
  expect(JSON.stringify(activities.get(ActivityId('chat'))?.metadata)).toBe('{"a":"x","b":[1,{"c":true,"d":null}]}')
})

// The encoder passes these records on as they are. It is the decoder that drops `sourceMessageId`
// and `provisional`, trims the texts and leaves out the blank `avatar`.
test('what only the live conversation knows stays behind, and texts come trimmed', () => {
  const run: ConversationRun = aRun('run', { sourceMessageId: 'message', turnId: ' turn ' })
  const live = aConversation({
    participants: [aParticipant({ displayName: ' A ', avatar: ' ' })],
    runs: [run],
    items: [anItem('a', { provisional: true })],
  })
  const { conversation: restored } = decodeConversationCheckpoint(
    encodeConversationCheckpoint({ ...view, conversation: live }),
  )
  expect(restored).toStrictEqual(
    aConversation({
      participants: [aParticipant({ displayName: 'A' })],
      runs: [aRun('run', { turnId: 'turn' })],
      items: [anItem('a')],
    }),
  )
})

/**
 * Wraps the number 1 in that many objects: `nested(2)` is `{ a: { a: 1 } }`.
 */
const nested = (depth: number): unknown => (depth === 0 ? 1 : { a: nested(depth - 1) })

// Each row has a place, the value put there and a part of the expected message, which is mostly
// the end of the path and the start of the reason.
test.for([
  ['schemaVersion', 'conversation-projection.v1', 'schemaVersion: unsupported schema'],
  ['conversation.participants', {}, 'conversation.participants: expected an array'],
  ['conversation.participants.0.displayName', null, 'participants[0].displayName: expected a string'],
  ['conversation.participants.0.capabilities', ['a', ' '], 'capabilities[1]: expected non-empty text'],
  [
    'conversation.activities.0.kind',
    'coordination',
    'kind: expected one of chat, automation, delegation, maintenance, mission',
  ],
  ['conversation.activities.0.metadata', nested(17), 'metadata.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a: JSON value exceeds'],
  ['conversation.activities.0.metadata', [], 'activities[0].metadata: expected an object'],
  ['conversation.runs.0.attempt', 0, 'runs[0].attempt: expected a positive integer'],
  ['conversation.runs.0.wait', { reason: 'execution_recovery', interactionId: '' }, 'wait: execution recovery has no'],
  ['conversation.runs.1.failure.conversationSequence', '007', 'conversationSequence: expected unsigned integer text'],
  ['conversation.approvals.0.operation.detail', ' ', 'operation.detail: expected non-empty operation detail'],
  ['conversation.timeline.0.systemEvent', 'other', 'timeline[0].systemEvent: unsupported system event'],
  ['conversation.timeline.0.order', -1, 'timeline[0].order: expected a non-negative number'],
  ['conversation.timeline.1.attachments.0.contentRef.sha256', 'ab', 'contentRef.sha256: expected sha256 hex'],
  ['conversation.kind', 'group', 'conversation.kind: expected one of ordinary'],
  ['window.droppedTimelineItems', 1.5, 'window.droppedTimelineItems: expected a non-negative integer'],
] as const)('refuses %s being %j', ([place, value, message]) => {
  expect(() => decodeConversationCheckpoint(storedWith(place, value))).toThrow(
    expect.objectContaining({ name: 'ConversationCheckpointError', message: expect.stringContaining(message) }),
  )
})

// Each variant falls back to what `view` holds: a missing kind is "ordinary", a blank event is
// none, a missing `allowOther` is false, and the digest is lowercased.
test.for([
  ['conversation.kind', undefined],
  ['conversation.timeline.0.systemEvent', ' '],
  ['conversation.timeline.0.interaction.allowOther', undefined],
  ['conversation.timeline.1.attachments.0.contentRef.sha256', SHA256.toUpperCase()],
] as const)('accepts %s being %j', ([place, value]) => {
  expect(decodeConversationCheckpoint(storedWith(place, value))).toStrictEqual(view)
})

// Every field is well formed here, but the order leaves out item "d" while the timeline still has
// it. Only the check of the whole snapshot can notice that.
test('refuses a conversation that contradicts itself', () => {
  expect(() => decodeConversationCheckpoint(storedWith('conversation.timelineOrder', ['a', 'b', 'c']))).toThrow(
    'timeline.d: Timeline item is not ordered',
  )
})
