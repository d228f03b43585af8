import { resolveLocaleFormat } from './locales.ts'

const BYTE_UNITS = ['B', 'KB', 'MB', 'GB', 'TB']

export function formatLocaleNumber(value: number, locale: string, options?: Intl.NumberFormatOptions): string {
  return numberFormat(resolveLocaleFormat(locale).numberLocale, options).format(value)
}

/** For example "1.5 KB". What is no size at all reads "0 B". */
export function formatByteSize(bytes: number, locale: string): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '0 B'
  let size = bytes
  let unit = 0
  while (size >= 1024 && unit < BYTE_UNITS.length - 1) {
    size /= 1024
    unit += 1
  }
  return `${formatLocaleNumber(size, locale, { maximumFractionDigits: size < 10 ? 1 : 0 })} ${BYTE_UNITS[unit]}`
}

/** For example "a, b, and c". */
export function formatLocaleList(items: readonly string[], locale: string): string {
  return new Intl.ListFormat(resolveLocaleFormat(locale).numberLocale, { type: 'conjunction' }).format(items)
}

// Making a formatter costs some 40 µs, a list of files wants hundreds, and there are only a few different ones.
const numberFormats = new Map<string, Intl.NumberFormat>()

function numberFormat(locale: string, options?: Intl.NumberFormatOptions): Intl.NumberFormat {
  const key = locale + JSON.stringify(options)
  let format = numberFormats.get(key)
  if (!format) {
    format = new Intl.NumberFormat(locale, options)
    numberFormats.set(key, format)
  }
  return format
}
