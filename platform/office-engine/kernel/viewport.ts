/*
 * Works out the size at which a page is drawn and checks that a frame can have that size.
 * viewportWithin narrows a box to the limits of a frame and hands over to viewportFor, which
 * derives the height from the width and passes the result through requireDrawable before returning
 * it. Sizes are rounded down to whole pixels, but never below 1.
 */
import { MAX_FRAME_AREA, MAX_FRAME_SIDE } from '@quillstead/quilloffice/contracts/limits'
import type { ScenePage } from '../scene-format.ts'
import { refuse } from './replies.ts'

export interface Viewport {
  width: number
  height: number
  origin: { x: number; y: number }
  scale: { numerator: number; denominator: number }
  coordinateTolerance: number
  background: readonly number[]
}

export interface Box {
  width: number
  height: number
}

/** The whole page on white, as wide as wanted; within a box when there is one. */
export function viewportFor(page: Pick<ScenePage, 'width' | 'height'>, width: number, height?: number): Viewport {
  // A page of 1280 × 720 wanted 1600 wide within a height of 450 gets min(1600, 450 × 1280 / 720)
  // = 800, and so 800 × 450.
  const widest = height === undefined ? width : Math.min(width, Math.floor((height * page.width) / page.height))
  const wide = Math.max(1, widest)
  const viewport = {
    width: wide,
    height: Math.max(1, Math.floor((wide * page.height) / page.width)),
    origin: { x: 0, y: 0 },
    scale: { numerator: wide, denominator: Math.max(1, Math.round(page.width)) },
    coordinateTolerance: 0,
    background: [255, 255, 255, 255],
  }
  requireDrawable(viewport)
  return viewport
}

/** The largest one that fits into a box, and into a frame. */
export function viewportWithin(page: Pick<ScenePage, 'width' | 'height'>, box: Box): Viewport {
  const width = Math.min(MAX_FRAME_SIDE, Math.floor(box.width))
  const height = Math.min(MAX_FRAME_SIDE, Math.floor(box.height))
  const ratio = page.height / page.width
  // The area is width² × ratio, so this root is the greatest width that keeps to MAX_FRAME_AREA.
  return viewportFor(page, Math.min(width, Math.floor(Math.sqrt(MAX_FRAME_AREA / ratio))), height)
}

export function requireDrawable({ width, height, background }: Viewport): void {
  // A page with a width of 0 leads to an infinite or NaN side, which isInteger turns down too.
  const isSide = (side: number): boolean => Number.isInteger(side) && side >= 1 && side <= MAX_FRAME_SIDE
  if (!isSide(width) || !isSide(height) || width * height > MAX_FRAME_AREA) {
    refuse('too_large', `No frame can be ${width} × ${height} pixels large`)
  }
  const isColour = background.length === 4 && background.every((part) => Number.isInteger(part) && part >= 0)
  if (!isColour || background[3] !== 255) refuse('invalid_input', 'The background is no colour that covers')
}
