import { renameSync } from 'node:fs'
import { DeviceFailure } from '../failure.ts'

/** The codes of SQLite that callers have to tell apart. */
const BUSY = 5
const READ_ONLY = 8
const IO_ERROR = 10
const CORRUPT = 11
const FULL = 13
const CANT_OPEN = 14
const NOT_A_DATABASE = 26

/** Whether an error says that somebody else has the database. */
export function isHeldByOthers(error: unknown): boolean {
  return codeOf(error) === BUSY
}

/** Whether an error says that the database can't be read any more. */
export function isDamage(error: unknown): boolean {
  return [CORRUPT, NOT_A_DATABASE].includes(codeOf(error))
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

/** What to tell whoever wanted something written for which the disk has no room; null for all other errors. */
export function diskFailure(error: unknown): DeviceFailure | null {
  const isOfDisk =
    [READ_ONLY, IO_ERROR, FULL, CANT_OPEN].includes(codeOf(error)) ||
    (error instanceof Error && 'code' in error && error.code === 'ENOSPC')
  if (!isOfDisk) return null
  const message = 'The disk is full or can’t be written. Make room on it, and try again.'
  return new DeviceFailure('DEPENDENCY_UNAVAILABLE', message, { retryable: true })
}

/** Extended codes carry the plain one in their low byte. */
function codeOf(error: unknown): number {
  return error instanceof Error && 'errcode' in error ? Number(error.errcode) & 0xff : 0
}
