import type { TimelineScroll } from './scroll-state.ts'

/** Keeps what is read where it is, whatever happens above it, or the end in view for whoever follows. */
export interface ReadingLine {
  /** Remembers the lines in view. */
  note(): void
  /** Takes the view back to them. Call it whenever something may have moved, before it is drawn. */
  hold(): void
  /** The same after the user has moved the view. */
  holdAfterScroll(): void
  /** The view has come to rest. */
  settle(): void
}

interface Line {
  element: Element
  /** From the top of all that scrolls. */
  place: number
}

/** What begins a line that people read: paragraphs, steps, headers. */
export const LINES =
  'p, li, tr, pre, h1, h2, h3, h4, h5, h6, button, [data-timeline-block-id], [data-timeline-entry-id]'

export function createReadingLine(scroll: TimelineScroll): ReadingLine {
  const { viewport, pinnedToLatest, shift, metrics } = scroll
  let lines: Line[] = []
  let totalSize = 0
  /** What is still missing because an engine scrolls by whole pixels. */
  let rest = 0

  function note(): void {
    const element = viewport.value
    if (!element || pinnedToLatest.value) return
    const { top, bottom } = element.getBoundingClientRect()
    const origin = top - element.scrollTop
    lines = linesInView(element, top, bottom).map((line) => ({
      element: line,
      place: line.getBoundingClientRect().top - origin,
    }))
    totalSize = metrics.totalSize
  }

  /** How far the first line that is still there has moved, or else the end. */
  function drift(element: HTMLElement): number {
    const origin = element.getBoundingClientRect().top - element.scrollTop
    for (const line of lines) {
      if (line.element.getClientRects().length > 0) {
        return line.element.getBoundingClientRect().top - origin - line.place
      }
    }
    // Once: unlike a line, the end doesn't come back when rows are drawn elsewhere.
    const grown = metrics.totalSize - totalSize
    totalSize = metrics.totalSize
    // Above the start nothing grows.
    return element.scrollTop > 0 ? grown : 0
  }

  function hold(): void {
    const element = viewport.value
    if (!element) return
    if (pinnedToLatest.value) {
      if (scroll.isGliding || scroll.isHeld) scroll.readView()
      else if (!scroll.userMovedUp()) scroll.toLatest('auto')
      return
    }
    if (scroll.userMoved()) scroll.isGliding = true
    const missing = drift(element) + rest
    if (scroll.isGliding) {
      const whole = Math.round(missing)
      // Drawn before the next frame, and then held again.
      if (whole !== 0) return void (shift.value -= whole)
      rest = missing
      scroll.readView()
    } else {
      const target = element.scrollTop + missing
      if (Math.abs(missing) >= 0.5) scroll.write(target)
      else scroll.readView()
      rest = Math.abs(target - element.scrollTop) < 1 ? target - element.scrollTop : 0
    }
    note()
  }

  function holdAfterScroll(): void {
    hold()
    // Rows that are drawn below their places would leave a gap above the first one.
    const gap = shift.value - (viewport.value?.scrollTop ?? 0)
    if (shift.value <= 0 || gap <= 0) return
    shift.value -= gap
    for (const line of lines) line.place -= gap
  }

  function settle(): void {
    scroll.isGliding = false
    // Where rows had been shifted, the view is held as soon as they are back in their places.
    if (shift.value === 0) hold()
    else shift.value = 0
  }

  return { note, hold, holdAfterScroll, settle }
}

/** Those that begin in view, and last the one before them, in case that they all go. */
function linesInView(viewport: HTMLElement, top: number, bottom: number): Element[] {
  const found: Element[] = []
  let above: Element | undefined
  for (const row of viewport.querySelectorAll('[data-timeline-entry-id]')) {
    const box = row.getBoundingClientRect()
    if (box.bottom <= top) continue
    if (box.top >= bottom) break
    for (const line of [row, ...row.querySelectorAll(LINES)]) {
      const place = line.getBoundingClientRect()
      if (place.height === 0) continue
      if (place.top >= bottom) break
      // What the user has just touched stays in its place, even if it is cut off.
      const isInView = place.top >= top || (line === document.activeElement && place.bottom > top)
      if (isInView) found.push(line)
      else above = line
    }
  }
  return above ? [...found, above] : found
}
