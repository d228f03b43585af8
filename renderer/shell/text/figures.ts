/** With its sign and its currency, on either side. */
const FIGURE = /^[-+−–(]?\s?\p{Sc}?\s?[-+−]?\d[\d\s.,'’]*(%|\p{Sc})?\)?$/u

/** Whether a text is a number, as tables have them. */
export function isFigure(text: string): boolean {
  return FIGURE.test(text)
}

/** Such columns end flush. Some of their cells may say that there is nothing. */
export function isColumnOfFigures(cells: readonly string[]): boolean {
  const values = cells.filter(Boolean)
  return values.length > 0 && values.filter(isFigure).length > values.length / 2
}
