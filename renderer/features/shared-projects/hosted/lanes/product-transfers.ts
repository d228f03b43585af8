import type { Sha256 } from '@quillstead/agent-protocol/common'
import type { HostedTransferChunk } from '@quillstead/agent-protocol/hosted_product_transfer'
import type { ContentHasher, HostedProjectCodec } from '@quillstead/project-codec/codec'
import { MAX_SNAPSHOT_BYTES } from '@quillstead/types/shared-project-limits'
import { throwIfReadAborted } from '../../../../shell/support/abortable-read.ts'
import type { ProductOperation, ProductRequests, ProductResult } from '../ports.ts'
import { FAILURE, SharedProjectError } from '../shared-errors.ts'

export interface TransferId {
  readonly value: string
}

/** The piece is overwritten once it has been taken. */
export type TakePiece = (offset: bigint, piece: Uint8Array) => void | Promise<void>

/** What the home has announced. */
interface AnnouncedBytes {
  byteLength: bigint
  digest: Sha256 | undefined
}

interface ProductTransferOptions {
  requests: ProductRequests
  codec: Pick<HostedProjectCodec, 'createWorkspaceContentHasher'>
  /** Throws once nobody may read any more. */
  ensureCurrent: () => void
  /** The home answered what can't be. */
  onDefect: (defect: Error) => void
}

/**
 * Reads what the home holds ready for this device, piece by piece. Signals are looked at between two requests: whatever
 * is open at the home then is known here, and can be closed.
 */
export class ProductTransfers {
  readonly #options: ProductTransferOptions

  constructor(options: ProductTransferOptions) {
    this.#options = options
  }

  async ask(operation: ProductOperation, signal?: AbortSignal, timeoutMs?: number): Promise<ProductResult> {
    const { requests, ensureCurrent } = this.#options
    ensureCurrent()
    throwIfReadAborted(signal)
    const result = await requests.request(operation, { timeoutMs })
    ensureCurrent()
    return result
  }

  /** Gives the pieces in their order. The home decides how long each is. */
  async readPieces(
    transferId: TransferId,
    { byteLength, digest }: AnnouncedBytes,
    take: TakePiece,
    signal?: AbortSignal,
  ): Promise<void> {
    const hasher = this.#createHasher({ byteLength, digest })
    try {
      for (let offset = 0n; offset < byteLength;) {
        const result = await this.ask({ case: 'read', value: { transferId, offset } }, signal)
        if (result.case !== 'chunk' || !isNext(result.value, transferId, offset, byteLength)) {
          throw this.invalid('Shared content chunk is not contiguous')
        }
        const { content } = result.value
        hasher.push(content)
        await take(offset, content)
        offset += BigInt(content.length)
        content.fill(0)
      }
      hasher.finish()
    } finally {
      hasher.free()
    }
  }

  async readBytes(transferId: TransferId, announced: AnnouncedBytes, signal?: AbortSignal): Promise<Uint8Array> {
    if (announced.byteLength > MAX_SNAPSHOT_BYTES) {
      throw new SharedProjectError(FAILURE.tooMuch, 'Shared snapshot exceeds its bound')
    }
    const bytes = new Uint8Array(Number(announced.byteLength))
    await this.readPieces(transferId, announced, (offset, piece) => bytes.set(piece, Number(offset)), signal)
    return bytes
  }

  /** Throws unless the bytes are those that the home has announced. */
  verify(bytes: Uint8Array, announced: AnnouncedBytes): void {
    const hasher = this.#createHasher(announced)
    try {
      hasher.push(bytes)
      hasher.finish()
    } finally {
      hasher.free()
    }
  }

  /** What can't be closed would stay open at the home, so it counts as a defect. */
  async close(transferId: TransferId): Promise<void> {
    try {
      const result = await this.ask({ case: 'close', value: { transferId } })
      if (result.case !== 'closed' || result.value.transferId?.value !== transferId.value) {
        throw new SharedProjectError(FAILURE.invalid, 'Shared close reply changed identity')
      }
    } catch (error) {
      this.#options.onDefect(error as Error)
    }
  }

  invalid(message: string): Error {
    const defect = new SharedProjectError(FAILURE.invalid, message)
    this.#options.onDefect(defect)
    return defect
  }

  #createHasher({ byteLength, digest }: AnnouncedBytes): ContentHasher {
    // Without a digest, no content is the right one.
    return this.#options.codec.createWorkspaceContentHasher(digest?.value ?? new Uint8Array(), byteLength)
  }
}

function isNext(chunk: HostedTransferChunk, transferId: TransferId, offset: bigint, byteLength: bigint): boolean {
  const isSame = chunk.transferId?.value === transferId.value && chunk.byteLength === byteLength
  return isSame && chunk.offset === offset && chunk.content.length > 0
}
