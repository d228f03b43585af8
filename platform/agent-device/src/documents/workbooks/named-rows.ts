import { decodeFile } from '@quillstead/types/decode-file'
import { detectDelimiter, parseCsv } from 'hucre/csv'
import { withoutMark } from '../../files/text-file.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import type { ReadNamed } from '../document-writer.ts'
import { isAddress, nameIn } from '../named-file.ts'

/** The rows of a table that lies in a file of its own, with numbers and dates as in English. */
export async function readRows(address: string, read: ReadNamed): Promise<string[][]> {
  const name = nameIn(address)
  if (isAddress(name) || !/\.(csv|tsv)$/i.test(name)) {
    throw new ToolFailure(`${name} can’t stand in a workbook: only the rows of .csv and .tsv files can`)
  }
  const text = withoutMark(decodeFile(await read(name)))
  const delimiter = /\.tsv$/i.test(name) ? '\t' : detectDelimiter(text)
  const rows = parseCsv(text, { delimiter }).map((row) => row.map((cell) => String(cell ?? '').trim()))
  if (rows.length === 0) throw new ToolFailure(`There are no rows in ${name}`)
  // Who parts cells by ";" needs the comma for numbers.
  const hasCommas = delimiter === ';' && rows.some((row) => row.some((cell) => DECIMAL_COMMA.test(cell)))
  return hasCommas ? rows.map((row) => row.map(inEnglish)) : rows
}

const DECIMAL_COMMA = /^[-+]?(\d{1,3}(\.\d{3})+|\d+),\d+(\s?[%€$£])?$/
const GROUPED = /^[-+]?\d{1,3}(\.\d{3})+(\s?[%€$£])?$/

function inEnglish(cell: string): string {
  if (DECIMAL_COMMA.test(cell) || GROUPED.test(cell)) return cell.replaceAll('.', '').replace(',', '.')
  return cell.replace(/^(\d{1,2})\.(\d{1,2})\.(\d{4})$/, (_, day: string, month: string, year: string) =>
    [year, month.padStart(2, '0'), day.padStart(2, '0')].join('-'),
  )
}
