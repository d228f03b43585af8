/*
 * Turns Protobuf replies about the conversation catalog into plain records, in which 64-bit
 * positions are decimal strings and enum numbers are words. The three byte decoders parse with
 * `decodeReply` and then map the message; a conversation goes through
 * `productConversationCatalogSummaryV2` whether it comes in a page or in a change. Values are
 * checked while they are mapped, and a bad one ends the call with the name of its field, so a
 * caller gets a complete record or none. No state is kept between calls.
 */
import { decodeReply } from '@quillstead/agent-protocol/codec'
import { ConversationKind, ConversationLifecycle } from '@quillstead/agent-protocol/conversation_records'
import type * as protocol from '@quillstead/agent-protocol/runtime'
import {
  CatalogActionKind,
  CatalogAttentionKind,
  CatalogExecutionOutcomeKind,
  CatalogGoalPursuitStatus,
  CatalogRecoverability,
  CatalogStandingGoalStatus,
  CatalogWaitReason,
  ConversationCatalogChangeV2Schema,
  ConversationReadReceiptAckSchema,
  ListConversationCatalogV2ResponseSchema,
} from '@quillstead/agent-protocol/runtime'
import type {
  CatalogExecutionOutcome,
  CatalogRunCounts,
  ConversationCatalogCursorV2,
  ProductConversationCatalogChangeV2,
  ProductConversationCatalogPageV2,
  ProductConversationCatalogSummaryV2,
  ProductConversationReadReceiptAck,
} from '@quillstead/types/conversation-catalog'
import { enumWords, ifSet, withoutAbsent } from './product-record.ts'
import { decimal, invalid, optionalUuid, positive, PRODUCT_SCHEMA, required, timestamp, uuid } from './scalars.ts'

/**
 * One broken conversation refuses the whole page, since nothing here catches its error. The order
 * of the conversations is that of the reply.
 */
export function decodeConversationCatalogPageV2(bytes: Uint8Array): ProductConversationCatalogPageV2 {
  const reply = decodeReply(ListConversationCatalogV2ResponseSchema, bytes)
  // `withoutAbsent` removes the members that are undefined, so the last page has no `next_cursor`
  // key at all.
  return withoutAbsent<ProductConversationCatalogPageV2>({
    schema_version: PRODUCT_SCHEMA,
    snapshot_position: decimal(reply.snapshotPosition),
    conversations: reply.conversations.map(productConversationCatalogSummaryV2),
    next_cursor: ifSet(reply.nextCursor, catalogCursor),
  })
}

/**
 * Gives one of three kinds of change, each with the latest position, which is converted before the
 * change itself is looked at.
 */
export function decodeConversationCatalogChangeV2Bytes(bytes: Uint8Array): ProductConversationCatalogChangeV2 {
  const { latestPosition, change } = decodeReply(ConversationCatalogChangeV2Schema, bytes)
  const head = { schema_version: PRODUCT_SCHEMA, latest_position: decimal(latestPosition) } as const
  switch (change.case) {
    case 'upsert':
      return { ...head, kind: 'upsert', conversation: productConversationCatalogSummaryV2(change.value) }
    case 'remove':
      return { ...head, kind: 'remove', conversation_id: uuid(change.value, 'Conversation Catalog removal') }
    case 'resyncRequired':
      // The case can be set with the value false, which would ask for nothing, so it is refused.
      // `invalid` does not return, which lets it stand where a record is expected.
      return change.value ? { ...head, kind: 'resync_required' } : invalid('Conversation Catalog resync')
    // Reached when no case is set. A kind of change that this schema does not know ends here too,
    // because Protobuf skips unknown fields.
    default:
      return invalid('Conversation Catalog change')
  }
}

export function decodeConversationReadReceiptAck(bytes: Uint8Array): ProductConversationReadReceiptAck {
  const receipt = decodeReply(ConversationReadReceiptAckSchema, bytes)
  // Every key has a value here, so `withoutAbsent` is not needed.
  return {
    schema_version: PRODUCT_SCHEMA,
    principal_id: uuid(receipt.principalId, 'Conversation read receipt principal'),
    conversation_id: uuid(receipt.conversationId, 'Conversation read receipt conversation'),
    seen_through: decimal(receipt.seenThrough),
    changed: receipt.changed,
  }
}

/**
 * The field names given here have no catalog prefix, so a refusal reads just 'conversation kind'.
 * Kind 1 gives 'direct' and lifecycle 1 gives 'active'.
 */
export const conversationKind = enumWords(ConversationKind, 'conversation kind')
export const conversationLifecycle = enumWords(ConversationLifecycle, 'conversation lifecycle')

const standingGoalStatus = enumWords(CatalogStandingGoalStatus, 'Conversation Catalog Goal status')
const pursuitStatus = enumWords(CatalogGoalPursuitStatus, 'Conversation Catalog Pursuit status')

/**
 * Maps one conversation. `is_shared` appears only when it is true: false becomes undefined and is
 * then dropped with the other absent members.
 */
