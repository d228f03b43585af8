/*
 * Turns Protobuf replies about resource trees and file edit sessions into plain product records
 * with snake_case keys. Each decoder reads the bytes by its schema, then the record is built field
 * by field through the rules of `scalars.ts`. The first field that breaks a rule throws, so a
 * caller gets a whole record or none. Nodes and scopes have one conversion each, which the
 * different replies share. Nothing here changes state between calls, so they may come in any
 * order.
 */
import { decodeReply } from '@quillstead/agent-protocol/codec'
import type * as protocol from '@quillstead/agent-protocol/runtime'
import {
  EditCheckpointResponseSchema,
  EditTerminalResponseSchema,
  FileEditSessionViewSchema,
  FileEditState,
  ListResourceChildrenResponseSchema,
  ResourceChangeSetResponseSchema,
  ResourceMutationResponseSchema,
  ResourceNodeKind,
  ResourceNodeLifecycle,
} from '@quillstead/agent-protocol/runtime'
import type {
  ProductEditCheckpointReceipt,
  ProductEditTerminalReceipt,
  ProductFileEditSession,
  ProductResourceChangeSetReceipt,
  ProductResourceMutationReceipt,
  ProductResourceNode,
  ProductResourcePage,
  ResourceChangeSetMutation,
  ResourceScope,
} from '@quillstead/types/resources'
import { enumWords, ifSet, withoutAbsent } from './product-record.ts'
import {
  contentRef,
  decimal,
  invalid,
  nonEmpty,
  optionalUuid,
  positive,
  PRODUCT_SCHEMA,
  required,
  timestamp,
  uuid,
} from './scalars.ts'

export function decodeResourcePage(bytes: Uint8Array): ProductResourcePage {
  return productResourcePage(decodeReply(ListResourceChildrenResponseSchema, bytes))
}

/**
 * One bad node refuses the whole page, because `productResourceNode` throws inside the map. A
 * reply without `nextOffset` gives a record without the key `next_offset`, not one that holds
 * undefined.
 */
export function productResourcePage(reply: protocol.ListResourceChildrenResponse): ProductResourcePage {
  return withoutAbsent<ProductResourcePage>({
    schema_version: PRODUCT_SCHEMA,
    ...productResourceScope(reply),
    revision: decimal(reply.revision),
    nodes: reply.nodes.map(productResourceNode),
    next_offset: reply.nextOffset,
  })
}

export function decodeResourceMutationReceipt(bytes: Uint8Array): ProductResourceMutationReceipt {
  return productResourceMutationReceipt(decodeReply(ResourceMutationResponseSchema, bytes))
}

export function productResourceMutationReceipt(
  reply: protocol.ResourceMutationResponse,
): ProductResourceMutationReceipt {
  // Worked out before the node, so a reply that breaks both rules is refused for its scope.
  const scope = productResourceScope(reply)
  return {
    schema_version: PRODUCT_SCHEMA,
    node: productResourceNode(required(reply.node, 'Resource mutation node')),
    ...scope,
    previous_revision: decimal(reply.previousRevision),
    revision: decimal(reply.revision),
    duplicate: reply.duplicate,
  }
}

export function decodeResourceChangeSetReceipt(bytes: Uint8Array): ProductResourceChangeSetReceipt {
  const reply = decodeReply(ResourceChangeSetResponseSchema, bytes)
  // One pair of revisions covers the whole set, while the mutations keep the order of the reply.
  // An empty list stays an empty array.
  return {
    schema_version: PRODUCT_SCHEMA,
    ...productResourceScope(reply),
    previous_revision: decimal(reply.previousRevision),
    revision: decimal(reply.revision),
    mutations: reply.mutations.map(changeSetMutation),
    duplicate: reply.duplicate,
  }
}

/**
 * The node is mandatory, the two version fields are not. An Artifact version without text counts
 * as absent, but one with malformed text throws. A file version is checked by `positive`: 1n
 * becomes "1" and 0n is refused.
 */
function changeSetMutation(receipt: protocol.ResourceChangeSetMutationReceipt): ResourceChangeSetMutation {
  return withoutAbsent<ResourceChangeSetMutation>({
    mutation_key: nonEmpty(receipt.mutationKey, 'Resource mutation key'),
    node: productResourceNode(required(receipt.node, 'Resource mutation node')),
    artifact_version_id: optionalUuid(receipt.artifactVersionId, 'Resource Artifact version'),
    file_version: ifSet(receipt.fileVersion, (version) => positive(version, 'Resource file version')),
  })
}

/**
 * A resource belongs to a Project or to a Conversation scope, and to exactly one of them. The
 * result has a single key, so spreading it into a record adds only the authority that applies.
 * Pages, receipts and sessions can all be passed, since just these two fields are read.
 */
export function productResourceScope(
  reply: Pick<protocol.ListResourceChildrenResponse, 'projectId' | 'conversationScopeId'>,
): ResourceScope {
  // An identifier with empty text becomes undefined here, so a Project beside an empty
  // Conversation scope still counts as a Project scope.
  const project_id = optionalUuid(reply.projectId, 'Resource Project')
  const conversation_scope_id = optionalUuid(reply.conversationScopeId, 'Resource Conversation scope')
  if (project_id !== undefined && conversation_scope_id === undefined) return { project_id }
  if (conversation_scope_id !== undefined && project_id === undefined) return { conversation_scope_id }
  // Reached when both identifiers are set and when neither is. `invalid` throws and has the type
  // never, which lets it stand as a return value.
  return invalid('Resource scope authority')
}

