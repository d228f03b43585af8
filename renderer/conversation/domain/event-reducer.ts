/*
 * Computes the next conversation from the current one and an event, without changing either. A
 * replacement takes a path of its own; other events yield only the members that change, which are
 * laid over the old snapshot while the rest is shared. References and status transitions are
 * checked against the state built so far, so records that arrive together are stored in the order
 * in which they depend on each other. An error thrown midway leaves the old snapshot as it was.
 */
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { ConversationDomainError } from './errors.ts'
import type { ConversationDomainEvent, ConversationEventPayloads } from './events.ts'
import { observeOutput, storeActivity } from './observed-output.ts'
import { PersistentOverlayMap } from './overlay-map.ts'
import {
  requireApprovalReferences,
  requireArtifactReferences,
  requireItemReferences,
  requireRunReferences,
} from './references.ts'
import type { ConversationRun, ConversationSnapshot, ConversationTimelineItem } from './snapshot.ts'
import { isTerminalRunStatus } from './status-tests.ts'
import { mergeTimelineItem, placeItem, settleApprovalItems } from './timeline-merge.ts'
import {
  canTransitionActivityStatus,
  canTransitionApprovalStatus,
  canTransitionRunStatus,
  canTransitionSyncStatus,
  requireTransition,
} from './transitions.ts'

/**
 * Answers a map with the entry in it and leaves the given one alone, so earlier snapshots stay
 * valid.
 */
const { set } = PersistentOverlayMap

/**
 * The conversation after an event. Fails with a `ConversationDomainError` when the event doesn't fit. Whether it comes
 * twice or too late isn't looked at here. The application only replaces whole conversations (see `events.ts`).
 */
export function applyConversationEvent(
  snapshot: ConversationSnapshot,
  event: ConversationDomainEvent,
): ConversationSnapshot {
  if (event.type === 'conversation.snapshot.replaced') return replaceSnapshot(snapshot, event.payload)
  // The revision comes last, so it goes up by one even if there are no changes, or if the changes
  // contain a whole snapshot with the old revision.
  return { ...snapshot, ...changesOf(snapshot, event), revision: snapshot.revision + 1 }
}

function replaceSnapshot(
  current: ConversationSnapshot,
  { snapshot, snapshotCursor, recentEventIds, run, item }: ConversationEventPayloads['conversation.snapshot.replaced'],
): ConversationSnapshot {
  if (snapshot.id !== current.id) {
    const message = `Replacement snapshot ${snapshot.id} belongs to another conversation`
    throw new ConversationDomainError('foreign_conversation', message)
  }
  // With revisions 3 and 10 the result is 11, so a replacement from behind doesn't turn the count
  // back. The replay state comes from the event and not from the snapshot in it.
  let next: ConversationSnapshot = {
    ...snapshot,
    revision: Math.max(snapshot.revision, current.revision) + 1,
    replay: { cursor: snapshotCursor, recentEventIds },
  }
  // Before the item, which may refer to this run.
  if (run) {
    requireRunReferences(next, run)
    next = { ...next, runs: set(next.runs, run.id, run) }
  }
  if (item) {
    requireItemReferences(next, item)
    next = { ...next, ...placeItem(next, item) }
  }
  return next
}

