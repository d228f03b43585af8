/*
 * Runs lists of cell texts through `isFigure` and `isEmptyCell`. Each assertion keeps the texts
 * that go the wrong way, or the right one, and compares that list, so a failure shows the texts
 * themselves instead of a bare false.
 */
import { expect, test } from 'vitest'
import { isEmptyCell, isFigure } from './figures.ts'

test.each<[what: string, texts: string[]]>([
  ['numbers', ['0', ' 12 ', '1,200.50', '1.250,5', "1'200", '1’200', '12 500', '12\u00a0500', '2026', '7.']],
  ['less and more than nothing', ['-5', '− 5', '+3 %', '(1,200)', '(5%)', '$ (1,200.00)', '(3 Mio. €)', '≈ 40']],
  ['money', ['€5', '-$5', '$-5', '12 €', '€ 6.2 M', '3 Mio. €', 'CHF 1’200', 'EUR 12', '12 EUR', '¥1,200', '12元']],
  ['units', ['1.250 MWh', '12 m²', '80 km/h', '20 °C', '2x', '12 pcs.', '5 ‰', '24h', '12 boxes']],
  ['spans and dates of numbers', ['10–12 %', '2026-05-03', '3.5.2026']],
])('%s are figures', (_, texts) => {
  expect(texts.filter((text) => !isFigure(text))).toEqual([])
})

// "3 May" has the shape of a number with a unit of up to five letters, as "12 boxes" has; the
// check for months alone keeps it out.
test.each<[what: string, texts: string[]]>([
  ['nothing', ['', ' ', '–', '—', '-', '€', '%', '()', 'n/a']],
  ['days', ['3 May', '12 March', '3 Mrz', '3 juin', '5 août', '3. Mai', 'May 2026', 'MAY 2026']],
  ['words with a number', ['12 boxes, used', '2nd floor', '3 rooms upstairs', 'Q1', 'INV001', 'ISO 9001', 'Ann (5)']],
  ['marks', ['(a)', '✓', '1a2b']],
])('%s: no figures', (_, texts) => {
  expect(texts.filter(isFigure)).toEqual([])
})

test('a dash is as good as an empty cell, and a word or a sign isn’t', () => {
  expect(['', ' ', '–', '-', '—', '--', 'a', '0', '✓', '€'].filter(isEmptyCell)).toEqual(['', ' ', '–', '-', '—', '--'])
})

test('a long cell costs no time', () => {
  const start = performance.now()
  // Both texts fail at their last letters, after all blanks and digits have matched. Tries that
  // grow with the square of the length would take billions of steps.
  expect(isFigure(`1${' '.repeat(100_000)}x y`)).toBe(false)
  expect(isFigure(`${'1 '.repeat(50_000)}x y`)).toBe(false)
  expect(performance.now() - start).toBeLessThan(1000)
})
