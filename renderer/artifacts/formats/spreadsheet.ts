/*
 * Turns a base64 workbook into sheet views in two passes. The worksheets are read first, with each
 * shared string left as its number, because only then is it known which strings are needed.
 * `readSharedStrings` next collects just those, and `fillSharedStrings` puts them in place of the
 * numbers before the views are built. Sheets are cut to the shown rows and columns while they are
 * read, but their full size is still counted.
 */
import { type ReadDate, dateReader } from '@quillstead/office-package/cell-dates'
import { cellName, placeOf } from '@quillstead/office-package/cell-places'
import type { OfficeParts } from '@quillstead/office-package/office-parts'
import {
  childOf,
  descendants,
  eachElement,
  elementsOf,
  parseXml,
  textOf,
  type XmlElement,
} from '@quillstead/office-package/xml'
import { FormatFailure } from './format-failure.ts'
import { bytesOfBase64 } from '../reading/base64.ts'
import { numberedParts, openOfficeFile, parsePart, readPart, referenceOf } from './office-file.ts'
import {
  buildTableSheetView,
  dropEmptyRows,
  MAX_SHEET_COLUMNS,
  MAX_SHEET_ROWS,
  type TableSheetView,
} from './table-sheet-view.ts'

const WORKBOOK = 'xl/workbook.xml'
/** Cells share their texts, so a small file may say more than there is room for. */
const MAX_SHOWN_CHARACTERS = 64 * 1024 * 1024

/** The sheets of a workbook, with their values as they are stored, but dates as dates. */
export function parseXlsxPreview(base64: string): TableSheetView[] {
  const parts = openOfficeFile(bytesOfBase64(base64))
  const listed = listWorkbookSheets(parts)
  if (listed.length === 0) throw new FormatFailure('noVisibleSheets')
  // The workbook part is there, since `listWorkbookSheets` throws without it, so this has to come
  // after that call.
  const readDate = readPart('XLSX styles', () => dateReader(parseXml(parts.get(WORKBOOK)!), parts.get('xl/styles.xml')))
  const sheets = listed.flatMap(({ sheetName, sheetPath }, position) => {
    const part = parts.get(sheetPath)
    // The position keeps keys apart even when two entries lead to the same part.
    return part?.length
      ? [{ sheetName, sheetKey: `xlsx:${position}:${sheetPath}`, ...parseWorksheet(part, readDate) }]
      : []
  })
  if (sheets.length === 0) throw new FormatFailure('emptySheet')
  const texts = readSharedStrings(parts.get('xl/sharedStrings.xml'), sheets)
  const views = sheets.map(({ rows, ...sheet }) => {
    return buildTableSheetView('xlsx', fillSharedStrings(rows, texts), sheet)
  })
  // Counted after filling, since a long shared string counts again for each cell that shows it.
  if (countCharacters(views) > MAX_SHOWN_CHARACTERS) throw new FormatFailure('tooLarge')
  return views
}

export function listWorkbookSheets(parts: OfficeParts): { sheetName: string; sheetPath: string }[] {
  const part = parts.get(WORKBOOK)
  if (!part) throw new FormatFailure('workbookMissing')
  const workbook = parsePart(part, 'XLSX workbook')
  const targets = readPart('XLSX workbook rels', () => parts.targets(WORKBOOK))
  const files = numberedParts(parts, /^xl\/worksheets\/sheet(\d+)\.xml$/i)
  const taken = new Set<string>()
  const sheets = [...descendants(workbook, 'sheet')].flatMap((sheet, index) => {
    const target = targets.get(referenceOf(sheet))?.path
    // An entry without a usable relationship takes the lowest-numbered worksheet not yet taken: if
    // the first entry led to `sheet1.xml`, the second gets `sheet2.xml`.
    const sheetPath = target ?? files.find((file) => !taken.has(file)) ?? ''
    if (!parts.get(sheetPath)) return []
    taken.add(sheetPath)
    return [{ sheetName: sheet.attributes['name'] ?? `Sheet${index + 1}`, sheetPath }]
  })
  // When no entry leads to a part, the worksheet files themselves make up the list.
  return sheets.length > 0 ? sheets : files.map((sheetPath, index) => ({ sheetName: `Sheet${index + 1}`, sheetPath }))
}

/** A number stands for the shared string at that place. */
export type WorksheetCell = string | number

export interface Worksheet {
  /**
   * Has no gaps, but may be shorter than `totalRows`, as rows beyond the limit are only counted.
   */
  rows: WorksheetCell[][]
  totalRows: number
  totalCols: number
}

