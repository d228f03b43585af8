/*
 * Closes runs in the projector's map and settles tool calls whose outcome is in doubt. A finished
 * run is replaced by a new object, while tool calls are changed in place. What a call in doubt
 * shows depends on the wait of its run, so reconcileRunToolCalls needs the run as it is after its
 * change: once the wait is wiped, a call that was being verified falls to an unknown result.
 */
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { RunFailure, RunStatus } from '@quillstead/types/run-records'
import type { ProjectedToolCall } from './ledger-message.ts'
import { ledgerText } from './ledger-texts.ts'
import type { ProjectedRun } from './projection-types.ts'

/** What a run that goes on no longer has. */
export const WITHOUT_WAIT = {
  wait_reason: undefined,
  recovery_error_code: undefined,
  wait_interaction_id: undefined,
  wait_invocation_id: undefined,
  wait_child_activity_id: undefined,
  wait_delegation_group_id: undefined,
} satisfies Partial<ProjectedRun>

/**
 * Spread behind a run's own fields, the explicit undefined values overwrite the old retry. Leaving
 * the keys out would keep it.
 */
export const WITHOUT_RETRY = {
  next_attempt_number: undefined,
  retry_not_before: undefined,
  retry_failure: undefined,
} satisfies Partial<ProjectedRun>

/** Open runs can go on. Those that are being cancelled can't. */
export function isOpenRun(run: ProjectedRun): boolean {
  return OPEN.has(run.status)
}

const OPEN: ReadonlySet<RunStatus> = new Set(['queued', 'running', 'waiting'])

export type RunOutcome = 'completed' | 'failed' | 'cancelled' | 'interrupted'

export function finishProjectedRun(
  runs: Map<string, ProjectedRun>,
  record: ProductLedgerRecord,
  status: RunOutcome,
  failure?: RunFailure,
): void {
  // Both checks come before the write, so a record that is refused leaves the map as it was.
  if (!record.run_id) throw new Error('Run terminal record has no Run identity')
  const run = runs.get(record.run_id)
  if (!run) throw new Error('Run lifecycle record has no admitted Run')
  // The status has to follow the spread of the old run, which carries its own. A failure that
  // comes with another outcome than 'failed' is dropped.
  runs.set(record.run_id, {
    ...run,
    ...WITHOUT_WAIT,
    ...WITHOUT_RETRY,
    status,
    finished_at: record.occurred_at,
    terminal_failure: status === 'failed' ? failure : undefined,
  })
}

/** The outcome of a tool may be unknown. As long as its run waits for it, somebody is finding out. */
export function reconcileRunToolCalls(
  calls: ReadonlyMap<string, ProjectedToolCall>,
  runIds: ReadonlyMap<string, string>,
  run: ProjectedRun,
): void {
  for (const [invocationId, call] of calls) {
    const isOpen = call.runtime_status === 'reconciling' || call.runtime_status === 'result_unknown'
    if (!isOpen || runIds.get(invocationId) !== run.run_id) continue
    // If a run waits on external operation A while A and B are both open, A goes on executing
    // without an end time, and B becomes cancelled, ending at its own end time or else at the
    // run's.
    const isVerified = isWaitingForTool(run, invocationId)
    Object.assign(call, isVerified ? verifyingResult() : unknownResult())
    call.end_time = isVerified ? undefined : (call.end_time ?? run.finished_at)
  }
}

export function isWaitingForTool(run: ProjectedRun | undefined, invocationId: string): boolean {
  return (
    run?.status === 'waiting' && run.wait_reason === 'external_operation' && run.wait_invocation_id === invocationId
  )
}

export type UncertainResult = Pick<ProjectedToolCall, 'status' | 'runtime_status' | 'error'>

export function verifyingResult(): UncertainResult {
  return { status: 'executing', runtime_status: 'reconciling', error: ledgerText('toolCalls.verifying') }
}

export function unknownResult(): UncertainResult {
  return { status: 'cancelled', runtime_status: 'result_unknown', error: ledgerText('toolCalls.resultUnknown') }
}
