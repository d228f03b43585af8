/*
 * Decides whether more than half of a column's filled cells are figures; two of four fall short.
 */
import { isEmptyCell, isFigure } from '@quillstead/office-package/figures'

/** Such columns end flush. */
export function isColumnOfFigures(cells: readonly string[]): boolean {
  // Empty cells don't count against the figures, and a column with nothing else isn't one of
  // figures.
  const values = cells.filter((cell) => !isEmptyCell(cell))
  return values.length > 0 && values.filter(isFigure).length > values.length / 2
}
