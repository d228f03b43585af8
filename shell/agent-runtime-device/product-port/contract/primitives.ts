import {
  DECIMAL_U64_PATTERN,
  MAX_U64,
  POSITIVE_DECIMAL_U64_PATTERN,
  PRODUCT_SCHEMA,
} from '@quillstead/agent-runtime-product-client/scalars'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { RuntimeProductPortError, type RuntimeProductPortErrorCode } from '../port-error.ts'

/** The rules that all requests share. A key that is there with the value null counts as given, and breaks them. */

/** A page's request, of which only the schema is known yet. */
export type ProductRequest = Readonly<Record<string, unknown>>

export interface WireId {
  value: string
}

/** A position of a conversation's ledger, as the protocol's numbers. */
export interface LedgerGuard {
  homeEpoch: bigint
  afterConversationSeq: bigint
}

/** Requests of earlier versions carry this schema. */
const LEGACY_PRODUCT_SCHEMA = 'tavel.product.agent.v1'

/** The request under the current schema, or null. */
export function normalizeProductRequest(value: unknown): ProductRequest | null {
  if (!isRecord(value)) return null
  if (value.schema_version === PRODUCT_SCHEMA) return value
  return value.schema_version === LEGACY_PRODUCT_SCHEMA ? { ...value, schema_version: PRODUCT_SCHEMA } : null
}

export function canonicalUuid(value: unknown, code: RuntimeProductPortErrorCode): string {
  return isCanonicalUuid(value) ? value : refuse(code)
}

/** For identifiers whose form is the device's own matter. */
export function wireId(value: unknown, label: string): WireId {
  if (isText(value, 256)) return { value }
  throw new RuntimeProductPortError('INVALID_IDENTIFIER', `invalid ${label}`)
}

export function normalizedIdempotencyKey(value: unknown): string {
  const isKey = typeof value === 'string' && /^[!-~]{1,200}$/.test(value)
  return isKey ? value : refuse('INVALID_IDEMPOTENCY_KEY')
}

export function validDecimalU64(value: unknown): value is string {
  return typeof value === 'string' && DECIMAL_U64_PATTERN.test(value) && BigInt(value) <= MAX_U64
}

/** As `validDecimalU64`, but a whole number may also come as such. */
export function isWholeU64(value: unknown): value is string | number {
  return (typeof value === 'string' || typeof value === 'number') && validDecimalU64(String(value))
}

export function isPositiveU64(value: unknown): value is string | number {
  return isWholeU64(value) && POSITIVE_DECIMAL_U64_PATTERN.test(String(value))
}

/** Where the sender of a write saw the end of the conversation. */
export function productExpectedCursor(value: unknown, conversationId: unknown): LedgerGuard {
  if (!isRecord(value) || value.conversation_id !== conversationId) return refuse('INVALID_EXPECTED_CURSOR')
  const { home_epoch, after_conversation_seq } = value
  if (!isPositiveU64(home_epoch) || !isWholeU64(after_conversation_seq)) return refuse('INVALID_EXPECTED_CURSOR')
  return { homeEpoch: BigInt(home_epoch), afterConversationSeq: BigInt(after_conversation_seq) }
}

export function isDateTime(value: unknown): value is string {
  return typeof value === 'string' && Number.isFinite(Date.parse(value))
}

export function wireTimestamp(dateTime: string): { seconds: bigint; nanos: number } {
  return timestampFromMs(Date.parse(dateTime))
}

export function timestampFromMs(milliseconds: number): { seconds: bigint; nanos: number } {
  const seconds = Math.floor(milliseconds / 1000)
  return { seconds: BigInt(seconds), nanos: (milliseconds - seconds * 1000) * 1_000_000 }
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Whether a value is a text that isn't empty, nor longer than that many UTF-16 code units. */
export function isText(value: unknown, maxLength = Infinity): value is string {
  return typeof value === 'string' && value !== '' && value.length <= maxLength
}

export function isWholeNumber(value: unknown, min: number, max: number): value is number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= min && value <= max
}

export function refuse(code: RuntimeProductPortErrorCode): never {
  throw new RuntimeProductPortError(code)
}
