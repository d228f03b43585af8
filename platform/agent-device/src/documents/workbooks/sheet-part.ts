/*
 * Writes new cells into the XML of a sheet by splicing text, so that whatever isn't touched keeps
 * its exact form. The contents are grouped by row and taken in step with the rows of the sheet:
 * rows it lacks are inserted before the next higher one, and rows it has are put together again
 * from old and new cells. What remains goes to the end. Shared formulas are followed along the
 * way, because replacing one cell can take the formula from others.
 */
import { cellName, type CellPlace } from '@quillstead/office-package/cell-places'
import { moveFormula, storedFormula } from '@quillstead/office-package/formulas'
import { spliceXml, type XmlSplice } from '@quillstead/office-package/splice-xml'
import { escapeXml, tag } from '@quillstead/office-package/write-xml'
import { childOf, textOf, type XmlElement, type XmlPlaces } from '@quillstead/office-package/xml'
import { eachRow, type RowOfSheet } from '../../attachments/sheet-cells.ts'
import type { Result } from './calculation.ts'
import type { TypedValue } from './typed-value.ts'

/** What a cell holds from now on. */
export interface NewContent {
  place: CellPlace
  /** Undefined where the cell keeps its formula, and only gets another value. */
  typed: TypedValue | undefined
  /** Of the formula. Without one, office programs calculate it. */
  result: Result | undefined
}

export interface WritingRules {
  /** The style that shows a value as it was typed, given the one that the cell has. */
  fitStyle(style: string | undefined, typed: TypedValue | undefined): string | undefined
  /** Names that the workbook gives to cells. */
  names: readonly string[]
}

/** Writes cells into a sheet. All rows without any of them stay as they are, to the last sign. */
export function writeCells(sheet: string, contents: readonly NewContent[], rules: WritingRules): string {
  const splices: XmlSplice[] = []
  const places: XmlPlaces = new Map()
  // Highest row first, so that the next one to write is popped from the end. Places count rows
  // from 0, the sheet from 1.
  const waiting = [...Map.groupBy(contents, ({ place }) => place.row + 1)].toSorted(([one], [other]) => other - one)
  const sources = createFormulaSources()
  // The row of the sheet that was read last, from which new rows and cells take their styles.
  let above: RowOfSheet | undefined

  /** Rows that the sheet doesn't have yet. */
  const addRows = (before: number): string => {
    let xml = ''
    // With row 5 above and 6, 7 and 9 waiting, 6 and 7 look like row 5, while 9 gets no styles:
    // after a gap, Infinity matches no further row.
    let next = (above?.number ?? 0) + 1
    while (waiting.length > 0 && waiting.at(-1)![0] < before) {
      const [number, cells] = waiting.pop()!
      // Below a gap something else begins.
      xml += newRow(number, cells, number === next ? above : undefined, rules)
      next = number === next ? number + 1 : Infinity
    }
    return xml
  }

  eachRow(
    sheet,
    (row) => {
      const { start, end, contentStart } = places.get(row.element)!
      const added = addRows(row.number)
      // Takes the place of nothing: the missing rows are put right before this one.
      if (added) splices.push({ start, end: start, xml: added })
      const own = waiting.at(-1)?.[0] === row.number ? waiting.pop()![1] : []
      const newCells = new Map(own.map((content) => [content.place.column, content]))
      const cells = new Map<number, string>()
      // A row where this stays false gets no splice. New content sets it, and so does a shared
      // formula that has to be written out.
      let isChanged = newCells.size > 0
      for (const { column, element } of row.cells) {
        const place = places.get(element)!
        const content = newCells.get(column)
        const old = sheet.slice(place.start, place.end)
        // Asked for each cell of each row, even without new content, since a formula replaced
        // further up may be the one that this cell shares.
        const formula = sources.formulaOf(element, { row: row.number - 1, column }, content?.typed !== undefined)
        if (formula !== undefined) isChanged = true
        // The replacement is a function because formulas contain "$", as in $A$1, which a
        // replacement string could take for a pattern.
        const xml =
          formula === undefined ? old : old.replace(FORMULA, () => tag(qualified(element, 'f'), {}, escapeXml(formula)))
        cells.set(column, content ? changedCell(xml, element, content, rules) : xml)
        newCells.delete(column)
      }
      // Left over are the cells that this row doesn't have yet. Each borrows the style of the cell
      // above it.
      for (const [column, content] of newCells) {
        const style = above?.cells.find((cell) => cell.column === column)?.element.attributes['s']
        cells.set(column, newCell(row.element, content, style, rules))
      }
      if (isChanged) {
        const inOrder = [...cells].toSorted(([one], [other]) => one - other).map(([, xml]) => xml)
        // A row without cells may be a single closed tag, so its end is made an opening one. The
        // spans go, because a new cell may lie outside them.
        const head = sheet
          .slice(start, contentStart)
          .replace(/\s*\/?>$/, '>')
          .replace(/\sspans="[^"]*"/, '')
        splices.push({ start, end, xml: `${head}${inOrder.join('')}</${qualified(row.element, 'row')}>` })
      }
      above = row
    },
    places,
  )
  const rest = addRows(Infinity)
  if (rest) splices.push(atEndOfRows(sheet, rest))
  return spliceXml(sheet, splices)
}

const FORMULA = /<(\w+:)?f\b[^>]*?(\/>|>[^<]*<\/(\w+:)?f\s*>)/

