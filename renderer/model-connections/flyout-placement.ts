import { VIEWPORT_MARGIN } from '../shell/kit/floating-placement.ts'

/** Where the list beside the panel opens. Sides follow the direction of reading. */
export interface FlyoutPlacement {
  side: 'start' | 'end'
  /** The edge of the panel at which it begins: from the top it opens downward. */
  anchor: 'top' | 'bottom'
  maxHeight: number
  /** How far the edge of what surrounds the panel lies beyond the panel's own. */
  inlineOffset: number
}

type Box = Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'>

/** The list with its distance to the panel. */
const NEEDED_WIDTH = 284
export const MAX_FLYOUT_HEIGHT = 440
const MIN_FLYOUT_HEIGHT = 120

/** The surroundings are the floating surface in which the panel stands, else the panel itself. */
export function placeFlyout(
  panel: Box,
  surroundings: Box,
  window: { width: number; height: number },
  isRightToLeft = false,
): FlyoutPlacement {
  const toRight = {
    room: window.width - VIEWPORT_MARGIN - surroundings.right,
    offset: surroundings.right - panel.right,
  }
  const toLeft = { room: surroundings.left - VIEWPORT_MARGIN, offset: panel.left - surroundings.left }
  const [start, end] = isRightToLeft ? [toRight, toLeft] : [toLeft, toRight]
  const side = end.room >= NEEDED_WIDTH || end.room >= start.room ? 'end' : 'start'

  const limit = Math.min(MAX_FLYOUT_HEIGHT, window.height * 0.7)
  const below = window.height - VIEWPORT_MARGIN - panel.top
  const above = panel.bottom - VIEWPORT_MARGIN
  const anchor = below >= limit || below >= above ? 'top' : 'bottom'
  const room = anchor === 'top' ? below : above
  return {
    side,
    anchor,
    maxHeight: Math.max(MIN_FLYOUT_HEIGHT, Math.floor(Math.min(room, limit))),
    inlineOffset: Math.max(0, (side === 'end' ? end : start).offset),
  }
}
