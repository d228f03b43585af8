// Formulas that our engine can't calculate by itself, or that nobody wants in a file.

/**
 * Functions that office programs know and the engine doesn't: which cells they read shows only when they are calculated.
 */
const LEFT_TO_OFFICE = new Set(['INDIRECT', 'OFFSET'])

export function isLeftToOffice(name: string): boolean {
  return LEFT_TO_OFFICE.has(name.toUpperCase())
}

/**
 * Whether a formula speaks with others once somebody opens the workbook: with the web, with other programs or files. So it
 * could send cells away.
 */
export function reachesBeyond(formula: string): boolean {
  const signs = formula.replace(/"(?:[^"]|"")*"/g, '""')
  const names = signs.replace(/'(?:[^']|'')*'/g, "''")
  return FETCHES.test(names) || names.includes('|') || OTHER_FILE.test(signs)
}

/** "Jan:Feb!B2" reads this cell in all sheets from the one to the other. Here with the last sheet only. */
export function withoutSheetRanges(formula: string, sheets: ReadonlySet<string>): string {
  return formula.replaceAll(SHEET_RANGE, (part, quoted: string | undefined, plain: string | undefined) => {
    const range = quoted?.replaceAll("''", "'") ?? plain
    const ends = range?.split(':') ?? []
    const isRange = ends.length === 2 && ends.every((name) => sheets.has(name.toLowerCase()))
    return isRange ? `'${ends[1]!.replaceAll("'", "''")}'!` : part
  })
}

const FETCHES =
  /(?<![\p{L}\p{N}_])(WEBSERVICE|IMAGE|RTD|DDE|CALL|REGISTER|REGISTER\.ID|SQL\.REQUEST|STOCKHISTORY|IMPORT(DATA|FEED|HTML|RANGE|XML))\s*\(/iu
/** Such as [Book2.xlsx]Sheet1!A1; tables have such brackets behind their names. */
const OTHER_FILE = /(?<![\p{L}\p{N}_\]])'?[^'!()[\],;+*/&=<>"]*\[[^[\]]+\][^'!()[\],;]*'?!/u
const SHEET_RANGE = /"(?:[^"]|"")*"|'((?:[^']|'')+:(?:[^']|'')+)'!|([\p{L}\p{N}_.]+:[\p{L}\p{N}_.]+)!/gu
