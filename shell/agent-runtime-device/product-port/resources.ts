/*
 * Lists a conversation's resource nodes, changes them, and runs edit sessions on files. The two
 * reads, listing and resuming, fetch the conversation alongside the device's answer and check one
 * against the other. The writes all pass through carryOut, which validates the request, reads the
 * conversation, has a command prepared, compares it with the request and sends it to the runtime.
 * Each write then decodes the reply with its own schema and checks that the receipt answers what
 * was asked. The conversation that carryOut hands back serves the scope check some of them make.
 */
import type { Message } from '@bufbuild/protobuf'
import {
  EditCheckpointResponseSchema,
  EditTerminalResponseSchema,
  FileEditSessionViewSchema,
  ListResourceChildrenResponseSchema,
  ResourceChangeSetResponseSchema,
  ResourceMutationResponseSchema,
} from '@quillstead/agent-protocol/runtime'
import { planFor } from '@quillstead/native-device-host/control-plane/command-plans'
import type { RuntimeServiceClient, UnaryOptions } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type { ProductConversation } from '@quillstead/types/conversations'
import type {
  ProductEditCheckpointReceipt,
  ProductEditTerminalReceipt,
  ProductFileEditSession,
  ProductResourceChangeSetReceipt,
  ProductResourceMutationReceipt,
  ProductResourcePage,
} from '@quillstead/types/resources'
import { authenticatedParticipant } from './contract/authority.ts'
import { decodeCursor } from './contract/cursors.ts'
import {
  assertPreparedContents,
  assertPreparedMetadata,
  decodePreparedCommand,
  type ProductCommand,
} from './contract/prepared-commands.ts'
import { assertWholeResourceRequest, type ResourceWriteMethod } from './contract/resource-requests.ts'
import { canonicalUuid, normalizedIdempotencyKey, type ProductRequest, refuse } from './contract/primitives.ts'
import { boundedResourcePageLimit, boundedUnsignedInteger, optional } from './contract/read-options.ts'
import { assertResourceChangeSetReceiptIdentity, assertResourceScopeAuthority } from './contract/resource-replies.ts'
import { normalizedResourceCommandRequest } from './contract/write-requests.ts'
import type { ResourceRequestErrorCode } from './port-error.ts'
import { type PortParts, replyBytes } from './port-parts.ts'
import { getConversation } from './reads.ts'

/** The folders and files that belong to a conversation, and the edits of their texts. The device keeps all state. */

export async function listResourceChildren(
  parts: PortParts,
  conversationId: unknown,
  options: { parentNodeId?: unknown; includeTrashed?: unknown; offset?: unknown; limit?: unknown } = {},
): Promise<ProductResourcePage> {
  const { actor, runtime, mapping } = parts
  const id = canonicalUuid(conversationId, 'INVALID_CONVERSATION_ID')
  // All options are checked before either read starts, so a bad one costs no call. An offset or
  // limit of null takes the default, 0 or 100. includeTrashed counts only when it is exactly true;
  // 1 or 'true' is sent as false.
  const parentNodeId = optional(options.parentNodeId, canonicalUuid, 'INVALID_RESOURCE_NODE_ID')
  const offset = boundedUnsignedInteger(options.offset ?? 0, 'INVALID_RESOURCE_OFFSET')
  const limit = boundedResourcePageLimit(options.limit ?? 100)
  // The two reads don't depend on each other, so they run side by side, and if either fails the
  // whole call fails. The conversation isn't part of the result; the scope check on the page needs
  // it.
  const [conversation, reply] = await Promise.all([
    getConversation(parts, id),
    runtime.listResourceChildren({
      actor,
      conversationId: { value: id },
      parentNodeId: parentNodeId === undefined ? undefined : { value: parentNodeId },
      includeTrashed: options.includeTrashed === true,
      offset,
      limit,
    }),
  ])
  const { decodeResourcePage } = await mapping()
  const page = decodeResourcePage(replyBytes(ListResourceChildrenResponseSchema, reply))
  assertResourceScopeAuthority(page, conversation)
  return page
}

export async function mutateResourceNode(
  parts: PortParts,
  conversationId: unknown,
  value: unknown,
  idempotencyKey: unknown,
): Promise<ProductResourceMutationReceipt> {
  const { request, reply, conversation } = await carryOut(
    parts,
    'mutateResourceNode',
    { conversationId },
    value,
    idempotencyKey,
  )
  const { decodeResourceMutationReceipt } = await parts.mapping()
  const receipt = decodeResourceMutationReceipt(replyBytes(ResourceMutationResponseSchema, reply))
  assertResourceScopeAuthority(receipt, conversation)
  // The device has already answered by now, so a refusal here says that the receipt doesn't fit
  // the request, not that nothing was changed.
  return receipt.node.node_id === request.node_id ? receipt : refuse('RESOURCE_RESPONSE_IDENTITY_MISMATCH')
}

