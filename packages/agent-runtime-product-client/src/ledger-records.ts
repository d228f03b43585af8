/*
 * Decodes replies of the agent runtime into the product's ledger records, with snake_case keys and
 * 64-bit numbers as texts. Bytes become protobuf messages first; each record then converts its
 * payload, either a domain event or an output frame, and gets a cursor of its own. Required fields
 * that are missing or malformed throw an error naming the field, so no partial record comes out.
 * Optional ones without a value lose their key.
 */
import { toJson } from '@bufbuild/protobuf'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import {
  DomainEventSchema,
  LedgerRecordSchema,
  OutputChannel,
  type DomainEvent,
  type LedgerRecord,
  type OutputFrame,
} from '@quillstead/agent-protocol/records'
import {
  ListConversationRecordsResponseSchema,
  type ListConversationRecordsResponse,
} from '@quillstead/agent-protocol/runtime'
import type {
  ProductDomainEvent,
  ProductLedgerRecord,
  ProductOutputFrame,
  ProductRecordPage,
} from '@quillstead/types/ledger-records'
import { encodeCursor } from './ledger-cursor.ts'
import { enumWords, ifSet, withoutAbsent } from './product-record.ts'
import {
  contentRef,
  decimal,
  digest,
  id,
  invalid,
  nonEmpty,
  optionalId,
  positive,
  PRODUCT_SCHEMA,
  required,
  timestamp,
} from './scalars.ts'

export function decodeRecord(bytes: Uint8Array): ProductLedgerRecord {
  return ledgerRecord(decodeReply(LedgerRecordSchema, bytes))
}

export function decodeRecordPage(bytes: Uint8Array): ProductRecordPage {
  return productRecordPage(decodeReply(ListConversationRecordsResponseSchema, bytes))
}

/**
 * One broken record fails the whole page. Both cursors are required even when `has_more` is false.
 */
function productRecordPage(reply: ListConversationRecordsResponse): ProductRecordPage {
  return {
    schema_version: PRODUCT_SCHEMA,
    records: reply.records.map(ledgerRecord),
    next_cursor: encodeCursor(required(reply.nextCursor, 'next cursor')),
    has_more: reply.hasMore,
    projection_checkpoint: encodeCursor(required(reply.projectionCheckpoint, 'projection checkpoint')),
  }
}

/**
 * The id and the payload are read ahead of the other members, which decides what is reported when
 * several are broken.
 */
export function ledgerRecord(record: LedgerRecord): ProductLedgerRecord {
  const conversation_id = id(record.conversationId, 'record conversation_id')
  const payload = recordPayload(record.payload)
  // The cursor holds the record's own sequence as the one to read after, so reading on from it
  // begins behind this record: sequence 0 gives a cursor after "0". Its `homeEpoch` must be
  // positive, so epoch 0 already fails there, before the `home_epoch` member is reached.
  return withoutAbsent<ProductLedgerRecord>({
    schema_version: PRODUCT_SCHEMA,
    record_schema_version: nonEmpty(record.schemaVersion, 'record schema_version'),
    record_id: id(record.recordId, 'record_id'),
    cursor: encodeCursor({
      $typeName: 'quillstead.agent.v1.LedgerCursor',
      conversationId: record.conversationId,
      homeEpoch: record.homeEpoch,
      afterConversationSeq: record.conversationSeq,
    }),
    tenant_id: id(record.tenantId, 'record tenant_id'),
    conversation_id,
    conversation_seq: decimal(record.conversationSeq),
    home_epoch: positive(record.homeEpoch, 'record home_epoch'),
    activity_id: optionalId(record.activityId),
    run_id: optionalId(record.runId),
    run_seq: ifSet(record.runSeq, decimal),
    attempt_id: optionalId(record.attemptId),
    participant_id: optionalId(record.participantId),
    occurred_at: timestamp(record.occurredAt, 'record occurred_at'),
    committed_at: timestamp(record.committedAt, 'record committed_at'),
    causation_id: optionalId(record.causationId),
    correlation_id: id(record.correlationId, 'record correlation_id'),
    payload_hash: digest(record.payloadHash?.value, 'record payload_hash'),
    payload,
  })
}

/**
 * Uses the protobuf JSON form as it is: `{ run_started: {} }` becomes event type "run_started"
 * with empty data. Throws if the event holds a value that JSON can't express, such as a time out
 * of range.
 */
export function domainEvent(event: DomainEvent): ProductDomainEvent {
  // Proto field names keep the keys in snake_case; the default would be camelCase, and
  // `event_type` would change with it.
  const json = toJson(DomainEventSchema, withoutEndlessDeadline(event), { useProtoFieldName: true })
  const [member] = Object.entries(json as Record<string, Record<string, unknown>>)
  // An event that this schema doesn't know leaves nothing.
  if (!member) return invalid('domain event')
  const [event_type, data] = member
  return { kind: 'domain_event', event_type, data }
}

/**
 * TOOL_PROGRESS becomes "tool_progress". UNSPECIFIED and numbers unknown to the enum are refused.
 */
export const outputChannel = enumWords(OutputChannel, 'output channel')

/**
 * A frame carries its text inline or refers to content stored elsewhere, and the result has the
 * key of just that one. The choice goes by `case` and not by the value, so an empty inline text is
 * kept.
 */
export function outputFrame(frame: OutputFrame): ProductOutputFrame {
  const { content } = frame
  if (content.case === undefined) return invalid('OutputFrame content')
  return withoutAbsent<ProductOutputFrame>({
    kind: 'output_frame',
    frame_id: id(frame.frameId, 'frame_id'),
    output_id: id(frame.outputId, 'output_id'),
    message_id: optionalId(frame.messageId),
    channel: outputChannel(frame.channel),
    frame_index: decimal(frame.frameIndex),
    byte_offset_start: decimal(frame.byteOffsetStart),
    byte_offset_end: decimal(frame.byteOffsetEnd),
    inline_utf8: content.case === 'inlineUtf8' ? content.value : undefined,
    content_ref: content.case === 'contentRef' ? contentRef(content.value) : undefined,
    content_hash: digest(frame.contentHash?.value, 'frame content_hash'),
    final_for_output: frame.finalForOutput,
  })
}

function recordPayload(payload: LedgerRecord['payload']): ProductLedgerRecord['payload'] {
  if (payload.case === 'domainEvent') return domainEvent(payload.value)
  if (payload.case === 'outputFrame') return outputFrame(payload.value)
  // Reached when no payload is set, which is also how a kind unknown to this schema appears.
  return invalid('record payload')
}

/** These tools say that they have no deadline by the largest time of 64 bits, which JSON can't express. */
const TOOLS_WITH_ENDLESS_DEADLINE = new Set(['runtime.evaluation.decide@1', 'runtime.evaluation.read-evidence@1'])

/**
 * Gives back the event itself unless it has to change. The deadline must match in seconds and
 * nanos, and the tool must be listed; otherwise it stays, and `toJson` throws on a time that
 * large.
 */
function withoutEndlessDeadline(event: DomainEvent): DomainEvent {
  if (event.event.case !== 'toolInvocationRequested') return event
  const { toolRef, deadline } = event.event.value
  const isEndless = deadline?.seconds === 9_223_372_036_854_775n && deadline.nanos === 807_000_000
  if (!isEndless || !TOOLS_WITH_ENDLESS_DEADLINE.has(toolRef?.key ?? '')) return event
  // Copies each level down to the deadline, because the message belongs to the caller. The JSON
  // form omits an undefined field.
  return { ...event, event: { ...event.event, value: { ...event.event.value, deadline: undefined } } }
}
