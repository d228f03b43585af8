import type { ContentRef as ContentRefMessage } from '@quillstead/agent-protocol/common'
import { bytesToHex } from '@quillstead/types/digests'
import type { ContentRef } from '@quillstead/types/product-record'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { utcText } from './utc-text.ts'

/**
 * The rules by which a field of a protocol message becomes a value of a product record. They never repair a value: the
 * first one that breaks its rule refuses the whole reply.
 */

/** Heads the product records. */
export const PRODUCT_SCHEMA = 'quillstead.product.agent.v1'

export const MAX_U64 = 2n ** 64n - 1n
export const DECIMAL_U64_PATTERN = /^(0|[1-9][0-9]{0,19})$/
export const POSITIVE_DECIMAL_U64_PATTERN = /^[1-9][0-9]{0,19}$/

/** A reply of the agent runtime breaks its contract. */
export class AgentRuntimeProductProtocolError extends Error {
  override readonly name = 'AgentRuntimeProductProtocolError'
  readonly code = 'AGENT_RUNTIME_PRODUCT_PROTOCOL_INVALID'
  readonly details: Readonly<{ field: string }>

  constructor(field: string) {
    super(`Agent Runtime Protobuf violates ${field}`)
    this.details = Object.freeze({ field })
  }
}

/** An identifier or a digest: a message around one value. */
interface Wrapper<Value> {
  readonly value: Value
}

interface Timestamp {
  readonly seconds: bigint
  readonly nanos: number
}

export function invalid(field: string): never {
  throw new AgentRuntimeProductProtocolError(field)
}

export function required<Value>(value: Value, field: string): NonNullable<Value> {
  return value ?? invalid(field)
}

export function nonEmpty(text: string | undefined, field: string): string {
  return text || invalid(field)
}

export function id(identifier: Wrapper<string> | undefined, field: string): string {
  return nonEmpty(identifier?.value, field)
}

/** An identifier without text counts as absent. */
export function optionalId(identifier: Wrapper<string> | undefined): string | undefined {
  return identifier?.value || undefined
}

export function uuid(identifier: Wrapper<string> | undefined, field: string): string {
  const text = id(identifier, field)
  return isCanonicalUuid(text) ? text : invalid(field)
}

export function optionalUuid(identifier: Wrapper<string> | undefined, field: string): string | undefined {
  return identifier?.value ? uuid(identifier, field) : undefined
}

/** A SHA-256 digest in hexadecimal digits. */
export function digest(bytes: Uint8Array | undefined, field: string): string {
  return bytes?.length === 32 ? bytesToHex(bytes) : invalid(field)
}

export function decimal(value: bigint): string {
  return value >= 0n ? value.toString() : invalid('uint64')
}

export function positive(value: bigint, field: string): string {
  return value > 0n ? value.toString() : invalid(field)
}

/** For numbers that come as text already. */
export function positiveDecimal(text: string, field: string): string {
  return POSITIVE_DECIMAL_U64_PATTERN.test(text) && BigInt(text) <= MAX_U64 ? text : invalid(field)
}

/** The time in UTC, to the millisecond. */
export function timestamp(time: Timestamp | undefined, field: string): string {
  if (!time) return invalid(field)
  // Exact for every time that has a text: those end at 8.64e15 milliseconds, whole numbers only at 9e15.
  const milliseconds = Number(time.seconds) * 1000 + Math.trunc(time.nanos / 1_000_000)
  return utcText(milliseconds) ?? invalid(field)
}

export function optionalTimestamp(time: Timestamp | undefined): string | undefined {
  return time && timestamp(time, 'timestamp')
}

export function contentRef(message: ContentRefMessage): ContentRef {
  return {
    content_id: id(message.contentId, 'content_id'),
    media_type: nonEmpty(message.mediaType, 'content media_type'),
    byte_length: decimal(message.byteLength),
    sha256: digest(message.sha256?.value, 'content sha256'),
  }
}
