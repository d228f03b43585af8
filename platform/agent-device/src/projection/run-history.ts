/*
 * Builds the state of one run by applying its records one after the other to an initially empty
 * history. Each event changes the part it concerns: the run, its activity, the messages, the tool
 * calls or the open questions. The order of records matters, since calls must be requested before
 * they can be updated and an answer is filed under the call the run waits for at that moment.
 * Records that are no domain events, and events not listed, leave the history as it is.
 */
import { create } from '@bufbuild/protobuf'
import type { ContentRef, ErrorInfo } from '@quillstead/agent-protocol/common'
import type {
  MessageAccepted, MessageCommitted, MessagePartiallyCommitted,
} from '@quillstead/agent-protocol/conversation_records'
import type { LedgerRecord } from '@quillstead/agent-protocol/records'
import {
  ActivityStatus, MessageStatus, type ProjectedActivity, ProjectedActivitySchema, type ProjectedInteraction,
  ProjectedInteractionSchema, type ProjectedMessage, ProjectedMessageSchema, type ProjectedRun, ProjectedRunSchema,
  type ProjectedToolInvocation, ProjectedToolInvocationSchema, type RunFailure, RunFailureSchema, RunStatus,
  ToolInvocationStatus,
} from '@quillstead/agent-protocol/runtime'
import { RunWaitReason } from '@quillstead/agent-protocol/run_records'
import type { ApprovalDecision } from '@quillstead/agent-protocol/tool_records'

/** What the events of a run come to. Pages come to the same when they watch the run from its start. */
export interface RunHistory {
  run: ProjectedRun
  activity: ProjectedActivity
  /** The user's, unless the run repeats an earlier one, then the agent's. */
  messages: PlacedMessage[]
  /**
   * In the order in which they were requested.
   */
  toolCalls: ProjectedToolInvocation[]
  /** Questions without an answer. */
  pending: ProjectedInteraction[]
  /** By call. */
  answers: Map<string, ApprovalDecision | ContentRef>
}

/**
 * A message with the position of its record in the conversation, by which messages of different
 * runs can be put in order.
 */
export interface PlacedMessage {
  seq: bigint
  message: ProjectedMessage
}

/**
 * Expects the records of a single run from its first one on, in order. An empty list gives a
 * history with default values.
 */
export function foldRun(records: readonly LedgerRecord[]): RunHistory {
  const history: RunHistory = {
    run: create(ProjectedRunSchema),
    activity: create(ProjectedActivitySchema),
    messages: [],
    toolCalls: [],
    pending: [],
    answers: new Map(),
  }
  for (const record of records) fold(history, record)
  return history
}

/**
 * Relies on the numeric order of the statuses: everything up to CANCELLING is open, also the
 * default 0 of a run that was never admitted. A status added to the enum falls on one side by its
 * number.
 */
export function isOpenRun(status: RunStatus): boolean {
  return status <= RunStatus.CANCELLING
}

/**
 * Goes by the numeric order as well, with WAITING as the last open status.
 */
export function isOpenCall(status: ToolInvocationStatus): boolean {
  return status <= ToolInvocationStatus.WAITING
}

