import { columnNumber } from '@quillstead/office-package/cell-places'

/** Whole columns that a formula reads, such as Rates!A:B. */
export interface WholeColumns {
  /** Undefined for the sheet of the formula. */
  sheet: string | undefined
  first: number
  last: number
}

/** Where columns end for the engine. */
export interface ColumnEnds {
  /** The last row in which something stands; 0 for an empty column. */
  lastRowOf(sheet: string | undefined, column: number): number
  /** The highest of all, so that columns which are calculated with each other stay equally long. */
  lastRow: number
}

/**
 * The same formula, in which whole columns end early: the engine would look through all their million cells, and it finds
 * nothing in a table of rates that is followed by empty ones. Functions that count cells, or pick one by its number, still
 * see all of them.
 */
export function endColumns(formula: string, { lastRowOf, lastRow }: ColumnEnds): string {
  return changeColumns(formula, (part, { sheet, first }, place) => {
    const { name, isArgument } = functionAround(formula, place, place + part.length)
    if (isArgument && SEES_ALL.test(name)) return part
    // Other functions may look for an empty cell.
    const end = isArgument && LOOKS_UP.test(name) ? lastRowOf(sheet, first) : Math.min(lastRow + 1, MAX_ROWS)
    const colon = part.lastIndexOf(':')
    return `${part.slice(0, colon)}1:${part.slice(colon + 1)}${Math.max(1, end)}`
  })
}

export function wholeColumnsOf(formula: string): WholeColumns[] {
  const found: WholeColumns[] = []
  changeColumns(formula, (part, columns) => {
    found.push(columns)
    return part
  })
  return found
}

/** Puts whole columns in the place of their names. */
export function withoutNames(formula: string, columnsOf: ReadonlyMap<string, string>): string {
  if (columnsOf.size === 0) return formula
  return formula.replaceAll(WORDS, (word) => columnsOf.get(word.toLowerCase()) ?? word)
}

const SEES_ALL = /^(ROWS|COUNTBLANK|INDEX)$/i
/** These halve the column again and again until they have the row. */
const LOOKS_UP = /^(VLOOKUP|LOOKUP|MATCH)$/i
const MAX_ROWS = 1_048_576
const WORDS =
  /"(?:[^"]|"")*"|'(?:[^']|'')*'|\[(?:[^[\]]|\[[^\]]*\])*\]|(?<![$\p{L}\p{N}_.!])[\p{L}_\\][\p{L}\p{N}_.]*(?![\p{L}\p{N}_.(!:])/giu
const COLUMNS =
  /"(?:[^"]|"")*"|\[(?:[^[\]]|\[[^\]]*\])*\](?!\w*!)|(?:('(?:[^']|'')*'|[\p{L}\p{N}_.]+)!)?(?<![$\p{L}\p{N}_.])\$?([A-Z]{1,3}):\$?([A-Z]{1,3})(?![\p{L}\p{N}_.(!])/giu

function changeColumns(
  formula: string,
  change: (part: string, columns: WholeColumns, place: number) => string,
): string {
  return formula.replaceAll(
    COLUMNS,
    (part, sheet: string | undefined, from: string | undefined, to: string, place: number) => {
      if (!from) return part
      const [one, other] = [columnNumber(from), columnNumber(to)]
      const name = sheet?.replace(/^'(.*)'$/, '$1').replaceAll("''", "'")
      return change(part, { sheet: name, first: Math.min(one, other), last: Math.max(one, other) }, place)
    },
  )
}

/** The function in whose parentheses this part stands, and whether it is one of its arguments, and not calculated with. */
function functionAround(formula: string, start: number, end: number): { name: string; isArgument: boolean } {
  const before = formula.slice(0, start).replace(/"(?:[^"]|"")*"/g, '""')
  let depth = 0
  for (let place = before.length - 1; place >= 0; place--) {
    if (before[place] === ')') depth++
    if (before[place] !== '(' || depth-- > 0) continue
    const [name = ''] = /[\p{L}\p{N}_.]*$/u.exec(before.slice(0, place)) ?? []
    return { name, isArgument: /[(,]\s*$/.test(before) && /^\s*[),]/.test(formula.slice(end)) }
  }
  return { name: '', isArgument: false }
}