export async function createResourceFile(
  parts: PortParts,
  conversationId: unknown,
  value: unknown,
  idempotencyKey: unknown,
): Promise<ProductResourceMutationReceipt> {
  const { request, reply, conversation } = await carryOut(
    parts,
    'createResourceFile',
    { conversationId },
    value,
    idempotencyKey,
  )
  const { decodeResourceMutationReceipt } = await parts.mapping()
  const receipt = decodeResourceMutationReceipt(replyBytes(ResourceMutationResponseSchema, reply))
  assertResourceScopeAuthority(receipt, conversation)
  const { node_id, file_artifact_id } = receipt.node
  // The caller names both the node and the artifact of a new file, and both must come back. A
  // receipt with the right node but another artifact is refused.
  const isExpected = node_id === request.node_id && file_artifact_id === request.artifact_id
  return isExpected ? receipt : refuse('RESOURCE_RESPONSE_IDENTITY_MISMATCH')
}

/** Several changes, of which all are made or none. */
export async function commitResourceChangeSet(
  parts: PortParts,
  conversationId: unknown,
  value: unknown,
  idempotencyKey: unknown,
): Promise<ProductResourceChangeSetReceipt> {
  const { request, reply, conversation } = await carryOut(
    parts,
    'commitResourceChangeSet',
    { conversationId },
    value,
    idempotencyKey,
  )
  const { decodeResourceChangeSetReceipt } = await parts.mapping()
  const receipt = decodeResourceChangeSetReceipt(replyBytes(ResourceChangeSetResponseSchema, reply))
  assertResourceScopeAuthority(receipt, conversation)
  // The comparison needs the whole request, since the receipt answers a list of mutations and not
  // a single node.
  assertResourceChangeSetReceiptIdentity(receipt, request)
  return receipt
}

/** An edit goes on under the session's id until it's finalized, which makes a new version of the file, or aborted. */
export async function beginFileEdit(
  parts: PortParts,
  conversationId: unknown,
  value: unknown,
  idempotencyKey: unknown,
): Promise<ProductFileEditSession> {
  const { request, reply, conversation } = await carryOut(
    parts,
    'beginFileEdit',
    { conversationId },
    value,
    idempotencyKey,
  )
  const { decodeFileEditSession } = await parts.mapping()
  const session = decodeFileEditSession(replyBytes(FileEditSessionViewSchema, reply))
  assertResourceScopeAuthority(session, conversation)
  // The comparison is strict, so the decoder has to yield the base version in the request's form,
  // which is text: a device value of 1n matches a request of '1'.
  const isExpected = (['session_id', 'file_node_id', 'base_version', 'format_adapter'] as const).every(
    (field) => session[field] === request[field],
  )
  return isExpected ? session : refuse('FILE_EDIT_RESPONSE_IDENTITY_MISMATCH')
}

export async function resumeFileEdit(
  parts: PortParts,
  conversationId: unknown,
  sessionId: unknown,
): Promise<ProductFileEditSession> {
  const { actor, runtime, mapping } = parts
  const id = canonicalUuid(conversationId, 'INVALID_CONVERSATION_ID')
  const session = canonicalUuid(sessionId, 'INVALID_FILE_EDIT_SESSION_ID')
  // Resuming goes straight to the runtime, without a prepared command or an idempotency key, and
  // so doesn't use carryOut.
  const [conversation, reply] = await Promise.all([
    getConversation(parts, id),
    runtime.resumeFileEdit({ actor, conversationId: { value: id }, sessionId: { value: session } }),
  ])
  const { decodeFileEditSession } = await mapping()
  const view = decodeFileEditSession(replyBytes(FileEditSessionViewSchema, reply))
  assertResourceScopeAuthority(view, conversation)
  return view.session_id === session ? view : refuse('FILE_EDIT_RESPONSE_IDENTITY_MISMATCH')
}

export async function applyFileEdits(
  parts: PortParts,
  conversationId: unknown,
  sessionId: unknown,
  value: unknown,
  idempotencyKey: unknown,
): Promise<ProductEditCheckpointReceipt> {
  const { request, reply } = await carryOut(
    parts,
    'applyFileEdits',
    { conversationId, sessionId },
    value,
    idempotencyKey,
  )
  const { decodeEditCheckpointReceipt } = await parts.mapping()
  const receipt = decodeEditCheckpointReceipt(replyBytes(EditCheckpointResponseSchema, reply))
  // A session can take more than one batch of edits, so the operation id is what ties the receipt
  // to this one.
  const isExpected = receipt.session_id === sessionId && receipt.operation_id === request.operation_id
  return isExpected ? receipt : refuse('FILE_EDIT_RESPONSE_IDENTITY_MISMATCH')
}

/**
 * bind fixes the method name and leaves the other five parameters to the caller. It can stand
 * above endFileEdit because function declarations are hoisted; an arrow function held in a const
 * would not be ready yet.
 */
