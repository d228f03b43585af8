import { beforeAll, expect, test } from 'vitest'
import { setInterfaceLocale } from './i18n.ts'
import { formatSchedule, systemTimeZone } from './schedule-text.ts'

beforeAll(() => setInterfaceLocale('en-US'))

test.each([
  ['0 8 * * *', 'Daily, 8:00 AM'],
  ['0 8 * * 1-5', 'Every weekday, 8:00 AM'],
  ['30 17 * * MON-FRI', 'Every weekday, 5:30 PM'],
  ['0 9 * * 1', 'Every Monday, 9:00 AM'],
  ['0 9 * * 4,7', 'Every Sunday and Thursday, 9:00 AM'],
  ['0 9 1,15 * *', 'Each month on days 1 and 15, 9:00 AM'],
  ['0 9 1 * 1', 'Cron · 0 9 1 * 1'],
  ['0 9 * * 1/2', 'Cron · 0 9 * * 1/2'],
  ['*/5 * * * *', 'Cron · */5 * * * *'],
])('%s is "%s"', (expr, text) => {
  expect(formatSchedule({ kind: 'cron', expr, tz: systemTimeZone() })).toBe(text)
  expect(formatSchedule({ kind: 'cron', expr, tz: 'Pacific/Chatham' })).toBe(`${text} (Pacific/Chatham)`)
})

test('in Chinese, too, it reads as people say it', async () => {
  await setInterfaceLocale('zh-CN')
  const texts = ['0 8 * * 1-5', '0 9 * * 1,4', '0 9 1,15 * *'].map((expr) => formatSchedule({ kind: 'cron', expr }))
  expect(texts).toEqual(['每个工作日 8:00', '每星期一、星期四 9:00', '每月 1、15 日 9:00'])
})
