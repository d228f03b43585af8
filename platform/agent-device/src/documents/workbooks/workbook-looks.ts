/*
 * Turns filled sheets into what the library needs to write them: values, formulas, styles, widths,
 * heights and page setup. `layOutSheet` first measures the columns, because the heights of rows,
 * the alignment of headings and the direction of the page depend on them, and then builds each
 * cell with its style. Measuring, styling and writing all go through `valueOf`, so a cell is
 * measured as what will stand in it.
 */
import { RIGHT_TO_LEFT } from '@quillstead/office-package/text-direction'
import { type CellPlace, cellName } from '@quillstead/office-package/cell-places'
import { storedFormula } from '@quillstead/office-package/formulas'
import {
  calculateRowHeight,
  type Cell,
  type CellStyle,
  measureValueWidth,
  type WriteOptions,
  type WriteSheet,
} from 'hucre/xlsx'
import { paperOfRegion, systemRegion } from '../paper.ts'
import { NO_FORMULA, type Result } from './calculation.ts'
import { isDateLook } from './result-looks.ts'
import type { TableCell } from './sheet-tables.ts'

/**
 * Cells that aren't formulas have none of the three fields. Formulas have a result once
 * `withResults` has seen them.
 */
export interface FilledCell extends TableCell {
  /** Of a formula. */
  result?: Result
  look?: string
  /** Of a formula that gives more than one value. */
  spread?: { rows: number; columns: number } | undefined
}

export interface FilledSheet {
  name: string
  rows: FilledCell[][]
}

/** How written workbooks look, on the screen and on paper. */
export function layOutSheet({ name, rows }: FilledSheet): WriteSheet {
  // The padding counts within the limit: a longest text of 20 gives 22, one of 60 gives 48, and an
  // empty column gets 8. A single number below the first row makes a column numeric, which moves
  // its heading to the right.
  const columns = Array.from({ length: widest(rows.map((row) => row.length)) }, (_, column) => ({
    width: Math.min(MAX_WIDTH, rows.reduce((most, row) => Math.max(most, widthOf(row[column])), MIN_WIDTH) + PADDING),
    isNumeric: rows.slice(1).some((row) => isNumber(row[column])),
  }))
  const isLong = (cell: FilledCell): boolean => widthOf(cell) > MAX_WIDTH || /<br/.test(cell.source)
  // The first letter in the headings decides the direction of the whole sheet. Digits and signs
  // before it are passed over.
  const [firstLetter = ''] = /\p{L}/u.exec(rows[0]?.map(({ source }) => source).join('') ?? '') ?? []
  const isFromRight = RIGHT_TO_LEFT.test(firstLetter)
  // The headings are left out of the search for long texts, as they wrap in any case.
  const styleOf = createStyles({ isFromRight, hasLongTexts: rows.slice(1).some((row) => row.some(isLong)) })
  const cells = new Map<string, Cell>()
  const rowDefs = new Map<number, { height: number }>()
  rows.forEach((row, rowIndex) => {
    const height = heightOf(
      row,
      columns.map(({ width }) => width),
    )
    // Only taller rows get a height of their own. The others keep the default of the program that
    // opens them.
    if (height > ONE_LINE) rowDefs.set(rowIndex, { height })
    // Goes through the columns rather than the cells of the row, so that short rows get borders up
    // to the last column too.
    columns.forEach(({ isNumeric }, column) => {
      const cell = row[column]
      const style = styleOf(cell, rowIndex === 0 ? { isNumeric } : undefined)
      cells.set(`${rowIndex},${column}`, cellOf(cell, { row: rowIndex, column }, style))
    })
  })
  // Decides the direction of the page: two columns of 48 make 96 and turn it to landscape, while
  // 48 and 40 stay upright.
  const width = columns.reduce((sum, column) => sum + column.width, 0)
  // The first row stays in view while scrolling. In print, a sheet is fitted to one page in width,
  // and the 0 leaves its number of pages in height open.
  return {
    name,
    cells,
    rowDefs,
    columns: columns.map((column) => ({ width: column.width })),
    freezePane: { rows: 1 },
    view: { rightToLeft: isFromRight },
    pageSetup: {
      paperSize: paperOfRegion(systemRegion()).width > A4_WIDTH ? 'letter' : 'a4',
      orientation: width > MAX_PORTRAIT ? 'landscape' : 'portrait',
      fitToPage: true,
      fitToWidth: 1,
      fitToHeight: 0,
    },
  }
}

/** There may be more rows than a function takes arguments. */
export function widest(lengths: readonly number[]): number {
  return lengths.reduce((most, length) => Math.max(most, length), 0)
}

/** On each printed page. The library has an option for it, but forgets the quotes around the name. */
export function repeatFirstRow({ name }: { name: string }): NonNullable<WriteOptions['namedRanges']>[number] {
  // Excel reserves this name for rows that are repeated in print. The scope ties it to one sheet,
  // so each sheet can have its own. A quote within a name is doubled: `Year's end` becomes
  // `'Year''s end'!$1:$1`.
  return { name: '_xlnm.Print_Titles', range: `'${name.replaceAll("'", "''")}'!$1:$1`, scope: name }
}

/** In letters, as are all widths of columns. */
const MIN_WIDTH = 6
const MAX_WIDTH = 48
const PADDING = 2
/**
 * The height of a row with a single line. `heightOf` is compared with it.
 */
