import { isUuidText } from '@quillstead/types/uuid'
import { LEGACY_PRODUCT_AGENT_SCHEMA_VERSION, PRODUCT_AGENT_SCHEMA_VERSION } from './product-constants.ts'

/** What the product service says of a request that it refuses. */
export interface RuntimeErrorEnvelope {
  schema_version: typeof PRODUCT_AGENT_SCHEMA_VERSION
  /** Such as "cursor_compacted". */
  code: string
  category: string
  message: string
  retryable: boolean
  correlation_id: string
  retry_after_ms?: number
}

/** Finds the refusal in a failed answer, which carries it as its data or body, sometimes one level deeper. */
export function runtimeErrorEnvelope(failure: unknown): RuntimeErrorEnvelope | undefined {
  const { data, body } = membersOf(failure)
  const answer = membersOf(data ?? body)
  const envelope = membersOf(answer.detail ?? answer)
  const { code, category, message, retryable, correlation_id } = envelope
  const isWhole =
    acceptRuntimeSchemaVersion(envelope) &&
    [code, category, message].every((member) => typeof member === 'string') &&
    typeof retryable === 'boolean' &&
    isUuidText(correlation_id)
  return isWhole ? (envelope as unknown as RuntimeErrorEnvelope) : undefined
}

/** Whether this is a product record. An older one becomes a current one on the spot. */
export function acceptRuntimeSchemaVersion(record: { schema_version?: unknown }): boolean {
  if (record.schema_version === LEGACY_PRODUCT_AGENT_SCHEMA_VERSION) {
    record.schema_version = PRODUCT_AGENT_SCHEMA_VERSION
  }
  return record.schema_version === PRODUCT_AGENT_SCHEMA_VERSION
}

function membersOf(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
}
