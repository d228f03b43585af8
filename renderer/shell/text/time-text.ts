import { interfaceLocale } from './i18n.ts'

/** The time of day, for example "2:32 PM" or "14:32". */
export function describeClock(time: Date | number | string): string {
  return timeFormat({ hour: 'numeric', minute: '2-digit' }).format(new Date(time))
}

/** A day with its time, as people write it. */
export function describeMoment(time: Date | number | string): string {
  return timeFormat({ dateStyle: 'medium', timeStyle: 'short' }).format(new Date(time))
}

/** The time alone for today, and the day before it for all others. */
export function describeRecent(time: Date | number | string): string {
  return new Date(time).toDateString() === new Date().toDateString() ? describeClock(time) : describeMoment(time)
}

/**
 * In the language of the page, as the system writes times where it speaks that language too. Kept, since making one
 * costs as much as a hundred times that it formats.
 */
export function timeFormat(parts: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const key = JSON.stringify([interfaceLocale.value, parts])
  let format = formats.get(key)
  if (!format) {
    // Texts in Arabic have Western digits, wherever they are read.
    const options = { ...parts, numberingSystem: 'latn' }
    formats.set(key, (format = new Intl.DateTimeFormat(localeOfTimes(), options)))
  }
  return format
}

const formats = new Map<string, Intl.DateTimeFormat>()

/** People in Britain and in America read the same English, and have other clocks. */
function localeOfTimes(): string {
  const system = new Intl.DateTimeFormat().resolvedOptions().locale
  const isSameLanguage = new Intl.Locale(system).language === new Intl.Locale(interfaceLocale.value).language
  return isSameLanguage ? system : interfaceLocale.value
}
