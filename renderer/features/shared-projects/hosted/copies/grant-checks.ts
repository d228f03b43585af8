import { type DescMessage, type MessageShape, toBinary } from '@bufbuild/protobuf'
import type { Timestamp } from '@bufbuild/protobuf/wkt'
import { decodeStrict, sameBytes } from '@quillstead/agent-protocol/codec'
import { requireIdentifier } from '../require-identifier.ts'

/** What is checked alike in everything that a member allows on their own device. */

const MAX_REVIEW_BYTES = 8192

/** The project for which a member allows something. */
export interface GrantedProject {
  readonly projectHandle: string
  /** Throws once the device doesn't let this login into the project any more. */
  requireCurrent(): void
}

/** What the device sends for the member to read. They confirm exactly these bytes, by their digest. */
export interface SentReview {
  readonly canonicalReview: Uint8Array
  readonly reviewDigest?: { readonly value: Uint8Array }
}

export function ensureGrant(condition: unknown): asserts condition {
  if (!condition) throw new Error('INVALID_LOCAL_GRANT')
}

export function readSentReview<Schema extends DescMessage>(
  schema: Schema,
  { canonicalReview, reviewDigest }: SentReview,
): { review: MessageShape<Schema>; digest: Uint8Array } {
  ensureGrant(canonicalReview.length > 0 && canonicalReview.length <= MAX_REVIEW_BYTES)
  return { review: readCanonical(schema, canonicalReview), digest: requireDigest(reviewDigest).slice() }
}

/** Refuses bytes that say the same in another way. */
export function readCanonical<Schema extends DescMessage>(schema: Schema, bytes: Uint8Array): MessageShape<Schema> {
  const record = decodeStrict(schema, bytes)
  ensureGrant(sameBytes(toBinary(schema, record), bytes))
  return record
}

export function requireDigest(digest: { readonly value: Uint8Array } | undefined): Uint8Array {
  ensureGrant(digest?.value.length === 32)
  return digest.value
}

export function requireIdentifiers(...ids: readonly ({ readonly value: string } | undefined)[]): void {
  for (const id of ids) requireIdentifier(id?.value)
}

export function requireMilliseconds(time: Timestamp | undefined): number {
  ensureGrant(time)
  const milliseconds = Number(time.seconds) * 1000 + time.nanos / 1_000_000
  ensureGrant(Number.isSafeInteger(milliseconds) && milliseconds >= 0)
  return milliseconds
}
