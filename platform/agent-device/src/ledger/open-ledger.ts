import type { DatabaseSync } from 'node:sqlite'
import { findHiddenLog } from '@quillstead/desktop-host-storage/damaged-database/unopened-database'
import { openDatabase } from '../storage/database.ts'

/** The first version of the ledger of which no log was gone on with that another process had begun. */
export const OWN_LOGS_SINCE = 17

/** Long enough for a lock that is just being released. The application tries again. */
const PATIENCE_MS = 300

/** Keeps everybody else out: whoever has the ledger is the device. */
export function openLedger(file: string): DatabaseSync {
  findHiddenLog(file, OWN_LOGS_SINCE)
  const database = openDatabase(file, { exclusive: true, patienceMs: PATIENCE_MS })
  try {
    database.exec('PRAGMA wal_checkpoint(TRUNCATE)')
    return database
  } catch (error) {
    database.close()
    throw error
  }
}
