/*
 * Writes a draft as plain data with encoded messages, and builds the draft again from it. The
 * baseline tree is written whole, the draft's own tree only as its difference from that. Reading
 * therefore starts from the baseline, applies the changes to a copy, and then links files to the
 * contents found outside the record.
 */
import { fromBinary, toBinary } from '@bufbuild/protobuf'
import { decodeStrict } from '@quillstead/agent-protocol/codec'
import { WorkspaceSnapshotSchema } from '@quillstead/agent-protocol/hosted_project'
import { WorkspaceTreeEntrySchema } from '@quillstead/agent-protocol/hosted_workspace'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import type { ContentSource } from '../ports.ts'
import { DraftBaseline } from './draft-baseline.ts'
import { type DraftState, keepSource, untouched } from './draft-state.ts'
import { DraftEntry, type TreeCodec } from './draft-tree.ts'

/** All of a draft but its contents, as it is kept on this computer. Messages are encoded. */
export interface DraftRecord {
  readonly binding: Uint8Array
  readonly baseline: Uint8Array
  readonly baselineTree: Uint8Array
  /** Without an entry the path was removed. */
  readonly changes: readonly { readonly path: string; readonly entry?: Uint8Array }[]
  readonly reads: readonly (readonly [path: string, subtree: boolean])[]
  /**
   * The keys of the map are not written, since `readRecord` derives them again from the digest in
   * each entry.
   */
  readonly older: readonly { readonly entry: Uint8Array; readonly version: Uint8Array }[]
  readonly sourceKind: number
}

type RecordCodec = TreeCodec & Pick<HostedProjectCodec, 'validateWorkspaceHomeBinding' | 'validateWorkspaceTree'>

export function writeRecord(baseline: DraftBaseline, state: DraftState): DraftRecord {
  return {
    binding: baseline.binding.slice(),
    baseline: toBinary(WorkspaceSnapshotSchema, baseline.snapshot),
    baselineTree: baseline.tree.encode(),
    changes: state.tree
      .changesSince(baseline.tree)
      .map(({ path, after }) => ({ path, ...(after && { entry: toBinary(WorkspaceTreeEntrySchema, after) }) })),
    reads: [...state.reads],
    older: Array.from(state.older.values(), ({ entry, version }) => ({
      entry: toBinary(WorkspaceTreeEntrySchema, entry.copy()),
      version: toBinary(WorkspaceSnapshotSchema, version),
    })),
    sourceKind: state.sourceKind,
  }
}

/** `sourceOf` finds the contents that lie beside the record, by the texts of their digests. */
export function readRecord(
  codec: RecordCodec,
  record: DraftRecord,
  sourceOf: (contentKey: string) => ContentSource | undefined,
): { baseline: DraftBaseline; state: DraftState } {
  const snapshot = decodeStrict(WorkspaceSnapshotSchema, record.baseline)
  const baseline = DraftBaseline.read(codec, record.binding, snapshot, record.baselineTree)
  const state: DraftState = { ...untouched(baseline.tree), sourceKind: record.sourceKind }
  // `untouched` hands over the baseline's own tree, and `apply` works in place. Without this copy
  // the changes would go into the baseline too, and `changesSince` would find no difference.
  state.tree = baseline.tree.copy()
  // `apply` looks only at `after`, so an added file may pass as 'modified' here: either way its
  // entry is placed.
  state.tree.apply(
    record.changes.map(({ path, entry }) => ({
      path,
      kind: entry ? 'modified' : 'deleted',
      after: entry && fromBinary(WorkspaceTreeEntrySchema, entry),
    })),
  )
  state.reads = new Map(record.reads)
  for (const { entry: encoded, version } of record.older) {
    const message = fromBinary(WorkspaceTreeEntrySchema, encoded)
    // The codec encodes the entry anew, because `DraftEntry` keeps the bytes that
    // `joinWorkspaceTree` takes, while the record holds the output of `toBinary`.
    const entry = new DraftEntry({ entry: message, bytes: codec.encodeWorkspaceTreeEntry(message) })
    state.older.set(entry.contentKey!, { entry, version: decodeStrict(WorkspaceSnapshotSchema, version) })
  }
  for (const { contentKey, node } of state.tree.entries()) {
    const source = node.case === 'file' ? sourceOf(contentKey!) : undefined
    // A file without a source of its own is no error at this point. Its content may be in the
    // baseline or in `older`, and `FileDraft.file` looks there when asked.
    if (!source || node.case !== 'file') continue
    state.sources.set(contentKey!, { digest: node.value.contentDigest!.value.slice(), source: keepSource(source) })
  }
  return { baseline, state }
}
