import { onScopeDispose, type Ref, shallowReactive, shallowRef, watch } from 'vue'
import { messageOf } from '../../shell/diagnostics/thrown-values.ts'
import type { PresentationPageSource } from '../model/presentation-record.ts'
import { createPresentationPageLoader, type PageLease, type PresentationPageLoader } from './page-loader.ts'

export interface SlideThumbnail {
  lease: PageLease
  status: ThumbnailStatus
  url?: string
}

export type ThumbnailStatus = 'loading' | 'ready' | 'failed'

/** The pictures of one stage: that of the chosen slide, and those of the slides in view on the rail. */
export function usePresentationPages(
  source: () => PresentationPageSource | undefined,
  selected: Ref<number>,
  isPlaying: Ref<boolean>,
  slideCount: () => number,
) {
  const loader = shallowRef<PresentationPageLoader>()
  const pageUrl = shallowRef('')
  const pageLoading = shallowRef(false)
  /** For the user. */
  const pageError = shallowRef('')
  /** Counts up to have the page read again. */
  const reloadPage = shallowRef(0)
  const thumbnails = shallowReactive(new Map<number, SlideThumbnail>())
  const visibleIndices = shallowRef<readonly number[]>([])
  let shownPage: PageLease | undefined
  let generation = 0

  function leavePage(): void {
    shownPage?.release()
    shownPage = undefined
  }

  function close(): void {
    generation += 1
    leavePage()
    loader.value?.dispose()
    thumbnails.clear()
  }

  async function showPage(): Promise<void> {
    generation += 1
    const current = generation
    pageUrl.value = ''
    pageError.value = ''
    pageLoading.value = loader.value !== undefined && !isPlaying.value
    if (isPlaying.value) leavePage()
    if (!loader.value || isPlaying.value) return
    try {
      const next = loader.value.acquire(selected.value, 'stage')
      // A page that stays is kept.
      leavePage()
      shownPage = next
      const url = await next.url
      if (current === generation) pageUrl.value = url
    } catch (error) {
      if (current === generation) pageError.value = messageOf(error)
    }
    if (current === generation) pageLoading.value = false
  }

  function takeThumbnail(index: number): void {
    const current = loader.value
    if (!current) return
    let lease: PageLease
    try {
      lease = current.acquire(index)
    } catch {
      // The source has ended, and with it everything that shows.
      return
    }
    const settle = (thumbnail: SlideThumbnail): void => {
      if (thumbnails.get(index)?.lease === lease) thumbnails.set(index, thumbnail)
    }
    thumbnails.set(index, { lease, status: 'loading' })
    lease.url.then(
      (url) => settle({ lease, status: 'ready', url }),
      () => {
        lease.release()
        settle({ lease, status: 'failed' })
      },
    )
  }

  watch(
    source,
    (next) => {
      close()
      pageUrl.value = ''
      isPlaying.value = false
      loader.value = next && createPresentationPageLoader(next)
    },
    { immediate: true, flush: 'sync' },
  )
  watch([loader, selected, reloadPage, isPlaying], showPage, { immediate: true })
  watch(
    [loader, visibleIndices, slideCount],
    () => {
      const wanted = new Set(visibleIndices.value.filter((index) => index >= 0 && index < slideCount()))
      for (const [index, { lease }] of thumbnails) {
        if (wanted.has(index)) continue
        thumbnails.delete(index)
        lease.release()
      }
      for (const index of wanted) if (!thumbnails.has(index)) takeThumbnail(index)
    },
    { immediate: true },
  )
  onScopeDispose(close)

  return {
    pageUrl,
    pageLoading,
    pageError,
    reloadPage,
    thumbnails,
    visibleIndices,
    retryThumbnail(index: number): void {
      if (thumbnails.get(index)?.status === 'failed') takeThumbnail(index)
    },
  }
}