function fold(history: RunHistory, record: LedgerRecord): void {
  // The open questions are left out here because closing one replaces their array, and a local
  // name would still point to the old one.
  const { run, activity, messages, toolCalls } = history
  const at = record.occurredAt
  if (record.payload.case !== 'domainEvent') return
  const { event } = record.payload.value

  // Clears all that belongs to a wait and then sets the new state, so fields given in the state
  // win. A run that leaves a retry wait thus loses its next attempt, time and failure without
  // naming them.
  const progress = (state: Partial<ProjectedRun>): void => void Object.assign(run, NO_WAIT, state)
  const endRun = (status: RunStatus): void => progress({ status, finishedAt: at })
  const endActivity = (status: ActivityStatus): void => void Object.assign(activity, { status, finishedAt: at })
  // Looks the call up by id and changes it in place; an unknown call is passed over.
  const updateCall = (invocation: { value: string } | undefined, state: Partial<ProjectedToolInvocation>): void => {
    const call = toolCalls.find(({ invocationId }) => invocationId?.value === invocation?.value)
    if (call) Object.assign(call, state)
  }
  // Closing a question that is not open changes nothing.
  const closeQuestion = (interaction: { value: string } | undefined): void => {
    history.pending = history.pending.filter(({ interactionId }) => interactionId?.value !== interaction?.value)
  }

  switch (event.case) {
    case 'messageAccepted':
    case 'messageCommitted':
    case 'messagePartiallyCommitted':
      // Accepted, committed and partly committed messages share one form, and the partial ones are
      // told apart by their reason.
      messages.push({ seq: record.conversationSeq, message: projectedMessage(record, event.value) })
      break

    case 'activityStarted':
      Object.assign(activity, {
        activityId: record.activityId,
        kind: event.value.kind,
        status: ActivityStatus.ACTIVE,
        requestedByParticipantId: record.participantId,
        parentActivityId: event.value.parentActivityId,
        rootActivityId: event.value.rootActivityId,
        policySnapshotRef: event.value.policySnapshotRef,
        startedAt: at,
      } satisfies Partial<ProjectedActivity>)
      break
    case 'activityCompleted':
      endActivity(ActivityStatus.COMPLETED)
      break
    case 'activityFailed':
      endActivity(ActivityStatus.FAILED)
      break
    case 'activityCancelled':
      endActivity(ActivityStatus.CANCELLED)
      break

    case 'runAdmitted':
      Object.assign(run, {
        runId: record.runId,
        activityId: record.activityId,
        executorParticipantId: record.participantId,
        retrySourceMessageId: event.value.retrySourceMessageId,
        retrySourceAttemptNumber: event.value.retrySourceAttemptNumber,
        status: RunStatus.QUEUED,
        admittedAt: at,
      } satisfies Partial<ProjectedRun>)
      break
    case 'runStarted':
    case 'runResumed':
      // The first start time stays: a run started at 10:00 and resumed at 10:05 keeps 10:00, while
      // the attempt number is the new one.
      progress({
        status: RunStatus.RUNNING,
        attemptNumber: event.value.attemptNumber,
        startedAt: run.startedAt ?? at,
      })
      break
    case 'runWaiting':
      progress({
        status: RunStatus.WAITING,
        waitReason: event.value.waitReason,
        waitInteractionId: event.value.waitInteractionId,
        waitInvocationId: event.value.waitInvocationId,
      })
      break
    case 'runRetryScheduled':
      // A scheduled retry shows as a wait whose reason is set here. The failure is kept as the
      // cause of the retry and vanishes with the next change of state.
      progress({
        status: RunStatus.WAITING,
        waitReason: RunWaitReason.RETRY_BACKOFF,
        nextAttemptNumber: event.value.nextAttemptNumber,
        retryNotBefore: event.value.notBefore,
        retryFailure: runFailure(record, event.value.error),
      })
      break
    case 'runRecoveryRequested':
      // The attempt number stays that of the last attempt until the run starts or resumes.
      progress({ status: RunStatus.QUEUED })
      break
    case 'runCancelRequested':
      // The wait is cleared, but an open question stays pending until an event of its own closes
      // it.
      progress({ status: RunStatus.CANCELLING })
      break
    case 'runCompleted':
      endRun(RunStatus.COMPLETED)
      break
    case 'runFailed':
      endRun(RunStatus.FAILED)
      // Kept apart from the failure of a retry, which ending the run has just cleared.
      run.terminalFailure = runFailure(record, event.value.error)
      break
    case 'runCancelled':
      endRun(RunStatus.CANCELLED)
      break
    case 'runInterrupted':
      endRun(RunStatus.INTERRUPTED)
      break

    case 'toolInvocationRequested':
      toolCalls.push(create(ProjectedToolInvocationSchema, {
        invocationId: event.value.invocationId,
        runId: record.runId,
        toolCallId: event.value.toolCallId,
        toolRef: event.value.toolRef?.key,
        status: ToolInvocationStatus.REQUESTED,
        requestRef: event.value.requestRef,
        requestedConversationSeq: record.conversationSeq,
        requestedAt: at,
      }))
      break
    case 'toolInvocationWaitingInteraction':
      updateCall(event.value.invocationId, { status: ToolInvocationStatus.WAITING })
      break
    case 'toolInvocationStarted':
      updateCall(event.value.invocationId, { status: ToolInvocationStatus.RUNNING, startedAt: at })
      break
    case 'toolInvocationSucceeded':
      updateCall(event.value.invocationId, {
        status: ToolInvocationStatus.COMPLETED,
        resultRef: event.value.resultRef,
        finishedAt: at,
      })
      break
    case 'toolInvocationFailed':
      // The diagnostic takes the place that the result has for a call that succeeded.
      updateCall(event.value.invocationId, {
        status: ToolInvocationStatus.FAILED,
        resultRef: event.value.diagnosticResultRef,
        finishedAt: at,
      })
      break
    case 'toolInvocationIndeterminate':
      updateCall(event.value.invocationId, { status: ToolInvocationStatus.RESULT_UNKNOWN, finishedAt: at })
      break
    case 'toolInvocationCancelled':
      updateCall(event.value.invocationId, { status: ToolInvocationStatus.CANCELLED, finishedAt: at })
      break

    case 'interactionRequested':
      history.pending.push(create(ProjectedInteractionSchema, {
        interactionId: event.value.interactionId,
        runId: record.runId,
        kind: event.value.kind,
        promptRef: event.value.promptRef,
        responseSchema: event.value.responseSchema,
        requestedAt: at,
        expiresAt: event.value.expiresAt,
      }))
      break
    case 'interactionResponded': {
      const answer = event.value.response?.response.value
      // The answer is filed under the call that the run waits for, so this has to come before the
      // run goes on, which clears that call. A question asked outside a call leaves no answer
      // here.
      if (answer !== undefined && run.waitInvocationId) history.answers.set(run.waitInvocationId.value, answer)
      closeQuestion(event.value.interactionId)
      break
    }
    case 'interactionExpired':
    case 'interactionCancelled':
      closeQuestion(event.value.interactionId)
      break
    default:
  }
}

