import { isFigure } from '@quillstead/office-package/figures'
import { isColumnOfFigures } from '../../shell/text/figures.ts'

/** How the columns of a sheet are drawn, told from its first rows: their widths must not change while it scrolls. */
export interface SheetLayout {
  /** In pixels. */
  widths: number[]
  /** Columns of figures end flush. */
  figures: boolean[]
  /** The first row names the columns. */
  hasHeading: boolean
}

const SAMPLE_ROWS = 200
const MIN_WIDTH = 64
const MAX_WIDTH = 320
const PADDING = 24
/** On average, in the type of the interface. */
const LETTER_WIDTH = 6.9
const DIGIT_WIDTH = 8.2
const WIDE_LETTER_WIDTH = 13

export function layOutSheet(rows: readonly (readonly string[])[], columnCount: number): SheetLayout {
  const sample = rows.slice(0, SAMPLE_ROWS)
  const columns = Array.from({ length: columnCount }, (_, column) => sample.map((row) => row[column] ?? ''))
  const heading = sample[0] ?? []
  const hasHeading = sample.length > 1 && heading.length > 0 && heading.every(isName)
  return {
    widths: columns.map((cells) => Math.ceil(Math.min(MAX_WIDTH, Math.max(MIN_WIDTH, PADDING + widestOf(cells))))),
    figures: columns.map((cells) => isColumnOfFigures(cells.slice(hasHeading ? 1 : 0))),
    hasHeading,
  }
}

/** A column may be called "24h" or "2026-05", too. */
function isName(cell: string): boolean {
  return cell !== '' && (!isFigure(cell) || /\p{L}|\d[–-]\d/u.test(cell))
}

function widestOf(cells: readonly string[]): number {
  return cells.reduce((widest, cell) => Math.max(widest, widthOf(cell)), 0)
}

function widthOf(cell: string): number {
  const line = cell.slice(0, MAX_WIDTH / LETTER_WIDTH)
  const wide = line.match(/[\u1100-\uffdc]/g)?.length ?? 0
  const digits = line.match(/\d/g)?.length ?? 0
  return wide * WIDE_LETTER_WIDTH + digits * DIGIT_WIDTH + (line.length - wide - digits) * LETTER_WIDTH
}
