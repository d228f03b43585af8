import { nextTick, onBeforeUnmount, onMounted, type Ref, shallowRef, watch } from 'vue'

export interface CatalogueScroll {
  /** One application is shown in place of the list. */
  readonly detail: Readonly<Ref<boolean>>
  /** What the list is filtered by. */
  readonly filters: () => readonly unknown[]
  readonly loading: Readonly<Ref<boolean>>
  readonly error: Readonly<Ref<string>>
  readonly hasMore: Readonly<Ref<boolean>>
  loadMore(): unknown
}

/** So much below what is seen, the next page is loaded. */
const AHEAD_PX = 240

/** Loads a list page by page as the user scrolls, and brings them back to where they were. */
export function useCatalogueScrollLoader({ detail, filters, loading, error, hasMore, loadMore }: CatalogueScroll) {
  /** What scrolls. */
  const viewport = shallowRef<HTMLElement | null>(null)
  /** Stands behind what is loaded. */
  const sentinel = shallowRef<HTMLElement | null>(null)
  let isMounted = false
  let position = 0

  function check(): void {
    const mayLoad = isMounted && !detail.value && !loading.value && !error.value && hasMore.value
    if (!mayLoad || !viewport.value?.clientHeight || !sentinel.value) return
    const seen = viewport.value.getBoundingClientRect()
    const end = sentinel.value.getBoundingClientRect()
    if (end.top <= seen.bottom + AHEAD_PX && end.bottom >= seen.top) void loadMore()
  }

  let observer: IntersectionObserver | undefined
  function observe(): void {
    observer?.disconnect()
    if (!viewport.value || !sentinel.value) return
    observer = new IntersectionObserver(check, { root: viewport.value, rootMargin: `${AHEAD_PX}px 0px` })
    observer.observe(sentinel.value)
  }

  async function scrollTo(top: number): Promise<void> {
    await nextTick()
    if (viewport.value) viewport.value.scrollTop = top
  }

  watch([viewport, sentinel], observe, { flush: 'post' })
  watch([loading, hasMore], check, { flush: 'post' })
  watch(
    detail,
    async (isOpen) => {
      // The list is still there.
      if (isOpen) position = viewport.value?.scrollTop ?? 0
      await scrollTo(isOpen ? 0 : position)
      check()
    },
    { flush: 'sync' },
  )
  watch(filters, () => {
    position = 0
    void scrollTo(0)
  })
  onMounted(() => {
    isMounted = true
    check()
  })
  onBeforeUnmount(() => {
    isMounted = false
    observer?.disconnect()
  })

  return { viewport, sentinel, onScroll: check }
}