const ONE_LINE = 15
/**
 * In letters too, as it is compared with the sum of the column widths.
 */
const MAX_PORTRAIT = 95
const A4_WIDTH = 11_906

const FONT = { name: 'Calibri', size: 11 }
const GREY = { rgb: 'D5DBE3' }
const HEAD_FILL = { type: 'pattern', pattern: 'solid', fgColor: { rgb: 'EEF1F5' } } as const
const LINE = { style: 'thin', color: GREY } as const

/**
 * A formula counts by its result, so a column of sums is numeric, while a formula that failed or
 * waits for its value doesn't make it so.
 */
function isNumber(cell: FilledCell | undefined): boolean {
  if (!cell) return false
  return (
    cell.value.kind === 'number' ||
    (cell.result !== undefined && 'value' in cell.result && typeof cell.result.value === 'number')
  )
}

/**
 * What the cell will hold in the workbook. A formula that must stay text gets its `=` back, so
 * that it reads as it was typed, and an empty text becomes null, which leaves the cell blank.
 */
function valueOf({ value, result }: FilledCell): string | number | boolean | null {
  switch (value.kind) {
    case 'formula':
      if (isNoFormula(result)) return `=${value.formula}`
      // Without a value, programs calculate it when they open the workbook. Some know more functions.
      return result && 'value' in result ? result.value : null
    case 'number':
      return value.number
    case 'flag':
      return value.flag
    case 'text':
      return value.text || null
  }
}

function isNoFormula(result: Result | undefined): boolean {
  return result !== undefined && 'error' in result && result.error === NO_FORMULA
}

/**
 * `||` rather than `??`, since a result without a look has an empty string here, which must not
 * become a number format.
 */
function lookOf({ value, look }: FilledCell): string | undefined {
  return look || (value.kind === 'number' ? value.look : undefined)
}

function widthOf(cell: FilledCell | undefined): number {
  if (!cell) return 0
  const value = valueOf(cell)
  const look = lookOf(cell)
  // A date is stored as a number of days, whose digits say nothing of its width. The length of its
  // pattern does: `yyyy-mm-dd` takes 10 letters.
  const width = typeof value === 'number' && look && isDateLook(look) ? look.length : measureValueWidth(value, look)
  return cell.isBold ? width * 1.1 : width
}

/** Programs that open a workbook don't find out by themselves how many lines a text takes. */
function heightOf(row: readonly FilledCell[], columnWidths: number[]): number {
  // Only typed texts can make a row taller. Numbers, flags and formulas are passed as null.
  const texts = row.map((cell) => (cell.value.kind === 'text' ? cell.value.text : null))
  // The padding was added for space beside the text, so lines have to break within the width
  // without it.
  return calculateRowHeight(texts, { columnWidths: columnWidths.map((width) => width - PADDING), wrapText: true })
}

/** One object for each look: there may be many cells. */
function createStyles({ isFromRight, hasLongTexts }: { isFromRight: boolean; hasLongTexts: boolean }) {
  const known = new Map<string, CellStyle>()
  return (cell: FilledCell | undefined, head?: { isNumeric: boolean }): CellStyle => {
    const numFmt = cell && lookOf(cell)
    // Else a text sticks to the number before it.
    const isIndented = !isFromRight && !head?.isNumeric && cell !== undefined && typeof valueOf(cell) === 'string'
    // Has to name everything in the style that differs between cells, or a cell would get the look
    // of another. Direction and long texts are missing because they are the same for the whole
    // sheet. A body cell has `undefined` for `isNumeric`, which keeps it apart from a heading with
    // `false`.
    const key = `${numFmt}|${cell?.isBold}|${head?.isNumeric}|${isIndented}`
    const style = known.get(key) ?? {
      ...(numFmt && { numFmt }),
      font: { ...FONT, bold: Boolean(cell?.isBold || head) },
      ...(head && { fill: HEAD_FILL }),
      border: { top: LINE, bottom: LINE, left: LINE, right: LINE },
      alignment: {
        // Rows look calm only if all of their cells begin at the top.
        vertical: head ? 'center' : hasLongTexts ? 'top' : 'bottom',
        wrapText: head !== undefined || (hasLongTexts && !numFmt),
        ...(isIndented && { horizontal: 'left', indent: 1 }),
        ...(head?.isNumeric && { horizontal: 'right' }),
      },
    }
    known.set(key, style)
    return style
  }
}

function cellOf(cell: FilledCell | undefined, { row, column }: CellPlace, style: CellStyle): Cell {
  const value = cell ? valueOf(cell) : null
  // A missing cell ends here with null and only its style, and a formula that must stay text is
  // written as its own words, without any formula for a program to run.
  if (cell?.value.kind !== 'formula' || isNoFormula(cell.result)) return { value, type: 'string', style }
  const { rows, columns } = cell.spread ?? { rows: 1, columns: 1 }
  // The last cell that the values reach. A formula in B2 that gives 3 rows and 2 columns ends in
  // C4, so its range is `B2:C4`. With a single value this is the cell itself, and it is written as
  // an ordinary formula.
  const last = cellName({ row: row + rows - 1, column: column + columns - 1 })
  return {
    value,
    type: 'formula',
    formula: storedFormula(cell.value.formula),
    formulaResult: value,
    style,
    ...(last !== cellName({ row, column }) && {
      formulaType: 'array',
      formulaRef: `${cellName({ row, column })}:${last}`,
      formulaDynamic: true,
    }),
  }
}
