/*
 * Pins down which cursor texts the two decoders take and which they refuse with INVALID_CURSOR.
 * Ledger cursors come from the client's encoder or are put together by hand, so that a refused one
 * can differ from a good one in a single point. The projection window cursor is encoded with the
 * protocol's schema and must come through decoding with the same bytes.
 */
import { toBinary } from '@bufbuild/protobuf'
import { encodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import { encode, uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { ConversationProjectionWindowCursorSchema } from '@quillstead/agent-protocol/runtime'
import { describe, expect, test } from 'vitest'
import { decodeCursor } from './cursors.ts'
import { decodeProjectionWindowCursor } from './projection-window-cursor.ts'

/**
 * The letters matter: without them, the case with the id in upper case would test the same text as
 * a good cursor.
 */
const id = 'abcdef00-0000-4000-8000-000000000001'
/**
 * Takes the JSON as text, not as a value, because white space or an inexact number would be lost
 * if JSON.stringify wrote it.
 */
const cursorOf = (json: string, prefix = 'quillstead-ledger-v1.') => prefix + Buffer.from(json).toString('base64url')

describe('a ledger cursor', () => {
  const decoded = { conversationId: { value: id }, homeEpoch: 3n, afterConversationSeq: 0n }

  test('is taken as it was handed out, also by earlier versions', () => {
    const cursor = encodeAgentLedgerCursor({ conversation_id: id, home_epoch: '3', after_conversation_seq: '0' })
    expect(decodeCursor(cursor, id)).toEqual(decoded)
    expect(decodeCursor(cursor.replace('quillstead', 'tavel'), id)).toEqual(decoded)
    expect(decodeCursor(cursorOf(`[1,"${id}",3,0]`), id)).toEqual(decoded)
  })

  // Several of these decode to usable JSON and fail only when the value is encoded again. With
  // stray bits, the last character '0' stands for 110100, of which the final two bits belong to no
  // byte; '1' changes just those. Likewise 9007199254740993 is 2^53 + 1, which parses as
  // 9007199254740992 and so gives another text.
  test.each([
    ['no text', null],
    ['another prefix', cursorOf(`[1,"${id}","3","0"]`, 'other-ledger-v1.')],
    ['no token', cursorOf('')],
    ['padding', `${cursorOf(`[1,"${id}","3","10"]`)}=`],
    ['white space', cursorOf(`[1, "${id}","3","0"]`)],
    ['stray bits', cursorOf(`[1,"${id}","3","0"]`).replace(/0$/, '1')],
    ['broken UTF-8', `quillstead-ledger-v1.${Buffer.from([0x22, 0xff, 0x22]).toString('base64url')}`],
    ['a version as text', cursorOf(`["1","${id}","3","0"]`)],
    ['a fifth value', cursorOf(`[1,"${id}","3","0",0]`)],
    ['no list', cursorOf(`{"0":1,"1":"${id}","2":"3","3":"0","length":4}`)],
    ['another conversation', cursorOf(`[1,"${uuid(2)}","3","0"]`)],
    ['the id in upper case', cursorOf(`[1,"${id.toUpperCase()}","3","0"]`)],
    ['epoch 0', cursorOf(`[1,"${id}","0","0"]`)],
    ['a leading zero', cursorOf(`[1,"${id}","3","00"]`)],
    ['a number beyond 64 bits', cursorOf(`[1,"${id}","3","${2n ** 64n}"]`)],
    ['a number that is not exact', cursorOf(`[1,"${id}",3,9007199254740993]`)],
  ])('is refused with %s', (_, cursor) => {
    // The code is compared too, so that an accidental TypeError doesn't pass for a refusal.
    expect(() => decodeCursor(cursor, id)).toThrow(expect.objectContaining({ code: 'INVALID_CURSOR' }))
  })
})

describe('a projection window cursor', () => {
  const bytes = encode(ConversationProjectionWindowCursorSchema, { homeEpoch: 3n, beforeConversationSeq: 7n })
  const cursor = Buffer.from(bytes).toString('base64url')

  test('is passed on unchanged', () => {
    expect(toBinary(ConversationProjectionWindowCursorSchema, decodeProjectionWindowCursor(cursor))).toEqual(bytes)
  })

  // A lone 'E' has too few bits for one byte, '+' belongs to the other base64 alphabet, and '____'
  // is proper base64url for three bytes 0xff, which are no complete message.
  test.each([null, '', 'E', `${cursor}=`, cursor.replace(/.$/, '+'), '____'])('is refused as %o', (broken) => {
    expect(() => decodeProjectionWindowCursor(broken)).toThrow(expect.objectContaining({ code: 'INVALID_CURSOR' }))
  })
})
