import { onMounted, onScopeDispose, onUpdated, watch, type ObjectDirective } from 'vue'
import { LINES, type ReadingLine } from './reading-line.ts'
import type { TimelineScrollAnchor } from './row-metrics.ts'
import { FOLLOW_LATEST_THRESHOLD, type TimelineScroll } from './scroll-state.ts'

/**
 * Measures the rows that are mounted. Whatever changes their heights is taken up before it is drawn, so no row ever lies
 * over another one, and the view stays where it is.
 */
export function useTimelineRowMeasurement(
  scroll: TimelineScroll,
  readingLine: ReadingLine,
  /** Whether what folds leaves its room free. */
  keepsRoom: () => boolean,
) {
  const { viewport, metrics, room } = scroll
  const rowElements = new Map<string, HTMLElement>()
  /** Mounted since the last render. */
  const fresh = new Set<string>()
  let viewportWidth = 0
  let viewportHeight = 0
  /** What stood at the top of the view, if that was at its end, and what lies around the rows. */
  let drawn: { anchor: TimelineScrollAnchor; line: Element | undefined; place: number; margin: number } | undefined
  let frame: number | undefined

  // The engine calls it between layout and painting.
  const observer = new ResizeObserver((entries) => {
    const { clientHeight = 0 } = viewport.value ?? {}
    if (clientHeight !== viewportHeight) {
      viewportHeight = clientHeight
      leaveRoom()
    }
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
      viewportHeight = element?.clientHeight ?? 0
      if (element) observer.observe(element)
    },
    { flush: 'post', immediate: true },
  )
  onMounted(holdRendered)
  onUpdated(holdRendered)
  onScopeDispose(() => {
    observer.disconnect()
    if (frame !== undefined) cancelAnimationFrame(frame)
  })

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
    leaveRoom()
    scrollOffset.value = pinnedToLatest.value
      ? Math.max(0, metrics.totalSize + room.value - viewportSize.value)
      : ((anchor && metrics.resolveAnchor(anchor)) ?? scrollOffset.value + metrics.totalSize - totalSize)
    measurementRevision.value += 1
    return true
  }

  /**
   * What was drawn last doesn't fall down, where rows have folded as where a question below has been answered. What has
   * come since then takes from that room.
   */
  function leaveRoom(): void {
    frame ??= requestAnimationFrame(noteDrawn)
    if (!scroll.pinnedToLatest.value || !drawn) return
    const { anchor, line, place } = drawn
    // Within its row a line moves when something folds above it.
    const moved = line?.isConnected ? placeInRow(line, anchor) - place : 0
    const top = (metrics.resolveAnchor(anchor) ?? 0) + moved
    const needed = Math.max(0, top + viewportHeight - drawn.margin - metrics.totalSize)
    room.value = keepsRoom() ? needed : Math.min(room.value, needed)
  }

  function noteDrawn(): void {
    frame = undefined
    scroll.readView()
    const { scrollOffset, distanceToLatest, pinnedToLatest } = scroll
    const isAtEnd = pinnedToLatest.value && distanceToLatest.value <= FOLLOW_LATEST_THRESHOLD
    const anchor = isAtEnd ? metrics.captureAnchor(scrollOffset.value, 0) : undefined
    const end = metrics.totalSize + room.value
    const line = anchor && firstLineOf(anchor)
    const place = line ? placeInRow(line, anchor) : 0
    drawn = anchor && { anchor, line, place, margin: scrollOffset.value + viewportHeight - end }
  }

  function firstLineOf({ itemId }: TimelineScrollAnchor): Element | undefined {
    const { top = 0 } = viewport.value?.getBoundingClientRect() ?? {}
    const lines = [...(rowElements.get(itemId)?.querySelectorAll(LINES) ?? [])]
    return lines.find((line) => line.getClientRects().length > 0 && line.getBoundingClientRect().top >= top)
  }

  function placeInRow(line: Element, { itemId }: TimelineScrollAnchor): number {
    const row = rowElements.get(itemId)
    return row ? line.getBoundingClientRect().top - row.getBoundingClientRect().top : 0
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
