import { childOf, descendants, elementsOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { EMU_PER_POINT, type Setting } from '../deck/lay-paragraphs.ts'
import { layTable } from '../deck/lay-tables.ts'
import { drawn, paragraphsOf, writeText } from './place-text.ts'
import type { Box } from './slide-places.ts'
import { WritingError } from './writing-error.ts'

/** The cells of a table, row by row. A cell that covers several stands in the first of them. */
export function readTable(table: XmlElement): string[][] {
  return rowsOf(table).map((row) => cellsOf(row).map(readCell))
}

/** Its lines, whether they are paragraphs or not. */
export function readCell(cell: XmlElement): string {
  const paragraphs = elementsOf(childOf(cell, 'txBody') ?? cell).filter(({ name }) => name === 'p')
  const lines = paragraphs.map((paragraph) =>
    elementsOf(paragraph)
      .map((part) => (part.name === 'br' ? '\n' : textOf(part)))
      .join(''),
  )
  return lines.join('\n').trim()
}

/** A dash before a number is no point. */
export function shownInCell(text: string): string {
  return text.replace(/^(\s*)-\s+/gm, '$1–\u00a0')
}

/** A table with the look of `sample`, which fits into the box. */
export function writeTable(
  given: readonly (readonly string[])[],
  box: Box,
  sample: XmlElement,
  setting: Setting,
): XmlElement {
  const rows = checkedRows(given)
  const usual = usualSize(sample)
  const largest = Math.min(usual, rows.length > 10 ? 12 : rows.length > 8 ? 14 : rows.length > 6 ? 16 : 18)
  let height = 0
  for (const size of [largest, ...SIZES.filter((smaller) => smaller < largest)]) {
    const table = fill(sample, rows, box, size === usual ? undefined : size, setting)
    height = heightOf(table)
    if (height <= box.height + 1) return table
  }
  const fitting = Math.floor((rows.length * box.height) / height)
  return refuse(
    `The table has ${rows.length} rows, and about ${fitting} fit. Keep those that matter, shorten their texts, or make several pages.`,
  )
}

/** With rows as high as their texts need. */
export function heightOfTable(frame: XmlElement, setting: Setting): number {
  const [table] = descendants(structuredClone(frame), 'tbl')
  if (!table) return 0
  layTable(table, setting)
  return heightOf(table)
}

export function heightOf(table: XmlElement): number {
  return rowsOf(table).reduce((sum, { attributes }) => sum + Number(attributes.h), 0) / EMU_PER_POINT
}

const SIZES = [16, 14, 12]
const USUAL_SIZE = 18
const MOST_COLUMNS = 10
const ROW_HEIGHT = { min: 24, max: 54 }
/** In letters; longer texts break. */
const COLUMN = { min: 6, max: 30 }

function fill(
  sample: XmlElement,
  rows: readonly (readonly string[])[],
  box: Box,
  size: number | undefined,
  setting: Setting,
): XmlElement {
  const columns = rows[0]!.map((_, column) => rows.map((row) => row[column]!))
  const areNumbers = columns.map(([, ...texts]) => texts.every((text) => NUMBER.test(text)))
  const height = Math.min(ROW_HEIGHT.max, Math.max(ROW_HEIGHT.min, box.height / rows.length))
  const patterns = rowsOf(sample).map(cellsOf)
  const written = rows.map((texts, row) => {
    const pattern = patternOf(patterns, row, rows.length)
    const cells = texts.map((text, column) => {
      const cell = structuredClone(patternOf(pattern, column, texts.length, true))
      cell.attributes = {}
      // The first column says what the others are about.
      writeCell(cell, text, column > 0 && areNumbers[column]!, size, setting)
      return cell
    })
    return drawn('tr', { h: emu(height) }, cells)
  })
  const grid = drawn(
    'tblGrid',
    {},
    widthsOf(columns, box.width).map((width) => drawn('gridCol', { w: emu(width) })),
  )
  const properties = childOf(sample, 'tblPr')
  const table = drawn('tbl', {}, [...(properties ? [properties] : []), grid, ...written])
  // Rows grow with their texts, and say so: not every program measures them anew.
  const laid = structuredClone(table)
  layTable(laid, setting)
  for (const [index, { attributes }] of rowsOf(laid).entries()) written[index]!.attributes = { h: attributes.h! }
  return table
}

const NUMBER = /^[\s\d.,%€$£¥+−–-]*$/

/** First and last ones look like those of the sample, and between them all that it has take turns. */
function patternOf<Part>(patterns: readonly Part[], index: number, length: number, isColumn = false): Part {
  const last = patterns.length - 1
  if (index === 0 || last === 0) return patterns[0]!
  if (index === length - 1) return patterns[last]!
  const inner = Math.max(1, last - 1)
  return patterns[1 + (isColumn ? Math.min(index - 1, inner - 1) : (index - 1) % inner)]!
}

function writeCell(
  cell: XmlElement,
  text: string,
  isNumber: boolean,
  size: number | undefined,
  setting: Setting,
): void {
  writeText(cell, shownInCell(text), paragraphsOf(cell), setting.origins)
  for (const paragraph of elementsOf(childOf(cell, 'txBody') ?? cell).filter(({ name }) => name === 'p')) {
    const known = childOf(paragraph, 'pPr')
    const usual = known?.attributes.algn
    const properties = known ?? drawn('pPr')
    properties.attributes = { ...properties.attributes, algn: isNumber ? 'r' : usual === 'ctr' ? 'ctr' : 'l' }
    if (!known) paragraph.children.unshift(properties)
    for (const run of elementsOf(paragraph)) {
      const look = childOf(run, 'rPr')
      if (look && size !== undefined) look.attributes = { ...look.attributes, sz: String(size * 100) }
    }
  }
}

export function checkedRows(given: readonly (readonly unknown[])[]): string[][] {
  const rows = given.filter((row) => row.length > 0)
  const length = Math.max(0, ...rows.map((row) => row.length))
  if (rows.length === 0) refuse('A table needs rows, each a list of its cells.')
  if (length > MOST_COLUMNS) refuse(`The table has ${length} columns, and ${MOST_COLUMNS} can be read. Leave some out.`)
  return rows.map((row) => Array.from({ length }, (_, column) => String(row[column] ?? '').trim()))
}

/** By their longest texts. */
function widthsOf(columns: readonly (readonly string[])[], width: number): number[] {
  const lengths = columns.map((texts) => {
    const longest = Math.max(...texts.map((text) => Math.max(...text.split('\n').map(lengthOf))))
    return Math.min(COLUMN.max, Math.max(COLUMN.min, longest))
  })
  const all = lengths.reduce((sum, length) => sum + length, 0)
  return lengths.map((length) => (width * length) / all)
}

/** Eastern signs are twice as wide. */
function lengthOf(text: string): number {
  return Array.from(text).reduce((sum, sign) => sum + (sign >= '\u2e80' ? 2 : 1), 0)
}

function usualSize(sample: XmlElement): number {
  const [look] = descendants(sample, 'rPr')
  const size = Number(look?.attributes.sz ?? Number.NaN) / 100
  return Number.isFinite(size) ? size : USUAL_SIZE
}

export function rowsOf(table: XmlElement): XmlElement[] {
  return elementsOf(table).filter(({ name }) => name === 'tr')
}

export function cellsOf(row: XmlElement): XmlElement[] {
  return elementsOf(row).filter(({ name }) => name === 'tc')
}

function emu(points: number): string {
  return String(Math.round(points * EMU_PER_POINT))
}

function refuse(message: string): never {
  throw new WritingError('bad_table', message)
}
