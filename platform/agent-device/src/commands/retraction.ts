import { RetractMessageCommandSchema, RunStatus } from '@quillstead/agent-protocol/runtime'
import { DeviceFailure } from '../failure.ts'
import type { DeviceHandlers } from '../handlers.ts'
import type { Ledger } from '../ledger/ledger.ts'
import { CHAT_SUMMARY_NOTE, SUMMARY_NOTE } from '../ledger/run-journal.ts'
import { SHOWN_RUNS } from '../ledger/shown-runs.ts'
import type { RunRow } from '../ledger/tables/conversations.ts'
import type { CommandExecutor } from './command-executor.ts'
import { requireActive } from './conversation-state.ts'

/** How long to wait for runs that have been called off and still come to their end. */
const MAX_WAIT_MS = 10_000

/** Takes a message back, with everything after it on the active branch. It is gone then from other branches too. */
export function retractionCommands(ledger: Ledger, executor: CommandExecutor): DeviceHandlers {
  const { store } = ledger

  /** Whoever takes a message back has called off the work on it a moment before. */
  async function cancelledRunsEnd(conversationId: string, signal: AbortSignal): Promise<void> {
    const end = AbortSignal.any([signal, AbortSignal.timeout(MAX_WAIT_MS)])
    const cancelling = 'SELECT 1 FROM run WHERE conversation = ? AND ended_revision IS NULL AND status = ?'
    while (!end.aborted && store.first(cancelling, conversationId, RunStatus.CANCELLING)) {
      await ledger.nextCommit(conversationId, end)
    }
  }

  /** Whatever the agent did about these messages, on any branch. */
  function runsFrom(conversationId: string, messageId: string): RunRow[] {
    const message = `${SHOWN_RUNS} AND kind = 'answer' AND message = ?2 LIMIT 1`
    const first = store.first<RunRow>(message, conversationId, messageId)
    if (!first) throw new DeviceFailure('INVALID_COMMAND', 'This message is not in the conversation any more')
    return store.all<RunRow>(
      `SELECT * FROM run WHERE conversation = ?1 AND retracted_seq IS NULL
        AND message_seq IN (SELECT message_seq FROM (${SHOWN_RUNS}) WHERE message_seq >= ?2)
        ORDER BY message_seq, first_seq`,
      conversationId,
      first.message_seq,
    )
  }

  return {
    async retractMessage(command, { signal }) {
      await cancelledRunsEnd(command.metadata?.conversationGuard?.conversationId?.value ?? '', signal)
      const order = { operation: 'retractMessage', schema: RetractMessageCommandSchema, command }
      return executor.executeIn(order, (conversation, origin) => {
        requireActive(conversation)
        const messageId = command.messageId?.value ?? ''
        const runs = runsFrom(conversation.id, messageId)
        if (runs.some(({ ended_revision }) => ended_revision === null)) {
          const message = 'The agent is still working on this message, or on one after it'
          throw new DeviceFailure('RUN_TRANSITION_INVALID', message, { retryable: true })
        }
        // Sub-agents, and steps that the agent has made by itself, belong to the message before them.
        const answers = runs.filter(({ kind }) => kind === 'answer')
        const messages = new Map(answers.map(({ message_seq, message }) => [message_seq, message]))
        for (const run of runs) {
          const value = { messageId: { value: messages.get(run.message_seq)! }, sourceRunId: { value: run.id } }
          ledger.append(origin, { case: 'messageRetracted', value })
        }
        // On other branches, or where an earlier message was answered anew, something may still tell of them.
        store.run(
          `DELETE FROM note WHERE name IN (?, ?)
            AND owner IN (SELECT id FROM run WHERE conversation = ? AND first_seq > ?)`,
          SUMMARY_NOTE,
          CHAT_SUMMARY_NOTE,
          conversation.id,
          Math.min(...runs.map(({ first_seq }) => first_seq)),
        )
        return [{ case: 'messageId', value: { value: messageId } }]
      })
    },
  }
}
