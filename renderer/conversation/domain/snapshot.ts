import type {
  AskedActionDocument,
  AskedTaskDocument,
  LastingLeaveDocument,
  LeaveQuestion,
} from '@quillstead/types/interaction-documents'
import type { ContentRef } from '@quillstead/types/product-record'
import type {
  ActivityId,
  ApprovalId,
  ArtifactId,
  ConversationEventId,
  ConversationId,
  InteractionRequestId,
  ParticipantId,
  RunId,
  TimelineItemId,
} from './identifiers.ts'
import type { ShownExtras } from './message-extras.ts'
import { isTerminalRunStatus, type RunStatus, type RunWaitReason, type TimelineItemStatus } from './status-tests.ts'

export type { RunStatus, RunWaitReason, TimelineItemStatus }

/**
 * One conversation as the page sees it. Nothing in it ever changes: each change makes a new snapshot, which shares with
 * the old one whatever stayed the same.
 */
export interface ConversationSnapshot {
  readonly id: ConversationId
  readonly kind: 'ordinary'
  /** Grows with every event. */
  readonly revision: number
  readonly title: string
  readonly capabilities: readonly string[]
  readonly participants: ReadonlyMap<ParticipantId, ConversationParticipant>
  readonly activities: ReadonlyMap<ActivityId, ConversationActivity>
  readonly runs: ReadonlyMap<RunId, ConversationRun>
  readonly approvals: ReadonlyMap<ApprovalId, ConversationApproval>
  readonly artifacts: ReadonlyMap<ArtifactId, ConversationArtifact>
  readonly timeline: ReadonlyMap<TimelineItemId, ConversationTimelineItem>
  readonly timelineOrder: readonly TimelineItemId[]
  readonly sync: ConversationSyncState
  readonly replay: ConversationReplayState
}

export type JsonValue = null | string | boolean | number | readonly JsonValue[] | { readonly [key: string]: JsonValue }

/** Times are milliseconds since the epoch, here and below. */
export interface ConversationParticipant {
  readonly id: ParticipantId
  readonly kind: 'user' | 'agent' | 'system'
  readonly displayName: string
  readonly avatar?: string
  /** Where the participant's runs are carried out. */
  readonly executionScopeKey: string
  readonly capabilities: readonly string[]
  /** False once the participant has left. */
  readonly active: boolean
  readonly updatedAt: number
}

export type ActivityKind = 'chat' | 'automation' | 'delegation' | 'maintenance' | 'mission' | 'coordination'

export type ActivityStatus =
  | 'pending'
  | 'planning'
  | 'waiting'
  | 'waiting_approval'
  | 'running'
  | 'partial'
  | 'blocked'
  | 'cancelling'
  | 'cancelled'
  | 'completed'
  | 'failed'
  | 'interrupted'

export interface ConversationActivity {
  readonly id: ActivityId
  readonly kind: ActivityKind
  readonly status: ActivityStatus
  readonly title: string
  readonly ownerParticipantId?: ParticipantId
  readonly parentActivityId?: ActivityId
  /** Keys come in snake_case or camelCase, as their producer wrote them. */
  readonly metadata: Readonly<Record<string, JsonValue>>
  readonly updatedAt: number
}

/** One attempt of an agent to do something. */
export interface ConversationRun {
  readonly id: RunId
  readonly turnId?: string
  readonly sourceMessageId?: string
  readonly context: RunContext
  readonly status: RunStatus
  readonly wait?: RunWait
  readonly attempt: number
  /** Of a failed run only. */
  readonly failure?: RunFailure
  readonly errorCode?: string
  readonly startedAt?: number
  readonly finishedAt?: number
  readonly updatedAt: number
}

export interface RunContext {
  readonly conversationId: ConversationId
  readonly participantId: ParticipantId
  readonly activityId?: ActivityId
  readonly activityKind: ActivityKind
  readonly executionScopeKey: string
  /** The run that gave this one its work. */
  readonly parentRunId?: RunId
  readonly delegationId?: string
}

export interface RunWait {
  readonly reason: RunWaitReason
  readonly recoveryErrorCode?: string
  readonly interactionId?: string
  readonly invocationId?: string
  readonly childActivityId?: string
  readonly delegationGroupId?: string
  /** A failed attempt isn't repeated before. */
  readonly resumeNotBefore?: number
  readonly nextAttempt?: number
  readonly failure?: RunFailure
}

export interface RunFailure {
  readonly code: string
  readonly category: string
  /** May be shown to the user. */
  readonly safeMessage: string
  readonly retryable: boolean
  readonly dependencyRef?: string
  readonly diagnosticRef?: string
  readonly ledgerRecordId: string
  readonly correlationId: string
  /** In decimal digits. */
  readonly conversationSequence: string
}

