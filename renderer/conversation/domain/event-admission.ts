/*
 * Decides whether an event may change a conversation, and keeps account of the durable ones. An
 * event is checked for faults in its head, then for having come before, and only then handed to
 * the reducer, after which pending approvals of ended runs are cancelled. Cursor and recent ids
 * advance on the resulting conversation, or on the old one when the reducer refuses the event.
 * Snapshots are not modified; what is unchanged is passed on as the same object.
 */
import { ConversationDomainError, type ConversationDomainErrorCode } from './errors.ts'
import { applyConversationEvent } from './event-reducer.ts'
import type { ConversationDomainEvent } from './events.ts'
import type { ApprovalId, ConversationEventId } from './identifiers.ts'
import { PersistentOverlayMap } from './overlay-map.ts'
import type { ConversationApproval, ConversationReplayState, ConversationSnapshot } from './snapshot.ts'
import { isTerminalRunStatus } from './status-tests.ts'
import { settleApprovalItems } from './timeline-merge.ts'

/**
 * Bounds the list that is copied and searched for durable events. An id that has dropped out is
 * still caught as long as its sequence isn't past the cursor.
 */
const MAX_RECENT_EVENT_IDS = 256

/**
 * The conversation is the one to go on with in each case. One id is listed when the event was
 * applied, one rejection when it was refused, and neither for a duplicate.
 */
export interface ConversationEventOutcome {
  readonly conversation: ConversationSnapshot
  readonly disposition: 'applied' | 'rejected' | 'duplicate'
  readonly appliedEventIds: readonly ConversationEventId[]
  readonly rejections: readonly ConversationEventRejection[]
}

export interface ConversationEventRejection {
  readonly eventId: ConversationEventId
  readonly type: ConversationDomainEvent['type']
  readonly code: ConversationDomainErrorCode
  readonly message: string
}

/**
 * The one door by which an event reaches a conversation. Durable events are replayed after an outage, so each counts
 * once, a refused one too; transient ones leave no trace of their coming.
 */
export function admitConversationEvent(
  snapshot: ConversationSnapshot,
  event: ConversationDomainEvent,
): ConversationEventOutcome {
  const { eventId, sequence, delivery } = event
  const isDurable = delivery === 'durable'
  const fault = faultOf(snapshot, event)
  // Leaves the replay state alone: a sequence of another conversation, or one like 1.5, must not
  // move this cursor.
  if (fault) return rejected(snapshot, event, fault)
  const { cursor, recentEventIds } = snapshot.replay
  // With a cursor of 7, sequence 7 is a duplicate whatever its id, and sequence 8 only if its id
  // is known. Transient events carry sequence 0 and would fail the first test, hence the look at
  // the delivery.
  if (isDurable && (sequence <= cursor || recentEventIds.includes(eventId))) {
    return { conversation: snapshot, disposition: 'duplicate', appliedEventIds: [], rejections: [] }
  }
  // Advances the replay state of the conversation it is given, not of the old snapshot, as a
  // replacement brings its own cursor. If that is 7 and the event has sequence 5, the cursor stays
  // 7.
  const consumed = (conversation: ConversationSnapshot) =>
    isDurable ? { ...conversation, replay: advanceReplayState(conversation.replay, event) } : conversation
  try {
    const conversation = settleApprovalsOfTerminalRuns(applyConversationEvent(snapshot, event), event.occurredAt)
    return {
      conversation: consumed(conversation),
      disposition: 'applied',
      appliedEventIds: [eventId],
      rejections: [],
    }
  } catch (error) {
    // A durable event that doesn't fit is still consumed, so its replay is a duplicate. Other
    // errors are passed on without an outcome, and the caller's snapshot keeps its old cursor.
    if (error instanceof ConversationDomainError) return rejected(consumed(snapshot), event, error)
    throw error
  }
}

