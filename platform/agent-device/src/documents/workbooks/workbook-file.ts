/*
 * Turns Markdown tables into the bytes of a workbook, remarks for the model and a Markdown text
 * with the results filled in. Tables are read, become named sheets, have their codes kept as text,
 * and are then calculated. `withResults` puts the results beside the typed values, and from these
 * filled sheets come the later remarks, the bytes and the text, so the three agree. The order
 * matters: `keepCodes` changes cells in place before the engine gets them, and all results are
 * read while the engine is still open.
 */
import { cellName, type CellPlace, columnLetters } from '@quillstead/office-package/cell-places'
import { writeXlsx } from 'hucre/xlsx'
import { VALUE_MARK } from '../../attachments/formula-text.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import type { ReadNamed, Written } from '../document-writer.ts'
import { listOf } from '../remarks.ts'
import { type Calculation, NO_FORMULA, openCalculation, type Result, UNKNOWN_NAME, WHEN_OPENED } from './calculation.ts'
import { reachesBeyond } from './foreign-formulas.ts'
import { createFormulaReads, keyOf, type TypedCell, withFollowers } from './formula-reads.ts'
import { readRows } from './named-rows.ts'
import { createResultLooks } from './result-looks.ts'
import { HOW_TO_SPELL_FORMULAS, resultText, STAYED_TEXT } from './result-remarks.ts'
import { type NamedSheet, nameSheets } from './sheet-names.ts'
import { escapeCell, readTables, tableLine } from './sheet-tables.ts'
import { isCode, looksLikeNumber, requireFits } from './typed-value.ts'
import { type FilledCell, type FilledSheet, layOutSheet, repeatFirstRow, widest } from './workbook-looks.ts'

