/*
 * Turns the events of a run's life into changes of the shared projection. Starting, waiting,
 * retrying and queueing go through updateOpenRun, which refuses runs that are no longer open; the
 * endings finish the run, settle the notes it was writing and let the projector close its message.
 * What comes back tells the view what to redraw, and is empty where just the run's own entry has
 * changed.
 */
import { runWaitFromEvent } from '@quillstead/agent-runtime-product-client/event-readers'
import { runtimeFailureDisplay } from '@quillstead/agent-runtime-product-client/failure-display'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import { ChatMessageStatus } from '../../agent-runtime/messages/chat-message.ts'
import { terminalizeOwnedNoteAuthoring } from './note-authoring.ts'
import type { EventData, LedgerProjectionChange, LedgerProjectionHost, ProjectedRun } from './projection-types.ts'
import { finishProjectedRun, isOpenRun, WITHOUT_RETRY, WITHOUT_WAIT } from './run-lifecycle.ts'
import { attemptNumberOf, timestampOf } from './wire-readers.ts'

/** How runs come and go. Those that are being cancelled or have ended never go on. */

export function admitRun(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
): LedgerProjectionChange {
  projector.admitRun(record, data)
  return showActive(projector, record)
}

/** Also when it goes on after a wait. */
export function startRun(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
): LedgerProjectionChange {
  // An event without a usable number leaves the field out below, so that it doesn't overwrite the
  // known attempt with undefined.
  const attempt_number = attemptNumberOf(data.attempt_number)
  // The first start counts: a run started at 10:00 that waits and goes on at 10:05 keeps 10:00 as
  // started_at.
  const isUpdated = updateOpenRun(projector, record, (run) => ({
    ...WITHOUT_WAIT,
    ...WITHOUT_RETRY,
    status: 'running',
    ...(attempt_number && { attempt_number }),
    started_at: run?.started_at ?? record.occurred_at,
  }))
  return isUpdated ? showActive(projector, record) : {}
}

export function waitRun(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
): LedgerProjectionChange {
  const wait = runWaitFromEvent(data)
  // While backing off, a missing time falls back on the one already known. Any other wait drops
  // what was noted about a retry.
  updateOpenRun(projector, record, (run) => ({
    ...wait,
    status: 'waiting',
    ...(wait.wait_reason === 'retry_backoff'
      ? { retry_not_before: timestampOf(data.resume_not_before) ?? run?.retry_not_before }
      : WITHOUT_RETRY),
  }))
  return {}
}

export function scheduleRetry(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
): LedgerProjectionChange {
  // Sets the wait itself instead of reading it from the event, and keeps the failure that led to
  // the retry, so that it can be shown during the wait.
  updateOpenRun(projector, record, () => ({
    ...WITHOUT_WAIT,
    status: 'waiting',
    wait_reason: 'retry_backoff',
    next_attempt_number: attemptNumberOf(data.next_attempt_number),
    retry_not_before: timestampOf(data.not_before),
    retry_failure: runtimeFailureDisplay(record, data).terminalFailure,
  }))
  return {}
}

export function queueRun(projector: LedgerProjectionHost, record: ProductLedgerRecord): LedgerProjectionChange {
  updateOpenRun(projector, record, () => ({ ...WITHOUT_WAIT, ...WITHOUT_RETRY, status: 'queued' }))
  return {}
}

export function cancelRun(projector: LedgerProjectionHost, record: ProductLedgerRecord): LedgerProjectionChange {
  // Written without updateOpenRun, so activeRunIds isn't touched here: a run being cancelled stays
  // listed if it was.
  projector.updateRun(record.run_id ?? '', { ...WITHOUT_WAIT, ...WITHOUT_RETRY, status: 'cancelling' })
  return {}
}

export function endRun(
  outcome: 'completed' | 'cancelled' | 'interrupted',
): (projector: LedgerProjectionHost, record: ProductLedgerRecord) => LedgerProjectionChange {
  // The outcome is fixed beforehand, so that one handler serves three events. The message ends as
  // COMPLETED in all three; the difference is kept in the run and its notes.
  return (projector, record) => {
    finishProjectedRun(projector.runs, record, outcome)
    terminalizeOwnedNoteAuthoring(projector, record, NOTE_OUTCOMES[outcome])
    return projector.finishRun(record, ChatMessageStatus.COMPLETED)
  }
}

export function failRun(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  data: EventData,
): LedgerProjectionChange {
  const failure = runtimeFailureDisplay(record, data)
  // The run keeps just the terminal failure, while the message gets the whole display below.
  finishProjectedRun(projector.runs, record, 'failed', failure.terminalFailure)
  terminalizeOwnedNoteAuthoring(projector, record, 'failed')
  return projector.finishRun(record, ChatMessageStatus.FAILED, failure)
}

/**
 * What becomes of notes still being written when the run ends. Even a completed run leaves them
 * 'failed', while an interrupted one leaves them 'recoverable'.
 */
const NOTE_OUTCOMES = { completed: 'failed', cancelled: 'cancelled', interrupted: 'recoverable' } as const

/** Answers whether the run can go on at all. */
function updateOpenRun(
  projector: LedgerProjectionHost,
  { run_id = '' }: ProductLedgerRecord,
  change: (run: ProjectedRun | undefined) => Partial<ProjectedRun>,
): boolean {
  const run = projector.runs.get(run_id)
  // An unknown run passes, since its first record may be any of these events; the change then gets
  // undefined for it.
  if (run && !isOpenRun(run)) return false
  projector.updateRun(run_id, change(run))
  // Waiting and queued runs count as active too. Private ones are updated but never listed here.
  if (!projector.isPrivateModelRun(run_id)) projector.activeRunIds.add(run_id)
  return true
}

function showActive(
  projector: LedgerProjectionHost,
  { run_id, occurred_at }: ProductLedgerRecord,
): LedgerProjectionChange {
  // Leaves before a message is made: otherwise a private run would put an empty answer into the
  // conversation.
  if (!run_id || projector.isPrivateModelRun(run_id)) return {}
  projector.activeRunIds.add(run_id)
  // Without a message identifier the message is looked up by its run, so admitting and then
  // starting a run lead to the same one.
  return { messageIndex: projector.ensureAssistantMessage(undefined, run_id, occurred_at), runActive: true }
}
