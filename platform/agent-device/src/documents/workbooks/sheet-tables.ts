import { decodeString } from 'micromark-util-decode-string'
import { withoutValue } from '../../attachments/formula-text.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { typedValue, type TypedValue } from './typed-value.ts'

/** What becomes a sheet: a Markdown table below a heading. */
export interface SheetTable {
  heading: string
  rows: TableCell[][]
}

export interface TableCell {
  /** In Markdown, without the value that was calculated once. */
  source: string
  value: TypedValue
  isBold: boolean
}

/**
 * Finds the tables in a text, and the lines that belong to none. `readRows` gives the rows of a file that stands as a
 * picture among those of a table, or in their place.
 *
 * Rows are taken apart by hand: the library for Markdown needs a minute for a hundred thousand of them, and to it a
 * product of three cells is an emphasised word.
 */
export async function readTables(
  text: string,
  readRows: (address: string) => Promise<string[][]>,
): Promise<{ tables: SheetTable[]; leftOut: string[] }> {
  const tables: SheetTable[] = []
  const leftOut: string[] = []
  let heading = ''
  let table: SheetTable | undefined
  /** How many lines of the table stand directly above. */
  let above = 0
  const add = (rows: TableCell[][]): void => {
    if (!table) tables.push((table = { heading, rows: [] }))
    for (const row of rows) table.rows.push(row)
    above += 1
  }

  const lines = text.split(/\r?\n/)
  for (const [index, line] of lines.entries()) {
    const isRow = /^\s*\|/.test(line) || (line.includes('|') && (above > 0 || DIVIDER.test(lines[index + 1] ?? '')))
    const [, name] = HEADING.exec(line) ?? []
    const [, address] = FILE.exec(line) ?? []
    if (address !== undefined) add((await readRows(address)).map((row) => row.map(cellOfText)))
    else if (above === 1 && DIVIDER.test(line)) {
      if (table!.rows.length > 1) throw new ToolFailure(`Below “${heading}” stand two tables. ${ONE_TABLE}`)
      above += 1
    } else if (isRow) add([partsOf(line).map(cellOfSource)])
    else {
      above = 0
      if (name !== undefined) [heading, table] = [plainText(name), undefined]
      else if (!MEANS_NOTHING.test(line)) leftOut.push(line.trim())
    }
  }
  return { tables, leftOut }
}

/** A row of a table in Markdown. */
export function tableLine(cells: readonly string[]): string {
  return `| ${cells.join(' | ')} |`
}

/** A text as it stands in a table, so that it is read as the same text again. */
export function escapeCell(text: string): string {
  return text
    .replace(/\\(?=[!-/:-@[-`{-~]|\s*$)|[|*`]|^_|&(?=#?\w+;)|<(?=br\b)|\[(?=[^\]\n]+\]\()/gm, (sign) => `\\${sign}`)
    .replace(/\s*\r?\n/g, '<br>')
}

const ONE_TABLE = 'Each needs a heading of its own, which names its sheet.'
const HEADING = /^ {0,3}#{1,6}\s+(.*?)[\s#]*$/
const FILE = /^[\s|]*!\[[^\]]*\]\(\s*<?([^)>]+?)>?(?:\s+"[^"]*")?\s*\)[\s|]*$/
/** Below the first row. */
const DIVIDER = /^\s*\|?(\s*:?-+:?\s*\|)+(\s*:?-+:?)?\s*$/
/** Empty lines, lines across the page and the ends of a code block. */
const MEANS_NOTHING = /^\s*(```.*|~~~.*|[-*_\s]*)$/

/** Parted by "|", but not by "\|". */
function partsOf(line: string): string[] {
  const parts = line.trim().split(/(?<=(?<!\\)(?:\\\\)*)\|/)
  if (parts[0] === '') parts.shift()
  if (parts.at(-1) === '') parts.pop()
  return parts.map((part) => part.trim())
}

function cellOfSource(source: string): TableCell {
  const [, mark = '', marked = ''] = /^(\*{1,3}|__?|`)(?=\S)(.*[^\s\\])\1$/s.exec(source) ?? []
  const isWhole = marked !== '' && !marked.includes(mark)
  const inner = isWhole ? marked : source
  const isBold = isWhole && /^(\*\*|__)/.test(mark)
  if (!inner.startsWith('=')) return { source, value: typedValue(plainText(inner)), isBold }
  const formula = withoutValue(inner)
  return { source: source.replace(inner, () => formula), value: typedValue(decodeString(formula)), isBold }
}

/** What begins with "=" in a file from anywhere is no formula. */
function cellOfText(text: string): TableCell {
  const trimmed = text.trim()
  const source = (trimmed.startsWith('=') ? "'" : '') + escapeCell(trimmed)
  return {
    source,
    value: trimmed.startsWith('=') ? { kind: 'text', text: trimmed } : typedValue(trimmed),
    isBold: false,
  }
}

/** Those to files and to places of the same text lead nowhere in a workbook. */
const LINK = /(?<![\\!])\[([^\]\n]+)\]\((\w+:[^)\s]+)\)/g

/** Without marks for how it looks. */
function plainText(source: string): string {
  if (!/[\\*`&<]|\]\(/.test(source)) return source
  const unmarked = source
    .replace(LINK, (_, text: string, address: string) => (text === address ? text : `${text} (${address})`))
    .replace(/(?<!\\)(\*\*|`)(?=\S)(.+?)\1/g, '$2')
    .replace(/(?<=(?<!\\)(?:\\\\)*)<br\s*\/?>/gi, '\n')
  return decodeString(unmarked)
}
