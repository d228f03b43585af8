/*
 * Pins how growth is rounded and how low a bar may get.
 */
import { expect, test } from 'vitest'
import { barHeights, compareGrowth } from './growth-comparison.ts'

test.each([
  [0, 0, 'steady', 0],
  [10, 0, 'new', 0],
  [0, 4, 'down', 100],
  [5, 4, 'up', 25],
  [3, 4, 'down', 25],
  [199, 200, 'steady', 0],
  [201, 200, 'up', 1],
])('%i after %i is told as "%s" by %i%%', (current, previous, key, value) => {
  expect(compareGrowth(current, previous)).toEqual({ key, value })
})

test('a day with little, or nothing, can still be seen and told apart', () => {
  // Beside 20, one use is 5%, raised to 12%; 13 uses make 65%.
  expect(barHeights([20, 1, 0, 13])).toEqual(['100%', '12%', '4%', '65%'])
  expect(barHeights([0, 0])).toEqual(['4%', '4%'])
})
