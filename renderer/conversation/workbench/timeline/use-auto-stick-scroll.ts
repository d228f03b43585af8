/*
 * Keeps a scrolling box at its end by means of one flag, autoStickToBottom. While it is set,
 * growing content asks for a scroll in the next frame; wheel, key, touch and scroll bar movements
 * upwards clear it, drop the waiting frame and tell onRelease. Coming near the end again sets it
 * in handleScroll. The caller binds the handlers to the box, while within a component window
 * listeners end a press.
 */
import { getCurrentInstance, nextTick, onMounted, onUnmounted, ref, type Ref, watch } from 'vue'

export interface AutoStickScrollOptions {
  containerRef: Readonly<Ref<HTMLElement | null>>
  contentVersion?: () => unknown
  stickyThresholdPx: number
  scheduler?: Pick<Window, 'requestAnimationFrame' | 'cancelAnimationFrame'>
  /** The user has scrolled up. */
  onRelease?: () => void
}

const MIN_THRESHOLD = 8
const KEYS_UP = new Set(['ArrowUp', 'Home', 'PageUp'])
/** How near to the edge a press is one on the scroll bar. */
const SCROLL_BAR_WIDTH = 24

/** Keeps a box that scrolls at its end while its content grows, until the user scrolls up. */
export function useAutoStickScroll(options: AutoStickScrollOptions) {
  const { containerRef, scheduler = window, onRelease = () => {} } = options
  // At least 8, in whole pixels: 2.5 becomes 8, and 20.9 becomes 20.
  const threshold = Math.max(MIN_THRESHOLD, Math.floor(options.stickyThresholdPx))
  const autoStickToBottom = ref(true)
  let frame: number | undefined
  let lastTouch: number | undefined
  let topAtPress: number | undefined

  function isNearBottom(): boolean {
    const box = containerRef.value
    return !box || box.scrollHeight - box.scrollTop - box.clientHeight <= threshold
  }

  function cancelFrame(): void {
    if (frame !== undefined) scheduler.cancelAnimationFrame(frame)
    frame = undefined
  }

  function releaseAutoStick(): void {
    cancelFrame()
    // Only the change from sticking to free is told, not each further movement upwards.
    if (autoStickToBottom.value) onRelease()
    autoStickToBottom.value = false
  }

  function syncAutoStickFlag(): void {
    autoStickToBottom.value = isNearBottom()
    if (!autoStickToBottom.value) cancelFrame()
  }

  function scrollToEnd(behavior: ScrollBehavior): void {
    const box = containerRef.value
    box?.scrollTo({ top: box.scrollHeight, behavior })
  }

  async function forceScrollToBottom(behavior: ScrollBehavior = 'auto'): Promise<void> {
    autoStickToBottom.value = true
    await nextTick()
    cancelFrame()
    scrollToEnd(behavior)
  }

  async function scrollToBottomIfSticky(behavior: ScrollBehavior = 'auto'): Promise<void> {
    if (!autoStickToBottom.value) return
    await nextTick()
    // The user may have scrolled up during the await, and calls made before the frame runs share
    // the one already waiting, with its behavior.
    if (frame !== undefined || !autoStickToBottom.value) return
    frame = scheduler.requestAnimationFrame(() => {
      frame = undefined
      if (autoStickToBottom.value) scrollToEnd(behavior)
    })
  }

  function handleScroll(): void {
    // Growth alone can also put the end out of reach, so distance isn't enough to release: it
    // takes a press on the scroll bar and a move of more than one pixel up from there.
    if (isNearBottom()) autoStickToBottom.value = true
    else if (topAtPress !== undefined && containerRef.value!.scrollTop < topAtPress - 1) releaseAutoStick()
  }

  function handlePointerDown(event: PointerEvent): void {
    const box = containerRef.value
    if (!box || event.target !== box) return
    const { left, right } = box.getBoundingClientRect()
    const isMirrored = getComputedStyle(box).direction === 'rtl'
    // In right-to-left text the bar is looked for on the left. Otherwise, with the right edge at
    // 800, a press at 780 is 20 away and counts; one at 770 doesn't.
    const distance = isMirrored ? event.clientX - left : right - event.clientX
    topAtPress = distance <= SCROLL_BAR_WIDTH ? box.scrollTop : undefined
  }

  function handleTouchStart(event: TouchEvent): void {
    lastTouch = event.touches[0]?.clientY
  }

  function handleTouchMove(event: TouchEvent): void {
    const now = event.touches[0]?.clientY
    // A finger moving down pulls the content towards its beginning: from 300 to 303 releases, from
    // 300 to 302 doesn't.
    if (now !== undefined && lastTouch !== undefined && now - lastTouch > 2) releaseAutoStick()
    lastTouch = now
  }

  const clearTouch = () => void (lastTouch = undefined)
  const clearPointer = () => void (topAtPress = undefined)

  if (options.contentVersion) watch(options.contentVersion, () => void scrollToBottomIfSticky())
  if (getCurrentInstance()) {
    onMounted(() => {
      window.addEventListener('pointerup', clearPointer)
      window.addEventListener('pointercancel', clearPointer)
    })
    onUnmounted(() => {
      window.removeEventListener('pointerup', clearPointer)
      window.removeEventListener('pointercancel', clearPointer)
      clearTouch()
      clearPointer()
      cancelFrame()
    })
  }

  return {
    autoStickToBottom,
    syncAutoStickFlag,
    releaseAutoStick,
    forceScrollToBottom,
    scrollToBottomIfSticky,
    handleScroll,
    handleWheel: (event: WheelEvent) => void (event.deltaY < 0 && releaseAutoStick()),
    handleKeydown: (event: KeyboardEvent) => void (KEYS_UP.has(event.key) && releaseAutoStick()),
    handlePointerDown,
    handleTouchStart,
    handleTouchMove,
    clearTouch,
    clearPointer,
  }
}
