/*
 * Decodes the server-sent events that report changes to the conversation catalog, in an older and
 * a V2 form. Each decoder parses the text, tests the combination of members and then the
 * conversation row, and returns the parsed object itself. A payload that breaks the rules throws
 * AgentRuntimeDataAuthorityError, while text that isn't JSON throws the SyntaxError of JSON.parse.
 */
import type { ProductConversationCatalogChangeV2 } from '@quillstead/types/conversation-catalog'
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { isUuidText } from '@quillstead/types/uuid'
import { acceptRuntimeSchemaVersion } from '../port/error-reply.ts'
import { AgentRuntimeDataAuthorityError } from '../port/errors.ts'
import { PRODUCT_AGENT_SCHEMA_VERSION } from '../port/product-constants.ts'

/** What has happened to the list of conversations, as older services tell it. */
export interface ConversationCatalogChange {
  schema_version: typeof PRODUCT_AGENT_SCHEMA_VERSION
  /** Changes were lost: the catalog must be listed again. */
  resync_required: boolean
  removed: boolean
  /**
   * Absent on a resync; otherwise it names the conversation that was removed or changed.
   */
  conversation_id?: string
  conversation?: JsonObject
}

export function decodeConversationCatalogChange(text: string): ConversationCatalogChange {
  const change: unknown = JSON.parse(text)
  // The cast is justified by isChange alone, so a member added to the interface needs a test there
  // too. Extra members are passed on.
  if (isJsonObject(change) && isChange(change)) return change as unknown as ConversationCatalogChange
  throw new AgentRuntimeDataAuthorityError('Agent Runtime catalog SSE payload violated the Product contract')
}

export function decodeConversationCatalogV2Change(text: string): ProductConversationCatalogChangeV2 {
  const change: unknown = JSON.parse(text)
  if (isJsonObject(change) && isChangeV2(change)) return change as unknown as ProductConversationCatalogChangeV2
  throw new AgentRuntimeDataAuthorityError(
    'Agent Runtime Conversation Catalog V2 SSE payload violated the Product contract',
  )
}

/**
 * Accepts three shapes: a resync with nothing else, a removal with just an id, and an update with
 * an id and its row.
 */
function isChange(change: JsonObject): boolean {
  const { resync_required, removed, conversation_id, conversation } = change
  if (!acceptRuntimeSchemaVersion(change) || typeof resync_required !== 'boolean' || typeof removed !== 'boolean') {
    return false
  }
  // Tested before the id, which a resync must not have. A null member counts as present and is
  // refused.
  if (resync_required) return !removed && conversation_id === undefined && conversation === undefined
  if (!isUuidText(conversation_id)) return false
  if (removed) return conversation === undefined
  // The id is given twice and must agree, or a row could be stored under another conversation's
  // id.
  return isJsonObject(conversation) && conversation.conversation_id === conversation_id && isRow(conversation)
}

function isChangeV2(change: JsonObject): boolean {
  const { kind, latest_position, conversation, conversation_id } = change
  if (!acceptRuntimeSchemaVersion(change) || !isPosition(latest_position)) return false
  // Here the id is in the row alone, so one beside it is refused.
  if (kind === 'upsert') return conversation_id === undefined && isJsonObject(conversation) && isRowV2(conversation)
  if (conversation !== undefined) return false
  // A kind other than these three ends in false.
  return kind === 'remove' ? isUuidText(conversation_id) : kind === 'resync_required' && conversation_id === undefined
}

function isRow(row: JsonObject): boolean {
  // Without operational data the empty object has no counts, so the row fails below and no error
  // is thrown while reading them.
  const operational = isJsonObject(row.operational) ? row.operational : {}
  return (
    acceptRuntimeSchemaVersion(row) &&
    [row.tenant_id, row.conversation_id].every(isUuidText) &&
    (row.workspace_id === undefined || isUuidText(row.workspace_id)) &&
    ['direct', 'team', 'automation', 'system'].includes(row.kind as string) &&
    ['active', 'archived'].includes(row.lifecycle as string) &&
    [row.title, row.latest_cursor, row.created_at, row.updated_at].every(isText) &&
    typeof row.has_active_run === 'boolean' &&
    COUNTS.every((name) => isCount(operational[name])) &&
    [operational.wait_reasons, operational.pending_interaction_kinds].every(isListOfTexts)
  )
}

/**
 * A name added here becomes required in every row of the older form.
 */
const COUNTS = [
  'active_run_count',
  'queued_run_count',
  'running_run_count',
  'waiting_run_count',
  'cancelling_run_count',
  'pending_interaction_count',
]

/**
 * The epoch starts at 1. The last three members just have to be present; their content isn't
 * tested.
 */
function isRowV2(row: JsonObject): boolean {
  return (
    acceptRuntimeSchemaVersion(row) &&
    [row.tenant_id, row.conversation_id].every(isUuidText) &&
    isText(row.last_user_visible_activity_at) &&
    isDecimal(row.last_activity_position) &&
    isDecimal(row.home_epoch) &&
    row.home_epoch !== '0' &&
    [row.execution, row.action_required, row.unread].every((part) => part !== undefined)
  )
}

/**
 * The largest unsigned 64-bit integer, 18446744073709551615. It is a bigint because a number can't
 * hold it exactly.
 */
const MAX_POSITION = 2n ** 64n - 1n

/**
 * The pattern goes first, as BigInt throws on other text. It admits 20 digits, so
 * '99999999999999999999' passes it and is refused by the comparison.
 */
function isPosition(value: unknown): boolean {
  return isDecimal(value) && BigInt(value) <= MAX_POSITION
}

/** Without leading zeros. */
function isDecimal(value: unknown): value is string {
  // '0' and '10' pass; '007', '-1' and the number 7 don't. With one spelling for each value, equal
  // numbers are equal texts.
  return isText(value) && /^(0|[1-9]\d{0,19})$/.test(value)
}

/**
 * Number.isInteger is false for '3', so counts must be real numbers.
 */
function isCount(value: unknown): boolean {
  return Number.isInteger(value) && Number(value) >= 0
}

/**
 * An empty list passes.
 */
function isListOfTexts(value: unknown): boolean {
  return Array.isArray(value) && value.every(isText)
}

function isText(value: unknown): value is string {
  return typeof value === 'string'
}
