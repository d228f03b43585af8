import type { WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import {
  createContentDigester,
  createContentHasher,
  type ContentDigester,
  type ContentHasher,
} from './content-digests.ts'
import { applyDelta, makeDelta } from './image-delta.ts'
import { checkProductChanged, checkProductReply, checkProductRequest } from './product-records.ts'
import { checkContentRecord, environmentDigest } from './content-records.ts'
import { checkHomeBinding } from './home-binding.ts'
import { checkPublicationReceipt, publicationDigest } from './publication-records.ts'
import { checkTransferReply, checkTransferRequest } from './transfer-records.ts'
import { encodeTreeEntry, joinTree, readTree, type EncodedTreeEntry } from './tree-bytes.ts'
import { checkTree, treeDigest } from './tree-digest.ts'

export type { ContentDigester, ContentHasher, EncodedTreeEntry }

/**
 * Checks and digests what members of a shared project and its home send each other. Whatever checks throws unless the
 * record is valid and its bytes are exactly its own encoding. Pages load this when it is needed, and import but its type.
 */
export interface HostedProjectCodec {
  validateWorkspaceHomeBinding(binding: Uint8Array): void

  validateWorkspaceTree(tree: Uint8Array, digest: Uint8Array): void
  /** Of a valid tree only. */
  workspaceTreeDigest(tree: Uint8Array): Uint8Array
  /** The entries in their order. They keep no hold on the tree's own bytes. */
  readWorkspaceTree(tree: Uint8Array): EncodedTreeEntry[]
  encodeWorkspaceTreeEntry(entry: WorkspaceTreeEntry): Uint8Array
  /** Makes a tree of encoded entries, which must be in the order of their paths by plain `<`. */
  joinWorkspaceTree(entries: Iterable<Uint8Array>): Uint8Array

  createWorkspaceContentDigester(byteLength: bigint): ContentDigester
  createWorkspaceContentHasher(digest: Uint8Array, byteLength: bigint): ContentHasher

  /** Of a valid proposal only. */
  workspacePublicationDigest(proposal: Uint8Array): Uint8Array
  validateWorkspacePublicationReceipt(receipt: Uint8Array): void

  validateWorkspaceTransferRequest(request: Uint8Array): void
  validateWorkspaceTransferReply(reply: Uint8Array, requestId: string): void
  /** `isRequest` is true for what members send and homes receive. */
  validateHostedContentRecord(record: Uint8Array, isRequest: boolean): void
  validateHostedProductRequest(request: Uint8Array): void
  validateHostedProductReply(reply: Uint8Array, requestId: string): void
  validateHostedProductChanged(change: Uint8Array): void

  /** What `makeHostedProductDelta` was made of. */
  applyHostedProductDelta(base: Uint8Array, delta: Uint8Array): Uint8Array
  makeHostedProductDelta(base: Uint8Array, target: Uint8Array): Uint8Array

  /** Gives the digest of the environment in the bundle. */
  validateHostedEnvironmentBundle(bundle: Uint8Array): Uint8Array
}

export const hostedProjectCodec: HostedProjectCodec = {
  validateWorkspaceHomeBinding: checkHomeBinding,
  validateWorkspaceTree: checkTree,
  workspaceTreeDigest: treeDigest,
  readWorkspaceTree: readTree,
  encodeWorkspaceTreeEntry: encodeTreeEntry,
  joinWorkspaceTree: joinTree,
  createWorkspaceContentDigester: createContentDigester,
  createWorkspaceContentHasher: createContentHasher,
  workspacePublicationDigest: publicationDigest,
  validateWorkspacePublicationReceipt: checkPublicationReceipt,
  validateWorkspaceTransferRequest: checkTransferRequest,
  validateWorkspaceTransferReply: checkTransferReply,
  validateHostedContentRecord: checkContentRecord,
  validateHostedProductRequest: checkProductRequest,
  validateHostedProductReply: checkProductReply,
  validateHostedProductChanged: checkProductChanged,
  applyHostedProductDelta: applyDelta,
  makeHostedProductDelta: makeDelta,
  validateHostedEnvironmentBundle: environmentDigest,
}
