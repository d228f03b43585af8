import { onMounted, onScopeDispose, watch } from 'vue'
import type { ConversationEntry } from '../../domain/entry.ts'
import type { ReadingLine } from './reading-line.ts'
import { FOLLOW_LATEST_THRESHOLD, type TimelineScroll } from './scroll-state.ts'

export interface FollowLatestOptions {
  entries(): readonly ConversationEntry[]
  cancelInitialPositioning(): void
}

/** Where a scroll bar may be, from the end of the line. */
const SCROLL_BAR_PIXELS = 24
const KEYS_UP: ReadonlySet<string> = new Set(['ArrowUp', 'PageUp'])
const FIELDS = 'input, textarea, select, [contenteditable], [role="menu"], [role="listbox"], [role="radiogroup"]'

/**
 * Tells from what the user does whether the view follows the newest content. Put `listeners` on the viewport, and call
 * `syncFromScroll` first when it scrolls.
 */
export function useTimelineFollowLatest(
  scroll: TimelineScroll,
  readingLine: ReadingLine,
  { entries, cancelInitialPositioning }: FollowLatestOptions,
) {
  const { viewport, pinnedToLatest, distanceToLatest } = scroll
  let followedKey = submissionKey(entries())
  let touchY: number | undefined
  let isBarHeld = false

  // Whoever sends something wants to see it, wherever they have been reading.
  watch(
    () => submissionKey(entries()),
    (key) => {
      if (key === '' || key === followedKey) return
      followedKey = key
      scroll.toLatest('auto')
    },
    { flush: 'post' },
  )

  function detach(): void {
    cancelInitialPositioning()
    if (!pinnedToLatest.value) return
    pinnedToLatest.value = false
    scroll.isGliding = false
    readingLine.note()
  }

  function detachIfRoom(): void {
    if ((viewport.value?.scrollTop ?? 0) > 0) detach()
  }

  /** Where the end is in view again, it is followed again. */
  function rejoin(): void {
    scroll.readView()
    if (!pinnedToLatest.value && distanceToLatest.value <= FOLLOW_LATEST_THRESHOLD) scroll.toLatest('auto')
  }

  function goToStart(): void {
    detachIfRoom()
    scroll.isGliding = false
    scroll.shift.value = 0
    scroll.write(0)
  }

  /** The first part of the way would be lost before the view has moved. */
  function expectGlide(direction: number): void {
    const element = viewport.value
    if (!element || pinnedToLatest.value) return
    if (direction < 0 ? element.scrollTop > 0 : distanceToLatest.value > 0) scroll.isGliding = true
  }

  function syncFromScroll(): void {
    if (scroll.userMovedUp()) detach()
    if (!pinnedToLatest.value && scroll.userMoved()) scroll.isGliding = true
    const movement = scroll.takeMovement()
    scroll.readView()
    const isBackAtEnd = movement > 0 && distanceToLatest.value <= FOLLOW_LATEST_THRESHOLD
    if (!pinnedToLatest.value && isBackAtEnd) scroll.toLatest('auto')
  }

  const listeners = {
    wheel({ deltaY }: WheelEvent) {
      if (deltaY < 0) detachIfRoom()
      expectGlide(deltaY)
    },
    touchstart: ({ touches }: TouchEvent) => void (touchY = touches[0]?.clientY),
    touchmove({ touches }: TouchEvent) {
      const y = touches[0]?.clientY
      if (y !== undefined && touchY !== undefined && y > touchY + 2) detachIfRoom()
      touchY = y
    },
    touchend: forgetTouch,
    touchcancel: forgetTouch,
    pointerdown({ target, clientX, pointerType, button }: PointerEvent) {
      // An engine forgets where a selection begins when the text moves before the pointer does.
      scroll.isHeld = pointerType === 'mouse' && button === 0
      if (target !== viewport.value || !viewport.value) return
      const { left, right } = viewport.value.getBoundingClientRect()
      isBarHeld = Math.min(clientX - left, right - clientX) <= SCROLL_BAR_PIXELS
      if (isBarHeld) scroll.isGliding = true
    },
    /** Call it before the press takes effect. What the user unfolds comes into view below it, and pushes nothing away. */
    click({ target, isTrusted }: MouseEvent) {
      const fold = (target as Element).closest('[aria-expanded]:not([aria-haspopup])')
      // Scripts fold and unfold, too.
      if (!fold || !isTrusted) return
      if (fold.ariaExpanded === 'false') detach()
      requestAnimationFrame(() => requestAnimationFrame(rejoin))
    },
    keydown(event: KeyboardEvent) {
      const { key, target, defaultPrevented, shiftKey } = event
      if (defaultPrevented || (target as Element).closest(FIELDS)) return
      if (KEYS_UP.has(key)) {
        detachIfRoom()
        expectGlide(-1)
      } else if ((key === 'Home' || key === 'End') && !shiftKey) {
        // An engine would go where the ends were before the rows on the way had been measured.
        event.preventDefault()
        cancelInitialPositioning()
        if (key === 'End') scroll.toLatest()
        else goToStart()
      }
    },
  }

  function forgetTouch(): void {
    touchY = undefined
  }

  function letGo(): void {
    if (scroll.isHeld) {
      scroll.isHeld = false
      // By then the engine has told of what was selected.
      requestAnimationFrame(readingLine.hold)
    }
    if (!isBarHeld) return
    isBarHeld = false
    readingLine.settle()
  }

  /** What is selected would run away. */
  function detachFromSelection(): void {
    const selection = getSelection()
    if (!pinnedToLatest.value || !selection || selection.isCollapsed) return
    if (viewport.value?.contains(selection.anchorNode) || viewport.value?.contains(selection.focusNode)) detach()
  }

  onMounted(() => {
    window.addEventListener('pointerup', letGo)
    window.addEventListener('pointercancel', letGo)
    document.addEventListener('selectionchange', detachFromSelection)
  })
  onScopeDispose(() => {
    window.removeEventListener('pointerup', letGo)
    window.removeEventListener('pointercancel', letGo)
    document.removeEventListener('selectionchange', detachFromSelection)
  })

  return { listeners, syncFromScroll }
}

/** Names the message that the user has sent last, as long as it is on its way. */
function submissionKey(entries: readonly ConversationEntry[]): string {
  const sent = entries.findLast(
    ({ participantKind, kind, status }) => participantKind === 'user' && kind === 'message' && status === 'pending',
  )
  return sent ? (sent.clientMessageId ?? sent.turnId ?? sent.runId ?? sent.id) : ''
}
