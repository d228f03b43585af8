import { interfaceLocale } from '../../shell/text/i18n.ts'

/** A day with its time, as people write it. */
export function timeText(time: Date | number | string): string {
  return new Date(time).toLocaleString(interfaceLocale.value, { dateStyle: 'medium', timeStyle: 'short' })
}
