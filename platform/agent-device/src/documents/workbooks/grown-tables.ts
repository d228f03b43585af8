import { cellName } from '@quillstead/office-package/cell-places'
import type { EditableParts } from '@quillstead/office-package/editable-parts'
import { spliceXml } from '@quillstead/office-package/splice-xml'
import { childOf, type XmlElement } from '@quillstead/office-package/xml'
import type { SheetPlace } from './formula-reads.ts'
import { tablesOfSheet } from './tables-of-sheet.ts'

/**
 * What somebody writes right below a table belongs to it, as in office programs: sums over its columns and its filter reach
 * the new rows. A table that ends with its totals stays as it is.
 */
export function growTables(document: EditableParts, sheetPath: string, added: readonly SheetPlace[]): void {
  for (const { path, xml, element: table, places, first, last } of tablesOfSheet(document, sheetPath)) {
    if (Number(table.attributes['totalsRowCount'] ?? 0) > 0) continue
    let end = last.row
    const isNext = ({ place: { row, column } }: SheetPlace): boolean =>
      row === end + 1 && column >= first.column && column <= last.column
    while (added.some(isNext)) end += 1
    if (end === last.row) continue
    const ref = `${cellName(first)}:${cellName({ ...last, row: end })}`
    const elements = [table, childOf(table, 'autoFilter')].filter(
      (element): element is XmlElement => element !== undefined,
    )
    const splices = elements.map((element) => {
      const { start, contentStart } = places.get(element)!
      return { start, end: contentStart, xml: xml.slice(start, contentStart).replace(/\sref="[^"]*"/, ` ref="${ref}"`) }
    })
    document.write(path, Buffer.from(spliceXml(xml, splices)))
  }
}
