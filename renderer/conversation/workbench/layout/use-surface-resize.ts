/*
 * Lets the user resize a docked panel and tells the owner of the result. During a drag the width
 * lives in a plain object and goes straight into CSS properties, at most once a frame; at the end
 * it is handed to onResize. Until the owner's stored width catches up, the committed one takes its
 * place. Whoever tracks the panel hears of its rectangle, worked out from where it stood when the
 * drag began.
 */
import { computed, nextTick, onScopeDispose, type Ref, ref, watch } from 'vue'

export interface SurfaceResizeInputs {
  /** Has the two properties that hold the panel's width. */
  root: Readonly<Ref<HTMLElement | null>>
  panel: Readonly<Ref<HTMLElement | null>>
  /** Whether a panel stands beside the conversation. */
  isDocked: () => boolean
  /** As its owner has stored it. */
  surfaceWidth: () => number
  limits: () => { min: number; max: number }
  /** Whether somebody has to know where the panel is. */
  isTracked: () => boolean
  onResize: (width: number) => void
  onLayoutChange: (change: SurfaceLayoutChange) => void
}

export interface SurfaceLayoutChange {
  readonly resizing: boolean
  /** On the screen. Null when there is nothing to see. */
  readonly panelRect: SurfacePanelRect | null
}

export interface SurfacePanelRect {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

interface Drag {
  readonly handle: HTMLElement
  readonly pointerId: number
  readonly startX: number
  readonly startWidth: number
  /** 1 where the panel stands at the right. */
  readonly side: 1 | -1
  /** Where the panel was, when somebody wants to know. */
  readonly anchor: SurfacePanelRect | null
  readonly pageStyles: { readonly cursor: string; readonly userSelect: string }
  readonly listening: AbortController
  x: number
  width: number
  /**
   * The pending animation frame, or 0 when none is waiting.
   */
  frame: number
}

const KEYBOARD_STEP = 24

/** The width of a docked panel, by pointer and keys. A drag draws nothing anew: it writes the width into the page. */
export function useSurfaceResize(inputs: SurfaceResizeInputs) {
  const { root, panel, isDocked, surfaceWidth, limits, isTracked, onResize, onLayoutChange } = inputs
  const resizing = ref(false)
  /** What the user has chosen, until the owner has it, too. */
  const committed = ref<number>()
  let drag: Drag | undefined

  const width = computed(() => {
    const { min, max } = limits()
    return Math.min(max, Math.max(min, committed.value ?? surfaceWidth()))
  })

  // The tick lets the page take on the new width before the panel is measured.
  watch(surfaceWidth, async () => {
    settle()
    await nextTick()
    reportLayout()
  })
  // A panel that is undocked in mid-drag goes back to the width it started with.
  watch(isDocked, (docked) => {
    if (!docked) end(false)
  })
  watch(isTracked, async (tracked) => {
    if (tracked) {
      await nextTick()
      return reportLayout()
    }
    // isTracked is already false here, so end reports nothing, and the null below is the last
    // word.
    end(false)
    onLayoutChange({ resizing: false, panelRect: null })
  })
  // Otherwise the window listeners and the page's cursor would outlast the component.
  onScopeDispose(() => end(false))

  function startDrag(event: PointerEvent): void {
    if (!isDocked() || drag || event.button !== 0) return
    event.preventDefault()
    // The drag starts from the owner's width, not from one still waiting to be taken over.
    committed.value = undefined
    const handle = event.currentTarget as HTMLElement
    const { pointerId, clientX: startX } = event
    const { cursor, userSelect } = document.body.style
    drag = {
      handle,
      pointerId,
      startX,
      startWidth: width.value,
      side: isMirrored() ? -1 : 1,
      anchor: isTracked() ? rectOf(panel.value) : null,
      pageStyles: { cursor, userSelect },
      listening: new AbortController(),
      x: startX,
      width: width.value,
      frame: 0,
    }
    resizing.value = true
    Object.assign(document.body.style, { cursor: 'col-resize', userSelect: 'none' })
    const { signal } = drag.listening
    window.addEventListener('pointermove', move, { signal })
    window.addEventListener('pointerup', () => end(true), { signal })
    window.addEventListener('pointercancel', () => end(true), { signal })
    window.addEventListener('blur', () => end(true), { signal })
    // Several of these events may follow one another for a single release; the first ends the
    // drag, and the others find none.
    handle.addEventListener('lostpointercapture', (lost) => lost.pointerId === pointerId && end(true), { signal })
    try {
      handle.setPointerCapture(pointerId)
    } catch {
      // The window hears of the pointer all the same.
    }
    report(true, drag.width)
  }

  function move({ clientX }: PointerEvent): void {
    if (!drag) return
    drag.x = clientX
    // Further moves before the frame only update x, so the frame works with the latest position.
    drag.frame ||= requestAnimationFrame(() => {
      if (!drag) return
      drag.frame = 0
      drag.width = draggedWidth(drag)
      writeWidth(drag.width)
      report(true, drag.width)
    })
  }

  // Also called when no drag is under way, and then does nothing. True keeps the width reached,
  // false restores the one from the start.
  function end(isCommitted: boolean): void {
    if (!drag) return
    const ended = drag
    cancelAnimationFrame(ended.frame)
    ended.listening.abort()
    // Computed from the last x, as the frame just cancelled may not have applied it yet.
    const finalWidth = isCommitted ? draggedWidth(ended) : clamp(ended.startWidth)
    // Has to come before drag is cleared, because report is silent without one.
    report(false, finalWidth)
    drag = undefined
    resizing.value = false
    Object.assign(document.body.style, ended.pageStyles)
    if (ended.handle.hasPointerCapture(ended.pointerId)) ended.handle.releasePointerCapture(ended.pointerId)
    writeWidth(finalWidth)
    // Bridges the time until the owner's width changes, so that the panel doesn't jump back.
    committed.value = isCommitted ? finalWidth : undefined
    if (!isCommitted) return
    onResize(finalWidth)
    // Covers an owner whose stored width doesn't change, for which the watcher would not run.
    void nextTick(settle)
  }

  function pressKey(event: KeyboardEvent): void {
    // The left arrow widens a panel at the right: 400 becomes 424, or 376 where the page is
    // mirrored.
    const steps = { ArrowLeft: 1, ArrowRight: -1 }[event.key]
    if (!steps) return
    event.preventDefault()
    onResize(clamp(width.value + steps * KEYBOARD_STEP * (isMirrored() ? -1 : 1)))
  }

  function reportLayout(): void {
    // During a drag report does the telling, and a measurement here would get in between.
    if (!isTracked() || !isDocked() || drag) return
    onLayoutChange({ resizing: false, panelRect: rectOf(panel.value) })
  }

  /** Asking the page for the panel's place with each frame would lay it out anew. */
  function report(isResizing: boolean, now: number): void {
    if (!isTracked() || !drag) return
    const { anchor, side } = drag
    // A panel at the right keeps its right edge: from x 600 and width 400, a width of 450 gives x
    // 550. A mirrored one keeps its x.
    const x = anchor && (side === 1 ? anchor.x + anchor.width - now : anchor.x)
    onLayoutChange({ resizing: isResizing, panelRect: anchor && { ...anchor, x: x!, width: now } })
  }

  function settle(): void {
    // Compared after clamping, since the committed width was clamped, too.
    if (clamp(surfaceWidth()) === committed.value) committed.value = undefined
  }

  function draggedWidth({ startWidth, startX, x, side }: Drag): number {
    // Starting at 400 wide and x 600, a pointer at 550 gives 450, or 350 when mirrored, before the
    // limits apply.
    return clamp(startWidth + (startX - x) * side)
  }

  function clamp(wanted: number): number {
    const { min, max } = limits()
    // If min is greater than max, max wins.
    return Math.min(max, Math.max(min, Math.round(wanted)))
  }

  function writeWidth(now: number): void {
    for (const property of ['--workbench-surface-max', '--workbench-surface-width']) {
      root.value?.style.setProperty(property, `${now}px`)
    }
  }

  function isMirrored(): boolean {
    return root.value !== null && getComputedStyle(root.value).direction === 'rtl'
  }

  // shownWidth is a function because drag is not reactive: it gives the current width when asked,
  // but triggers no rendering.
  return { resizing, width, shownWidth: () => drag?.width ?? width.value, startDrag, pressKey, reportLayout }
}

function rectOf(element: HTMLElement | null): SurfacePanelRect | null {
  if (!element) return null
  const { x, y, width, height } = element.getBoundingClientRect()
  // An element without any area counts as not visible.
  return width > 0 && height > 0 ? { x, y, width, height } : null
}
