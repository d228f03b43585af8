import { create } from '@bufbuild/protobuf'
import {
  type ContentRef,
  ErrorCode,
  type ErrorInfo,
  type InteractionId,
  type InvocationId,
} from '@quillstead/agent-protocol/common'
import type {
  MessageAccepted,
  MessageCommitted,
  MessagePartiallyCommitted,
} from '@quillstead/agent-protocol/conversation_records'
import type { LedgerRecord } from '@quillstead/agent-protocol/records'
import { RunWaitReason } from '@quillstead/agent-protocol/run_records'
import {
  ActivityStatus,
  DelegationOriginSchema,
  MessageStatus,
  type ProjectedActivity,
  ProjectedActivitySchema,
  type ProjectedContextCompaction,
  type ProjectedInteraction,
  ProjectedInteractionSchema,
  type ProjectedMessage,
  ProjectedMessageSchema,
  type ProjectedRun,
  ProjectedRunSchema,
  type ProjectedToolInvocation,
  ProjectedToolInvocationSchema,
  type RunFailure,
  RunFailureSchema,
  RunStatus,
  ToolInvocationStatus,
} from '@quillstead/agent-protocol/runtime'
import type { ApprovalDecision } from '@quillstead/agent-protocol/tool_records'
import { foldCompactions } from './compactions.ts'

/**
 * What the events of a run come to. Pages come to the same when they watch the run from its start. Never changed, since
 * replies may still be on their way when the next event is folded in.
 */
export interface RunHistory {
  readonly run: ProjectedRun
  readonly activity: ProjectedActivity
  /** The user's, unless the run repeats an earlier one, then the agent's. */
  readonly messages: readonly PlacedMessage[]
  readonly toolCalls: readonly ProjectedToolInvocation[]
  /** How often the conversation had to be condensed meanwhile. */
  readonly compactions: readonly ProjectedContextCompaction[]
  /** Questions without an answer. */
  readonly pending: readonly ProjectedInteraction[]
  /** By call. */
  readonly answers: ReadonlyMap<string, ApprovalDecision | ContentRef>
  /** What its models have read and written. */
  readonly tokens: number
}

export interface PlacedMessage {
  seq: bigint
  message: ProjectedMessage
}

export const NO_HISTORY: RunHistory = {
  run: create(ProjectedRunSchema),
  activity: create(ProjectedActivitySchema),
  messages: [],
  toolCalls: [],
  compactions: [],
  pending: [],
  answers: new Map(),
  tokens: 0,
}

export function isOpenRun(status: RunStatus): boolean {
  return status <= RunStatus.CANCELLING
}

export function isOpenCall(status: ToolInvocationStatus): boolean {
  return status <= ToolInvocationStatus.WAITING
}

export function fold(history: RunHistory, record: LedgerRecord): RunHistory {
  return foldEvent({ ...history, compactions: foldCompactions(history.compactions, record) }, record)
}