export const finalizeFileEdit = endFileEdit.bind(null, 'finalizeFileEdit')
export const abortFileEdit = endFileEdit.bind(null, 'abortFileEdit')

/** A conflict is no failure: the receipt's state tells of it. */
async function endFileEdit(
  method: 'finalizeFileEdit' | 'abortFileEdit',
  parts: PortParts,
  conversationId: unknown,
  sessionId: unknown,
  value: unknown,
  idempotencyKey: unknown,
): Promise<ProductEditTerminalReceipt> {
  const { reply } = await carryOut(parts, method, { conversationId, sessionId }, value, idempotencyKey)
  const { decodeEditTerminalReceipt } = await parts.mapping()
  const receipt = decodeEditTerminalReceipt(replyBytes(EditTerminalResponseSchema, reply))
  return receipt.session_id === sessionId ? receipt : refuse('FILE_EDIT_RESPONSE_IDENTITY_MISMATCH')
}

type Reply<Method extends ResourceWriteMethod> = Awaited<ReturnType<RuntimeServiceClient[Method]>>

/**
 * The Record type demands an entry for each write method, so a new method doesn't compile until it
 * has a code.
 */
const REQUEST_CODES: Record<ResourceWriteMethod, ResourceRequestErrorCode> = {
  mutateResourceNode: 'INVALID_RESOURCE_MUTATION',
  createResourceFile: 'INVALID_RESOURCE_FILE_CREATE',
  commitResourceChangeSet: 'INVALID_RESOURCE_CHANGE_SET',
  beginFileEdit: 'INVALID_FILE_EDIT_BEGIN',
  applyFileEdits: 'INVALID_APPLYFILEEDITS',
  finalizeFileEdit: 'INVALID_FINALIZEFILEEDIT',
  abortFileEdit: 'INVALID_ABORTFILEEDIT',
}

/**
 * Has the control plane prepare a write for the end of the conversation as it's now, compares the command with the
 * request, and has the device carry it out.
 */
async function carryOut<Method extends ResourceWriteMethod>(
  parts: PortParts,
  method: Method,
  addressedBy: { conversationId: unknown; sessionId?: unknown },
  value: unknown,
  idempotencyKey: unknown,
): Promise<{ request: ProductRequest; reply: Reply<Method>; conversation: ProductConversation }> {
  const { actor, deviceId, controlPlane, runtime } = parts
  // These checks run before any call goes out, and their order decides which code a request with
  // several faults gets: first the request's form, then the conversation, the session, the key,
  // and last the completeness check for this method.
  const request = normalizedResourceCommandRequest(value, REQUEST_CODES[method])
  const conversationId = canonicalUuid(addressedBy.conversationId, 'INVALID_CONVERSATION_ID')
  // The test is for the key and not its value: an edit call with an undefined sessionId still goes
  // through canonicalUuid instead of passing for a call without a session. Without the key,
  // session is false and spreading it adds nothing.
  const session = 'sessionId' in addressedBy && {
    sessionId: canonicalUuid(addressedBy.sessionId, 'INVALID_FILE_EDIT_SESSION_ID'),
  }
  const ids = { conversationId, ...session }
  const key = normalizedIdempotencyKey(idempotencyKey)
  assertWholeResourceRequest(method, request)

  const conversation = await getConversation(parts, conversationId)
  const { participant_id: participantId } = authenticatedParticipant(conversation, actor.principalId.value)
  // The guard records how far the conversation had got at the read just made, so that read has to
  // come first. It goes to the control plane as text and is used again when the metadata of the
  // prepared command is checked.
  const guard = decodeCursor(conversation.latest_cursor, conversationId)
  const expectedCursor = {
    conversation_id: conversationId,
    home_epoch: String(guard.homeEpoch),
    after_conversation_seq: String(guard.afterConversationSeq),
  }
  // One object serves both as the question to the control plane and as the measure of its answer,
  // so the two can't drift apart.
  const preparation = { deviceId, ...ids, participantId, expectedCursor, method, request, idempotencyKey: key }
  const prepared = await controlPlane.prepareResourceCommand(preparation)
  const command: ProductCommand = decodePreparedCommand(prepared, method, planFor(method).schema)
  // Both assertions must stay ahead of the execution: once the command is sent, the write is in
  // the device's hands.
  assertPreparedMetadata(command.metadata, actor, key, conversationId, guard)
  assertPreparedContents(command, method, preparation)
  // The command was decoded as the message of this very call.
  const execute = runtime[method] as (command: Message, options: UnaryOptions) => Promise<Reply<Method>>
  // The key sent along is the normalized one that the command was prepared with. The conversation
  // returned is the one read before the write, so it doesn't show the write's effects.
  return { request, reply: await execute(command, { idempotencyKey: key }), conversation }
}
