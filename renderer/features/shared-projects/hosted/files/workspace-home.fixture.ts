/*
 * Plays the home's side of workspace transfers in memory. A pipe from `connect` decodes each
 * request as it's sent, notes its kind, works out an answer, lets `tamper` change or drop it, and
 * delivers what is left in a microtask. Uploaded bytes become contents at `finish`, a proposal
 * among them becomes a receipt and perhaps a new version at `publish`, and whatever is opened is
 * remembered for the `read` requests that follow. All state belongs to the instance, so several
 * pipes of one home see the same versions, uploads and receipts.
 */
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { decodeStrict, sameEncoding } from '@quillstead/agent-protocol/codec'
import { type WorkspaceSnapshot, WorkspaceSnapshotSchema } from '@quillstead/agent-protocol/hosted_project'
import {
  WorkspacePublicationOutcome,
  WorkspacePublicationProposalSchema,
  WorkspacePublicationReceiptSchema,
} from '@quillstead/agent-protocol/hosted_workspace_publication'
import {
  type OpenWorkspaceRead,
  type WorkspacePublicationRef,
  WorkspaceTransferReplySchema,
  type WorkspaceTransferRequest,
  WorkspaceTransferRequestSchema,
} from '@quillstead/agent-protocol/hosted_workspace_transfer'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import type { RecordPipe } from '../ports.ts'
import { ScriptedPipe } from '../session/record-pipe.fixture.ts'
import { bytesOf, digestOf, type SampleFiles, type SampleVersion, sampleVersion } from './workspace.fixture.ts'

type Result = NonNullable<MessageInitShape<typeof WorkspaceTransferReplySchema>['result']>
type Operation = WorkspaceTransferRequest['operation']
type Case<Kind> = Extract<Operation, { case: Kind }>['value']

interface Upload {
  digest: Uint8Array
  bytes: Uint8Array
  /**
   * Where the last written piece ended, not a count of received bytes: 10 bytes written at offset
   * 20 give 30, whatever came before.
   */
  written: number
}

/** The files of a shared project, kept in memory by a home that can be made to lie. Newer versions win. For tests. */
export class SampleHome {
  readonly versions: WorkspaceSnapshot[] = []
  /** What was asked, in its order. */
  readonly asked: NonNullable<Operation['case']>[] = []
  /** Sees each answer first, and may give another one, or none. */
  tamper: (result: Result, operation: Operation) => Result | undefined = (result) => result
  /**
   * Trees, files and uploaded proposals, by the digest of their bytes. Equal contents share one
   * entry.
   */
  readonly #contents = new Map<string, Uint8Array>()
  /**
   * By transfer. `paths` leads from a file's path to its key in `#contents`.
   */
  readonly #reads = new Map<string, { whole: Uint8Array; paths: Map<string, string> }>()
  /**
   * By transfer. An upload stays here after `finish`, because `publish` finds its proposal through
   * the upload's identifier.
   */
  readonly #uploads = new Map<string, Upload>()
  /**
   * By publisher and command, so a repeated publication meets its first receipt again.
   */
  readonly #receipts = new Map<string, { receipt: Uint8Array; candidate: Uint8Array }>()
  /**
   * Publications that were resolved before they arrived. They're refused from then on.
   */
  readonly #refused = new Set<string>()

  constructor(files: SampleFiles) {
    this.publishFiles(files)
  }

  publishFiles(files: SampleFiles): SampleVersion {
    // Revisions count from 1, so revision n lies at index n - 1. The `versions` answer relies on
    // that.
    const version = sampleVersion(files, BigInt(this.versions.length + 1))
    // Reads of a snapshot look the tree up by the digest in that snapshot, so the joined entries
    // must have the same digest as the tree in `sampleVersion`.
    this.#keep(codec.joinWorkspaceTree(version.tree.entries.map((entry) => codec.encodeWorkspaceTreeEntry(entry))))
    for (const text of Object.values(files)) if (text !== null) this.#keep(bytesOf(text))
    this.versions.push(version.snapshot)
    return version
  }

