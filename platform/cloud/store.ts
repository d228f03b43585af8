import { chmodSync, closeSync, mkdirSync, openSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync, type SQLInputValue } from 'node:sqlite'
import { isDamage, setAside } from '@quillstead/desktop-host-storage/damaged-files'
import { MIGRATIONS } from './migrations.ts'

/** What the service keeps. When a call returns, its changes are on the disk: a killed process loses nothing. */
export interface Store {
  run(sql: string, ...values: SQLInputValue[]): void
  /** The first row; `Row` names the columns that the statement asks for. */
  get<Row>(sql: string, ...values: SQLInputValue[]): Row | undefined
  all<Row>(sql: string, ...values: SQLInputValue[]): Row[]
  /** All of it or nothing. */
  transaction<Result>(work: () => Result): Result
  close(): void
}

export function openStore(folder: string): Store {
  const db = openOrBeginAnew(folder)

  return {
    run: (sql, ...values) => void db.prepare(sql).run(...values),
    get: <Row>(sql: string, ...values: SQLInputValue[]) => db.prepare(sql).get(...values) as Row | undefined,
    all: <Row>(sql: string, ...values: SQLInputValue[]) => db.prepare(sql).all(...values) as Row[],
    transaction: (work) => inTransaction(db, work),
    close: () => db.close(),
  }
}

/** With a database that can't be read nobody could sign in any more. It is kept beside the new one. */
function openOrBeginAnew(folder: string): DatabaseSync {
  try {
    return openDatabase(folder)
  } catch (error) {
    if (!isDamage(error)) throw error
    setAside(path.join(folder, 'cloud.db'))
    return openDatabase(folder)
  }
}

/** For its owner's eyes only: neither the folder nor the database may be read by other users of this machine. */
function openDatabase(folder: string): DatabaseSync {
  const file = path.join(folder, 'cloud.db')
  mkdirSync(folder, { recursive: true })
  chmodSync(folder, 0o700)
  closeSync(openSync(file, 'a', 0o600))
  chmodSync(file, 0o600)
  const db = new DatabaseSync(file, { timeout: 2000 })
  try {
    db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL')
    migrate(db)
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

function migrate(db: DatabaseSync): void {
  const { user_version: done } = db.prepare('PRAGMA user_version').get() as { user_version: number }
  if (done > MIGRATIONS.length) throw new Error('The database of the cloud service belongs to a newer version')
  for (const [index, sql] of MIGRATIONS.entries()) {
    if (index >= done) inTransaction(db, () => db.exec(`${sql}; PRAGMA user_version = ${index + 1}`))
  }
}

function inTransaction<Result>(db: DatabaseSync, work: () => Result): Result {
  db.exec('BEGIN IMMEDIATE')
  try {
    const result = work()
    db.exec('COMMIT')
    return result
  } catch (error) {
    if (db.isTransaction) db.exec('ROLLBACK')
    throw error
  }
}
