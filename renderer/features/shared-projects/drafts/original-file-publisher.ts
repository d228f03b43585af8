import { decodeStrict, sameBytes } from '@quillstead/agent-protocol/codec'
import { WorkspaceHomeBindingSchema } from '@quillstead/agent-protocol/hosted_project'
import {
  WorkspacePublicationOutcome,
  type WorkspacePublicationProposal,
} from '@quillstead/agent-protocol/hosted_workspace_publication'
import { WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import type { FileDraft } from '../hosted/drafts/file-draft.ts'
import { Turns } from '../../../shell/support/turns.ts'
import type {
  CandidateRead,
  PublicationResolution,
  ReceiptResult,
  SharedWorkspaceFiles,
  SnapshotRead,
} from '../hosted/files/shared-workspace-files.ts'
import { proposalOf } from '../hosted/files/workspace-receipts.ts'
import { SharedCommandJournal } from './shared-command-journal.ts'
import type { PublicationRecord } from './shared-command-records.ts'

export interface FilePort {
  /** The encoded `WorkspaceHomeBinding`. */
  readonly binding: Uint8Array
  readonly files: SharedWorkspaceFiles
}

export interface PublishDraftOptions {
  /** Counts until the publication is sent. What comes of it then is for `reconcile` or `resolve` to find out. */
  signal?: AbortSignal
  /** It is written down under this command, and brings so many contents. */
  begun?: (commandId: string, contents: number) => void
  /** Counts contents. */
  progress?: (done: number, total: number) => void
}

/** A draft that has met a conflict. Whoever asked for it closes it, and both transfers. */
export interface RecoveredDraft {
  draft: FileDraft
  baseline: SnapshotRead
  candidate: CandidateRead
}

/**
 * Publishes drafts of a project's files. Each publication is written down before anything is sent, and stays so until its
 * outcome is known: as long as one is open, no other begins.
 */
export class OriginalFilePublisher {
  readonly #files: SharedWorkspaceFiles
  readonly #binding: Uint8Array
  readonly #principalId: string
  readonly #contextRevision: string
  readonly #journal: SharedCommandJournal
  #isPublishing = false

  constructor({ files, binding }: FilePort, principalId: string, journal: SharedCommandJournal) {
    this.#files = files
    this.#binding = binding.slice()
    this.#principalId = principalId
    this.#contextRevision = String(decodeStrict(WorkspaceHomeBindingSchema, binding).contextRevision)
    this.#journal = journal
  }

  static async open(
    port: FilePort,
    principalId: string,
    origin: string,
    factory?: IDBFactory,
  ): Promise<OriginalFilePublisher> {
    const journal = await SharedCommandJournal.open(origin, principalId, Uint8Array.from(port.binding), factory)
    return new OriginalFilePublisher(port, principalId, journal)
  }

  /** The newest first. */
  async records(): Promise<PublicationRecord[]> {
    const records = await this.#journal.list()
    return records.filter((record): record is PublicationRecord => {
      if (record.kind === 'publish_workspace') return true
      record.canonicalCommand.fill(0)
      return false
    })
  }

  /** Those of which nobody knows yet what has become of them. */
  async pending(): Promise<PublicationRecord[]> {
    return keepOnly(await this.records(), ({ outcome }) => outcome === undefined)
  }

  async conflicts(): Promise<PublicationRecord[]> {
    return keepOnly(await this.records(), ({ outcome }) => outcome === 'conflict')
  }

  async publish(draft: FileDraft, options: PublishDraftOptions = {}): Promise<ReceiptResult> {
    if (this.#isPublishing) throw new Error('An original file publication is already being processed')
    this.#isPublishing = true
    try {
      return await this.#publish(draft, options)
    } finally {
      this.#isPublishing = false
    }
  }

  /** Reads what the home has made of a publication that it has accepted. */
  async reconcile(record: PublicationRecord): Promise<ReceiptResult> {
    const own = this.#check(record)
    return this.#accept(own, await this.#files.receipt(this.#principalId, own.commandId))
  }

  /** Finds out what became of a publication. One that hasn't arrived is stopped for good. */
  async resolve(record: PublicationRecord): Promise<PublicationResolution> {
    const own = this.#check(record)
    const resolution = await this.#files.resolvePublication(this.#principalId, own.commandId, own.requestDigest)
    if (resolution.kind === 'receipt') await this.#accept(own, resolution.result)
    else await this.#journal.forget(own.commandId)
    return resolution
  }

  /** Makes a draft again of what has met a conflict, over the version from which it came. */
  async recover(record: PublicationRecord, signal?: AbortSignal): Promise<RecoveredDraft> {
    const result = await this.reconcile(record)
    if (!hasConflict(result)) throw new Error('The original publication has no conflicting draft')
    const request = proposalOf(result)
    const files = this.#files
    let candidate: CandidateRead | undefined
    let baseline: SnapshotRead | undefined
    let draft: FileDraft | undefined
    try {
      candidate = await files.openCandidate(result, { signal })
      const tree = await files.manifest(candidate, { signal })
      baseline = await files.openSnapshot(request.base!, { signal })
      draft = files.draft(request.base!, await files.manifest(baseline, { signal }))
      const read = candidate
      draft.restoreCandidate(request, tree, ({ relativePath, node }) => {
        if (node.case !== 'file') throw new Error('Recovered source is not a file')
        return files.candidateFileSource(read, relativePath, node.value.byteLength)
      })
      return { draft, baseline, candidate }
    } catch (error) {
      draft?.close()
      for (const read of [candidate, baseline]) if (read) this.#letGo(read.transferId)
      throw error
    }
  }

  /** The files of the conflict stay at the home, but nobody here is told of them any more. */
  async forgetConflict(record: PublicationRecord): Promise<void> {
    const result = await this.reconcile(record)
    if (!hasConflict(result)) throw new Error('Original publication is not a conflict')
    await this.#journal.forget(record.commandId)
  }

  async #publish(draft: FileDraft, { signal, begun, progress }: PublishDraftOptions): Promise<ReceiptResult> {
    const { request, tree, digest, uploads } = draft.capture(this.#principalId)
    let record: PublicationRecord | undefined
    let treeUploadId: string | undefined
    let isSent = false
    try {
      if (!sameBytes(request.canonicalHomeBinding, this.#binding)) {
        throw new Error('File draft belongs to another Home context')
      }
      const pending = await this.pending()
      for (const { requestDigest } of pending) requestDigest.fill(0)
      if (pending.length > 0) throw new Error('Check the previous original file publication before publishing again')

      record = this.#recordOf(request)
      await this.#journal.remember(record)
      begun?.(record.commandId, uploads.length)
      await this.#upload(uploads, signal, progress)
      treeUploadId = await this.#files.uploadTree(tree, digest, { signal })
      if (signal?.aborted) throw signal.reason ?? new Error('File publication cancelled before dispatch')
      isSent = true
      return await this.#accept(record, await this.#files.publish(request))
    } catch (error) {
      if (record && !isSent) await this.#journal.forget(record.commandId)
      throw error
    } finally {
      if (treeUploadId) this.#letGo(treeUploadId)
      tree.fill(0)
      record?.requestDigest.fill(0)
    }
  }

  /** Small files are mostly waiting, so several go at once. A large one keeps the way busy by itself. */
  async #upload(
    uploads: readonly DraftUpload[],
    signal: AbortSignal | undefined,
    progress: PublishDraftOptions['progress'],
  ): Promise<void> {
    const stopping = new AbortController()
    const either = signal ? AbortSignal.any([signal, stopping.signal]) : stopping.signal
    let done = 0
    const bring = async ({ source, digest }: DraftUpload) => {
      this.#letGo(await this.#files.uploadFile(source, digest, { signal: either }))
      progress?.(++done, uploads.length)
    }
    const isSmall = ({ source }: DraftUpload) => source.byteLength <= WORKSPACE_CHUNK_BYTES
    const turns = new Turns(SMALL_FILES_AT_ONCE)
    const together = uploads.filter(isSmall).map((upload) => turns.take(() => bring(upload)))
    try {
      await Promise.all(together)
    } catch (error) {
      stopping.abort(error)
      await Promise.allSettled(together)
      throw error
    }
    for (const upload of uploads) if (!isSmall(upload)) await bring(upload)
  }

  #recordOf(request: WorkspacePublicationProposal): PublicationRecord {
    return {
      kind: 'publish_workspace',
      commandId: request.commandId!.value,
      contextRevision: this.#contextRevision,
      createdAt: Date.now(),
      requestDigest: Uint8Array.from(this.#files.publicationDigest(request)),
    }
  }

  /** Writes the outcome down. */
  async #accept(record: PublicationRecord, result: ReceiptResult): Promise<ReceiptResult> {
    this.#check(record)
    const { commandId, principalId, canonicalHomeBinding } = proposalOf(result)
    const digest = result.receipt.requestDigest?.value
    const isSame = commandId?.value === record.commandId && principalId?.value === this.#principalId
    if (
      !isSame ||
      !digest ||
      !sameBytes(digest, record.requestDigest) ||
      !sameBytes(canonicalHomeBinding, this.#binding)
    ) {
      throw new Error('File receipt belongs to another original command')
    }
    if (hasConflict(result)) await this.#journal.remember({ ...record, outcome: 'conflict' })
    else await this.#journal.forget(record.commandId)
    return result
  }

  /** Gives a copy: whoever has the record may overwrite it meanwhile. */
  #check(record: PublicationRecord): PublicationRecord {
    const { kind, commandId, contextRevision, requestDigest } = record
    const isDigest = requestDigest.length === 32 && requestDigest.some((byte) => byte !== 0)
    const isOwn = kind === 'publish_workspace' && contextRevision === this.#contextRevision
    if (!isOwn || !isDigest || !isCanonicalUuid(commandId)) {
      throw new Error('Original file publication identity changed')
    }
    return { ...record, requestDigest: requestDigest.slice() }
  }

  #letGo(transferId: string): void {
    this.#files.closeTransfer(transferId).catch(() => {})
  }
}

type DraftUpload = ReturnType<FileDraft['capture']>['uploads'][number]

/** With all that they ask for, they stay within what a connection takes. */
const SMALL_FILES_AT_ONCE = 8

function keepOnly(
  records: readonly PublicationRecord[],
  isWanted: (record: PublicationRecord) => boolean,
): PublicationRecord[] {
  return records.filter((record) => {
    if (!isWanted(record)) record.requestDigest.fill(0)
    return isWanted(record)
  })
}

function hasConflict({ receipt }: ReceiptResult): boolean {
  return receipt.outcome === WorkspacePublicationOutcome.CONFLICT
}
