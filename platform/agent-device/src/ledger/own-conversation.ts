import type { Actor } from '@quillstead/agent-protocol/common'
import { DeviceFailure } from '../failure.ts'
import type { Ledger } from './ledger.ts'
import type { ConversationRow } from './tables/conversations.ts'

/** A conversation that its owner asks for. */
export function ownConversation(
  ledger: Ledger,
  actor: Actor | undefined,
  id: { value: string } | undefined,
): ConversationRow {
  const conversation = ledger.conversation(id?.value ?? '')
  if (!conversation) throw new DeviceFailure('CONVERSATION_NOT_FOUND', 'This conversation is not on this device')
  if (conversation.principal === actor?.principalId?.value) return conversation
  throw new DeviceFailure('POLICY_DENIED', 'This conversation belongs to another account')
}