export type ApprovalStatus = 'pending' | 'approved' | 'rejected' | 'expired' | 'cancelled'

/** A question that holds up a run until the user has answered. */
export interface ConversationApproval {
  readonly id: ApprovalId
  readonly kind: 'approval' | 'clarify' | 'secret' | 'sudo'
  readonly responseMode: 'choice' | 'decision' | 'secret' | 'text'
  readonly runId: RunId
  readonly activityId?: ActivityId
  readonly requestedBy: ParticipantId
  readonly status: ApprovalStatus
  readonly title?: string
  readonly prompt: string
  readonly operation?: ApprovalOperation
  readonly leave?: AskedLeave
  /** Such as "once", "session" and "deny". */
  readonly choices: readonly string[]
  readonly inputLabel?: string
  readonly expiresAt?: number
  readonly resolvedAt?: number
  readonly updatedAt: number
}

/** What exactly the agent wants leave for, as far as its device tells. */
export interface AskedLeave {
  readonly question?: LeaveQuestion
  /** All of it reaches the site that it leads to. */
  readonly address?: string
  /** The model that would cost the user money, and who gets it. */
  readonly paidTo?: string
  /** What it would do in another program or on a page. */
  readonly action?: AskedActionDocument
  /** What it would do by itself at set times. */
  readonly task?: AskedTaskDocument
  /** What a "yes" for the whole conversation counts for. */
  readonly lasting?: LastingLeaveDocument
}

export interface ApprovalOperation {
  readonly tool?: string
  readonly detail: string
  readonly detailMode: 'code' | 'text'
  /** What it is for, in the agent's own words, which may be wrong. */
  readonly purpose?: string
}

export interface ConversationArtifact {
  readonly id: ArtifactId
  readonly name: string
  readonly semanticKind?: string
  /** A path or an address. */
  readonly source?: string
  readonly links?: { readonly assets: readonly string[]; readonly thumbnail?: string }
  /** Shared by all records of the same thing, such as one file of a workspace. */
  readonly canonicalIdentity?: string
  readonly provenance?: ArtifactProvenance
  /** Handed on as it is to whoever shows a preview. */
  readonly previewDescriptor?: unknown
  readonly mediaType: string
  readonly availability: 'available' | 'missing' | 'unknown'
  /** What there is of a note that the agent is still writing. */
  readonly draftText?: string
  readonly runId?: RunId
  readonly activityId?: ActivityId
  readonly updatedAt: number
}

export interface ArtifactProvenance {
  readonly sourceKind?: string
  readonly sourceUrl?: string
  readonly materializedFrom?: string
  readonly toolName?: string
}

export type TimelineItemKind =
  | 'message'
  /** A message that came from another conversation. */
  | 'coordination'
  | 'reasoning'
  | 'status'
  | 'tool'
  | 'approval'
  | 'interaction'
  | 'artifact'
  | 'activity'
  | 'system'

/** One row of the conversation. */
export interface ConversationTimelineItem extends ShownExtras {
  readonly id: TimelineItemId
  /** The parts of one message of the agent share it. */
  readonly messageId?: string
  readonly turnId?: string
  /** By which the page that sent a message knows it. */
  readonly clientMessageId?: string
  readonly kind: TimelineItemKind
  readonly status: TimelineItemStatus
  readonly participantId?: ParticipantId
  readonly activityId?: ActivityId
  readonly runId?: RunId
  readonly approvalId?: ApprovalId
  /** Of items of the kind "interaction" only, and always. */
  readonly interaction?: ConversationInteraction
  readonly artifactIds: readonly ArtifactId[]
  /** Absent rather than empty. */
  readonly attachments?: readonly TimelineAttachment[]
  readonly operationToolSelection?: OperationToolSelection
  readonly text: string
  readonly tool?: TimelineToolCall
  readonly systemEvent?: 'conversation.recalled'
  readonly contextCompaction?: ContextCompaction
  /** An answer that shows before its run has ended. */
  readonly provisional?: boolean
  readonly interSessionOrigin?: InterSessionOrigin
  /** The messaging channel by which a message came. */
  readonly sourceChannel?: SourceChannel
  /** Sorts the timeline, then the time does. */
  readonly order: number
  readonly occurredAt: number
  readonly updatedAt: number
}

