/*
 * Turns encoded replies about a conversation's projection into product records and refuses those
 * whose parts contradict each other. Each decoding entry point parses the bytes, has the
 * snapshot's checksum checked, and only then maps the snapshot into its record. A window wraps a
 * projection with its head and paging cursors, and a bootstrap joins a window to its conversation.
 * The three bootstrap forms differ in how the bytes are packed but share the same joining step.
 * Content, where it comes along, is matched last, since the references to it are read from the
 * finished projection.
 */
import { toBinary } from '@bufbuild/protobuf'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import {
  type ConversationProjectionWindowCursor,
  ConversationProjectionWindowCursorSchema,
  GetConversationProjectionResponseSchema,
  GetConversationProjectionWindowResponseSchema,
  GetConversationReadBootstrapResponseSchema,
  type GetConversationProjectionResponse,
  type GetConversationProjectionWindowResponse,
} from '@quillstead/agent-protocol/runtime'
import type { ProductConversation } from '@quillstead/types/conversations'
import { bytesToHex } from '@quillstead/types/digests'
import type {
  HydratedContent,
  ProductProjection,
  ProductProjectionWindow,
  ProductReadBootstrap,
} from '@quillstead/types/projection'
import { projectedActivity, projectedRun, validateActivityRunGraph } from './activity-run-graph.ts'
import { decodeConversationBootstrapFrame, type BootstrapParts } from './bootstrap-frame.ts'
import { decodeConversation, productConversation } from './conversations.ts'
import { bytesToBase64Url, decodeAgentLedgerCursor, encodeCursor } from './ledger-cursor.ts'
import { ifSet, withoutAbsent } from './product-record.ts'
import {
  assertProjectionChecksum,
  innerMessage,
  webProjectionHash,
  type ProjectionHash,
} from './projection-checksum.ts'
import { projectionHydrationContentRefs } from './projection-content-refs.ts'
import {
  projectedArtifact,
  projectedContextCompaction,
  projectedInteraction,
  projectedMessage,
  projectedStreamOutput,
  projectedTool,
} from './projection-contents.ts'
import { isSupportedProjectionSnapshotSchema, QUILLSTEAD_PROJECTION_SNAPSHOT_SCHEMA } from './projection-schema.ts'
import { contentRef, digest, id, invalid, positive, PRODUCT_SCHEMA, required, timestamp, uuid } from './scalars.ts'

/**
 * The hash can be replaced by the caller, and the web implementation is used otherwise.
 */
export async function decodeProjectionWithChecksum(
  bytes: Uint8Array,
  hash: ProjectionHash = webProjectionHash,
): Promise<ProductProjection> {
  const reply = decodeReply(GetConversationProjectionResponseSchema, bytes)
  // Takes the snapshot's own bytes out of the reply, because encoding the parsed form again need
  // not give the bytes that were sent.
  const encoding = innerMessage(bytes, GetConversationProjectionResponseSchema.field.snapshot.number)
  // Comes before the mapping, so a damaged snapshot is refused for its checksum and not for
  // whichever field the damage hit.
  await assertProjectionChecksum(required(reply.snapshot, 'projection snapshot'), hash, encoding)
  return productProjection(reply)
}

export async function decodeProjectionWindowWithChecksum(
  bytes: Uint8Array,
  hash: ProjectionHash = webProjectionHash,
): Promise<ProductProjectionWindow> {
  return productProjectionWindow(decodeReply(GetConversationProjectionWindowResponseSchema, bytes), hash, bytes)
}