/** What a run that goes on, or ends, no longer has. */
const NO_WAIT = {
  waitReason: RunWaitReason.UNSPECIFIED,
  waitInteractionId: undefined,
  waitInvocationId: undefined,
  nextAttemptNumber: 0,
  retryNotBefore: undefined,
  retryFailure: undefined,
} satisfies Partial<ProjectedRun>

function projectedMessage(
  record: LedgerRecord,
  message: MessageAccepted | MessageCommitted | MessagePartiallyCommitted,
): ProjectedMessage {
  // Only an undefined reason makes the message committed; a reason with the number 0 still makes
  // it partial.
  const reason = 'reason' in message ? message.reason : undefined
  return create(ProjectedMessageSchema, {
    messageId: message.messageId,
    participantId: record.participantId,
    role: message.role,
    contentRef: message.contentRef,
    status: reason === undefined ? MessageStatus.COMMITTED : MessageStatus.PARTIAL,
    partialReason: reason,
    sourceRunId: record.runId,
    committedAt: record.occurredAt,
    attachmentRefs: message.attachmentRefs,
    requestedSkillRefs: message.requestedSkillRefs,
    presentationTemplate: message.presentationTemplate,
    projectTaskTarget: message.projectTaskTarget,
  })
}

/**
 * Joins the error with the ids and the position of the record that brought it, so the failure can
 * be traced back even if the error itself is undefined.
 */
function runFailure(record: LedgerRecord, error: ErrorInfo | undefined): RunFailure {
  const { recordId: ledgerRecordId, correlationId, conversationSeq: conversationSequence } = record
  return create(RunFailureSchema, { error, ledgerRecordId, correlationId, conversationSequence })
}
