/*
 * Opens the file archive of a project whose sharing is closed, and exports its files as one TAR.
 * Opening fetches the home binding, snapshot and tree, checks them against each other, and puts
 * them in a FileDraft that names the files from then on. An export walks that draft twice in the
 * same order: one walk asks for pieces ahead of time, the other takes the answers, checks them and
 * writes them. The two walks share a queue without labels, so their order and piece count must
 * agree. Closing ends a running export and bars further use.
 */
import { decodeStrict, sameEncoding } from '@quillstead/agent-protocol/codec'
import { ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import { WorkspaceHomeBindingSchema, WorkspaceSnapshotSchema } from '@quillstead/agent-protocol/hosted_project'
import type { WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import { HostedSharingPhase, type LocalHostedSharingReply } from '@quillstead/agent-protocol/local_hosted_sharing'
import { WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import { writeTarArchive } from '../../../shell/archive/tar-writer.ts'
import { FileDraft } from '../hosted/drafts/file-draft.ts'
import type { HostedProjectCodec } from '../hosted/hosted-codec-loader.ts'
import type { ByteSink } from '../hosted/ports.ts'
import { filesOf, type ReviewedFile } from './project-sharing-client.ts'
import { type SharingAction, sharingRequest, type SharingTransport } from './sharing-requests.ts'
import { SharingError } from './sharing-error-message.ts'

export interface ArchiveExportOptions {
  signal?: AbortSignal
  /** Counts entries. */
  progress?: (done: number, total: number) => void
}

type ArchiveRequest = (action: SharingAction) => Promise<LocalHostedSharingReply>

/** Reads the files that a project had when its sharing ended. */
export class RetainedArchiveReader {
  readonly #send: SharingTransport
  readonly #codec: HostedProjectCodec

  constructor(send: SharingTransport, codec: HostedProjectCodec) {
    this.#send = send
    this.#codec = codec
  }

  async open(workspaceId: string, operationId: string): Promise<RetainedArchive> {
    // The opened archive keeps this function for its later reads, so every piece passes the same
    // test as the first reply: same workspace, same operation, phase CLOSED. A reply without a
    // status fails too, since undefined equals neither id.
    const request = async (action: SharingAction) => {
      const reply = await this.#send(sharingRequest(workspaceId, operationId, action))
      const { status } = reply
      const isSame = status?.workspaceId?.value === workspaceId && status.operationId?.value === operationId
      ensureReply(isSame && status.phase === HostedSharingPhase.CLOSED)
      return reply
    }
    const { status, archive } = await request({ case: 'getArchive', value: {} })
    ensureReply(archive?.snapshot && archive.tree && status?.scope)
    const { canonicalHomeBinding, snapshot, tree } = archive
    this.#codec.validateWorkspaceHomeBinding(canonicalHomeBinding)
    const { scope } = decodeStrict(WorkspaceHomeBindingSchema, canonicalHomeBinding)
    ensureReply(scope?.workspaceId?.value === workspaceId)
    // The status and the binding each carry a scope. Comparing their encodings catches a binding
    // that names the right workspace but, say, another project.
    ensureReply(sameEncoding(ProjectWorkspaceScopeSchema, scope, status.scope))
    return new RetainedArchive(
      request,
      this.#codec,
      FileDraft.create(this.#codec, canonicalHomeBinding, snapshot, tree),
    )
  }
}

/**
 * Usable until close, after which listing and exporting throw. The draft passed in is closed along
 * with it.
 */
export class RetainedArchive {
  readonly #request: ArchiveRequest
  readonly #codec: HostedProjectCodec
  readonly #draft: FileDraft
  readonly #end = new AbortController()
  #isExporting = false

  constructor(request: ArchiveRequest, codec: HostedProjectCodec, draft: FileDraft) {
    this.#request = request
    this.#codec = codec
    this.#draft = draft
  }

  entries(): ReviewedFile[] {
    this.#ensureOpen()
    return filesOf({ entries: this.#draft.list() })
  }

  /** Writes all files as one TAR archive. */
  async export(destination: ByteSink, { signal, progress }: ArchiveExportOptions = {}): Promise<void> {
    this.#ensureOpen()
    // No await stands between this test and setting the flag, so two calls can't both get past it.
    // The second rejects and leaves the first running.
    if (this.#isExporting) throw new Error('OWNER_ARCHIVE_EXPORT_BUSY')
    this.#isExporting = true
    try {
      // Whichever signal aborts first gives the reason that the export fails with.
      const either = signal ? AbortSignal.any([signal, this.#end.signal]) : this.#end.signal
      const entries = this.#draft.list()
      const next = askAhead(this.#pieces(entries), PIECES_AT_ONCE)
      const write = (path: string, file: ByteSink) => this.#writeFile(path, file, next, either)
      await writeTarArchive(entries, write, destination, { signal: either, progress })
    } finally {
      this.#isExporting = false
    }
  }

  close(): void {
    // Aborting comes first and carries the error, so an export under way stops at its next check
    // with OWNER_ARCHIVE_CLOSED.
    this.#end.abort(new Error('OWNER_ARCHIVE_CLOSED'))
    this.#draft.close()
  }

  /** Asks for all files, in the order in which the archive takes them. */
  *#pieces(entries: readonly WorkspaceTreeEntry[]): Generator<() => Promise<LocalHostedSharingReply>> {
    const snapshot = this.#draft.baseline
    for (const { relativePath, node } of entries) {
      // Folders and links count as zero bytes and yield no question, and neither does an empty
      // file. The loop in #writeFile must make the same steps, or answers would reach the wrong
      // file.
      const byteLength = node.case === 'file' ? node.value.byteLength : 0n
      for (let offset = 0n; offset < byteLength; offset += BigInt(WORKSPACE_CHUNK_BYTES)) {
        // Yields a function rather than a promise, so nothing is sent until askAhead calls it.
        yield () => this.#request({ case: 'readArchiveFile', value: { snapshot, relativePath, offset } })
      }
    }
  }

  async #writeFile(
    relativePath: string,
    file: ByteSink,
    next: () => Promise<LocalHostedSharingReply>,
    signal: AbortSignal,
  ): Promise<void> {
    const snapshot = this.#draft.baseline
    const { node } = this.#draft.file(relativePath).entry
    ensureReply(node.case === 'file' && node.value.contentDigest)
    const { contentDigest, byteLength } = node.value
    const hasher = this.#codec.createWorkspaceContentHasher(contentDigest!.value, byteLength)
    try {
      for (let offset = 0n; offset < byteLength; offset += BigInt(WORKSPACE_CHUNK_BYTES)) {
        signal.throwIfAborted()
        const { status, archiveFile } = await next()
        signal.throwIfAborted()
        const missing = byteLength - offset
        // The last piece may be shorter. With pieces of 32768 bytes, a file of 100000 bytes is
        // read at 0, 32768, 65536 and 98304, and the last piece must have exactly 1696 bytes.
        const length = missing < WORKSPACE_CHUNK_BYTES ? Number(missing) : WORKSPACE_CHUNK_BYTES
        ensureReply(archiveFile?.snapshot && archiveFile.operationId?.value === status?.operationId?.value)
        ensureReply(sameEncoding(WorkspaceSnapshotSchema, archiveFile.snapshot, snapshot))
        ensureReply(archiveFile.relativePath === relativePath && archiveFile.offset === offset)
        ensureReply(archiveFile.data.length === length)
        hasher.push(archiveFile.data)
        await file.write(offset, archiveFile.data)
        // Wiped as soon as the write has resolved, so a sink that keeps the bytes must copy them
        // before that.
        archiveFile.data.fill(0)
      }
      // Must precede commit: if the hasher throws here, the file stays uncommitted.
      hasher.finish()
      await file.commit()
    } finally {
      hasher.free()
    }
  }

  #ensureOpen(): void {
    if (this.#end.signal.aborted) throw new Error('OWNER_ARCHIVE_CLOSED')
  }
}

const PIECES_AT_ONCE = 16

/** Asks ahead of whoever takes the answers, which come in the order of the questions. */
function askAhead<Answer>(questions: Iterator<() => Promise<Answer>>, atOnce: number): () => Promise<Answer> {
  const asked: Promise<Answer>[] = []
  return () => {
    // Tops the queue up before handing over its head. With 16 at once, the first call asks 16
    // questions and each later call asks one more, until the questions run out. At most 16 answers
    // are held here, and callers may take one per question.
    while (asked.length < atOnce) {
      const question = questions.next()
      if (question.done) break
      const answer = question.value()
      // Whoever takes it hears of a failure.
      answer.catch(() => {})
      asked.push(answer)
    }
    return asked.shift()!
  }
}

/**
 * Narrows the type for the code after it, so optional fields that were tested need no further
 * checks.
 */
function ensureReply(condition: unknown): asserts condition {
  if (!condition) throw new SharingError('archiveReplyInvalid')
}
