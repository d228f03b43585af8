import { expect, test } from 'vitest'
import { describeFileTime } from './file-time.ts'

const now = new Date(2026, 2, 9, 12).getTime()
const MINUTE = 60_000

test.each([
  [now - MINUTE + 1, '刚刚'],
  [now - 5 * MINUTE, '5 分钟前'],
  [now - 60 * MINUTE, '1 小时前'],
  [now - 24 * 60 * MINUTE, '03.08'],
  [new Date(2025, 11, 31, 12).getTime(), '2025.12.31'],
  [0, ''],
  [NaN, ''],
  [undefined, ''],
])('%s was %j', (modifiedMs, text) => {
  expect(describeFileTime(modifiedMs, now)).toBe(text)
})
