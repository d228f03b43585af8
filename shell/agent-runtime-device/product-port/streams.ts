/*
 * Turns the device's three subscriptions into async generators of product records. Each generator
 * subscribes, waits for the protocol mapping, and then translates one item at a time. Ledger
 * records go straight through the mapping, while catalog changes are first checked for a shape
 * that makes sense and for the actor's tenant. A refusal throws out of the loop, which closes the
 * subscription and reaches the reader behind the items already delivered.
 */
import { create } from '@bufbuild/protobuf'
import { LedgerRecordSchema } from '@quillstead/agent-protocol/records'
import {
  type ConversationCatalogChange as WireCatalogChange,
  type ConversationCatalogChangeV2 as WireCatalogChangeV2,
  ConversationCatalogSummaryV2Schema,
  ListConversationsResponseSchema,
} from '@quillstead/agent-protocol/runtime'
import { PRODUCT_SCHEMA } from '@quillstead/agent-runtime-product-client/scalars'
import type { StreamOptions } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type { ProductConversationCatalogChangeV2 } from '@quillstead/types/conversation-catalog'
import type { ProductConversationSummary } from '@quillstead/types/conversations'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { ProductRecord } from '@quillstead/types/product-record'
import type { PlainMessage } from '@quillstead/types/plain-message'
import { wireLifecycle } from './catalog-reads.ts'
import type { WireActor } from './contract/authority.ts'
import type { WireLedgerCursor } from './contract/cursors.ts'
import { canonicalUuid, refuse, type WireId } from './contract/primitives.ts'
import { lifecycleOf } from './contract/read-options.ts'
import type { ProductMapping } from './contract/readiness.ts'
import { type PortParts, replyBytes } from './port-parts.ts'

/**
 * What happens on the device, as it happens. The device's stream opens with the first item that is asked for, and ends
 * with the signal or when the reader leaves. One bad item ends it, too.
 */

export interface RecordStreamRequest {
  /**
   * All three are in wire form already. The port tests them before it makes the stream, so nothing
   * is tested again here.
   */
  actor: WireActor
  conversationId: WireId
  cursor: WireLedgerCursor
}

export async function* subscribeRecords(
  { runtime, mapping }: PortParts,
  request: RecordStreamRequest,
  options: StreamOptions,
): AsyncGenerator<ProductLedgerRecord> {
  // Like the rest of a generator's body, this doesn't run before the reader asks for the first
  // item.
  const records = runtime.subscribeConversationRecords(request, options)
  const { decodeRecord } = await mapping()
  // The record is turned back into bytes because the mapping decodes encoded messages, not the
  // client's plain objects.
  for await (const record of records) yield decodeRecord(replyBytes(LedgerRecordSchema, record))
}

/** The new state of a conversation, its removal, or the word that changes were lost. */
export type ProductConversationCatalogChange = ProductRecord &
  (
    | { resync_required: true; removed: false }
    | { conversation_id: string; resync_required: false; removed: true }
    | { conversation_id: string; conversation: ProductConversationSummary; resync_required: false; removed: false }
  )

export async function* subscribeConversationCatalog(
  { actor, runtime, mapping }: PortParts,
  signal?: AbortSignal,
): AsyncGenerator<ProductConversationCatalogChange> {
  const changes = runtime.subscribeConversationCatalog({ actor }, { signal })
  // Loaded once for the whole stream, so that each change can then be translated without waiting.
  const loaded = await mapping()
  for await (const change of changes) yield catalogChange(change, actor, loaded)
}

export async function* subscribeConversationCatalogV2(
  { actor, runtime, mapping }: PortParts,
  lifecycle: unknown,
  signal?: AbortSignal,
): AsyncGenerator<ProductConversationCatalogChangeV2> {
  // Comes before the subscription, so a wrong lifecycle is refused without asking the device.
  const wanted = wireLifecycle(lifecycleOf(lifecycle, 'INVALID_LIST_CONVERSATION_CATALOG_V2_REQUEST'))
  const changes = runtime.subscribeConversationCatalogV2({ actor, lifecycle: wanted }, { signal })
  const loaded = await mapping()
  for await (const change of changes) yield catalogChangeV2(change, actor, loaded)
}

const INVALID_CHANGE = 'INVALID_CONVERSATION_CATALOG_CHANGE'

/**
 * Accepts exactly three shapes: a resync alone, an id with a removal, or an id with a new state. A
 * mixture is refused, as the reader couldn't tell which part to follow.
 */
function catalogChange(
  { conversationId, conversation, resyncRequired, removed }: PlainMessage<WireCatalogChange>,
  { tenantId }: WireActor,
  { decodeConversationPage }: ProductMapping,
): ProductConversationCatalogChange {
  const schema_version = PRODUCT_SCHEMA
  // An absent id stays undefined and is judged below. A malformed one is refused at once, even in
  // a resync.
  const conversation_id = conversationId && canonicalUuid(conversationId.value, INVALID_CHANGE)
  if (resyncRequired) {
    const isAlone = !conversation_id && !conversation && !removed
    return isAlone ? { schema_version, resync_required: true, removed: false } : refuse(INVALID_CHANGE)
  }
  // Exactly one of removal and state must be there. With removed true and a conversation, both
  // sides are true, and with neither, both are false: equal means refused.
  if (!conversation_id || removed === Boolean(conversation)) return refuse(INVALID_CHANGE)
  // Without a conversation, removed must be true by now, so the constant below is exact.
  if (!conversation) return { schema_version, conversation_id, resync_required: false, removed: true }

  // The mapping decodes whole pages, so the single conversation is wrapped in a page of one.
  const page = decodeConversationPage(replyBytes(ListConversationsResponseSchema, { conversations: [conversation] }))
  const [summary] = page.conversations
  // The state must belong to the actor's tenant and to the conversation that the change names.
  // Otherwise it would be filed under the wrong id.
  const isExpected = summary?.tenant_id === tenantId.value && summary.conversation_id === conversation_id
  if (!isExpected) return refuse('CONVERSATION_AUTHORITY_MISMATCH')
  return { schema_version, conversation_id, conversation: summary, resync_required: false, removed: false }
}

function catalogChangeV2(
  { latestPosition, change }: PlainMessage<WireCatalogChangeV2>,
  { tenantId }: WireActor,
  { productConversationCatalogSummaryV2 }: ProductMapping,
): ProductConversationCatalogChangeV2 {
  // A string keeps a 64-bit position exact, where a number would lose digits above 2^53.
  const head = { schema_version: PRODUCT_SCHEMA, latest_position: String(latestPosition) } as const
  switch (change.case) {
    case 'upsert': {
      // Builds a message from the plain value, since this mapper is given the message itself and
      // not its bytes.
      const summary = create(ConversationCatalogSummaryV2Schema, change.value)
      const conversation = productConversationCatalogSummaryV2(summary)
      // Only the tenant is compared: an upsert carries no second conversation id that could
      // disagree with the summary.
      if (conversation.tenant_id !== tenantId.value) return refuse('CONVERSATION_AUTHORITY_MISMATCH')
      return { ...head, kind: 'upsert', conversation }
    }
    case 'remove':
      return { ...head, kind: 'remove', conversation_id: canonicalUuid(change.value.value, INVALID_CHANGE) }
    case 'resyncRequired':
      // The case alone isn't enough, as its boolean can also be false, and such a change says
      // nothing.
      return change.value ? { ...head, kind: 'resync_required' } : refuse(INVALID_CHANGE)
    // Also catches a change whose case is undefined.
    default:
      return refuse(INVALID_CHANGE)
  }
}