export interface TimelineToolCall {
  readonly name: string
  readonly toolCallId?: string
  /** The name by which the agent called the tool, when it is another one. */
  readonly presentationAlias?: string
  /** What came of the call isn't settled yet. */
  readonly runtimeStatus?: 'awaiting' | 'reconciling' | 'result_unknown'
  readonly invocationId?: string
  /** The activity that the call began. */
  readonly dispatchActivityId?: string
  readonly subagentId?: string
  readonly delegateCallId?: string
  readonly subagentTaskIndex?: number
  readonly subagentTaskCount?: number
  readonly detail?: string
  readonly summary?: string
  readonly resultText?: string
  readonly errorCode?: string
  readonly inlineDiff?: string
  readonly result?: JsonValue
  readonly arguments?: Readonly<Record<string, JsonValue>>
  readonly duration?: number
  readonly error?: boolean
  readonly targetConversationId?: string
}

export interface TimelineAttachment {
  readonly name: string
  readonly contentRef?: ContentRef
  readonly messageId?: string
  readonly path?: string
  readonly mediaType?: string
  readonly size?: number
  readonly kind: 'image' | 'file'
}

/** A question with given answers. */
export interface ConversationInteraction {
  readonly id: InteractionRequestId
  readonly type: 'single_select' | 'multi_select' | 'confirm' | 'authorize' | 'text_input'
  readonly status: 'pending' | 'submitted' | 'cancelled' | 'timeout' | 'skipped'
  readonly title: string
  readonly description?: string
  readonly options: readonly InteractionOption[]
  readonly selectedOptions: readonly string[]
  readonly timeoutSeconds: number
  readonly remainingSeconds: number
  readonly allowCancel: boolean
  readonly allowSkip: boolean
  readonly allowOther: boolean
  readonly minSelections?: number
  readonly maxSelections?: number
  readonly textInput?: InteractionTextInput
}

export interface InteractionOption {
  readonly id: string
  readonly value: string
  readonly label: string
  readonly description?: string
  readonly selected?: boolean
  readonly disabled?: boolean
}

export interface InteractionTextInput {
  readonly placeholder?: string
  readonly maxLength?: number
  readonly minLength?: number
  readonly rows?: number
  readonly multiline?: boolean
  readonly required?: boolean
  readonly defaultValue?: string
}

export type ContextCompactionStatus =
  | 'running'
  | 'succeeded'
  | 'failed_continued'
  | 'retry_scheduled'
  | 'failed_stopped'
  | 'indeterminate'
  | 'interrupted'

/** The agent's memory of the conversation was condensed. Counts are in decimal digits. */
export interface ContextCompaction {
  readonly invocationId: string
  readonly status: ContextCompactionStatus
  readonly loopIteration: number
  readonly modelRouteRef?: string
  readonly inputTokensBefore?: string
  readonly inputTokensAfter?: string
  readonly summarizedRecordCount?: string
  readonly retainedRecordCount?: string
  readonly errorCode?: string
}

export interface OperationToolSelection {
  readonly kind: 'browser' | 'computer_use' | 'unknown'
  readonly label: string
  readonly toolset: string
}

export interface InterSessionOrigin {
  readonly mailboxMessageId: string
  readonly sourceConversationId: string
}

export interface SourceChannel {
  readonly provider: string
  /** Who has written there: several people may write in one conversation. */
  readonly sender?: string
}

export type SyncStatus = 'idle' | 'syncing' | 'live' | 'offline' | 'recovering' | 'failed'

export interface ConversationSyncState {
  readonly status: SyncStatus
  /** The owner's position that the snapshot reflects. */
  readonly cursor: number
  readonly lastSyncedAt?: number
  readonly errorCode?: string
}

/** By which an event that comes twice is told. */
export interface ConversationReplayState {
  readonly cursor: number
  readonly recentEventIds: readonly ConversationEventId[]
}

export function createEmptyConversationSnapshot(id: ConversationId, title = ''): ConversationSnapshot {
  return {
    id,
    kind: 'ordinary',
    revision: 0,
    title,
    capabilities: [],
    participants: new Map(),
    activities: new Map(),
    runs: new Map(),
    approvals: new Map(),
    artifacts: new Map(),
    timeline: new Map(),
    timelineOrder: [],
    sync: { status: 'idle', cursor: 0 },
    replay: { cursor: 0, recentEventIds: [] },
  }
}

/** In the order in which they are shown. */
export function orderedTimelineItems({ timeline, timelineOrder }: ConversationSnapshot): ConversationTimelineItem[] {
  const items = timelineOrder.map((id) => timeline.get(id)).filter((item) => item !== undefined)
  return items.sort((a, b) => a.order - b.order || a.occurredAt - b.occurredAt)
}

export function listNonTerminalRuns({ runs }: Pick<ConversationSnapshot, 'runs'>): ConversationRun[] {
  return [...runs.values()].filter(({ status }) => !isTerminalRunStatus(status))
}
