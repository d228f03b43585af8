/*
 * Checks that direction controls in a command come out as readable marks while Hebrew letters
 * stay.
 */
import { expect, test } from 'vitest'
import { withVisibleDirections } from './visible-directions.ts'

test('nothing turns the direction of a command around unseen', () => {
  // Both marks come from the replaced ranges, and the Hebrew word, which is right to left by
  // itself, passes through.
  expect(withVisibleDirections('rm \u202Etxt.a\u2069 שלום')).toBe('rm ⟨U+202E⟩txt.a⟨U+2069⟩ שלום')
})
