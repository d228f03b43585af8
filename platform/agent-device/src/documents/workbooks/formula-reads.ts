import { type CellPlace, contains } from '@quillstead/office-package/cell-places'
import { areasOf, type ReadArea, readsUnnamed } from '@quillstead/office-package/formulas'
import type { TypedValue } from './typed-value.ts'

/** A cell in a sheet that is named by its place among the others. */
export interface SheetPlace {
  sheet: number
  place: CellPlace
}

export function keyOf({ sheet, place: { row, column } }: SheetPlace): string {
  return `${sheet}:${row}:${column}`
}

export interface TypedCell extends SheetPlace {
  typed: TypedValue
}

/** Which cells formulas read. Those of other workbooks don't count. */
export interface FormulaReads {
  /** Whether it reads one of these, or may do so. */
  readsAny(formula: TypedCell, cells: readonly SheetPlace[]): boolean
  /** Whether it names one of these. */
  namesAny(formula: TypedCell, cells: readonly SheetPlace[]): boolean
  /** Those that the formulas may read. */
  among<Cell extends SheetPlace>(cells: readonly Cell[], formulas: readonly TypedCell[]): readonly Cell[]
}

export function createFormulaReads(sheets: readonly string[]): FormulaReads {
  const names = sheets.map((name) => name.toLowerCase())
  const known = new Map<TypedCell, PlacedArea[] | 'anything'>()

  function areasIn(cell: TypedCell): PlacedArea[] | 'anything' {
    const { sheet, typed } = cell
    const formula = typed.kind === 'formula' ? typed.formula : ''
    const areas =
      known.get(cell) ??
      (readsUnnamed(formula)
        ? 'anything'
        : areasOf(formula).map((area) => {
            return { ...area, index: area.sheet === undefined ? sheet : names.indexOf(area.sheet.toLowerCase()) }
          }))
    known.set(cell, areas)
    return areas
  }

  function namesAny(formula: TypedCell, cells: readonly SheetPlace[]): boolean {
    const areas = areasIn(formula)
    if (cells.length === 0 || areas === 'anything') return false
    return areas.some((area) => cells.some(({ sheet, place }) => sheet === area.index && contains(area, place)))
  }

  return {
    namesAny,
    readsAny: (formula, cells) => (cells.length > 0 && areasIn(formula) === 'anything') || namesAny(formula, cells),

    among(cells, formulas) {
      const lastColumn = cells.reduce((last, { place }) => Math.max(last, place.column), 0)
      const columns = new Map<string, RowRange[]>()
      for (const formula of formulas) {
        const areas = areasIn(formula)
        if (areas === 'anything') return cells
        for (const { index, first, last } of areas) {
          for (let column = first.column; column <= Math.min(last.column, lastColumn); column += 1) {
            const key = `${index}:${column}`
            const ranges = columns.get(key) ?? []
            ranges.push([first.row, last.row])
            columns.set(key, ranges)
          }
        }
      }
      const merged = new Map(Array.from(columns, ([key, ranges]) => [key, mergeRanges(ranges)]))
      return cells.filter(({ sheet, place }) => isWithin(merged.get(`${sheet}:${place.column}`) ?? [], place.row))
    },
  }
}

/** These formulas, and all others that follow from them, however far. */
export function withFollowers<Cell extends TypedCell>(
  first: readonly Cell[],
  formulas: readonly Cell[],
  reads: FormulaReads['readsAny'],
): ReadonlySet<Cell> {
  const found = new Set(first)
  for (let latest = first; latest.length > 0;) {
    latest = formulas.filter((cell) => !found.has(cell) && reads(cell, latest))
    for (const cell of latest) found.add(cell)
  }
  return found
}

interface PlacedArea extends ReadArea {
  index: number
}

type RowRange = [first: number, last: number]

function mergeRanges(ranges: RowRange[]): RowRange[] {
  const merged: RowRange[] = []
  for (const [first, last] of ranges.toSorted(([one], [other]) => one - other)) {
    const before = merged.at(-1)
    if (before && first <= before[1] + 1) before[1] = Math.max(before[1], last)
    else merged.push([first, last])
  }
  return merged
}

/** The ranges are in order, and there may be many. */
function isWithin(ranges: readonly RowRange[], row: number): boolean {
  let [low, high] = [0, ranges.length - 1]
  while (low <= high) {
    const middle = (low + high) >> 1
    const [first, last] = ranges[middle]!
    if (row < first) high = middle - 1
    else if (row > last) low = middle + 1
    else return true
  }
  return false
}
