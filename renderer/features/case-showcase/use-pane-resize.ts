import { onScopeDispose, ref, watch, type Ref } from 'vue'

export interface PaneResizeInputs {
  /** Holds both panes and the handle between them. */
  container: Readonly<Ref<HTMLElement | null>>
  storageKey: () => string
  /** In percent, as all widths here: the share of the first pane. */
  defaultWidth: () => number
  /** Called when a drag begins, after each step of it and at its end. */
  report: (moment: 'start' | 'move' | 'end') => void
}

export interface PaneResize {
  width: Readonly<Ref<number>>
  isResizing: Readonly<Ref<boolean>>
  /** In pixels, as the last drag found it. */
  containerWidth(): number
  startDrag(event: PointerEvent): void
  pressKey(event: KeyboardEvent): void
}

interface Drag {
  readonly pointerId: number
  readonly startX: number
  readonly startWidth: number
  /** 1 where the first pane stands at the left. */
  readonly side: 1 | -1
  readonly pageStyles: { readonly cursor: string; readonly userSelect: string }
  readonly listening: AbortController
  /** The last place of the pointer that isn't applied yet. */
  pendingX: number | undefined
  frame: number
}

const MIN_WIDTH = 30
const MAX_WIDTH = 80
const MIN_STORED_WIDTH = 20
const MAX_STORED_WIDTH = 90
const KEYBOARD_STEP = 2

/** How two panes share the room, by pointer and keys. The page remembers it under the storage key. */
export function usePaneResize({ container, storageKey, defaultWidth, report }: PaneResizeInputs): PaneResize {
  const width = ref(defaultWidth())
  const isResizing = ref(false)
  let containerWidth = 1200
  let drag: Drag | undefined

  watch([storageKey, defaultWidth], () => (width.value = readWidth(storageKey()) ?? defaultWidth()), {
    immediate: true,
    flush: 'sync',
  })
  onScopeDispose(release)

  function startDrag(event: PointerEvent): void {
    if (drag || !event.isPrimary || event.button !== 0) return
    event.preventDefault()
    const { pointerId, clientX: startX } = event
    const { cursor, userSelect } = document.body.style
    const element = container.value
    containerWidth = element?.getBoundingClientRect().width ?? containerWidth
    const side = element && getComputedStyle(element).direction === 'rtl' ? -1 : 1
    const listening = new AbortController()
    drag = {
      pointerId,
      startX,
      startWidth: width.value,
      side,
      pageStyles: { cursor, userSelect },
      listening,
      pendingX: undefined,
      frame: 0,
    }
    isResizing.value = true
    Object.assign(document.body.style, { cursor: 'col-resize', userSelect: 'none' })
    const { signal } = listening
    window.addEventListener('pointermove', move, { signal, passive: true })
    for (const end of ['pointerup', 'pointercancel', 'blur']) window.addEventListener(end, endDrag, { signal })
    try {
      // So the handle follows the pointer out of the window, whichever window that is.
      ;(event.currentTarget as HTMLElement).setPointerCapture(pointerId)
    } catch {
      // The window hears of the pointer all the same.
    }
    report('start')
  }

  function move({ pointerId, clientX }: PointerEvent): void {
    if (drag?.pointerId !== pointerId) return
    drag.pendingX = clientX
    drag.frame ||= requestAnimationFrame(() => {
      if (drag) drag.frame = 0
      applyMove()
    })
  }

  function applyMove(): void {
    if (drag?.pendingX === undefined) return
    const { startWidth, startX, side, pendingX } = drag
    drag.pendingX = undefined
    width.value = clamp(startWidth + ((side * (pendingX - startX)) / Math.max(1, containerWidth)) * 100)
    report('move')
  }

  function endDrag(event: Event): void {
    if (event instanceof PointerEvent && event.pointerId !== drag?.pointerId) return
    applyMove()
    release()
    localStorage.setItem(storageKey(), String(width.value))
    report('end')
  }

  function release(): void {
    if (!drag) return
    cancelAnimationFrame(drag.frame)
    drag.listening.abort()
    Object.assign(document.body.style, drag.pageStyles)
    drag = undefined
    isResizing.value = false
  }

  function pressKey(event: KeyboardEvent): void {
    const steps = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    if (!steps || drag) return
    event.preventDefault()
    const side = getComputedStyle(event.currentTarget as HTMLElement).direction === 'rtl' ? -1 : 1
    width.value = clamp(width.value + steps * side * KEYBOARD_STEP)
    localStorage.setItem(storageKey(), String(width.value))
  }

  return { width, isResizing, containerWidth: () => containerWidth, startDrag, pressKey }
}

function clamp(width: number): number {
  return Math.min(MAX_WIDTH, Math.max(MIN_WIDTH, width))
}

function readWidth(key: string): number | undefined {
  const text = localStorage.getItem(key)?.trim()
  const width = text ? Number(text) : NaN
  return width >= MIN_STORED_WIDTH && width <= MAX_STORED_WIDTH ? width : undefined
}
