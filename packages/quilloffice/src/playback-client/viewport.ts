/*
 * Checks a viewport of unproven shape against a wanted one or against a box. A wanted viewport
 * must match in every field, whereas a box only limits the sides and leaves origin, scale and
 * background unchecked.
 */
import { MAX_FRAME_AREA, MAX_FRAME_SIDE } from '../contracts/limits.ts'
import type { Unproven } from './identity.ts'

/** The part of a page that a frame shows, and how large. */
export interface Viewport {
  width: number
  height: number
  origin: { x: number; y: number }
  scale: { numerator: number; denominator: number }
  coordinateTolerance: number
  /** Red, green, blue and opacity. */
  background: readonly number[]
}

export interface ViewportBox {
  width: number
  height: number
}

export function sameViewport(a: Unproven<Viewport> | undefined, b: Viewport): boolean {
  const background = a?.background
  // The order matters: equal widths prove that `a` exists, and an equal `x` or numerator proves
  // its object, so the reads after them need no `?.`.
  return (
    a?.width === b.width &&
    a.height === b.height &&
    a.origin?.x === b.origin.x &&
    a.origin.y === b.origin.y &&
    a.scale?.numerator === b.scale.numerator &&
    a.scale.denominator === b.scale.denominator &&
    a.coordinateTolerance === b.coordinateTolerance &&
    Array.isArray(background) &&
    background.length === 4 &&
    background.every((part, index) => part === b.background[index])
  )
}

/** Whether a viewport is the wanted one, or fits into a box. */
export function fitsViewport(
  viewport: Unproven<Viewport> | undefined,
  target: { viewport: Viewport } | ViewportBox,
): boolean {
  if ('viewport' in target) return sameViewport(viewport, target.viewport)
  const { width, height } = viewport ?? {}
  // Both sides are proven to be numbers before they are multiplied. Two sides within their limits
  // can still exceed the area.
  return isSide(width, target.width) && isSide(height, target.height) && width * height <= MAX_FRAME_AREA
}

function isSide(side: unknown, room: number): side is number {
  return typeof side === 'number' && Number.isInteger(side) && side > 0 && side <= Math.min(MAX_FRAME_SIDE, room)
}
