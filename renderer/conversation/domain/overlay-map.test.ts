import { expect, test } from 'vitest'
import { PersistentOverlayMap } from './overlay-map.ts'

const { set } = PersistentOverlayMap

test('answers the same map when nothing changes, and never changes the one it was given', () => {
  const plain = new Map([
    ['a', 1],
    ['b', 2],
  ])
  expect(set(plain, 'a', 1)).toBe(plain)
  const changed = set(plain, 'a', 3)
  expect([...plain.values()]).toEqual([1, 2])
  expect([...set(changed, 'c', 4)]).toEqual([
    ['a', 3],
    ['b', 2],
    ['c', 4],
  ])
  expect(changed.size).toBe(2)
  expect(set(changed, 'a', 3)).toBe(changed)
})

test('behaves like an ordinary map through many changes', () => {
  const model = new Map<number, number>()
  let map: ReadonlyMap<number, number> = new Map()
  for (let step = 0; step < 1000; step++) {
    const key = (step * 7919) % 211
    model.set(key, step)
    map = set(map, key, step)
  }
  expect([...map]).toEqual([...model])
  expect(map.size).toBe(model.size)
  expect((map as PersistentOverlayMap<number, number>).overlay.size).toBeLessThanOrEqual(64)
})
