import { sha256Hex } from '@quillstead/types/digests'
import type { ContentRef } from '@quillstead/types/product-record'

const MAX_BATCH_ITEMS = 512
const MAX_BATCH_BYTES = 24 * 1024 * 1024

/** In their order. An item that is too large for any batch has one to itself. */
export function planContentBatches<Item extends { reference: ContentRef }>(items: readonly Item[]): Item[][] {
  const batches: Item[][] = []
  let batch: Item[] = []
  let bytes = 0
  for (const item of items) {
    const length = Number(item.reference.byte_length)
    if (!batches.length || batch.length === MAX_BATCH_ITEMS || bytes + length > MAX_BATCH_BYTES) {
      batch = []
      bytes = 0
      batches.push(batch)
    }
    batch.push(item)
    bytes += length
  }
  return batches
}

/** Works on so many items at a time. One that fails ends only its own row; its failure is told at the end. */
export async function runWithConcurrency<Item>(
  items: readonly Item[],
  limit: number,
  work: (item: Item) => Promise<void>,
): Promise<void> {
  const queue = items.values()
  const workers = Array.from({ length: Math.min(limit, items.length) }, async () => {
    // All of them take from the same queue, which none may close.
    for (let next = queue.next(); !next.done; next = queue.next()) await work(next.value)
  })
  const outcomes = await Promise.allSettled(workers)
  const failed = outcomes.find(({ status }) => status === 'rejected')
  if (failed) throw (failed as PromiseRejectedResult).reason
}

/** Takes apart a reply with many contents: each behind its length, in the order in which they were asked for. */
export async function readContentBatch(frame: Uint8Array, references: readonly ContentRef[]): Promise<Uint8Array[]> {
  const view = new DataView(frame.buffer, frame.byteOffset, frame.byteLength)
  const contents: Uint8Array[] = []
  let offset = 0
  for (const reference of references) {
    if (offset + 8 > frame.length) throw new Error('Agent Runtime content batch frame is truncated')
    const length = Number(view.getBigUint64(offset, true))
    const start = offset + 8
    offset = start + length
    if (length !== Number(reference.byte_length) || offset > frame.length) {
      throw new Error('Agent Runtime content batch length verification failed')
    }
    const bytes = frame.slice(start, offset)
    if ((await sha256Hex(bytes)) !== reference.sha256) {
      throw new Error('Agent Runtime content batch hash verification failed')
    }
    contents.push(bytes)
  }
  if (offset !== frame.length) throw new Error('Agent Runtime content batch frame has trailing bytes')
  return contents
}
