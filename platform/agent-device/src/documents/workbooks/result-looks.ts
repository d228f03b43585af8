import { areasOf } from '@quillstead/office-package/formulas'
import type { TypedValue } from './typed-value.ts'

export function isDateLook(look = ''): boolean {
  return /[yh]/.test(look)
}

/**
 * How the result of a formula should look, as a cell format: a sum of dollars in dollars, the day after a date as a date.
 * `valueAt` gives the cells of the formula's sheet, and of others by their names.
 */
export function createResultLooks(
  valueAt: (row: number, column: number, sheet: string | undefined) => TypedValue | undefined,
): (formula: string, result: number) => string {
  const known = new Map<TypedValue, string>()

  function lookOf(value: TypedValue | undefined): string {
    if (value?.kind === 'number') return value.look ?? ''
    if (value?.kind !== 'formula') return ''
    const look = known.get(value)
    if (look !== undefined) return look
    // It may depend on itself.
    known.set(value, '')
    known.set(value, usualLook(value.formula))
    return known.get(value)!
  }

  function usualLook(formula: string): string {
    if (GIVES_DATE.test(formula)) return DATE
    if (/^NOW\(\)$/i.test(formula)) return `${DATE} hh:mm`
    if (GIVES_NUMBER.test(formula)) return ''
    const looks = areasOf(formula).map(({ sheet, first, last }) => {
      for (let row = first.row; row <= Math.min(last.row, first.row + MAX_ROWS); row += 1) {
        const look = lookOf(valueAt(row, first.column, sheet))
        if (look) return look
      }
      return ''
    })
    const [first = ''] = looks
    const amounts = looks.filter((look) => look.includes('"'))
    // One amount by another is no amount.
    if (amounts.length > 0) return amounts.length > 1 && formula.includes('/') ? '' : amounts[0]!
    if (isDateLook(first)) {
      // Hours as a number are calculated from a time, and days from two dates.
      if (!first.includes('y')) return /\*\s*24\b/.test(formula) ? '' : DURATION
      return looks.filter(isDateLook).length > 1 ? '' : first
    }
    if (looks.every(isShare)) return first
    return looks.find((look) => look && !isDateLook(look) && !isShare(look)) ?? ''
  }

  return (formula, result) => withDecimals(usualLook(formula), result)
}

const MAX_ROWS = 100
const DATE = 'yyyy-mm-dd'
const DURATION = '[h]:mm'
const GIVES_DATE = /^(DATE|TODAY|EDATE|EOMONTH|WORKDAY(\.INTL)?)\(/i
const GIVES_NUMBER =
  /^(COUNT\w*|ROWS?|COLUMNS?|X?MATCH|LEN|YEAR|MONTH|DAYS?|HOUR|MINUTE|WEEK\w+|ISOWEEKNUM|DATEDIF|NETWORKDAYS[.\w]*|YEARFRAC|RANK[.\w]*|[VHX]?LOOKUP)\(/i

const isShare = (look: string): boolean => look.endsWith('%')

/** Of an average there may be more digits than of the numbers themselves, and a few are enough. */
function withDecimals(look: string, result: number): string {
  const shown = isShare(look) ? result * 100 : result
  if (isDateLook(look) || look.includes('.') || Math.abs(shown - Math.round(shown)) < 1e-9) return look
  if (look) return look.replace(/0(?!.*0)/, isShare(look) ? '0.0' : '0.00')
  const isShort = Number(result.toFixed(2)) === result
  return isShort || Math.abs(result) < 0.001 ? '' : Math.abs(result) < 1 ? '0.000' : '0.00'
}
