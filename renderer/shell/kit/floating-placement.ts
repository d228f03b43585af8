import { autoUpdate } from '@floating-ui/dom'
import {
  nextTick,
  onScopeDispose,
  shallowRef,
  toValue,
  watch,
  type CSSProperties,
  type MaybeRefOrGetter,
  type Ref,
} from 'vue'

/** The preferred side, and the edge by which the surface is aligned with its trigger. Without one it is centred. */
export type FloatingPlacement = 'bottom' | 'bottom-start' | 'bottom-end' | 'top' | 'top-start' | 'top-end'

export interface FloatingPlacementOptions {
  open: MaybeRefOrGetter<boolean>
  trigger: MaybeRefOrGetter<Element | null | undefined>
  surface: MaybeRefOrGetter<HTMLElement | null | undefined>
  placement: MaybeRefOrGetter<FloatingPlacement>
  /** The gap between trigger and surface, 8 pixels unless given. */
  offset?: MaybeRefOrGetter<number | undefined>
  matchTriggerWidth?: MaybeRefOrGetter<boolean | undefined>
  /** Limits the surface to the room on its side; it scrolls inside. */
  fitAvailableHeight?: MaybeRefOrGetter<boolean | undefined>
}

export interface PlacementInput {
  trigger: Pick<DOMRect, 'top' | 'bottom' | 'left' | 'right' | 'width'>
  surface: Pick<DOMRect, 'width' | 'height'>
  window: { width: number; height: number }
  placement: FloatingPlacement
  offset: number
  matchTriggerWidth: boolean
  fitAvailableHeight: boolean
}

export interface PlacementResult {
  top: number
  left: number
  width: number
  availableHeight: number
}

/** Stays free at every edge of the window. */
export const VIEWPORT_MARGIN = 8

/** Below this height a surface that can scroll rather goes to the other side. */
const MIN_SCROLLING_HEIGHT = 160

const UNPLACED: CSSProperties = { position: 'fixed', visibility: 'hidden' }

/** Keeps a floating surface next to its trigger while it is open. */
export function useFloatingPlacement(options: FloatingPlacementOptions): {
  surfaceStyle: Readonly<Ref<CSSProperties>>
  updatePosition(): void
} {
  const surfaceStyle = shallowRef(UNPLACED)
  let frame: number | undefined
  let unbind: (() => void) | undefined

  function updatePosition() {
    const trigger = toValue(options.trigger)
    const surface = toValue(options.surface)
    if (!trigger || !surface) return
    const matchTriggerWidth = toValue(options.matchTriggerWidth) ?? false
    const fitAvailableHeight = toValue(options.fitAvailableHeight) ?? false
    const { width, height } = surface.getBoundingClientRect()
    const { top, left, ...fitted } = placeSurface({
      trigger: trigger.getBoundingClientRect(),
      // A surface that scrolls wants the height of its content.
      surface: { width, height: fitAvailableHeight ? Math.max(height, surface.scrollHeight) : height },
      window: { width: window.innerWidth, height: window.innerHeight },
      placement: toValue(options.placement),
      offset: toValue(options.offset) ?? 8,
      matchTriggerWidth,
      fitAvailableHeight,
    })
    surfaceStyle.value = {
      position: 'fixed',
      top: `${Math.round(top)}px`,
      left: `${Math.round(left)}px`,
      ...(matchTriggerWidth && {
        width: `${Math.round(fitted.width)}px`,
        minWidth: '0',
        maxWidth: `${Math.round(fitted.width)}px`,
      }),
      ...(fitAvailableHeight && {
        maxHeight: `${Math.floor(fitted.availableHeight)}px`,
        overflowY: 'auto',
        overscrollBehavior: 'contain',
      }),
    }
  }

  function scheduleUpdate() {
    if (!toValue(options.open)) return
    frame ??= requestAnimationFrame(() => {
      frame = undefined
      if (toValue(options.open)) updatePosition()
    })
  }

  watch(
    () => [options.open, options.placement, options.matchTriggerWidth, options.fitAvailableHeight].map(toValue),
    async () => {
      if (!toValue(options.open)) return
      await nextTick()
      if (toValue(options.open)) updatePosition()
    },
    { immediate: true },
  )
  watch(
    () => [toValue(options.trigger), toValue(options.surface)] as const,
    ([trigger, surface]) => {
      unbind?.()
      unbind = trigger && surface ? autoUpdate(trigger, surface, scheduleUpdate) : undefined
    },
    { immediate: true, flush: 'post' },
  )
  onScopeDispose(() => {
    unbind?.()
    if (frame !== undefined) cancelAnimationFrame(frame)
  })

  return { surfaceStyle, updatePosition }
}

export function placeSurface(input: PlacementInput): PlacementResult {
  const { trigger, surface, window, placement, offset, matchTriggerWidth, fitAvailableHeight } = input
  const margin = VIEWPORT_MARGIN
  const roomAbove = trigger.top - margin
  const roomBelow = window.height - trigger.bottom - margin

  const above = goesAbove(input, roomAbove, roomBelow)
  const availableHeight = Math.max(0, (above ? roomAbove : roomBelow) - offset)
  const height = fitAvailableHeight ? Math.min(surface.height, availableHeight) : surface.height
  const width = matchTriggerWidth ? Math.min(trigger.width, window.width - 2 * margin) : surface.width

  const top = above ? trigger.top - height - offset : trigger.bottom + offset
  const left = placement.endsWith('-start')
    ? trigger.left
    : placement.endsWith('-end')
      ? trigger.right - width
      : trigger.left + (trigger.width - width) / 2
  return {
    top: Math.max(margin, Math.min(top, window.height - height - margin)),
    left: Math.max(margin, Math.min(left, window.width - width - margin)),
    width,
    availableHeight,
  }
}

function goesAbove({ surface, placement, offset, fitAvailableHeight }: PlacementInput, above: number, below: number) {
  const prefersTop = placement.startsWith('top')
  if (fitAvailableHeight) {
    const need = Math.min(MIN_SCROLLING_HEIGHT, surface.height) + offset
    return prefersTop ? above >= need || above >= below : below < need && above > below
  }
  const fitsAbove = above >= surface.height + offset
  const fitsBelow = below >= surface.height + offset
  return prefersTop ? fitsAbove || (!fitsBelow && above >= below) : !fitsBelow && (fitsAbove || above > below)
}
