/*
 * Checks number and byte size texts, including unit limits and rounding.
 */
import { expect, test } from 'vitest'
import { formatByteSize, formatLocaleNumber } from './number-format.ts'

// 15,900 / 1024 is about 15.5; from 10 upwards no decimals are kept, hence "16 KB". Beyond TB only
// the number grows.
test.each([
  [0, '0 B'],
  [-5, '0 B'],
  [Number.NaN, '0 B'],
  [0.5, '0.5 B'],
  [1023, '1,023 B'],
  [1024, '1 KB'],
  [1536, '1.5 KB'],
  [15_900, '16 KB'],
  [1024 ** 3, '1 GB'],
  [5000 * 1024 ** 4, '5,000 TB'],
])('%d bytes read %s', (bytes, text) => {
  expect(formatByteSize(bytes, 'en-US')).toBe(text)
})

test('numbers follow the locale, and its options each other', () => {
  expect(formatByteSize(1536, 'de')).toBe('1,5 KB')
  expect(formatLocaleNumber(0.256, 'en-US', { style: 'percent' })).toBe('26%')
  expect(formatLocaleNumber(1234.5, 'en-US')).toBe('1,234.5')
  expect(formatLocaleNumber(1234.5, 'ar')).toBe('1,234.5')
})
