import type { ContentRef } from '@quillstead/types/product-record'
import { codeOf } from '../../shell/diagnostics/thrown-values.ts'
import { type RuntimeErrorEnvelope, runtimeErrorEnvelope } from './error-reply.ts'

/** Why a stream of the agent runtime ended where it can go on: `resume_cursor` says from where. */
export interface ProductStreamErrorDetails {
  schema_version: 'quillstead.product.agent.v1'
  code: 'cursor_compacted' | 'cursor_epoch_stale'
  category: string
  message: string
  retryable: boolean
  retry_after_ms?: number
  correlation_id: string
  snapshot_id: string
  resume_cursor: string
}

export class AgentRuntimeStreamError extends Error {
  override readonly name = 'AgentRuntimeStreamError'
  readonly details: ProductStreamErrorDetails

  constructor(details: ProductStreamErrorDetails) {
    super(details.message)
    this.details = details
  }
}

/** The runtime answered for somebody or something else than was asked. No retry can mend that. */
export class AgentRuntimeDataAuthorityError extends Error {
  override readonly name = 'AgentRuntimeDataAuthorityError'
}

/** The agent on this device can't take product requests yet. */
export class AgentRuntimeProductVerticalUnavailableError extends Error {
  override readonly name = 'AgentRuntimeProductVerticalUnavailableError'
  readonly code = 'AGENT_RUNTIME_PRODUCT_VERTICAL_NOT_RELEASED'
  readonly retryable = true
  readonly blockers: readonly unknown[]
  readonly readiness: unknown

  constructor(readiness?: { readonly blockers?: unknown }) {
    super('Quillstead 本地服务尚未准备完成')
    this.blockers = Array.isArray(readiness?.blockers) ? readiness.blockers : []
    this.readiness = readiness
  }
}

export class AgentRuntimeProductOperationUnavailableError extends Error {
  override readonly name = 'AgentRuntimeProductOperationUnavailableError'
  readonly code = 'AGENT_RUNTIME_PRODUCT_OPERATION_NOT_RELEASED'
  readonly operation: string

  constructor(operation: string) {
    super(`当前版本暂不支持此操作：${operation}`)
    this.operation = operation
  }
}

/** The product service has refused a request, or something between here and there. */
export class AgentRuntimeHttpError extends Error {
  override readonly name: string = 'AgentRuntimeHttpError'
  readonly status: number
  readonly body: unknown
  /** What the service itself says about it. The next three are taken from there. */
  readonly details: RuntimeErrorEnvelope | undefined
  readonly code: string | undefined
  readonly runtimeCode: string | undefined
  readonly retryable: boolean | undefined

  constructor(message: string, status: number, body: unknown) {
    super(message)
    this.status = status
    this.body = body
    this.details = runtimeErrorEnvelope({ body })
    this.code = this.details?.code
    this.runtimeCode = this.details?.code
    this.retryable = this.details?.retryable
  }
}

export class AgentRuntimeConversationUnavailableError extends AgentRuntimeHttpError {
  override readonly name = 'AgentRuntimeConversationUnavailableError'
  readonly conversationId: string

  constructor(conversationId: string, body: unknown) {
    super('Agent Runtime Conversation is no longer available', 404, body)
    this.conversationId = conversationId
  }
}

/** The product service has refused a command and says why. */
export class AgentRuntimeCommandError extends Error {
  override readonly name = 'AgentRuntimeCommandError'
  readonly details: RuntimeErrorEnvelope
  readonly status: number
  readonly code: string
  readonly runtimeCode: string
  readonly runtimeCategory: string
  readonly retryable: boolean
  readonly correlationId: string
  readonly retryAfterMs: number | undefined

  constructor(envelope: RuntimeErrorEnvelope, status: number) {
    super(envelope.message)
    this.details = envelope
    this.status = status
    this.code = envelope.code
    this.runtimeCode = envelope.code
    this.runtimeCategory = envelope.category
    this.retryable = envelope.retryable
    this.correlationId = envelope.correlation_id
    this.retryAfterMs = envelope.retry_after_ms
  }
}

export class AgentRuntimeDataTransferIdleError extends Error {
  readonly code = 'DEADLINE_EXCEEDED'
  readonly runtimeCategory = 'TIMEOUT'
  readonly retryable = true

  constructor() {
    super('Agent Runtime data transfer made no progress before its idle deadline')
  }
}

/** Content isn't what its reference says. */
export class AgentContentIntegrityError extends Error {
  override readonly name = 'AgentContentIntegrityError'
  readonly code = 'content_integrity_failed'
  readonly reason: 'length_mismatch' | 'hash_mismatch'
  readonly contentId: string
  readonly expectedByteLength: string
  readonly actualByteLength: number

  constructor(
    reason: 'length_mismatch' | 'hash_mismatch',
    { content_id, byte_length }: ContentRef,
    actualByteLength: number,
  ) {
    super(`Agent Runtime content ${reason === 'length_mismatch' ? 'length' : 'hash'} verification failed`)
    this.reason = reason
    this.contentId = content_id
    this.expectedByteLength = byte_length
    this.actualByteLength = actualByteLength
  }
}

/** Streams can't run now: the computer sleeps, or there is no network. */
export class SubscriptionSuspendedError extends Error {
  override readonly name: string = 'SubscriptionSuspendedError'
  readonly reason: string

  constructor(reason = 'host_inactive') {
    super('Subscription suspended by its host lifecycle')
    this.reason = reason
  }
}

/** The page's clocks stood still while a stream was watched, so nobody knows whether it is alive. */
export class AgentRuntimeSseObservationInterruptedError extends SubscriptionSuspendedError {
  override readonly name = 'AgentRuntimeSseObservationInterruptedError'
  readonly streamName: string
  readonly timerLagMs: number

  constructor(streamName: string, timerLagMs: number) {
    super()
    this.streamName = streamName
    this.timerLagMs = timerLagMs
  }
}

export class AgentRuntimeSseLivenessError extends Error {
  override readonly name = 'AgentRuntimeSseLivenessError'
  readonly streamName: string
  readonly timeoutMs: number

  constructor(streamName: string, timeoutMs: number) {
    super(`Agent Runtime SSE stream ${streamName} received no bytes for ${timeoutMs}ms`)
    this.streamName = streamName
    this.timeoutMs = timeoutMs
  }
}

/** The last word of a stream: why the service closes it. */
export interface SseStreamEnd {
  schema_version: 'quillstead.sse-stream-end.v1'
  reason: 'ticket_expired' | 'source_closed' | 'upstream_closed' | 'runtime_error' | 'internal_error'
  retryable: boolean
  stream_id: string
  ticket_expires_at_ms?: number | null
}

export class AgentRuntimeSseStreamEndError extends Error {
  override readonly name = 'AgentRuntimeSseStreamEndError'
  readonly end: SseStreamEnd
  readonly code: string
  readonly retryable: boolean

  constructor(end: SseStreamEnd) {
    super(`Agent Runtime SSE stream ended: ${end.reason}`)
    this.end = end
    this.code = `sse_stream_${end.reason}`
    this.retryable = end.retryable
  }
}

/** The code of any failure; empty when it has none that is fit for logs and decisions. */
export function failureCodeOf(error: unknown): string {
  const code = codeOf(error)
  return code && /^[A-Z][A-Z0-9_]{1,95}$/.test(code) ? code : ''
}
