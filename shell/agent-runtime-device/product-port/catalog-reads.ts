/*
 * Reads pages of conversations, workspace activity, projects and tasks from the device, and sends
 * read receipts to it. Each function checks its arguments, calls the runtime in the name of the
 * actor and compares the answer with that actor or with the ids asked for before giving it out. A
 * failed check ends in refuse, which throws, so no partial page gets through. The paged lists are
 * decoded by the mapping, which is awaited only once the reply is there.
 */
import { ConversationLifecycle } from '@quillstead/agent-protocol/conversation_records'
import {
  CatalogExecutionOutcomeKind,
  ListConversationCatalogV2ResponseSchema,
  ListConversationsResponseSchema,
  ListCoordinationProjectsResponseSchema,
  ListProjectTasksResponseSchema,
} from '@quillstead/agent-protocol/runtime'
import { PRODUCT_SCHEMA } from '@quillstead/agent-runtime-product-client/scalars'
import type {
  ProductConversationCatalogPageV2,
  ProductConversationReadReceiptAck,
} from '@quillstead/types/conversation-catalog'
import type { ProductConversationPage } from '@quillstead/types/conversations'
import type {
  ProductCoordinationProject,
  ProductCoordinationProjectPage,
  ProjectTaskPage,
} from '@quillstead/types/coordination-projects'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import type { WorkspaceActivity, WorkspaceActivityPage } from '@quillstead/types/workspace-activity'
import type { WireActor } from './contract/authority.ts'
import {
  canonicalUuid,
  isPositiveU64,
  isRecord,
  isWholeNumber,
  refuse,
  wireId,
  wireTimestamp,
} from './contract/primitives.ts'
import {
  type Lifecycle,
  productConversationReadReceiptRequest,
  productListConversationCatalogV2Options,
  productListConversationsOptions,
  productListCoordinationProjectsOptions,
} from './contract/read-options.ts'
import { type PortParts, replyBytes } from './port-parts.ts'

/** Lists of conversations and projects, and what goes on in them. One item of another account fails the whole page. */

export async function listConversations(
  { actor, runtime, mapping }: PortParts,
  options: unknown,
): Promise<ProductConversationPage> {
  // The options come as unknown; from here on only the parsed fields are used.
  const { page_size, conversation_id, workspace_id, lifecycle, after } = productListConversationsOptions(options)
  const reply = await runtime.listConversations({
    actor,
    conversationId: optionalId(conversation_id),
    workspaceId: optionalId(workspace_id),
    lifecycle: lifecycle && wireLifecycle(lifecycle),
    pageSize: page_size,
    after: after && {
      updatedAt: wireTimestamp(after.updated_at),
      conversationId: { value: after.conversation_id },
    },
  })
  const { decodeConversationPage } = await mapping()
  const page = decodeConversationPage(replyBytes(ListConversationsResponseSchema, reply))
  // Compared after decoding, on the same items the caller will get. An empty page passes.
  assertTenant(page.conversations, actor)
  return page
}

export async function listConversationCatalogV2(
  { actor, runtime, mapping }: PortParts,
  options: unknown,
): Promise<ProductConversationCatalogPageV2> {
  // Unlike in listConversations, the lifecycle is passed on without a guard, so the parsed query
  // must have one.
  const query = productListConversationCatalogV2Options(options)
  const { after } = query
  const reply = await runtime.listConversationCatalogV2({
    actor,
    conversationId: optionalId(query.conversation_id),
    workspaceId: optionalId(query.workspace_id),
    lifecycle: wireLifecycle(query.lifecycle),
    pageSize: query.page_size,
    after: after && {
      snapshotPosition: after.snapshot_position,
      afterActivityAt: wireTimestamp(after.after_activity_at),
      afterConversationId: { value: after.after_conversation_id },
    },
  })
  const { decodeConversationCatalogPageV2 } = await mapping()
  const page = decodeConversationCatalogPageV2(replyBytes(ListConversationCatalogV2ResponseSchema, reply))
  assertTenant(page.conversations, actor)
  return page
}

const MAX_WORKSPACES = 100

