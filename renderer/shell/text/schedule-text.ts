import type { AutomationJobSchedule } from '@quillstead/types/interaction-documents'
import { interfaceLocale } from './i18n.ts'
import { describeClock, timeFormat } from './time-text.ts'
import { translate } from './translate.ts'

/** When the agent does something by itself, as people say it. */
export function formatSchedule(schedule: AutomationJobSchedule): string {
  switch (schedule.kind) {
    case 'at':
      return translate('desktop.automation.scheduleLabel.once', { time: formatTimestamp(Date.parse(schedule.at)) })
    case 'every':
      return formatInterval(Math.max(1, Math.floor(schedule.everyMs)))
    case 'cron': {
      const { expr: rule, tz: zone } = schedule
      const days = daysInWords(rule)
      const text = days ?? translate('desktop.automation.scheduleLabel.cron', { rule })
      // Whoever reads it has their own clock in mind.
      return !zone || zone === systemTimeZone()
        ? text
        : translate('desktop.automation.scheduleLabel.inZone', { text, zone })
    }
  }
}

/** Nothing for rules that are more than days and a time. */
function daysInWords(rule: string): string | undefined {
  const [, minute, hour, monthDays, weekdays] = RULE_OF_DAYS.exec(rule.trim()) ?? []
  if (!minute || !hour || !monthDays || !weekdays) return undefined
  const time = describeClock(new Date(2000, 0, 1, clamp(Number(hour), 23), clamp(Number(minute), 59)))
  if (monthDays === '*' && weekdays === '*') return translate('desktop.automation.scheduleLabel.daily', { time })
  if (monthDays === '*') {
    const days = weekdaysOf(weekdays)
    if (!days) return undefined
    if (days.join() === '1,2,3,4,5') return translate('desktop.automation.scheduleLabel.weekdays', { time })
    // The first day of 2023 was a Sunday.
    const names = days.map((day) => timeFormat({ weekday: 'long' }).format(new Date(2023, 0, 1 + day)))
    return translate('desktop.automation.scheduleLabel.weekly', { time, days: together(names) })
  }
  const isPlain = weekdays === '*' && monthDays.split(',').every((day) => Number(day) >= 1 && Number(day) <= 31)
  if (!isPlain) return undefined
  const dates = monthDays.split(',')
  return translate('desktop.automation.scheduleLabel.monthly', { time, count: dates.length, days: together(dates) })
}

/** From 0, Sunday, on. Nothing for steps and what is no day. */
function weekdaysOf(list: string): number[] | undefined {
  const days = list.split(',').flatMap((part) => {
    const [first = -1, last = first, ...rest] = part.split('-').map((day) => {
      const index = WEEKDAYS.indexOf(day.toLowerCase())
      return index < 0 && /^[0-7]$/.test(day) ? Number(day) : index
    })
    if (first < 0 || last < first || rest.length > 0) return [Number.NaN]
    return Array.from({ length: last - first + 1 }, (_, index) => (first + index) % 7)
  })
  return days.some(Number.isNaN) ? undefined : [...new Set(days)].sort((one, other) => one - other)
}

function together(parts: readonly string[]): string {
  // Between days, Chinese needs no word for "and".
  const style = interfaceLocale.value === 'zh-CN' ? 'narrow' : 'long'
  return new Intl.ListFormat(interfaceLocale.value, { type: 'conjunction', style }).format(parts)
}

function formatInterval(ms: number): string {
  if (ms === HOUR_MS) return translate('desktop.automation.scheduleLabel.hour')
  if (ms % HOUR_MS === 0) return translate('desktop.automation.scheduleLabel.hours', { count: ms / HOUR_MS })
  return ms % MINUTE_MS === 0
    ? translate('desktop.automation.scheduleLabel.minutes', { count: ms / MINUTE_MS })
    : translate('desktop.automation.scheduleLabel.milliseconds', { count: ms })
}

/** On the user's clock. */
export function formatTimestamp(time: number | undefined): string {
  return time !== undefined && Number.isFinite(time) && time > 0 ? timeFormat(TIMESTAMP).format(time) : '--'
}

/** Null for a rule that means something else than once a day. */
export function dailyTimeOf(rule: string): { hour: number; minute: number } | null {
  const [, minute, hour] = DAILY_RULE.exec(rule.trim()) ?? []
  return minute === undefined ? null : { hour: clamp(Number(hour), 23), minute: clamp(Number(minute), 59) }
}

/** In containers the system may name a zone that no date function knows. */
export function systemTimeZone(): string {
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions()
  try {
    new Intl.DateTimeFormat('en', { timeZone })
    return timeZone || 'UTC'
  } catch {
    return 'UTC'
  }
}

const RULE_OF_DAYS = /^(\d{1,2})\s+(\d{1,2})\s+(\*|\d{1,2}(?:,\d{1,2})*)\s+\*\s+(\*|[\w,-]+)$/
const WEEKDAYS = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat']
const DAILY_RULE = /^(\d{1,2})\s+(\d{1,2})\s+\*\s+\*\s+\*$/
const TIMESTAMP = { year: 'numeric', month: 'numeric', day: 'numeric', hour: 'numeric', minute: '2-digit' } as const
const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS

function clamp(number: number, maximum: number): number {
  return Math.min(Math.max(number, 0), maximum)
}
