/*
 * Writes a chart's new values into its workbook in two passes and returns the new bytes with what
 * was recalculated. Plain cells go first, so that formulas have their new results before anyone
 * decides whether they may stay. Sheets have names in the chart and positions in the workbook, so
 * cells are translated on the way in and back on the way out.
 */
import { openEditableParts } from '@quillstead/office-package/editable-parts'
import type { ChangeWorkbook, ChartCell } from '@quillstead/office-engine/writing/chart-values'
import { readSheets } from '../attachments/sheet-text.ts'
import { keyOf, type SheetPlace } from '../documents/workbooks/formula-reads.ts'
import type { Recalculated } from '../documents/workbooks/recalculation.ts'
import type { CellChange } from '../documents/workbooks/sheet-passage.ts'
import { createCellCollector } from '../documents/workbooks/stored-cells.ts'
import { changeCells } from '../documents/workbooks/workbook-edit.ts'

/** Changes the numbers behind a chart. A formula stays where it gives the wanted value anyway. */
export const changeChartWorkbook: ChangeWorkbook = async (workbook, cells) => {
  const document = openEditableParts(workbook)
  const collector = createCellCollector()
  const sheets = readSheets({ get: (path) => document.parts.get(path), targets: document.targets }, collector.visit)
  const names = sheets.map(({ name }) => name)
  const stored = new Map(names.flatMap((_, sheet) => collector.of(sheet).cells).map((cell) => [keyOf(cell), cell]))
  // Where a cell comes twice, the later value wins.
  const changes = new Map(cells.map((cell) => [keyOf(placeOf(cell, names)), { ...cell, ...placeOf(cell, names) }]))
  const isFormula = (change: SheetPlace): boolean => stored.get(keyOf(change))?.typed.kind === 'formula'

  const calculated = new Map<string, Recalculated>()
  let bytes = workbook
  const write = async (written: readonly (SheetPlace & Pick<ChartCell, 'value'>)[]): Promise<void> => {
    // With nothing to write, the bytes stay the very ones that came in.
    if (written.length === 0) return
    const changed = await changeCells(bytes, () => written.map(asTyped))
    bytes = changed.bytes
    for (const one of changed.recalculated) calculated.set(keyOf(one.cell), one)
  }
  // Must be awaited before the formulas are judged: the filter below reads the results that this
  // pass leaves in calculated.
  await write([...changes.values()].filter((change) => !isFormula(change)))
  await write(
    [...changes.values()].filter((change) => {
      // Takes the fresh result if the first pass gave one, else the stored one. After B3 turns
      // from 61 to 64, =B3+C3 gives 104: it stays if 104 is wanted, and is overwritten if 99 is. A
      // result without a value counts as a mismatch.
      const result = calculated.get(keyOf(change))?.result ?? stored.get(keyOf(change))?.stored
      return isFormula(change) && !(result && 'value' in result && result.value === change.value)
    }),
  )
  return {
    bytes,
    calculated: [...calculated.values()].flatMap(({ cell: { sheet, place }, result }) => {
      const value = result && 'value' in result ? result.value : undefined
      return typeof value === 'number' || typeof value === 'string' ? [{ sheet: names[sheet], place, value }] : []
    }),
  }
}

function placeOf({ sheet, place }: ChartCell, names: readonly string[]): SheetPlace {
  // Case doesn't matter in sheet names. A missing or unknown name gives -1, which becomes 0, the
  // first sheet.
  const index = names.findIndex((name) => name.toLowerCase() === sheet?.toLowerCase())
  return { sheet: Math.max(0, index), place }
}

/** As somebody would type it who means this value and nothing else. */
function asTyped({ sheet, place, value }: SheetPlace & Pick<ChartCell, 'value'>): CellChange {
  // The apostrophe keeps text as text: the string “2024” is typed as '2024, while the number 2024
  // goes as it is. No value at all becomes an empty cell.
  const text = typeof value === 'string' && /^(=.*|[\d.,:+$€£¥%-]+)$/s.test(value) ? `'${value}` : String(value ?? '')
  return { sheet, place, text }
}
