import { expect, test } from 'vitest'
import { placeSurface, VIEWPORT_MARGIN, type PlacementInput } from './floating-placement.ts'

const WINDOW = { width: 1200, height: 800 }

/** A trigger with the given room above and below it. */
function between(roomAbove: number, roomBelow: number, height: number, rest: Partial<PlacementInput> = {}) {
  const top = roomAbove + VIEWPORT_MARGIN
  const bottom = WINDOW.height - roomBelow - VIEWPORT_MARGIN
  return placeSurface({
    trigger: { top, bottom, left: 500, right: 600, width: 100 },
    surface: { width: 300, height },
    window: WINDOW,
    placement: 'bottom',
    offset: 8,
    matchTriggerWidth: false,
    fitAvailableHeight: false,
    ...rest,
  })
}

test('a surface takes the side that has room, and keeps to the window', () => {
  expect(between(400, 192, 300)).toMatchObject({ top: 400 + VIEWPORT_MARGIN - 300 - 8 })
  expect(between(150, 192, 300)).toMatchObject({ top: 800 - 300 - VIEWPORT_MARGIN })
  // With the same room on both sides, the preferred one stays.
  expect(between(200, 200, 300, { placement: 'top' })).toMatchObject({ top: VIEWPORT_MARGIN })
  expect(between(200, 200, 300)).toMatchObject({ top: 800 - 300 - VIEWPORT_MARGIN })
})

test('a surface that scrolls makes do with 160 pixels before it changes sides', () => {
  const fitted = { fitAvailableHeight: true }
  expect(between(300, 170, 500, fitted)).toMatchObject({ top: 800 - 170 - VIEWPORT_MARGIN + 8, availableHeight: 162 })
  expect(between(300, 100, 500, fitted)).toMatchObject({ top: VIEWPORT_MARGIN, availableHeight: 292 })
})

test('a surface is aligned with its trigger', () => {
  expect(between(300, 300, 100).left).toBe(400)
  expect(between(300, 300, 100, { placement: 'bottom-start' }).left).toBe(500)
  expect(between(300, 300, 100, { placement: 'top-end' }).left).toBe(300)
  const trigger = { top: 300, bottom: 340, left: -400, right: 1600, width: 2000 }
  expect(between(300, 300, 100, { trigger, matchTriggerWidth: true })).toMatchObject({
    left: VIEWPORT_MARGIN,
    width: 1200 - 2 * VIEWPORT_MARGIN,
  })
})
