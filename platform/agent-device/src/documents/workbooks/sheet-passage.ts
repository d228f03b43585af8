import type { CellPlace } from '@quillstead/office-package/cell-places'
import { withoutOldValue, withoutValue } from '../../attachments/formula-text.ts'
import { MAX_COLUMNS } from '../../attachments/sheet-cells.ts'
import { rowLine, sheetLine, type SheetRow, type SheetRows } from '../../attachments/sheet-text.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { type Passage, replacePassage, requireOnce } from '../passage.ts'

/** Another text in a cell, as somebody would type it. An empty one empties it. */
export interface CellChange {
  /** By its place among the others. */
  sheet: number
  place: CellPlace
  text: string
}

/**
 * What a changed passage means for the cells, when the text is that of `sheetText`. Rows stay where they are, since charts
 * and formulas point to them: a line changes its row, and one with a new number fills that row.
 */
export function cellChanges(sheets: readonly SheetRows[], passage: Passage): CellChange[] {
  const lines = sheets.flatMap(({ name, rows }, sheet): ShownLine[] => [
    { sheet, text: sheetLine(name) },
    ...rows.map((row) => ({ sheet, row, text: rowLine(row) })),
    { sheet, text: '' },
  ])
  const old = passage.old.replaceAll('\r\n', '\n')
  const text = lines.map((line) => line.text).join('\n')
  const ranges = linesWith(lines, text, old)
  requireOnce(
    { text, old, all: passage.all },
    ranges.reduce((sum, { times }) => sum + times, 0),
  )
  const rowsByNumber = sheets.map(({ rows }) => new Map(rows.map((row) => [row.number, row])))
  return ranges.flatMap(({ first, last }) => {
    const before = lines.slice(first, last + 1)
    const former = before.map((line) => line.text).join('\n')
    const after = replacePassage(former, { old, new: passage.new.replaceAll('\r\n', '\n'), all: true }).split('\n')
    return changesBetween(before, after, rowsByNumber)
  })
}

interface ShownLine {
  sheet: number
  row?: SheetRow
  text: string
}

/** Lines in which the passage stands. Where it stands several times in one, they are one range. */
function linesWith(
  lines: readonly ShownLine[],
  text: string,
  passage: string,
): { first: number; last: number; times: number }[] {
  const ranges: { first: number; last: number; times: number }[] = []
  let line = 0
  let lineEnd = lines[0]?.text.length ?? 0
  const lineAt = (place: number): number => {
    while (place > lineEnd) lineEnd += lines[(line += 1)]!.text.length + 1
    return line
  }
  if (passage === '') return []
  for (let at = text.indexOf(passage); at !== -1; at = text.indexOf(passage, at + passage.length)) {
    const first = lineAt(at)
    const last = lineAt(at + passage.length)
    const before = ranges.at(-1)
    if (before && first <= before.last) {
      before.last = last
      before.times += 1
    } else ranges.push({ first, last, times: 1 })
  }
  return ranges
}

function changesBetween(
  before: readonly ShownLine[],
  after: readonly string[],
  sheets: readonly ReadonlyMap<number, SheetRow>[],
): CellChange[] {
  const headings = before.filter(({ row, text }) => !row && text !== '')
  const missing = new Set(before.flatMap(({ row }) => row ?? []))
  const filled = new Set<string>()
  const changes: CellChange[] = []
  let { sheet } = before[0]!
  for (const line of after) {
    if (line.trim() === '') continue
    if (line === headings[0]?.text) {
      sheet = headings.shift()!.sheet
      continue
    }
    const [, digits = '', rest] = /^([1-9]\d{0,6})(?:\t(.*))?$/.exec(line) ?? []
    if (!digits || Number(digits) > MAX_ROWS)
      throw new ToolFailure(`“${line}” is no row: rows begin with their numbers, and tabs part their cells`)
    const number = Number(digits)
    const cells = rest?.split('\t') ?? []
    if (cells.length > MAX_COLUMNS) throw new ToolFailure(`A row has no more than ${MAX_COLUMNS} cells`)
    const row = sheets[sheet]!.get(number)
    if (row ? !missing.delete(row) : filled.has(`${sheet}:${number}`)) {
      throw new ToolFailure(`Row ${number} is there already. Rows can’t move, since charts and formulas point to them.`)
    }
    filled.add(`${sheet}:${number}`)
    // Models like to write blanks where tabs belong.
    if (row && cells.length < row.cells.length) {
      throw new ToolFailure(
        `Row ${number} has ${row.cells.length} cells, and this line ${cells.length}. Tabs part them, and empty ones keep theirs.`,
      )
    }
    cells.forEach((text, column) => {
      const shown = row?.cells[column] ?? ''
      const typed = typedText(withoutOldValue(text, shown))
      if (typed !== typedText(shown)) changes.push({ sheet, place: { row: number - 1, column }, text: typed })
    })
  }
  const [gone] = missing
  if (gone) {
    throw new ToolFailure(
      `Row ${gone.number} can’t go, since charts and formulas point to those below. To empty it, leave its number and its tabs.`,
    )
  }
  if (headings.length > 0) throw new ToolFailure('Sheets keep their names and places')
  return changes
}

/** As the format has them. */
const MAX_ROWS = 1_048_576

/** What somebody would type to see a cell like this. */
function typedText(shown: string): string {
  return (shown.startsWith('=') ? withoutValue(shown) : shown.replaceAll('<br>', '\n')).trim()
}
