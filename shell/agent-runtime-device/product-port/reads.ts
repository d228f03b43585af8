/*
 * Answers reads of conversations, projections, records, interactions and artifacts by asking the
 * device runtime. Each exported function turns untyped ids and options into a checked request,
 * awaits the reply, and only then obtains the decoders through mapping(). The reply is turned into
 * bytes under its response schema and decoded into a product type. Where a function compares ids,
 * a reply about something else ends in a refusal, not in a partial result. Nothing is kept between
 * calls: actor, runtime and mapping arrive with the port parts.
 */
import {
  GetArtifactResponseSchema,
  GetConversationProjectionResponseSchema,
  GetConversationProjectionWindowResponseSchema,
  GetConversationReadBootstrapResponseSchema,
  GetConversationResponseSchema,
  GetInteractionResponseSchema,
  ListConversationArtifactsResponseSchema,
  ListConversationRecordsResponseSchema,
} from '@quillstead/agent-protocol/runtime'
import type { ProductArtifactDetail, ProductArtifactPage } from '@quillstead/types/artifacts'
import type { ProductConversation, ProductInteraction } from '@quillstead/types/conversations'
import type { ProductRecordPage } from '@quillstead/types/ledger-records'
import type { ProductProjection, ProductProjectionWindow, ProductReadBootstrap } from '@quillstead/types/projection'
import { decodeCursor } from './contract/cursors.ts'
import { canonicalUuid, refuse, wireId } from './contract/primitives.ts'
import { decodeProjectionWindowCursor } from './contract/projection-window-cursor.ts'
import {
  boundedArtifactPageLimit,
  boundedPageLimit,
  boundedProjectionWindowLimit,
  optional,
} from './contract/read-options.ts'
import { type PortParts, type ReadOptions, replyBytes } from './port-parts.ts'

/**
 * What there is to read of one conversation. A reply must belong to the account and answer what was asked, or the whole
 * of it is refused.
 */

export async function getConversation(
  { actor, runtime, mapping }: PortParts,
  conversationId: unknown,
  { signal, deadlineMs }: ReadOptions = {},
): Promise<ProductConversation> {
  const id = canonicalUuid(conversationId, 'INVALID_CONVERSATION_ID')
  const reply = await runtime.getConversation({ actor, conversationId: { value: id } }, { signal, deadlineMs })
  const { decodeConversation } = await mapping()
  const conversation = decodeConversation(replyBytes(GetConversationResponseSchema, reply))
  // Both halves must hold: a conversation of the right id under another tenant is refused just
  // like one with a different id, and the caller gets the same code for either.
  const isExpected = conversation.tenant_id === actor.tenantId.value && conversation.conversation_id === id
  return isExpected ? conversation : refuse('CONVERSATION_AUTHORITY_MISMATCH')
}

/**
 * Passes on what the checksum decoder yields with no step after it, so a decoding error reaches
 * the caller unchanged. The ids are converted while the request is built, so one that wireId
 * rejects stops the call before the runtime is asked.
 */
export async function getConversationProjection(
  { actor, runtime, mapping }: PortParts,
  conversationId: unknown,
  preferredSnapshotId?: unknown,
  { signal, deadlineMs }: ReadOptions = {},
): Promise<ProductProjection> {
  const request = {
    actor,
    conversationId: wireId(conversationId, 'conversation id'),
    preferredSnapshotId: snapshotId(preferredSnapshotId),
  }
  const reply = await runtime.getConversationProjection(request, { signal, deadlineMs })
  const { decodeProjectionWithChecksum } = await mapping()
  return decodeProjectionWithChecksum(replyBytes(GetConversationProjectionResponseSchema, reply))
}

/**
 * Shared by the window read and the bootstrap read, so that without a limit both ask for the same
 * number of messages.
 */
const DEFAULT_WINDOW_MESSAGES = 40

/** The latest messages, or those before a cursor. */
export async function getConversationProjectionWindow(
  { actor, runtime, mapping }: PortParts,
  conversationId: unknown,
  { limit, before, signal, deadlineMs }: ReadOptions & { limit?: unknown; before?: unknown } = {},
): Promise<ProductProjectionWindow> {
  // A limit of null falls back to 40 just as a missing one does, because of the ??. A before of
  // null doesn't count as missing: only undefined asks for the latest messages, and anything else
  // must decode as a window cursor.
  const request = {
    actor,
    limit: boundedProjectionWindowLimit(limit ?? DEFAULT_WINDOW_MESSAGES),
    conversationId: wireId(conversationId, 'conversation id'),
    before: before === undefined ? undefined : decodeProjectionWindowCursor(before),
  }
  const reply = await runtime.getConversationProjectionWindow(request, { signal, deadlineMs })
  const { decodeProjectionWindowWithChecksum } = await mapping()
  return decodeProjectionWindowWithChecksum(replyBytes(GetConversationProjectionWindowResponseSchema, reply))
}

