/*
 * Checks in which order the pieces of a mixed line are seen. The cases are written in Latin
 * capitals, turned into Hebrew for the call and back for the comparison.
 */
import { expect, test } from 'vitest'
import { FROM_LEFT, FROM_RIGHT, inOrderOfPlaces } from './line-order.ts'

/** Capitals stand for Hebrew letters, as in Unicode's own examples. */
const hebrew = (text: string) => text.replace(/[A-Z]/g, (letter) => String.fromCharCode(letter.charCodeAt(0) + 0x58f))
const latin = (text: string) =>
  text.replace(/[\u05d0-\u05e9]/g, (letter) => String.fromCharCode(letter.charCodeAt(0) - 0x58f))

// A `<` marks a piece that runs from the right; its letters stay in reading order, as in `<CAR`.
test.each([
  ['', ['one ', 'two'], 'one |two'],
  ['', ['car is ', 'THE CAR', ' here'], 'car is |<THE CAR| here'],
  [FROM_RIGHT, ['THE ', 'CAR', ' is 20 %'], '< %|is 20|< |<CAR|<THE '],
  [FROM_RIGHT, ['COST 1,250 (OF ', 'abc', ')'], '<)|abc|< (OF |1,250|<COST '],
  [FROM_LEFT, ['COST', ' is 5'], '<COST| is 5'],
])('the pieces of a line stand in the order in which they are seen: %j %j', (direction, pieces, seen) => {
  const given = [direction, ...pieces].map((text) => ({ text: hebrew(text) }))
  // Direction marks are taken out, and pieces that held nothing else are dropped.
  const shown = inOrderOfPlaces(given)
    .map(({ text, isFromRight }) => (isFromRight ? '<' : '') + latin(text.replace(/[\u200e\u200f]/g, '')))
    .filter((text) => !/^<?$/.test(text))
  expect(shown.join('|')).toBe(seen)
})
