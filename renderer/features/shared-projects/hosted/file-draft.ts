/*
 * Keeps an editable tree of files over one published version and turns it into a publication
 * request. An edit works on a copy of the current state and ends in `#commit`, which encodes the
 * tree, computes its digest, drops contents that no file uses and then swaps the new state in.
 * File contents are found by digest: first among the sources the draft brought itself, then in the
 * baseline, then in an older version remembered by a rebase. The paths an edit relied on are
 * collected along the way and travel with the request when the draft was edited rather than
 * imported. An import runs asynchronously and blocks other changes until it ends; closing is
 * final.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { decodeStrict, sameBytes, sameEncoding } from '@quillstead/agent-protocol/codec'
import {
  WorkspaceHomeBindingSchema,
  type WorkspaceSnapshot,
  WorkspaceSnapshotSchema,
} from '@quillstead/agent-protocol/hosted_project'
import type { WorkspaceTree, WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import {
  type WorkspacePublicationProposal,
  WorkspacePublicationProposalSchema,
  WorkspacePublicationSource,
} from '@quillstead/agent-protocol/hosted_workspace_publication'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import { MAX_TREE_BYTES } from '@quillstead/types/shared-project-limits'
import { bytesToHex } from '@quillstead/types/digests'
import { checkImport, digestContent, type ImportedFile, type ImportOptions } from './draft-import.ts'
import { type DraftEntry, DraftTree, file, type FileNode, isWithin, type TreeCodec } from './draft-tree.ts'
import type { ContentSource } from './ports.ts'
import { requireIdentifier } from './require-identifier.ts'

export type DraftCodec = TreeCodec &
  Pick<
    HostedProjectCodec,
    | 'validateWorkspaceHomeBinding'
    | 'validateWorkspaceTree'
    | 'createWorkspaceContentDigester'
    | 'workspacePublicationDigest'
  >

/**
 * `before` is missing for an added path and `after` for a deleted one. There is no kind for a
 * move: renaming `a` to `b` shows up as `a` deleted and `b` added.
 */
export interface FileDraftChange {
  path: string
  kind: 'added' | 'modified' | 'deleted'
  before?: WorkspaceTreeEntry
  after?: WorkspaceTreeEntry
}

/** Where the content of a file of the draft can be read: from the draft, or from that file of a published version. */
export type DraftFile = { entry: WorkspaceTreeEntry } & (
  | { source: ContentSource; basePath?: undefined; olderVersion?: undefined }
  | {
      source?: undefined
      /**
       * The path in the version that holds the content, which differs from the entry's own path
       * once the file was renamed.
       */
      basePath: string
      /** The version that has it, when the draft's baseline doesn't: the draft was made over an older one. */
      olderVersion?: WorkspaceSnapshot
    }
)

/**
 * The entry is kept as it stood in that version, because its path is the one to read there.
 */
interface OlderFile {
  entry: DraftEntry
  version: WorkspaceSnapshot
}

/** A content that the draft brings itself. */
export interface DraftUpload {
  digest: Uint8Array
  source: ContentSource
}

/** What is published of a draft. */
export interface FileDraftCapture {
  request: WorkspacePublicationProposal
  tree: Uint8Array
  digest: Uint8Array
  uploads: DraftUpload[]
  /**
   * The draft's count at the moment of capture, so that a later comparison shows whether the draft
   * has changed since.
   */
  revision: number
}

/** Whether all that lies beneath a path counts as read too. */
type Reads = Map<string, boolean>

/**
 * Replaced as a whole by `#commit`. The tree may be the baseline's own object, so it has to be
 * copied before an edit.
 */
interface DraftState {
  tree: DraftTree
  reads: Reads
  /** By the texts of their digests. */
  sources: Map<string, DraftUpload>
  /** What was moved without being read, and is gone from the newer version over which the draft lies now. */
  older: Map<string, OlderFile>
  sourceKind: WorkspacePublicationSource
}

interface Baseline {
  binding: Uint8Array
  snapshot: WorkspaceSnapshot
  tree: DraftTree
}