/**
 * Made once when the module loads and used for every node. A number without a word throws under
 * the label given here.
 */
const nodeKind = enumWords(ResourceNodeKind, 'Resource node kind')
const nodeLifecycle = enumWords(ResourceNodeLifecycle, 'Resource node lifecycle')

export function productResourceNode(node: protocol.ResourceNode): ProductResourceNode {
  // Kind and lifecycle are converted ahead of the record, so a bad one is reported before a bad
  // `node_id`.
  const kind = nodeKind(node.kind)
  const lifecycle = nodeLifecycle(node.lifecycle)
  // Only undefined members are dropped: an `is_result` of false and an empty `sort_key` stay in
  // the record. A Protobuf string that isn't set can read as '', which is why `source_tool_key`
  // turns empty text into undefined first; without that, nodes without a tool would carry an empty
  // key.
  return withoutAbsent<ProductResourceNode>({
    node_id: uuid(node.nodeId, 'Resource node'),
    is_result: node.isResult,
    parent_node_id: optionalUuid(node.parentNodeId, 'Resource parent'),
    original_parent_node_id: optionalUuid(node.originalParentNodeId, 'Resource original parent'),
    name: nonEmpty(node.name, 'Resource name'),
    kind,
    lifecycle,
    file_artifact_id: optionalUuid(node.fileArtifactId, 'Resource File Artifact'),
    sort_key: node.sortKey,
    actor_principal_id: uuid(node.actorPrincipalId, 'Resource actor'),
    source_conversation_id: optionalUuid(node.sourceConversationId, 'Resource source Conversation'),
    source_invocation_id: optionalUuid(node.sourceInvocationId, 'Resource source Invocation'),
    source_tool_key: node.sourceToolKey || undefined,
    created_at: timestamp(node.createdAt, 'Resource created_at'),
    updated_at: timestamp(node.updatedAt, 'Resource updated_at'),
    revision: decimal(node.revision),
  })
}

/**
 * Sessions and terminal receipts share these words, so a state reads the same in both.
 */
export const fileEditState = enumWords(FileEditState, 'File Edit state')

export function decodeFileEditSession(bytes: Uint8Array): ProductFileEditSession {
  return productFileEditSession(decodeReply(FileEditSessionViewSchema, bytes))
}

export function productFileEditSession(view: protocol.FileEditSessionView): ProductFileEditSession {
  const scope = productResourceScope(view)
  // Needs no `withoutAbsent`, because each field of a session is mandatory and its rule throws
  // when the value is missing. The base version and the next sequence start at 1, while the
  // session revision may be 0.
  return {
    schema_version: PRODUCT_SCHEMA,
    session_id: uuid(view.sessionId, 'File Edit Session'),
    file_node_id: uuid(view.fileNodeId, 'File node'),
    file_artifact_id: uuid(view.fileArtifactId, 'File Artifact'),
    base_version: positive(view.baseVersion, 'File Edit base version'),
    state: fileEditState(view.state),
    session_revision: decimal(view.sessionRevision),
    next_sequence: positive(view.nextSequence, 'File Edit next sequence'),
    checkpoint_ref: contentRef(required(view.checkpointRef, 'File Edit checkpoint')),
    format_adapter: nonEmpty(view.formatAdapter, 'File Edit format adapter'),
    expires_at: timestamp(view.expiresAt, 'File Edit expiry'),
    ...scope,
  }
}

export function decodeEditCheckpointReceipt(bytes: Uint8Array): ProductEditCheckpointReceipt {
  const reply = decodeReply(EditCheckpointResponseSchema, bytes)
  // `required` has to run before `contentRef`, which reads members of its argument at once: a
  // missing checkpoint would otherwise end in a plain TypeError instead of the protocol error that
  // names the field.
  return {
    schema_version: PRODUCT_SCHEMA,
    session_id: uuid(reply.sessionId, 'File Edit Session'),
    operation_id: uuid(reply.operationId, 'File Edit operation'),
    sequence: positive(reply.sequence, 'File Edit sequence'),
    session_revision: decimal(reply.sessionRevision),
    next_sequence: positive(reply.nextSequence, 'File Edit next sequence'),
    checkpoint_ref: contentRef(required(reply.checkpointRef, 'File Edit checkpoint')),
    duplicate: reply.duplicate,
  }
}

export function decodeEditTerminalReceipt(bytes: Uint8Array): ProductEditTerminalReceipt {
  const reply = decodeReply(EditTerminalResponseSchema, bytes)
  // An edit can end without a new version, and the receipt then lacks `artifact_version_id` and
  // `file_version` altogether. The state tells how it ended.
  return withoutAbsent<ProductEditTerminalReceipt>({
    schema_version: PRODUCT_SCHEMA,
    session_id: uuid(reply.sessionId, 'File Edit Session'),
    state: fileEditState(reply.state),
    session_revision: decimal(reply.sessionRevision),
    artifact_version_id: optionalUuid(reply.artifactVersionId, 'Artifact version'),
    file_version: ifSet(reply.fileVersion, (version) => positive(version, 'File version')),
    duplicate: reply.duplicate,
  })
}
