import { sqliteCode } from '@quillstead/desktop-host-storage/damaged-files'
import { RUN_REASONS } from '@quillstead/types/run-reasons'
import { DeviceFailure } from '../failure.ts'

/** The codes of SQLite that callers have to tell apart. */
const BUSY = 5
const READ_ONLY = 8
const IO_ERROR = 10
const FULL = 13
const CANT_OPEN = 14

/** Whether an error says that somebody else has the database. */
export function isHeldByOthers(error: unknown): boolean {
  return sqliteCode(error) === BUSY
}

/** What to tell whoever wanted something written for which the disk has no room; null for all other errors. */
export function diskFailure(error: unknown): DeviceFailure | null {
  const isOfDisk =
    [READ_ONLY, IO_ERROR, FULL, CANT_OPEN].includes(sqliteCode(error)) ||
    (error instanceof Error && 'code' in error && error.code === 'ENOSPC')
  if (!isOfDisk) return null
  return new DeviceFailure('DEPENDENCY_UNAVAILABLE', RUN_REASONS.diskFull, { retryable: true })
}
