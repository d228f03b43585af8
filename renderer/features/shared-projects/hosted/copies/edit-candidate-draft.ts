/*
 * Turns a frozen candidate of a local edit into a file draft on top of the edit's baseline. The
 * candidate's tree is read first, then the baseline is opened at the home and the entries are
 * imported into a draft, whose own tree must come out byte for byte the same. File contents are
 * read through the candidate by closures that the draft receives, so the candidate has to outlive
 * this call until `release`. One read handle serves these reads and is replaced after a long idle
 * time.
 */
import { sameBytes, sameEncoding } from '@quillstead/agent-protocol/codec'
import { WorkspaceSnapshotSchema } from '@quillstead/agent-protocol/hosted_project'
import type { WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import {
  type LocalWorkspaceCandidate,
  LocalWorkspaceCandidatePhase,
  type LocalWorkspaceEdit,
} from '@quillstead/agent-protocol/local_hosted_workspace_edit'
import { MAX_TREE_BYTES, WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import { throwIfReadAborted } from '../../../../shell/support/abortable-read.ts'
import type { ImportedFile, ImportedStructure } from '../drafts/draft-import.ts'
import type { FileDraft } from '../drafts/file-draft.ts'
import { requireIdentifier } from '../require-identifier.ts'
import type { SharedWorkspaceFiles, SnapshotRead } from '../files/shared-workspace-files.ts'
import { ensureEdit } from './local-replica-records.ts'
import type { WorkspaceEditRequests } from './workspace-edit-requests.ts'

export type DraftFiles = Pick<SharedWorkspaceFiles, 'openSnapshot' | 'manifest' | 'draft' | 'closeTransfer'>

export interface EditSelection {
  consentId: string
  /** As it was listed. */
  session: LocalWorkspaceEdit
  /** One of its frozen candidates. */
  candidate: LocalWorkspaceCandidate
}

export interface EditDraft {
  draft: FileDraft
  /** Open at the home. */
  baseline: SnapshotRead
  /** From then on the draft's contents can't be read any more. */
  release(): void
}

/**
 * On success the caller owns the draft, the open baseline and the duty to call `release`. On
 * failure everything opened so far is given back here.
 */
export async function draftOfCandidate(
  requests: WorkspaceEditRequests,
  selection: EditSelection,
  files: DraftFiles,
  signal: AbortSignal,
): Promise<EditDraft> {
  const candidate = new FrozenCandidate(requests, selection, signal)
  const { codec } = requests
  let baseline: SnapshotRead | undefined
  let draft: FileDraft | undefined
  try {
    const { entries, tree } = await candidate.readTree()
    baseline = await files.openSnapshot(candidate.session.baseline!)
    // Each wait may outlast the caller's interest, the login or the candidate itself, so this is
    // asked again before the next step builds on the result.
    candidate.ensureWanted()
    const manifest = await files.manifest(baseline)
    candidate.ensureWanted()
    draft = files.draft(baseline.snapshot, manifest)
    const imported = importOf(entries, candidate)
    await draft.put(imported.files, { import: true, replace: true, structure: imported.structure, signal })
    const drafted = codec.joinWorkspaceTree(draft.list().map((entry) => codec.encodeWorkspaceTreeEntry(entry)))
    // The draft's entries are encoded again and compared with the device's tree. An entry that the
    // import lost, altered or put in another order fails here instead of reaching the caller.
    ensureEdit(sameBytes(drafted, tree))
    // Must come last: until here an abort by the caller still ends the work, and an abort that has
    // already happened throws and leads to the cleanup below.
    candidate.handOver()
    return { draft, baseline, release: () => candidate.release() }
  } catch (error) {
    candidate.release()
    draft?.close()
    // A failure to close is ignored so that the caller gets the error that ended the work.
    if (baseline) files.closeTransfer(baseline.transferId).catch(() => {})
    throw error
  }
}

/**
 * Four minutes. A handle left unused that long is replaced before the next read, not tried.
 */
const MAX_IDLE_MS = 240_000

/** What the device took down of an edit's directory, read piece by piece. */
class FrozenCandidate {
  readonly session: LocalWorkspaceEdit
  readonly #requests: WorkspaceEditRequests
  readonly #consentId: string
  readonly #candidateId: string
  readonly #treeDigest: Uint8Array
  /** Counts until the draft is made. */
  #signal: AbortSignal | undefined
  #isReleased = false
  #readHandle: string | undefined
  /**
   * Set by the first opening; later ones must report the same size.
   */
  #manifestBytes: number | undefined
  #usedAt = 0
  /**
   * The reopening under way, if any. Reads that find the handle stale at the same time wait for
   * this one and don't each open their own.
   */
  #reopening: Promise<void> | undefined

  constructor(requests: WorkspaceEditRequests, { consentId, session, candidate }: EditSelection, signal: AbortSignal) {
    this.#requests = requests
    this.#signal = signal
    this.#consentId = requireIdentifier(consentId)
    this.#candidateId = requireIdentifier(candidate.candidateId?.value)
    this.session = requests.check(consentId, session)
    // The candidate is looked up in the session that the check returned. The one passed in only
    // names it and must carry the same digest, so a selection made from a differing listing is
    // refused.
    const known = this.session.candidates.find(({ candidateId }) => candidateId?.value === this.#candidateId)
    const digest = known?.treeDigest?.value
    ensureEdit(known?.phase === LocalWorkspaceCandidatePhase.FROZEN && digest)
    ensureEdit(candidate.treeDigest && sameBytes(candidate.treeDigest.value, digest))
    // An own copy, since every later opening and the tree itself are measured against it.
    this.#treeDigest = digest.slice()
  }

  ensureWanted(): void {
    throwIfReadAborted(this.#signal)
    this.#requests.requireCurrent()
    if (this.#isReleased) throw new Error('The draft of this edit was released')
  }

  /** From now on only `release` ends the reads: whoever asked for the draft may be gone before it is published. */
  handOver(): void {
    this.ensureWanted()
    this.#signal = undefined
  }

  /**
   * Reads the tree in chunks and checks it against the digest before decoding it. A tree of two
   * full chunks and 10 bytes takes three reads, the last one of 10 bytes.
   */
  async readTree(): Promise<{ entries: WorkspaceTreeEntry[]; tree: Uint8Array }> {
    await this.#open()
    const tree = new Uint8Array(this.#manifestBytes!)
    for (let offset = 0; offset < tree.length; offset += WORKSPACE_CHUNK_BYTES) {
      const piece = await this.read('', BigInt(offset), Math.min(tree.length - offset, WORKSPACE_CHUNK_BYTES))
      tree.set(piece, offset)
      piece.fill(0)
    }
    const { codec } = this.#requests
    codec.validateWorkspaceTree(tree, this.#treeDigest)
    return { entries: codec.readWorkspaceTree(tree).map(({ entry }) => entry), tree }
  }

  /**
   * Gives exactly `length` bytes or throws; a shorter answer is not accepted as the end of the
   * file. The caller owns the returned bytes and may wipe them.
   */
  async read(relativePath: string, offset: bigint, length: number): Promise<Uint8Array> {
    ensureEdit(Number.isInteger(length) && length >= 1 && length <= WORKSPACE_CHUNK_BYTES && offset >= 0n)
    this.ensureWanted()
    if (!this.#readHandle || performance.now() - this.#usedAt >= MAX_IDLE_MS) {
      this.#reopening ??= this.#reopen().finally(() => (this.#reopening = undefined))
      await this.#reopening
    }
    const readHandle = this.#readHandle!
    const value = { readHandle, relativePath, offset, length }
    const chunk = await this.#requests.ask(this.#consentId, { case: 'read', value }, 'chunk')
    try {
      // The answer may arrive after `release` or an abort, and is then dropped.
      this.ensureWanted()
      ensureEdit(chunk.readHandle === readHandle && chunk.relativePath === relativePath && chunk.offset === offset)
      ensureEdit(chunk.content.length === length)
      this.#usedAt = performance.now()
      // The copy is made before `finally` wipes the received buffer; returning `chunk.content`
      // itself would hand out zeros.
      return chunk.content.slice()
    } finally {
      chunk.content.fill(0)
    }
  }

  release(): void {
    this.#isReleased = true
    // The device lets go of it by itself when the client ends.
    this.#close().catch(() => {})
  }

  async #reopen(): Promise<void> {
    await this.#close().catch(() => {})
    await this.#open()
  }

  async #open(): Promise<void> {
    const value = {
      editId: this.session.editId,
      candidateId: { value: this.#candidateId },
      treeDigest: { value: this.#treeDigest },
    }
    this.ensureWanted()
    const opened = await this.#requests.ask(this.#consentId, { case: 'openCandidate', value }, 'candidate')
    // Kept before the checks, so that the `catch` below can close the handle if one of them fails.
    this.#readHandle = requireIdentifier(opened.readHandle)
    try {
      // When `release` ran while the opening was under way, it found no handle to close. This
      // check throws then, and the handle is closed here.
      this.ensureWanted()
      ensureEdit(opened.session && opened.candidate)
      const session = this.#requests.check(this.#consentId, opened.session)
      ensureEdit(session.editId?.value === this.session.editId?.value)
      ensureEdit(sameEncoding(WorkspaceSnapshotSchema, session.baseline!, this.session.baseline!))
      const { candidateId, phase, treeDigest } = opened.candidate
      ensureEdit(candidateId?.value === this.#candidateId && phase === LocalWorkspaceCandidatePhase.FROZEN)
      ensureEdit(treeDigest && sameBytes(treeDigest.value, this.#treeDigest))
      const manifestBytes = Number(opened.manifestBytes)
      ensureEdit(manifestBytes >= 1 && manifestBytes <= MAX_TREE_BYTES)
      // The first opening compares the size with itself and passes. If that was 900, a reopening
      // that reports 901 is refused.
      ensureEdit(manifestBytes === (this.#manifestBytes ?? manifestBytes))
      this.#manifestBytes = manifestBytes
      this.#usedAt = performance.now()
    } catch (error) {
      await this.#close().catch(() => {})
      throw error
    }
  }

  async #close(): Promise<void> {
    const value = this.#readHandle
    if (!value) return
    // Cleared before the request, so a second call finds nothing to close and a new read doesn't
    // pick up a handle that is going away.
    this.#readHandle = undefined
    await this.#requests.ask(this.#consentId, { case: 'closeRead', value }, 'closedRead')
  }
}

/**
 * Splits the tree into files and the directories and links around them. No contents are read here:
 * each file gets a closure that asks the candidate for a range of its path.
 */
function importOf(entries: readonly WorkspaceTreeEntry[], candidate: FrozenCandidate) {
  const files: ImportedFile[] = []
  const structure: ImportedStructure[] = []
  for (const { relativePath: path, node } of entries) {
    if (node.case === 'directory') structure.push({ path, kind: 'directory' })
    else if (node.case === 'link') structure.push({ path, kind: 'link', target: node.value.targetPath })
    else {
      // A node of no known kind stops the import; leaving it out would give an incomplete draft.
      ensureEdit(node.case === 'file')
      const { byteLength, executable, contentDigest } = node.value
      const read = (offset: bigint, length: number) => candidate.read(path, offset, length)
      files.push({ path, executable, sha256: contentDigest!.value, source: { byteLength, read } })
    }
  }
  return { files, structure }
}
