import { timeFormat } from '../../shell/text/time-text.ts'
import { translate } from '../../shell/text/translate.ts'

/** The day of an activity, in a few letters. Empty for what is no time. `today` is a date's own text for its day. */
export function dayLabel(isoTime: string, today = new Date().toDateString()): string {
  const time = new Date(isoTime)
  if (Number.isNaN(time.getTime())) return ''
  return time.toDateString() === today
    ? translate('desktop.vnext.conversation.history.today')
    : timeFormat({ month: 'short', day: 'numeric' }).format(time)
}
