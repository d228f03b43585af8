import { childOf, descendants, elementsOf, parseXml, type XmlElement } from './xml.ts'

/**
 * Dates in workbooks are numbers, and only the style of a cell tells them apart. Gives the stored number as a date, a time
 * or both; undefined when the cell shows something else.
 */
export type ReadDate = (cell: XmlElement, stored: string) => string | undefined

/** For the cells of a workbook, given its main part and the one with its styles. */
export function dateReader(workbook: XmlElement, styles: Uint8Array | undefined): ReadDate {
  const formats = styles ? dateStyles(parseXml(styles)) : new Map<string, DateFormat>()
  const firstDay = countsFrom1904(workbook) ? DAY_1904 : 0
  return ({ attributes: { t: type = 'n', s: style = '0' } }, stored) => {
    const format = type === 'n' ? formats.get(style) : undefined
    const days = Number(stored)
    if (!format || stored === '' || !(days >= 0 && days < END)) return undefined
    if (format === 'duration') return durationText(days)
    return dateText(days >= 1 ? days + firstDay : days)
  }
}

/** Workbooks from old Apple computers count their days from another one. */
export function countsFrom1904(workbook: XmlElement): boolean {
  return /^(1|true)$/.test(childOf(workbook, 'workbookPr')?.attributes['date1904'] ?? '')
}

export const DAY_1904 = 1462

/** The number of a day that a workbook stores. */
export function dayNumber(date: Date): number {
  return (date.getTime() - EPOCH) / DAY_MS
}

type DateFormat = 'date' | 'duration'

function dateStyles(root: XmlElement): Map<string, DateFormat> {
  const ownFormats = new Map(
    [...descendants(root, 'numFmt')].map(({ attributes }) => [attributes['numFmtId'], attributes['formatCode'] ?? '']),
  )
  const styles = new Map<string, DateFormat>()
  elementsOf(childOf(root, 'cellXfs') ?? root).forEach(({ attributes: { numFmtId = '' } }, index) => {
    const own = ownFormats.get(numFmtId)
    const format = own === undefined ? builtInFormat(numFmtId) : ownFormat(own)
    if (format) styles.set(String(index), format)
  })
  return styles
}

function builtInFormat(id: string): DateFormat | undefined {
  if (id === BUILT_IN_DURATION) return 'duration'
  return BUILT_IN_DATES.test(id) ? 'date' : undefined
}

/** Texts in quotes, colours in brackets and blanks as wide as a letter have letters too. */
function ownFormat(code: string): DateFormat | undefined {
  if (/\[(h+|m+|s+)\]/i.test(code)) return 'duration'
  return /[ymdhs]/i.test(code.replace(/"[^"]*"|[\\_*].|\[[^\]]*\]/g, '')) ? 'date' : undefined
}

/** Their formats aren't written down in workbooks, and many differ from region to region. */
const BUILT_IN_DATES = /^(1[4-9]|2[0-2]|2[7-9]|3[0-6]|4[57]|5\d)$/
const BUILT_IN_DURATION = '46'

const DAY_MS = 24 * 60 * 60 * 1000
/** Day 0 of the format, which believes in a 29th of February 1900. */
const EPOCH = Date.UTC(1899, 11, 30)
/** The year 10000. */
const END = 2_958_466

export function dateText(days: number): string {
  const [day, time] = new Date(EPOCH + toSeconds(days) * 1000).toISOString().split('T') as [string, string]
  const clock = time.slice(0, time.startsWith(':00', 5) ? 5 : 8)
  if (days < 1) return clock
  return clock === '00:00' ? day : `${day} ${clock}`
}

export function durationText(days: number): string {
  const seconds = toSeconds(days)
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60]
  return parts
    .slice(0, seconds % 60 === 0 ? 2 : 3)
    .map((part) => String(part).padStart(2, '0'))
    .join(':')
}

function toSeconds(days: number): number {
  return Math.round((days * DAY_MS) / 1000)
}
