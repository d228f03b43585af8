/*
 * Shares the read of a page among its leases and lets at most three reads run at once. Acquiring
 * puts an entry into the map and pump starts what may run, and a read that ends calls pump again
 * for the next one. The stage gets the address of the full picture, thumbnails a small one that is
 * drawn once per entry. When the last lease is released or the lifetime of the source ends, the
 * entry is dropped, its read is aborted and its address revoked.
 */
import { ArtifactFailure } from '../model/artifact-failure.ts'
import type { PresentationPageSource } from '../model/presentation-record.ts'
import { drawSlideThumbnail } from './slide-thumbnail.ts'

/** Reads pictures of slides as they are wanted, and forgets them when nobody does any more. */
export interface PresentationPageLoader {
  acquire(index: number, use?: PageUse): PageLease
  dispose(): void
}

/** What shows large comes first. A thumbnail is small itself. */
export type PageUse = 'thumbnail' | 'stage'

export interface PageLease {
  /** The address of the picture, valid until the lease is released. */
  url: Promise<string>
  release(): void
}

export interface AddressMaker {
  create(content: Blob): string
  revoke(url: string): void
  /** Of the same picture in small, valid for good. */
  createSmall(content: Blob): Promise<string>
}

const MAX_READS = 3

export function createPresentationPageLoader(
  source: Pick<PresentationPageSource, 'lifetime' | 'readPage'>,
  addresses: AddressMaker = {
    create: (blob) => URL.createObjectURL(blob),
    revoke: (url) => URL.revokeObjectURL(url),
    createSmall: drawSlideThumbnail,
  },
): PresentationPageLoader {
  /** In the order in which they were wanted. */
  const entries = new Map<number, PageEntry>()
  let running = 0
  let isClosed = false

  function pump(): void {
    while (!isClosed && running < MAX_READS) {
      // A Map keeps the place of a key that is set again, so a page that is acquired twice doesn't
      // lose its turn.
      const waiting = [...entries.values()].filter(({ isStarted }) => !isStarted)
      const next = waiting.find(({ isForStage }) => isForStage) ?? waiting[0]
      if (!next) return
      void read(next)
    }
  }

  async function read(entry: PageEntry): Promise<void> {
    const { index, controller } = entry
    // Marked before the first await, because the loop in pump goes on as soon as this function
    // waits and would otherwise pick the same entry again.
    entry.isStarted = true
    running += 1
    try {
      const picture = await source.readPage(index, controller.signal)
      // A read may succeed although it was aborted. The entry has been dropped by then, so nobody
      // would revoke an address made now.
      if (controller.signal.aborted) return
      const content = new Blob([picture], { type: 'image/png' })
      entry.url = addresses.create(content)
      entry.resolve({ url: entry.url, content })
    } catch (error) {
      // The next one who wants it has it read again.
      if (entries.get(index) === entry) entries.delete(index)
      // Does nothing after drop, which has already rejected the promise.
      entry.reject(error)
    } finally {
      running -= 1
      pump()
    }
  }

  function drop(entry: PageEntry): void {
    entry.controller.abort()
    entry.reject(new DOMException('PPT preview page released', 'AbortError'))
    if (entry.url !== undefined) addresses.revoke(entry.url)
    entry.url = undefined
    // An entry whose read failed has left the map before, and a newer one for the same page may
    // have taken its place.
    if (entries.get(entry.index) === entry) entries.delete(entry.index)
  }

  function dispose(): void {
    if (isClosed) return
    isClosed = true
    source.lifetime?.removeEventListener('abort', dispose)
    for (const entry of entries.values()) drop(entry)
  }

  source.lifetime?.addEventListener('abort', dispose, { once: true })
  if (source.lifetime?.aborted) dispose()

  return {
    acquire(index, use = 'thumbnail') {
      if (isClosed) throw new Error('PPT preview is closed')
      if (!Number.isInteger(index) || index < 0) throw new ArtifactFailure('pageIndex')
      const entry = entries.get(index) ?? createEntry(index)
      entries.set(index, entry)
      // A page that already waits as a thumbnail moves ahead of the others this way, without a
      // second read.
      if (use === 'stage') entry.isForStage = true
      entry.owners += 1
      pump()
      const url = entry.promise.then((page) =>
        use === 'stage' ? page.url : (entry.smallUrl ??= addresses.createSmall(page.content)),
      )
      // Nobody may be waiting any more.
      url.catch(() => {})
      let isReleased = false
      return {
        url,
        release() {
          // Releasing twice would otherwise take away the share of another lease and revoke a
          // picture that is still shown.
          if (isReleased) return
          isReleased = true
          entry.owners -= 1
          if (isClosed || entry.owners > 0) return
          drop(entry)
          pump()
        },
      }
    },
    dispose,
  }
}

interface PageEntry extends PromiseWithResolvers<{ url: string; content: Blob }> {
  index: number
  isForStage: boolean
  owners: number
  isStarted: boolean
  controller: AbortController
  url: string | undefined
  smallUrl: Promise<string> | undefined
}

function createEntry(index: number): PageEntry {
  return {
    ...Promise.withResolvers(),
    index,
    isForStage: false,
    owners: 0,
    isStarted: false,
    controller: new AbortController(),
    url: undefined,
    smallUrl: undefined,
  }
}
