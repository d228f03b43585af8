import { ConversationDomainError } from './errors.ts'
import type { ActivityStatus, ApprovalStatus, RunStatus, SyncStatus } from './snapshot.ts'

/** Whatever has ended stays as it ended; before, everything may follow. A status may always follow itself. */
export const canTransitionActivityStatus = endingWith<ActivityStatus>('completed', 'failed', 'cancelled', 'interrupted')
export const canTransitionRunStatus = endingWith<RunStatus>('completed', 'failed', 'cancelled', 'interrupted')
export const canTransitionApprovalStatus = endingWith<ApprovalStatus>('approved', 'rejected', 'expired', 'cancelled')
/** A connection never ends for good. */
export const canTransitionSyncStatus = endingWith<SyncStatus>()

export function requireTransition<Status extends string>(
  canTransition: (from: Status, to: Status) => boolean,
  subject: string,
  from: Status,
  to: Status,
): void {
  if (canTransition(from, to)) return
  throw new ConversationDomainError('invalid_transition', `${subject} cannot transition ${from} -> ${to}`)
}

function endingWith<Status extends string>(...ends: Status[]): (from: Status, to: Status) => boolean {
  return (from, to) => from === to || !ends.includes(from)
}
