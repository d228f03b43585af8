import type { CellPlace } from '@quillstead/office-package/cell-places'
import { areasOf, type ReadArea, readsUnnamed } from '@quillstead/office-package/formulas'
import { openCalculation, type Result } from './calculation.ts'
import type { TypedValue } from './typed-value.ts'

/** A cell as a workbook has stored it. */
export interface StoredCell {
  sheet: number
  place: CellPlace
  /** What somebody would have typed. */
  typed: TypedValue
  /** Of a formula: what it was last calculated to be. */
  stored?: Result | undefined
  /** It holds one of the values of a formula that stands in another cell. */
  isSpread?: boolean
}

/** A formula whose value isn't the stored one any more. */
export interface Recalculated {
  cell: StoredCell
  /** Undefined where the engine can't tell. Office programs calculate what has no value. */
  result: Result | undefined
}

/**
 * Calculates what follows from changed cells. The engine counts only for formulas of which it has first reproduced the old
 * value: it doesn't know all functions, nor other workbooks. `names` are those that the workbook gives to cells.
 */
export async function recalculate(
  sheets: readonly string[],
  names: ReadonlyMap<string, string>,
  cells: readonly StoredCell[],
  changes: readonly StoredCell[],
): Promise<Recalculated[]> {
  const changed = new Set(changes.map(keyOf))
  const formulas = cells.filter((cell) => cell.typed.kind === 'formula' && !changed.has(keyOf(cell)))
  const written = changes.filter(({ typed }) => typed.kind === 'formula')
  if (formulas.length + written.length === 0) return []

  using calculation = await openCalculation(sheets)
  const resultOf = ({ sheet, place }: StoredCell): Result => calculation.resultOf(sheet, place)
  for (const [name, formula] of names) calculation.name(name, formula)
  for (const { sheet, place, typed, isSpread } of cells) if (!isSpread) calculation.set(sheet, place, typed)
  calculation.calculate()
  const known = new Set(formulas.filter((cell) => cell.stored && isSame(resultOf(cell), cell.stored)))
  for (const { sheet, place, typed } of changes) calculation.set(sheet, place, typed)
  calculation.calculate()

  const readers = createReaders(sheets)
  const moved = formulas.filter((cell) => known.has(cell) && !isSame(resultOf(cell), cell.stored!))
  const unsure = findUnsure(formulas, known, [...changes, ...moved], readers)
  const foreign = formulas.filter((cell) => !known.has(cell))
  return [
    ...moved.filter((cell) => !unsure.has(cell)).map((cell) => ({ cell, result: storable(resultOf(cell)) })),
    ...Array.from(unsure, (cell) => ({ cell, result: undefined })),
    ...written.map((cell) => ({ cell, result: readers(cell, foreign) ? undefined : storable(resultOf(cell)) })),
  ]
}

/** Formulas that follow from what has changed, though not in a way that the engine knows. */
function findUnsure(
  formulas: readonly StoredCell[],
  known: ReadonlySet<StoredCell>,
  changed: readonly StoredCell[],
  reads: ReadsCells,
): Set<StoredCell> {
  const unsure = new Set<StoredCell>()
  let latest = changed
  while (latest.length > 0) {
    const latestUnsure = latest.filter((cell) => unsure.has(cell))
    const found = formulas.filter((cell) => {
      // What the engine knows is wrong only if it follows from something else that is.
      return !unsure.has(cell) && reads(cell, known.has(cell) ? latestUnsure : latest)
    })
    for (const cell of found) unsure.add(cell)
    latest = found
  }
  return unsure
}

type ReadsCells = (formula: StoredCell, cells: readonly StoredCell[]) => boolean

function createReaders(sheets: readonly string[]): ReadsCells {
  const names = sheets.map((name) => name.toLowerCase())
  const known = new Map<StoredCell, (ReadArea & { index: number })[] | 'anything'>()
  function areasIn(cell: StoredCell): (ReadArea & { index: number })[] | 'anything' {
    if (cell.typed.kind !== 'formula') return []
    if (readsUnnamed(cell.typed.formula)) return 'anything'
    return areasOf(cell.typed.formula).map((area) => {
      return { ...area, index: area.sheet === undefined ? cell.sheet : names.indexOf(area.sheet.toLowerCase()) }
    })
  }
  return (formula, cells) => {
    if (cells.length === 0) return false
    const areas = known.get(formula) ?? areasIn(formula)
    known.set(formula, areas)
    if (areas === 'anything') return true
    return areas.some(({ index, first, last }) =>
      cells.some(
        ({ sheet, place: { row, column } }) =>
          sheet === index && row >= first.row && row <= last.row && column >= first.column && column <= last.column,
      ),
    )
  }
}

function keyOf({ sheet, place: { row, column } }: StoredCell): string {
  return `${sheet}:${row}:${column}`
}

/** Programs differ in the last digits. */
function isSame(one: Result, other: Result): boolean {
  if ('error' in one || 'error' in other) return 'error' in one && 'error' in other && one.error === other.error
  if (typeof one.value !== 'number' || typeof other.value !== 'number') return one.value === other.value
  return Math.abs(one.value - other.value) <= 1e-10 * Math.max(1, Math.abs(one.value), Math.abs(other.value))
}

/** The engine has errors of its own. */
function storable(result: Result): Result | undefined {
  return 'error' in result && !/^#(DIV\/0!|N\/A|NUM!|REF!|VALUE!)$/.test(result.error) ? undefined : result
}
