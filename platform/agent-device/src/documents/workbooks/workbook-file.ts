import { cellName, type CellPlace, columnLetters } from '@quillstead/office-package/cell-places'
import { writeXlsx } from 'hucre/xlsx'
import { VALUE_MARK } from '../../attachments/formula-text.ts'
import { ToolFailure } from '../../tools/tool-failure.ts'
import { type Calculation, openCalculation, type Result } from './calculation.ts'
import type { ReadNamed, Written } from '../document-writer.ts'
import { readRows } from './named-rows.ts'
import { HOW_TO_SPELL_FORMULAS, listOf, resultText, STAYED_TEXT } from '../remarks.ts'
import { createResultLooks } from './result-looks.ts'
import { nameSheets } from './sheet-names.ts'
import { escapeCell, readTables, type TableCell, tableLine } from './sheet-tables.ts'
import { isCode, looksLikeNumber, requireFits } from './typed-value.ts'
import { type FilledCell, layOutSheet, repeatFirstRow, widest } from './workbook-looks.ts'

/** Makes a workbook of Markdown tables, each below a heading that names its sheet. */
export async function writeWorkbook(text: string, read: ReadNamed): Promise<Written> {
  const { tables, leftOut } = await readTables(text, (address) => readRows(address, read))
  if (tables.length === 0) throw new ToolFailure('There is no table in this text, and only tables become sheets')
  const { sheets, remarks } = nameSheets(tables)
  for (const sheet of sheets) remarks.push(...keepCodes(sheet))
  const filled = await calculate(sheets)
  for (const { place, cell } of findCells(filled, ({ value }) => value.kind === 'text')) requireFits(place, cell.value)

  if (leftOut.length > 0) remarks.push(`Only tables become cells. Left out: ${listOf(leftOut.map(quoted))}`)
  const missed = findCells(filled, ({ value }) => value.kind === 'text' && looksLikeNumber(value.text))
  if (missed.length > 0) {
    const cells = missed.map(({ place, cell }) => `${place} ${quoted(cell.source)}`)
    remarks.push(`${STAYED_TEXT}: ${listOf(cells)}`)
  }
  const failed = findCells(filled, ({ result }) => result !== undefined && 'error' in result)
  if (failed.length > 0) {
    const errors = failed.map(({ place, cell }) => `${place}: ${shownResult(cell)}`)
    const isMisspelt = errors.some((error) => /#(ERROR!|NAME\?)$/.test(error))
    remarks.push(`These formulas failed: ${listOf(errors)}${isMisspelt ? `. ${HOW_TO_SPELL_FORMULAS}` : ''}`)
  }
  for (const sheet of filled) remarks.push(...tellFormulas(sheet))
  const bytes = await writeXlsx({ sheets: filled.map(layOutSheet), namedRanges: filled.map(repeatFirstRow) })
  return { bytes, remarks, text: filled.map(markdownOf).join('\n') }
}

export interface FilledSheet {
  name: string
  rows: FilledCell[][]
}

/** Where one number of a column is a code, all are: half of the postcodes as numbers would be sorted apart. */
function keepCodes({ name, rows }: { name: string; rows: TableCell[][] }): string[] {
  const codes = new Map<number, string>()
  for (const row of rows.slice(1)) {
    row.forEach(({ source }, column) => void (isCode(source) && !codes.has(column) && codes.set(column, source)))
  }
  return Array.from(codes, ([column, code]) => {
    for (const row of rows.slice(1)) {
      const cell = row[column]
      if (cell && /^\d+$/.test(cell.source)) cell.value = { kind: 'text', text: cell.source }
    }
    return `The numbers in ${name}!${columnLetters(column)} are text, since ${code} is a code`
  })
}

async function calculate(sheets: readonly { name: string; rows: TableCell[][] }[]): Promise<FilledSheet[]> {
  if (!sheets.some(({ rows }) => rows.some((row) => row.some(({ value }) => value.kind === 'formula'))))
    return [...sheets]
  using calculation = await openCalculation(sheets.map(({ name }) => name))
  sheets.forEach(({ rows }, sheet) => {
    rows.forEach((cells, row) => {
      cells.forEach(({ value }, column) => {
        if (value.kind !== 'text' || value.text !== '') calculation.set(sheet, { row, column }, value)
      })
    })
  })
  calculation.calculate()
  return sheets.map((sheet, index) => withResults(sheet, index, sheets, calculation))
}

function withResults(
  { name, rows }: { name: string; rows: TableCell[][] },
  sheet: number,
  sheets: readonly { name: string; rows: TableCell[][] }[],
  calculation: Calculation,
): FilledSheet {
  const lookOf = createResultLooks((row, column, other = name) => {
    const { rows: all } = sheets.find((one) => one.name.toLowerCase() === other.toLowerCase()) ?? { rows: [] }
    return all[row]?.[column]?.value
  })
  const filled: FilledCell[][] = rows.map((cells, row) =>
    cells.map((cell, column) => {
      if (cell.value.kind !== 'formula') return cell
      const result = calculation.resultOf(sheet, { row, column })
      const look = 'value' in result && typeof result.value === 'number' ? lookOf(cell.value.formula, result.value) : ''
      return { ...cell, result, look, spread: calculation.spreadOf(sheet, { row, column }) }
    }),
  )
  filled.forEach((cells, row) => {
    cells.forEach(({ spread }, column) => {
      if (spread) fillSpread(filled, { row, column }, spread, (place) => calculation.resultOf(sheet, place))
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
    const cells = (rows[row + down] ??= [])
    for (let right = 0; right < spread.columns; right += 1) {
      if (down === 0 && right === 0) continue
      while (cells.length <= column + right) cells.push(EMPTY)
      const result = resultOf({ row: row + down, column: column + right })
      const value = 'value' in result ? result.value : result.error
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

const EMPTY: FilledCell = { source: '', value: { kind: 'text', text: '' }, isBold: false }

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
  const formulas = findCells([sheet], ({ result }) => result !== undefined)
  if (formulas.length === 0) return []
  const told = formulas.map(({ place, cell }) => `${place} ${formulaOf(cell)}${VALUE_MARK}${shownResult(cell)}`)
  return [listOf(told, '\n')]
}

function markdownOf({ name, rows }: FilledSheet): string {
  const columns = widest(rows.map((row) => row.findLastIndex(({ source }) => source !== '') + 1))
  const written = rows.slice(0, rows.findLastIndex((row) => row.some(({ source }) => source !== '')) + 1)
  const lines = written.map((row) => {
    const cells = row.map((cell) =>
      // Marks for how it looks end behind the value.
      cell.result
        ? cell.source.replace(/[*_`]*$/, (end) => VALUE_MARK + escapeCell(shownResult(cell)) + end)
        : cell.source,
    )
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
