import { isDiskFailure, sqliteCode } from '@quillstead/desktop-host-storage/damaged-files'
import { RUN_REASONS } from '@quillstead/types/run-reasons'
import { DeviceFailure } from '../failure.ts'

export { isDiskFull } from '@quillstead/desktop-host-storage/damaged-files'

const BUSY = 5

/** Whether an error says that somebody else has the database. */
export function isHeldByOthers(error: unknown): boolean {
  return sqliteCode(error) === BUSY
}

/** What to tell whoever wanted something written for which the disk has no room; null for all other errors. */
export function diskFailure(error: unknown): DeviceFailure | null {
  if (!isDiskFailure(error)) return null
  return new DeviceFailure('DEPENDENCY_UNAVAILABLE', RUN_REASONS.diskFull, { retryable: true })
}
