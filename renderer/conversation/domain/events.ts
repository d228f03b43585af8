import type { ActivityId, ApprovalId, ConversationEventId, ConversationId, RunId } from './identifiers.ts'
import type {
  ActivityStatus,
  ApprovalStatus,
  ConversationActivity,
  ConversationApproval,
  ConversationArtifact,
  ConversationParticipant,
  ConversationRun,
  ConversationSnapshot,
  ConversationTimelineItem,
  RunFailure,
  RunStatus,
  SyncStatus,
} from './snapshot.ts'

/**
 * One change to one conversation. In the application only "conversation.snapshot.replaced" comes, since
 * `RuntimeConversationSession` tells of any change by the whole conversation. The other types are for owners that tell of
 * each change by itself.
 */
export type ConversationDomainEvent = {
  [Type in keyof ConversationEventPayloads]: ConversationEventHead & {
    readonly type: Type
    readonly payload: ConversationEventPayloads[Type]
  }
}[keyof ConversationEventPayloads]

export interface ConversationEventHead {
  readonly eventId: ConversationEventId
  readonly conversationId: ConversationId
  /** The place of a durable event in the order of events; 0 for transient ones, which are never replayed. */
  readonly sequence: number
  /** The place of the owner's change that the event reflects. */
  readonly sourceSequence: number
  readonly delivery: 'durable' | 'transient'
  readonly occurredAt: number
}

export interface ConversationEventPayloads {
  'conversation.metadata.updated': { title?: string; capabilities?: readonly string[] }
  'conversation.snapshot.replaced': {
    snapshot: ConversationSnapshot
    snapshotCursor: number
    recentEventIds: readonly ConversationEventId[]
    run?: ConversationRun
    item?: ConversationTimelineItem
  }
  'participant.upserted': { participant: ConversationParticipant }
  'activity.upserted': { activity: ConversationActivity }
  'activity.status.changed': { activityId: ActivityId; status: ActivityStatus }
  'run.upserted': { run: ConversationRun }
  'run.status.changed': {
    runId: RunId
    status: RunStatus
    errorCode?: string
    failure?: RunFailure
    finishedAt?: number
  }
  'run.output.observed': ObservedOutput
  'approval.requested': {
    approval: ConversationApproval
    item: ConversationTimelineItem
    run?: ConversationRun
  }
  'approval.status.changed': { approvalId: ApprovalId; status: ApprovalStatus; resolvedAt?: number }
  'artifact.upserted': { artifact: ConversationArtifact }
  'timeline.item.upserted': { item: ConversationTimelineItem }
  'sync.status.changed': { status: SyncStatus; cursor: number; errorCode?: string }
  'owner.event.observed': unknown
}

/** Something that a run has said, as a whole or in pieces. */
export interface ObservedOutput {
  item: ConversationTimelineItem
  run?: ConversationRun
  /** Leaves a run alone that is known already. */
  runMode?: 'ensure'
  activity?: ConversationActivity
  activities?: readonly ConversationActivity[]
  artifacts?: readonly ConversationArtifact[]
  transcriptVisibility?: 'internal'
  alreadyStreamed?: boolean
  messagePhase?: 'interim' | 'delta' | 'complete'
  responsePreviewed?: boolean
  stream?: OutputStream
  /** Anything else than "append" replaces the text. */
  textMode?: string
}

export interface OutputStream {
  id: string
  mode: string
  offset?: number
  recovery?: boolean
}