  connect(): RecordPipe {
    const pipe = new ScriptedPipe()
    // Bound before the method is replaced, or the new one would call itself.
    const send = pipe.trySendRecord.bind(pipe)
    pipe.trySendRecord = (record) => {
      const { requestId, operation } = decodeStrict(WorkspaceTransferRequestSchema, record)
      this.asked.push(operation.case!)
      // The home's state has changed by the time `tamper` sees the answer. Withholding the answer
      // to `publish` therefore plays a lost reply: the receipt exists, and a repeated request
      // finds it.
      const result = this.tamper(this.#answer(operation), operation)
      const reply = create(WorkspaceTransferReplySchema, { requestId, result })
      // The microtask lets `trySendRecord` return before its reply arrives, as with a real
      // connection.
      if (result) queueMicrotask(() => pipe.deliver(toBinary(WorkspaceTransferReplySchema, reply)))
      return send(record)
    }
    return pipe
  }

  #answer({ case: kind, value }: Operation): Result {
    if (kind === 'head') return { case: 'head', value: this.versions.at(-1)! }
    if (kind === 'versions') {
      // Slicing from `afterRevision` starts with the next revision: after 2 with a limit of 3
      // gives indices 2 to 4, which are revisions 3 to 5.
      const next = this.versions.slice(Number(value.afterRevision), Number(value.afterRevision) + value.limit)
      return { case: 'events', value: { events: next.map((snapshot) => ({ snapshot })) } }
    }
    if (kind === 'openRead') return this.#open(value)
    if (kind === 'read') return this.#read(value)
    if (kind === 'close') return { case: 'closed', value: { transferId: value.transferId } }
    if (kind === 'beginUpload') return this.#begin(value)
    if (kind === 'write') {
      const upload = this.#uploads.get(value.transferId!.value)!
      upload.bytes.set(value.content, Number(value.offset))
      upload.written = Number(value.offset) + value.content.length
      return this.#progress(value.transferId!.value)
    }
    if (kind === 'finish') {
      const { digest, bytes } = this.#uploads.get(value.transferId!.value)!
      // The digest was only announced at `beginUpload` and is compared with the bytes here. Only
      // once they're kept does `#progress` report the upload as complete.
      if (keyOf(digestOf(bytes)) !== keyOf(digest)) return failure(1)
      this.#keep(bytes)
      return this.#progress(value.transferId!.value)
    }
    if (kind === 'publish') return this.#publish(value)
    return kind === 'resolvePublication' ? this.#resolve(value) : failure(1)
  }

