/*
 * Opens conversations as snapshots at the home, checks them against their descriptors and keeps
 * the encoded images in memory, so that a refresh can arrive as a delta on one of them. Callers
 * get a bare read object, and a map leads from it to the descriptor, image, content list and
 * lifetime behind it. Contents are downloaded from the snapshot that the home has open, a limited
 * number at a time. A defect in what the home sends closes the whole history, and later reads fail
 * with that first reason.
 */
import { sameEncoding } from '@quillstead/agent-protocol/codec'
import { type ContentRef as ContentMessage, ContentRefSchema } from '@quillstead/agent-protocol/common'
import type { HostedSnapshot } from '@quillstead/agent-protocol/hosted_product_read'
import type { WorkspaceHomeBinding } from '@quillstead/agent-protocol/hosted_project'
import { contentRef } from '@quillstead/agent-runtime-product-client/page-scalars'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import type { ContentRef } from '@quillstead/types/product-record'
import type { ProductProjection } from '@quillstead/types/projection'
import { MAX_SNAPSHOT_BYTES } from '@quillstead/types/shared-project-limits'
import { throwIfReadAborted } from '../../../../shell/support/abortable-read.ts'
import { isSameDigest, projectionOf, readSnapshot, snapshotDefect } from './pinned-snapshot.ts'
import type { ByteSink, ProductRequests } from '../ports.ts'
import { ProductTransfers, type TakePiece, type TransferId } from '../lanes/product-transfers.ts'
import { FAILURE, SharedProjectError } from '../shared-errors.ts'
import { SharedHoldLifetime } from './shared-hold-lifetime.ts'
import { Turns } from '../../../../shell/support/turns.ts'

/**
 * Kept reads and those still being opened count together. With 14 kept and 2 opening, the next one
 * is refused.
 */
const MAX_READS = 16
const MAX_DOWNLOADS = 8
const MAX_IMAGES_BYTES = 256 * 1024 * 1024
/**
 * Covers only the buffers that `readContent` is filling. Bytes already handed to a caller no
 * longer count.
 */
const MAX_CONTENT_BYTES = 256 * 1024 * 1024
const OPEN_TIMEOUT_MS = 120_000

/** One conversation at one moment. Its contents can be read until it is closed. */
export interface SharedConversationRead {
  readonly snapshot: ProductProjection
  close(): void
}

export interface SharedHistoryOptions {
  requests: ProductRequests
  codec: Pick<HostedProjectCodec, 'createWorkspaceContentHasher' | 'applyHostedProductDelta'>
  /** Of the home whose conversations these are. */
  binding: WorkspaceHomeBinding
  /** Throws once nobody may read any more. */
  ensureCurrent: () => void
  /** The home answered what can't be, or the history was closed. */
  onClose: (reason: Error) => void
}

/**
 * What stands behind a read. Later deltas are applied to `image`, the encoded snapshot, so it has
 * to stay unchanged while the lifetime is held. Retained reads share image and contents with the
 * first one and differ in `lifetime`.
 */
interface PinnedRead {
  readonly descriptor: HostedSnapshot
  readonly image: Uint8Array
  readonly contents: readonly ContentMessage[]
  readonly lifetime: SharedHoldLifetime
}

/**
 * Conversations of a shared project, as snapshots that the home keeps for as long as somebody here looks at them. A newer
 * one comes as what has changed since.
 */
export class SharedProjectHistory {
  readonly #options: SharedHistoryOptions
  readonly #transfers: ProductTransfers
  readonly #reads = new Map<SharedConversationRead, PinnedRead>()
  readonly #downloads = new Turns(MAX_DOWNLOADS)
  #opening = 0
  #imageBytes = 0
  #contentBytes = 0
  #failure: Error | undefined

