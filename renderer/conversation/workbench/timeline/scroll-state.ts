import { ref, shallowRef, type Ref, type ShallowRef } from 'vue'
import { TimelineRowMetrics } from './row-metrics.ts'

/** Where a timeline stands. Nothing else writes its scroll position. */
export interface TimelineScroll {
  readonly viewport: ShallowRef<HTMLElement | null>
  /** What lies at the top of the view, in pixels from the top of the rows. */
  readonly scrollOffset: Ref<number>
  readonly viewportSize: Ref<number>
  readonly distanceToLatest: Ref<number>
  /** Whether the view follows the newest content. */
  readonly pinnedToLatest: Ref<boolean>
  /** Counts the changes of the metrics, which aren't reactive themselves. */
  readonly measurementRevision: Ref<number>
  readonly metrics: TimelineRowMetrics
  /** By how much rows are drawn below their places while the view glides. */
  readonly shift: Ref<number>
  /** What stays free below the rows: where something has folded, nothing falls down. The next words fill it. */
  readonly room: Ref<number>
  /** The view is moved by an engine or a hand, from which a written position would take a part of the way. */
  isGliding: boolean
  /** The user has pressed something in the view, which stays under the pointer until they let go. */
  isHeld: boolean
  write(offset: number, behavior?: ScrollBehavior): void
  /** Follows the newest content from now on. */
  toLatest(behavior?: ScrollBehavior): void
  /** Whether the view has moved without us since the last scroll event, but not because there is less to scroll. */
  userMoved(): boolean
  userMovedUp(): boolean
  /** Takes note that the engine has moved the view up because there is less to scroll, before there is more again. */
  noteShortening(): void
  /** For the scroll handler: how far the view has moved without us. From now on that is known. */
  takeMovement(): number
  readView(): void
}

/** As near to the end as this the view counts as there. */
export const FOLLOW_LATEST_THRESHOLD = 2

export function createTimelineScroll(): TimelineScroll {
  const viewport = shallowRef<HTMLElement | null>(null)
  const shift = ref(0)
  let knownTop = 0

  const movement = () => (viewport.value?.scrollTop ?? knownTop) - knownTop
  const isAtEnd = () => !viewport.value || viewportDistanceToLatest(viewport.value) <= FOLLOW_LATEST_THRESHOLD

  const scroll: TimelineScroll = {
    viewport,
    scrollOffset: ref(0),
    viewportSize: ref(0),
    distanceToLatest: ref(0),
    pinnedToLatest: ref(true),
    measurementRevision: ref(0),
    metrics: new TimelineRowMetrics(),
    shift,
    room: ref(0),
    isGliding: false,
    isHeld: false,
    write(offset, behavior = 'auto') {
      viewport.value?.scrollTo({ top: Math.max(0, offset), behavior })
      scroll.takeMovement()
      scroll.readView()
    },
    toLatest(behavior = 'smooth') {
      scroll.pinnedToLatest.value = true
      shift.value = 0
      scroll.isGliding = behavior === 'smooth' && !isAtEnd() && !matchMedia('(prefers-reduced-motion: reduce)').matches
      scroll.write(viewport.value?.scrollHeight ?? 0, scroll.isGliding ? 'smooth' : 'auto')
    },
    userMoved: () => Math.abs(movement()) >= 1 && !isAtEnd(),
    userMovedUp: () => movement() < -1 && !isAtEnd(),
    noteShortening() {
      if (movement() < 0 && isAtEnd()) scroll.takeMovement()
    },
    takeMovement() {
      const taken = movement()
      knownTop += taken
      return taken
    },
    readView() {
      const element = viewport.value
      if (!element) return
      scroll.scrollOffset.value = element.scrollTop - shift.value
      scroll.viewportSize.value = element.clientHeight
      scroll.distanceToLatest.value = viewportDistanceToLatest(element)
    },
  }
  return scroll
}

export function viewportDistanceToLatest({ scrollHeight, clientHeight, scrollTop }: HTMLElement): number {
  return Math.max(0, Math.max(0, scrollHeight - clientHeight) - Math.max(0, scrollTop))
}