/**
 * A member's own copy of a project's files, over one published version. It holds no contents, but knows where each can be
 * read. Every change succeeds as a whole, or leaves the draft as it was.
 */
export class FileDraft {
  readonly #codec: DraftCodec
  /**
   * Drawn anew for each instance, so a fork or a rebased draft publishes under an id of its own,
   * while repeated captures of one draft share it.
   */
  readonly #draftId = crypto.randomUUID()
  #baseline: Baseline
  #state: DraftState
  /**
   * The encoded form of the state's tree, in step with `#digest`. The buffer is zeroed when it is
   * replaced, so callers get slices of it.
   */
  #encoded: Uint8Array
  #digest: Uint8Array
  #revision = 0
  /**
   * Set while `put` waits for contents; other changes are refused during that time, because its
   * commit would overwrite them.
   */
  #isImporting = false
  #isClosed = false
  /** Files of the baseline by their contents, once somebody has asked for one. */
  #baseFiles: Map<string | undefined, DraftEntry> | undefined

  /**
   * Takes over `encoded`, which the next commit fills with zeros, so the caller must not keep
   * using that buffer. The digest is taken from the snapshot, not computed, and so `encoded` has
   * to belong to that snapshot.
   */
  private constructor(codec: DraftCodec, baseline: Baseline, encoded: Uint8Array) {
    this.#codec = codec
    this.#baseline = baseline
    this.#encoded = encoded
    this.#digest = baseline.snapshot.treeDigest!.value.slice()
    this.#state = untouched(baseline)
  }

  static create(codec: DraftCodec, binding: Uint8Array, snapshot: WorkspaceSnapshot, tree: WorkspaceTree): FileDraft {
    codec.validateWorkspaceHomeBinding(binding)
    const workspaceId = decodeStrict(WorkspaceHomeBindingSchema, binding).scope?.workspaceId?.value
    const base = copySnapshot(snapshot)
    // The snapshot must name the workspace of the binding, have a head revision of at least 1 and
    // carry a tree digest, against which the tree is checked next.
    if (base.workspaceId?.value !== workspaceId || base.headRevision < 1n || !base.treeDigest) {
      throw new Error('Draft baseline differs from its Home')
    }
    const encoded = encodeTree(codec, tree)
    codec.validateWorkspaceTree(encoded, base.treeDigest.value)
    // The tree is read back from the bytes just validated, not from the object handed in, so that
    // the draft starts from what the digest covers.
    const baseline = { binding: binding.slice(), snapshot: base, tree: DraftTree.read(codec, encoded) }
    return new FileDraft(codec, baseline, encoded)
  }

  /** Counts the changes. */
  get revision(): number {
    return this.#revision
  }

  get baseline(): WorkspaceSnapshot {
    this.#ensureOpen()
    return copySnapshot(this.#baseline.snapshot)
  }

  list(): WorkspaceTreeEntry[] {
    this.#ensureOpen()
    return this.#state.tree.inOrder().map((entry) => entry.copy())
  }

  file(path: string): DraftFile {
    this.#ensureOpen()
    const entry = this.#state.tree.get(path)
    // Throws for a missing path as well as for a directory or link, which is why the entry can be
    // taken as present below.
    const { byteLength } = fileNode(entry).value
    const key = entry!.contentKey!
    const own = this.#state.sources.get(key)
    if (own) return { entry: entry!.copy(), source: own.source }
    const older = this.#state.older.get(key)
    // The lookup goes by content, not by path, so a renamed file is still found under its old
    // path. The baseline goes first, and an older version counts only when the baseline lacks the
    // content.
    const base = this.#baseFile(key) ?? older?.entry
    if (!base) throw new Error('Draft file has no verified content source')
    if (fileNode(base).value.byteLength !== byteLength) throw new Error('Draft file length differs from its baseline')
    const olderVersion = base === older?.entry ? copySnapshot(older.version) : undefined
    return { entry: entry!.copy(), basePath: base.path, ...(olderVersion && { olderVersion }) }
  }

  changes(): FileDraftChange[] {
    this.#ensureOpen()
    const { tree } = this.#state
    const changes: FileDraftChange[] = []
    // The first pass over the baseline finds deletions and modifications, the second over the
    // draft finds additions. An entry object that both trees share is skipped without comparing
    // bytes.
    for (const before of this.#baseline.tree.entries()) {
      const after = tree.get(before.path)
      if (!after) changes.push({ path: before.path, kind: 'deleted', before: before.copy() })
      else if (after !== before && !sameBytes(after.bytes, before.bytes)) {
        changes.push({ path: before.path, kind: 'modified', before: before.copy(), after: after.copy() })
      }
    }
    for (const after of tree.entries()) {
      if (!this.#baseline.tree.get(after.path)) changes.push({ path: after.path, kind: 'added', after: after.copy() })
    }
    return changes
  }

  executable(path: string, flag: boolean): void {
    this.#change((tree, reads) => {
      // Digest and length are carried over, so the flag changes without the content being read. A
      // path that isn't a file throws here, and the copied state is simply dropped.
      const { contentDigest, byteLength } = fileNode(tree.get(path)).value
      tree.place(path, file(contentDigest!.value, byteLength, flag))
      mark(reads, path, false)
    })
  }

