import type { LedgerMessage } from './ledger-message.ts'
import type { ProjectedRun } from './projection-types.ts'

/** Which message of the user's each run works on, by run. Where that isn't certain, a run has none. */
export function mapRunSourceMessages(
  conversationId: string,
  messages: readonly LedgerMessage[],
  runs: ReadonlyMap<string, ProjectedRun>,
): Map<string, string> {
  const questions = new Map<string, string | undefined>()
  /** Whether the name stands for messages of the user's here, and for nothing else. */
  const isQuestion = new Map<string, boolean>()
  for (const { id, type, extra_data } of messages) {
    const messageId = normalIdOf(extra_data?.message_id ?? id)
    if (!messageId) continue
    const isOwn = type === 'user' && extra_data?.conversation_id === conversationId
    isQuestion.set(messageId, isOwn && isQuestion.get(messageId) !== false)
    const runId = isOwn && extra_data.run_id
    if (!runId) continue
    const isAmbiguous = questions.has(runId) && questions.get(runId) !== messageId
    questions.set(runId, isAmbiguous ? undefined : messageId)
  }

  const sources = new Map<string, string>()
  for (const [runId, { run_id, retry_source_message_id }] of runs) {
    if (runId !== run_id || !normalIdOf(runId)) continue
    const source = retry_source_message_id ?? questions.get(runId)
    // A repeated message may be older than everything here.
    const isCertain = source && (isQuestion.get(source) ?? source === retry_source_message_id)
    if (isCertain) sources.set(runId, source)
  }
  return sources
}

/** Names with white space around them are none of the runtime's. */
function normalIdOf(id: string | undefined): string | undefined {
  return id && id === id.trim() ? id : undefined
}
