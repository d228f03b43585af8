import type { ErrorCategory, ErrorCode } from '@quillstead/agent-protocol/common'

export type FailureCode = Exclude<keyof typeof ErrorCode, 'UNSPECIFIED'> | OwnCode
export type FailureCategory = Exclude<keyof typeof ErrorCategory, 'UNSPECIFIED'>

/** Codes that the protocol's closed list lacks. Goals, terminals, channels and shared projects answer with them. */
type OwnCode =
  | 'RUNTIME_CONFLICT'
  | 'RUNTIME_NOT_FOUND'
  | 'RESOURCE_NOT_FOUND'
  | 'RUNTIME_PRECONDITION_FAILED'
  | 'INVALID_REQUEST'
  | 'WORKSPACE_UNAVAILABLE'
  | 'WORKSPACE_SHARED'
  | 'BACKPRESSURE'
  | 'UNAVAILABLE'
  | 'SESSION_REJECTED'
  | `file_query_${string}`

export interface FailureOptions {
  /** Whether the same call may succeed later. Pages give up on anything else. */
  retryable?: boolean
  retryAfterMs?: number
  category?: FailureCategory
  /** A JSON value: texts and numbers, no bigint. */
  details?: unknown
}

/**
 * Refuses or fails a call. Users may see the message, so it is a sentence of our own and holds no secrets. Pages tell it
 * in the user's language where it stands in the texts of `deviceFailures`: what can happen to people belongs there.
 */
export class DeviceFailure extends Error {
  override readonly name = 'DeviceFailure'
  readonly code: FailureCode
  readonly category: FailureCategory
  readonly retryable: boolean
  readonly retryAfterMs: number | undefined
  readonly details: unknown

  constructor(code: FailureCode, message: string, options: FailureOptions = {}) {
    super(message)
    this.code = code
    this.category = options.category ?? categoryOf(code)
    this.retryable = options.retryable ?? false
    this.retryAfterMs = options.retryAfterMs
    this.details = options.details
  }
}

export function capabilityUnavailable(capability: string): DeviceFailure {
  return new DeviceFailure('CAPABILITY_UNAVAILABLE', `${capability} is not available in this version`)
}

function categoryOf(code: FailureCode): FailureCategory {
  if (code.endsWith('_NOT_FOUND')) return 'NOT_FOUND'
  if (/_(CONFLICT|STALE)$/.test(code)) return 'CONFLICT'
  if (/^(POLICY_DENIED|PARTICIPANT_NOT_AUTHORIZED|WORKSPACE_SHARED|QUOTA_EXCEEDED)$/.test(code)) return 'POLICY'
  return code === 'DEPENDENCY_TIMEOUT' ? 'TIMEOUT' : 'GENERAL'
}
