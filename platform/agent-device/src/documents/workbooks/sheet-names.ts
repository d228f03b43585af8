/*
 * Gives each table a sheet name that is free and allowed, then carries the changed names into the
 * formulas. Names are settled for all tables before any cell is touched, since a formula may point
 * to a sheet further down. The cells are changed in place, so the rows of the given tables change
 * too.
 */
import type { SheetTable, TableCell } from './sheet-tables.ts'

export interface NamedSheet {
  name: string
  rows: TableCell[][]
}

/** Sheets are called like their headings, as far as workbooks allow it. Formulas follow. */
export function nameSheets(tables: readonly SheetTable[]): { sheets: NamedSheet[]; remarks: string[] } {
  // Programs keep this one for themselves.
  const taken = new Set(['history'])
  const changed = new Map<string, string>()
  const names = tables.map(({ heading }) => {
    const name = freeName(heading, taken)
    taken.add(name.toLowerCase())
    if (heading !== name && heading !== '' && !changed.has(heading)) changed.set(heading, name)
    return name
  })
  const sheets = tables.map(({ rows }, index) => ({ name: names[index]!, rows }))
  if (changed.size > 0)
    for (const { rows } of sheets) for (const row of rows) for (const cell of row) rename(cell, changed)
  return { sheets, remarks: Array.from(changed, ([heading, name]) => `The sheet “${heading}” is called “${name}”`) }
}

const MAX_LENGTH = 31

/**
 * Compares in lower case, so "costs" collides with "Costs" and becomes "costs 2". The number
 * counts against the 31 signs: with " 2" only 29 are left of the heading. Without a usable heading
 * the names run Sheet1, Sheet2 and so on.
 */
function freeName(heading: string, taken: ReadonlySet<string>): string {
  const allowed = heading.replace(/[[\]:*?/\\\n]/g, '-').replace(/^[\s']+|[\s']+$/g, '')
  for (let number = 1; ; number += 1) {
    const end = number === 1 && allowed ? '' : allowed ? ` ${number}` : `Sheet${number}`
    const name =
      allowed
        .slice(0, MAX_LENGTH - end.length)
        .trim()
        .replace(/[\ud800-\udbff]$/, '') + end
    if (!taken.has(name.toLowerCase())) return name
  }
}

function rename(cell: TableCell, names: ReadonlyMap<string, string>): void {
  if (cell.value.kind !== 'formula') return
  // Only names in quotes are looked up, with doubled quotes undone for that and doubled again
  // afterwards.
  const renamed = (formula: string): string =>
    formula.replace(/'((?:[^']|'')+)'!/g, (reference, name: string) => {
      const changed = names.get(name.replaceAll("''", "'"))
      return changed === undefined ? reference : `'${changed.replaceAll("'", "''")}'!`
    })
  cell.value = { kind: 'formula', formula: renamed(cell.value.formula) }
  cell.source = renamed(cell.source)
}
