/*
 * Finds the tables that a worksheet part points to, and keeps the parsed element of each together
 * with its text and places, so that a caller can splice changes into that same text.
 */
import { type CellArea, placeOf } from '@quillstead/office-package/cell-places'
import type { EditableParts } from '@quillstead/office-package/editable-parts'
import { parseXml, type XmlElement, type XmlPlaces } from '@quillstead/office-package/xml'

/** A table that somebody has made of cells, which then has names for its columns. */
export interface TableOfSheet extends CellArea {
  path: string
  xml: string
  element: XmlElement
  places: XmlPlaces
}

export function tablesOfSheet(document: EditableParts, sheetPath: string): TableOfSheet[] {
  return [...document.targets(sheetPath).values()].flatMap(({ path, type }) => {
    const part = type === 'table' ? document.parts.get(path) : undefined
    if (!part) return []
    const xml = Buffer.from(part).toString()
    const places: XmlPlaces = new Map()
    const element = parseXml(xml, places)
    // A ref such as A1:B2 gives both corners; without a colon there is no last, and the table is
    // left out.
    const [first, last] = (element.attributes['ref'] ?? '').split(':').map(placeOf)
    return first && last ? [{ path, xml, element, places, first, last }] : []
  })
}