export function productConversationCatalogSummaryV2(
  summary: protocol.ConversationCatalogSummaryV2,
): ProductConversationCatalogSummaryV2 {
  // These three must be present even when all their counts are 0. They are checked before the
  // identifiers, so a summary that lacks both execution and tenant is refused for its execution.
  const execution = required(summary.execution, 'Conversation Catalog execution')
  const actions = required(summary.actionRequired, 'Conversation Catalog actions')
  const unread = required(summary.unread, 'Conversation Catalog unread')
  // The members are evaluated from top to bottom, so their order decides which field is named when
  // several are bad.
  return withoutAbsent<ProductConversationCatalogSummaryV2>({
    schema_version: PRODUCT_SCHEMA,
    tenant_id: uuid(summary.tenantId, 'Conversation Catalog tenant_id'),
    conversation_id: uuid(summary.conversationId, 'Conversation Catalog conversation_id'),
    workspace_id: optionalUuid(summary.workspaceId, 'Conversation Catalog workspace_id'),
    kind: conversationKind(summary.kind),
    title: summary.title,
    lifecycle: conversationLifecycle(summary.lifecycle),
    control_home: controlHome(summary.controlHome),
    home_epoch: positive(summary.homeEpoch, 'Conversation Catalog home_epoch'),
    catalog_revision: decimal(summary.catalogRevision),
    last_activity_position: decimal(summary.lastActivityPosition),
    last_user_visible_activity_at: timestamp(summary.lastUserVisibleActivityAt, 'Conversation Catalog activity time'),
    metadata_updated_at: timestamp(summary.metadataUpdatedAt, 'Conversation Catalog metadata time'),
    execution: executionSummary(execution),
    action_required: actionSummary(actions),
    standing_goal_status: ifSet(summary.standingGoalStatus, standingGoalStatus),
    pursuit_status: ifSet(summary.pursuitStatus, pursuitStatus),
    latest_outcome: ifSet(summary.latestOutcome, executionOutcome),
    unread: unreadSummary(unread),
    is_shared: summary.isShared || undefined,
  })
}

/**
 * A missing message and one whose oneof is not set are refused alike, as `control_home`. A device
 * with a bad id is reported as `device_id` instead.
 */
function controlHome(message: protocol.RuntimeHome | undefined): ProductConversationCatalogSummaryV2['control_home'] {
  const home = message?.home
  if (home?.case === 'cloud') return { kind: 'cloud' }
  if (home?.case === 'device') {
    return { kind: 'device', device_id: uuid(home.value.deviceId, 'Conversation Catalog device_id') }
  }
  return invalid('Conversation Catalog control_home')
}

const waitReason = enumWords(CatalogWaitReason, 'Conversation Catalog wait reason')

/**
 * All three groups of counts are required. Wait reasons keep their order and any duplicates, and
 * one without a word refuses the conversation.
 */
function executionSummary(execution: protocol.CatalogExecution): ProductConversationCatalogSummaryV2['execution'] {
  return {
    root: runCounts(execution.root, 'Conversation Catalog root counts'),
    child: runCounts(execution.child, 'Conversation Catalog child counts'),
    pursuit: runCounts(execution.pursuit, 'Conversation Catalog pursuit counts'),
    wait_reasons: execution.waitReasons.map(waitReason),
  }
}

function runCounts(message: protocol.CatalogRunCounts | undefined, field: string): CatalogRunCounts {
  // Copying the four counts by name keeps the library's own members, such as `$typeName`, out of
  // the record. A message with nothing set gives four zeros.
  const { queued, running, waiting, cancelling } = required(message, field)
  return { queued, running, waiting, cancelling }
}

const actionKind = enumWords(CatalogActionKind, 'Conversation Catalog action kind')

/**
 * The count is not compared with the list: a count of 2 with a single kind is accepted.
 */
function actionSummary(
  actions: protocol.CatalogActionRequired,
): ProductConversationCatalogSummaryV2['action_required'] {
  // `ifSet` skips only a priority that is absent. One that is set to 0 still reaches `actionKind`
  // and is refused.
  return withoutAbsent({
    count: actions.count,
    highest_priority: ifSet(actions.highestPriority, actionKind),
    kinds: actions.kinds.map(actionKind),
  })
}

const attentionKind = enumWords(CatalogAttentionKind, 'Conversation Catalog attention kind')

/**
 * The two positions are passed on without being compared, and the latest kind and outcome may each
 * be absent.
 */
function unreadSummary(unread: protocol.CatalogUnread): ProductConversationCatalogSummaryV2['unread'] {
  return withoutAbsent({
    count: unread.count,
    seen_through: decimal(unread.seenThrough),
    latest_visible_revision: decimal(unread.latestVisibleRevision),
    latest_unread_kind: ifSet(unread.latestUnreadKind, attentionKind),
    latest_unread_outcome: ifSet(unread.latestUnreadOutcome, executionOutcome),
  })
}

/**
 * An outcome that arrives empty has kind 0, which has no word, so it is refused under this name.
 */
const outcomeKind = enumWords(CatalogExecutionOutcomeKind, 'Conversation Catalog outcome')
const recoverability = enumWords(CatalogRecoverability, 'Conversation Catalog recoverability')

/**
 * Serves both the latest outcome of a conversation and the latest unread one. The error class is
 * passed on unchecked and is left out when it is not set.
 */
function executionOutcome(outcome: protocol.CatalogExecutionOutcome): CatalogExecutionOutcome {
  return withoutAbsent<CatalogExecutionOutcome>({
    kind: outcomeKind(outcome.kind),
    error_class: outcome.errorClass,
    recoverability: ifSet(outcome.recoverability, recoverability),
  })
}

/**
 * A cursor may be missing from a page, but one that is there needs both its time and its
 * conversation, or the page is refused.
 */
function catalogCursor(cursor: protocol.ConversationCatalogCursorV2): ConversationCatalogCursorV2 {
  return {
    snapshot_position: decimal(cursor.snapshotPosition),
    after_activity_at: timestamp(cursor.afterActivityAt, 'Conversation Catalog cursor activity time'),
    after_conversation_id: uuid(cursor.afterConversationId, 'Conversation Catalog cursor conversation_id'),
  }
}