export async function workspaceActivity({ actor, runtime }: PortParts, ids: unknown): Promise<WorkspaceActivityPage> {
  // The array check comes first, as the others rely on its length. Duplicates show in the size of
  // the set: [a, b, a] gives 2 against a length of 3 and is refused.
  if (!Array.isArray(ids) || ids.length === 0 || ids.length > MAX_WORKSPACES || new Set(ids).size < ids.length) {
    return refuse('INVALID_WORKSPACE_ACTIVITY_SCOPE')
  }
  const workspaceIds = ids.map((id) => wireId(id, 'workspace id'))
  const { snapshotPosition, workspaces } = await runtime.listWorkspaceCatalogActivity({ actor, workspaceIds })
  // The answer must have the same workspaces in the same order, because the result below pairs
  // them by index. The length is compared as well, since asking for two and getting three would
  // satisfy the check by position.
  const isExpected =
    workspaces.length === workspaceIds.length &&
    workspaceIds.every(({ value }, index) => workspaces[index]?.workspaceId?.value === value)
  if (!isExpected) return refuse('WORKSPACE_ACTIVITY_AUTHORITY_MISMATCH')
  // The ids are taken from the request, which the check above has shown to equal those of the
  // answer. Counts leave as decimal strings.
  return {
    snapshot_position: String(snapshotPosition),
    workspaces: workspaces.map((workspace, index) => ({
      workspace_id: workspaceIds[index]!.value,
      active_executions: String(workspace.activeExecutions),
      action_required: String(workspace.actionRequired),
      unread: String(workspace.unread),
      pending_projections: String(workspace.pendingProjections),
      latest_unread_outcome: outcomeWord(workspace.latestUnreadOutcome),
    })),
  }
}

/** Tells how far the user has seen a conversation: the one write that needs no signed command. */
export async function acknowledgeConversationSeenThrough(
  { actor, runtime }: PortParts,
  conversationId: unknown,
  request: unknown,
): Promise<ProductConversationReadReceiptAck> {
  // Serves for a bad id from the caller and for a bad one in the device's receipt.
  const code = 'INVALID_CONVERSATION_READ_RECEIPT'
  const id = canonicalUuid(conversationId, code)
  const { expected_home_epoch, seen_through, rendered_at } = productConversationReadReceiptRequest(request)
  const receipt = await runtime.acknowledgeConversationSeenThrough({
    actor,
    conversationId: { value: id },
    expectedHomeEpoch: expected_home_epoch,
    seenThrough: seen_through,
    renderedAt: wireTimestamp(rendered_at),
  })
  // A receipt without an id hands undefined to the check and is refused there, before the
  // comparison.
  const principal_id = canonicalUuid(receipt.principalId?.value, code)
  const conversation_id = canonicalUuid(receipt.conversationId?.value, code)
  // Both must match: a receipt for the right conversation but another user would report someone
  // else's reading.
  const isExpected = principal_id === actor.principalId.value && conversation_id === id
  if (!isExpected) return refuse('CONVERSATION_AUTHORITY_MISMATCH')
  // The position comes from the receipt, not from the request, so the caller learns what the
  // device holds.
  const { seenThrough, changed } = receipt
  return { schema_version: PRODUCT_SCHEMA, principal_id, conversation_id, seen_through: String(seenThrough), changed }
}

export async function listCoordinationProjects(
  { actor, runtime, mapping }: PortParts,
  options: unknown,
): Promise<ProductCoordinationProjectPage> {
  const { page_size, conversation_id, include_archived, after } = productListCoordinationProjectsOptions(options)
  const reply = await runtime.listCoordinationProjects({
    actor,
    conversationId: optionalId(conversation_id),
    includeArchived: include_archived,
    pageSize: page_size,
    after: after && { updatedAt: wireTimestamp(after.updated_at), projectId: { value: after.project_id } },
  })
  const { decodeCoordinationProjectPage } = await mapping()
  const page = decodeCoordinationProjectPage(replyBytes(ListCoordinationProjectsResponseSchema, reply))
  // Projects are held to the owner as well as the tenant, where conversations are compared by
  // tenant alone.
  const isExpected = page.projects.every((project) => belongsTo(project, actor))
  return isExpected ? page : refuse('PROJECT_AUTHORITY_MISMATCH')
}

const MAX_TASKS = 128

