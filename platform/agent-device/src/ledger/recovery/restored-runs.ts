import { randomUUID } from 'node:crypto'
import { create, toBinary } from '@bufbuild/protobuf'
import { ActivityKind, MessageRole } from '@quillstead/agent-protocol/conversation_records'
import type { LedgerRecord } from '@quillstead/agent-protocol/records'
import { RunStatus, SubmitMessageCommandSchema } from '@quillstead/agent-protocol/runtime'
import type { Store } from '../../storage/store.ts'
import { fold, isOpenRun, NO_HISTORY, type RunHistory } from '../run-history.ts'
import type { RunKind, RunRow } from '../tables/conversations.ts'
import { insertRow } from './insert-row.ts'

/** Makes the rows of runs anew that have records, but no row any more. */
export function restoreRuns(store: Store, events: Iterable<LedgerRecord>): void {
  const known = new Set(store.all<{ id: string }>('SELECT id FROM run').map(({ id }) => id))
  const found = new Map<string, LostRun>()
  const messages = new Map<string, number>()
  const retractions = new Map<string, number>()
  const branches = new Map<string, string>()
  for (const record of events) {
    const [conversation, seq] = [record.conversationId!.value, Number(record.conversationSeq)]
    const event = record.payload.case === 'domainEvent' ? record.payload.value.event : undefined
    if (event?.case === 'messageAccepted') messages.set(event.value.messageId!.value, seq)
    if (event?.case === 'messageRetracted') retractions.set(event.value.sourceRunId!.value, seq)
    if (event?.case === 'contextBranchActivated') branches.set(conversation, event.value.branchId!.value)
    const id = record.runId?.value
    if (id === undefined || known.has(id)) continue
    const run = found.get(id) ?? { first: record, branch: branches.get(conversation), history: NO_HISTORY }
    found.set(id, { ...run, history: fold(run.history, record) })
  }
  for (const [id, run] of found) {
    const row = rowOf(store, id, run, messages)
    // Nothing is left of a sub-agent's work without the run that it belongs to.
    if (row.kind !== 'delegation') insertRow(store, 'run', { ...row, retracted_seq: retractions.get(id) ?? null })
  }
}

interface LostRun {
  first: LedgerRecord
  /** Null for the first one of a conversation. */
  branch: string | undefined
  history: RunHistory
}

function rowOf(store: Store, id: string, { first, branch, history }: LostRun, messages: Map<string, number>): RunRow {
  const conversation = first.conversationId!.value
  const firstSeq = Number(first.conversationSeq)
  const { run } = history
  // Whatever has begun before the damage, and left no trace of how it ended, is over.
  const status = run.runId ? run.status : RunStatus.COMPLETED
  const error = run.terminalFailure?.error
  const said = history.messages.find(({ message }) => message.role === MessageRole.USER)?.message.messageId?.value
  const message = said ?? run.retrySourceMessageId?.value
  const count = 'SELECT count(*) AS records FROM record WHERE run = ?'
  return {
    id,
    conversation,
    kind: kindOf(history, message !== undefined),
    parent: null,
    invocation: null,
    participant: null,
    objective: null,
    branch: branch ?? conversation,
    retracted_seq: null,
    activity: first.activityId?.value ?? randomUUID(),
    message: message ?? randomUUID(),
    message_seq: messages.get(message ?? '') ?? firstSeq,
    first_seq: firstSeq,
    records: store.first<{ records: number }>(count, id)!.records,
    request: latestRequest(store, conversation),
    correlation: first.correlationId?.value ?? randomUUID(),
    status,
    attempt: run.attemptNumber,
    wait_reason: run.waitReason,
    wake_at: status === RunStatus.QUEUED ? 0 : null,
    error_code: error?.code ?? 0,
    error_passes: Number(error?.retryable ?? false),
    // Pages aren't told again of runs that ended long ago.
    ended_revision: isOpenRun(status) ? null : 0,
  }
}

function kindOf({ run, activity }: RunHistory, hasMessage: boolean): RunKind {
  if (run.delegationId) return 'delegation'
  if (activity.kind === ActivityKind.EVALUATION) return 'evaluation'
  return hasMessage ? 'answer' : 'pursuit'
}

/** With the model that was used last there, or anywhere. */
function latestRequest(store: Store, conversation: string): Uint8Array {
  const latest = "SELECT request FROM run WHERE kind = 'answer' ORDER BY conversation = ? DESC, first_seq DESC LIMIT 1"
  const known = store.first<{ request: Uint8Array }>(latest, conversation)
  return (
    known?.request ??
    toBinary(SubmitMessageCommandSchema, create(SubmitMessageCommandSchema, { requestedFeatures: {} }))
  )
}
