import {
  childOf,
  descendants,
  eachElement,
  elementsOf,
  parseXml,
  textOf,
  type XmlElement,
} from '@quillstead/office-package/xml'
import type { DocumentText } from './document.ts'
import { openOfficeParts } from '@quillstead/office-package/office-parts'

const WORKBOOK = 'xl/workbook.xml'

/** A row is a line that begins with its number. Tabs part the cells, so a number of tabs tells the column. */
export function sheetText(bytes: Uint8Array): DocumentText {
  const parts = openOfficeParts(bytes)
  const part = parts.get(WORKBOOK)
  if (!part) throw new Error('The document has no sheets')
  const workbook = parseXml(part)
  const targets = parts.targets(WORKBOOK)
  const texts = sharedTexts(parts.get('xl/sharedStrings.xml'))
  const { date1904 = '' } = childOf(workbook, 'workbookPr')?.attributes ?? {}
  const dates = { styles: dateStyles(parts.get('xl/styles.xml')), firstDay: /^(1|true)$/.test(date1904) ? DAY_1904 : 0 }

  const sheets = [...descendants(workbook, 'sheet')].map(({ attributes }) => {
    const lines = [`--- Sheet “${attributes['name'] ?? ''}” ---`]
    const sheet = parts.get(targets.get(attributes['r:id'] ?? '')?.path ?? '')
    if (sheet) {
      eachElement(sheet, ['row'], (row) => {
        const cells = cellsOf(row, (cell) => cellText(cell, texts, dates))
        if (cells.length > 0) lines.push([row.attributes['r'] ?? '', ...cells].join('\t'))
      })
    }
    return [...lines, ''].join('\n')
  })
  return { text: sheets.join('\n'), extent: `${sheets.length} ${sheets.length === 1 ? 'sheet' : 'sheets'}` }
}

/** By their places, up to the last one that holds something. */
function cellsOf(row: XmlElement, read: (cell: XmlElement) => string): string[] {
  const cells: string[] = []
  for (const cell of elementsOf(row)) {
    if (cell.name !== 'c') continue
    const text = read(cell)
    const column = columnOf(cell.attributes['r'] ?? '') ?? cells.length
    if (text === '' || column >= MAX_COLUMNS) continue
    while (cells.length < column) cells.push('')
    cells[column] = text.replace(/\s*[\r\n]+\s*/g, ' ')
  }
  return cells
}

/** As the format has them. */
const MAX_COLUMNS = 16_384

/** Columns are called A to Z, then AA, AB and so on. */
function columnOf(reference: string): number | undefined {
  const [letters] = /^[A-Z]{1,3}/.exec(reference) ?? []
  if (letters === undefined) return undefined
  return letters.split('').reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1
}

interface Dates {
  /** Of the cells that hold a date. */
  styles: ReadonlySet<string>
  /** Days are counted from here. */
  firstDay: number
}

function cellText(cell: XmlElement, texts: readonly string[], dates: Dates): string {
  const { t: type, s: style = '0' } = cell.attributes
  const value = childOf(cell, 'v')
  if (type === 'inlineStr') return plainText(cell)
  if (!value) return ''
  const text = textOf(value)
  if (type === 's') return texts[Number(text)] ?? ''
  if (type === 'b') return text === '1' ? 'TRUE' : 'FALSE'
  const isNumber = type === undefined || type === 'n'
  return isNumber && dates.styles.has(style) ? dateText(Number(text) + dates.firstDay) : text
}

function sharedTexts(part: Uint8Array | undefined): string[] {
  const texts: string[] = []
  if (part) eachElement(part, ['si'], (item) => void texts.push(plainText(item)))
  return texts
}

/** Without the hints how to pronounce it. */
function plainText(element: XmlElement): string {
  if (element.name === 't') return textOf(element)
  if (element.name === 'rPh') return ''
  return elementsOf(element).map(plainText).join('')
}

/** Dates are numbers that only look like dates. */
function dateStyles(part: Uint8Array | undefined): ReadonlySet<string> {
  const styles = new Set<string>()
  if (!part) return styles
  const root = parseXml(part)
  const ownFormats = new Map(
    [...descendants(root, 'numFmt')].map(({ attributes }) => [attributes['numFmtId'], attributes['formatCode'] ?? '']),
  )
  const formats = childOf(root, 'cellXfs')
  elementsOf(formats ?? root).forEach(({ attributes: { numFmtId = '' } }, index) => {
    const own = ownFormats.get(numFmtId)
    if (own === undefined ? BUILT_IN_DATES.test(numFmtId) : showsDate(own)) styles.add(String(index))
  })
  return styles
}

const BUILT_IN_DATES = /^(1[4-9]|2[0-2]|2[7-9]|3[0-6]|4[5-7]|5\d)$/

/** Texts in quotes, and colours in brackets, have letters too. */
function showsDate(format: string): boolean {
  return /[ymdhs]/i.test(format.replace(/"[^"]*"|\\.|\[[^\]]*\]/g, ''))
}

const DAY_MS = 24 * 60 * 60 * 1000
const DAY_1904 = 1462
/** Day 0 of the format, which believes in a 29th of February 1900. */
const EPOCH = Date.UTC(1899, 11, 30)

function dateText(days: number): string {
  const date = new Date(Math.round(EPOCH + days * DAY_MS))
  if (Number.isNaN(date.getTime())) return String(days)
  const [day, time] = date.toISOString().split('T') as [string, string]
  const minutes = time.slice(0, 5)
  if (days < 1) return minutes
  return minutes === '00:00' ? day : `${day} ${minutes}`
}
