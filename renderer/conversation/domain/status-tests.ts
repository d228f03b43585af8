/** The states of runs and of rows, and what follows from them. */

export type RunStatus =
  | 'queued'
  | 'running'
  | 'waiting'
  | 'waiting_approval'
  | 'cancelling'
  | 'cancelled'
  | 'completed'
  | 'failed'
  | 'interrupted'

export type RunWaitReason =
  | 'approval'
  | 'input'
  | 'device'
  | 'retry_backoff'
  | 'budget'
  | 'delegation'
  | 'delegation_group'
  | 'external_operation'
  | 'execution_recovery'
  | 'recovery_required'

export type TimelineItemStatus = 'pending' | 'streaming' | 'partial' | 'completed' | 'failed' | 'cancelled'

/** A status that is absent is none of these. */
export function isTerminalRunStatus(status: RunStatus | undefined): boolean {
  return status === 'completed' || status === 'failed' || status === 'cancelled' || status === 'interrupted'
}

export function isRunStreamingStatus(status: RunStatus | undefined): boolean {
  return status === 'queued' || status === 'running' || status === 'cancelling'
}

/** A run that waits for the user, the device or another time isn't active. */
export function isRunActiveStatus(status: RunStatus | undefined, waitReason?: RunWaitReason): boolean {
  if (status === 'waiting') return !waitReason || !RESTING.has(waitReason)
  return isRunStreamingStatus(status)
}

const RESTING: ReadonlySet<RunWaitReason> = new Set([
  'retry_backoff',
  'recovery_required',
  'input',
  'approval',
  'budget',
  'device',
])

/** Of entries the run's status decides, as far as there is a run. */
export function isEntryInProgress(status: TimelineItemStatus, runStatus?: RunStatus): boolean {
  if (runStatus) return !isTerminalRunStatus(runStatus)
  return status === 'streaming' || status === 'pending'
}

export function isEntryStreaming(status: TimelineItemStatus, runStatus?: RunStatus): boolean {
  return runStatus ? isRunStreamingStatus(runStatus) : status === 'streaming'
}

export function shouldShowEntryStreamingIndicator(
  status: TimelineItemStatus,
  runStatus?: RunStatus,
  isSettling = false,
): boolean {
  return !isSettling && (status === 'pending' || status === 'streaming') && isEntryStreaming(status, runStatus)
}

export function isEntryRunActive(
  status: TimelineItemStatus,
  runStatus?: RunStatus,
  waitReason?: RunWaitReason,
): boolean {
  return runStatus ? isRunActiveStatus(runStatus, waitReason) : status === 'streaming'
}
