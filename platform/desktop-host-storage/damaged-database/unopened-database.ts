import { existsSync, statSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { isDamage } from '../damaged-files.ts'
import { openPages } from './database-pages.ts'
import { damageOf, wrongIn } from './find-damage.ts'

/** Fails when finished work of the log would be lost without a word, and when somebody keeps others out of the database. */
export function findHiddenLog(file: string, ownLogsSince: number): void {
  if (!existsSync(`${file}-wal`)) return
  refuseTaken(file)
  if (hasHiddenLog(file, ownLogsSince)) throw damageOf('The log is damaged')
}

function hasHiddenLog(file: string, ownLogsSince?: number): boolean {
  const pages = openPages(file, ownLogsSince)
  pages.close()
  return pages.hasHiddenLog
}

/**
 * Fails when somebody keeps others out of the database, who may be writing. For before its files are read or replaced: a
 * log that grows looks damaged. Changes nothing, whatever state the database is in.
 */
export function refuseTaken(file: string): void {
  // Opening an empty one would remove its log.
  if (!statSync(file, { throwIfNoEntry: false })?.size) return
  const reader = new DatabaseSync(file, { readOnly: true, timeout: PATIENCE_MS })
  try {
    reader.prepare('PRAGMA schema_version').get()
  } catch (error) {
    if (!isDamage(error)) throw error
  } finally {
    reader.close()
  }
}

const PATIENCE_MS = 300

/** Whether nothing is wrong with a database that nobody has open, its log and its indexes included. */
export function isFaultless(file: string, ownLogsSince?: number): boolean {
  if (hasHiddenLog(file, ownLogsSince) || !existsSync(file)) return false
  const reader = new DatabaseSync(file, { readOnly: true })
  try {
    const findings = reader.prepare('PRAGMA integrity_check').all()
    return findings.every((row) => row.integrity_check === 'ok' || wrongIn(String(row.integrity_check)).length === 0)
  } catch (error) {
    if (!isDamage(error)) throw error
    return false
  } finally {
    reader.close()
  }
}
