/*
 * Checks how ledger records, domain events, output frames and pages of records become product
 * records. Most tests change one valid message through a `part`, encode it to bytes and decode it,
 * so the wire format is covered too; the domain event tests hand the message over directly. Tables
 * of refused parts name the field that is reported. Several of them break two rules at once, which
 * also fixes the order of the checks.
 */
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { DomainEventSchema, LedgerRecordSchema, OutputChannel } from '@quillstead/agent-protocol/records'
import { ListConversationRecordsResponseSchema } from '@quillstead/agent-protocol/runtime'
import { describe, expect, it, test } from 'vitest'
import { decodeAgentLedgerCursor, encodeAgentLedgerCursor } from './ledger-cursor.ts'
import { decodeRecord, decodeRecordPage, domainEvent } from './ledger-records.ts'
import {
  content,
  contentRecord,
  DIGEST,
  DIGEST_TEXT,
  encode,
  id,
  refusedField,
  TIME,
  TIME_TEXT,
  uuid,
} from './messages.fixture.ts'

type Event = MessageInitShape<typeof DomainEventSchema>['event']

const event = (event: Event) => ({ case: 'domainEvent' as const, value: { event } })

/**
 * Holds a value for each field that decoding insists on, and none of the optional ones, so a test
 * can add or break a single field.
 */
const record = {
  schemaVersion: 'quillstead.ledger-record.v1',
  recordId: id(1),
  tenantId: id(2),
  conversationId: id(3),
  conversationSeq: 0n,
  homeEpoch: 4n,
  occurredAt: TIME,
  committedAt: TIME,
  correlationId: id(5),
  payloadHash: DIGEST,
  payload: event({ case: 'runStarted', value: {} }),
} satisfies MessageInitShape<typeof LedgerRecordSchema>

const decode = (part: object) => decodeRecord(encode(LedgerRecordSchema, { ...record, ...part }))

const cursor = { conversationId: id(3), homeEpoch: 4n, afterConversationSeq: 9n }
const cursorText = encodeAgentLedgerCursor({ conversation_id: uuid(3), home_epoch: '4', after_conversation_seq: '9' })

describe('a ledger record', () => {
  it('has only the keys that have a value', () => {
    // toStrictEqual matters here, because toEqual would accept a key whose value is undefined. A
    // run sequence of 0 is a value and stays as "0", while an activity id with empty text counts
    // as absent and loses its key.
    expect(decode({ runSeq: 0n, runId: id(6), activityId: { value: '' } })).toStrictEqual({
      schema_version: 'quillstead.product.agent.v1',
      record_schema_version: 'quillstead.ledger-record.v1',
      record_id: uuid(1),
      cursor: encodeAgentLedgerCursor({ conversation_id: uuid(3), home_epoch: '4', after_conversation_seq: '0' }),
      tenant_id: uuid(2),
      conversation_id: uuid(3),
      conversation_seq: '0',
      home_epoch: '4',
      run_id: uuid(6),
      run_seq: '0',
      occurred_at: TIME_TEXT,
      committed_at: TIME_TEXT,
      correlation_id: uuid(5),
      payload_hash: DIGEST_TEXT,
      payload: { kind: 'domain_event', event_type: 'run_started', data: {} },
    })
  })

  // The reported field shows the order: conversation id, payload, then the members as the result
  // lists them. With epoch 0 the complaint names the cursor and not the record, because the
  // record's cursor is built before its own `home_epoch`. A hash of 33 bytes is refused as well.
  test.each([
    [{ conversationId: undefined, payload: undefined }, 'record conversation_id'],
    [{ payload: undefined, schemaVersion: '', homeEpoch: 0n }, 'record payload'],
    [{ payload: event(undefined), recordId: undefined }, 'domain event'],
    [{ schemaVersion: '', recordId: undefined }, 'record schema_version'],
    [{ homeEpoch: 0n, tenantId: undefined }, 'cursor home_epoch'],
    [{ correlationId: { value: '' } }, 'record correlation_id'],
    [{ payloadHash: { value: new Uint8Array(33) } }, 'record payload_hash'],
  ])('with %o is refused', (part, field) => {
    expect(refusedField(() => decode(part))).toBe(field)
  })
})

