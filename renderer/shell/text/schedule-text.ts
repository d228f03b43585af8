import type { AutomationJobSchedule } from '@quillstead/types/interaction-documents'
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
      const daily = dailyTimeOf(rule)
      if (daily) {
        const time = describeClock(new Date(2000, 0, 1, daily.hour, daily.minute))
        return !zone || zone === systemTimeZone()
          ? translate('desktop.automation.scheduleLabel.daily', { time })
          : translate('desktop.automation.scheduleLabel.dailyInZone', { time, zone })
      }
      return zone
        ? translate('desktop.automation.scheduleLabel.cronInZone', { rule, zone })
        : translate('desktop.automation.scheduleLabel.cron', { rule })
    }
  }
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

const DAILY_RULE = /^(\d{1,2})\s+(\d{1,2})\s+\*\s+\*\s+\*$/
const TIMESTAMP = { year: 'numeric', month: 'numeric', day: 'numeric', hour: 'numeric', minute: '2-digit' } as const
const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS

function clamp(number: number, maximum: number): number {
  return Math.min(Math.max(number, 0), maximum)
}
