import { createHash } from 'node:crypto'
import { create, type DescMessage, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { sameBytes } from '@quillstead/agent-protocol/codec'
import { RELAY_PATH } from '../../../wire/relay-messages.ts'
import { DeviceFailure } from '../../failure.ts'

/** What users read before they allow something on their device. They confirm exactly these bytes, by their digest. */
export interface Reviewed {
  canonicalReview: Uint8Array
  reviewDigest: { value: Uint8Array }
}

export function reviewOf<Schema extends DescMessage>(schema: Schema, fields: MessageInitShape<Schema>): Reviewed {
  const canonicalReview = toBinary(schema, create(schema, fields))
  return { canonicalReview, reviewDigest: { value: sha256(canonicalReview) } }
}

/** Reviews that wait for the user's word. Nothing is allowed by them, and a restart forgets them. */
export function createPendingReviews<Pending extends Reviewed & { principalId: string }>() {
  const pending = new Map<string, Pending>()
  return {
    add(id: string, review: Pending): void {
      pending.set(id, review)
      if (pending.size > MAX_PENDING) pending.delete(pending.keys().next().value!)
    },
    /** For whoever has read it. Each can be confirmed once. */
    take(id: string, principalId: string, reviewDigest: { value: Uint8Array } | undefined): Pending {
      const review = pending.get(id)
      const isSame = reviewDigest && review && sameBytes(review.reviewDigest.value, reviewDigest.value)
      if (!isSame || review.principalId !== principalId) {
        throw new DeviceFailure('RUNTIME_NOT_FOUND', 'This is no longer waiting to be confirmed')
      }
      pending.delete(id)
      return review
    },
  }
}

export function sha256(content: Uint8Array | string): Uint8Array {
  return new Uint8Array(createHash('sha256').update(content).digest())
}

/** There is one service that devices know. Its real address changes with each start. */
export const CONTROL_ORIGIN = { value: sha256(RELAY_PATH) }

const MAX_PENDING = 16
