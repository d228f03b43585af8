import { toBinary } from '@bufbuild/protobuf'
import { BinaryReader } from '@bufbuild/protobuf/wire'
import {
  ConversationProjectionSnapshotSchema,
  type ConversationProjectionSnapshot,
} from '@quillstead/agent-protocol/runtime'
import { invalid } from './scalars.ts'

/** Answers the 32 bytes of the SHA-256 digest. */
export interface ProjectionHash {
  sha256(bytes: Uint8Array): Promise<Uint8Array>
}

/** The digest that Node and pages have built in. */
export const webProjectionHash: ProjectionHash = Object.freeze({
  // Every reply lies in memory of its own, never in shared memory, which the type would allow.
  sha256: async (bytes: Uint8Array) =>
    new Uint8Array(await crypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>)),
})

/**
 * Checks that a snapshot is what the runtime has made its checksum of: its own encoding without the checksum.
 * `encoding` is the snapshot as it came. That is nearly always this very encoding, and hashing it costs a hundredth of
 * encoding the snapshot anew.
 */
export async function assertProjectionChecksum(
  snapshot: ConversationProjectionSnapshot,
  hash: ProjectionHash,
  encoding?: Uint8Array,
): Promise<void> {
  const checksum = snapshot.checksum?.value
  if (checksum?.length !== 32) return invalid('snapshot checksum')
  const received = encoding && withoutField(encoding, ConversationProjectionSnapshotSchema.field.checksum.number)
  if (received && constantTimeEqual(checksum, await hash.sha256(received))) return
  const encoded = toBinary(ConversationProjectionSnapshotSchema, { ...snapshot, checksum: undefined })
  if (!constantTimeEqual(checksum, await hash.sha256(encoded))) invalid('snapshot checksum')
}

/** Takes the same time wherever two digests differ. */
export function constantTimeEqual(left: Uint8Array, right: Uint8Array): boolean {
  if (left.length !== right.length) return false
  let difference = 0
  for (const [index, byte] of left.entries()) difference |= byte ^ (right[index] ?? 0)
  return difference === 0
}

/** The encoding of the inner message in a field, if the message has it exactly once: several would be merged. */
export function innerMessage(message: Uint8Array, field: number): Uint8Array | undefined {
  const place = onlyPlace(message, field)
  if (!place) return undefined
  const reader = new BinaryReader(message.subarray(place.start, place.end))
  reader.tag()
  return reader.bytes()
}

function withoutField(message: Uint8Array, field: number): Uint8Array | undefined {
  const place = onlyPlace(message, field)
  if (!place) return undefined
  const rest = new Uint8Array(message.length - place.end + place.start)
  rest.set(message.subarray(0, place.start))
  rest.set(message.subarray(place.end), place.start)
  return rest
}

function onlyPlace(message: Uint8Array, field: number): { start: number; end: number } | undefined {
  const reader = new BinaryReader(message)
  let place: { start: number; end: number } | undefined
  while (reader.pos < reader.len) {
    const start = reader.pos
    const [number, wireType] = reader.tag()
    reader.skip(wireType, number)
    if (number !== field) continue
    if (place) return undefined
    place = { start, end: reader.pos }
  }
  return place
}
