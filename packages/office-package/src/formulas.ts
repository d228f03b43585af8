import { areaBetween, type CellArea, columnLetters, columnNumber, placeOf } from './cell-places.ts'

// Workbooks store formulas without "=", with English names and commas, whatever the language of the program.

/** As people type it, but for the "=" at its start: newer functions have prefixes in the file. */
export function typedFormula(stored: string): string {
  return changeWords(stored, ({ word }) => word.replace(/^(_xlfn\.|_xlws\.|_xlpm\.)+/i, ''))
}

/** The other way round. Names that a formula gives to its own values have a prefix too. */
export function storedFormula(shown: string, namesOfWorkbook: readonly string[] = []): string {
  const typed = withoutShortForms(shown)
  const others = new Set(['TRUE', 'FALSE', ...namesOfWorkbook.map((name) => name.toUpperCase())])
  const own = new Set<string>()
  if (/\b(LET|LAMBDA)\s*\(/i.test(typed)) {
    changeWords(typed, ({ word, after }) => {
      const name = word.toUpperCase()
      const isName = /^[\p{L}_][^:]*$/u.test(word) && !placeOf(word) && !others.has(name)
      if (isName && !/^\s*[(![:]/.test(after)) own.add(name)
      return word
    })
  }
  return changeWords(typed, ({ word, after }) => {
    const name = word.toUpperCase()
    if (own.has(name)) return `_xlpm.${word}`
    if (!after.startsWith('(')) return word
    if (name === 'FILTER' || name === 'SORT') return `_xlfn._xlws.${name}`
    return NEWER_FUNCTIONS.has(name) ? `_xlfn.${name}` : word
  })
}

/** What people type for the row of the formula ("@") and for all values of another one ("#") has longer names in the file. */
function withoutShortForms(typed: string): string {
  return typed.replaceAll(SHORT_FORMS, (part: string, allOf: string | undefined) => {
    if (allOf) return `ANCHORARRAY(${allOf})`
    if (part === '@') return ''
    if (part === '[@]') return '[#This Row]'
    const [, columns] = /^\[@(.+)\]$/s.exec(part) ?? []
    return columns ? `[[#This Row],${columns.startsWith('[') ? columns : `[${columns}]`}]` : part
  })
}

const SHORT_FORMS =
  /"(?:[^"]|"")*"|\[(?:[^[\]]|\[[^\]]*\])*\]|((?:(?:'(?:[^']|'')*'|[\p{L}\p{N}_.]+)!)?\$?[A-Z]{1,3}\$?\d{1,7})#|'(?:[^']|'')*'|@/giu

/**
 * Whether a formula also reads cells that it doesn't name: by names, in tables, in all sheets between two, or by a function
 * that looks for them.
 */
export function readsUnnamed(formula: string): boolean {
  let reads = /[\p{L}\d_]\[|\b(INDIRECT|OFFSET)\s*\(|[\p{L}\d_.]:[\p{L}\d_.]+!|'[^']+:[^']+'!/iu.test(formula)
  changeWords(formula, ({ word, after }) => {
    const isName =
      /^[\p{L}_\\]/u.test(word) && !placeOf(word) && !COLUMNS_OR_ROWS.test(word) && !/^(TRUE|FALSE)$/i.test(word)
    if (isName && !/^\s*[(!]/.test(after)) reads = true
    return word
  })
  return reads
}

/** The same formula, for a cell that lies so many rows and columns further. */
export function moveFormula(formula: string, rows: number, columns: number): string {
  const move = (reference: string): string => {
    const [, fixedColumn = '', letters = '', fixedRow = '', digits = ''] = REFERENCE.exec(reference) ?? []
    const column = letters && !fixedColumn ? columnLetters(columnNumber(letters) + columns) : letters
    const row = digits && !fixedRow ? String(Number(digits) + rows) : digits
    return fixedColumn + column + fixedRow + row
  }
  return changeWords(formula, ({ word, after }) => {
    const isReference = placeOf(word) !== undefined || COLUMNS_OR_ROWS.test(word)
    return isReference && !/^\s*[(!]/.test(after) ? word.split(':').map(move).join(':') : word
  })
}

/** Cells that a formula reads, in the order in which it names them. */
export interface ReadArea extends CellArea {
  /** Undefined for the sheet of the formula. */
  sheet: string | undefined
}

export function areasOf(formula: string): ReadArea[] {
  return Array.from(formula.matchAll(AREAS)).flatMap(([, sheet, from, to = from, columns, rows]) => {
    const [first, last] = columns
      ? columns.split(':').map((letters, end) => placeOf(`${letters}${end === 0 ? 1 : MAX_ROWS}`))
      : rows
        ? rows.split(':').map((digits, end) => placeOf(`${end === 0 ? 'A' : LAST_COLUMN}${digits}`))
        : [placeOf(from ?? ''), placeOf(to ?? '')]
    if (!first || !last) return []
    return [{ sheet: sheet?.replace(/^'(.*)'$/, '$1').replaceAll("''", "'"), ...areaBetween(first, last) }]
  })
}

const MAX_ROWS = 1_048_576
const LAST_COLUMN = 'XFD'
const AREAS =
  /"(?:[^"]|"")*"|\[(?:[^[\]]|\[[^\]]*\])*\](?!\w*!)|(?:((?:'(?:[^']|'')*'|[\p{L}\p{N}_.[\]]+))!)?(?<![$\p{L}\p{N}_.])(?:(\$?[A-Z]{1,3}\$?\d{1,7})(?::(\$?[A-Z]{1,3}\$?\d{1,7}))?|(\$?[A-Z]{1,3}:\$?[A-Z]{1,3})|(\$?\d+:\$?\d+))(?![\p{L}\p{N}_.(!])/giu

const REFERENCE = /^(?:(\$?)([A-Z]+))?(?:(\$?)(\d+))?$/i
const COLUMNS_OR_ROWS = /^(\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+)$/i

interface Word {
  /** A function, a reference, a name or a number. Whole columns and rows, such as "A:B", are one word. */
  word: string
  after: string
}

/** Leaves texts, quoted names of sheets and what stands in brackets as they are. */
function changeWords(formula: string, change: (word: Word) => string): string {
  return formula.replaceAll(PARTS, (part, offset: number) =>
    /^["'[]/.test(part)
      ? part
      : change({ word: part, after: formula.slice(offset + part.length, offset + part.length + 9) }),
  )
}

const PARTS =
  /"(?:[^"]|"")*"|'(?:[^']|'')*'|\[(?:[^[\]]|\[[^\]]*\])*\]|(?<![$\w.])(?:\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+)(?![\w.(])|[$\p{L}\p{N}_.\\?]+/giu

/** Since 2010. */
const NEWER_FUNCTIONS = new Set(
  (
    'ACOT ACOTH AGGREGATE ANCHORARRAY ARABIC ARRAYTOTEXT BASE BETA.DIST BETA.INV BINOM.DIST BINOM.DIST.RANGE BINOM.INV BITAND ' +
    'BITLSHIFT BITOR BITRSHIFT BITXOR BYCOL BYROW CEILING.MATH CEILING.PRECISE CHISQ.DIST CHISQ.DIST.RT CHISQ.INV ' +
    'CHISQ.INV.RT CHISQ.TEST CHOOSECOLS CHOOSEROWS COMBINA CONCAT CONFIDENCE.NORM CONFIDENCE.T COT COTH COVARIANCE.P ' +
    'COVARIANCE.S CSC CSCH DAYS DECIMAL DROP ENCODEURL ERF.PRECISE ERFC.PRECISE EXPAND EXPON.DIST F.DIST F.DIST.RT ' +
    'F.INV F.INV.RT F.TEST FILTERXML FLOOR.MATH FLOOR.PRECISE FORECAST.ETS FORECAST.LINEAR FORMULATEXT GAMMA GAMMA.DIST ' +
    'GAMMA.INV GAMMALN.PRECISE GAUSS HSTACK HYPGEOM.DIST IFNA IFS ISFORMULA ISOMITTED ISOWEEKNUM LAMBDA LET ' +
    'LOGNORM.DIST LOGNORM.INV MAKEARRAY MAP MAXIFS MINIFS MODE.MULT MODE.SNGL MUNIT NEGBINOM.DIST NORM.DIST NORM.INV ' +
    'NORM.S.DIST NORM.S.INV NUMBERVALUE PDURATION PERCENTILE.EXC PERCENTILE.INC PERCENTRANK.EXC PERCENTRANK.INC ' +
    'PERMUTATIONA PHI POISSON.DIST QUARTILE.EXC QUARTILE.INC RANDARRAY RANK.AVG RANK.EQ REDUCE RRI SCAN SEC SECH ' +
    'SEQUENCE SHEET SHEETS SKEW.P SORTBY STDEV.P STDEV.S SWITCH T.DIST T.DIST.2T T.DIST.RT T.INV T.INV.2T T.TEST TAKE ' +
    'TEXTAFTER TEXTBEFORE TEXTJOIN TEXTSPLIT TOCOL TOROW UNICHAR UNICODE UNIQUE VALUETOTEXT VAR.P VAR.S VSTACK ' +
    'WEBSERVICE WEIBULL.DIST WRAPCOLS WRAPROWS XLOOKUP XMATCH XOR Z.TEST'
  ).split(' '),
)