function qualified({ prefix }: XmlElement, name: string): string {
  return prefix === undefined ? name : `${prefix}:${name}`
}

/** Formulas that cells share stand in the first of them. When that one changes, the others need their own. */
function createFormulaSources() {
  // By the id of the shared formula: its text and where it stood, once its cell gets other
  // content.
  const gone = new Map<string, { formula: string; place: CellPlace }>()
  return {
    formulaOf(cell: XmlElement, place: CellPlace, isReplaced: boolean): string | undefined {
      const element = childOf(cell, 'f')
      if (element?.attributes['t'] !== 'shared') return undefined
      const { si: id = '' } = element.attributes
      const formula = textOf(element)
      // Only the cell that carries the text can hand it on. If B2 held it and is replaced, B4 gets
      // the formula moved by 2 rows and 0 columns. A replaced cell itself needs none, as its new
      // content follows anyway.
      if (formula && isReplaced) gone.set(id, { formula, place })
      const first = gone.get(id)
      if (!first || isReplaced) return undefined
      return moveFormula(first.formula, place.row - first.place.row, place.column - first.place.column)
    },
  }
}

function changedCell(old: string, element: XmlElement, content: NewContent, rules: WritingRules): string {
  // The old type is dropped, since the new value may be of another kind; cellXml sets the one that
  // fits.
  const { t: _, ...attributes } = element.attributes
  if (content.typed) return newCell(element, content, attributes['s'], rules)
  // Taken over as it stands, with its attributes, so an array or shared formula stays one.
  const formula = FORMULA.exec(old)?.[0] ?? ''
  return cellXml(element, attributes, formula, content.result, true)
}

function newCell(
  near: XmlElement,
  { place, typed, result }: NewContent,
  style: string | undefined,
  { fitStyle, names }: WritingRules,
): string {
  const attributes = { r: cellName(place), s: fitStyle(style, typed) }
  // A cell that is emptied has no text to store, and cellXml then leaves just its place and style.
  if (typed?.kind !== 'formula') return cellXml(near, attributes, '', typed && { value: constantOf(typed) }, false)
  const formula = tag(qualified(near, 'f'), {}, escapeXml(storedFormula(typed.formula, names)))
  return cellXml(near, attributes, formula, result, true)
}

function constantOf(typed: Exclude<TypedValue, { kind: 'formula' }>): string | number | boolean {
  return typed.kind === 'text' ? typed.text : typed.kind === 'number' ? typed.number : typed.flag
}

function cellXml(
  near: XmlElement,
  attributes: Record<string, string | undefined>,
  formula: string,
  result: Result | undefined,
  isCalculated: boolean,
): string {
  const name = qualified(near, 'c')
  // Without a result, a formula stands alone and has no old value beside it. An empty text that
  // was calculated is still written, as it is the result.
  if (!result || ('value' in result && result.value === '' && !isCalculated))
    return tag(name, attributes, ...(formula ? [formula] : []))
  const v = (text: string): string => formula + tag(qualified(near, 'v'), {}, escapeXml(text))
  if ('error' in result) return tag(name, { ...attributes, t: 'e' }, v(result.error))
  const { value } = result
  if (typeof value === 'number') return tag(name, attributes, v(String(value)))
  if (typeof value === 'boolean') return tag(name, { ...attributes, t: 'b' }, v(value ? '1' : '0'))
  // Calculated text stands in the value itself, typed text inline in the cell. Neither needs an
  // entry in the shared strings of the workbook.
  if (isCalculated) return tag(name, { ...attributes, t: 'str' }, v(value))
  const text = tag(qualified(near, 't'), { 'xml:space': 'preserve' }, escapeXml(value))
  return tag(name, { ...attributes, t: 'inlineStr' }, tag(qualified(near, 'is'), {}, text))
}

/** A new row looks like the one above. */
function newRow(
  number: number,
  contents: readonly NewContent[],
  above: RowOfSheet | undefined,
  rules: WritingRules,
): string {
  const near = above?.element ?? { name: 'row', attributes: {}, children: [] }
  const { ht, customHeight } = near.attributes
  // Starts with empty cells that carry the styles of the row above; the new contents then replace
  // those in their columns.
  const cells = new Map(
    above?.cells.flatMap(({ column, element: { attributes } }): [number, string][] => {
      const r = cellName({ row: number - 1, column })
      return attributes['s'] ? [[column, tag(qualified(near, 'c'), { r, s: attributes['s'] })]] : []
    }),
  )
  for (const content of contents) {
    const { column } = content.place
    const style = above?.cells.find((cell) => cell.column === column)?.element.attributes['s']
    cells.set(column, newCell(near, content, style, rules))
  }
  const inOrder = [...cells].toSorted(([one], [other]) => one - other).map(([, xml]) => xml)
  return tag(qualified(near, 'row'), { r: number, ht, customHeight }, ...inOrder)
}

function atEndOfRows(sheet: string, rows: string): XmlSplice {
  // Right before the closing tag means below all rows that are there.
  const end = /<\/(?:\w+:)?sheetData\s*>/.exec(sheet)
  if (end) return { start: end.index, end: end.index, xml: rows }
  // An empty sheet has one tag only.
  const [only = '', prefix = ''] = /<(\w+:)?sheetData\s*\/>/.exec(sheet) ?? []
  const start = sheet.indexOf(only)
  return { start, end: start + only.length, xml: `<${prefix}sheetData>${rows}</${prefix}sheetData>` }
}
