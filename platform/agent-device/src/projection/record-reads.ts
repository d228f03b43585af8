/*
 * Hands out the records of a conversation, either as one page or as a stream that goes on until it
 * is aborted. Both first have the cursor checked against the caller's conversation and then read
 * with the same query. Positions have no gaps, so a reader moves on by the number of records it
 * got and never has to decode one. While a stream is open, its conversation counts as followed.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { BinaryWriter, WireType } from '@bufbuild/protobuf/wire'
import type { Actor, ConversationId, LedgerCursor } from '@quillstead/agent-protocol/common'
import { ListConversationRecordsResponseSchema } from '@quillstead/agent-protocol/runtime'
import { DeviceFailure } from '../failure.ts'
import { type DeviceHandlers, LIVE } from '../handlers.ts'
import { HOME_EPOCH, type Ledger } from '../ledger/ledger.ts'
import { ownConversation } from '../ledger/own-conversation.ts'
import type { ConversationRow } from '../ledger/tables/conversations.ts'
import { cursorAt } from './conversation-view.ts'
import type { FollowedConversations } from './followed-conversations.ts'

const MAX_PAGE = 1000
const STREAM_PAGE = 200

/** Records leave as they were written, without a look into them. */
export function recordReads(ledger: Ledger, followed: FollowedConversations): DeviceHandlers {
  function recordsAfter(conversationId: string, seq: number, limit: number): Uint8Array[] {
    const page = 'SELECT bytes FROM record WHERE conversation = ? AND seq > ? ORDER BY seq LIMIT ?'
    return ledger.store.all<{ bytes: Uint8Array }>(page, conversationId, seq, limit).map(({ bytes }) => bytes)
  }

  function locate({ actor, conversationId, cursor }: RecordsRequest): { conversation: ConversationRow; after: number } {
    const conversation = ownConversation(ledger, actor, conversationId)
    // Without a cursor reading starts at 0, ahead of the first record.
    const after = Number(cursor?.afterConversationSeq ?? 0n)
    const isOfConversation = cursor?.conversationId?.value === conversation.id && cursor.homeEpoch === HOME_EPOCH
    // A position equal to the head is valid and means that everything has been read so far.
    if (cursor && (!isOfConversation || after > conversation.head)) {
      throw new DeviceFailure('INVALID_COMMAND', 'This position is not in the conversation')
    }
    return { conversation, after }
  }

  return {
    listConversationRecords(request) {
      const { conversation, after } = locate(request)
      // A limit of 0 means a full page, and 5000 is cut to 1000.
      const records = recordsAfter(conversation.id, after, Math.min(request.limit || MAX_PAGE, MAX_PAGE))
      const end = after + records.length
      const writer = new BinaryWriter()
      // Writes each stored record as an entry of the repeated field, with tag and length. The
      // other fields follow as an encoded message of their own, which protobuf readers take as
      // part of the same response.
      for (const record of records) writer.tag(RECORDS_FIELD, WireType.LengthDelimited).bytes(record)
      const nextCursor = cursorAt(conversation, end)
      const rest = { nextCursor, projectionCheckpoint: nextCursor, hasMore: end < conversation.head }
      return writer
        .raw(toBinary(ListConversationRecordsResponseSchema, create(ListConversationRecordsResponseSchema, rest)))
        .finish()
    },

    // There is no queue for a subscriber: it may be any distance behind.
    async *subscribeConversationRecords(request, { signal }) {
      const { conversation, after } = locate(request)
      const leave = followed.follow(conversation.id)
      try {
        yield LIVE
        for (let last = after; !signal.aborted;) {
          const records = recordsAfter(conversation.id, last, STREAM_PAGE)
          last += records.length
          // Waits only after an empty read; a subscriber that is behind gets page after page
          // first.
          if (records.length === 0) await ledger.nextCommit(conversation.id, signal)
          else yield* records
        }
      } finally {
        // Also runs when the subscriber stops reading early or a read throws, so the conversation
        // does not stay followed.
        leave()
      }
    },
  }
}

interface RecordsRequest {
  actor?: Actor
  conversationId?: ConversationId
  cursor?: LedgerCursor
}

/**
 * Taken from the schema, so the tag written by hand agrees with the response.
 */
const RECORDS_FIELD = ListConversationRecordsResponseSchema.field.records.number