/** Without the check of the checksum. */
export function productProjection(
  reply: Pick<GetConversationProjectionResponse, 'snapshot' | 'snapshotCursor'>,
): ProductProjection {
  const snapshot = required(reply.snapshot, 'projection snapshot')
  const cursor = required(reply.snapshotCursor, 'projection cursor')
  // The cursor has to mark exactly the point that the snapshot covers. With a snapshot at epoch 4
  // and sequence 9, a cursor at sequence 8 is refused, as is one at epoch 5. Otherwise a client
  // would resume at a place that does not fit what it holds.
  if (
    uuid(cursor.conversationId, 'projection cursor conversation') !==
      uuid(snapshot.conversationId, 'projection conversation') ||
    cursor.homeEpoch !== snapshot.homeEpoch ||
    cursor.afterConversationSeq !== snapshot.throughConversationSeq
  ) {
    invalid('projection cursor authority')
  }
  // These three lists are mapped ahead of the record because the graph check needs them together.
  const activities = snapshot.activities.map(projectedActivity)
  const runs = snapshot.runs.map(projectedRun)
  const active_runs = snapshot.activeRuns.map(projectedRun)
  validateActivityRunGraph(activities, runs, active_runs)
  // Fields are evaluated in the order written, so the first bad one names the refusal. A legacy
  // schema name is accepted but comes out as the current one, which spares readers of the record a
  // distinction between them.
  return {
    schema_version: PRODUCT_SCHEMA,
    projection_schema_version: isSupportedProjectionSnapshotSchema(snapshot.schemaVersion)
      ? QUILLSTEAD_PROJECTION_SNAPSHOT_SCHEMA
      : invalid('projection schema'),
    snapshot_id: id(snapshot.snapshotId, 'snapshot_id'),
    tenant_id: id(snapshot.tenantId, 'tenant_id'),
    conversation_id: id(snapshot.conversationId, 'conversation_id'),
    home_epoch: positive(snapshot.homeEpoch, 'home_epoch'),
    through_conversation_seq: positive(snapshot.throughConversationSeq, 'through_conversation_seq'),
    snapshot_cursor: encodeCursor(cursor),
    messages: snapshot.messages.map(projectedMessage),
    tool_timeline: snapshot.toolTimeline.map(projectedTool),
    context_compactions: snapshot.contextCompactions.map(projectedContextCompaction),
    pending_interactions: snapshot.pendingInteractions.map(projectedInteraction),
    activities,
    runs,
    active_runs,
    artifacts: snapshot.artifacts.map(projectedArtifact),
    stream_outputs: snapshot.streamOutputs.map(projectedStreamOutput),
    content_manifest: snapshot.contentManifest.map(contentRef),
    checksum: digest(snapshot.checksum?.value, 'snapshot checksum'),
    created_at: timestamp(snapshot.createdAt, 'snapshot created_at'),
  }
}

/** A bootstrap as one reply of the agent runtime. */
export async function decodeConversationReadBootstrapRpcWithChecksum(
  bytes: Uint8Array,
  hash: ProjectionHash = webProjectionHash,
): Promise<ProductReadBootstrap> {
  const reply = decodeReply(GetConversationReadBootstrapResponseSchema, bytes)
  const conversationReply = required(reply.conversation, 'bootstrap conversation')
  const windowReply = required(reply.window, 'bootstrap window')
  // These are the bytes of the window, not yet of the snapshot. The snapshot is taken out of them
  // one level further down.
  const windowBytes = innerMessage(bytes, GetConversationReadBootstrapResponseSchema.field.window.number)
  const conversation = productConversation(conversationReply)
  return readBootstrap(conversation, await productProjectionWindow(windowReply, hash, windowBytes))
}

/** A bootstrap in one body, which may bring the content along. */
export async function decodeConversationReadBootstrapWithChecksum(
  frame: Uint8Array,
  hash: ProjectionHash = webProjectionHash,
): Promise<ProductReadBootstrap> {
  // Splitting the frame is the only extra step, so every check on the parts applies here as well.
  return decodeConversationReadBootstrapPartsWithChecksum(decodeConversationBootstrapFrame(frame), hash)
}

export async function decodeConversationReadBootstrapPartsWithChecksum(
  parts: BootstrapParts,
  hash: ProjectionHash = webProjectionHash,
): Promise<ProductReadBootstrap> {
  const conversation = decodeConversation(parts.conversation)
  const bootstrap = readBootstrap(conversation, await decodeProjectionWindowWithChecksum(parts.projectionWindow, hash))
  // Tests for a missing list, not for an empty one. An empty list goes on to the count check and
  // is refused if the projection refers to any content.
  if (!parts.content) return bootstrap
  return { ...bootstrap, hydrated_content: await hydratedContent(bootstrap.projection, parts.content, hash) }
}

/**
 * The bytes may be undefined because they can come from a lookup inside a larger reply. The
 * checksum check then gets no encoding and has only the parsed snapshot.
 */
