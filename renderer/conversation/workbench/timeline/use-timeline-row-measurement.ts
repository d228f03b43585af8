import { onMounted, onScopeDispose, onUpdated, watch, type ObjectDirective } from 'vue'
import type { ReadingLine } from './reading-line.ts'
import type { TimelineScroll } from './scroll-state.ts'

/**
 * Measures the rows that are mounted. Whatever changes their heights is taken up before it is drawn, so no row ever lies
 * over another one, and the view stays where it is.
 */
export function useTimelineRowMeasurement(scroll: TimelineScroll, readingLine: ReadingLine) {
  const { viewport, metrics } = scroll
  const rowElements = new Map<string, HTMLElement>()
  /** Mounted since the last render. */
  const fresh = new Set<string>()
  let viewportWidth = 0

  // The engine calls it between layout and painting.
  const observer = new ResizeObserver((entries) => {
    const isChanged = changeMetrics(() => {
      if (entries.some(({ target }) => target === viewport.value) && isViewportWidthNew()) {
        const isCleared = metrics.clearMeasurements()
        return measure(rowElements.keys()) || isCleared
      }
      return measure(entries.map(({ target }) => (target as HTMLElement).dataset.timelineEntryId ?? ''))
    })
    if (!isChanged) readingLine.hold()
  })

  watch(
    viewport,
    (element, before) => {
      if (before) observer.unobserve(before)
      viewportWidth = element?.clientWidth ?? 0
      if (element) observer.observe(element)
    },
    { flush: 'post', immediate: true },
  )
  onMounted(holdRendered)
  onUpdated(holdRendered)
  onScopeDispose(() => observer.disconnect())

  /**
   * Makes a change that may move rows. Until it is drawn the same part of the list counts as in view, or the rows that are
   * being read would be put away.
   */
  function changeMetrics(change: () => boolean): boolean {
    const { scrollOffset, viewportSize, pinnedToLatest, measurementRevision } = scroll
    const anchor = metrics.captureAnchor(scrollOffset.value, viewportSize.value)
    const { totalSize } = metrics
    if (!change()) return false
    scroll.noteShortening()
    scrollOffset.value = pinnedToLatest.value
      ? Math.max(0, metrics.totalSize - viewportSize.value)
      : ((anchor && metrics.resolveAnchor(anchor)) ?? scrollOffset.value + metrics.totalSize - totalSize)
    measurementRevision.value += 1
    return true
  }

  /** New rows are measured before they are drawn for the first time. That may bring in others. */
  function holdRendered(): void {
    const ids = [...fresh]
    fresh.clear()
    if (!changeMetrics(() => measure(ids))) readingLine.hold()
  }

  function measure(ids: Iterable<string>): boolean {
    let isChanged = false
    for (const id of ids) {
      const height = rowElements.get(id)?.getBoundingClientRect().height
      if (height && metrics.setMeasuredSize(id, height)) isChanged = true
    }
    return isChanged
  }

  function isViewportWidthNew(): boolean {
    const before = viewportWidth
    viewportWidth = viewport.value?.clientWidth ?? 0
    return Math.abs(viewportWidth - before) >= 1
  }

  function bindRow(id: string, element: HTMLElement | null): void {
    const bound = rowElements.get(id)
    if (bound) observer.unobserve(bound)
    rowElements.delete(id)
    fresh.delete(id)
    if (!element) return
    rowElements.set(id, element)
    fresh.add(id)
    observer.observe(element)
  }

  /** Put on a row, with its id. */
  const vMeasured: ObjectDirective<HTMLElement, string> = {
    mounted: (element, { value }) => bindRow(value, element),
    beforeUnmount: (_, { value }) => bindRow(value, null),
  }

  return { rowElements, vMeasured, changeMetrics }
}
