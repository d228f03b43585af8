/*
 * Feeds `assertWellFormed` short encodings written in hex. The first group shows bytes that
 * `fromBinary` accepts and the check must refuse, which is why the check exists. The others cover
 * broken encodings, valid input that must still pass, and the limit on tiny objects.
 */
import { fromBinary } from '@bufbuild/protobuf'
import { LedgerCursorSchema } from '@quillstead/agent-protocol/common'
import {
  ConversationOperationalSummarySchema,
  ListConversationRecordsResponseSchema,
} from '@quillstead/agent-protocol/runtime'
import { expect, it, test } from 'vitest'
import { assertWellFormed } from './well-formed.ts'

/**
 * Spaces only set the parts of an encoding apart for the reader.
 */
const bytes = (hex: string) => new Uint8Array(Buffer.from(hex.replaceAll(' ', ''), 'hex'))

test.each([
  ['a field that runs over the end of its message', '0a 02 0a01 61'],
  ['a number in the place of a message', '08 00'],
  ['a text in the place of a number', '12 00'],
])('refuses %s, which would be read', (_, hex) => {
  // This half shows that the library alone lets the bytes through. In the first case the inner
  // message claims 2 bytes, but its text needs 3.
  expect(() => fromBinary(LedgerCursorSchema, bytes(hex))).not.toThrow()
  expect(() => assertWellFormed(LedgerCursorSchema, bytes(hex))).toThrow(
    'The bytes are no encoding of quillstead.agent.v1.LedgerCursor',
  )
})

// The number that never ends has 20 continuation bytes; the check gives up after ten, the longest
// that a varint may be.
test.each([
  ['a message without its end', '0a 05 0a01 61'],
  ['a number without its end', '10 80'],
  ['a number that never ends', `10 ${'80'.repeat(20)}`],
  ['a length above all memory', '0a ffffffff0f'],
  ['a number of another length', '15 00000000'],
  ['a group', '0b 0c'],
])('refuses %s', (_, hex) => {
  expect(() => assertWellFormed(LedgerCursorSchema, bytes(hex))).toThrow()
})

it('takes fields that the schema does not know, and lists of numbers in both forms', () => {
  expect(() => assertWellFormed(LedgerCursorSchema, bytes('f80701 fa070161 10 01'))).not.toThrow()
  const { number } = ConversationOperationalSummarySchema.field.waitReasons
  // The tag is the field number times 8 plus the wire type: 2 for one piece, followed by its
  // length, and 0 for single numbers. It fits into one byte only while the field number is below
  // 16.
  const inOnePiece = [(number << 3) | 2, 2, 1, 2]
  const oneByOne = [number << 3, 1, number << 3, 2]
  for (const list of [inOnePiece, oneByOne]) {
    const encoded = Uint8Array.from(list)
    expect(fromBinary(ConversationOperationalSummarySchema, encoded).waitReasons).toEqual([1, 2])
    expect(() => assertWellFormed(ConversationOperationalSummarySchema, encoded)).not.toThrow()
  }
})

test.each([
  ['empty messages', '0a 00'],
  ['numbers that the schema does not know', '78 00'],
  ['texts that the schema does not know', '7a 00'],
])('refuses a mass of %s, whose objects would fill the memory', (_, hex) => {
  const mass = (count: number) => bytes(hex.repeat(count))
  expect(() => assertWellFormed(ListConversationRecordsResponseSchema, mass(100))).not.toThrow()
  // The budget is 1000 objects plus one for every 16 bytes. Here 20,000 bytes allow 2250 objects
  // and hold 10,000, while the 200 bytes above stay far below the limit.
  expect(() => assertWellFormed(ListConversationRecordsResponseSchema, mass(10_000))).toThrow()
})
