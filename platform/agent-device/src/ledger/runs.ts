import { randomUUID } from 'node:crypto'
import { create, toBinary } from '@bufbuild/protobuf'
import { ActivityKind, MessageRole, PartialMessageReason } from '@quillstead/agent-protocol/conversation_records'
import {
  RunStatus,
  type SubmitMessageCommand,
  SubmitMessageCommandSchema,
  ToolInvocationStatus,
} from '@quillstead/agent-protocol/runtime'
import { PermissionMode } from '@quillstead/agent-protocol/snapshot'
import { ApprovalDecision, InteractionKind, type InteractionResponse } from '@quillstead/agent-protocol/tool_records'
import type { Ledger, NewEvent } from './ledger.ts'
import type { Outputs } from './outputs.ts'
import { isOpenCall } from './run-history.ts'
import type { RunError } from './run-journal.ts'
import type { RunReader } from './run-reader.ts'
import type { ConversationRow, InteractionRow, RunRow } from './tables.ts'

export interface Runs {
  /** Lets the agent work on a message as soon as the runs before it have ended. */
  admit(conversation: ConversationRow, admission: Admission): { runId: string; activityId: string }
  /** Writes down that the agent's text stands as a message, if there is any. */
  commitMessage(run: RunRow, messageId: string, reason?: PartialMessageReason): void
  settleQuestion(question: InteractionRow, settlement: Settlement): void
  /** Also ends whatever the run left open. */
  end(run: RunRow, outcome: Outcome): void
  /** Ends all runs that a process left behind in the middle of their work. Others go on as if nothing had happened. */
  endAbandoned(): void
}

export interface Admission {
  message: { new: AcceptedMessage } | { repeated: RunRow }
  request: RunRequest
  correlationId: string
  causationId: string
}

export type AcceptedMessage = Extract<NewEvent, { case: 'messageAccepted' }>['value'] & { messageId: { value: string } }

/** The part of a submission that the agent needs besides the message. */
export type RunRequest = Pick<SubmitMessageCommand, 'requestedModelClass' | 'requestedFeatures' | 'modelSelection'>

export type Settlement = { answer: InteractionResponse } | 'expired' | 'cancelled'

export type Outcome = { outcome: 'completed' | 'cancelled' | 'interrupted' } | { outcome: 'failed'; error: RunError }