describe('a domain event', () => {
  const decodeEvent = (value: Event) => domainEvent(create(DomainEventSchema, { event: value }))
  // Seconds and nanos together make 9223372036854775807 milliseconds, the largest signed 64-bit
  // number.
  const ENDLESS = { seconds: 9_223_372_036_854_775n, nanos: 807_000_000 }

  // Event data keeps the protobuf JSON mapping and isn't reshaped like the record around it: ids
  // stay wrapped in `value`, 64-bit numbers are strings, and a digest is base64 rather than the
  // text form used for `payload_hash`.
  it('keeps the JSON form of the protocol', () => {
    const requested = { invocationId: id(1), toolRef: { key: 'file.read@1' }, requestRef: content(2), deadline: TIME }
    expect(decodeEvent({ case: 'toolInvocationRequested', value: requested })).toEqual({
      kind: 'domain_event',
      event_type: 'tool_invocation_requested',
      data: {
        invocation_id: { value: uuid(1) },
        tool_ref: { key: 'file.read@1' },
        request_ref: {
          content_id: { value: uuid(2) },
          media_type: 'text/plain',
          byte_length: '5',
          sha256: { value: Buffer.from(DIGEST.value).toString('base64') },
        },
        deadline: '2023-11-14T22:13:20.250Z',
      },
    })
    // A oneof shows up in JSON as the name of its chosen member, and an enum value as its full
    // name, so 1 becomes APPROVAL_DECISION_APPROVE.
    const responded = { interactionId: id(1), response: { response: { case: 'approval' as const, value: 1 } } }
    expect(decodeEvent({ case: 'interactionResponded', value: responded }).data['response']).toEqual({
      approval: 'APPROVAL_DECISION_APPROVE',
    })
  })

  it('of an evaluation tool may have an endless deadline, which is left out', () => {
    const requested = (key: string) =>
      create(DomainEventSchema, {
        event: { case: 'toolInvocationRequested', value: { toolRef: { key }, deadline: ENDLESS } },
      })
    for (const key of ['runtime.evaluation.decide@1', 'runtime.evaluation.read-evidence@1']) {
      const message = requested(key)
      expect(domainEvent(message).data).toEqual({ tool_ref: { key } })
      // A freshly made message serves as the measure, to show that leaving out the deadline didn't
      // change the argument.
      expect(message).toEqual(requested(key))
    }
    // For other tools the same deadline stays in place, and the JSON conversion throws because a
    // Timestamp must not lie beyond the year 9999.
    expect(() => domainEvent(requested('file.read@1'))).toThrow(/Timestamp/)
  })
})

describe('an output frame', () => {
  // Leaves out the start offset and the final flag, which therefore come out as "0" and false.
  const frame = {
    frameId: id(1),
    outputId: id(2),
    channel: OutputChannel.TOOL_PROGRESS,
    frameIndex: 3n,
    byteOffsetEnd: 8n,
    content: { case: 'inlineUtf8', value: '' },
    contentHash: DIGEST,
  }
  const decodeFrame = (part: object) =>
    decode({ payload: { case: 'outputFrame', value: { ...frame, ...part } } }).payload

  it('carries its text, even an empty one, or refers to it', () => {
    const expected = {
      kind: 'output_frame',
      frame_id: uuid(1),
      output_id: uuid(2),
      channel: 'tool_progress',
      frame_index: '3',
      byte_offset_start: '0',
      byte_offset_end: '8',
      content_hash: DIGEST_TEXT,
      final_for_output: false,
    }
    // Empty inline text is still content, so its key must remain. The strict comparison also
    // proves that `content_ref` is missing here, and `inline_utf8` in the case below.
    expect(decodeFrame({})).toStrictEqual({ ...expected, inline_utf8: '' })
    const elsewhere = { content: { case: 'contentRef', value: content(4) } }
    expect(decodeFrame(elsewhere)).toStrictEqual({ ...expected, content_ref: contentRecord(4) })
  })

  // Missing content is reported ahead of a missing frame id. Channel 6 stands for a number without
  // a name in the enum, which is refused just like UNSPECIFIED.
  test.each([
    [{ content: undefined, frameId: undefined }, 'OutputFrame content'],
    [{ channel: OutputChannel.UNSPECIFIED }, 'output channel'],
    [{ channel: 6 }, 'output channel'],
    [{ contentHash: { value: new Uint8Array(31) } }, 'frame content_hash'],
  ])('with %o is refused', (part, field) => {
    expect(refusedField(() => decodeFrame(part))).toBe(field)
  })
})

describe('a page of records', () => {
  const page = { records: [record], nextCursor: cursor, hasMore: true, projectionCheckpoint: cursor }
  const decodePage = (part: object) =>
    decodeRecordPage(encode(ListConversationRecordsResponseSchema, { ...page, ...part }))

  it('says where the next one begins', () => {
    expect(decodePage({})).toEqual({
      schema_version: 'quillstead.product.agent.v1',
      records: [decode({})],
      next_cursor: cursorText,
      has_more: true,
      projection_checkpoint: cursorText,
    })
    // The cursor names the last sequence already read, 9, and not the first one of the next page.
    expect(decodeAgentLedgerCursor(cursorText).after_conversation_seq).toBe('9')
  })

  // Records are decoded before the cursors, so a broken record is reported even when the next
  // cursor is missing too.
  test.each([
    [{ records: [{}], nextCursor: undefined }, 'record conversation_id'],
    [{ nextCursor: undefined, projectionCheckpoint: undefined }, 'next cursor'],
    [{ projectionCheckpoint: undefined }, 'projection checkpoint'],
  ])('with %o is refused', (part, field) => {
    expect(refusedField(() => decodePage(part))).toBe(field)
  })
})
