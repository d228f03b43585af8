import { sameBytes } from '@quillstead/agent-protocol/codec'
import type { WorkspaceSnapshot } from '@quillstead/agent-protocol/hosted_project'
import type { WorkspaceTree, WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import {
  type WorkspacePublicationProposal,
  WorkspacePublicationSource,
} from '@quillstead/agent-protocol/hosted_workspace_publication'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import { MAX_TREE_BYTES } from '@quillstead/types/shared-project-limits'
import { copySnapshot, DraftBaseline } from './draft-baseline.ts'
import { checkImport, type ImportCodec, type ImportedFile, importInto, type ImportOptions } from './draft-import.ts'
import { proposePublication, readProposed } from './draft-publication.ts'
import { type DraftRecord, readRecord, writeRecord } from './draft-record.ts'
import {
  copyState,
  type DraftState,
  type DraftUpload,
  forgetUnused,
  mark,
  type Reads,
  untouched,
} from './draft-state.ts'
import { DraftTree, encodeTree, file, type FileDraftChange, fileNode, isWithin, type TreeCodec } from './draft-tree.ts'
import type { ContentSource } from '../ports.ts'

export type DraftCodec = TreeCodec &
  ImportCodec &
  Pick<HostedProjectCodec, 'validateWorkspaceHomeBinding' | 'validateWorkspaceTree' | 'workspacePublicationDigest'>

/** Where the content of a file of the draft can be read: from the draft, or from that file of a published version. */
export type DraftFile = { entry: WorkspaceTreeEntry } & (
  | { source: ContentSource; basePath?: undefined; olderVersion?: undefined }
  | {
      source?: undefined
      basePath: string
      /** The version that has it, when the draft's baseline doesn't: the draft was made over an older one. */
      olderVersion?: WorkspaceSnapshot
    }
)

/** What is published of a draft. */
export interface FileDraftCapture {
  request: WorkspacePublicationProposal
  tree: Uint8Array
  digest: Uint8Array
  uploads: DraftUpload[]
  revision: number
}

/** A draft, and beside it the contents that nobody else has. */
export interface KeptFileDraft {
  record: DraftRecord
  /** By the texts of their digests. */
  contents: ReadonlyMap<string, ContentSource>
  /** Which files have them. */
  contentKeys: ReadonlyMap<string, string>
}

/**
 * A member's own copy of a project's files, over one published version. It holds no contents, but knows where each can be
 * read. Every change succeeds as a whole, or leaves the draft as it was.
 */
export class FileDraft {
  readonly #codec: DraftCodec
  readonly #draftId = crypto.randomUUID()
  #baseline: DraftBaseline
  #state: DraftState
  #encoded: Uint8Array
  #digest: Uint8Array
  #revision = 0
  #isImporting = false
  #isClosed = false

  private constructor(codec: DraftCodec, baseline: DraftBaseline, encoded: Uint8Array) {
    this.#codec = codec
    this.#baseline = baseline
    this.#encoded = encoded
    this.#digest = baseline.snapshot.treeDigest!.value
    this.#state = untouched(baseline.tree)
  }

  static create(codec: DraftCodec, binding: Uint8Array, snapshot: WorkspaceSnapshot, tree: WorkspaceTree): FileDraft {
    const encoded = encodeTree(codec, tree)
    return new FileDraft(codec, DraftBaseline.read(codec, binding, snapshot, encoded), encoded)
  }

  /** Takes up a draft that was kept. `sourceOf` finds its own contents, by the texts of their digests. */
  static fromRecord(
    codec: DraftCodec,
    record: DraftRecord,
    sourceOf: (contentKey: string) => ContentSource | undefined,
  ): FileDraft {
    const { baseline, state } = readRecord(codec, record, sourceOf)
    const draft = new FileDraft(codec, baseline, baseline.tree.encode())
    draft.#commit(state)
    return draft
  }

  /** Counts the changes. */
  get revision(): number {
    return this.#revision
  }

  get baseline(): WorkspaceSnapshot {
    this.#ensureOpen()
    return this.#baseline.snapshot
  }

  list(): WorkspaceTreeEntry[] {
    this.#ensureOpen()
    return this.#state.tree.inOrder().map((entry) => entry.copy())
  }

  file(path: string): DraftFile {
    this.#ensureOpen()
    const entry = this.#state.tree.get(path)
    const { byteLength } = fileNode(entry).value
    const key = entry!.contentKey!
    const own = this.#state.sources.get(key)
    if (own) return { entry: entry!.copy(), source: own.source }
    const older = this.#state.older.get(key)
    const base = this.#baseline.fileWith(key) ?? older?.entry
    if (!base) throw new Error('Draft file has no verified content source')
    if (fileNode(base).value.byteLength !== byteLength) throw new Error('Draft file length differs from its baseline')
    const olderVersion = base === older?.entry ? copySnapshot(older.version) : undefined
    return { entry: entry!.copy(), basePath: base.path, ...(olderVersion && { olderVersion }) }
  }

  changes(): FileDraftChange[] {
    this.#ensureOpen()
    return this.#state.tree.changesSince(this.#baseline.tree)
  }

  /** All that it takes to have the draft again as it is now. */
  keep(): KeptFileDraft {
    this.#ensureOpen()
    const contents = new Map<string, ContentSource>()
    for (const [key, { source }] of this.#state.sources) {
      // Of a restored publication it has them all.
      if (!this.#baseline.fileWith(key)) contents.set(key, source)
    }
    const written = [...this.#state.tree.entries()].filter(({ contentKey }) => contents.has(contentKey ?? ''))
    const contentKeys = new Map(written.map(({ path, contentKey }) => [path, contentKey!]))
    return { record: writeRecord(this.#baseline, this.#state), contents, contentKeys }
  }

  executable(path: string, flag: boolean): void {
    this.#change((tree, reads) => {
      const { contentDigest, byteLength } = fileNode(tree.get(path)).value
      tree.place(path, file(contentDigest!.value, byteLength, flag))
      mark(reads, path, false)
    })
  }

  directory(path: string): void {
    this.#ensureMutable()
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
      mark(reads, path, true)
    })
  }

  rename(from: string, to: string): void {
    this.#change((tree, reads) => {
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
    const { replace, import: isImport, signal } = options
    const ensureWanted = () => {
      this.#ensureOpen()
      if (signal?.aborted) throw signal.reason ?? new Error('File import cancelled')
    }
    const next = copyState(this.#state)
    if (replace) next.tree = new DraftTree(this.#codec)
    if (isImport) next.sourceKind = WorkspacePublicationSource.IMPORT
    this.#isImporting = true
    try {
      await importInto(next, files, options, { codec: this.#codec, baseline: this.#baseline, ensureWanted })
      this.#commit(next)
    } finally {
      this.#isImporting = false
    }
  }

  reset(): void {
    this.#ensureMutable()
    this.#commit(untouched(this.#baseline.tree))
  }

  /** Takes the chosen changes over to another version. This draft stays as it is. */
  rebase(snapshot: WorkspaceSnapshot, tree: WorkspaceTree, selection: readonly string[]): FileDraft {
    this.#ensureMutable()
    const changes = new Map(this.changes().map((change) => [change.path, change]))
    const chosen = [...new Set(selection)].flatMap((path) => changes.get(path) ?? [])
    if (chosen.length !== selection.length) throw new Error('Rebase selection is not part of the reviewed draft')

    const older = new Map(this.#state.older)
    const version = this.#baseline.snapshot
    for (const { path, after } of chosen) {
      const key = after && this.#state.tree.get(path)?.contentKey
      const entry = key === undefined || this.#state.sources.has(key) ? undefined : this.#baseline.fileWith(key)
      if (entry) older.set(key!, { entry, version })
    }
    const rebased = FileDraft.create(this.#codec, this.#baseline.binding, snapshot, tree)
    return rebased.#take({ ...this.#state, older }, (target, reads) => {
      target.apply(chosen)
      for (const { path, before } of chosen) mark(reads, path, before?.node.case === 'directory')
    })
  }

  fork(): FileDraft {
    this.#ensureMutable()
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
      if (fresh?.source.byteLength === own.source.byteLength) {
        this.#state.sources.set(key, { digest: own.digest, source: fresh.source })
      }
    }
    this.#revision++
  }

  /** Makes this the draft of which a publication was made, whose contents `sourceFor` finds. */
  restoreCandidate(
    request: WorkspacePublicationProposal,
    candidate: WorkspaceTree,
    sourceFor: (entry: WorkspaceTreeEntry) => ContentSource,
  ): void {
    this.#ensureMutable()
    this.#commit(readProposed(this.#codec, this.#baseline, request, candidate, sourceFor))
  }

  /** Whether that is a publication of the draft as it is now. */
  isPublishedBy({ base, candidateTreeDigest }: WorkspacePublicationProposal): boolean {
    this.#ensureOpen()
    return this.#baseline.isVersion(base) && sameBytes(candidateTreeDigest!.value, this.#digest)
  }

  /** Each capture is a publication of its own. */
  capture(principalId: string): FileDraftCapture {
    this.#ensureMutable()
    const request = proposePublication(this.#codec, {
      draftId: this.#draftId,
      principalId,
      baseline: this.#baseline,
      state: this.#state,
      treeDigest: this.#digest,
    })
    return {
      request,
      tree: this.#encoded.slice(),
      digest: this.#digest.slice(),
      uploads: [...this.#state.sources.values()].map(({ digest, source }) => ({ digest: digest.slice(), source })),
      revision: this.#revision,
    }
  }

  close(): void {
    this.#isClosed = true
    this.#encoded.fill(0)
    const { binding, snapshot } = this.#baseline
    this.#baseline = new DraftBaseline(binding, snapshot, new DraftTree(this.#codec))
    this.#state = untouched(this.#baseline.tree)
  }

  #change(change: (tree: DraftTree, reads: Reads) => void): void {
    this.#ensureMutable()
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
    const encoded = next.tree.encode()
    if (encoded.length > MAX_TREE_BYTES) throw new Error('Draft tree exceeds its original limit')
    const digest = this.#codec.workspaceTreeDigest(encoded)
    forgetUnused(next)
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
