import { ErrorCategory, ErrorCode } from '@quillstead/agent-protocol/common'
import { RUN_REASONS } from '@quillstead/types/run-reasons'
import { errorTrace } from '../error-trace.ts'
import { DeviceFailure } from '../failure.ts'
import type { RunError } from '../ledger/run-journal.ts'
import { diskFailure } from '../storage/storage-errors.ts'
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

/** What the user may be told. Anything unforeseen is only logged. */
export function foreseen(error: unknown, log: DeviceLog): DeviceFailure {
  if (error instanceof DeviceFailure) return error
  log.warn('agent_failed', errorTrace(error))
  return diskFailure(error) ?? new DeviceFailure('INTERNAL_INVARIANT_VIOLATED', RUN_REASONS.ownFault)
}
