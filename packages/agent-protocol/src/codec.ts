import { fromBinary, toBinary, type DescMessage, type MessageShape } from '@bufbuild/protobuf'

/** Decodes a message without the fields that its schema doesn't know. `fromBinary` keeps them. */
export function decodeStrict<Schema extends DescMessage>(schema: Schema, bytes: Uint8Array): MessageShape<Schema> {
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

export function sameBytes(left: Uint8Array, right: Uint8Array): boolean {
  return left.length === right.length && left.every((byte, index) => byte === right[index])
}