export function createRuns(ledger: Ledger, outputs: Outputs, reader: RunReader): Runs {
  const { store } = ledger

  const runs: Runs = {
    admit: (conversation, { message, request, correlationId, causationId }) =>
      store.transaction(() => {
        const [runId, activityId] = [randomUUID(), randomUUID()]
        const firstSeq = ledger.conversation(conversation.id)!.head + 1
        const repeated = 'repeated' in message ? message.repeated : undefined
        const messageId = 'new' in message ? message.new.messageId.value : message.repeated.message
        store.run(
          `INSERT INTO run (id, conversation, activity, message, message_seq, first_seq, records, request, correlation,
            status, attempt, wait_reason, error_code, error_passes) VALUES (?, ?, ?, ?, ?, ?, 0, ?, ?, 0, 0, 0, 0, 0)`,
          runId,
          conversation.id,
          activityId,
          messageId,
          repeated?.message_seq ?? firstSeq,
          firstSeq,
          toBinary(SubmitMessageCommandSchema, create(SubmitMessageCommandSchema, request)),
          correlationId,
        )

        const origin = { conversationId: conversation.id, runId, causationId }
        const byUser = { ...origin, participantId: conversation.user_participant }
        if ('new' in message) ledger.append(byUser, { case: 'messageAccepted', value: message.new })
        ledger.append(byUser, {
          case: 'activityStarted',
          value: {
            kind: ActivityKind.CHAT,
            rootActivityId: { value: activityId },
            policySnapshotRef: `permission-mode:${PermissionMode[request.requestedFeatures?.permissionMode ?? 0]}`,
          },
        })
        ledger.append(origin, {
          case: 'runAdmitted',
          value: repeated
            ? { retrySourceMessageId: { value: messageId }, retrySourceAttemptNumber: repeated.attempt }
            : {},
        })
        return { runId, activityId }
      }),

    commitMessage(run, messageId, reason) {
      const contentRef = outputs.messageContent(run.id, messageId)
      if (!contentRef) return
      const message = { messageId: { value: messageId }, role: MessageRole.ASSISTANT, contentRef }
      const origin = { conversationId: run.conversation, runId: run.id }
      if (reason === undefined) ledger.append(origin, { case: 'messageCommitted', value: message })
      else ledger.append(origin, { case: 'messagePartiallyCommitted', value: { ...message, reason } })
    },

    settleQuestion: ({ id, run: runId, invocation, kind }, settlement) =>
      store.transaction(() => {
        const { conversation: conversationId } = ledger.run(runId)!
        const origin = { conversationId, runId }
        const byUser = { ...origin, participantId: ledger.conversation(conversationId)!.user_participant }
        const interactionId = { value: id }
        let isRefused = true
        if (settlement === 'expired') {
          ledger.append(origin, { case: 'interactionExpired', value: { interactionId } })
        } else if (settlement === 'cancelled') {
          ledger.append(byUser, { case: 'interactionCancelled', value: { interactionId } })
        } else {
          const { answer } = settlement
          ledger.append(byUser, { case: 'interactionResponded', value: { interactionId, response: answer } })
          // "No" to a question of the agent is an answer that it works with.
          isRefused = kind === InteractionKind.APPROVAL && answer.response.value === ApprovalDecision.DENY
        }
        if (isRefused) {
          ledger.append(origin, { case: 'toolInvocationCancelled', value: { invocationId: { value: invocation } } })
        }
      }),

    end: (run, end) => endRun(run, end, false),

    endAbandoned() {
      const abandoned = store.all<RunRow>(
        'SELECT * FROM run WHERE ended_revision IS NULL AND status IN (?, ?)',
        RunStatus.RUNNING,
        RunStatus.CANCELLING,
      )
      for (const run of abandoned) {
        endRun(run, { outcome: run.status === RunStatus.CANCELLING ? 'cancelled' : 'interrupted' }, true)
      }
    },
  }

  /** Only a living agent that was called off has stopped its calls. Of all others nobody knows how far they came. */
  function endRun(run: RunRow, end: Outcome, isAbandoned: boolean): void {
    store.transaction(() => {
      const { outcome } = end
      const hasStopped = outcome === 'cancelled' && !isAbandoned
      const origin = { conversationId: run.conversation, runId: run.id }
      const { pending, toolCalls, messages } = reader.history(run)
      for (const { interactionId } of pending) {
        ledger.append(origin, { case: 'interactionCancelled', value: { interactionId } })
      }
      for (const { invocationId, status } of toolCalls) {
        if (!isOpenCall(status)) continue
        const mayHaveWorked = status === ToolInvocationStatus.RUNNING && !hasStopped
        const reconciliationRef = invocationId!.value
        ledger.append(
          origin,
          mayHaveWorked
            ? { case: 'toolInvocationIndeterminate', value: { invocationId, reconciliationRef } }
            : { case: 'toolInvocationCancelled', value: { invocationId } },
        )
      }
      outputs.close(run)
      const committed = new Set(messages.map(({ message }) => message.messageId?.value))
      const streamed = new Set(outputs.ofRun(run.id).map(({ message }) => message))
      for (const messageId of streamed.difference(committed)) {
        runs.commitMessage(run, messageId, PARTIAL_REASON[outcome])
      }
      for (const event of endEvents(end)) ledger.append(origin, event)
    })
  }
  return runs
}

const PARTIAL_REASON = {
  completed: undefined,
  failed: PartialMessageReason.PROVIDER_FAILURE,
  cancelled: PartialMessageReason.CANCELLED,
  interrupted: PartialMessageReason.INTERRUPTED,
}

function endEvents(end: Outcome): NewEvent[] {
  switch (end.outcome) {
    case 'completed':
      return [
        { case: 'runCompleted', value: {} },
        { case: 'activityCompleted', value: {} },
      ]
    case 'failed':
      return [
        { case: 'runFailed', value: { error: end.error } },
        { case: 'activityFailed', value: {} },
      ]
    case 'cancelled':
      return [
        { case: 'runCancelled', value: {} },
        { case: 'activityCancelled', value: {} },
      ]
    case 'interrupted':
      return [
        { case: 'runInterrupted', value: {} },
        { case: 'activityFailed', value: {} },
      ]
  }
}
