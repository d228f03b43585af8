/** Of a cell, counted from 0. */
export interface CellPlace {
  row: number
  column: number
}

/** From one corner to the other. */
export interface CellArea {
  first: CellPlace
  last: CellPlace
}

/** Any two corners will do: formulas may name the lower one first. */
export function areaBetween(one: CellPlace, other: CellPlace): CellArea {
  return {
    first: { row: Math.min(one.row, other.row), column: Math.min(one.column, other.column) },
    last: { row: Math.max(one.row, other.row), column: Math.max(one.column, other.column) },
  }
}

export function contains({ first, last }: CellArea, { row, column }: CellPlace): boolean {
  return row >= first.row && row <= last.row && column >= first.column && column <= last.column
}

/** Of a cell such as "B3". Signs that hold its row or column fast are ignored. */
export function placeOf(cell: string): CellPlace | undefined {
  const [, letters, digits] = /^\$?([A-Z]{1,3})\$?(\d+)$/i.exec(cell.trim()) ?? []
  return letters && digits ? { row: Number(digits) - 1, column: columnNumber(letters) } : undefined
}

export function cellName({ row, column }: CellPlace): string {
  return `${columnLetters(column)}${row + 1}`
}

/** "A" for the first column, "AA" for the 27th. */
export function columnLetters(column: number): string {
  const last = String.fromCharCode(65 + (column % 26))
  return column < 26 ? last : columnLetters(Math.floor(column / 26) - 1) + last
}

export function columnNumber(letters: string): number {
  return Array.from(letters.toUpperCase()).reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1
}
