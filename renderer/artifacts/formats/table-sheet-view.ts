import { columnLetters } from '@quillstead/office-package/cell-places'

export type TableSource = 'csv' | 'tsv' | 'xlsx'

/** One sheet, as far as it is shown. */
export interface TableSheetView {
  key: string
  name: string
  /** The letters over the columns. */
  headers: string[]
  /** A cell that is missing at the end of a row is empty. */
  rows: string[][]
  /** Of the whole sheet. */
  totalRows: number
  totalCols: number
  /** The sheet has more than is shown. */
  isPartial: boolean
}

export interface TableSheetOptions {
  sheetKey?: string
  sheetName?: string
  /** Where the caller has read only a part. */
  totalRows?: number
  totalCols?: number
}

/** Rows have one height, and only those in view are drawn. */
export const MAX_SHEET_ROWS = 20_000
export const MAX_SHEET_COLUMNS = 100

export function buildTableSheetView(
  source: TableSource,
  rows: readonly (readonly (string | undefined)[])[],
  { sheetKey, sheetName = 'Sheet1', totalRows = 0, totalCols = 0 }: TableSheetOptions = {},
): TableSheetView {
  const filled = dropEmptyRows(rows.map((row) => Array.from(row, (cell) => cell ?? '')))
  const widest = filled.reduce((most, row) => Math.max(most, row.length), 0)
  const rowCount = Math.max(totalRows, filled.length)
  const columnCount = Math.max(totalCols, widest)
  const shownRows = filled.slice(0, MAX_SHEET_ROWS)
  const shownColumns = Math.max(1, Math.min(columnCount, MAX_SHEET_COLUMNS))
  return {
    key: sheetKey ?? `${source}:${sheetName}`,
    name: sheetName,
    headers: Array.from({ length: shownColumns }, (_, column) => columnLetters(column)),
    rows: widest > shownColumns ? shownRows.map((row) => row.slice(0, shownColumns)) : shownRows,
    totalRows: rowCount,
    totalCols: columnCount,
    // Rows that a sheet only claims to have are empty.
    isPartial: rowCount > MAX_SHEET_ROWS || columnCount > MAX_SHEET_COLUMNS,
  }
}

export function dropEmptyRows(rows: string[][]): string[][] {
  return rows.slice(0, rows.findLastIndex((row) => row.some(Boolean)) + 1)
}
