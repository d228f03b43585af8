/*
 * Keeps the name of a table column equal to the cell that heads it. The tables of the sheet are
 * searched for one whose first row holds the changed cell; its column then gets the new text as
 * its name, unless that is empty, taken or would break a formula. Only the part of the table is
 * written here, not the cell.
 */
import type { EditableParts } from '@quillstead/office-package/editable-parts'
import { spliceXml } from '@quillstead/office-package/splice-xml'
import { escapeXml } from '@quillstead/office-package/write-xml'
import { childOf, elementsOf } from '@quillstead/office-package/xml'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import type { TypedCell } from './formula-reads.ts'
import type { CellChange } from './sheet-passage.ts'
import { tablesOfSheet } from './tables-of-sheet.ts'

/**
 * A cell that heads a column of a table also names it. Programs take a workbook for damaged where the two differ, or where
 * the cell holds no text. Answers whether the cell is one.
 */
export function renameColumn(
  document: EditableParts,
  sheetPath: string,
  { place, text }: CellChange,
  cells: readonly TypedCell[],
): boolean {
  for (const { path, xml, element: table, places, first, last } of tablesOfSheet(document, sheetPath)) {
    // A missing headerRowCount means that there is a heading row.
    const isHead = table.attributes['headerRowCount'] !== '0' && place.row === first.row
    if (!isHead || place.column < first.column || place.column > last.column) continue

    const columns = elementsOf(childOf(table, 'tableColumns') ?? table)
    // Columns are matched by position: in a table that begins at column 2, a cell in column 4
    // heads the one at index 2.
    const column = columns[place.column - first.column]
    if (!column) continue
    const name = text.replaceAll('\n', '_x000a_')
    const isTaken = columns.some((one) => one !== column && nameOf(one).toLowerCase() === name.toLowerCase())
    if (text === '' || isTaken) throw new ToolFailure('Each column of this table needs a name of its own')
    const isRead = (formula: string): boolean =>
      ['[', '[@'].some((start) => formula.toLowerCase().includes(`${start}${nameOf(column).toLowerCase()}]`))
    if (isRead(xml) || cells.some(({ typed }) => typed.kind === 'formula' && isRead(typed.formula))) {
      throw new ToolFailure(`Formulas read the column “${nameOf(column)}” by its name, so it keeps that`)
    }
    const { start, contentStart } = places.get(column)!
    // Only the opening tag is replaced, so what the column contains stays.
    const tag = xml.slice(start, contentStart).replace(/\sname="[^"]*"/, () => ` name="${escapeXml(name)}"`)
    document.write(path, Buffer.from(spliceXml(xml, [{ start, end: contentStart, xml: tag }])))
    return true
  }
  return false
}

function nameOf({ attributes }: { attributes: Readonly<Record<string, string>> }): string {
  return attributes['name'] ?? ''
}