  directory(path: string): void {
    this.#ensureMutable()
    // An existing directory is no change: neither the revision nor the reads move. The check above
    // still makes the call fail on a closed or importing draft.
    if (this.#state.tree.get(path)?.node.case === 'directory') return
    this.#change((tree, reads) => {
      tree.placeDirectory(path)
      mark(reads, path, false)
    })
  }

  link(path: string, target: string): void {
    this.#change((tree, reads) => {
      tree.placeLink(path, target)
      mark(reads, path, false)
    })
  }

  remove(path: string): void {
    this.#change((tree, reads) => {
      if (!tree.get(path)) throw new Error('Draft path does not exist')
      tree.remove(path)
      // Removing a path takes along what lies beneath it, so the whole subtree counts as read.
      mark(reads, path, true)
    })
  }

  rename(from: string, to: string): void {
    this.#change((tree, reads) => {
      // Moving `a` to `a/b` would put a directory inside itself, and an occupied target would be
      // overwritten; both are refused before the tree is touched.
      if (!tree.get(from) || tree.get(to) || isWithin(to, from)) {
        throw new Error('Rename target is occupied or inside the source')
      }
      const retargeted = tree.rename(from, to)
      mark(reads, from, true)
      mark(reads, to, true)
      for (const path of retargeted) mark(reads, path, false)
    })
  }

  /** Brings contents from outside in. Meanwhile the draft shows what it held before, and takes no other change. */
  async put(files: readonly ImportedFile[], options: ImportOptions = {}): Promise<void> {
    this.#ensureMutable()
    checkImport(files, options)
    const { structure = [], replace = false, import: isImport = false, signal, progress } = options
    // Runs before each file, is handed to the digesting, and runs once more before the commit,
    // since the draft may be closed or the import cancelled during any wait.
    const ensureWanted = () => {
      this.#ensureOpen()
      if (signal?.aborted) throw signal.reason ?? new Error('File import cancelled')
    }
    // Replacing starts from an empty tree but keeps the reads and sources so far; sources that the
    // new tree doesn't use are dropped by `#commit`.
    const tree = replace ? new DraftTree(this.#codec) : this.#state.tree.copy()
    const reads = new Map(this.#state.reads)
    const sources = new Map(this.#state.sources)
    this.#isImporting = true
    try {
      for (const [index, { path, source, executable, sha256 }] of files.entries()) {
        ensureWanted()
        const replaced = tree.get(path)?.node
        if (replaced && replaced.case !== 'file') {
          throw new Error('A file cannot replace a directory or link implicitly')
        }
        const kept = keepSource(source)
        // When a digest is given and the baseline has a file with that digest and length, the
        // content is neither read nor recorded as an upload, and `file` will point to the
        // baseline. Otherwise the digest is computed from the content itself.
        const isKnown = sha256 && this.#hasInBase(sha256, kept.byteLength)
        const digest = isKnown ? sha256.slice() : await digestContent(kept, this.#codec, ensureWanted)
        // An explicit flag wins, then that of the file being replaced, then false. A script that
        // was executable stays so when its new content comes without a flag.
        tree.place(path, file(digest, kept.byteLength, executable ?? replaced?.value.executable ?? false))
        if (!isKnown) sources.set(bytesToHex(digest), { digest, source: kept })
        mark(reads, path, false)
        progress?.(index + 1, files.length)
      }
      for (const one of structure) {
        if (one.kind === 'directory') tree.placeDirectory(one.path)
        else tree.placeLink(one.path, one.target)
      }
      ensureWanted()
      // Once a draft is an import, later edits keep it one, because copies of the state carry the
      // kind along. `reset` makes it an edited draft again.
      const sourceKind = isImport ? WorkspacePublicationSource.IMPORT : this.#state.sourceKind
      this.#commit({ ...copyState(this.#state), tree, reads, sources, sourceKind })
    } finally {
      this.#isImporting = false
    }
  }

  reset(): void {
    this.#ensureMutable()
    // Reads, sources and older contents go too. The revision still rises, as for other commits.
    this.#commit(untouched(this.#baseline))
  }

  /** Takes the chosen changes over to another version. This draft stays as it is. */
  rebase(snapshot: WorkspaceSnapshot, tree: WorkspaceTree, selection: readonly string[]): FileDraft {
    this.#ensureMutable()
    const changes = new Map(this.changes().map((change) => [change.path, change]))
    // Unknown paths yield nothing and duplicates collapse, so the length comparison catches both:
    // selecting `a` twice gives one change for two selected paths and is refused.
    const chosen = [...new Set(selection)].flatMap((path) => changes.get(path) ?? [])
    if (chosen.length !== selection.length) throw new Error('Rebase selection is not part of the reviewed draft')

    const older = new Map(this.#state.older)
    for (const { path, after } of chosen) {
      // A content that the draft didn't upload may be missing from the new version. If the present
      // baseline has it, its entry and version are remembered; those remembered by an earlier
      // rebase are already in the copied map.
      const key = after && this.#state.tree.get(path)?.contentKey
      const entry = key === undefined || this.#state.sources.has(key) ? undefined : this.#baseFile(key)
      if (entry) older.set(key!, { entry, version: this.#baseline.snapshot })
    }
    const rebased = FileDraft.create(this.#codec, this.#baseline.binding, snapshot, tree)
    // Reads, sources and source kind come along in full, but the tree starts from the new version.
    // Contents belonging only to changes that weren't chosen are dropped by the commit.
    return rebased.#take({ ...this.#state, older }, (target, reads) => {
      target.apply(chosen)
      for (const { path, before } of chosen) mark(reads, path, before?.node.case === 'directory')
    })
  }

  fork(): FileDraft {
    this.#ensureMutable()
    // The fork needs its own buffer, since either draft zeroes its buffer on commit or close. The
    // baseline object can be shared, because `close` replaces it instead of emptying it.
    const fork = new FileDraft(this.#codec, this.#baseline, this.#encoded.slice())
    fork.#commit(copyState(this.#state))
    return fork
  }

  /** Reads on from where the other draft reads, which must hold the same project's files: its connection is a fresh one. */
  refreshContentSources(other: FileDraft): void {
    this.#ensureMutable()
    other.#ensureOpen()
    if (!sameBytes(this.#baseline.binding, other.#baseline.binding)) {
      throw new Error('Draft content source differs from its project binding')
    }
    for (const [key, own] of this.#state.sources) {
      const fresh = other.#state.sources.get(key)
      // A content that the other draft lacks, or has with another length, keeps its present
      // source.
      if (fresh?.source.byteLength === own.source.byteLength) {
        this.#state.sources.set(key, { digest: own.digest, source: fresh.source })
      }
    }
    // The tree stays the same, so no commit is needed, but the revision still tells that something
    // changed.
    this.#revision++
  }

  /** Makes this the draft of which a publication was made, whose contents `sourceFor` finds. */
  restoreCandidate(
    request: WorkspacePublicationProposal,
    candidate: WorkspaceTree,
    sourceFor: (entry: WorkspaceTreeEntry) => ContentSource,
  ): void {
    this.#ensureMutable()
    // The result is dropped; the call matters only for rejecting a request that the codec doesn't
    // accept.
    this.#codec.workspacePublicationDigest(toBinary(WorkspacePublicationProposalSchema, request))
    const { binding, snapshot } = this.#baseline
    // A request without a base is refused as well, as it leaves this value undefined.
    const isSameBase = request.base && sameEncoding(WorkspaceSnapshotSchema, copySnapshot(request.base), snapshot)
    if (!isSameBase || !sameBytes(request.canonicalHomeBinding, binding)) {
      throw new Error('Recovered candidate has a different original baseline')
    }
    const encoded = encodeTree(this.#codec, candidate)
    this.#codec.validateWorkspaceTree(encoded, request.candidateTreeDigest!.value)
    const tree = DraftTree.read(this.#codec, encoded)
    const sources = new Map<string, DraftUpload>()
    for (const entry of tree.entries()) {
      if (entry.node.case !== 'file') continue
      // Each file gets a source of its own, even one the baseline has, so no older versions are
      // needed. Only the length is checked here, not the content.
      const source = keepSource(sourceFor(entry.copy()))
      const { contentDigest, byteLength } = entry.node.value
      if (source.byteLength !== byteLength) throw new Error('Recovered candidate content length changed')
      sources.set(entry.contentKey!, { digest: contentDigest!.value.slice(), source })
    }
    const { EDITOR, IMPORT } = WorkspacePublicationSource
    const sourceKind = request.sourceKind === EDITOR ? EDITOR : IMPORT
    const reads = new Map(request.reads.map(({ relativePath, subtree }) => [relativePath, subtree]))
    this.#commit({ tree, reads, sources, older: new Map(), sourceKind })
  }

  /** Whether that is a publication of the draft as it is now. */
  isPublishedBy({ base, candidateTreeDigest }: WorkspacePublicationProposal): boolean {
    this.#ensureOpen()
    const isSameBase = base && sameEncoding(WorkspaceSnapshotSchema, copySnapshot(base), this.#baseline.snapshot)
    // Compares base and tree alone: reads, source kind and draft id play no part.
    return isSameBase === true && sameBytes(candidateTreeDigest!.value, this.#digest)
  }

  /** Each capture is a publication of its own. */
  capture(principalId: string): FileDraftCapture {
    this.#ensureMutable()
    const { binding, snapshot } = this.#baseline
    const { sources, sourceKind } = this.#state
    const isEdited = sourceKind === WorkspacePublicationSource.EDITOR
    // Imports send no reads. Sorting makes the order independent of the order of edits, and as map
    // keys are unique, the comparison needs no case for equal paths.
    const reads = isEdited ? [...this.#state.reads].sort(([one], [other]) => (one < other ? -1 : 1)) : []
    const request = create(WorkspacePublicationProposalSchema, {
      schemaVersion: 1,
      canonicalHomeBinding: binding.slice(),
      principalId: { value: requireIdentifier(principalId) },
      commandId: { value: crypto.randomUUID() },
      draftId: { value: this.#draftId },
      sourceKind,
      base: copySnapshot(snapshot),
      candidateTreeDigest: { value: this.#digest.slice() },
      editorReads: isEdited,
      reads: reads.map(([relativePath, subtree]) => ({ relativePath, subtree })),
    })
    this.#codec.workspacePublicationDigest(toBinary(WorkspacePublicationProposalSchema, request))
    return {
      request,
      tree: this.#encoded.slice(),
      digest: this.#digest.slice(),
      uploads: [...sources.values()].map(({ digest, source }) => ({ digest: digest.slice(), source })),
      revision: this.#revision,
    }
  }

  close(): void {
    this.#isClosed = true
    this.#encoded.fill(0)
    // A new baseline object with an empty tree, because forks may still use the old one.
    this.#baseline = { ...this.#baseline, tree: new DraftTree(this.#codec) }
    this.#state = untouched(this.#baseline)
    this.#baseFiles = undefined
  }

  #baseFile(contentKey: string): DraftEntry | undefined {
    // Built on first use and valid as long as the baseline stays. Of several files with the same
    // content the last one stands for them, which is enough for reading it.
    this.#baseFiles ??= new Map(Array.from(this.#baseline.tree.entries(), (base) => [base.contentKey, base]))
    return this.#baseFiles.get(contentKey)
  }

  #hasInBase(sha256: Uint8Array, byteLength: bigint): boolean {
    const known = this.#baseFile(bytesToHex(sha256))
    return known !== undefined && fileNode(known).value.byteLength === byteLength
  }

  #change(change: (tree: DraftTree, reads: Reads) => void): void {
    this.#ensureMutable()
    // The callback works on copies, so an error thrown halfway leaves the current state untouched.
    const next = copyState(this.#state)
    change(next.tree, next.reads)
    this.#commit(next)
  }

  /** For a new draft, which is closed again when that fails. */
  #take(other: DraftState, change: (tree: DraftTree, reads: Reads) => void): this {
    try {
      const next = { ...copyState(other), tree: this.#state.tree.copy() }
      change(next.tree, next.reads)
      this.#commit(next)
      return this
    } catch (error) {
      this.close()
      throw error
    }
  }

  #commit(next: DraftState): void {
    // Encoding, the size limit and the digest can fail, so they come before the first field is
    // assigned. Unused contents are then removed from the maps of `next` itself, which therefore
    // must not be shared with another draft.
    const encoded = next.tree.encode()
    if (encoded.length > MAX_TREE_BYTES) throw new Error('Draft tree exceeds its original limit')
    const digest = this.#codec.workspaceTreeDigest(encoded)
    if (next.sources.size + next.older.size > 0) {
      const used = new Set(Array.from(next.tree.entries(), ({ contentKey }) => contentKey))
      for (const contents of [next.sources, next.older]) {
        for (const key of contents.keys()) if (!used.has(key)) contents.delete(key)
      }
    }
    this.#encoded.fill(0)
    this.#encoded = encoded
    this.#digest = digest
    this.#state = next
    this.#revision++
  }

  #ensureOpen(): void {
    if (this.#isClosed) throw new Error('File draft is closed')
  }

  #ensureMutable(): void {
    this.#ensureOpen()
    if (this.#isImporting) throw new Error('Another draft operation is still running')
  }
}

function untouched({ tree }: Baseline): DraftState {
  // Hands out the baseline's tree without copying it; whoever edits the state copies it first.
  const sourceKind = WorkspacePublicationSource.EDITOR
  return { tree, reads: new Map(), sources: new Map(), older: new Map(), sourceKind }
}

function copyState({ tree, reads, sources, older, sourceKind }: DraftState): DraftState {
  return { tree: tree.copy(), reads: new Map(reads), sources: new Map(sources), older: new Map(older), sourceKind }
}

/** Whoever depends on all that lies beneath a path goes on to do so. */
function mark(reads: Reads, path: string, subtree: boolean): void {
  // A path once marked with its subtree stays so: after `remove('a')` has set true, `link('a', …)`
  // passes false and the entry remains true.
  reads.set(path, subtree || reads.get(path) === true)
}

function fileNode(entry: DraftEntry | undefined): FileNode {
  if (entry?.node.case !== 'file') throw new Error('Draft file does not exist')
  return entry.node
}

function encodeTree(codec: TreeCodec, { entries }: WorkspaceTree): Uint8Array {
  return codec.joinWorkspaceTree(entries.map((entry) => codec.encodeWorkspaceTreeEntry(entry)))
}

/** Later changes to what was handed in change nothing here. */
function keepSource(source: ContentSource): ContentSource {
  // The length is fixed at this moment, while reads still go to the original object.
  return Object.freeze({
    byteLength: source.byteLength,
    read: (offset: bigint, length: number) => source.read(offset, length),
  })
}

function copySnapshot(snapshot: WorkspaceSnapshot): WorkspaceSnapshot {
  // Encoding and decoding gives a deep copy, and brings a snapshot from outside into the same form
  // as the baseline's before the two are compared.
  return decodeStrict(WorkspaceSnapshotSchema, toBinary(WorkspaceSnapshotSchema, snapshot))
}
