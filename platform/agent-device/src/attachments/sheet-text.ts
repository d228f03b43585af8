import { dateReader, type ReadDate } from '@quillstead/office-package/cell-dates'
import type { CellPlace } from '@quillstead/office-package/cell-places'
import { moveFormula, typedFormula } from '@quillstead/office-package/formulas'
import { type OfficeParts, openOfficeParts } from '@quillstead/office-package/office-parts'
import {
  childOf,
  descendants,
  eachElement,
  elementsOf,
  parseXml,
  textOf,
  type XmlElement,
} from '@quillstead/office-package/xml'
import type { DocumentText } from './document.ts'
import { VALUE_MARK } from './formula-text.ts'
import { eachRow } from './sheet-cells.ts'

/** A row is a line that begins with its number. Tabs part the cells, so a number of tabs tells the column. */
export function sheetText(bytes: Uint8Array): DocumentText {
  const texts = readSheets(openOfficeParts(bytes)).map(({ name, rows }) =>
    [sheetLine(name), ...rows.map(rowLine), ''].join('\n'),
  )
  return { text: texts.join('\n'), extent: `${texts.length} ${texts.length === 1 ? 'sheet' : 'sheets'}` }
}

/** `OfficeParts`, or those that are about to change. */
export interface ReadableParts extends Pick<OfficeParts, 'targets'> {
  get(path: string): Uint8Array | undefined
}

export interface SheetRows {
  name: string
  /** Undefined for sheets without cells of their own, such as charts. */
  path: string | undefined
  /** Those that hold something. */
  rows: SheetRow[]
}

export interface SheetRow {
  /** As people count them. */
  number: number
  /** As they are shown, by their places, up to the last one that holds something. */
  cells: string[]
}

export function sheetLine(name: string): string {
  return `--- Sheet “${name}” ---`
}

export function rowLine({ number, cells }: SheetRow): string {
  return [number, ...cells].join('\t')
}

/** Called with each cell, in their order. */
export type VisitCell = (cell: {
  /** By its place among the others. */
  sheet: number
  place: CellPlace
  element: XmlElement
  /** As people type it, but without "=". */
  formula: string | undefined
  /** Those that cells of the workbook share. */
  texts: readonly string[]
}) => void

export function readSheets(parts: ReadableParts, visit?: VisitCell): SheetRows[] {
  const part = parts.get(WORKBOOK)
  if (!part) throw new Error('The document has no sheets')
  const workbook = parseXml(part)
  const targets = parts.targets(WORKBOOK)
  const texts = sharedTexts(parts.get(SHARED_TEXTS))
  const readDate = dateReader(workbook, parts.get(STYLES))
  return [...descendants(workbook, 'sheet')].map(({ attributes }, index) => {
    const path = targets.get(attributes['r:id'] ?? '')?.path
    const cells = path === undefined ? undefined : parts.get(path)
    return {
      name: attributes['name'] ?? '',
      path,
      rows: cells
        ? rowsOf(cells, texts, readDate, (place, element, formula) =>
            visit?.({ sheet: index, place, element, formula, texts }),
          )
        : [],
    }
  })
}

export const WORKBOOK = 'xl/workbook.xml'
const SHARED_TEXTS = 'xl/sharedStrings.xml'
export const STYLES = 'xl/styles.xml'

function rowsOf(
  sheet: Uint8Array,
  texts: readonly string[],
  readDate: ReadDate,
  visit: (place: CellPlace, element: XmlElement, formula: string | undefined) => void,
): SheetRow[] {
  const rows: SheetRow[] = []
  const formulaOf = formulaReader()
  eachRow(sheet, ({ number, cells: elements }) => {
    const cells: string[] = []
    for (const { column, element } of elements) {
      const place = { row: number - 1, column }
      const formula = formulaOf(element, place)
      visit(place, element, formula)
      const value = oneLine(valueOf(element, texts, readDate), '<br>')
      const text = formula === undefined ? value : [`=${oneLine(formula, ' ')}`, value].filter(Boolean).join(VALUE_MARK)
      if (text === '') continue
      while (cells.length < column) cells.push('')
      cells[column] = text
    }
    if (cells.length > 0) rows.push({ number, cells })
  })
  return rows
}

/** The formula of a cell as people type it. Formulas that cells share stand in the first of them only. */
function formulaReader(): (cell: XmlElement, place: CellPlace) => string | undefined {
  const shared = new Map<string, { formula: string; place: CellPlace }>()
  return (cell, place) => {
    const element = childOf(cell, 'f')
    if (!element) return undefined
    const { t: type, si: id = '' } = element.attributes
    const formula = typedFormula(textOf(element).trim())
    if (type !== 'shared') return formula || undefined
    if (formula) shared.set(id, { formula, place })
    const first = shared.get(id)
    return first && moveFormula(first.formula, place.row - first.place.row, place.column - first.place.column)
  }
}

function valueOf(cell: XmlElement, texts: readonly string[], readDate: ReadDate): string {
  const type = cell.attributes['t']
  const value = childOf(cell, 'v')
  if (type === 'inlineStr') return plainText(cell)
  if (!value) return ''
  const text = textOf(value)
  if (type === 's') return texts[Number(text)] ?? ''
  if (type === 'b') return text === '1' ? 'TRUE' : 'FALSE'
  return readDate(cell, text) ?? (type === undefined || type === 'n' ? shortNumber(text) : text)
}

/** Programs store more digits than they calculate with, such as 0.30000000000000004. */
function shortNumber(stored: string): string {
  const number = Number(stored)
  return stored.length > 15 && Number.isFinite(number) ? String(Number(number.toPrecision(15))) : stored
}

function oneLine(text: string, lineEnd: string): string {
  return text
    .trim()
    .replace(/[^\S\t]*[\r\n]+\s*/g, lineEnd)
    .replace(/\t/g, ' ')
}

function sharedTexts(part: Uint8Array | undefined): string[] {
  const texts: string[] = []
  if (part) eachElement(part, ['si'], (item) => void texts.push(plainText(item)))
  return texts
}

/** Without the hints how to pronounce it. */
export function plainText(element: XmlElement): string {
  if (element.name === 't') return textOf(element)
  if (element.name === 'rPh') return ''
  return elementsOf(element).map(plainText).join('')
}
