/*
 * Turns the cells of the sheets into typed contents with their stored results, in the order in
 * which they are visited. A formula that fills an area is remembered when its own cell comes by,
 * and later cells inside that area are recorded as its values. So the cell with the formula has to
 * be visited before the rest of its area.
 */
import { type CellArea, contains, placeOf } from '@quillstead/office-package/cell-places'
import { childOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { plainText, type VisitCell } from '../../attachments/sheet-text.ts'
import type { Result } from './calculation.ts'
import type { StoredCell } from './recalculation.ts'
import type { TypedValue } from './typed-value.ts'

export interface SheetCells {
  cells: StoredCell[]
  /** Each holds the values of one formula. */
  spreads: CellArea[]
}

/** Gathers all cells that hold something, while the sheets are read. */
export function createCellCollector(): { visit: VisitCell; of(sheet: number): SheetCells } {
  const sheets = new Map<number, { cells: StoredCell[]; spreads: (CellArea & { typed: TypedValue })[] }>()
  // Makes the entry on first use, so a sheet without any filled cells gives empty lists.
  const of = (sheet: number) => {
    const found = sheets.get(sheet) ?? { cells: [], spreads: [] }
    sheets.set(sheet, found)
    return found
  }
  return {
    of,
    visit({ sheet, place, element, formula, texts }) {
      const { cells, spreads } = of(sheet)
      const stored = storedValue(element, texts)
      const spread = spreads.find((area) => contains(area, place))
      if (formula !== undefined) {
        const typed: TypedValue = { kind: 'formula', formula }
        const area = spreadOf(childOf(element, 'f')!)
        if (area) spreads.push({ ...area, typed })
        // The stored result may be undefined here, for a formula that was never calculated.
        cells.push({ sheet, place, typed, stored })
      } else if (spread) cells.push({ sheet, place, typed: spread.typed, stored, isSpread: true })
      else if (stored) cells.push({ sheet, place, typed: typedOf(stored) })
    },
  }
}

/**
 * An array formula over a single cell, such as "B2" without a colon, has no last place and so
 * counts as an ordinary formula.
 */
function spreadOf({ attributes: { t: type, ref = '' } }: XmlElement): CellArea | undefined {
  const [first, last] = ref.split(':').map(placeOf)
  return type === 'array' && first && last ? { first, last } : undefined
}

function storedValue(cell: XmlElement, texts: readonly string[]): Result | undefined {
  const type = cell.attributes['t'] ?? 'n'
  if (type === 'inlineStr') return { value: plainText(cell) }
  const element = childOf(cell, 'v')
  if (!element) return undefined
  const text = textOf(element)
  // The value of such a cell is an index into the shared texts.
  if (type === 's') return { value: texts[Number(text)] ?? '' }
  if (type === 'b') return { value: text === '1' }
  if (type === 'e') return { error: text }
  // Number('') is 0, so blank text is ruled out first. A "12" of type str stays text.
  const isNumber = type === 'n' && text.trim() !== '' && Number.isFinite(Number(text))
  return { value: isNumber ? Number(text) : text }
}

function typedOf(stored: Result): TypedValue {
  if ('error' in stored) return { kind: 'text', text: stored.error }
  if (typeof stored.value === 'number') return { kind: 'number', number: stored.value, look: undefined }
  return typeof stored.value === 'string' ? { kind: 'text', text: stored.value } : { kind: 'flag', flag: stored.value }
}
