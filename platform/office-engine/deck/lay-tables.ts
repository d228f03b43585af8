/*
 * Lays the texts of a table's cells and makes its rows high enough for them. layTable changes the
 * table in place and in two passes: the first breaks the texts at the width of their cells and
 * raises the rows, the second places the lines with layBody, which needs the final heights.
 * brokenWordIn reads the cells in the same way but changes nothing.
 */
import { childOf, elementsOf, type XmlElement } from '@quillstead/office-package/xml'
import { fittingLines, heightOf, layBody } from './lay-body.ts'
import { element, EMU_PER_POINT, type Setting } from './lay-paragraphs.ts'
import { childrenOf, type SvgElement } from './svg-tree.ts'
import { beginsAtRight, turnTable } from './turned-table.ts'

/** Rows grow with their texts, as in office programs. */
export function layTable(table: SvgElement, setting: Setting): void {
  // Goes first, since the columns and cells below are read from the table as this leaves it.
  if (beginsAtRight(table)) turnTable(table)
  const columns = widthsOf(table)
  const rows = childrenOf(table).filter(({ name }) => name === 'tr')
  const cells = rows.map((row) =>
    childrenOf(row)
      .filter(({ name }) => name === 'tc')
      .map((cell, column) => readCell(cell, columns, column)),
  )
  for (const [index, row] of rows.entries()) {
    // The row's own h is the least it can have. Two lines of 18 points with the usual insets need
    // 2 × 274320 + 2 × 45720 = 640080. A cell over several rows has no say here, as its text can
    // use the rows below too.
    const needed = cells[index]!.map(({ cell, body, width, insets, rowSpan }) => {
      if (!body || rowSpan > 1) return 0
      const room = width - Number(insets.lIns) - Number(insets.rIns)
      const lines = fittingLines(body, undefined, 0, { ...setting, shape: cell, width: room / EMU_PER_POINT })
      return heightOf(lines) * EMU_PER_POINT + Number(insets.tIns) + Number(insets.bIns)
    })
    row.attributes.h = String(Math.round(Math.max(Number(row.attributes.h ?? 0), ...needed)))
  }
  // Taken only once all rows have grown, because a cell over several rows needs the heights of
  // later ones.
  const heights = rows.map(({ attributes }) => Number(attributes.h))
  for (const [index, { cell, body, width, insets, rowSpan }] of cells.flatMap((row, at) =>
    row.map((one) => [at, one] as const),
  )) {
    if (!body) continue
    const size = [width / EMU_PER_POINT, sum(heights.slice(index, index + rowSpan)) / EMU_PER_POINT] as const
    const laid = layBody(body, element('bodyPr', insets), size, { ...setting, shape: cell })
    cell.children = cell.children.map((child) => {
      if (child === body) return { ...body, children: laid }
      return typeof child !== 'string' && child.name === 'tcPr' ? withoutInsets(child) : child
    })
  }
}

/** A word in a table that its column is too narrow for. */
export function brokenWordIn(table: XmlElement, setting: Setting): string | undefined {
  const columns = widthsOf(table)
  for (const row of elementsOf(table).filter(({ name }) => name === 'tr')) {
    const cells = elementsOf(row).filter(({ name }) => name === 'tc')
    for (const [column, cell] of cells.entries()) {
      const { body, width, insets } = readCell(cell, columns, column)
      const room = (width - Number(insets.lIns) - Number(insets.rIns)) / EMU_PER_POINT
      const lines = body ? fittingLines(body, undefined, 0, { ...setting, shape: cell, width: room }) : []
      const word = lines.map((line) => line.brokenWord()).find((one) => one !== undefined)
      if (word !== undefined) return word
    }
  }
  return undefined
}

function widthsOf(table: XmlElement): number[] {
  return elementsOf(childOf(table, 'tblGrid') ?? table).map(({ attributes }) => Number(attributes.w ?? 0))
}

interface Cell {
  cell: SvgElement
  body: XmlElement | undefined
  width: number
  /**
   * Named like the attributes of a bodyPr, so that layBody can take them as its frame. They are in
   * EMU.
   */
  insets: Record<'lIns' | 'rIns' | 'tIns' | 'bIns', string> & { anchor: string }
  rowSpan: number
}

/**
 * The column is the cell's place in its row, so cells covered by a span have to be there as tc
 * too. With columns of 100, 200 and 300, a gridSpan of 2 at column 1 makes 500.
 */
function readCell(cell: SvgElement, columns: readonly number[], column: number): Cell {
  const {
    marL = '91440',
    marR = '91440',
    marT = '45720',
    marB = '45720',
    anchor = 't',
  } = childOf(cell, 'tcPr')?.attributes ?? {}
  const { gridSpan = '1', rowSpan = '1' } = cell.attributes
  return {
    cell,
    body: childOf(cell, 'txBody'),
    width: sum(columns.slice(column, column + Number(gridSpan))),
    insets: { lIns: marL, rIns: marR, tIns: marT, bIns: marB, anchor },
    rowSpan: Number(rowSpan),
  }
}

/** Those of the text hold now. */
function withoutInsets(properties: SvgElement): SvgElement {
  const others = Object.entries(properties.attributes).filter(([name]) => !/^(mar[LRTB]|anchor)$/.test(name))
  return { ...properties, attributes: Object.fromEntries(others) }
}

function sum(lengths: readonly number[]): number {
  return lengths.reduce((total, length) => total + length, 0)
}
