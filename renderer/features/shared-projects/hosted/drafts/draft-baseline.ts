/*
 * Holds the published version that drafts are compared with: its binding, its snapshot and its
 * tree. `read` checks that the three belong together before it builds one, while the constructor
 * checks nothing of the kind. Imports use the index by content to find out which files needn't be
 * read again.
 */
import { toBinary } from '@bufbuild/protobuf'
import { decodeStrict, sameEncoding } from '@quillstead/agent-protocol/codec'
import {
  WorkspaceHomeBindingSchema,
  type WorkspaceSnapshot,
  WorkspaceSnapshotSchema,
} from '@quillstead/agent-protocol/hosted_project'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import { bytesToHex } from '@quillstead/types/digests'
import { type DraftEntry, DraftTree, fileNode, type TreeCodec } from './draft-tree.ts'

type BaselineCodec = TreeCodec & Pick<HostedProjectCodec, 'validateWorkspaceHomeBinding' | 'validateWorkspaceTree'>

/** The published version over which a draft lies. Drafts share it. */
export class DraftBaseline {
  readonly binding: Uint8Array
  readonly tree: DraftTree
  readonly #snapshot: WorkspaceSnapshot
  /** By their contents, once somebody has asked for one. */
  #files: Map<string | undefined, DraftEntry> | undefined

  constructor(binding: Uint8Array, snapshot: WorkspaceSnapshot, tree: DraftTree) {
    // Copied, as is the snapshot, so that a caller who changes its own later doesn't change the
    // baseline.
    this.binding = binding.slice()
    this.#snapshot = copySnapshot(snapshot)
    this.tree = tree
  }

  /** Of a version that belongs to this binding's project, and has exactly this tree. */
  static read(
    codec: BaselineCodec,
    binding: Uint8Array,
    snapshot: WorkspaceSnapshot,
    encoded: Uint8Array,
  ): DraftBaseline {
    codec.validateWorkspaceHomeBinding(binding)
    const ownId = decodeStrict(WorkspaceHomeBindingSchema, binding).scope?.workspaceId?.value
    const { workspaceId, headRevision, treeDigest } = snapshot
    // Revisions count from 1 here, so a snapshot at revision 0 is refused, as is one without a
    // digest to check the tree against.
    if (workspaceId?.value !== ownId || headRevision < 1n || !treeDigest) {
      throw new Error('Draft baseline differs from its Home')
    }
    // Comes before the tree is read, so that a baseline is never made from bytes that don't match
    // the snapshot.
    codec.validateWorkspaceTree(encoded, treeDigest.value)
    return new DraftBaseline(binding, snapshot, DraftTree.read(codec, encoded))
  }

  /** A copy for whoever asks for it. */
  get snapshot(): WorkspaceSnapshot {
    return copySnapshot(this.#snapshot)
  }

  isVersion(snapshot: WorkspaceSnapshot | undefined): boolean {
    // Compares encodings, so a separate object with the same fields is the same version.
    return snapshot !== undefined && sameEncoding(WorkspaceSnapshotSchema, copySnapshot(snapshot), this.#snapshot)
  }

  /** One of the files with this content. */
  fileWith(contentKey: string): DraftEntry | undefined {
    // Built on the first call and kept. Of several files with the same content the last one stays,
    // and entries without a content key share a slot that no string finds.
    this.#files ??= new Map(Array.from(this.tree.entries(), (entry) => [entry.contentKey, entry]))
    return this.#files.get(contentKey)
  }

  /**
   * The length has to match as well. If a known digest comes with another length, the answer is
   * false, and an import then reads the file and computes the digest itself.
   */
  hasContent(sha256: Uint8Array, byteLength: bigint): boolean {
    const known = this.fileWith(bytesToHex(sha256))
    return known !== undefined && fileNode(known).value.byteLength === byteLength
  }
}

export function copySnapshot(snapshot: WorkspaceSnapshot): WorkspaceSnapshot {
  return decodeStrict(WorkspaceSnapshotSchema, toBinary(WorkspaceSnapshotSchema, snapshot))
}
