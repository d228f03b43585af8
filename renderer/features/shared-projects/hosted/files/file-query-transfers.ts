/*
 * Reads an answer in three stages: an opening question that announces length and digest, a run of
 * questions for consecutive pieces, and a close that is sent however the read ends. Each read has
 * a transfer id of its own, and its pieces are asked for one at a time. Reads share the turns they
 * wait for and a count of held bytes, which covers the announced length of those in progress.
 */
import { sameBytes } from '@quillstead/agent-protocol/codec'
import type { HostedFileQueryChunk } from '@quillstead/agent-protocol/hosted_file_query'
import { FileQueryProtocolError } from '@quillstead/agent-runtime-product-client/page'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import { WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import { throwIfReadAborted } from '../../../../shell/support/abortable-read.ts'
import type { FileQueryChannel, FileQueryOperation, FileQueryResult } from './file-query-channel.ts'
import type { RequestOptions } from '../ports.ts'
import { Turns } from '../../../../shell/support/turns.ts'

const MIB = 1024 * 1024
const MAX_TRANSFERS = 16
const MAX_ANSWER_BYTES = 2 * MIB
const MAX_CONTENT_BYTES = 264 * MIB
/**
 * Unlike a missing turn, missing room here is an error and not a wait: two contents of 264 MiB
 * would make 528, so the second is refused while the first is being read.
 */
const MAX_HELD_BYTES = 512 * MIB
const OPEN_TIMEOUT_MS = 120_000

export interface FileTransferOptions {
  channel: Pick<FileQueryChannel, 'request'>
  codec: Pick<HostedProjectCodec, 'createWorkspaceContentHasher'>
  /** Throws once nobody may read any more. */
  ensureCurrent: () => void
}

/** What a content must be, where that is known before it comes. */
export interface ExpectedContent {
  byteLength: number
  sha256: Uint8Array
}

/** Reads the answers to file queries, piece by piece. A wrong one ends its own query alone. */
export class FileQueryTransfers {
  readonly #options: FileTransferOptions
  readonly #turns = new Turns(MAX_TRANSFERS)
  #heldBytes = 0

  constructor(options: FileTransferOptions) {
    this.#options = options
  }

  /** Previews ask for many files at once. Those that find no room wait for it. */
  read(operation: FileQueryOperation, signal?: AbortSignal, expected?: ExpectedContent): Promise<Uint8Array> {
    return this.#turns.take(() => this.#read(operation, signal, expected))
  }

  async #read(operation: FileQueryOperation, signal?: AbortSignal, expected?: ExpectedContent): Promise<Uint8Array> {
    const transferId = crypto.randomUUID()
    // Stays zero until the bytes have been counted, so that a read refused earlier gives back
    // nothing it never took.
    let held = 0
    try {
      const opened = await this.#ask(transferId, operation, { signal, timeoutMs: OPEN_TIMEOUT_MS })
      ensure(opened.case === 'opened' && opened.value.transferId?.value === transferId)
      // Beyond 2^53 this conversion loses precision, but such a length is far above either limit
      // and is refused below.
      const length = Number(opened.value.byteLength)
      const digest = opened.value.sha256?.value
      ensure(digest?.length === 32 && length <= (expected ? MAX_CONTENT_BYTES : MAX_ANSWER_BYTES))
      ensure(!expected || (length === expected.byteLength && sameBytes(digest, expected.sha256)))
      // Nothing is awaited between this check and the addition, so two reads can't both claim the
      // same room.
      ensure(this.#heldBytes + length <= MAX_HELD_BYTES)
      this.#heldBytes += length
      held = length
      // The await matters: without it the finally block would give back the bytes and close the
      // transfer while pieces were still being read.
      return await this.#readPieces(transferId, length, digest, signal)
    } finally {
      this.#heldBytes -= held
      // The home lets go of it by itself if this doesn't arrive.
      const close = { transferId, operation: { case: 'close' as const, value: true } }
      // Sent without the caller's signal, since an aborted read has to be closed as well, and not
      // awaited, so that it delays nobody.
      void this.#options.channel.request(close).catch(() => {})
    }
  }

  async #readPieces(transferId: string, length: number, digest: Uint8Array, signal?: AbortSignal): Promise<Uint8Array> {
    const bytes = new Uint8Array(length)
    const hasher = this.#options.codec.createWorkspaceContentHasher(digest, BigInt(length))
    try {
      // An empty answer asks for no piece and goes straight to finish. Otherwise the offset moves
      // by what actually came, and isNext refuses empty pieces, so each round makes progress.
      for (let offset = 0; offset < length;) {
        const operation = { case: 'chunkOffset' as const, value: BigInt(offset) }
        const result = await this.#ask(transferId, operation, { signal })
        ensure(result.case === 'chunk' && isNext(result.value, transferId, offset, length))
        const { content } = result.value
        hasher.push(content)
        bytes.set(content, offset)
        offset += content.length
      }
      hasher.finish()
      return bytes
    } catch (error) {
      // The caller never gets a partly filled array; what had arrived is wiped before the error
      // goes on.
      bytes.fill(0)
      throw error
    } finally {
      hasher.free()
    }
  }

  async #ask(transferId: string, operation: FileQueryOperation, options: RequestOptions): Promise<FileQueryResult> {
    const { channel, ensureCurrent } = this.#options
    ensureCurrent()
    const result = await channel.request({ transferId, operation }, options)
    // Asked again because the right to read may have ended during the wait; an answer that comes
    // too late is dropped.
    ensureCurrent()
    throwIfReadAborted(options.signal)
    return result
  }
}

function isNext(chunk: HostedFileQueryChunk, transferId: string, offset: number, length: number): boolean {
  const size = chunk.content.length
  // Pieces may be shorter than the limit but mustn't run past the end: at offset 65,536 of 90,000
  // at most 24,464 bytes fit. Otherwise bytes.set would throw a RangeError.
  const fits = size > 0 && size <= WORKSPACE_CHUNK_BYTES && offset + size <= length
  return fits && chunk.transferId?.value === transferId && chunk.offset === BigInt(offset)
}

function ensure(condition: unknown): asserts condition {
  if (!condition) throw new FileQueryProtocolError()
}
