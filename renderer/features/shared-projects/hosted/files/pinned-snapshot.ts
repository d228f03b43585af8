/*
 * Checks a snapshot in two steps and then converts it. First the home's announcement is held
 * against the conversation, the binding and an optional earlier snapshot; then the downloaded
 * image is held against that announcement. The functions keep no state, and the first two report a
 * mismatch through their return value, leaving it to the caller to act on it.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { decodeReply, sameBytes } from '@quillstead/agent-protocol/codec'
import type { Sha256 } from '@quillstead/agent-protocol/common'
import type { HostedSnapshot } from '@quillstead/agent-protocol/hosted_product_read'
import type { WorkspaceHomeBinding } from '@quillstead/agent-protocol/hosted_project'
import {
  type ConversationProjectionSnapshot,
  ConversationProjectionSnapshotSchema,
  GetConversationProjectionResponseSchema,
} from '@quillstead/agent-protocol/runtime'
import { decodeProjectionWithChecksum } from '@quillstead/agent-runtime-product-client/page'
import type { ProductProjection } from '@quillstead/types/projection'

/** Why the home can't have meant this snapshot, if so. */
export function snapshotDefect(
  { cursor, contextRevision }: HostedSnapshot,
  conversationId: string,
  binding: WorkspaceHomeBinding,
  base?: HostedSnapshot,
): string | undefined {
  // A missing cursor already fails the first comparison, as conversationId is a string, so the
  // next line can read the cursor directly.
  const isOurs =
    cursor?.conversationId?.value === conversationId &&
    cursor.homeEpoch === binding.scope?.home?.homeEpoch &&
    contextRevision === binding.contextRevision
  if (!isOurs) return 'Shared snapshot authority changed'
  // Standing still is allowed: after sequence 5 another 5 passes and 4 doesn't. Without a base
  // there is nothing to compare.
  const isOlder = base?.cursor && cursor.afterConversationSeq < base.cursor.afterConversationSeq
  return isOlder ? 'Shared projection cursor regressed' : undefined
}

/** Reads the image of a snapshot. Undefined when it is another one than the home has announced. */
export function readSnapshot(
  image: Uint8Array,
  { cursor, snapshotId, snapshotChecksum }: HostedSnapshot,
  binding: WorkspaceHomeBinding,
): ConversationProjectionSnapshot | undefined {
  const snapshot = decodeReply(ConversationProjectionSnapshotSchema, image)
  // Matching fields aren't enough: the decoded snapshot must also encode to the very same bytes,
  // so an image written in some other way is refused.
  const isAnnounced =
    snapshot.snapshotId?.value === snapshotId?.value &&
    snapshot.tenantId?.value === binding.scope?.resourceTenantId?.value &&
    snapshot.conversationId?.value === cursor?.conversationId?.value &&
    snapshot.homeEpoch === cursor?.homeEpoch &&
    snapshot.throughConversationSeq === cursor.afterConversationSeq &&
    isSameDigest(snapshot.checksum, snapshotChecksum) &&
    sameBytes(toBinary(ConversationProjectionSnapshotSchema, snapshot), image)
  return isAnnounced ? snapshot : undefined
}

/** As screens read conversations. */
export function projectionOf(
  snapshot: ConversationProjectionSnapshot,
  { cursor }: HostedSnapshot,
): Promise<ProductProjection> {
  // The decoder takes the bytes of a whole response, so the snapshot is wrapped and encoded again,
  // with the announced cursor beside it.
  const reply = create(GetConversationProjectionResponseSchema, { snapshot, snapshotCursor: cursor })
  return decodeProjectionWithChecksum(toBinary(GetConversationProjectionResponseSchema, reply))
}

/**
 * Two missing digests don't count as the same, so a snapshot without a checksum can't pass as the
 * announced one.
 */
export function isSameDigest(one: Sha256 | undefined, other: Sha256 | undefined): boolean {
  return one !== undefined && other !== undefined && sameBytes(one.value, other.value)
}
