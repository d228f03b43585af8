/*
 * Words a file's age in steps: just now, minutes, hours, and from 24 hours on the day, with its
 * year when that isn't the current one.
 */
import { interfaceLocale } from '../shell/text/i18n.ts'
import { fileText } from './file-texts.ts'

/** How long ago the file was changed, or on which day; empty when nobody knows. */
export function describeFileTime(modifiedMs: number | undefined, now = Date.now()): string {
  if (!modifiedMs || !(modifiedMs > 0)) return ''
  // Rounds down, so 119 minutes give 1 hour below. A time in the future gives a negative number
  // and reads as just now.
  const minutes = Math.floor((now - modifiedMs) / 60_000)
  if (minutes < 1) return fileText('row.justNow')
  if (minutes < 60) return fileText('row.minutesAgo', { minutes })
  const hours = Math.floor(minutes / 60)
  return hours < 24 ? fileText('row.hoursAgo', { hours }) : describeDay(new Date(modifiedMs), new Date(now))
}

function describeDay(day: Date, today: Date): string {
  const isThisYear = day.getFullYear() === today.getFullYear()
  if (interfaceLocale.value !== 'zh-CN') return (isThisYear ? ENGLISH_DAY : ENGLISH_DATE).format(day)
  // Months count from 0 here; 8 March becomes 03 and 08.
  const parts = [day.getMonth() + 1, day.getDate()].map((part) => String(part).padStart(2, '0'))
  return [...(isThisYear ? [] : [day.getFullYear()]), ...parts].join('.')
}

const ENGLISH_DAY = new Intl.DateTimeFormat('en-US', { day: 'numeric', month: 'short' })
const ENGLISH_DATE = new Intl.DateTimeFormat('en-US', { day: 'numeric', month: 'short', year: 'numeric' })