  constructor(options: SharedHistoryOptions) {
    const { requests, codec } = options
    this.#options = options
    this.#transfers = new ProductTransfers({
      requests,
      codec,
      ensureCurrent: () => this.#ensureCurrent(),
      onDefect: (defect) => this.close(defect),
    })
  }

  openConversation(conversationId: string, signal?: AbortSignal): Promise<SharedConversationRead> {
    return this.#countOpening(() => this.#open(conversationId, signal))
  }

  /** The same conversation as it is now. The read that was handed in stays as it is. */
  async refreshConversation(read: SharedConversationRead, signal?: AbortSignal): Promise<SharedConversationRead> {
    const base = this.#pinned(read)
    // Keeps the base image intact if the caller closes `read` while the delta is on its way.
    // Without the hold, the delta could be applied to a wiped image.
    const release = base.lifetime.hold()
    const conversationId = read.snapshot.conversation_id
    try {
      // The base still counts as a read, so with 16 kept a refresh is refused too. The second try
      // below runs inside the same count and takes no further place.
      return await this.#countOpening(async () => {
        try {
          return await this.#open(conversationId, signal, base)
        } catch (error) {
          // After `closed` the conversation is opened once more without a base. Other errors, and
          // whatever the second try throws, go to the caller.
          if (!(error instanceof SharedProjectError) || error.code !== FAILURE.closed) throw error
          return this.#open(conversationId, signal)
        }
      })
    } finally {
      await release()
    }
  }

  /** A second read of the same snapshot, which stays when the first one is closed. */
  retainConversation(read: SharedConversationRead): SharedConversationRead {
    const pinned = this.#pinned(read)
    this.#ensureRoom()
    // Closing the new read releases a hold on the old lifetime instead of disposing of the image
    // itself. The two can be closed in either order, and the image bytes are counted once.
    const lifetime = new SharedHoldLifetime(pinned.lifetime.hold())
    return this.#keep(read.snapshot, { ...pinned, lifetime })
  }

  /** Keeps the snapshot open at the home until it is released. */
  hold(read: SharedConversationRead): { descriptor: HostedSnapshot; release: () => Promise<void> } {
    const { descriptor, lifetime } = this.#pinned(read)
    return { descriptor, release: lifetime.hold() }
  }

  readContent(read: SharedConversationRead, wanted: ContentRef, signal?: AbortSignal): Promise<Uint8Array> {
    return this.#inTurn(read, async (pinned) => {
      const content = findContent(pinned, wanted)
      const length = Number(content.byteLength)
      // Checked only once the download has its turn, so contents that wait take up no budget. With
      // 250 MiB being filled, one of 10 MiB is refused.
      if (this.#contentBytes + length > MAX_CONTENT_BYTES) throw new SharedProjectError(FAILURE.tooMuch)
      this.#contentBytes += length
      const bytes = new Uint8Array(length)
      try {
        await this.#download(pinned, content, (offset, piece) => bytes.set(piece, Number(offset)), signal)
        return bytes
      } catch (error) {
        bytes.fill(0)
        throw error
      } finally {
        this.#contentBytes -= length
      }
    })
  }

  /** Commits the sink once the whole content is there, else aborts it. */
  async downloadContent(
    read: SharedConversationRead,
    wanted: ContentRef,
    sink: ByteSink,
    signal?: AbortSignal,
  ): Promise<void> {
    const write = (offset: bigint, piece: Uint8Array) => sink.write(offset, piece)
    try {
      await this.#inTurn(read, (pinned) => this.#download(pinned, findContent(pinned, wanted), write, signal))
      // An abort that comes after the last piece must still keep the sink from being committed.
      throwIfReadAborted(signal)
      await sink.commit()
    } catch (error) {
      await sink.abort().catch((failure: unknown) => {
        throw new AggregateError([error, failure], 'A shared content was neither saved nor taken back')
      })
      throw error
    }
  }

  close(reason: Error = new Error('Project history closed')): void {
    if (this.#failure) return
    // Set first, because `dispose` looks at it: a closed history sends no more close requests. It
    // also makes a second call return at once, so `onClose` runs once, with the first reason.
    this.#failure = reason
    for (const { image, lifetime } of this.#reads.values()) {
      // Wiped right away, without waiting for holds that are still out.
      image.fill(0)
      void lifetime.close()
    }
    this.#reads.clear()
    this.#options.onClose(reason)
  }

  async #open(conversationId: string, signal?: AbortSignal, base?: PinnedRead): Promise<SharedConversationRead> {
    const transferId = { value: crypto.randomUUID() }
    const descriptor = await this.#openSnapshot(conversationId, transferId, signal, base)
    const length = Number(descriptor.byteLength)
    let image: Uint8Array | undefined
    // Reserved before the check, so the sum includes this image and `dispose` can take it back
    // whatever happens. With 250 MiB held, 10 MiB more make 260 and are refused, and the sum
    // returns to 250.
    this.#imageBytes += length
    const dispose = async () => {
      image?.fill(0)
      this.#imageBytes -= length
      if (!this.#failure) await this.#transfers.close(transferId)
    }
    try {
      if (length > MAX_SNAPSHOT_BYTES || this.#imageBytes > MAX_IMAGES_BYTES) {
        throw new SharedProjectError(FAILURE.tooMuch)
      }
      image = await this.#readImage(transferId, descriptor, signal, base)
      const snapshot = readSnapshot(image, descriptor, this.#options.binding)
      if (!snapshot) throw this.#transfers.invalid('Shared snapshot identity does not match its transfer')
      const projection = await projectionOf(snapshot, descriptor)
      // The history may have been closed during the awaits above. The read would then go into a
      // map that `close` has already emptied, and its image would miss the wiping there.
      this.#ensureCurrent()
      const lifetime = new SharedHoldLifetime(dispose)
      return this.#keep(projection, { descriptor, image, contents: snapshot.contentManifest, lifetime })
    } catch (error) {
      await dispose()
      throw error
    }
  }

  async #openSnapshot(
    conversationId: string,
    transferId: TransferId,
    signal?: AbortSignal,
    base?: PinnedRead,
  ): Promise<HostedSnapshot> {
    // The home knows the base by the transfer that opened it. When none is named, `#readImage`
    // refuses a delta.
    const baseTransferId = base?.descriptor.transferId
    const value = { conversationId: { value: conversationId }, transferId, baseTransferId }
    const result = await this.#transfers.ask({ case: 'openSnapshot', value }, signal, OPEN_TIMEOUT_MS)
    if (result.case !== 'snapshot' || result.value.transferId?.value !== transferId.value) {
      throw this.#transfers.invalid('Expected original shared snapshot')
    }
    const defect = snapshotDefect(result.value, conversationId, this.#options.binding, base?.descriptor)
    if (defect) throw this.#transfers.invalid(defect)
    return result.value
  }

  async #readImage(
    transferId: TransferId,
    { delta, byteLength, encodedDigest: digest }: HostedSnapshot,
    signal?: AbortSignal,
    base?: PinnedRead,
  ): Promise<Uint8Array> {
    if (!delta) return this.#transfers.readBytes(transferId, { byteLength, digest }, signal)
    // A delta fits only the exact bytes it was made from, so its base digest has to be that of the
    // image at hand.
    if (!base || !isSameDigest(delta.baseEncodedDigest, base.descriptor.encodedDigest)) {
      throw this.#transfers.invalid('Shared projection delta uses another base')
    }
    const announced = { byteLength: delta.byteLength, digest: delta.encodedDigest }
    const changes = await this.#transfers.readBytes(transferId, announced, signal)
    const image = this.#options.codec.applyHostedProductDelta(base.image, changes)
    changes.fill(0)
    // The length and digest given to `readBytes` were those of the delta. The image made from it
    // still has to match what the descriptor announces for the whole.
    this.#transfers.verify(image, { byteLength, digest })
    return image
  }

  /** Screens want a hundred contents at once, which is more than the home has open for anybody. */
  async #inTurn<Result>(read: SharedConversationRead, work: (pinned: PinnedRead) => Promise<Result>): Promise<Result> {
    const pinned = this.#pinned(read)
    // Those that wait still find it there when the read is closed meanwhile.
    const release = pinned.lifetime.hold()
    try {
      return await this.#downloads.take(() => work(pinned))
    } finally {
      await release()
    }
  }

  async #download(pinned: PinnedRead, content: ContentMessage, take: TakePiece, signal?: AbortSignal): Promise<void> {
    const transferId = { value: crypto.randomUUID() }
    const value = { snapshotTransferId: pinned.descriptor.transferId, transferId, content }
    const result = await this.#transfers.ask({ case: 'openContent', value }, signal)
    const opened = result.case === 'content' ? result.value : undefined
    // The answer has to name the same content, compared in encoded form, and the id made for this
    // request, before any piece is passed on.
    const isWanted = opened?.content && sameEncoding(ContentRefSchema, opened.content, content)
    if (!isWanted || opened.transferId?.value !== transferId.value) {
      throw this.#transfers.invalid('Shared content identity changed')
    }
    try {
      const announced = { byteLength: content.byteLength, digest: content.sha256 }
      await this.#transfers.readPieces(transferId, announced, take, signal)
    } finally {
      if (!this.#failure) await this.#transfers.close(transferId)
    }
  }

  #keep(snapshot: ProductProjection, pinned: PinnedRead): SharedConversationRead {
    // The object itself is the key in `#reads`, so a copy with the same fields counts as closed.
    const read = {
      snapshot,
      close: () => {
        // `delete` is true only the first time, so closing twice, or after the history has closed,
        // does nothing.
        if (this.#reads.delete(read)) void pinned.lifetime.close()
      },
    }
    this.#reads.set(read, pinned)
    return read
  }

  #pinned(read: SharedConversationRead): PinnedRead {
    // Comes first so that a closed history reports its own reason.
    this.#ensureCurrent()
    const pinned = this.#reads.get(read)
    if (!pinned) throw new SharedProjectError(FAILURE.closed, 'Shared snapshot is closed')
    return pinned
  }

  #ensureRoom(): void {
    if (this.#reads.size + this.#opening >= MAX_READS) throw new SharedProjectError(FAILURE.tooMuch)
  }

  async #countOpening<Result>(open: () => Promise<Result>): Promise<Result> {
    this.#ensureCurrent()
    this.#ensureRoom()
    // Nothing is awaited between the check and this line, so two calls can't both take the last
    // place.
    this.#opening++
    try {
      return await open()
    } finally {
      this.#opening--
    }
  }

  #ensureCurrent(): void {
    if (this.#failure) throw this.#failure
    this.#options.ensureCurrent()
  }
}

/**
 * Finds the snapshot's own entry for a content. All four fields must agree, so a known id with
 * another digest, type or length is refused. The entry, not the caller's reference, is what the
 * home is asked for.
 */
function findContent({ contents }: PinnedRead, wanted: ContentRef): ContentMessage {
  const content = contents.find((candidate) => {
    const { content_id, media_type, byte_length, sha256 } = contentRef(candidate)
    const isSame = content_id === wanted.content_id && sha256 === wanted.sha256
    return isSame && media_type === wanted.media_type && byte_length === wanted.byte_length
  })
  if (!content) throw new SharedProjectError(FAILURE.notAllowed)
  return content
}
