import { nextTick, watch } from 'vue'
import type { TimelineScroll } from './scroll-state.ts'

export interface OlderHistoryOptions {
  hasOlder(): boolean
  loadingOlder(): boolean
  /** By which one sees that something has come. */
  firstRowId(): string | undefined
  isPositioning(): boolean
  load(): void
}

const LOAD_OLDER_THRESHOLD = 120

/** Asks for older history near the top. Call what it answers whenever the view may have come there. */
export function useOlderHistory({ scrollOffset }: TimelineScroll, options: OlderHistoryOptions) {
  /** Where the history began when it was asked for. A request that brought nothing isn't repeated at once. */
  let askedAt: string | undefined

  function requestOlder(): void {
    if (scrollOffset.value > LOAD_OLDER_THRESHOLD) {
      askedAt = undefined
      return
    }
    const firstRowId = options.firstRowId()
    if (options.isPositioning() || !options.hasOlder() || options.loadingOlder() || askedAt === firstRowId) return
    askedAt = firstRowId
    options.load()
  }

  // The window may be higher than all that has come, and nobody scrolls in one that isn't full.
  watch([options.loadingOlder, options.hasOlder], async ([isLoading]) => {
    if (isLoading) return
    await nextTick()
    requestOlder()
  })

  return requestOlder
}
