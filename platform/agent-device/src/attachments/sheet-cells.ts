import { placeOf } from '@quillstead/office-package/cell-places'
import { eachElement, elementsOf, type XmlElement, type XmlPlaces } from '@quillstead/office-package/xml'

export interface RowOfSheet {
  /** As people count them. */
  number: number
  element: XmlElement
  cells: { column: number; element: XmlElement }[]
}

/** Rows and cells may leave out where they are: then they follow the one before. */
export function eachRow(sheet: Uint8Array | string, visit: (row: RowOfSheet) => void, places?: XmlPlaces): void {
  let number = 0
  eachElement(
    sheet,
    ['row'],
    (element) => {
      number = Number(element.attributes['r'] ?? number + 1)
      let column = -1
      const cells = elementsOf(element).flatMap((cell) => {
        if (cell.name !== 'c') return []
        column = placeOf(cell.attributes['r'] ?? '')?.column ?? column + 1
        return column < MAX_COLUMNS ? [{ column, element: cell }] : []
      })
      visit({ number, element, cells })
      // Of a long sheet one row at a time is enough.
      places?.clear()
    },
    places,
  )
}

/** As the format has them. */
export const MAX_COLUMNS = 16_384
