/*
 * Reads separated text into rows of cells and writes it back with the rows nobody replaced kept
 * letter for letter. Parsing picks a separator from a sample of records, then reads the whole text
 * in one pass and notes in a WeakMap, under each row's array, the stretch of text it came from.
 * Serializing looks the same arrays up there and composes a line only for those it doesn't find. A
 * row altered in place would therefore be saved with its old letters. Bad quoting stops the
 * parsing with an error that tells where.
 */
import { FormatFailure, type DelimitedFailureReason } from './format-failure.ts'

/** A table as text: CSV, TSV and the like. */
export interface DelimitedTable {
  /** May differ in length. Whoever changes a row puts a new one in its place: untouched rows keep their letters. */
  rows: string[][]
  separator: string
  lineEnding: string
  hasBom: boolean
  hasTrailingLineEnding: boolean
}

/** Line and column count from 1. */
export class DelimitedParseError extends FormatFailure {
  override readonly name = 'DelimitedParseError'
  readonly line: number
  readonly column: number

  constructor(reason: DelimitedFailureReason, line: number, column: number) {
    super(reason, { line: `${line}`, column: `${column}` }, MESSAGES[reason])
    this.line = line
    this.column = column
  }
}

/**
 * They become the error's message, which wordFormatFailure hands to translate beside the key.
 */
const MESSAGES: Record<DelimitedFailureReason, string> = {
  textAfterQuote: '结束引号后存在无效字符',
  quoteInField: '引号字段必须从单元格开头开始',
  openQuote: '引号字段没有闭合',
}

const BYTE_ORDER_MARK = '\uFEFF'
const SEPARATORS = [',', '\t', ';']
const MAX_SAMPLE_RECORDS = 8
const [QUOTE, LF, CR] = [34, 10, 13]

/** The letters that a row had in the text, with the break behind it. */
const rowTexts = new WeakMap<readonly string[], string>()

export function parseDelimitedText(text: string, defaultSeparator = ','): DelimitedTable {
  const hasBom = text.startsWith(BYTE_ORDER_MARK)
  const body = hasBom ? text.slice(1) : text
  const separator = detectDelimiter(body, defaultSeparator)
  return {
    rows: readRows(body, separator),
    separator,
    lineEnding: /\r\n?|\n/.exec(body)?.[0] ?? '\n',
    hasBom,
    hasTrailingLineEnding: endsWithBreak(body),
  }
}

export function serializeDelimitedTable(table: DelimitedTable): string {
  const { rows, separator, lineEnding, hasBom, hasTrailingLineEnding } = table
  const lines = rows.map((row) => {
    const line = rowTexts.get(row) ?? writeRow(row, separator)
    return endsWithBreak(line) ? line : line + lineEnding
  })
  // Rows taken out or added at the end don't change how the text ends: if "a\nb" loses its second
  // row, "a\n" is left and its break is cut off here, as the text had none at its end.
  const last = lines.pop() ?? ''
  lines.push(hasTrailingLineEnding ? last : last.replace(/(\r\n?|\n)$/, ''))
  return (hasBom ? BYTE_ORDER_MARK : '') + lines.join('')
}

/** The separator that most of the first records agree on. */
export function detectDelimiter(text: string, fallback: string): string {
  const records = sampleRecords(text.startsWith(BYTE_ORDER_MARK) ? text.slice(1) : text)
  let best = fallback
  let bestScore = 0
  for (const separator of SEPARATORS) {
    const counts = records.map((record) => countOutsideQuotes(record, separator)).filter((count) => count > 0)
    if (counts.length === 0) continue
    // Agreement weighs a hundred times the plain count. Three records with 2, 2 and 1 commas score
    // 205, and with one semicolon each 303, so the semicolon wins. A tie stays with the earlier
    // entry of SEPARATORS.
    const agreeing = Math.max(...counts.map((count) => counts.filter((other) => other === count).length))
    const score = 100 * agreeing + counts.reduce((sum, count) => sum + count, 0)
    if (score > bestScore) [best, bestScore] = [separator, score]
  }
  return best
}

