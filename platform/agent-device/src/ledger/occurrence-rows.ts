import { fromBinary } from '@bufbuild/protobuf'
import { ErrorCode } from '@quillstead/agent-protocol/common'
import {
  AutomationGoalDefinitionSchema,
  AutomationGoalStatus,
  AutomationOccurrenceStatus as Status,
} from '@quillstead/agent-protocol/local_runtime'
import type { DomainEvent } from '@quillstead/agent-protocol/records'
import type { Store } from '../storage/store.ts'
import type { AutomationRow, OccurrenceRow } from './tables/automations.ts'

/**
 * Those that wait, are in hand, or run. Only with these very words the database uses the index of the few, and only if
 * it may not use that of an automation (`+automation`), which has many.
 */
export const IS_OPEN = `status IN (${Status.QUEUED}, ${Status.CLAIMED}, ${Status.RUNNING})`

/** The last record of a run that an automation has begun tells how the automation fares. */
export function endOccurrenceWithRun(store: Store, runId: string, event: DomainEvent['event'], at: number): void {
  const occurrence = store.first<OccurrenceRow>('SELECT * FROM occurrence WHERE run = ?', runId)
  if (!occurrence) return
  if (event.case === 'runCompleted') settleOccurrence(store, occurrence, { status: Status.SUCCEEDED }, at)
  else if (event.case === 'runCancelled') settleOccurrence(store, occurrence, { status: Status.CANCELLED }, at)
  else {
    const code = event.case === 'runFailed' ? event.value.error?.code : undefined
    // Its tools may have worked, so it isn't repeated.
    const error = code === undefined ? 'RUN_INTERRUPTED' : ErrorCode[code]
    settleOccurrence(store, occurrence, { status: Status.FAILED, error }, at)
  }
}

export interface Settlement {
  status: Status.SUCCEEDED | Status.FAILED | Status.SKIPPED | Status.CANCELLED
  /** A code. */
  error?: string
}

export function settleOccurrence(store: Store, occurrence: OccurrenceRow, end: Settlement, at: number): void {
  store.run(
    `UPDATE occurrence SET status = ?, error = ?, claim_token = NULL, worker = NULL, lease_until = NULL,
      updated_at = ? WHERE number = ?`,
    end.status,
    end.error ?? null,
    at,
    occurrence.number,
  )
  if (occurrence.is_by_hand || (end.status !== Status.SUCCEEDED && end.status !== Status.FAILED)) return
  const automation = store.first<AutomationRow>('SELECT * FROM automation WHERE id = ?', occurrence.automation)
  if (!automation || !fromBinary(AutomationGoalDefinitionSchema, automation.definition).deleteAfterRun) return
  takeBackOccurrences(store, automation.id, at)
  if (end.status === Status.SUCCEEDED) store.run('DELETE FROM automation WHERE id = ?', automation.id)
  else {
    const { PAUSED } = AutomationGoalStatus
    store.run('UPDATE automation SET status = ?, next_run_at = NULL WHERE id = ?', PAUSED, automation.id)
  }
}

/** Whatever of an automation hasn't begun yet. */
export function takeBackOccurrences(store: Store, automationId: string, at: number): void {
  store.run(
    `UPDATE occurrence SET status = ${Status.CANCELLED}, claim_token = NULL, worker = NULL, lease_until = NULL,
      updated_at = ? WHERE ${IS_OPEN} AND +automation = ? AND status <> ${Status.RUNNING}`,
    at,
    automationId,
  )
}
