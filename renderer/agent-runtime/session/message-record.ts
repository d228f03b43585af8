import {
  decodeAgentLedgerCursor,
  encodeAgentLedgerCursor,
} from '@quillstead/agent-runtime-product-client/ledger-cursor'
import type { LedgerMessage } from '../../conversation/ledger/ledger-message.ts'
import { identifierOf } from '../../conversation/ledger/wire-readers.ts'
import type { SessionContext } from './session-context.ts'

const PAGE_SIZE = 200n
const MESSAGE_EVENTS: readonly string[] = ['message_accepted', 'message_committed']

/**
 * The record by which a message of the user's was written down. A conversation that is opened comes without its records,
 * so they are read from where the answer begins back to the question.
 */
export async function findMessageRecordId(
  { conversationId, port, projector }: SessionContext,
  message: LedgerMessage,
): Promise<string | undefined> {
  if (message.extra_data?.ledger_record_id) return message.extra_data.ledger_record_id
  const { latest_cursor } = await port.getConversation(conversationId)
  const head = decodeAgentLedgerCursor(latest_cursor)
  const messageId = message.extra_data?.message_id ?? message.id
  const answer = projector.messages.slice(projector.messages.indexOf(message)).find(({ type }) => type === 'ai')
  const answeredAt = answer?.streamItems?.[0]?.order
  let end = answeredAt ? BigInt(Math.ceil(answeredAt)) : BigInt(head.after_conversation_seq)
  while (end > 0n) {
    const start = end > PAGE_SIZE ? end - PAGE_SIZE : 0n
    const cursor = encodeAgentLedgerCursor({ ...head, after_conversation_seq: String(start) })
    const { records } = await port.listRecords(conversationId, cursor, Number(end - start))
    const found = records.find(({ payload }) => {
      const isOfMessage = payload.kind === 'domain_event' && MESSAGE_EVENTS.includes(payload.event_type)
      return isOfMessage && identifierOf(payload.data['message_id']) === messageId
    })
    if (found) return found.record_id
    end = start
  }
  return undefined
}