async function productProjectionWindow(
  reply: GetConversationProjectionWindowResponse,
  hash: ProjectionHash,
  bytes: Uint8Array | undefined,
): Promise<ProductProjectionWindow> {
  const snapshot = required(reply.projection, 'projection window')
  const snapshotCursor = required(reply.headCursor, 'projection window head cursor')
  const encoding = bytes && innerMessage(bytes, GetConversationProjectionWindowResponseSchema.field.projection.number)
  await assertProjectionChecksum(snapshot, hash, encoding)
  // Refuses both mismatches: a claim of older history without a cursor, and a cursor without the
  // claim.
  if (reply.hasOlder !== (reply.olderCursor !== undefined)) invalid('projection window older cursor')

  // The window's head cursor stands in as the snapshot's cursor, so it goes through the same
  // agreement check. That is why the projection's encoded cursor can serve as the head cursor
  // below.
  const projection = productProjection({ snapshot, snapshotCursor })
  const authority_snapshot_id = id(reply.authoritySnapshotId, 'projection window authority_snapshot_id')
  if (authority_snapshot_id !== projection.snapshot_id) invalid('projection window authority')
  return withoutAbsent<ProductProjectionWindow>({
    schema_version: PRODUCT_SCHEMA,
    projection,
    authority_snapshot_id,
    head_cursor: projection.snapshot_cursor,
    older_cursor: ifSet(reply.olderCursor, encodeProjectionWindowCursor),
    has_older: reply.hasOlder,
  })
}

/** The place where older history goes on. Only the agent runtime reads what is inside. */
export function encodeProjectionWindowCursor(cursor: ConversationProjectionWindowCursor): string {
  return bytesToBase64Url(toBinary(ConversationProjectionWindowCursorSchema, cursor))
}

/**
 * Requires the same tenant, conversation and epoch on both sides, and in the conversation's latest
 * cursor too.
 */
function readBootstrap(conversation: ProductConversation, window: ProductProjectionWindow): ProductReadBootstrap {
  const { projection } = window
  // The ledger may have moved on since the snapshot, so the observed sequence may be higher but
  // not lower: 10 against 9 passes, 8 against 9 is refused. The numbers are decimal strings and
  // need BigInt, since as text "10" sorts before "9".
  const observed = decodeAgentLedgerCursor(conversation.latest_cursor)
  if (
    conversation.tenant_id !== projection.tenant_id ||
    conversation.conversation_id !== projection.conversation_id ||
    conversation.home_epoch !== projection.home_epoch ||
    observed.conversation_id !== projection.conversation_id ||
    observed.home_epoch !== projection.home_epoch ||
    BigInt(observed.after_conversation_seq) < BigInt(projection.through_conversation_seq)
  ) {
    invalid('Conversation bootstrap authority')
  }
  // Keeps both positions: the window's head cursor for where the projection ends, and the observed
  // one for how far the ledger had got.
  return { ...window, conversation, observed_head_cursor: conversation.latest_cursor }
}

/**
 * Pairs content with references purely by position, so the sender has to follow the same order and
 * repeat an item that is referred to twice.
 */
async function hydratedContent(
  projection: ProductProjection,
  content: Uint8Array[],
  hash: ProjectionHash,
): Promise<HydratedContent[]> {
  const references = projectionHydrationContentRefs(projection)
  // Equal counts are what make the indexed lookup below sure to find a reference.
  if (references.length !== content.length) invalid('Conversation bootstrap content count')
  const items = content.map((bytes, index) => ({ reference: references[index]!, bytes }))
  // A loop of its own, so that no hashing starts until every length fits. The record holds lengths
  // as decimal strings, hence the conversion.
  for (const { reference, bytes } of items) {
    if (reference.byte_length !== String(bytes.length)) invalid('Conversation bootstrap content length')
  }
  // Hashes run side by side, and Promise.all keeps the order of the items, so each digest still
  // belongs to the reference at its index.
  const digests = await Promise.all(items.map(({ bytes }) => hash.sha256(bytes)))
  for (const [index, { reference }] of items.entries()) {
    if (bytesToHex(digests[index]!) !== reference.sha256) invalid('Conversation bootstrap content hash')
  }
  return items
}
