/*
 * Checks the sums of row heights, and what is derived from them: rows at an offset, windows and
 * anchors. Lists are small enough to add up by hand, except in the last test, which compares a
 * thousand rows with a plain running sum. Changes come in through new lists and measured heights.
 */
import { expect, it } from 'vitest'
import { TimelineRowMetrics } from './row-metrics.ts'

const metricsOf = (...rows: [id: string, estimatedSize: number][]) => {
  const metrics = new TimelineRowMetrics()
  metrics.sync(rows.map(([id, estimatedSize]) => ({ id, estimatedSize })))
  return metrics
}

it('finds the rows of a part of the list', () => {
  const metrics = metricsOf(['a', 100], ['b', 100], ['c', 100])
  // Offsets outside the list lead to its first or last row, and 100 is already the second row.
  expect([-1, 0, 99, 100, 1000].map((offset) => metrics.indexAtOffset(offset))).toEqual([0, 0, 0, 1, 2])
  // The view ends at 200, where the third row begins. A boundary belongs to the row below, so that
  // row is included.
  expect(metrics.buildWindow(150, 50, 0)).toEqual({
    startIndex: 1,
    endIndex: 3,
    totalSize: 300,
    items: [
      { index: 1, offset: 100, size: 100 },
      { index: 2, offset: 200, size: 100 },
    ],
  })
  // The view is higher than the 300 pixels of the list, so the top is taken back to 0.
  expect(metrics.buildWindow(5000, 800, 0).startIndex).toBe(0)

  const empty = metricsOf()
  expect(empty.buildWindow(10, 50, 700)).toEqual({ startIndex: 0, endIndex: 0, totalSize: 0, items: [] })
  expect(empty.captureAnchor(0, 100)).toBeUndefined()
})

it('keeps what was measured with the row, wherever it moves', () => {
  const metrics = metricsOf(['a', 100], ['b', 100])
  // Heights are rounded up: 80.2 is kept as 81, and measuring 81 afterwards changes nothing.
  expect(metrics.setMeasuredSize('b', 80.2)).toBe(true)
  expect(metrics.setMeasuredSize('b', 81)).toBe(false)
  expect(metrics.setMeasuredSize('gone', 81)).toBe(false)
  const rows = [
    { id: 'older', estimatedSize: 50 },
    { id: 'a', estimatedSize: 0 },
    { id: 'b', estimatedSize: 100 },
  ]
  expect(metrics.sync(rows)).toBe(true)
  // An estimate of 0 counts as 1, so that no row is without height.
  expect(metrics.totalSize).toBe(50 + 1 + 81)
  expect(metrics.sync(rows.map((row) => ({ ...row, estimatedSize: 60 })))).toBe(true)
  expect(metrics.totalSize).toBe(60 + 60 + 81)
  expect(metrics.sync(rows.map((row) => ({ ...row, estimatedSize: 60 })))).toBe(false)

  // One list without 'b' is enough to forget its measured height, so it returns with its estimate.
  metrics.sync([{ id: 'a', estimatedSize: 60 }])
  metrics.sync([{ id: 'b', estimatedSize: 100 }])
  expect(metrics.totalSize).toBe(100)
})

it('leads back to a place after other rows have come before it', () => {
  const metrics = metricsOf(['a', 100], ['b', 100])
  const anchor = metrics.captureAnchor(170, 20)!
  expect(anchor).toEqual({ itemId: 'b', index: 1, offsetWithinItem: 70 })
  metrics.sync(['x', 'y', 'a', 'b'].map((id) => ({ id, estimatedSize: 100 })))
  // Index 1 now holds 'y', so the row is found by its id: 300 above it and 70 within.
  expect(metrics.resolveAnchor(anchor)).toBe(370)
  metrics.setMeasuredSize('b', 30)
  // The row has shrunk to 30, so the place within it is held to its last pixel: 300 + 29.
  expect(metrics.resolveAnchor(anchor)).toBe(329)
  metrics.sync([{ id: 'a', estimatedSize: 100 }])
  expect(metrics.resolveAnchor(anchor)).toBeUndefined()
})

it('sums as many rows as there are, after any change', () => {
  // Whole numbers from 1 to 90, which rounding leaves as they are. As none is 0, each row begins
  // at an offset of its own.
  const sizes = Array.from({ length: 1000 }, (_, index) => 1 + ((index * 37) % 90))
  const metrics = metricsOf(...sizes.map((size, index): [string, number] => [`${index}`, size]))
  for (let index = 0; index < sizes.length; index += 7) {
    sizes[index]! += 13
    metrics.setMeasuredSize(`${index}`, sizes[index]!)
  }
  let sum = 0
  for (const [index, size] of sizes.entries()) {
    expect(metrics.prefix(index)).toBe(sum)
    expect(metrics.indexAtOffset(sum)).toBe(index)
    sum += size
  }
  expect(metrics.totalSize).toBe(sum)
})
