/** Reads SQLite files that belong to others, without changing them. */
import type { SqlConnection, SqlRow, SqlState } from '@quillstead/desktop-host-storage/sql-state'
import { openReadonlySqliteConnection } from './sqlite-connection.ts'

export type SqliteReader = Readonly<Pick<SqlState, 'get' | 'all'>>

export async function sqliteGet(
  dbPath: string,
  sql: string,
  params: readonly unknown[] = [],
): Promise<SqlRow | undefined> {
  const connection = await openReadonlySqliteConnection(dbPath)
  try {
    return await connection.get(sql, params)
  } finally {
    await closeQuietly(connection)
  }
}

/** Whatever the operation reads belongs to one moment. The reader ends with it. */
export async function withReadonlySqliteSnapshot<Result>(
  dbPath: string,
  operation: (reader: SqliteReader) => Promise<Result>,
): Promise<Result> {
  if (typeof operation !== 'function') throw new TypeError('operation is required')
  const connection = await openReadonlySqliteConnection(dbPath)
  try {
    await connection.exec('PRAGMA query_only = ON; PRAGMA busy_timeout = 5000; BEGIN DEFERRED;')
    const result = await operation(Object.freeze({ get: connection.get, all: connection.all }))
    await connection.exec('COMMIT;')
    return result
  } finally {
    // Closing takes back what a failure left open.
    await closeQuietly(connection)
  }
}

/** Nothing was written, so nothing can be lost. */
async function closeQuietly(connection: SqlConnection): Promise<void> {
  await connection.close().catch(() => {})
}
