/*
 * Holds `utcText` to the text of a `Date` within its range, and to undefined beyond it.
 */
import * as fc from 'fast-check'
import { expect, it } from 'vitest'
import { utcText } from './utc-text.ts'

const LAST = 8_640_000_000_000_000

it('writes every time as a Date does', async () => {
  const anyTime = fc.integer({ min: -LAST, max: LAST })
  // Crosses midnight of 1970: -1 belongs to the day before, 86,399,999 milliseconds into it.
  const nearMidnight = fc.integer({ min: -2000, max: 2000 })
  await fc.assert(
    fc.property(fc.oneof(anyTime, nearMidnight), (time) => {
      expect(utcText(time)).toBe(new Date(time).toISOString())
    }),
  )
})

it('has no text for times that a Date does not reach', () => {
  expect(utcText(LAST)).toBe('+275760-09-13T00:00:00.000Z')
  for (const time of [LAST + 1, -LAST - 1, Infinity]) expect(utcText(time)).toBeUndefined()
})
