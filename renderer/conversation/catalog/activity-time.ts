import { timeFormat } from '../../shell/text/time-text.ts'
import { translate } from '../../shell/text/translate.ts'

/** What tells apart the runs of an automation. */
export function runLabel(isoTime: string): string {
  return timeFormat({ month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' }).format(new Date(isoTime))
}

/** The day of an activity, in a few letters. Empty for what is no time. `today` is a date's own text for its day. */
export function dayLabel(isoTime: string, today = new Date().toDateString()): string {
  const time = new Date(isoTime)
  if (Number.isNaN(time.getTime())) return ''
  return time.toDateString() === today
    ? translate('desktop.vnext.conversation.history.today')
    : timeFormat({ month: 'short', day: 'numeric' }).format(time)
}
