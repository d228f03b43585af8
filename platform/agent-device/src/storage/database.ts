import { chmodSync, closeSync, existsSync, mkdirSync, openSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'

export interface DatabaseOptions {
  /** Keeps every other connection out, those of this process too. The lock ends with the process, however it ends. */
  exclusive?: boolean
  /** How long to wait for others that hold the database. */
  patienceMs: number
}

/** A database of the device, which only its owner can read. What a transaction has committed survives a power cut. */
export function openDatabase(file: string, { exclusive = false, patienceMs }: DatabaseOptions): DatabaseSync {
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 })
  // Only a new one: closing a file takes this process's other connections to it their locks.
  if (!existsSync(file)) closeSync(openSync(file, 'a', 0o600))
  chmodSync(file, 0o600)
  const database = new DatabaseSync(file, { timeout: patienceMs })
  try {
    // The order counts: set after the journal's mode, the lock would only begin with the first write.
    if (exclusive) database.exec('PRAGMA locking_mode = EXCLUSIVE')
    database.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL')
    return database
  } catch (error) {
    database.close()
    throw error
  }
}