function changesOf(
  snapshot: ConversationSnapshot,
  { type, payload, occurredAt, delivery }: Exclude<ConversationDomainEvent, { type: 'conversation.snapshot.replaced' }>,
): Partial<ConversationSnapshot> {
  const { participants, activities, runs, approvals, artifacts, timeline, sync } = snapshot
  const isTransient = delivery === 'transient'
  switch (type) {
    case 'conversation.metadata.updated':
      // An absent title would otherwise be spread over the stored one as undefined.
      return withoutAbsent({ title: payload.title, capabilities: payload.capabilities })
    case 'participant.upserted':
      return { participants: set(participants, payload.participant.id, payload.participant) }
    case 'activity.upserted':
      return { activities: storeActivity(snapshot, payload.activity) }
    case 'activity.status.changed': {
      const { activityId: id, status } = payload
      const activity = requireRecord(activities, id, 'Activity')
      requireTransition(canTransitionActivityStatus, `Activity ${id}`, activity.status, status)
      return { activities: set(activities, id, { ...activity, status, updatedAt: occurredAt }) }
    }
    case 'run.upserted': {
      requireRunReferences(snapshot, payload.run)
      const stored = runs.get(payload.run.id)
      // Transient news may arrive after the run has ended and is dropped quietly. A durable event
      // goes on to the check of the transition, which throws if the run would be reopened.
      if (isTransient && stored && isTerminalRunStatus(stored.status)) return {}
      return { runs: replaceRun(runs, payload.run) }
    }
    case 'run.status.changed': {
      const { runId: id, status, errorCode, finishedAt } = payload
      const stored = requireRecord(runs, id, 'Run')
      requireTransition(canTransitionRunStatus, `Run ${id}`, stored.status, status)
      const failure = status === 'failed' ? payload.failure : undefined
      // Error code, finish time and failure are taken from the event even when absent, so stale
      // ones disappear: a stored error code is gone after a change that brings none.
      const run = { ...stored, status, errorCode, finishedAt, failure, updatedAt: occurredAt }
      return { runs: set(runs, id, withoutAbsent<ConversationRun>(run)) }
    }
    case 'run.output.observed':
      return observeOutput(snapshot, payload, isTransient)
    case 'approval.requested': {
      const { approval, item, run } = payload
      let next = snapshot
      if (run) {
        requireRunReferences(next, run)
        // The approval and its row are checked against this snapshot, so they may name a run that
        // comes in the same event.
        next = { ...next, runs: replaceRun(runs, run) }
      }
      requireApprovalReferences(next, approval)
      next = { ...next, approvals: set(approvals, approval.id, approval) }
      return { ...next, ...storeItem(next, item, isTransient) }
    }
    case 'approval.status.changed': {
      const { approvalId: id, status, resolvedAt } = payload
      const stored = requireRecord(approvals, id, 'Approval')
      requireTransition(canTransitionApprovalStatus, `Approval ${id}`, stored.status, status)
      const approval = withoutAbsent({ ...stored, status, resolvedAt, updatedAt: occurredAt })
      // Approval and rows change together, or a row would still ask a question that has been
      // settled.
      return {
        approvals: set(approvals, id, approval),
        timeline: settleApprovalItems(timeline, new Map([[id, approval]])),
      }
    }
    case 'artifact.upserted':
      requireArtifactReferences(snapshot, payload.artifact)
      return { artifacts: set(artifacts, payload.artifact.id, payload.artifact) }
    case 'timeline.item.upserted':
      return storeItem(snapshot, payload.item, isTransient)
    case 'sync.status.changed': {
      const { status, cursor, errorCode } = payload
      requireTransition(canTransitionSyncStatus, 'Sync', sync.status, status)
      // Any other status keeps the last live time: live at 50 and offline at 60 gives 50.
      const lastSyncedAt = status === 'live' ? occurredAt : sync.lastSyncedAt
      return { sync: withoutAbsent({ status, cursor, errorCode, lastSyncedAt }) }
    }
    // Changes nothing but the revision.
    case 'owner.event.observed':
      return {}
  }
}

function requireRecord<Id extends string, Value>(records: ReadonlyMap<Id, Value>, id: Id, label: string): Value {
  const record = records.get(id)
  if (!record) throw new ConversationDomainError('missing_entity', `${label} ${id} does not exist`)
  return record
}

/**
 * A run that isn't known yet may come in with any status; only a stored one restricts what can
 * follow. The new record replaces the old one whole.
 */
function replaceRun(runs: ConversationSnapshot['runs'], run: ConversationRun): ConversationSnapshot['runs'] {
  const stored = runs.get(run.id)
  if (stored) requireTransition(canTransitionRunStatus, `Run ${run.id}`, stored.status, run.status)
  return set(runs, run.id, run)
}

/**
 * Checks the references first, then merges the item with its stored version, if there is one, and
 * last gives it a place. A known item keeps its place, and a transient version can't overrule all
 * that is stored.
 */
function storeItem(
  snapshot: ConversationSnapshot,
  item: ConversationTimelineItem,
  isTransient: boolean,
): Pick<ConversationSnapshot, 'timeline' | 'timelineOrder'> {
  requireItemReferences(snapshot, item)
  return placeItem(snapshot, mergeTimelineItem(snapshot.timeline.get(item.id), item, isTransient))
}
