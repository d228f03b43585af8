import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { NO_FORMULA, openCalculation, type Result } from './calculation.ts'
import { createFormulaReads, type FormulaReads, keyOf, type TypedCell } from './formula-reads.ts'
import { reachesBeyond } from './foreign-formulas.ts'
import { HOW_TO_SPELL_FORMULAS } from './result-remarks.ts'

/** A cell as a workbook has stored it. */
export interface StoredCell extends TypedCell {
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
  countsFrom1904: boolean,
): Promise<Recalculated[]> {
  const changed = new Set(changes.map(keyOf))
  const formulas = cells.filter((cell) => isFormula(cell) && !changed.has(keyOf(cell)))
  const written = changes.filter(isFormula)
  if (formulas.length + written.length === 0) return []

  const reads = createFormulaReads(sheets)
  // For the engine one cell more is work.
  const constants = reads.among(
    cells.filter((cell) => !isFormula(cell)),
    [...formulas, ...written],
  )
  using calculation = await openCalculation(sheets, countsFrom1904)
  const resultOf = ({ sheet, place }: StoredCell): Result => calculation.resultOf(sheet, place)
  for (const [name, formula] of names) calculation.name(name, formula)
  for (const { sheet, place, typed, isSpread } of [...constants, ...cells.filter(isFormula)]) {
    if (!isSpread) calculation.set(sheet, place, typed)
  }
  calculation.calculate()
  const known = new Set(formulas.filter((cell) => cell.stored && isSame(resultOf(cell), cell.stored)))
  for (const { sheet, place, typed } of changes) calculation.set(sheet, place, typed)
  calculation.calculate()

  for (const cell of written) requireFormula(cell, resultOf(cell))
  const moved = formulas.filter((cell) => known.has(cell) && !isSame(resultOf(cell), cell.stored!))
  const foreign = formulas.filter((cell) => !known.has(cell))
  const unsure = findUnsure(
    [...formulas, ...written],
    new Set([...known, ...written]),
    [...changes, ...moved],
    written.filter((cell) => !storable(resultOf(cell)) || reads.readsAny(cell, foreign)),
    reads,
  )
  return [
    ...moved.filter((cell) => !unsure.has(cell)).map((cell) => ({ cell, result: storable(resultOf(cell)) })),
    ...[...unsure].filter(({ stored }) => stored).map((cell) => ({ cell, result: undefined })),
    ...written.map((cell) => ({ cell, result: unsure.has(cell) ? undefined : storable(resultOf(cell)) })),
  ]
}

/**
 * Formulas that follow from what has changed, though not in a way that the engine knows. `first` are some for which that
 * is clear by themselves.
 */
function findUnsure(
  formulas: readonly StoredCell[],
  known: ReadonlySet<StoredCell>,
  changed: readonly StoredCell[],
  first: readonly StoredCell[],
  { readsAny }: FormulaReads,
): Set<StoredCell> {
  const unsure = new Set(first)
  let latest = changed
  for (let round = 0; latest.length > 0; round += 1) {
    // Such a chain is too long to follow, and no value is better than an old one.
    if (round > MAX_ROUNDS) return new Set(formulas)
    const latestUnsure = latest.filter((cell) => unsure.has(cell))
    const found = formulas.filter((cell) => {
      // What the engine knows is wrong only if it follows from something else that is.
      return !unsure.has(cell) && readsAny(cell, known.has(cell) ? latestUnsure : latest)
    })
    for (const cell of found) unsure.add(cell)
    latest = found
  }
  return unsure
}

function requireFormula({ typed }: TypedCell, result: Result): void {
  const formula = typed.kind === 'formula' ? typed.formula : ''
  // In the file stands the name of the table, too.
  if (/(?<![\p{L}\p{N}_.])\[@/u.test(formula)) {
    throw new ToolFailure(`“=${formula}” needs the name of its table, such as Sales[@Amount]`)
  }
  if (!formula.includes('[') && reachesBeyond(formula)) {
    throw new ToolFailure(`“=${formula}” would speak with the web or another program when somebody opens the workbook`)
  }
  // Only the workbook's own program reads names of tables.
  if ('value' in result || result.error !== NO_FORMULA || formula.includes('[')) return
  throw new ToolFailure(`“=${formula}” is no formula. ${HOW_TO_SPELL_FORMULAS}`)
}

const MAX_ROUNDS = 200

function isFormula({ typed }: TypedCell): boolean {
  return typed.kind === 'formula'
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
