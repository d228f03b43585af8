/*
 * Wraps the whole snapshot in one event for an update of the projection, and tells which updates
 * may have changed the conversation's files. Both go by the kind of the update, and `record` is
 * the one that counts as durable.
 */
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { ConversationDomainEvent } from '../../conversation/domain/events.ts'
import { ConversationEventId } from '../../conversation/domain/identifiers.ts'
import type { ConversationSnapshot } from '../../conversation/domain/snapshot.ts'
import type { DurableProjectionUpdate } from '../../conversation/ledger/durable-projection.ts'

export type ConversationSnapshotReplacedEvent = Extract<
  ConversationDomainEvent,
  { type: 'conversation.snapshot.replaced' }
>

export interface SnapshotChange {
  kind: DurableProjectionUpdate['kind']
  /**
   * Gives the event its time. Without it the last sync counts, and failing that `updatedAt`.
   */
  record?: ProductLedgerRecord
}

/** Tells of any change by the whole conversation. Only what the ledger has brought is told again after an outage. */
export function snapshotReplacedEvent(
  snapshot: ConversationSnapshot,
  { kind, record }: SnapshotChange,
  updatedAt: string,
): ConversationSnapshotReplacedEvent {
  const { id: conversationId, replay, sync } = snapshot
  const { cursor: snapshotCursor, recentEventIds } = replay
  const isDurable = kind === 'record'
  // At cursor 7 a record gets sequence 7 and any other kind 0, both with source sequence 7; at
  // cursor 0 the source sequence is raised to 1. Updates of the same kind at the same cursor share
  // an event id.
  return {
    eventId: ConversationEventId(`rust:${kind}:${conversationId}:${snapshotCursor}`),
    conversationId,
    type: 'conversation.snapshot.replaced',
    sequence: isDurable ? snapshotCursor : 0,
    sourceSequence: Math.max(1, snapshotCursor),
    delivery: isDurable ? 'durable' : 'transient',
    occurredAt: record ? Date.parse(record.occurred_at) : (sync.lastSyncedAt ?? Date.parse(updatedAt)),
    payload: { snapshot, snapshotCursor, recentEventIds },
  }
}

/** Whether the files that belong to the conversation may be others now. */
export function isFileSourceChange(update: DurableProjectionUpdate): boolean {
  // A snapshot doesn't say what differs, so it counts as a change.
  if (update.kind === 'snapshot') return true
  if (update.kind !== 'record') return false
  const { payload } = update.record
  return (
    update.change.artifactPresentation?.phase === 'committed' ||
    (payload.kind === 'domain_event' && FILE_EVENTS.has(payload.event_type))
  )
}

const FILE_EVENTS: ReadonlySet<string> = new Set([
  'message_committed',
  'message_retracted',
  'context_branch_activated',
  'artifact_version_committed',
  'artifact_archived',
  'artifact_restored',
  'artifact_deleted',
  'tool_invocation_succeeded',
])
