/*
 * Checks which path pathBeside gives for an address in a note, and which addresses give none.
 */
import { expect, test } from 'vitest'
import { pathBeside } from './path-beside.ts'

// In "Invoice%20%232.pdf#page=3" the part from "#" on goes before decoding, so the "#" out of %23
// stays in the name.
test.each([
  ['costs.svg', '/house/notes/costs.svg'],
  ['../plan.md#roof', '/house/notes/../plan.md'],
  ['plan.md?v=1.2#roof', '/house/notes/plan.md'],
  ['plan#roof', '/house/notes/plan'],
  ['Invoice #2.pdf', '/house/notes/Invoice #2.pdf'],
  ['Invoice%20%232.pdf#page=3', '/house/notes/Invoice #2.pdf'],
  ['100%.png', '/house/notes/100%.png'],
  ['/photos/us.jpg', '/photos/us.jpg'],
  ['#1.2-roof', undefined],
  ['https://news.example/a.png', undefined],
  ['//news.example/a.png', undefined],
])('%s beside a note is %s', (address, path) => {
  expect(pathBeside('/house/notes/letter.md', address)).toBe(path)
})