/** Makes a workbook of Markdown tables, each below a heading that names its sheet. */
export async function writeWorkbook(text: string, read: ReadNamed): Promise<Written> {
  const { tables, leftOut } = await readTables(text, (address) => readRows(address, read))
  if (tables.length === 0) throw new ToolFailure('There is no table in this text, and only tables become sheets')
  const { sheets, remarks } = nameSheets(tables)
  // Has to come before `calculate`: a postcode that the engine got as a number would count in
  // sums, although the workbook shows it as text.
  for (const sheet of sheets) remarks.push(...keepCodes(sheet))
  const filled = await calculate(sheets)
  // Comes after the calculation, so that texts which a formula has spread into other cells are
  // measured too.
  for (const { place, cell } of findCells(filled, ({ value }) => value.kind === 'text')) requireFits(place, cell.value)

  if (leftOut.length > 0) remarks.push(`Only tables become cells. Left out: ${listOf(leftOut.map(quoted))}`)
  const missed = findCells(filled, ({ value }) => value.kind === 'text' && looksLikeNumber(value.text))
  if (missed.length > 0) {
    const cells = missed.map(({ place, cell }) => `${place} ${quoted(cell.source)}`)
    remarks.push(`${STAYED_TEXT}: ${listOf(cells)}`)
  }
  // Used twice: these cells get a remark of their own and are left out of the failed ones, so that
  // the model doesn't try to correct their spelling.
  const isForeign = ({ value }: FilledCell): boolean => value.kind === 'formula' && reachesBeyond(value.formula)
  const foreign = findCells(filled, isForeign)
  if (foreign.length > 0) {
    const places = listOf(foreign.map(({ place }) => place))
    remarks.push(`These formulas stayed text, since they would speak with the web or other files: ${places}`)
  }
  // A formula that is left to office programs carries an error too, but only as a mark that its
  // value is still to come.
  const failed = findCells(
    filled,
    (cell) =>
      cell.result !== undefined && 'error' in cell.result && cell.result.error !== WHEN_OPENED && !isForeign(cell),
  )
  if (failed.length > 0) {
    const errors = failed.map(({ place, cell }) => `${place}: ${shownResult(cell)}`)
    // The hint on spelling helps only with `#ERROR!` and `#NAME?`. A division by zero, for
    // instance, is reported without it.
    const isMisspelt = errors.some((error) => /#(ERROR!|NAME\?)$/.test(error))
    remarks.push(`These formulas failed: ${listOf(errors)}${isMisspelt ? `. ${HOW_TO_SPELL_FORMULAS}` : ''}`)
  }
  for (const sheet of filled) remarks.push(...tellFormulas(sheet))
  const bytes = await writeXlsx({ sheets: filled.map(layOutSheet), namedRanges: filled.map(repeatFirstRow) })
  return { bytes, remarks, text: filled.map(markdownOf).join('\n') }
}

/** Where one number of a column is a code, all are: half of the postcodes as numbers would be sorted apart. */
function keepCodes({ name, rows }: NamedSheet): string[] {
  // Holds the first code of each column, which the remark quotes as the reason.
  const codes = new Map<number, string>()
  for (const row of rows.slice(1)) {
    row.forEach(({ source }, column) => void (isCode(source) && !codes.has(column) && codes.set(column, source)))
  }
  return Array.from(codes, ([column, code]) => {
    for (const row of rows.slice(1)) {
      const cell = row[column]
      // Only bare digits change. Amounts such as `$75`, decimals and formulas in the same column
      // keep their values, and a short row may have no cell here.
      if (cell && /^\d+$/.test(cell.source)) cell.value = { kind: 'text', text: cell.source }
    }
    return `The numbers in ${name}!${columnLetters(column)} are text, since ${code} is a code`
  })
}

async function calculate(sheets: readonly NamedSheet[]): Promise<FilledSheet[]> {
  // Without a formula the engine is never opened, and the cells go on without results.
  if (!sheets.some(({ rows }) => rows.some((row) => row.some(({ value }) => value.kind === 'formula'))))
    return [...sheets]
  // `using` closes the engine when this function ends. Whatever needs a result has to read it
  // before the return, as `withResults` does for every formula.
  using calculation = await openCalculation(sheets.map(({ name }) => name))
  sheets.forEach(({ rows }, sheet) => {
    rows.forEach((cells, row) => {
      cells.forEach(({ value }, column) => {
        // An empty text is not handed over, so the engine is told of no cell there. Places keep
        // their row and column all the same, because the indexes still count the empty cells.
        if (value.kind !== 'text' || value.text !== '') calculation.set(sheet, { row, column }, value)
      })
    })
  })
  // Runs once all sheets are filled, since a formula may name cells further down or on a later
  // sheet.
  calculation.calculate()
  const results = { resultOf: createResults(sheets, calculation), spreadOf: calculation.spreadOf }
  return sheets.map((sheet, index) => withResults(sheet, index, sheets, results))
}

/** What follows from something that the engine doesn't know has no value either, whatever came of IFERROR. */
function createResults(sheets: readonly NamedSheet[], { resultOf }: Calculation): Calculation['resultOf'] {
  // Gathers the formulas of all sheets, because one that depends on an unknown function may stand
  // on another sheet.
  const formulas = sheets.flatMap(({ rows }, sheet) =>
    rows.flatMap((cells, row) =>
      cells.flatMap(({ value: typed }, column): TypedCell[] =>
        typed.kind === 'formula' ? [{ sheet, place: { row, column }, typed }] : [],
      ),
    ),
  )
  const reads = createFormulaReads(sheets.map(({ name }) => name))
  const failedBy = (error: string): TypedCell[] =>
    formulas.filter(({ sheet, place }) => {
      const result = resultOf(sheet, place)
      return 'error' in result && result.error === error
    })
  // Begins with the cells where the engine met an unknown name and adds those that name them,
  // directly or through others. With `AGGREGATE` in A1, `=IFERROR(A1,5)` joins them although the
  // engine gave it a value.
  const unknownCells = withFollowers(failedBy(UNKNOWN_NAME), formulas, reads.namesAny)
  // What only may read such a cell hasn't failed: office programs find out.
  const unsure = formulas.filter((cell) => !unknownCells.has(cell) && reads.readsAny(cell, [...unknownCells]))
  // `readsAny` casts a wider net than `namesAny`: it also finds formulas that might read a cell
  // without naming it. Whatever builds on an unsettled value is unsettled too.
  const laterCells = withFollowers([...failedBy(WHEN_OPENED), ...unsure], formulas, reads.readsAny)
  // Sets compare objects by identity, and callers pass new places each time, so the cells are
  // looked up by their keys.
  const [unknown, later] = [unknownCells, laterCells].map((cells) => new Set(Array.from(cells, keyOf))) as [
    Set<string>,
    Set<string>,
  ]
  return (sheet, place) => {
    const own = resultOf(sheet, place)
    // It stays text, whatever stands in the cells that it names.
    if ('error' in own && own.error === NO_FORMULA) return own
    const key = keyOf({ sheet, place })
    // Comes before the check below, because a cell can be in both sets and a failure has to be
    // told rather than put off.
    if (unknown.has(key)) return { error: UNKNOWN_NAME }
    return later.has(key) ? { error: WHEN_OPENED } : own
  }
}

function withResults(
  { name, rows }: NamedSheet,
  sheet: number,
  sheets: readonly NamedSheet[],
  { resultOf, spreadOf }: Pick<Calculation, 'resultOf' | 'spreadOf'>,
): FilledSheet {
  // Gives the typed value of a cell that a formula reads, so that a result can take over its look.
  // Without a name of a sheet it looks in the formula's own. Names are compared without regard to
  // case, and an unknown sheet or place gives undefined.
  const lookOf = createResultLooks((row, column, other = name) => {
    const { rows: all } = sheets.find((one) => one.name.toLowerCase() === other.toLowerCase()) ?? { rows: [] }
    return all[row]?.[column]?.value
  })
  const filled: FilledCell[][] = rows.map((cells, row) =>
    cells.map((cell, column) => {
      if (cell.value.kind !== 'formula') return cell
      const result = resultOf(sheet, { row, column })
      // Only numbers need a look. Texts, flags and errors get an empty one.
      const look = 'value' in result && typeof result.value === 'number' ? lookOf(cell.value.formula, result.value) : ''
      return { ...cell, result, look, spread: spreadOf(sheet, { row, column }) }
    }),
  )
  // A second pass, since spreading writes into `filled` and may add rows, so all of the sheet's
  // own cells have to be there first. Cells that it puts in have no spread themselves, so nothing
  // spreads twice.
  filled.forEach((cells, row) => {
    cells.forEach(({ spread }, column) => {
      if (spread) fillSpread(filled, { row, column }, spread, (place) => resultOf(sheet, place))
    })
  })
  return { name, rows: filled }
}

/** The values beside and below a formula that gives several. Nobody has written them, so they are in no text. */
function fillSpread(
  rows: FilledCell[][],
  { row, column }: CellPlace,
  spread: { rows: number; columns: number },
  resultOf: (place: CellPlace) => Result,
): void {
  for (let down = 0; down < spread.rows; down += 1) {
    // Below the last row a new one is begun. As `down` grows by one, no gap is left between rows.
    const cells = (rows[row + down] ??= [])
    for (let right = 0; right < spread.columns; right += 1) {
      if (down === 0 && right === 0) continue
      // Fills a short row up to the place that is written next. In a row of one cell, a value for
      // the third column first needs two empty cells.
      while (cells.length <= column + right) cells.push(EMPTY)
      const result = resultOf({ row: row + down, column: column + right })
      const value = 'value' in result ? result.value : result.error
      // The source stays empty, which keeps the value out of the Markdown. Writing that text again
      // lets the formula spread anew instead of finding its own old values in the way.
      cells[column + right] = {
        ...EMPTY,
        value:
          typeof value === 'number'
            ? { kind: 'number', number: value, look: undefined }
            : { kind: 'text', text: String(value) },
      }
    }
  }
}

/**
 * The same object stands in many places, so it has to be copied, never changed.
 */
const EMPTY: FilledCell = { source: '', value: { kind: 'text', text: '' }, isBold: false }

/**
 * Places read like `Costs 2026!D4`, without the quotes that a formula would need, since they are
 * meant for remarks.
 */
function findCells(
  sheets: readonly FilledSheet[],
  isWanted: (cell: FilledCell) => boolean,
): { place: string; cell: FilledCell }[] {
  return sheets.flatMap(({ name, rows }) =>
    rows.flatMap((cells, row) =>
      cells.flatMap((cell, column) =>
        isWanted(cell) ? [{ place: `${name}!${cellName({ row, column })}`, cell }] : [],
      ),
    ),
  )
}

/** So that the model notices a sum over the wrong rows. */
function tellFormulas(sheet: FilledSheet): string[] {
  // Includes formulas that failed. `formulaOf` shows the formula as it was understood, which may
  // differ from the source, as when a closing bracket was added.
  const formulas = findCells([sheet], ({ result }) => result !== undefined)
  if (formulas.length === 0) return []
  const told = formulas.map(({ place, cell }) => `${place} ${formulaOf(cell)}${VALUE_MARK}${shownResult(cell)}`)
  return [listOf(told, '\n')]
}

function markdownOf({ name, rows }: FilledSheet): string {
  // Counts only cells with a source, here and for the rows below. Spread values therefore add
  // neither columns nor rows to the text. An empty row gives -1 + 1, thus 0.
  const columns = widest(rows.map((row) => row.findLastIndex(({ source }) => source !== '') + 1))
  const written = rows.slice(0, rows.findLastIndex((row) => row.some(({ source }) => source !== '')) + 1)
  const lines = written.map((row) => {
    // `**=SUM(B2:B3)**` becomes `**=SUM(B2:B3) → 1800**`. The replacement is a function because a
    // `$` in a replacement string could be taken for a pattern, and results may be amounts in
    // dollars.
    const cells = row.map((cell) =>
      // Marks for how it looks end behind the value.
      cell.result
        ? cell.source.replace(/[*_`]*$/, (end) => VALUE_MARK + escapeCell(shownResult(cell)) + end)
        : cell.source,
    )
    // Short rows are filled with empty cells, so that every line has as many as the divider.
    return tableLine(Array.from({ length: columns }, (_, column) => cells[column] ?? ''))
  })
  return [`# ${name}`, '', lines[0], `|${'---|'.repeat(columns)}`, ...lines.slice(1), ''].join('\n')
}

function formulaOf({ value }: FilledCell): string {
  return value.kind === 'formula' ? `=${value.formula}` : ''
}

function shownResult({ result, look }: FilledCell): string {
  return result ? resultText(result, look) : ''
}

const quoted = (text: string): string => `“${text}”`