  /**
   * A snapshot is found by its tree digest, other sources by publisher and command. The candidate
   * tree can be opened even if its publication ended in a conflict.
   */
  #open({ transferId, source }: OpenWorkspaceRead): Result {
    if (source.case === 'snapshot') return this.#opened(transferId!.value, this.#find(source.value.treeDigest!.value)!)
    const known = this.#receipts.get(nameOf(source.value!))
    if (!known) return failure(3)
    return this.#opened(transferId!.value, source.case === 'receipt' ? known.receipt : known.candidate)
  }

  #opened(transferId: string, whole: Uint8Array): Result {
    const paths = new Map<string, string>()
    // This byte decides whether the content is walked as a tree. Otherwise `paths` stays empty,
    // and only the content itself can be read.
    if (whole[2] === 0x12) {
      for (const { entry } of codec.readWorkspaceTree(whole)) {
        if (entry.node.case === 'file') paths.set(entry.relativePath, keyOf(entry.node.value.contentDigest!.value))
      }
    }
    this.#reads.set(transferId, { whole, paths })
    const value = { transferId: { value: transferId }, byteLength: BigInt(whole.length) }
    return { case: 'opened', value: { ...value, digest: { value: digestOf(whole) } } }
  }

  #read({ transferId, filePath, offset }: Case<'read'>): Result {
    const read = this.#reads.get(transferId!.value)
    // An empty path means the opened content itself, any other path a file of the opened tree.
    const bytes = filePath ? this.#contents.get(read?.paths.get(filePath) ?? '') : read?.whole
    if (!bytes) return failure(3)
    // The last piece is shorter than a chunk, while `byteLength` stays that of the whole.
    // `readPiece` checks both.
    const content = bytes.slice(Number(offset), Number(offset) + WORKSPACE_CHUNK_BYTES)
    return { case: 'chunk', value: { transferId, filePath, offset, byteLength: BigInt(bytes.length), content } }
  }

  #begin({ transferId, digest, byteLength }: Case<'beginUpload'>): Result {
    const id = transferId!.value
    const bytes = this.#find(digest!.value)
    // Known content counts as fully written, so its sender has nothing to send. A known identifier
    // keeps its bytes and position, which lets an interrupted upload go on.
    if (bytes) this.#uploads.set(id, { digest: digest!.value, bytes, written: bytes.length })
    else if (!this.#uploads.has(id)) {
      this.#uploads.set(id, { digest: digest!.value, bytes: new Uint8Array(Number(byteLength)), written: 0 })
    }
    return this.#progress(id)
  }

  #progress(id: string): Result {
    const { bytes, digest, written } = this.#uploads.get(id)!
    // Depends on the kept contents, not on `written`: with 5 of 5 bytes written it's still false
    // until `finish` has kept them.
    const complete = this.#find(digest) !== undefined
    const value = { transferId: { value: id }, byteLength: BigInt(bytes.length), written: BigInt(written), complete }
    return { case: 'progress', value }
  }

  #publish({ uploadId, receiptReadId }: Case<'publish'>): Result {
    const { bytes, digest } = this.#uploads.get(uploadId!.value)!
    const proposal = decodeStrict(WorkspacePublicationProposalSchema, bytes)
    const name = nameOf({ publisherId: proposal.principalId, commandId: proposal.commandId })
    if (this.#refused.has(name)) return failure(2)
    const candidate = this.#find(proposal.candidateTreeDigest!.value)
    if (!candidate) return failure(5)
    // A repeat makes no second version and gets the first receipt, even if the head has moved on
    // since.
    if (!this.#receipts.has(name)) {
      const head = this.versions.at(-1)!
      // Only a proposal based on the present head moves it, say from revision 3 to 4. Any other
      // gets a conflict.
      const isNewest = sameEncoding(WorkspaceSnapshotSchema, head, proposal.base!)
      if (isNewest) {
        const { workspaceId, headRevision } = head
        const treeDigest = proposal.candidateTreeDigest
        this.versions.push(
          create(WorkspaceSnapshotSchema, { workspaceId, headRevision: headRevision + 1n, treeDigest }),
        )
      }
      const { PUBLISHED, CONFLICT } = WorkspacePublicationOutcome
      // Built after the push, so `current` is the new version if it was published and the
      // unchanged head on a conflict.
      const receipt = create(WorkspacePublicationReceiptSchema, {
        canonicalRequest: bytes,
        requestDigest: { value: digest },
        outcome: isNewest ? PUBLISHED : CONFLICT,
        current: this.versions.at(-1),
      })
      this.#receipts.set(name, { receipt: toBinary(WorkspacePublicationReceiptSchema, receipt), candidate })
    }
    return this.#opened(receiptReadId!.value, this.#receipts.get(name)!.receipt)
  }

  #resolve({ publication, requestDigest, receiptReadId }: Case<'resolvePublication'>): Result {
    const known = this.#receipts.get(nameOf(publication!))
    if (known) return this.#opened(receiptReadId!.value, known.receipt)
    // Makes the answer final: should the publication still arrive, `#publish` refuses it.
    this.#refused.add(nameOf(publication!))
    return { case: 'publicationNotAccepted', value: { publication, requestDigest } }
  }

  #keep(content: Uint8Array): void {
    this.#contents.set(keyOf(digestOf(content)), content)
  }

  #find(digest: Uint8Array): Uint8Array | undefined {
    return this.#contents.get(keyOf(digest))
  }
}

/** Another answer of the same kind. */
export function changed(result: Result, fields: object): Result {
  // Merges one level deep, so a nested message such as `transferId` has to be given whole.
  return { ...result, value: { ...result.value, ...fields } } as Result
}

export function failure(code: number): Result {
  return { case: 'failure', value: { code } }
}

function keyOf(digest: Uint8Array): string {
  // A map compares arrays by identity, so the bytes 1, 2, 3 become the text "1,2,3".
  return digest.join()
}

function nameOf({ publisherId, commandId }: Pick<WorkspacePublicationRef, 'publisherId' | 'commandId'>): string {
  return `${publisherId?.value} ${commandId?.value}`
}
