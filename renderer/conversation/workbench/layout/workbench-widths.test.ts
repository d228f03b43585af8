/*
 * Checks how the conversation screen divides its width: the class chosen at each breakpoint, the
 * widest panel that leaves room for the conversation, and the place of the text beside the
 * controls. The tests call plain functions with numbers, so nothing is mounted or measured.
 */
import { expect, test } from 'vitest'
import { quickAccessPlacement, surfaceWidthLimit, workbenchWidthClass } from './workbench-widths.ts'

test.each([
  [1360, 'wide', 'docked'],
  [1359, 'medium', 'docked'],
  [1120, 'medium', 'docked'],
  [1119, 'narrow', 'overlay'],
  [1040, 'narrow', 'overlay'],
  [1039, 'compact', 'overlay'],
])('a width of %i is %s, and panels are %s', (width, name, surface) => {
  expect(workbenchWidthClass(width)).toMatchObject({ name, surface })
})

test('a panel leaves room for the conversation, but never shrinks below its own minimum', () => {
  const limit = (width: number, wanted?: number) => surfaceWidthLimit(workbenchWidthClass(width), width, wanted)
  // At 1400 the conversation keeps 320, which leaves 1080, less than the 1120 of the class. At
  // 1120 the wanted 1440 is cut to 800, and at 1100 the 380 of the narrow class decides.
  expect([limit(1400), limit(1400, 960), limit(1120, 1440), limit(1100)]).toEqual([1080, 960, 800, 380])
  // 500 less 320 leaves 180, so the minimum of 300 wins, although the conversation then gets less
  // than its own.
  expect(surfaceWidthLimit(workbenchWidthClass(1120), 500)).toBe(300)
})

test('the text stands between its gutter and the controls', () => {
  for (const width of [1040, 1195, 1900]) {
    const { contentMaxWidth, contentShiftX } = quickAccessPlacement(width, 282)
    // The shift counts from middle to middle, so half the text's width is taken off to find its
    // left edge. At 1040 that gives 60, with the text 656 wide and ending at 716, before the limit
    // of 740.
    const start = width / 2 + contentShiftX - contentMaxWidth / 2
    expect(start).toBeGreaterThanOrEqual(60)
    expect(start + contentMaxWidth).toBeLessThanOrEqual(width - 282 - 18)
  }
})
