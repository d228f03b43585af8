import { fromBinary, toBinary, type DescMessage, type MessageShape } from '@bufbuild/protobuf'
import { assertWellFormed } from './well-formed.ts'

/** Decodes a message that comes from outside. `fromBinary` alone makes half a message of some broken bytes. */
export function decodeReply<Schema extends DescMessage>(schema: Schema, bytes: Uint8Array): MessageShape<Schema> {
  assertWellFormed(schema, bytes)
  return fromBinary(schema, bytes)
}

/** Like `decodeReply`, but without the fields that the schema doesn't know. */
export function decodeStrict<Schema extends DescMessage>(schema: Schema, bytes: Uint8Array): MessageShape<Schema> {
  assertWellFormed(schema, bytes)
  return fromBinary(schema, bytes, { readUnknownFields: false })
}

/** Whether two messages are encoded to the same bytes, which is how the protocol compares whole messages. */
export function sameEncoding<Schema extends DescMessage>(
  schema: Schema,
  left: MessageShape<Schema>,
  right: MessageShape<Schema>,
): boolean {
  return sameBytes(toBinary(schema, left), toBinary(schema, right))
}

/** In a loop of its own, which takes a tenth of the time of `every`: whole files are compared in this way. */
export function sameBytes(left: Uint8Array, right: Uint8Array): boolean {
  if (left.length !== right.length) return false
  for (let index = 0; index < left.length; index++) {
    if (left[index] !== right[index]) return false
  }
  return true
}
