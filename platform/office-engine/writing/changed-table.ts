/*
 * Sets new texts in a table that is already there, cell by cell, and lets its rows and its frame
 * grow with them. changeCells compares the sizes before it touches a cell, measures the rows,
 * passes each cell with another text to changeText, and measures again. looksFor finds the sample
 * paragraphs that changeText needs, and neededHeights does the measuring on a clone.
 */
import { childOf, descendants, elementsOf, type XmlElement } from '@quillstead/office-package/xml'
import { EMU_PER_POINT } from '../deck/lay-paragraphs.ts'
import { layTable } from '../deck/lay-tables.ts'
import { changeText } from './change-text.ts'
import { drawn, paragraphsOf } from './place-text.ts'
import { cellsInOrder, checkedRows, heightOf, readCell, rowsOf, shownInCell } from './table-frame.ts'
import type { VisualSetting } from './visual-setting.ts'
import { WritingError } from './writing-error.ts'

/**
 * Writes texts into the cells of a table, and leaves all else as somebody may have formatted it. Answers false when the
 * table has other rows or columns.
 */
export function changeCells(frame: XmlElement, given: readonly (readonly string[])[], setting: VisualSetting): boolean {
  const [table] = descendants(frame, 'tbl')
  const rows = checkedRows(given)
  const cells = table ? cellsInOrder(table) : []
  const isSameSize = cells.length === rows.length && cells.every((row, index) => row.length === rows[index]!.length)
  if (!table || !isSameSize) return false

  // Both have to be measured before the first text changes, as growth is the difference from them.
  const before = heightOf(table)
  const needed = neededHeights(table, setting)
  const changedRows = new Set<number>()
  for (const [row, texts] of rows.entries()) {
    for (const [column, given] of texts.entries()) {
      const [cell, text] = [cells[row]![column]!, shownInCell(given)]
      // A cell that already says this isn't touched. So a covered cell passes too, as long as its
      // text stays the same.
      if (text === readCell(cell)) continue
      if (/^(1|true)$/.test(cell.attributes.hMerge ?? cell.attributes.vMerge ?? '')) {
        throw new WritingError('bad_table', `“${text}” would stand in a cell that another one covers. Leave it empty.`)
      }
      changeText(cell, text, looksFor(cells, row, column), setting.origins)
      changedRows.add(row)
    }
  }
  // Rows grow with their texts, and the frame with them.
  for (const [index, height] of neededHeights(table, setting).entries()) {
    const row = rowsOf(table)[index]!
    // Compares what the texts need now with what they needed before. From 30 to 44 the row gets
    // 44; from 44 to 30 it keeps its height, so rows never shrink here.
    if (changedRows.has(index) && height > needed[index]!) row.attributes = { ...row.attributes, h: String(height) }
  }
  const size = childOf(childOf(frame, 'xfrm'), 'ext')
  const growth = Math.round((heightOf(table) - before) * EMU_PER_POINT)
  // The frame gets the growth on top of its own height, even if that differed from the sum of the
  // rows.
  if (size && growth > 0) size.attributes = { ...size.attributes, cy: String(Number(size.attributes.cy) + growth) }
  return true
}

function neededHeights(table: XmlElement, setting: VisualSetting): number[] {
  // The heights are read from the rows after laying, so the table itself must not be the one that
  // is laid.
  const laid = structuredClone(table)
  layTable(laid, setting)
  return rowsOf(laid).map(({ attributes }) => Number(attributes.h))
}

/** An empty cell may know how a text in it looks; else it is like its neighbours. */
function looksFor(cells: readonly (readonly XmlElement[])[], row: number, column: number): XmlElement[] {
  const cell = cells[row]![column]!
  const own = paragraphsOf(cell)
  if (own.length > 0) return own
  const empty = childOf(childOf(cell, 'txBody'), 'p')
  const look = childOf(empty, 'endParaRPr')
  if (empty && look) {
    const properties = elementsOf(empty).filter(({ name }) => name === 'pPr')
    // What would apply to text typed at the end of the paragraph becomes the look of a run. The x
    // only gives that run a letter.
    const run = drawn('r', {}, [{ ...look, name: 'rPr' }, drawn('t', {}, ['x'])])
    return [drawn('p', {}, [...properties, run])]
  }
  const inColumn = cells
    .map((others) => others[column]!)
    .toSorted((one, other) => {
      // For row 2 of four the distances are 2, 1, 0, 1. The sort is stable, so the row above comes
      // before the one below. The cell itself comes first, but has no paragraphs to offer by now.
      const distance = (neighbour: XmlElement): number =>
        Math.abs(cells.findIndex((others) => others[column] === neighbour) - row)
      return distance(one) - distance(other)
    })
  // The column goes before the row, whose cells follow from the first on. If none has a paragraph,
  // the sample is empty.
  return [...inColumn, ...cells[row]!].map(paragraphsOf).find((paragraphs) => paragraphs.length > 0) ?? []
}
