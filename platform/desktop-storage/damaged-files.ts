import { renameSync } from 'node:fs'

const CORRUPT = 11
const NOT_A_DATABASE = 26

/** SQLite's number of an error, 0 for errors of others. Extended codes carry the plain one in their low byte. */
export function sqliteCode(error: unknown): number {
  return error instanceof Error && 'errcode' in error ? Number(error.errcode) & 0xff : 0
}

/** Whether an error says that the database can't be read any more. */
export function isDamage(error: unknown): boolean {
  return [CORRUPT, NOT_A_DATABASE].includes(sqliteCode(error))
}

/** Keeps a damaged file or database beside the new one that takes its place. Somebody may still save what it holds. */
export function setAside(file: string): void {
  const kept = `${file}.damaged-${new Date().toISOString().replace(/[:.]/g, '-')}`
  // A database itself goes last: without it, a second try would find nothing to keep.
  for (const part of ['-shm', '-wal', '']) {
    try {
      renameSync(file + part, kept + part)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    }
  }
}
