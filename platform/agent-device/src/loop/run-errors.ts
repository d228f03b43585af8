import { ErrorCategory, ErrorCode } from '@quillstead/agent-protocol/common'
import { DeviceFailure } from '../failure.ts'
import type { RunError } from '../ledger/run-journal.ts'
import type { DeviceLog } from '../surroundings.ts'

/** How a run tells the user why it has ended. */
export function runErrorOf({ code, category, message, retryable }: DeviceFailure): RunError {
  return {
    code: ErrorCode[code as keyof typeof ErrorCode] ?? ErrorCode.INTERNAL_INVARIANT_VIOLATED,
    category: ErrorCategory[category],
    safeMessage: message,
    retryable,
  }
}

/** Failures that nobody has foreseen are logged without their message, which may quote what the user has written. */
export function foreseen(error: unknown, log: DeviceLog): DeviceFailure {
  if (error instanceof DeviceFailure) return error
  const at = error instanceof Error ? error.stack?.split('\n').filter((line) => line.startsWith('    at ')) : []
  log.warn('agent_failed', { error: error instanceof Error ? error.name : typeof error, at: at?.slice(0, 6) })
  return new DeviceFailure('INTERNAL_INVARIANT_VIOLATED', 'The agent has failed for a reason of its own.')
}
