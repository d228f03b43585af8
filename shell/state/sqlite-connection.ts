/** Loads the SQLite driver and opens databases; nothing else does. */
import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import type { SqlConnection } from '@quillstead/desktop-host-storage/sql-state'
import { UnclosedStateDatabaseError } from '@quillstead/desktop-host-storage/state-database-coordinator'
import { isDamage, isEmptied, finishRecovery, suspectDamage } from '@quillstead/desktop-host-storage/damaged-files'
import { timed } from '../tracing/timing.ts'
import { findStateDamage, neighbourOfState, recoverStateDatabase } from './damaged-database.ts'
import { createSqlConnection } from './sql-statements.ts'

/** Loads the driver ahead of the first database: a cold start waits for it noticeably. */
export async function prewarmQuillsteadStateDb(): Promise<void> {
  await loadDriver()
}

/**
 * Opens a database, creating it when it is missing. A damaged one is kept under another name and reported; a new one has
 * all that can still be read of it.
 */
export async function openStateSqliteConnection(
  dbPath: string,
  { busyTimeoutMs }: { busyTimeoutMs: number },
): Promise<SqlConnection> {
  const open = () => openPrepared(dbPath, busyTimeoutMs)
  await mkdir(path.dirname(dbPath), { recursive: true })
  finishRecovery(dbPath)
  if (isEmptied(dbPath, neighbourOfState(dbPath))) await recoverStateDatabase(dbPath, 'The file is empty')
  try {
    return await open()
  } catch (error) {
    if (!isDamage(error)) throw error
    await recoverStateDatabase(dbPath, error)
    return open()
  }
}

export async function openReadonlySqliteConnection(dbPath: string): Promise<SqlConnection> {
  const { DatabaseSync } = await loadDriver()
  return createSqlConnection(new DatabaseSync(dbPath, { readOnly: true }))
}

let driver: Promise<typeof import('node:sqlite')> | undefined

function loadDriver(): Promise<typeof import('node:sqlite')> {
  driver ??= timed('runtime.sqlite3_dlopen', () => import('node:sqlite'))
  return driver
}

async function openPrepared(dbPath: string, busyTimeoutMs: number): Promise<SqlConnection> {
  const { DatabaseSync } = await loadDriver()
  const db = new DatabaseSync(dbPath, { timeout: busyTimeoutMs })
  try {
    prepareConnection(db, busyTimeoutMs)
    await findStateDamage(db, dbPath)
    return createSqlConnection(db, (error) => {
      if (isDamage(error)) suspectDamage(dbPath)
    })
  } catch (error) {
    closeAfter(error, db)
    throw error
  }
}

function prepareConnection(db: DatabaseSync, busyTimeoutMs: number): void {
  db.exec(`
    PRAGMA journal_mode = WAL;
    PRAGMA foreign_keys = ON;
    PRAGMA busy_timeout = ${busyTimeoutMs};
  `)
  // Some builds open an existing database with NORMAL: a power cut would take back the last commits.
  db.exec('PRAGMA synchronous = FULL')
}

function closeAfter(setUpFailure: unknown, db: DatabaseSync): void {
  try {
    db.close()
  } catch (closeFailure) {
    throw new UnclosedStateDatabaseError([setUpFailure, closeFailure])
  }
}
