/*
 * Pins down the text form of ledger cursors: what the encoders write, which positions they refuse,
 * and that the decoder takes back nothing but the exact encoded text. Many expected and malformed
 * texts are built from handwritten JSON by `cursorOf`, so they don't depend on the encoder. The
 * last test covers projection window cursors, whose text is read back with the same base64url
 * helper.
 */
import { create, fromBinary } from '@bufbuild/protobuf'
import { LedgerCursorSchema } from '@quillstead/agent-protocol/common'
import { ConversationProjectionWindowCursorSchema } from '@quillstead/agent-protocol/runtime'
import * as fc from 'fast-check'
import { describe, expect, it, test } from 'vitest'
import {
  AGENT_LEDGER_CURSOR_PREFIX,
  base64UrlToBytes,
  decodeAgentLedgerCursor,
  encodeAgentLedgerCursor,
  encodeAgentLedgerCursorWithPrefix,
  encodeCursor,
  LEGACY_TAVEL_AGENT_LEDGER_CURSOR_PREFIX,
} from './ledger-cursor.ts'
import { id, refusedField, uuid } from './messages.fixture.ts'
import { encodeProjectionWindowCursor } from './projection.ts'

const MAX = '18446744073709551615'
const position = { conversation_id: uuid(1), home_epoch: '3', after_conversation_seq: '0' }

function cursorOf(json: string, prefix = AGENT_LEDGER_CURSOR_PREFIX): string {
  return prefix + Buffer.from(json).toString('base64url')
}

describe('encodeCursor', () => {
  it('writes the position as a compact list', () => {
    const cursor = create(LedgerCursorSchema, { conversationId: id(1), homeEpoch: 3n, afterConversationSeq: 0n })
    expect(encodeCursor(cursor)).toBe(cursorOf(`[1,"${uuid(1)}","3","0"]`))
  })

  // The first cursor breaks two rules, an empty id and epoch 0, and the id is the one reported
  // because the encoder reads it first.
  test.each([
    [{ conversationId: { value: '' }, homeEpoch: 0n }, 'cursor conversation_id'],
    [{ conversationId: id(1), homeEpoch: 0n }, 'cursor home_epoch'],
  ])('refuses %o', (cursor, field) => {
    expect(refusedField(() => encodeCursor(create(LedgerCursorSchema, cursor)))).toBe(field)
  })
})

describe('decodeAgentLedgerCursor', () => {
  it('reads back every position', async () => {
    // Covers the whole unsigned 64-bit range. A generated epoch of 0 is replaced by 1 below, since
    // an epoch must be positive, while a sequence may be 0.
    const number = fc.bigInt({ min: 0n, max: 2n ** 64n - 1n })
    await fc.assert(
      fc.property(fc.uuid(), number, number, (conversation_id, epoch, seq) => {
        const cursor = {
          conversation_id,
          home_epoch: (epoch || 1n).toString(),
          after_conversation_seq: seq.toString(),
        }
        expect(decodeAgentLedgerCursor(encodeAgentLedgerCursor(cursor))).toEqual(cursor)
      }),
    )
  })

  it('reads the legacy prefix as the same position', () => {
    const legacy = encodeAgentLedgerCursorWithPrefix(position, LEGACY_TAVEL_AGENT_LEDGER_CURSOR_PREFIX)
    expect(legacy.startsWith('tavel-ledger-v1.')).toBe(true)
    expect(decodeAgentLedgerCursor(legacy)).toEqual(position)
  })

  // The refused texts fail at different steps: the prefix, the length, the alphabet, the UTF-8
  // decoding, the payload check or the final comparison. White space and `1.0` even parse to a
  // valid position, and only encoding that again shows the difference. The message stays the same
  // whatever the cause.
  const valid = encodeAgentLedgerCursor(position)
  test.each([
    ['nothing behind the prefix', AGENT_LEDGER_CURSOR_PREFIX],
    ['another prefix', valid.replace('v1', 'v2')],
    ['padding', `${valid}=`],
    ['another alphabet', `${valid.slice(0, -1)}+`],
    ['white space in the list', cursorOf(`[1, "${uuid(1)}","3","0"]`)],
    ['another way to write the version', cursorOf(`[1.0,"${uuid(1)}","3","0"]`)],
    ['another version', cursorOf(`[2,"${uuid(1)}","3","0"]`)],
    ['numbers instead of texts', cursorOf(`[1,"${uuid(1)}",3,0]`)],
    ['a fifth element', cursorOf(`[1,"${uuid(1)}","3","0",null]`)],
    ['an object', cursorOf('{"length":4}')],
    ['null', cursorOf('null')],
    ['an identifier in capitals', cursorOf(`[1,"${uuid(0xab).toUpperCase()}","3","0"]`)],
    ['epoch 0', cursorOf(`[1,"${uuid(1)}","0","0"]`)],
    ['leading zeros', cursorOf(`[1,"${uuid(1)}","3","007"]`)],
    ['a number above 64 bits', cursorOf(`[1,"${uuid(1)}","3","18446744073709551616"]`)],
    ['bytes that are no text', AGENT_LEDGER_CURSOR_PREFIX + Buffer.from([0xff, 0xfe]).toString('base64url')],
    ['513 characters', valid.padEnd(513, 'A')],
  ])('refuses %s', (_, text) => {
    expect(() => decodeAgentLedgerCursor(text)).toThrow(/^invalid Agent Runtime cursor$/)
  })

  it('refuses stray bits in the last character', () => {
    // Stray bits need a token whose length is no multiple of 4. Epoch "3" gives 50 bytes of JSON
    // and 67 characters, so the last character has two unused bits; epoch "33" gives 51 bytes and
    // 68 characters, with none. The next letter of the alphabet sets the lowest unused bit.
    const odd = [position, { ...position, home_epoch: '33' }].map(encodeAgentLedgerCursor)
    const text = odd.find((cursor) => (cursor.length - AGENT_LEDGER_CURSOR_PREFIX.length) % 4 !== 0) ?? ''
    const alphabet = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_'
    const stray = text.slice(0, -1) + alphabet[alphabet.indexOf(text.at(-1) ?? '') + 1]
    // The prefix has 21 characters. Both tokens hold the same bytes, so the refusal below can come
    // only from comparing the text.
    expect(Buffer.from(stray.slice(21), 'base64url')).toEqual(Buffer.from(text.slice(21), 'base64url'))
    expect(() => decodeAgentLedgerCursor(stray)).toThrow('invalid Agent Runtime cursor')
  })
})

test.each([
  [{ conversation_id: uuid(1).toUpperCase() + 'A' }, 'invalid conversation id'],
  [{ home_epoch: '0' }, 'invalid uint64 decimal string'],
  [{ after_conversation_seq: '+7' }, 'invalid uint64 decimal string'],
  [{ after_conversation_seq: `${MAX}0` }, 'invalid uint64 decimal string'],
])('does not encode %o', (part, message) => {
  expect(() => encodeAgentLedgerCursor({ ...position, ...part })).toThrow(message)
})

it('hands back the cursor of older history as it came, unknown fields included', () => {
  // The comparison is on bytes, because a field that the schema lacks would not show up among the
  // named members of the message.
  const bytes = Uint8Array.from([0x10, 0x01, 0x18, 0x05, 0xf8, 0x07, 0x01])
  const text = encodeProjectionWindowCursor(fromBinary(ConversationProjectionWindowCursorSchema, bytes))
  expect(base64UrlToBytes(text)).toEqual(bytes)
})
