/*
 * Reads and proposes a project's files over one connection to its home. A version or candidate is
 * opened first, and its tree and files are then read through the transfer id in the returned
 * handle, with lengths and digests compared on the way. Proposing goes in the other direction:
 * contents, then the tree, then the publication. An answer that can't be right goes to `invalid`,
 * which throws and ends the connection, whereas a changed local source or a failing sink fails
 * only that call.
 */
import { decodeStrict, sameBytes, sameEncoding } from '@quillstead/agent-protocol/codec'
import {
  WorkspaceHomeBindingSchema,
  type WorkspaceSnapshot,
  WorkspaceSnapshotSchema,
} from '@quillstead/agent-protocol/hosted_project'
import type { WorkspaceTree } from '@quillstead/agent-protocol/hosted_workspace'
import type { WorkspacePublicationProposal } from '@quillstead/agent-protocol/hosted_workspace_publication'
import { HostedUploadKind, type WorkspaceVersion } from '@quillstead/agent-protocol/hosted_workspace_transfer'
import type { ContentHasher, HostedProjectCodec } from '@quillstead/project-codec/codec'
import { MAX_TREE_BYTES, VERSIONS_PAGE, WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import { FileDraft } from '../drafts/file-draft.ts'
import type { ByteSink, ContentSource, RecordPipe } from '../ports.ts'
import { LONG_DEADLINE_MS, pieceLength, type TransferOptions, WorkspaceExchange } from './workspace-exchange.ts'
import {
  proposalOf,
  publicationDigest,
  type PublicationResolution,
  publish,
  type PublishOptions,
  type ReceiptResult,
  recoverReceipt,
  resolvePublication,
} from './workspace-receipts.ts'
import { WorkspaceTransferChannel } from './workspace-transfer-channel.ts'
import { sourceOfBytes, upload, type UploadOptions } from './workspace-upload.ts'

export type { PublicationResolution, PublishOptions, ReceiptResult, TransferOptions, UploadOptions }

/** A version that the home has opened for reading. */
export interface SnapshotRead {
  transferId: string
  snapshot: WorkspaceSnapshot
  manifestBytes: bigint
}

/** What a publication proposed that has met a conflict. */
export interface CandidateRead {
  transferId: string
  treeDigest: Uint8Array
  manifestBytes: bigint
}

/**
 * Reads the files of a shared project from its home, and proposes new ones. Whatever comes back is compared with what the
 * home has committed itself to. When it doesn't fit, the connection ends.
 */
export class SharedWorkspaceFiles {
  readonly stopped: Promise<void>
  readonly #codec: HostedProjectCodec
  readonly #workspaceId: string | undefined
  readonly #channel: WorkspaceTransferChannel
  readonly #exchange: WorkspaceExchange

  constructor(pipe: RecordPipe, codec: HostedProjectCodec, binding: Uint8Array) {
    this.#codec = codec
    try {
      this.#channel = new WorkspaceTransferChannel(pipe, codec, binding)
    } catch (error) {
      // The caller gets no object that it could close, so the pipe has to be closed here.
      pipe.close()
      throw error
    }
    this.#workspaceId = decodeStrict(WorkspaceHomeBindingSchema, binding).scope?.workspaceId?.value
    // The exchange gets a copy, so later writes to the caller's array don't reach the binding that
    // candidates are compared with and drafts are made for.
    this.#exchange = new WorkspaceExchange(codec, binding.slice(), this.#channel)
    this.stopped = this.#channel.stopped
  }

  async head(options?: TransferOptions): Promise<WorkspaceSnapshot> {
    const head = await this.#exchange.expect('head', 'Expected workspace head', { case: 'head', value: {} }, options)
    this.#checkSnapshot(head)
    return head
  }

  /** The next versions, without a gap. */
  async versions(afterRevision: bigint, options?: TransferOptions): Promise<WorkspaceVersion[]> {
    const value = { afterRevision, limit: VERSIONS_PAGE }
    const message = 'Expected workspace version events'
    const { events } = await this.#exchange.expect('events', message, { case: 'versions', value }, options)
    for (const [index, { snapshot }] of events.entries()) {
      if (!snapshot) return this.#exchange.invalid('Missing workspace version')
      this.#checkSnapshot(snapshot)
      // Revisions rise by one from the cursor: after 4 the events have to be 5, 6, 7 and so on.
      // The last revision received can thus serve as the next cursor. An empty answer passes.
      if (snapshot.headRevision !== afterRevision + BigInt(index + 1)) {
        this.#exchange.invalid('Workspace version cursor has a gap')
      }
    }
    return events
  }

  async openSnapshot(
    snapshot: WorkspaceSnapshot,
    options: TransferOptions & { transferId?: string } = {},
  ): Promise<SnapshotRead> {
    // A snapshot of another project ends the connection here as well, although it comes from the
    // caller. Its `treeDigest` has to be set.
    this.#checkSnapshot(snapshot)
    const { transferId = crypto.randomUUID() } = options
    const source = { case: 'snapshot' as const, value: snapshot }
    const opened = await this.#exchange.open(transferId, source, MAX_TREE_BYTES, options, LONG_DEADLINE_MS)
    // The tree has to be the one that the snapshot names. This compares only the announced digest,
    // and `manifest` checks the bytes themselves.
    if (!sameBytes(opened.digest, snapshot.treeDigest!.value)) {
      this.#exchange.invalid('Workspace manifest digest changed')
    }
    return { transferId, snapshot, manifestBytes: opened.byteLength }
  }

  async openCandidate(result: ReceiptResult, options?: TransferOptions): Promise<CandidateRead> {
    this.#codec.validateWorkspacePublicationReceipt(result.canonicalBytes)
    // The proposal in the receipt says which candidate to ask for and which tree digest to expect,
    // so the caller needs nothing else from the original publication.
    const { canonicalHomeBinding, principalId, commandId, candidateTreeDigest } = proposalOf(result)
    if (!sameBytes(canonicalHomeBinding, this.#exchange.binding)) {
      this.#exchange.invalid('Candidate belongs to another Home')
    }
    const transferId = crypto.randomUUID()
    const source = { case: 'candidate' as const, value: { publisherId: principalId, commandId } }
    try {
      const opened = await this.#exchange.open(transferId, source, MAX_TREE_BYTES, options)
      if (!sameBytes(opened.digest, candidateTreeDigest!.value)) {
        this.#exchange.invalid('Recovered candidate differs from its original publication')
      }
      return { transferId, treeDigest: opened.digest, manifestBytes: opened.byteLength }
    } catch (error) {
      // The id was made here and the caller hasn't got it yet, so nobody else could give the
      // transfer back.
      this.#exchange.letGo(transferId)
      throw error
    }
  }

  async manifest(handle: SnapshotRead | CandidateRead, options?: TransferOptions): Promise<WorkspaceTree> {
    const { transferId, manifestBytes: byteLength } = handle
    const bytes = await this.#exchange.readWhole({ transferId, byteLength }, MAX_TREE_BYTES, options)
    try {
      // Both kinds of handle come through here. A snapshot brings the digest of its version, a
      // candidate the one that `openCandidate` has compared with the proposal.
      this.#codec.validateWorkspaceTree(
        bytes,
        'snapshot' in handle ? handle.snapshot.treeDigest!.value : handle.treeDigest,
      )
    } catch {
      this.#exchange.invalid('Workspace manifest failed integrity validation')
    }
    const entries = this.#codec.readWorkspaceTree(bytes).map(({ entry }) => entry)
    return { $typeName: 'quillstead.agent.v1.WorkspaceTree', schemaVersion: 1, entries }
  }

  /** Reads the file as long as the candidate is open. */
  candidateFileSource({ transferId }: CandidateRead, filePath: string, byteLength: bigint): ContentSource {
    return Object.freeze({
      byteLength,
      read: async (offset: bigint, length: number) => {
        const isLength = Number.isInteger(length) && length >= 0 && length <= WORKSPACE_CHUNK_BYTES
        // Refused before anything is sent, and the connection stays open. In a file of 6 bytes, 4
        // from offset 2 are fine, while 5 would end at 7.
        if (!isLength || offset < 0n || offset + BigInt(length) > byteLength) {
          throw new Error('Candidate source range is invalid')
        }
        if (length === 0) return new Uint8Array()
        // The exchange is asked for the full piece at this offset, and the result is cut to
        // `length` afterwards.
        const whole = pieceLength(offset, byteLength)
        const message = 'Recovered candidate source changed'
        const piece = await this.#exchange.readPiece(transferId, filePath, byteLength, offset, whole, {}, message)
        return piece.subarray(0, length)
      },
    })
  }

  async downloadFile(
    { transferId }: { transferId: string },
    filePath: string,
    digest: Uint8Array,
    byteLength: bigint,
    sink: ByteSink,
    options: TransferOptions = {},
  ): Promise<void> {
    await this.#fill(sink, digest, byteLength, async (hasher) => {
      const take = async (offset: bigint, piece: Uint8Array) => {
        // Hashed before it is written, so a piece that the hasher refuses doesn't reach the sink.
        // `sink.write` stays outside `#verify`, since a failing sink is no fault of the home and
        // must not end the connection.
        this.#verify(() => hasher.push(piece), 'Workspace file exceeds its declared content')
        await sink.write(offset, piece)
      }
      await this.#exchange.readPieces(transferId, filePath, byteLength, take, options)
      // The digest can be judged only after the last piece, when the sink already has everything.
      // That is why `#fill` commits only once this has passed.
      this.#verify(() => hasher.finish(), 'Workspace file failed integrity validation')
    })
  }

  /** The file as the draft has it, wherever its content comes from. `handle` has the draft's baseline open. */
  async downloadDraftFile(
    draft: FileDraft,
    handle: SnapshotRead,
    relativePath: string,
    sink: ByteSink,
    options: TransferOptions = {},
  ): Promise<void> {
    // `basePath` is looked up through this handle's transfer. In another version the same path
    // could lead to other content.
    if (!sameEncoding(WorkspaceSnapshotSchema, draft.baseline, handle.snapshot)) {
      throw new Error('Draft reader belongs to another baseline')
    }
    // Content has three origins: `olderVersion` for a file that still points at a version other
    // than the baseline, `source` for one put in locally, and otherwise the baseline under
    // `basePath`, which can differ from `relativePath` after a rename.
    const { entry, source, basePath, olderVersion } = draft.file(relativePath)
    if (entry.node.case !== 'file') throw new Error('Draft file is unavailable')
    const { contentDigest, byteLength } = entry.node.value
    const digest = contentDigest!.value
    if (olderVersion) {
      // `downloadFile` would end the sink, but it doesn't start when the older version can't be
      // opened, so the sink is aborted here.
      const older = await this.openSnapshot(olderVersion, options).catch(async (error: unknown) => {
        await sink.abort()
        throw error
      })
      const download = this.downloadFile(older, basePath, digest, byteLength, sink, options)
      return download.finally(() => this.#exchange.letGo(older.transferId))
    }
    if (!source) return this.downloadFile(handle, basePath, digest, byteLength, sink, options)
    await this.#fill(sink, digest, byteLength, async (hasher) => {
      // An empty file skips the loop and is still finished and committed.
      for (let offset = 0n; offset < byteLength; offset += BigInt(WORKSPACE_CHUNK_BYTES)) {
        options.signal?.throwIfAborted()
        const length = pieceLength(offset, byteLength)
        const piece = await source.read(offset, length)
        try {
          // Looked at again because the signal may have fired while the source was reading.
          options.signal?.throwIfAborted()
          if (piece.length !== length) throw new Error('Draft file changed during export')
          // Not wrapped in `#verify`: these bytes are local, so a mismatch fails the export and
          // leaves the connection alone.
          hasher.push(piece)
          await sink.write(offset, piece)
        } finally {
          // Wiped once `write` has settled, so a sink can't keep the array for later, and a source
          // must return bytes that it doesn't need again.
          piece.fill(0)
        }
        options.progress?.(offset + BigInt(length), byteLength)
      }
      hasher.finish()
    })
  }

  draft(snapshot: WorkspaceSnapshot, manifest: WorkspaceTree): FileDraft {
    return FileDraft.create(this.#codec, this.#exchange.binding, snapshot, manifest)
  }

  uploadFile(source: ContentSource, digest: Uint8Array, options?: UploadOptions): Promise<string> {
    return upload(this.#exchange, source, HostedUploadKind.FILE, digest, options)
  }

  async uploadTree(tree: Uint8Array, digest: Uint8Array, options?: UploadOptions): Promise<string> {
    // A tree that doesn't match its digest is refused before anything is sent. As the method is
    // async, that arrives as a rejection too.
    this.#codec.validateWorkspaceTree(tree, digest)
    return upload(this.#exchange, sourceOfBytes(tree), HostedUploadKind.TREE, digest, options)
  }

  publicationDigest(proposal: WorkspacePublicationProposal): Uint8Array {
    return publicationDigest(this.#exchange, proposal)
  }

  publish(proposal: WorkspacePublicationProposal, options?: PublishOptions): Promise<ReceiptResult> {
    return publish(this.#exchange, proposal, options)
  }

  /** What became of an earlier publication. */
  receipt(publisherId: string, commandId: string, options?: TransferOptions): Promise<ReceiptResult> {
    return recoverReceipt(this.#exchange, publisherId, commandId, options)
  }

  resolvePublication(
    publisherId: string,
    commandId: string,
    requestDigest: Uint8Array,
    options?: TransferOptions,
  ): Promise<PublicationResolution> {
    return resolvePublication(this.#exchange, publisherId, commandId, requestDigest, options)
  }

  closeTransfer(transferId: string): Promise<void> {
    // Handles from `openSnapshot` and `openCandidate` stay open after a successful call, so it is
    // up to the caller to give them back here.
    return this.#exchange.closeTransfer(transferId)
  }

  close(): void {
    this.#channel.close()
  }

  #checkSnapshot({ workspaceId }: WorkspaceSnapshot): void {
    if (workspaceId?.value !== this.#workspaceId) {
      this.#exchange.invalid('Workspace snapshot belongs to another project')
    }
  }

  /**
   * For checks of bytes that came from the home: a failure becomes a defect of the connection. The
   * error of the check is dropped in favour of `message`.
   */
  #verify(check: () => void, message: string): void {
    try {
      check()
    } catch {
      this.#exchange.invalid(message)
    }
  }

  /** Ends the sink, one way or the other. */
  async #fill(
    sink: ByteSink,
    digest: Uint8Array,
    byteLength: bigint,
    write: (hasher: ContentHasher) => Promise<void>,
  ): Promise<void> {
    const hasher = this.#codec.createWorkspaceContentHasher(digest, byteLength)
    try {
      await write(hasher)
      // Reached only when `write` is through, its digest check included. A commit that fails is
      // followed by an abort as well.
      await sink.commit()
    } catch (error) {
      await sink.abort().catch((abortFailure: unknown) => {
        // Carries both errors, so the cause of the failed download isn't hidden by that of the
        // failed abort.
        throw new AggregateError([error, abortFailure], 'A download failed, and so did its clean-up')
      })
      throw error
    } finally {
      hasher.free()
    }
  }
}
