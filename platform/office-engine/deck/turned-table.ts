import { childOf, elementsOf, type XmlElement } from '@quillstead/office-package/xml'

/** Whether the first column of a table stands at the right. */
export function beginsAtRight(table: XmlElement): boolean {
  return /^(1|true)$/.test(childOf(table, 'tblPr')?.attributes.rtl ?? '')
}

/** Puts the columns in the other order, since hardly any program does so when a table asks for it. */
export function turnTable(table: XmlElement): void {
  for (const part of elementsOf(table)) {
    if (part.name === 'tblGrid') part.children.reverse()
    else if (part.name === 'tr') {
      const [cells, others] = [cellsOf(part), elementsOf(part).filter(({ name }) => name !== 'tc')]
      part.children = [...turnCells(cells), ...others]
    } else if (part.name === 'tblPr') {
      const { rtl: _, firstCol, lastCol, ...others } = part.attributes
      part.attributes = {
        ...others,
        ...(lastCol !== undefined && { firstCol: lastCol }),
        ...(firstCol !== undefined && { lastCol: firstCol }),
      }
    }
  }
}

/** Of a row. One that covers others stays before them. */
export function turnCells(cells: readonly XmlElement[]): XmlElement[] {
  const groups: XmlElement[][] = []
  for (const cell of cells) {
    if (/^(1|true)$/.test(cell.attributes.hMerge ?? '')) groups.at(-1)?.push(cell)
    else groups.push([cell])
  }
  return groups.toReversed().flat()
}

export function cellsOf(row: XmlElement): XmlElement[] {
  return elementsOf(row).filter(({ name }) => name === 'tc')
}