function readRows(text: string, separator: string): string[][] {
  const separatorCode = separator.charCodeAt(0)
  const rows: string[][] = []
  let row: string[] = []
  let rowStart = 0
  let at = 0
  for (;;) {
    let cell: string
    // At the end of the text charCodeAt gives NaN, so "a," still gets its second, empty cell, and
    // an empty text one row with one empty cell.
    if (text.charCodeAt(at) === QUOTE) {
      const end = findClosingQuote(text, at)
      cell = text.slice(at + 1, end).replaceAll('""', '"')
      at = end + 1
    } else {
      const start = at
      while (at < text.length && !isCellEnd(text.charCodeAt(at), separatorCode)) {
        if (text.charCodeAt(at) === QUOTE) throw failureAt(text, at, 'quoteInField')
        at += 1
      }
      cell = text.slice(start, at)
    }
    row.push(cell)
    if (at === text.length) break
    if (!isCellEnd(text.charCodeAt(at), separatorCode)) throw failureAt(text, at, 'textAfterQuote')
    const isRowEnd = text.charCodeAt(at) !== separatorCode
    at += text.startsWith('\r\n', at) ? 2 : 1
    if (!isRowEnd) continue
    rowTexts.set(row, text.slice(rowStart, at))
    rows.push(row)
    // A break at the very end starts no further row: "a\n" is one row, "a\n\n" two.
    if (at === text.length) return rows
    row = []
    rowStart = at
  }
  rowTexts.set(row, text.slice(rowStart))
  rows.push(row)
  return rows
}

function isCellEnd(code: number, separatorCode: number): boolean {
  return code === separatorCode || code === LF || code === CR
}

/** Two quotation marks in a row stand for one that belongs to the cell. */
function findClosingQuote(text: string, start: number): number {
  let end = text.indexOf('"', start + 1)
  // In "a""b" with its outer marks the search meets index 2, sees a mark at 3, goes on from 4 and
  // ends at 5.
  while (end !== -1 && text.charCodeAt(end + 1) === QUOTE) end = text.indexOf('"', end + 2)
  if (end === -1) throw failureAt(text, text.length, 'openQuote')
  return end
}

function failureAt(text: string, at: number, reason: DelimitedFailureReason): DelimitedParseError {
  const lines = text.slice(0, at).split(/\r\n?|\n/)
  return new DelimitedParseError(reason, lines.length, lines.at(-1)!.length + 1)
}

function writeRow(row: readonly string[], separator: string): string {
  // An empty line at the end of a text would be none.
  if (row.length === 1 && row[0] === '') return '""'
  // Whoever reads the text next has to find the same separator.
  return row.map((cell) => (/["\r\n,;\t]/.test(cell) ? `"${cell.replaceAll('"', '""')}"` : cell)).join(separator)
}

/** The first records that aren't blank, with their quotation marks. */
function sampleRecords(text: string): string[] {
  const records: string[] = []
  let start = 0
  let isQuoted = false
  // Runs one step past the text, so the last record is closed without a break, even if a quotation
  // is still open.
  for (let at = 0; at <= text.length && records.length < MAX_SAMPLE_RECORDS; at += 1) {
    const code = text.charCodeAt(at)
    if (code === QUOTE) isQuoted = !isQuoted
    if (at < text.length && (isQuoted || (code !== LF && code !== CR))) continue
    const record = text.slice(start, at)
    if (record.trim()) records.push(record)
    start = at + 1
  }
  return records
}

function countOutsideQuotes(record: string, separator: string): number {
  // An open quotation swallows the rest. A doubled mark just splits a quoted cell into two
  // stretches, both removed.
  return record.replaceAll(/"[^"]*"?/g, '').split(separator).length - 1
}

function endsWithBreak(text: string): boolean {
  const last = text.charCodeAt(text.length - 1)
  return last === LF || last === CR
}
