/*
 * Compares what was read from the runtime with the conversation, tenant and home epoch that it
 * should belong to, and throws at the first contradiction. Snapshots, history windows and record
 * pages are checked as a whole; single records then pass through admitSessionRecord, which
 * measures them against the progress so far. Cursors are decoded for this, as they carry a
 * conversation, an epoch and a sequence of their own. Most contradictions go through refuse, whose
 * error is named among the final ones; a head that lags behind its projection gets an error of its
 * own, as another reading can settle it.
 */
import { decodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import type { ProductConversation } from '@quillstead/types/conversations'
import type { ProductLedgerRecord, ProductRecordPage } from '@quillstead/types/ledger-records'
import type { LedgerPosition } from '@quillstead/types/product-record'
import type { ProductProjection, ProductProjectionWindow } from '@quillstead/types/projection'
import { isUuidText } from '@quillstead/types/uuid'
import { AgentRuntimeDataAuthorityError, type ProductStreamErrorDetails } from '../../agent-runtime/port/errors.ts'
import { AgentRuntimeAuthorityReadSkewError } from './projection-errors.ts'

/** Whether what was read belongs to the conversation that it was read for. None of it is shown before. */

/** What can stand at the same place of the ledger twice: records that are remembered come in no more. */
export const RECENT_RECORD_ID_LIMIT = 8192

export function assertSnapshotMatchesHead(
  conversationId: string,
  view: ProductConversation,
  projection: ProductProjection,
  tenantId = view.tenant_id,
): void {
  const snapshot = decodeAgentLedgerCursor(projection.snapshot_cursor)
  const head = decodeAgentLedgerCursor(view.latest_cursor)
  // The tenant must be a UUID, since equality alone would let ids pass that are all empty. The
  // snapshot's cursor must stand exactly where the projection ends, while the head is compared by
  // position afterwards.
  const isOwn =
    isUuidText(projection.tenant_id) &&
    all(projection.tenant_id, view.tenant_id, tenantId) &&
    all(conversationId, view.conversation_id, projection.conversation_id, snapshot.conversation_id) &&
    all(conversationId, head.conversation_id) &&
    all(view.home_epoch, projection.home_epoch, snapshot.home_epoch, head.home_epoch) &&
    all(snapshot.after_conversation_seq, projection.through_conversation_seq)
  if (!isOwn) refuse('Projection Snapshot does not match the Conversation head')
  assertNotBehind(head, projection)
}

/** The view may have been read a moment before the projection. */
export function assertNotBehind(head: LedgerPosition, { through_conversation_seq }: ProductProjection): void {
  // Compared as numbers: as text, '9' would come after '10'. A head at 42 is fine for a projection
  // through 40, one at 39 is not.
  if (BigInt(head.after_conversation_seq) < BigInt(through_conversation_seq)) {
    throw new AgentRuntimeAuthorityReadSkewError()
  }
}

export function assertHistoryWindow(
  window: ProductProjectionWindow,
  conversationId: string,
  tenantId: string | undefined,
): void {
  const { projection, authority_snapshot_id, head_cursor, older_cursor, has_older } = window
  // Without a known tenant that comparison is left out. The flag and the cursor must agree: a
  // window that claims older messages but brings no cursor for them is refused, and so is the
  // reverse.
  const isOwn =
    projection.conversation_id === conversationId &&
    (tenantId === undefined || projection.tenant_id === tenantId) &&
    authority_snapshot_id === projection.snapshot_id &&
    head_cursor === projection.snapshot_cursor &&
    has_older === Boolean(older_cursor)
  if (!isOwn) refuse('Projection Window violates Conversation authority')
}

export function assertRecordPageAuthority(
  page: ProductRecordPage,
  conversationId: string,
  tenantId: string,
  requestedCursor: string,
): void {
  const asked = decodeAgentLedgerCursor(requestedCursor)
  const next = decodeAgentLedgerCursor(page.next_cursor)
  const isOwn =
    page.projection_checkpoint === page.next_cursor &&
    all(conversationId, asked.conversation_id, next.conversation_id) &&
    asked.home_epoch === next.home_epoch
  if (!isOwn) refuse('record page crossed its canonical Cursor authority')
  const { length } = page.records
  // The cursor must be the same text here, not just the same position. Otherwise a page without
  // records could change where the next reading starts.
  if (length === 0 && page.next_cursor !== requestedCursor) refuse('empty record page advanced its Cursor')
  // The cursor moves by one for each record: asked after 40, a page of 3 must end at 43. Anything
  // else means that records were left out or counted twice.
  if (BigInt(next.after_conversation_seq) !== BigInt(asked.after_conversation_seq) + BigInt(length)) {
    refuse('record page Cursor is not contiguous')
  }
  // Just the tenant is looked at here. Conversation, epoch and place of a single record are
  // checked in admitSessionRecord.
  if (page.records.some(({ tenant_id }) => tenant_id !== tenantId)) refuse('record page crossed Tenant ownership')
}

/** How far a projection has come. */
export interface LedgerProgress {
  tenantId: string
  cursor: string
  /**
   * The one sequence that can be applied next; lower ones count as applied.
   */
  nextSequence: bigint
  recentRecordIds: Set<string>
}

/** Answers the record's place, or nothing when it was applied before. */
export function admitSessionRecord(
  { tenantId, cursor, nextSequence, recentRecordIds }: LedgerProgress,
  record: ProductLedgerRecord,
  conversationId: string,
): bigint | undefined {
  // The record tells its place twice, in its cursor and in its own fields, and both must agree.
  // Nothing is changed here: moving the progress on and remembering the id are left to the caller.
  const own = decodeAgentLedgerCursor(record.cursor)
  const isOwn =
    record.tenant_id === tenantId &&
    all(conversationId, record.conversation_id, own.conversation_id) &&
    all(decodeAgentLedgerCursor(cursor).home_epoch, record.home_epoch, own.home_epoch) &&
    own.after_conversation_seq === record.conversation_seq
  if (!isOwn) refuse('Ledger Record crossed its Session authority')
  const sequence = BigInt(record.conversation_seq)
  // Repeats are sorted out before gaps are looked for. With 12 expected, 11 answers nothing, 12 is
  // admitted and 14 is refused, unless its id is remembered: then it answers nothing as well.
  if (sequence < nextSequence || recentRecordIds.has(record.record_id)) return undefined
  if (sequence !== nextSequence) refuse(`Ledger sequence gap: expected ${nextSequence}, received ${sequence}`)
  return sequence
}

/** Forgets the oldest when there are too many. */
export function rememberRecordId(ids: Set<string>, id: string): void {
  ids.add(id)
  // A Set keeps the order of insertion, so its first id is the oldest. Adding an id again doesn't
  // make it younger. As one call adds one id at most, deleting one is enough to stay within the
  // limit.
  const [oldest] = ids
  if (ids.size > RECENT_RECORD_ID_LIMIT && oldest !== undefined) ids.delete(oldest)
}

/** A projection that the runtime itself names, since it can't go on from where the page was. */
export interface RecoveryAuthority {
  snapshotId: string
  resumeCursor: string
  position: LedgerPosition
}

export function readCursorRecoveryAuthority(
  { code, snapshot_id, resume_cursor }: Partial<ProductStreamErrorDetails>,
  conversationId: string,
): RecoveryAuthority {
  // Both parts are needed, the snapshot to read and the cursor to go on from. As refuse never
  // returns, they count as present below.
  if (!snapshot_id || !isUuidText(snapshot_id) || !resume_cursor) {
    refuse(`${code} response omitted its typed recovery authority`)
  }
  const position = decodeAgentLedgerCursor(resume_cursor)
  if (position.conversation_id !== conversationId) refuse('recovery cursor crossed Conversation ownership')
  return { snapshotId: snapshot_id, resumeCursor: resume_cursor, position }
}

export function assertReceiptCursorOwnership(cursor: string, conversationId: string): void {
  if (decodeAgentLedgerCursor(cursor).conversation_id !== conversationId) {
    refuse('receipt cursor crossed Conversation ownership')
  }
}

/** The conversation was read anew because of this record. */
export function assertReplacementCoversRecord(
  { tenantId, cursor }: Pick<LedgerProgress, 'tenantId' | 'cursor'>,
  { tenant_id, home_epoch, conversation_seq }: ProductLedgerRecord,
): void {
  const reached = decodeAgentLedgerCursor(cursor)
  // The new reading may have gone further than the record: for one at 50, reaching 50 or 52 will
  // do, but 49 would lose what it has brought.
  const covers =
    tenantId === tenant_id &&
    reached.home_epoch === home_epoch &&
    BigInt(reached.after_conversation_seq) >= BigInt(conversation_seq)
  if (!covers) refuse('replacement Projection does not cover its branch reset Record')
}

/** Older history isn't what it was. */
export function isHistoryRewritingRecord(record: ProductLedgerRecord): boolean {
  return HISTORY_REWRITING.has(eventTypeOf(record))
}

export function eventTypeOf({ payload }: ProductLedgerRecord): string | undefined {
  // Output frames have no event type. The undefined that they give isn't in the set below, so they
  // never count as rewriting history.
  return payload.kind === 'domain_event' ? payload.event_type : undefined
}

const HISTORY_REWRITING: ReadonlySet<string | undefined> = new Set(['message_retracted', 'artifact_version_committed'])

function all(first: string, ...others: string[]): boolean {
  // Compares text exactly, so '7' and '07' would differ even where they mean the same number.
  return others.every((other) => other === first)
}

/**
 * The return type never lets the compiler treat what follows a refused check as unreachable.
 */
function refuse(reason: string): never {
  throw new AgentRuntimeDataAuthorityError(`Agent Runtime ${reason}`)
}
