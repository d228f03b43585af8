/** What of a text is changed as a whole: who writes in such a unit means all of it. */
export type TextUnits =
  /** Of prose. */
  | 'words'
  /** Of code, where each space counts. */
  | 'lines'
  /** Of a table, with what stands between them. */
  | { cellsBetween: string }

/** Without the breaks between them. Cells of a table may have breaks of their own. */
export function splitLines(text: string, units: TextUnits): string[] {
  const lines = text.split('\n')
  if (typeof units === 'string' || !text.includes('"')) return lines
  const rows: string[] = []
  let row: string[] = []
  let isOpen = false
  for (const line of lines) {
    row.push(line)
    if (line.split('"').length % 2 === 0) isOpen = !isOpen
    if (isOpen) continue
    rows.push(row.join('\n'))
    row = []
  }
  return row.length > 0 ? [...rows, row.join('\n')] : rows
}

/** Also where an editor holds the place of a line that nobody has begun yet. */
export function isBlank(line: string): boolean {
  return /^(?:\s|<br \/>|&#x20;)*$/.test(line)
}

/** And all signs between them. */
export function splitWords(text: string): string[] {
  return text.match(WORD) ?? []
}

export function isWord(part: string): boolean {
  return /[\p{L}\p{N}]/u.test(part)
}

/** Of a row of a table, each with what separates it from the one before. Undefined for all other lines. */
export function cellsOf(line: string, units: TextUnits): string[] | undefined {
  if (units === 'words') return TABLE_ROW.test(line) ? tidyCells(line) : undefined
  return units === 'lines' ? undefined : splitCells(line, units.cellsBetween)
}

/** Whether nobody has written in this row of a table yet. */
export function isEmptyRow(line: string, units: TextUnits): boolean {
  const separator = typeof units === 'object' ? units.cellsBetween : '|'
  const isEmpty = (cell: string) => isBlank(cell.startsWith(separator) ? cell.slice(1) : cell) || cell === '""'
  return line !== '' && (cellsOf(line, units)?.every(isEmpty) ?? false)
}

/** Of a table in a text. */
const TABLE_ROW = /^\s*\|/

/** Editors fill them up with spaces, so that they stand below each other. */
function tidyCells(row: string): string[] {
  const [end = '', ...cells] = row
    .trim()
    .split(/(?<!\\)(?=\|)/)
    .toReversed()
  const tidy = cells.map((cell) => `| ${cell.slice(1).trim().replace(/-{2,}/, '-')} `).toReversed()
  return [...tidy, end]
}

function splitCells(row: string, separator: string): string[] {
  const cells = ['']
  let isQuoted = false
  for (const sign of row) {
    if (sign === '"') isQuoted = !isQuoted
    if (sign === separator && !isQuoted) cells.push(sign)
    else cells[cells.length - 1] += sign
  }
  return cells
}

/** Of writing that puts no spaces between words. Its numerals stay together. */
const CLOSE_SIGN = String.raw`[\p{Ideographic}\p{scx=Hira}\p{scx=Kana}\p{scx=Thai}]`
const NUMERAL = '[〇零一二两三四五六七八九十百千万亿]+'
const LETTERS = String.raw`[[\p{L}\p{M}\p{N}]--${CLOSE_SIGN}]+`
const JOINT = String.raw`[\-.,:\/@_'’]`
const WORD = new RegExp(
  [
    // With what makes it another number: its sign, its thousands, its currency.
    String.raw`(?:\p{Sc}\s?)?[\-+−±]?\p{Nd}+(?:[ \u00a0\u202f]\p{Nd}{3}(?!\p{Nd})|${JOINT}?${LETTERS})*(?:\s?[\p{Sc}%‰°万亿])*`,
    NUMERAL,
    CLOSE_SIGN,
    `${LETTERS}(?:${JOINT}${LETTERS})*`,
    String.raw`\n|[^\S\n]+`,
    '[^]',
  ].join('|'),
  'gv',
)