/** After it, the event counts as known. */
export function advanceReplayState(
  { cursor, recentEventIds }: ConversationReplayState,
  { eventId, sequence }: Pick<ConversationDomainEvent, 'eventId' | 'sequence'>,
): ConversationReplayState {
  // The cursor doesn't go back. A known id moves to the end instead of standing twice, and the
  // oldest ids are cut off at the front.
  return {
    cursor: Math.max(cursor, sequence),
    recentEventIds: [...recentEventIds.filter((id) => id !== eventId), eventId].slice(-MAX_RECENT_EVENT_IDS),
  }
}

/** Nobody can answer any more for a run that has ended. Answers the same snapshot when there is nothing to settle. */
export function settleApprovalsOfTerminalRuns(snapshot: ConversationSnapshot, time: number): ConversationSnapshot {
  const settled = new Map<ApprovalId, ConversationApproval>()
  for (const approval of snapshot.approvals.values()) {
    // An approval whose run isn't stored stays pending.
    const run = approval.status === 'pending' ? snapshot.runs.get(approval.runId) : undefined
    if (run && isTerminalRunStatus(run.status))
      settled.set(approval.id, settledApproval(approval, run.finishedAt, time))
  }
  if (settled.size === 0) return snapshot
  let { approvals } = snapshot
  // Each set answers a new map, so the result has to be carried on to the next one.
  for (const [id, approval] of settled) approvals = PersistentOverlayMap.set(approvals, id, approval)
  return { ...snapshot, approvals, timeline: settleApprovalItems(snapshot.timeline, settled) }
}

/** The same approval ends as the same object: a conversation that comes whole with each event brings it anew. */
const settledApprovals = new WeakMap<ConversationApproval, ConversationApproval>()

function settledApproval(
  approval: ConversationApproval,
  finishedAt: number | undefined,
  time: number,
): ConversationApproval {
  const known = settledApprovals.get(approval)
  // Without a finish time the first settlement stands: settled at 100, it keeps 100 when an event
  // at 120 comes by. With one, it is reused only if the times agree, so 80 replaces a remembered
  // 70.
  if (known && (finishedAt === undefined || known.resolvedAt === finishedAt)) return known
  const settledAt = finishedAt ?? time
  const settled: ConversationApproval = {
    ...approval,
    status: 'cancelled',
    resolvedAt: settledAt,
    updatedAt: settledAt,
  }
  settledApprovals.set(approval, settled)
  return settled
}

/**
 * Looks only at the head and answers the first fault found, or undefined. Both kinds of delivery
 * need a source sequence from 1 up, but a transient event must have exactly 0 as its sequence.
 */
function faultOf(
  { id }: ConversationSnapshot,
  { conversationId, eventId, sequence, sourceSequence, delivery }: ConversationDomainEvent,
): ConversationDomainError | undefined {
  if (conversationId !== id) {
    return new ConversationDomainError('foreign_conversation', `Event ${eventId} belongs to another conversation`)
  }
  if (!isPositiveInteger(sourceSequence)) {
    return new ConversationDomainError('invalid_sequence', 'Event source sequence must be a positive integer')
  }
  if (delivery === 'transient') {
    if (sequence === 0) return undefined
    return new ConversationDomainError('invalid_sequence', 'Transient events cannot carry a durable sequence')
  }
  if (isPositiveInteger(sequence)) return undefined
  return new ConversationDomainError('invalid_sequence', 'Event sequence must be a positive integer')
}

/**
 * The caller chooses the conversation, and thereby whether the event counts as consumed.
 */
function rejected(
  conversation: ConversationSnapshot,
  { eventId, type }: ConversationDomainEvent,
  { code, message }: ConversationDomainError,
): ConversationEventOutcome {
  const rejection = { eventId, type, code, message }
  return { conversation, disposition: 'rejected', appliedEventIds: [], rejections: [rejection] }
}

function isPositiveInteger(value: number): boolean {
  return Number.isInteger(value) && value >= 1
}
