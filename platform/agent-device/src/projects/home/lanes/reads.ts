import { createHash } from 'node:crypto'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { HomeRefusal, REFUSAL } from '../../contract.ts'
import type { SharedSnapshot, SnapshotReader } from '../snapshots.ts'
import { type Pieces, piecesOfBytes, piecesOfStream } from './pieces.ts'
import type { ProductAnswers } from './product-answers.ts'
import type { Visit } from './visit.ts'

/** Pages have 16 snapshots at once, each with contents being read. */
const MAX_TRANSFERS = 64

export interface ReadOptions {
  /** For readers whose end nobody hears of. */
  forgetsOldest?: boolean
}

interface Transfer extends Pieces {
  snapshot?: SharedSnapshot
}

/** Conversations and what is in them, in pieces. A snapshot stays as it is for as long as its reader has it open. */
export function readAnswers(
  visit: Visit,
  snapshots: SnapshotReader,
  { forgetsOldest = false }: ReadOptions = {},
): { answers: ProductAnswers; close(): void } {
  const { contextRevision } = visit.binding
  const transfers = new Map<string, Transfer>()

  function find(id: { value: string } | undefined): Transfer {
    const transfer = transfers.get(id?.value ?? '')
    if (!transfer) throw new HomeRefusal(REFUSAL.closed)
    return transfer
  }

  function open(id: { value: string } | undefined, transfer: () => Transfer): Transfer {
    if (!id || transfers.has(id.value)) throw new HomeRefusal(REFUSAL.invalid)
    if (transfers.size >= MAX_TRANSFERS) {
      if (!forgetsOldest) throw new HomeRefusal(REFUSAL.tooMuch)
      close(transfers.keys().next().value!)
    }
    const opened = transfer()
    transfers.set(id.value, opened)
    return opened
  }

  function close(id: string): void {
    transfers.get(id)?.close()
    transfers.delete(id)
  }

  /** What has changed since a snapshot that the reader still has, where that is less than all. */
  function deltaTo({ image }: SharedSnapshot, base: SharedSnapshot | undefined): Uint8Array | undefined {
    const delta = base && codec.makeHostedProductDelta(base.image, image)
    return delta && delta.length < image.length ? delta : undefined
  }

  return {
    answers: {
      openSnapshot({ conversationId, transferId, baseTransferId }) {
        visit.require()
        const id = visit.requireConversation(conversationId)
        const base = baseTransferId && find(baseTransferId).snapshot
        if (baseTransferId && base?.conversationId !== id) throw new HomeRefusal(REFUSAL.closed)
        const snapshot = snapshots.read(id)
        const delta = deltaTo(snapshot, base)
        open(transferId, () => ({ ...piecesOfBytes(delta ?? snapshot.image), snapshot }))
        return {
          case: 'snapshot',
          value: {
            transferId,
            cursor: snapshot.cursor,
            contextRevision,
            byteLength: BigInt(snapshot.image.length),
            encodedDigest: { value: snapshot.digest },
            snapshotId: snapshot.snapshotId,
            snapshotChecksum: snapshot.checksum,
            delta: delta && {
              baseEncodedDigest: { value: base!.digest },
              byteLength: BigInt(delta.length),
              encodedDigest: { value: createHash('sha256').update(delta).digest() },
            },
          },
        }
      },

      openContent({ snapshotTransferId, transferId, content: wanted }) {
        visit.require()
        const content = wanted && find(snapshotTransferId).snapshot?.content(wanted)
        if (!content) throw new HomeRefusal(REFUSAL.notAllowed)
        open(transferId, () => piecesOfStream(Number(content.contentRef.byteLength), content.stream))
        return { case: 'content', value: { transferId, content: content.contentRef } }
      },

      async read({ transferId, offset }) {
        visit.require()
        const { byteLength, read } = find(transferId)
        const content = await read(offset)
        return { case: 'chunk', value: { transferId, offset, byteLength: BigInt(byteLength), content } }
      },

      close({ transferId }) {
        close(transferId!.value)
        return { case: 'closed', value: { transferId } }
      },
    },

    close() {
      for (const transfer of transfers.values()) transfer.close()
      transfers.clear()
    },
  }
}
