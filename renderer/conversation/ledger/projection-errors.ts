import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'

/** The projection contradicts itself or its source. */
export class AgentRuntimeProjectionIntegrityError extends Error {
  override readonly name = 'AgentRuntimeProjectionIntegrityError'
}

/** A record couldn't be applied. A projection that was read after it may show what it has brought. */
export class AgentRuntimeLiveProjectionError extends Error {
  override readonly name = 'AgentRuntimeLiveProjectionError'
  readonly record: ProductLedgerRecord
  readonly projectionError: Error

  constructor(record: ProductLedgerRecord, projectionError: Error) {
    super(`Agent Runtime live record projection failed: ${projectionError.message}`, { cause: projectionError })
    this.record = record
    this.projectionError = projectionError
  }
}

export class AgentRuntimeSessionClosedError extends Error {
  override readonly name = 'AgentRuntimeSessionClosedError'

  constructor() {
    super('Agent Runtime durable session closed while recovering')
  }
}

/** Two parts of an answer were read a moment apart. The next reading will agree. */
export class AgentRuntimeAuthorityReadSkewError extends Error {
  override readonly name = 'AgentRuntimeAuthorityReadSkewError'

  constructor() {
    super('Agent Runtime Conversation authority is still converging')
  }
}

/**
 * Whether a failure ends the projection for good. Everything else may pass: a service that restarts, for example, breaks
 * off what is being read. Failures are told by name, too, since some have crossed the bridge.
 */
export function isTerminalProjectionFailure(failure: unknown): boolean {
  const error = membersOf(failure)
  if (FINAL_ERRORS.has(error.name)) return true
  const details = membersOf(error.details)
  const runtimeCode = textUnlessEmpty(error.runtimeCode)
  const code = runtimeCode ?? textUnlessEmpty(error.code) ?? textUnlessEmpty(details.code) ?? ''
  if (PASSING_CODES.has(code.toLowerCase())) return false
  // Accidents on the way to the runtime have nothing but a general code.
  if (!runtimeCode && GENERAL_CODES.has(code)) return false
  return error.retryable === false || details.retryable === false
}

const FINAL_ERRORS: ReadonlySet<unknown> = new Set([
  'AgentRuntimeConversationUnavailableError',
  'AgentRuntimeDataAuthorityError',
  'AgentRuntimeProjectionIntegrityError',
])

/** The first two bring their own recovery. */
const PASSING_CODES: ReadonlySet<string> = new Set(['cursor_epoch_stale', 'cursor_compacted', 'cancelled'])
const GENERAL_CODES: ReadonlySet<string> = new Set(['AGENT_RUNTIME_DEVICE_COMMAND_FAILED', 'DESKTOP_COMMAND_FAILED'])

/** An older service doesn't know this read. */
export function isUnimplementedRead(failure: unknown): boolean {
  const { status, grpcCode, code } = membersOf(failure)
  return status === 404 || status === 405 || status === 501 || grpcCode === 12 || code === 'UNIMPLEMENTED'
}

/** The conversation no longer refers to the content. A new reading of it does without. */
export function isUnreachableContentError(failure: unknown): boolean {
  const { name, status, runtimeCode, message } = membersOf(failure)
  const isRefusal =
    name === 'AgentRuntimeHttpError'
      ? status === 404 && runtimeCode === 'participant_not_authorized'
      : runtimeCode === 'PARTICIPANT_NOT_AUTHORIZED'
  return isRefusal && message === 'Content is not reachable from the authorized Conversation'
}

/** The stream needs another ticket, which the next subscription gets. */
export function isExpiredTicketStreamEnd(failure: unknown): boolean {
  const end = streamEndOf(failure)
  return end?.reason === 'ticket_expired' && end.retryable === true
}

export function streamEndDetails(failure: unknown): Record<string, unknown> {
  const end = streamEndOf(failure)
  if (!end) return {}
  const { reason, stream_id, retryable, ticket_expires_at_ms } = end
  return { streamEndReason: reason, streamId: stream_id, retryable, ticketExpiresAtMs: ticket_expires_at_ms }
}

/** Why the page itself has ended a stream, if it has. */
export function suspensionReasonOf(failure: unknown): string | undefined {
  const { name, reason } = membersOf(failure)
  const isSuspension = name === 'SubscriptionSuspendedError' || name === 'AgentRuntimeSseObservationInterruptedError'
  return isSuspension ? (textUnlessEmpty(reason) ?? 'host_inactive') : undefined
}

export function toError(thrown: unknown): Error {
  return thrown instanceof Error ? thrown : new Error(String(thrown))
}

function streamEndOf(failure: unknown): JsonObject | undefined {
  const { name, end } = membersOf(failure)
  return name === 'AgentRuntimeSseStreamEndError' && isJsonObject(end) ? end : undefined
}

function membersOf(value: unknown): JsonObject {
  return typeof value === 'object' && value !== null ? (value as JsonObject) : {}
}

function textUnlessEmpty(value: unknown): string | undefined {
  return typeof value === 'string' && value ? value : undefined
}
