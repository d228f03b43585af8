import { isEmptyCell, isFigure, withUsualBlanks } from '@quillstead/office-package/figures'
import { childOf, descendants, elementsOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { EMU_PER_POINT, type Setting } from '../deck/lay-paragraphs.ts'
import { fittingLines } from '../deck/lay-body.ts'
import { brokenWordIn, layTable } from '../deck/lay-tables.ts'
import { widestWord } from '../deck/text-lines.ts'
import { beginsAtRight, cellsOf, turnCells, turnTable } from '../deck/turned-table.ts'
import { SAFE_PART } from './fit-texts.ts'
import { drawn, paragraphsOf, writeText } from './place-text.ts'
import { areReadFromRight, type Box } from './slide-places.ts'
import { loosen } from './text-sizes.ts'
import { WritingError } from './writing-error.ts'

/** The cells of a table, row by row. A cell that covers several stands in the first of them. */
export function readTable(table: XmlElement): string[][] {
  return cellsInOrder(table).map((row) => row.map(readCell))
}

/**
 * The rows as they are read. Office programs don't agree on what makes the columns of a table run from the right, so
 * Arabic and Hebrew ones have them in the order in which they are seen.
 */
export function cellsInOrder(table: XmlElement): XmlElement[][] {
  const rows = rowsOf(table).map(cellsOf)
  return isTurned(table) ? rows.map(turnCells) : rows
}

function isTurned(table: XmlElement): boolean {
  const rows = rowsOf(table).map((row) => cellsOf(row).map(readCell))
  return !beginsAtRight(table) && areReadFromRight(rows.flat())
}

/** Its lines, whether they are paragraphs or not. */
export function readCell(cell: XmlElement): string {
  const paragraphs = elementsOf(childOf(cell, 'txBody') ?? cell).filter(({ name }) => name === 'p')
  const lines = paragraphs.map((paragraph) =>
    elementsOf(paragraph)
      .map((part) => (part.name === 'br' ? '\n' : textOf(part)))
      .join(''),
  )
  return withUsualBlanks(lines.join('\n')).trim()
}

/** A dash before a number is no point. */
export function shownInCell(text: string): string {
  return withUsualBlanks(text).replace(/^(\s*)-\s+/gm, '$1– ')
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
  let fittingTable: XmlElement | undefined
  const sizes = [largest, ...SIZES.filter((smaller) => smaller < largest)]
  // Before a word breaks, lines may rather end between a number and its unit.
  for (const isLoose of [false, true]) {
    for (const size of sizes) {
      const table = fill(sample, rows, box, { size: size === usual ? undefined : size, isLoose }, setting)
      height = heightOf(table)
      if (height > box.height + 1) continue
      fittingTable = table
      if (brokenWordIn(table, setting) === undefined) return table
    }
  }
  if (fittingTable) return fittingTable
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
const USUAL_MARGIN = '91440'
const MOST_COLUMNS = 10
const ROW_HEIGHT = { min: 24, max: 54 }
/** In letters; longer texts break. */
const COLUMN = { min: 6, max: 30 }

interface CellLook {
  /** Nothing for that of the sample. */
  size: number | undefined
  isLoose: boolean
}

function fill(
  given: XmlElement,
  rows: readonly (readonly string[])[],
  box: Box,
  look: CellLook,
  setting: Setting,
): XmlElement {
  const isFromRight = areReadFromRight(rows.flat())
  const sample = structuredClone(given)
  if (isTurned(sample)) turnTable(sample)
  const columns = rows[0]!.map((_, column) => rows.map((row) => row[column]!))
  const areNumbers = columns.map(([, ...texts]) => texts.every((text) => isFigure(text) || isEmptyCell(text)))
  const height = Math.min(ROW_HEIGHT.max, Math.max(ROW_HEIGHT.min, box.height / rows.length))
  const patterns = rowsOf(sample).map(cellsOf)
  const written = rows.map((texts, row) => {
    const pattern = patternOf(patterns, row, rows.length)
    const cells = texts.map((text, column) => {
      const cell = structuredClone(patternOf(pattern, column, texts.length, true))
      cell.attributes = {}
      // The first column says what the others are about.
      writeCell(cell, text, column > 0 && areNumbers[column]!, { ...look, isFromRight }, setting)
      return cell
    })
    return drawn('tr', { h: emu(height) }, cells)
  })
  const needed = columns.map((texts, column) =>
    Math.max(
      ...written.map((row, index) => {
        const isWhole = column > 0 && index > 0 && areNumbers[column]! && texts[index] !== ''
        return neededWidth(cellsOf(row)[column]!, isWhole, setting)
      }),
    ),
  )
  const grid = drawn(
    'tblGrid',
    {},
    widthsOf(columns, needed, box.width).map((width) => drawn('gridCol', { w: emu(width) })),
  )
  const properties = childOf(sample, 'tblPr')
  if (properties) {
    const { rtl: _, ...attributes } = properties.attributes
    properties.attributes = attributes
  }
  const table = drawn('tbl', {}, [...(properties ? [properties] : []), grid, ...written])
  // Rows grow with their texts, and say so: not every program measures them anew.
  const laid = structuredClone(table)
  layTable(laid, setting)
  for (const [index, { attributes }] of rowsOf(laid).entries()) written[index]!.attributes = { h: attributes.h! }
  if (isFromRight) turnTable(table)
  return table
}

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
  { size, isLoose, isFromRight }: CellLook & { isFromRight: boolean },
  setting: Setting,
): void {
  writeText(cell, shownInCell(text), paragraphsOf(cell), setting.origins)
  for (const paragraph of elementsOf(childOf(cell, 'txBody') ?? cell).filter(({ name }) => name === 'p')) {
    const known = childOf(paragraph, 'pPr')
    const start = isFromRight ? 'r' : 'l'
    const usual = known?.attributes.algn === 'ctr' ? 'ctr' : start
    const properties = known ?? drawn('pPr')
    properties.attributes = { ...properties.attributes, algn: isNumber ? 'r' : usual }
    if (!known) paragraph.children.unshift(properties)
    for (const run of elementsOf(paragraph)) {
      if (isLoose) loosen(run)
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

/** What the longest word of a cell takes, or all of a figure with its unit. */
function neededWidth(cell: XmlElement, isWhole: boolean, setting: Setting): number {
  const body = childOf(cell, 'txBody')
  const { marL = USUAL_MARGIN, marR = USUAL_MARGIN } = childOf(cell, 'tcPr')?.attributes ?? {}
  const lines = body ? fittingLines(body, undefined, 0, { ...setting, shape: cell, width: Infinity }) : []
  const widths = lines.map((line) => (isWhole ? line.span().width : widestWord(line.runs, setting.measure).width))
  return Math.max(0, ...widths) / SAFE_PART + (Number(marL) + Number(marR)) / EMU_PER_POINT
}

/** By their longest texts, but so that no word breaks if there is room for all of them. */
function widthsOf(columns: readonly (readonly string[])[], needed: readonly number[], width: number): number[] {
  const wanted = wantedWidths(columns, width)
  const least = needed.reduce((sum, one) => sum + one, 0)
  if (least >= width) return needed.map((one) => (one * width) / least)
  const tight = new Set<number>()
  for (;;) {
    const taken = [...tight].reduce((sum, column) => sum + needed[column]!, 0)
    const shared = wanted.reduce((sum, one, column) => (tight.has(column) ? sum : sum + one), 0)
    const widths = wanted.map((one, column) => (tight.has(column) ? needed[column]! : (one * (width - taken)) / shared))
    const tooNarrow = widths.findIndex((one, column) => !tight.has(column) && one < needed[column]!)
    if (tooNarrow === -1) return widths
    tight.add(tooNarrow)
  }
}

function wantedWidths(columns: readonly (readonly string[])[], width: number): number[] {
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

function emu(points: number): string {
  return String(Math.round(points * EMU_PER_POINT))
}

function refuse(message: string): never {
  throw new WritingError('bad_table', message)
}
