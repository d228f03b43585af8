import type { DatabaseSync } from 'node:sqlite'
import { CORRUPT } from '../damaged-files.ts'

/** Fails when pages of the database contradict each other. Takes 2 ms for each MiB. */
export function findDamage(database: DatabaseSync): void {
  const findings = database.prepare('PRAGMA quick_check').all()
  // Other findings are rows that break a rule of their table; such a database works.
  const aboutPages = findings.map((row) => String(row.quick_check)).find((text) => text.startsWith('*** in database'))
  const [, ...lines] = aboutPages?.split('\n') ?? []
  const damage = lines.filter((line) => !NEVER_USED.test(line))
  if (damage.length > 0) throw Object.assign(new Error(damage.join('\n')), { errcode: CORRUPT })
}

/** Such pages are lost room, and nothing else. */
const NEVER_USED = /^Page \d+: never used$/
