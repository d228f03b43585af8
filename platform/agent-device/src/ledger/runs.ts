import { MessageRole, PartialMessageReason } from '@quillstead/agent-protocol/conversation_records'
import { RunStatus, ToolInvocationStatus } from '@quillstead/agent-protocol/runtime'
import { ApprovalDecision, InteractionKind, type InteractionResponse } from '@quillstead/agent-protocol/tool_records'
import type { ContentStore } from '../content/content-store.ts'
import type { Ledger, NewEvent } from './ledger.ts'
import type { Outputs } from './outputs.ts'
import type { RunAdmission } from './run-admission.ts'
import { isOpenCall } from './run-history.ts'
import type { RunError } from './run-journal.ts'
import type { RunReader } from './run-reader.ts'
import { hasWaitedForChildren, openChildren } from './run-trees.ts'
import type { InteractionRow, RunRow } from './tables/conversations.ts'

export interface Runs extends RunAdmission {
  /** Writes down that the agent's text stands as a message, if there is any. */
  commitMessage(run: RunRow, messageId: string, reason?: PartialMessageReason): void
  /** Whoever it comes from is the owner of the conversation, unless there is a participant. */
  settleQuestion(question: InteractionRow, settlement: Settlement, participantId?: string): void
  /** Also ends whatever the run left open, its sub-agents among it. */
  end(run: RunRow, outcome: Outcome): void
  /** Ends all runs that a process left behind in the middle of their work. Others go on as if nothing had happened. */
  endAbandoned(): void
}

export type Settlement = { answer: InteractionResponse } | 'expired' | 'cancelled'

export type Outcome = { outcome: 'completed' | 'cancelled' | 'interrupted' } | { outcome: 'failed'; error: RunError }

export interface RunsDependencies {
  ledger: Ledger
  contents: ContentStore
  outputs: Outputs
  reader: RunReader
  admission: RunAdmission
}

export function createRuns({ ledger, contents, outputs, reader, admission }: RunsDependencies): Runs {
  const { store } = ledger

  const runs: Runs = {
    ...admission,

    commitMessage(run, messageId, reason) {
      const contentRef = outputs.messageContent(run.id, messageId)
      if (!contentRef) return
      const message = { messageId: { value: messageId }, role: MessageRole.ASSISTANT, contentRef }
      const origin = { conversationId: run.conversation, runId: run.id }
      if (reason === undefined) ledger.append(origin, { case: 'messageCommitted', value: message })
      else ledger.append(origin, { case: 'messagePartiallyCommitted', value: { ...message, reason } })
    },

    settleQuestion: ({ id, run: runId, invocation, kind }, settlement, participantId) =>
      store.transaction(() => {
        const { conversation: conversationId } = ledger.run(runId)!
        const origin = { conversationId, runId }
        const { user_participant } = ledger.conversation(conversationId)!
        const byUser = { ...origin, participantId: participantId ?? user_participant }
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
        // Sub-agents before the runs that wait for them.
        'SELECT * FROM run WHERE ended_revision IS NULL AND status IN (?, ?) ORDER BY first_seq DESC',
        RunStatus.RUNNING,
        RunStatus.CANCELLING,
      )
      for (const run of abandoned) {
        endRun(run, { outcome: run.status === RunStatus.CANCELLING ? 'cancelled' : 'interrupted' }, true)
      }
    },
  }

  const isOver = ({ id }: RunRow): boolean => ledger.run(id)!.ended_revision !== null

  /** Only a living agent that was called off has stopped its calls. Of all others nobody knows how far they came. */
  function endRun(run: RunRow, end: Outcome, isAbandoned: boolean): void {
    store.transaction(() => {
      for (const child of openChildren(store, run.id)) endRun(child, { outcome: 'cancelled' }, isAbandoned)
      // It ends with the last of them if it has been called off.
      if (isOver(run)) return
      const { outcome } = end
      const hasStopped = outcome === 'cancelled' && !isAbandoned
      const origin = { conversationId: run.conversation, runId: run.id }
      const { pending, toolCalls, messages } = reader.history(run)
      // What a call writes ends before the call, since pages forget it then.
      outputs.close(run)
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
      const committed = new Set(messages.map(({ message }) => message.messageId?.value))
      const streamed = new Set(outputs.ofRun(run.id).map(({ message }) => message))
      for (const messageId of streamed.difference(committed)) {
        runs.commitMessage(run, messageId, PARTIAL_REASON[outcome])
      }
      for (const event of endEvents(end)) ledger.append(origin, event)
      if (run.kind === 'delegation') leave(run, end)
    })
  }

  /** The run that the sub-agent worked for hears what came of that, and goes on after the last one. */
  function leave(run: RunRow, end: Outcome): void {
    const { conversation: conversationId, correlation: correlationId } = run
    const parent = ledger.run(run.parent!)!
    const origin = { conversationId, participantId: run.participant!, correlationId }
    ledger.append(origin, { case: 'participantLeft', value: {} })
    const call = reader.history(parent).toolCalls.find(({ invocationId }) => invocationId?.value === run.invocation)
    if (call && isOpenCall(call.status)) {
      const report = { activity_id: run.activity, status: end.outcome, result: resultOf(run, end) }
      const resultRef = contents.store(JSON.stringify(report), 'application/json')
      const value = { invocationId: call.invocationId, resultRef }
      ledger.append({ conversationId, runId: parent.id }, { case: 'toolInvocationSucceeded', value })
    }
    const isCalledOff = parent.status === RunStatus.CANCELLING && hasWaitedForChildren(parent)
    if (isCalledOff && openChildren(store, parent.id).length === 0) endRun(parent, { outcome: 'cancelled' }, false)
  }

  function resultOf(run: RunRow, end: Outcome): string {
    if (end.outcome === 'failed') return end.error.safeMessage
    const answer = reader.history(run).messages.at(-1)
    if (!answer) return ''
    return Buffer.from(contents.load(answer.message.contentRef!)).toString().slice(0, MAX_RESULT).toWellFormed()
  }
  return runs
}

/** Of what a sub-agent has answered. Models write no more at once. */
const MAX_RESULT = 64 * 1024

const PARTIAL_REASON = {
  completed: undefined,
  failed: PartialMessageReason.PROVIDER_FAILURE,
  cancelled: PartialMessageReason.CANCELLED,
  interrupted: PartialMessageReason.INTERRUPTED,
}

export function endEvents(end: Outcome): NewEvent[] {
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
