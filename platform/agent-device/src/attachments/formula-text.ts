/** Between a formula and its value. */
export const VALUE_MARK = ' → '

/** A formula as it is shown, up to its value. */
export function withoutValue(formula: string): string {
  // Some forget the second one of two quotes.
  return FORMULA.exec(formula)?.[0] ?? formula
}

const FORMULA = new RegExp(`^(?:"[^"]*"|[^"])*?(?=${VALUE_MARK}|$)`, 's')

/** What somebody means who has written something else in place of a formula, but has left its value behind it. */
export function withoutOldValue(text: string, formula: string): string {
  const value = formula.startsWith('=') ? formula.slice(withoutValue(formula).length) : ''
  return value !== '' && !text.startsWith('=') && text.endsWith(value) ? text.slice(0, -value.length) : text
}