/** All that a page needs to open a conversation, as of one moment. */
export async function getConversationReadBootstrap(
  { actor, runtime, mapping }: PortParts,
  conversationId: unknown,
  options: ReadOptions & { limit?: unknown; preferredSnapshotId?: unknown } = {},
): Promise<ProductReadBootstrap> {
  const { limit, preferredSnapshotId, signal, deadlineMs } = options
  const id = canonicalUuid(conversationId, 'INVALID_CONVERSATION_ID')
  const request = {
    actor,
    conversationId: { value: id },
    limit: boundedProjectionWindowLimit(limit ?? DEFAULT_WINDOW_MESSAGES),
    preferredSnapshotId: snapshotId(preferredSnapshotId),
  }
  const reply = await runtime.getConversationReadBootstrap(request, { signal, deadlineMs })
  // A reply that lacks either part is refused here with the port's own code, before the decoders
  // are fetched or any bytes are made.
  if (!reply.conversation || !reply.window) return refuse('CONVERSATION_AUTHORITY_MISMATCH')
  const { decodeConversationReadBootstrapRpcWithChecksum } = await mapping()
  const bytes = replyBytes(GetConversationReadBootstrapResponseSchema, reply)
  const bootstrap = await decodeConversationReadBootstrapRpcWithChecksum(bytes)
  const { tenant_id, conversation_id } = bootstrap.conversation
  const isExpected = tenant_id === actor.tenantId.value && conversation_id === id
  return isExpected ? bootstrap : refuse('CONVERSATION_AUTHORITY_MISMATCH')
}

export async function listRecords(
  { actor, runtime, mapping }: PortParts,
  conversationId: unknown,
  cursor: unknown,
  limit: unknown = 1000,
  { signal, deadlineMs }: ReadOptions = {},
): Promise<ProductRecordPage> {
  // The default of 1000 applies only to an undefined limit; a null goes to boundedPageLimit as it
  // is. The id has to be converted before the request is built, because the cursor is decoded
  // together with it.
  const pageLimit = boundedPageLimit(limit)
  const id = wireId(conversationId, 'conversation id')
  const request = { actor, conversationId: id, cursor: decodeCursor(cursor, id.value), limit: pageLimit }
  const reply = await runtime.listConversationRecords(request, { signal, deadlineMs })
  const { decodeRecordPage } = await mapping()
  return decodeRecordPage(replyBytes(ListConversationRecordsResponseSchema, reply))
}

export async function getInteraction(
  { actor, runtime, mapping }: PortParts,
  interactionId: unknown,
): Promise<ProductInteraction> {
  const id = canonicalUuid(interactionId, 'INVALID_INTERACTION_ID')
  const reply = await runtime.getInteraction({ actor, interactionId: { value: id } })
  const { decodeInteraction } = await mapping()
  const interaction = decodeInteraction(replyBytes(GetInteractionResponseSchema, reply))
  return interaction.interaction_id === id ? interaction : refuse('INTERACTION_AUTHORITY_MISMATCH')
}

export async function getArtifact(
  { actor, runtime, mapping }: PortParts,
  artifactId: unknown,
): Promise<ProductArtifactDetail> {
  const id = canonicalUuid(artifactId, 'INVALID_ARTIFACT_ID')
  const reply = await runtime.getArtifact({ actor, artifactId: { value: id } })
  const { decodeArtifact } = await mapping()
  const detail = decodeArtifact(replyBytes(GetArtifactResponseSchema, reply))
  // The id sits one level down, in the detail's artifact, and a mismatch discards the detail
  // around it too.
  return detail.artifact.artifact_id === id ? detail : refuse('ARTIFACT_AUTHORITY_MISMATCH')
}

export async function listArtifacts(
  { actor, runtime, mapping }: PortParts,
  conversationId: unknown,
  { limit, beforeArtifactId }: { limit?: unknown; beforeArtifactId?: unknown } = {},
): Promise<ProductArtifactPage> {
  const id = canonicalUuid(conversationId, 'INVALID_CONVERSATION_ID')
  const pageLimit = boundedArtifactPageLimit(limit ?? 100)
  const before = optional(beforeArtifactId, canonicalUuid, 'INVALID_ARTIFACT_ID')
  const reply = await runtime.listConversationArtifacts({
    actor,
    conversationId: { value: id },
    limit: pageLimit,
    beforeArtifactId: before === undefined ? undefined : { value: before },
  })
  const { decodeArtifactPage } = await mapping()
  const page = decodeArtifactPage(replyBytes(ListConversationArtifactsResponseSchema, reply))
  // Every artifact on the page must name the conversation asked for, so one stray entry among a
  // hundred refuses the whole page. An empty page passes, since every is true of an empty list.
  const isExpected = page.artifacts.every(({ conversation_id }) => conversation_id === id)
  return isExpected ? page : refuse('ARTIFACT_AUTHORITY_MISMATCH')
}

/**
 * Keeps an absent preference absent: undefined goes into the request as undefined instead of
 * through wireId. A null is not absent and does go through wireId.
 */
function snapshotId(value: unknown) {
  return value === undefined ? undefined : wireId(value, 'projection snapshot id')
}
