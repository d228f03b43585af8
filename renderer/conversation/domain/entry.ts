import type { ActivityId, ApprovalId, ParticipantId, RunId } from './identifiers.ts'
import type { ShownExtras } from './message-extras.ts'
import type {
  ActivityKind,
  ApprovalOperation,
  AskedLeave,
  ContextCompaction,
  ConversationApproval,
  ConversationArtifact,
  ConversationInteraction,
  ConversationParticipant,
  ConversationSnapshot,
  InterSessionOrigin,
  OperationToolSelection,
  RunFailure,
  RunStatus,
  RunWaitReason,
  SourceChannel,
  TimelineAttachment,
  TimelineItemKind,
  TimelineItemStatus,
  TimelineToolCall,
} from './snapshot.ts'

/** One row of a conversation with all that a screen shows of it. Absent members are left out, never empty. */
export interface ConversationEntry extends ShownExtras {
  readonly id: string
  /** The user's own message, which the agent hasn't confirmed yet. */
  readonly localSubmission?: boolean
  readonly messageId?: string
  readonly turnId?: string
  readonly clientMessageId?: string
  readonly kind: TimelineItemKind
  readonly status: TimelineItemStatus
  readonly text: string
  readonly operationToolSelection?: OperationToolSelection
  readonly sourceChannel?: SourceChannel
  readonly tool?: TimelineToolCall
  readonly interaction?: ConversationInteraction
  readonly contextCompaction?: ContextCompaction
  readonly interSessionOrigin?: InterSessionOrigin
  readonly participantId?: ParticipantId
  readonly participantName: string
  readonly participantAvatar?: string
  /** Of a text that is shown in place of the name. */
  readonly participantNameKey?: string
  readonly participantKind: ConversationParticipant['kind']
  /** Somebody with whom the conversation was shared. */
  readonly isMember?: boolean
  readonly runId?: RunId
  readonly runStatus?: RunStatus
  readonly runAttempt?: number
  readonly runWaitReason?: RunWaitReason
  readonly runFailure?: RunFailure
  readonly runSourceMessageId?: string
  readonly runRetry?: RunRetry
  readonly runRecovery?: RunRecovery
  readonly approvalId?: ApprovalId
  readonly approvalStatus?: ConversationApproval['status']
  readonly approvalKind?: ConversationApproval['kind']
  readonly approvalResponseMode?: ConversationApproval['responseMode']
  readonly approvalTitle?: string
  readonly approvalOperation?: ApprovalOperation
  readonly approvalLeave?: AskedLeave
  readonly approvalInputLabel?: string
  readonly approvalExpiresAt?: number
  readonly approvalChoices: readonly string[]
  /** What a tool has produced. */
  readonly toolOutputArtifacts?: readonly ConversationEntryArtifact[]
  readonly artifacts: readonly ConversationEntryArtifact[]
  readonly attachments?: readonly TimelineAttachment[]
  readonly activityId?: ActivityId
  readonly activityKind?: ActivityKind
  readonly systemNotice?: SystemNotice
  readonly subagentCluster?: SubagentCluster
  /** The parts of a row that was joined from several. */
  readonly blocks?: readonly ConversationEntry[]
  readonly occurredAt: number
  readonly updatedAt: number
}

export type SystemNotice =
  | 'run.failed'
  | 'run.interrupted'
  | 'run.cancelling'
  | 'conversation.recalled'
  | 'conversation.recalling'

export type ConversationEntryArtifact = Omit<ConversationArtifact, 'activityId' | 'updatedAt'>

/** A failed attempt will be repeated. */
export interface RunRetry {
  readonly nextAttempt: number
  readonly failure?: RunFailure
  readonly retryAt?: number
}

/** The run goes on once the user has repeated what it depends on. */
export interface RunRecovery {
  readonly action: 'retry_dependency'
  readonly code?: string
}

/** Sub-agents that work on parts of one request. */
export interface SubagentCluster {
  readonly activityId: ActivityId
  readonly tasks: readonly SubagentClusterTask[]
  readonly completedCount: number
  readonly totalCount: number
}

export interface SubagentClusterTask {
  readonly activityId: ActivityId
  readonly runId?: RunId
  readonly participantId?: ParticipantId
  readonly subagentId?: string
  readonly name: string
  readonly avatar?: string
  readonly goal: string
  readonly model?: string
  readonly status: RunStatus
  /** From 0 to 100. */
  readonly progress: number
  readonly taskIndex: number
  readonly taskCount: number
  readonly updatedAt: number
}

/** A message on its way, as the conversation shows it meanwhile. */
export interface PendingOutbound {
  readonly entry: ConversationEntry
}

export type ParticipantPresentation = Pick<
  ConversationEntry,
  'participantName' | 'participantAvatar' | 'participantNameKey' | 'participantKind' | 'isMember'
>

/**
 * By this an entry is known for as long as it shows. A step that comes before the agent's first word gets another id with
 * that.
 */
export function lastingIdOf({ id, runId, tool }: ConversationEntry): string {
  return runId && tool?.toolCallId ? `${runId}:${tool.toolCallId}` : id
}

/** How an entry names its author, who may be unknown. */
export function presentParticipant(
  { participants }: Pick<ConversationSnapshot, 'participants'>,
  id: ParticipantId | undefined,
): ParticipantPresentation {
  const participant = id && participants.get(id)
  if (!participant) {
    return {
      participantName: '',
      participantNameKey: 'desktop.vnext.conversation.unknownParticipant',
      participantKind: 'system',
    }
  }
  const { displayName, kind, avatar } = participant
  return {
    participantName: displayName,
    participantKind: kind,
    // Whoever has begun the conversation is the first to take part.
    ...(kind === 'user' &&
      participant !== participants.values().find((each) => each.kind === 'user') && { isMember: true }),
    ...(avatar !== undefined && { participantAvatar: avatar }),
  }
}
