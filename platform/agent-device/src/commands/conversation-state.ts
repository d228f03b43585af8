/*
 * Holds the checks that command handlers make before they write; each returns silently if the
 * conversation qualifies and throws a DeviceFailure otherwise.
 */
import { DeviceFailure } from '../failure.ts'
import type { ConversationRow } from '../ledger/tables/conversations.ts'
import type { Store } from '../storage/store.ts'

export function requireActive({ archived_at }: ConversationRow): void {
  if (archived_at !== null) throw new DeviceFailure('CONVERSATION_ARCHIVED', 'This conversation has been archived')
}

/** For what would take the ground from under the agent's feet. */
export function requireIdle(store: Store, { id }: ConversationRow): void {
  // A run counts until its ended_revision is set, however far it got.
  if (!store.first('SELECT 1 FROM run WHERE conversation = ? AND ended_revision IS NULL', id)) return
  throw new DeviceFailure('RUN_TRANSITION_INVALID', 'The agent is still working in this conversation')
}
