/*
 * Compares data that was read with the ticket it was read under, and throws
 * AgentRuntimeDataAuthorityError when they disagree. Snapshots and records are checked for
 * ownership and for a cursor that fits their own position, conversations for ownership alone. The
 * functions return nothing, so a caller has to run them before it uses the data.
 */
import { decodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/page'
import type { ProductConversation } from '@quillstead/types/conversations'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { ProductProjection } from '@quillstead/types/projection'
import { AgentRuntimeDataAuthorityError } from '../port/errors.ts'
import type { RuntimeDataTicket } from './data-access.ts'

/** What was read must be of the conversation, the tenant and the epoch that the ticket is for. */

export function assertSnapshotAuthority(projection: ProductProjection, access: RuntimeDataTicket): void {
  const { snapshot_cursor, through_conversation_seq } = projection
  // Ownership is tested first, so the cursor of a foreign projection isn't even decoded.
  assertAuthority(
    isOwn(projection, access) && isPlace(snapshot_cursor, through_conversation_seq, projection),
    'Agent Runtime Projection Snapshot disagrees with its data ticket authority',
  )
}

/**
 * The record's cursor must point just behind the record: with sequence '7' it has to decode to
 * after '7'.
 */
export function assertRecordAuthority(record: ProductLedgerRecord, access: RuntimeDataTicket): void {
  assertAuthority(
    isOwn(record, access) && isPlace(record.cursor, record.conversation_seq, record),
    'Agent Runtime Ledger Record disagrees with its data ticket authority',
  )
}

export function assertBootstrapAuthority(conversation: ProductConversation, access: RuntimeDataTicket): void {
  assertAuthority(
    isOwn(conversation, access),
    'Agent Runtime Conversation Bootstrap disagrees with its data ticket authority',
  )
}

/**
 * Takes a finished result, so the condition is worked out before the call.
 */
export function assertAuthority(holds: boolean, message: string): void {
  if (!holds) throw new AgentRuntimeDataAuthorityError(message)
}

interface Owned {
  tenant_id: string
  conversation_id: string
  home_epoch: string
}

/**
 * A ticket without an epoch accepts any epoch, but tenant and conversation must match regardless.
 */
function isOwn({ tenant_id, conversation_id, home_epoch }: Owned, access: RuntimeDataTicket): boolean {
  return (
    tenant_id === access.tenant_id &&
    conversation_id === access.conversation_id &&
    (!access.home_epoch || access.home_epoch === home_epoch)
  )
}

/**
 * Compares the cursor with the item it came with, not with the ticket, so the epochs must agree
 * even when the ticket names none. Sequences are compared as texts: '7' and '07' differ.
 */
function isPlace(cursor: string, sequence: string, { conversation_id, home_epoch }: Owned): boolean {
  const place = decodeAgentLedgerCursor(cursor)
  return (
    place.conversation_id === conversation_id &&
    place.home_epoch === home_epoch &&
    place.after_conversation_seq === sequence
  )
}