function foldEvent(history: RunHistory, record: LedgerRecord): RunHistory {
  const { run, activity, toolCalls } = history
  const at = record.occurredAt
  if (record.payload.case !== 'domainEvent') return history
  const { event } = record.payload.value

  const progress = (state: Partial<ProjectedRun>): RunHistory => ({ ...history, run: { ...run, ...NO_WAIT, ...state } })
  const endRun = (status: RunStatus): RunHistory => progress({ status, finishedAt: at })
  const endActivity = (status: ActivityStatus): RunHistory => ({
    ...history,
    activity: { ...activity, status, finishedAt: at },
  })
  const updateCall = (id: InvocationId | undefined, state: Partial<ProjectedToolInvocation>): RunHistory => ({
    ...history,
    toolCalls: toolCalls.map((call) => (call.invocationId?.value === id?.value ? { ...call, ...state } : call)),
  })
  const closeQuestion = (id: InteractionId | undefined): RunHistory => ({
    ...history,
    pending: history.pending.filter(({ interactionId }) => interactionId?.value !== id?.value),
  })

  switch (event.case) {
    case 'messageAccepted':
    case 'messageCommitted':
    case 'messagePartiallyCommitted': {
      const message = { seq: record.conversationSeq, message: projectedMessage(record, event.value) }
      return { ...history, messages: [...history.messages, message] }
    }

    case 'activityStarted':
      return {
        ...history,
        activity: create(ProjectedActivitySchema, {
          activityId: record.activityId,
          kind: event.value.kind,
          status: ActivityStatus.ACTIVE,
          requestedByParticipantId: record.participantId,
          parentActivityId: event.value.parentActivityId,
          rootActivityId: event.value.rootActivityId,
          policySnapshotRef: event.value.policySnapshotRef,
          startedAt: at,
        }),
      }
    case 'delegationContextProjected': {
      const { delegationId, parentInvocationId, objectiveRef } = event.value
      const delegationOrigin = create(DelegationOriginSchema, { delegationId, parentInvocationId, objectiveRef })
      return { ...history, activity: { ...activity, delegationOrigin } }
    }
    case 'activityCompleted':
      return endActivity(ActivityStatus.COMPLETED)
    case 'activityFailed':
      return endActivity(ActivityStatus.FAILED)
    case 'activityCancelled':
      return endActivity(ActivityStatus.CANCELLED)

    case 'runAdmitted':
      return {
        ...history,
        run: create(ProjectedRunSchema, {
          runId: record.runId,
          activityId: record.activityId,
          executorParticipantId: record.participantId,
          parentRunId: event.value.parentRunId,
          delegationId: event.value.delegationId,
          retrySourceMessageId: event.value.retrySourceMessageId,
          retrySourceAttemptNumber: event.value.retrySourceAttemptNumber,
          status: RunStatus.QUEUED,
          admittedAt: at,
        }),
      }
    case 'runStarted':
    case 'runResumed': {
      const { attemptNumber } = event.value
      return progress({ status: RunStatus.RUNNING, attemptNumber, startedAt: run.startedAt ?? at })
    }
    case 'runWaiting': {
      const { waitReason, recoveryErrorCode, waitInteractionId, waitInvocationId } = event.value
      const { waitChildActivityId, waitDelegationGroupId } = event.value
      const whatFor = { waitInteractionId, waitInvocationId, waitChildActivityId, waitDelegationGroupId }
      return progress({ status: RunStatus.WAITING, waitReason, recoveryErrorCode, ...whatFor })
    }
    case 'runRetryScheduled':
      return progress({
        status: RunStatus.WAITING,
        waitReason: RunWaitReason.RETRY_BACKOFF,
        nextAttemptNumber: event.value.nextAttemptNumber,
        retryNotBefore: event.value.notBefore,
        retryFailure: runFailure(record, event.value.error),
      })
    case 'runRecoveryRequested':
      return progress({ status: RunStatus.QUEUED })
    case 'runCancelRequested':
      return progress({ status: RunStatus.CANCELLING })
    case 'runCompleted':
      return endRun(RunStatus.COMPLETED)
    case 'runFailed':
      return progress({
        status: RunStatus.FAILED,
        finishedAt: at,
        terminalFailure: runFailure(record, event.value.error),
      })
    case 'runCancelled':
      return endRun(RunStatus.CANCELLED)
    case 'runInterrupted':
      return endRun(RunStatus.INTERRUPTED)

    case 'usageRecorded': {
      const { inputTokens, outputTokens } = event.value
      return { ...history, tokens: history.tokens + Number(inputTokens + outputTokens) }
    }

    case 'toolInvocationRequested': {
      const call = create(ProjectedToolInvocationSchema, {
        invocationId: event.value.invocationId,
        runId: record.runId,
        toolCallId: event.value.toolCallId,
        toolRef: event.value.toolRef?.key,
        status: ToolInvocationStatus.REQUESTED,
        requestRef: event.value.requestRef,
        requestedConversationSeq: record.conversationSeq,
        requestedAt: at,
      })
      return { ...history, toolCalls: [...toolCalls, call] }
    }
    case 'toolInvocationWaitingInteraction':
      return updateCall(event.value.invocationId, { status: ToolInvocationStatus.WAITING })
    case 'toolInvocationStarted':
      return updateCall(event.value.invocationId, { status: ToolInvocationStatus.RUNNING, startedAt: at })
    case 'toolInvocationSucceeded': {
      const { invocationId, resultRef } = event.value
      return updateCall(invocationId, { status: ToolInvocationStatus.COMPLETED, resultRef, finishedAt: at })
    }
    case 'toolInvocationFailed': {
      const { invocationId, diagnosticResultRef: resultRef } = event.value
      return updateCall(invocationId, { status: ToolInvocationStatus.FAILED, resultRef, finishedAt: at })
    }
    case 'toolInvocationIndeterminate':
      return updateCall(event.value.invocationId, { status: ToolInvocationStatus.RESULT_UNKNOWN, finishedAt: at })
    case 'toolInvocationCancelled':
      return updateCall(event.value.invocationId, { status: ToolInvocationStatus.CANCELLED, finishedAt: at })

    // A call leaves one version of one artifact behind.
    case 'artifactVersionCommitted':
      return updateCall(event.value.sourceInvocationId, { outputArtifactIds: [event.value.artifactId!] })

    case 'interactionRequested': {
      const question = create(ProjectedInteractionSchema, {
        interactionId: event.value.interactionId,
        runId: record.runId,
        kind: event.value.kind,
        promptRef: event.value.promptRef,
        responseSchema: event.value.responseSchema,
        requestedAt: at,
        expiresAt: event.value.expiresAt,
      })
      return { ...history, pending: [...history.pending, question] }
    }
    case 'interactionResponded': {
      const answer = event.value.response?.response.value
      const closed = closeQuestion(event.value.interactionId)
      if (answer === undefined || !run.waitInvocationId) return closed
      return { ...closed, answers: new Map(history.answers).set(run.waitInvocationId.value, answer) }
    }
    case 'interactionExpired':
    case 'interactionCancelled':
      return closeQuestion(event.value.interactionId)
    default:
      return history
  }
}

/** What a run that goes on, or ends, no longer has. */
const NO_WAIT = {
  waitReason: RunWaitReason.UNSPECIFIED,
  recoveryErrorCode: ErrorCode.UNSPECIFIED,
  waitInteractionId: undefined,
  waitInvocationId: undefined,
  waitChildActivityId: undefined,
  waitDelegationGroupId: undefined,
  nextAttemptNumber: 0,
  retryNotBefore: undefined,
  retryFailure: undefined,
} satisfies Partial<ProjectedRun>

function projectedMessage(
  record: LedgerRecord,
  message: MessageAccepted | MessageCommitted | MessagePartiallyCommitted,
): ProjectedMessage {
  const { $typeName: _, $unknown: __, ...told } = message
  const reason = 'reason' in told ? told.reason : undefined
  return create(ProjectedMessageSchema, {
    ...told,
    participantId: record.participantId,
    status: reason === undefined ? MessageStatus.COMMITTED : MessageStatus.PARTIAL,
    partialReason: reason,
    sourceRunId: record.runId,
    committedAt: record.occurredAt,
  })
}

function runFailure(record: LedgerRecord, error: ErrorInfo | undefined): RunFailure {
  const { recordId: ledgerRecordId, correlationId, conversationSeq: conversationSequence } = record
  return create(RunFailureSchema, { error, ledgerRecordId, correlationId, conversationSequence })
}
