/*
 * Sorts a long list in slices, checks it against `toSorted` and counts the turns others got
 * meanwhile.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { sortInSlices } from './long-work.ts'

test('a long list is sorted like a short one, while others get their turns', async () => {
  // The keys repeat every 1000 items, so 50 items share each key and the comparison also shows
  // whether equal ones keep their order.
  const items = Array.from({ length: 50_000 }, (_, index) => ({ index, key: (index * 7919) % 1000 }))
  const byKey = (a: { key: number }, b: { key: number }) => a.key - b.key
  let turns = 0
  let isSorting = true
  const others = (async () => {
    for (; isSorting; turns += 1) await nextTurn()
  })()
  const slowly = (a: { key: number }, b: { key: number }) => Number(String(a.key - b.key))
  expect(await sortInSlices(items, slowly)).toEqual(items.toSorted(byKey))
  isSorting = false
  await others
  expect(turns).toBeGreaterThan(2)
})
