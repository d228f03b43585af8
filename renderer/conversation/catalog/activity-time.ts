import { timeFormat } from '../../shell/text/time-text.ts'
import { translate } from '../../shell/text/translate.ts'

/** What tells apart the runs of an automation. */
export function runLabel(isoTime: string): string {
  const time = new Date(isoTime)
  const parts = isOverAYearAgo(time, new Date())
    ? ({ dateStyle: 'medium' } as const)
    : ({ month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' } as const)
  return timeFormat(parts).format(time)
}

/** The day of an activity, in a few letters. Empty for what is no time. `today` is a date's own text for its day. */
export function dayLabel(isoTime: string, today = new Date().toDateString()): string {
  const time = new Date(isoTime)
  if (Number.isNaN(time.getTime())) return ''
  if (time.toDateString() === today) return translate('desktop.vnext.conversation.history.today')
  // The same day of another year would read alike.
  const isOld = isOverAYearAgo(time, new Date(today))
  return timeFormat({ month: 'short', ...(isOld ? { year: 'numeric' } : { day: 'numeric' }) }).format(time)
}

function isOverAYearAgo(time: Date, now: Date): boolean {
  return time < new Date(now.getFullYear() - 1, now.getMonth(), now.getDate() + 1)
}
