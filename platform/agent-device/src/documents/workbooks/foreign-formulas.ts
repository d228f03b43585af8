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

/** A link has the value of its label, or else of its address. */
export function withLabelsOfLinks(formula: string): string {
  const [start] = formula.replace(/"[^"]*"|'[^']*'/g, (text) => '"'.repeat(text.length)).matchAll(LINK)
  if (!start) return formula
  const parts: string[] = ['']
  let position = start.index + start[0].length
  for (let depth = 0; position < formula.length; position += 1) {
    const [sign = ''] = /^("[^"]*"|'[^']*')/.exec(formula.slice(position)) ?? [formula[position]]
    if (sign === ')' && depth === 0) break
    if (/^[({]$/.test(sign)) depth += 1
    else if (/^[)}]$/.test(sign)) depth -= 1
    if (sign === ',' && depth === 0) parts.push('')
    else parts.push(parts.pop()! + sign)
    position += sign.length - 1
  }
  const [address = '', label = address] = parts
  return withLabelsOfLinks(`${formula.slice(0, start.index)}(${label})${formula.slice(position + 1)}`)
}

const LINK = /(?<![\p{L}\p{N}_.])HYPERLINK\s*\(/giu
const FETCHES =
  /(?<![\p{L}\p{N}_])(WEBSERVICE|IMAGE|RTD|DDE|CALL|REGISTER|REGISTER\.ID|SQL\.REQUEST|STOCKHISTORY|IMPORT(DATA|FEED|HTML|RANGE|XML))\s*\(/iu
/** Such as [Book2.xlsx]Sheet1!A1; tables have such brackets behind their names. */
const OTHER_FILE = /(?<![\p{L}\p{N}_\]])'?[^'!()[\],;+*/&=<>"]*\[[^[\]]+\][^'!()[\],;]*'?!/u
const SHEET_RANGE = /"(?:[^"]|"")*"|'((?:[^']|'')+:(?:[^']|'')+)'!|([\p{L}\p{N}_.]+:[\p{L}\p{N}_.]+)!/gu
