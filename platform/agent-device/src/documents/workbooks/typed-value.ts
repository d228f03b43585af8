import { dayNumber } from '@quillstead/office-package/cell-dates'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'

/** What somebody means by typing a text into a cell. */
export type TypedValue =
  | { kind: 'text'; text: string }
  | { kind: 'number'; number: number; look: string | undefined }
  | { kind: 'flag'; flag: boolean }
  /** Without "=". */
  | { kind: 'formula'; formula: string }

/**
 * Numbers are written as in English, with a currency or "%" if need be, dates as 2026-01-31. They keep their look. Anything
 * that isn't surely a number is text: nobody wants a telephone number to change.
 */
export function typedValue(text: string): TypedValue {
  if (text.startsWith('=') && text.length > 1) return { kind: 'formula', formula: closed(text.slice(1).trim()) }
  if (/^(true|false)$/i.test(text)) return { kind: 'flag', flag: /^t/i.test(text) }
  const number = numberIn(text) ?? timeIn(text)
  if (number) return { kind: 'number', ...number }
  // As people tell programs that they mean a text.
  const [, quoted] = /^'(=.*|[\d.,:+$€£¥%-]+)$/s.exec(text) ?? []
  return { kind: 'text', text: quoted ?? text }
}

/** Programs take a workbook for damaged when a cell holds more. */
const MAX_TEXT = 32_767

export function requireFits(cell: string, value: TypedValue): void {
  if (value.kind === 'text' && value.text.length > MAX_TEXT) {
    throw new ToolFailure(`The text for ${cell} has ${value.text.length} letters, and a cell holds ${MAX_TEXT}`)
  }
}

/** Sums pass over what only looks like a number or a date. */
export function looksLikeNumber(text: string): boolean {
  return (
    /^[-+]?[$€£¥]?\s?(\d{1,3}([.'’\s]\d{3})+(,\d+)?|\d+,\d+)\s?([%$€£¥]|[A-Z]{3})?$/.test(text) || LOCAL_DATE.test(text)
  )
}

/** Numbers of which every digit counts, such as 01067 or those of bank accounts. */
export function isCode(text: string): boolean {
  return /^(0\d+|\d{16,})$/.test(text)
}

/** Programs add the last parentheses when people forget them. */
function closed(formula: string): string {
  const signs = formula.replace(/"[^"]*"|'[^']*'/g, '')
  const missing = signs.split('(').length - signs.split(')').length
  return formula + ')'.repeat(Math.max(0, missing))
}

interface ShownNumber {
  number: number
  /** The format that makes it look as it was typed, unless that is the usual one. */
  look: string | undefined
}

const LOCAL_DATE = /^\d{1,2}([./])\d{1,2}\1(\d{2}|\d{4})$/
const NUMBER = /^([-+−]?)([$€£¥₹]?)\s?((?:\d{1,3}(?:,\d{3})+|\d+)(?:\.(\d+))?)\s?([%$€£¥₹]?)$/
/** More can't be stored. */
const MAX_DIGITS = 15

function numberIn(text: string): ShownNumber | undefined {
  const [, sign = '', before = '', digits = '', decimals = '', after = ''] = NUMBER.exec(text) ?? []
  const plain = digits.replaceAll(',', '')
  if (!plain || /^0\d/.test(plain) || (before && after)) return undefined
  if (plain.replace('.', '').replace(/^0+/, '').length > MAX_DIGITS) return undefined
  const amount = /[-−]/.test(sign) ? -Number(plain) : Number(plain)
  const number = after === '%' ? Number((amount / 100).toPrecision(MAX_DIGITS)) : amount
  const isUsual = !before && !after && digits === plain && !decimals.endsWith('0')
  if (isUsual) return { number, look: undefined }
  const isAmount = Boolean(before || after) && after !== '%'
  const look = (isAmount || digits !== plain ? '#,##0' : '0') + (decimals && `.${'0'.repeat(decimals.length)}`)
  return { number, look: (before && `"${before}"`) + look + (after === '%' ? after : after && ` "${after}"`) }
}

function timeIn(text: string): ShownNumber | undefined {
  const [, day, clock] = /^(\d{4}-\d\d-\d\d)?(?:(?:^|[ T])(\d{1,3}:[0-5]\d(?::[0-5]\d)?))?$/.exec(text) ?? []
  const [hours = 0, minutes = 0, seconds = 0] = clock?.split(':').map(Number) ?? []
  const time = (hours * 3600 + minutes * 60 + seconds) / 86_400
  const clockLook = clock && ['hh:mm', ...(clock.split(':').length > 2 ? ['ss'] : [])].join(':')
  if (!day) return clockLook ? { number: time, look: time < 1 ? clockLook : clockLook.replace('hh', '[h]') } : undefined
  const date = new Date(`${day}T00:00:00Z`)
  // There is no 31st of February, and there are no days before 1900.
  const isDay = !Number.isNaN(date.getTime()) && date.toISOString().startsWith(day) && date.getUTCFullYear() > 1900
  if (!isDay || time >= 1) return undefined
  return { number: dayNumber(date) + time, look: ['yyyy-mm-dd', clockLook].filter(Boolean).join(' ') }
}
