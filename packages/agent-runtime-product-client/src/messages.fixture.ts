import { create, toBinary, type DescMessage, type MessageInitShape } from '@bufbuild/protobuf'
import { AgentRuntimeProductProtocolError } from './scalars.ts'

/** Plain parts for the messages of a reply: `create` and `encode` take them wherever a message has a message. */

/** The same number gives the same identifier. */
export function uuid(number: number): string {
  return `00000000-0000-4000-8000-${number.toString(16).padStart(12, '0')}`
}

export function id(number: number): { value: string } {
  return { value: uuid(number) }
}

export const DIGEST = { value: new Uint8Array(32).fill(0xab) }
export const DIGEST_TEXT = 'ab'.repeat(32)

export const TIME = { seconds: 1_700_000_000n, nanos: 250_000_000 }
export const TIME_TEXT = '2023-11-14T22:13:20.250Z'

export function content(number: number) {
  return { contentId: id(number), mediaType: 'text/plain', byteLength: 5n, sha256: DIGEST }
}

export function contentRecord(number: number) {
  return { content_id: uuid(number), media_type: 'text/plain', byte_length: '5', sha256: DIGEST_TEXT }
}

export function encode<Schema extends DescMessage>(schema: Schema, message: MessageInitShape<Schema>): Uint8Array {
  return toBinary(schema, create(schema, message))
}

/** The field that a mapping refuses a reply for. Any other failure, or none, fails the test. */
export function refusedField(map: () => unknown): string {
  try {
    map()
  } catch (error) {
    if (error instanceof AgentRuntimeProductProtocolError) return error.details.field
    throw error
  }
  throw new Error('Nothing was refused')
}