/** Reads what is shown, and of the rest how much it is. */
export function parseWorksheet(xml: string | Uint8Array, readDate?: ReadDate): Worksheet {
  const rows: WorksheetCell[][] = []
  let dimension: { rows: number; cols: number } | undefined
  // Both the place of a row without a number of its own and the count of rows so far.
  let nextRow = 0
  let widest = 0

  function readRow(row: XmlElement): void {
    const number = Number(row.attributes['r'])
    const index = Number.isInteger(number) && number > 0 ? number - 1 : nextRow
    // A row with `r="5"` has index 4 and sets this to 5, where a row without a number then lands.
    // A lower number later doesn't move it back.
    nextRow = Math.max(nextRow, index + 1)
    if (index >= MAX_SHEET_ROWS) return
    let column = -1
    for (const cell of elementsOf(row)) {
      if (cell.name !== 'c') continue
      // A cell without a reference follows the one before it: after C3, column 2, it goes to
      // column 3.
      column = placeOf(cell.attributes['r'] ?? '')?.column ?? column + 1
      widest = Math.max(widest, column + 1)
      // Goes on instead of stopping, so that `widest` covers the cells that aren't shown.
      if (column >= MAX_SHEET_COLUMNS) continue
      const cells = (rows[index] ??= [])
      // Sheets leave out empty cells, so a row that starts at C gets two empty texts first.
      while (cells.length < column) cells.push('')
      cells[column] = readCell(cell, readDate)
    }
  }

  readPart('XLSX worksheet', () =>
    eachElement(xml, ['dimension', 'row'], (element) => {
      if (element.name === 'row') readRow(element)
      else dimension ??= parseDimensionRef(element.attributes['ref'] ?? '')
    }),
  )
  // Rows that were skipped are holes in the array. `Array.from` visits them, where `map` would
  // leave them as they are.
  const filled = Array.from(rows, (row) => row ?? [])
  return {
    rows: filled,
    totalRows: Math.max(dimension?.rows ?? 0, nextRow),
    totalCols: Math.max(dimension?.cols ?? 0, widest),
  }
}

/** How many rows and columns a range spans. */
export function parseDimensionRef(ref: string): { rows: number; cols: number } | undefined {
  const [first, last = first, ...more] = ref.split(':').map(placeOf)
  if (!first || !last || more.length > 0) return undefined
  // Both ends count: B2:D10 spans 9 rows and 3 columns. A lone A1 is its own end and gives 1 and
  // 1, and a reversed range gives 0.
  return { rows: Math.max(0, last.row - first.row + 1), cols: Math.max(0, last.column - first.column + 1) }
}

/** The text of a cell, given the strings that its workbook shares. */
export function readCellText(cell: XmlElement, sharedStrings: readonly string[]): string {
  const read = readCell(cell)
  if (typeof read === 'string') return read
  return sharedStrings[read] ?? refuseReference(cell.attributes['r'] ?? '?', String(read))
}

/**
 * A number is returned for shared strings alone. Numeric values stay text, as callers tell the two
 * apart by type.
 */
function readCell(cell: XmlElement, readDate?: ReadDate): WorksheetCell {
  const type = cell.attributes['t']
  const value = childOf(cell, 'v')
  const stored = value ? textOf(value) : ''
  const trimmed = stored.trim()
  if (type === 's') {
    // The pattern also refuses an empty value, which `Number` would turn into 0, the first shared
    // string.
    const index = /^\d+$/.test(trimmed) ? Number(trimmed) : NaN
    return Number.isSafeInteger(index) ? index : refuseReference(cell.attributes['r'] ?? '?', trimmed || '?')
  }
  if (type === 'inlineStr') return sharedText(childOf(cell, 'is'))
  if (type === 'b' && (trimmed === '1' || trimmed === '0')) return trimmed === '1' ? 'TRUE' : 'FALSE'
  // Keeps the spaces around a formula's text result, which the line below would trim.
  if (type === 'str' && value) return stored
  if (trimmed) return readDate?.(cell, trimmed) ?? trimmed
  const formula = childOf(cell, 'f')
  const written = formula ? textOf(formula).trim() : ''
  // A formula stored without a result shows as itself, such as `=A1+B1`. With neither, the cell is
  // empty.
  return written && `=${written}`
}

/** Without the hints how to pronounce it. */
function sharedText(element: XmlElement | undefined): string {
  if (!element || element.name === 'rPh') return ''
  // Formatted text is split into runs, whose pieces are joined without anything between them.
  return element.name === 't' ? textOf(element) : elementsOf(element).map(sharedText).join('')
}

/** Only those that a shown cell names are kept. */
function readSharedStrings(part: Uint8Array | undefined, sheets: readonly Worksheet[]): ReadonlyMap<number, string> {
  const wanted = new Set<number>()
  for (const { rows } of sheets) {
    for (const cell of rows.flat()) if (typeof cell === 'number') wanted.add(cell)
  }
  const texts = new Map<number, string>()
  if (!part || wanted.size === 0) return texts
  let index = 0
  readPart('XLSX shared strings', () =>
    eachElement(part, ['si'], (item) => {
      if (wanted.has(index)) texts.set(index, sharedText(item))
      // Unwanted strings count too, since cells refer to a string by its place among all of them.
      index += 1
    }),
  )
  return texts
}

function fillSharedStrings(rows: readonly WorksheetCell[][], texts: ReadonlyMap<number, string>): string[][] {
  // Rows are dropped only after filling, as a shared string may itself be empty.
  return dropEmptyRows(
    rows.map((row, rowIndex) =>
      row.map((cell, column) => {
        if (typeof cell === 'string') return cell
        // The cell's own reference is gone by now, so its name for the error is made from its
        // place.
        return texts.get(cell) ?? refuseReference(cellName({ row: rowIndex, column }), String(cell))
      }),
    ),
  )
}

function countCharacters(sheets: readonly TableSheetView[]): number {
  let count = 0
  for (const { rows } of sheets) for (const row of rows) for (const text of row) count += text.length
  return count
}

function refuseReference(cell: string, index: string): never {
  throw new FormatFailure('invalidSharedStringReference', { cell, index })
}
