/*
 * Converts a conversation snapshot into plain data and back. Encoding checks the snapshot first,
 * then turns its maps into arrays sorted by id. Decoding reads those arrays with the record
 * readers and the other fields with `remainder`, rebuilds the maps, and runs the same snapshot
 * check on the result. The order in which items are shown travels separately in `timelineOrder`.
 */
import {
  anyText,
  canonicalizeCheckpointJson,
  count,
  id,
  list,
  object,
  oneOf,
  optional,
  record,
  refuse,
  textList,
} from './checkpoint-kinds.ts'
import { activity, approval, artifact, participant, run, syncState, timelineItem } from './checkpoint-records.ts'
import { ConversationEventId, ConversationId, TimelineItemId } from './identifiers.ts'
import { assertValidConversationSnapshot } from './snapshot-check.ts'
import type {
  ConversationActivity,
  ConversationApproval,
  ConversationArtifact,
  ConversationParticipant,
  ConversationRun,
  ConversationSnapshot,
  ConversationTimelineItem,
} from './snapshot.ts'
import { compareIds } from './timeline-merge.ts'

/**
 * Compared exactly when decoding, so a checkpoint with another version is refused, not converted.
 */
const SCHEMA_VERSION = 'conversation-projection.v2'

/**
 * A conversation as plain data, which can be stored as JSON. Nothing in the application does so: it reads conversations
 * from the ledger.
 */
export interface ConversationCheckpoint {
  readonly schemaVersion: typeof SCHEMA_VERSION
  readonly conversation: Omit<ConversationSnapshot, keyof CheckpointRecords> & CheckpointRecords
  readonly window: CheckpointWindow
}

/**
 * The parts that are maps in a snapshot and arrays in a checkpoint. These keys are left out of the
 * type that `remainder` reads, so each part belongs to one of the two readers.
 */
export interface CheckpointRecords {
  readonly participants: readonly ConversationParticipant[]
  readonly activities: readonly ConversationActivity[]
  readonly runs: readonly ConversationRun[]
  readonly approvals: readonly ConversationApproval[]
  readonly artifacts: readonly ConversationArtifact[]
  readonly timeline: readonly ConversationTimelineItem[]
}

export interface CheckpointWindow {
  readonly droppedTimelineItems: number
}

export interface CheckpointedConversation {
  readonly conversation: ConversationSnapshot
  readonly window: CheckpointWindow
}

/**
 * The result shares most records with the snapshot, since just the containers and the activities
 * are copied. Changing a record in it would change the conversation too.
 */
export function encodeConversationCheckpoint({
  conversation,
  window: { droppedTimelineItems },
}: CheckpointedConversation): ConversationCheckpoint {
  assertValidConversationSnapshot(conversation)
  return {
    schemaVersion: SCHEMA_VERSION,
    conversation: {
      ...conversation,
      capabilities: [...conversation.capabilities],
      participants: sorted(conversation.participants),
      activities: sorted(conversation.activities).map((each) => {
        // Puts the keys of the metadata in a fixed order, so equal metadata gives equal text when
        // stored.
        const metadata = canonicalizeCheckpointJson(each.metadata, `activities.${each.id}.metadata`)
        return { ...each, metadata: object(metadata, 'metadata') as ConversationActivity['metadata'] }
      }),
      runs: sorted(conversation.runs),
      approvals: sorted(conversation.approvals),
      artifacts: sorted(conversation.artifacts),
      timeline: sorted(conversation.timeline),
      timelineOrder: [...conversation.timelineOrder],
      sync: { ...conversation.sync },
      replay: { ...conversation.replay, recentEventIds: [...conversation.replay.recentEventIds] },
    },
    window: { droppedTimelineItems },
  }
}

/** Refuses the whole checkpoint for its first fault, with a `ConversationCheckpointError` that names the place. */
export function decodeConversationCheckpoint(value: unknown): CheckpointedConversation {
  const checkpoint = object(value, 'checkpoint')
  if (checkpoint.schemaVersion !== SCHEMA_VERSION) refuse('checkpoint.schemaVersion', 'unsupported schema')
  const given = object(checkpoint.conversation, 'checkpoint.conversation')
  const { participants, activities, runs, approvals, artifacts, timeline } = records(given, 'checkpoint.conversation')
  // Only the shape matters here, and the result isn't used. `remainder` reads the contents later,
  // so a `replay` that is no object is told before a faulty title.
  object(given.replay, 'checkpoint.conversation.replay')
  const window = object(checkpoint.window, 'checkpoint.window')
  const conversation: ConversationSnapshot = {
    ...remainder(given, 'checkpoint.conversation'),
    participants: byId(participants),
    activities: byId(activities),
    runs: byId(runs),
    approvals: byId(approvals),
    artifacts: byId(artifacts),
    timeline: byId(timeline),
  }
  // The readers judge fields one at a time. This catches contradictions between them, such as a
  // timeline item missing from `timelineOrder`.
  assertValidConversationSnapshot(conversation)
  const droppedTimelineItems = count(window.droppedTimelineItems, 'checkpoint.window.droppedTimelineItems')
  return { conversation, window: { droppedTimelineItems } }
}

const records = record<CheckpointRecords>({
  participants: list(participant),
  activities: list(activity),
  runs: list(run),
  approvals: list(approval),
  artifacts: list(artifact),
  timeline: list(timelineItem),
})

const remainder = record<Omit<ConversationSnapshot, keyof CheckpointRecords>>({
  id: id(ConversationId),
  // A checkpoint without a kind is read as "ordinary". Any other kind, such as "group", is
  // refused.
  kind: (value, path) => optional(oneOf('ordinary'))(value, path) ?? 'ordinary',
  revision: count,
  title: anyText,
  capabilities: textList,
  timelineOrder: list(id(TimelineItemId)),
  sync: syncState,
  replay: record<ConversationSnapshot['replay']>({ cursor: count, recentEventIds: list(id(ConversationEventId)) }),
})

/**
 * Sorts a new array, so the map keeps its own order, and the result doesn't depend on when records
 * were added.
 */
function sorted<Id, Value extends { readonly id: string }>(map: ReadonlyMap<Id, Value>): Value[] {
  return [...map.values()].sort((left, right) => compareIds(left.id, right.id))
}

/**
 * If two records have the same id, the later one replaces the earlier.
 */
function byId<Id, Value extends { readonly id: Id }>(values: readonly Value[]): Map<Id, Value> {
  return new Map(values.map((value) => [value.id, value]))
}
