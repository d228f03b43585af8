import { interfaceLocale } from '../../shell/text/i18n.ts'
import { translate } from '../../shell/text/translate.ts'

/** The day of an activity, in a few letters. Empty for what is no time. `today` is a date's own text for its day. */
export function dayLabel(isoTime: string, today = new Date().toDateString()): string {
  const time = new Date(isoTime)
  if (Number.isNaN(time.getTime())) return ''
  return time.toDateString() === today
    ? translate('desktop.vnext.conversation.history.today')
    : dayFormat().format(time)
}

let known: { locale: string; format: Intl.DateTimeFormat } | undefined

/** Making one takes longer than drawing a row. */
function dayFormat(): Intl.DateTimeFormat {
  const locale = interfaceLocale.value
  if (known?.locale !== locale) {
    known = { locale, format: new Intl.DateTimeFormat(locale, { month: 'short', day: 'numeric' }) }
  }
  return known.format
}
