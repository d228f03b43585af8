/*
 * Checks the wording for ages from under a minute up to another year, in Chinese and English,
 * against one fixed moment.
 */
import { beforeAll, describe, expect, test } from 'vitest'
import { setInterfaceLocale } from '../shell/text/i18n.ts'
import { describeFileTime } from './file-time.ts'

/**
 * Noon in local time, so that 24 hours earlier is the day before in the time zone of the test run.
 */
const now = new Date(2026, 2, 9, 12).getTime()
const MINUTE = 60_000

const MOMENTS: [modifiedMs: number | undefined, chinese: string, english: string][] = [
  [now - MINUTE + 1, '刚刚', 'Just now'],
  [now - 5 * MINUTE, '5 分钟前', '5 min ago'],
  [now - 60 * MINUTE, '1 小时前', '1 h ago'],
  [now - 24 * 60 * MINUTE, '03.08', 'Mar 8'],
  [new Date(2025, 11, 31, 12).getTime(), '2025.12.31', 'Dec 31, 2025'],
  [0, '', ''],
  [NaN, '', ''],
  [undefined, '', ''],
]

describe.each([
  ['zh-CN', 1],
  ['en-US', 2],
] as const)('%s', (locale, column) => {
  beforeAll(() => setInterfaceLocale(locale))

  test('times are told shortly', () => {
    const told = MOMENTS.map(([modifiedMs]) => describeFileTime(modifiedMs, now))
    expect(told).toEqual(MOMENTS.map((moment) => moment[column]))
  })
})
