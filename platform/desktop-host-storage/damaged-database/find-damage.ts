import type { DatabaseSync } from 'node:sqlite'
import { CORRUPT } from '../damaged-files.ts'

/** Fails when pages of the database contradict each other. Takes 2 ms for each MiB. */
export function findDamage(database: DatabaseSync): void {
  const findings = database.prepare('PRAGMA quick_check').all()
  // Other findings are rows that break a rule of their table; such a database works.
  const aboutPages = findings.map((row) => String(row.quick_check)).find((text) => text.startsWith(ABOUT_PAGES)) ?? ''
  const damage = wrongIn(aboutPages)
  if (damage.length > 0) throw damageOf(damage.join('\n'))
}

const ABOUT_PAGES = '*** in database'
/** Such pages are lost room, and nothing else. */
const NEVER_USED = /^Page \d+: never used$/

/** Of what a check by SQLite has found. */
export function wrongIn(finding: string): string[] {
  return finding.split('\n').filter((line) => line && !line.startsWith(ABOUT_PAGES) && !NEVER_USED.test(line))
}

export function damageOf(text: string): Error {
  return Object.assign(new Error(text), { errcode: CORRUPT })
}
