/*
 * Pins down what typed texts become: numbers with the format that keeps their look, texts that
 * sums would pass over, and texts marked by an apostrophe. The rows of both tables go through
 * typedValue, and what stays text also through looksLikeNumber.
 */
import { expect, test } from 'vitest'
import { isCode, looksLikeNumber, typedValue } from './typed-value.ts'

test.each([
  ['1200.5', 1200.5, undefined],
  ['-1,200', -1200, '#,##0'],
  ['80.50', 80.5, '0.00'],
  ['$38.50', 38.5, '"$"#,##0.00'],
  ['1,200.00 €', 1200, '#,##0.00 "€"'],
  ['15 %', 0.15, '0%'],
  ['2026-01-31', 46053, 'yyyy-mm-dd'],
  ['2026-01-31 12:00', 46053.5, 'yyyy-mm-dd hh:mm'],
  ['8:30', 8.5 / 24, 'hh:mm'],
  ['36:00', 1.5, '[h]:mm'],
])('%s is a number that keeps its look', (text, number, look) => {
  expect(typedValue(text)).toEqual({ kind: 'number', number, look })
})

test.each([
  ['1.200,50', true],
  ['31.01.2026', true],
  ['1 200', true],
  ['01067', false],
  ['+49 170 1234567', false],
  ['DE89370400440532013000', false],
  ['12345678901234567890', false],
  ['2026-02-31', false],
  ['1E5', false],
  ['3/4', false],
  ['=', false],
])('%s stays text', (text, isMissedBySums) => {
  expect(typedValue(text)).toEqual({ kind: 'text', text })
  expect(looksLikeNumber(text)).toBe(isMissedBySums)
})

test('a text in place of a formula or a number begins with an apostrophe', () => {
  // The apostrophe of '90s stays, since the letter s can't belong to a number.
  expect(["'=A1", "'2026", "'90s"].map((text) => typedValue(text))).toEqual(
    ['=A1', '2026', "'90s"].map((text) => ({ kind: 'text', text })),
  )
  // A lone 0 is no code, since a digit has to follow the leading zero.
  expect(['01067', '1234567890123456', '900', '0'].map(isCode)).toEqual([true, true, false, false])
})