export async function listProjectTasks(
  { actor, runtime, mapping }: PortParts,
  projectId: unknown,
  conversationId: unknown,
  options: unknown = {},
): Promise<ProjectTaskPage> {
  const id = canonicalUuid(projectId, 'INVALID_PROJECT_ID')
  const conversation = canonicalUuid(conversationId, 'INVALID_CONVERSATION_ID')
  // Left out, the options are an empty object and give the first page in the default size.
  // Anything that is not a record is refused before its fields are read.
  const { page_size, after } = isRecord(options) ? options : refuse('INVALID_PROJECT_TASK_PAGE')
  // Null gets the default of 64 like undefined, but 0 stays 0 and fails the range check below.
  const pageSize = page_size ?? 64
  if (!isWholeNumber(pageSize, 1, MAX_TASKS)) return refuse('INVALID_PROJECT_TASK_PAGE')
  // Only an undefined cursor means the first page. Null goes to taskCursor and is refused there,
  // rather than starting the list again unnoticed.
  const reply = await runtime.listProjectTasks({
    actor,
    projectId: { value: id },
    conversationId: { value: conversation },
    pageSize,
    after: after === undefined ? undefined : taskCursor(after),
  })
  const { decodeProjectTaskPage } = await mapping()
  const page = decodeProjectTaskPage(replyBytes(ListProjectTasksResponseSchema, reply))
  // The page brings its project along, so the answer can be held to the project asked for and not
  // just to its owner.
  const isExpected = page.project.project_id === id && belongsTo(page.project, actor)
  return isExpected ? page : refuse('PROJECT_AUTHORITY_MISMATCH')
}

const LIFECYCLES = { active: ConversationLifecycle.ACTIVE, archived: ConversationLifecycle.ARCHIVED }

/**
 * Has no value for a missing lifecycle, so a caller for whom it is optional must test it first.
 */
export function wireLifecycle(lifecycle: Lifecycle): ConversationLifecycle {
  return LIFECYCLES[lifecycle]
}

/**
 * Gives nothing back: callers go on to return the page, which works only because refuse throws.
 */
function assertTenant(items: readonly { tenant_id: string }[], { tenantId }: WireActor): void {
  if (!items.every(({ tenant_id }) => tenant_id === tenantId.value)) refuse('CONVERSATION_AUTHORITY_MISMATCH')
}

function belongsTo({ tenant_id, owner_principal_id }: ProductCoordinationProject, actor: WireActor): boolean {
  return tenant_id === actor.tenantId.value && owner_principal_id === actor.principalId.value
}

function taskCursor(value: unknown): { workItemId: string; projectRevision: bigint } {
  // What is not a record becomes an empty object, so that it fails the check below under the
  // cursor's own code instead of raising a TypeError.
  const { work_item_id, project_revision } = isRecord(value) ? value : {}
  // The revision must be text: the number 7 is refused, while '7' becomes 7n. The type is tested
  // first because the check after it expects a string.
  const isCursor =
    typeof project_revision === 'string' && isPositiveU64(project_revision) && isCanonicalUuid(work_item_id)
  if (!isCursor) return refuse('INVALID_PROJECT_TASK_CURSOR')
  // BigInt keeps revisions above 2^53 exact, where Number would round them.
  return { workItemId: work_item_id, projectRevision: BigInt(project_revision) }
}

/**
 * Leaves the field out of the request when there is no filter, instead of sending an id message
 * without a value.
 */
function optionalId(value: string | undefined): { value: string } | undefined {
  return value === undefined ? undefined : { value }
}

/**
 * Undefined is a key of its own: a workspace without an unread outcome is a normal answer and
 * gives null.
 */
const OUTCOMES: ReadonlyMap<unknown, WorkspaceActivity['latest_unread_outcome']> = new Map([
  [undefined, null],
  [CatalogExecutionOutcomeKind.SUCCEEDED, 'succeeded'],
  [CatalogExecutionOutcomeKind.FAILED, 'failed'],
  [CatalogExecutionOutcomeKind.CANCELLED, 'cancelled'],
  [CatalogExecutionOutcomeKind.INTERRUPTED, 'interrupted'],
])

function outcomeWord(outcome: CatalogExecutionOutcomeKind | undefined): WorkspaceActivity['latest_unread_outcome'] {
  // Null is a known word here and undefined is not, so the test must tell them apart. A kind
  // outside the map is refused, and with it the whole activity page.
  const word = OUTCOMES.get(outcome)
  return word === undefined ? refuse('INVALID_WORKSPACE_ACTIVITY_RESPONSE') : word
}
