/** A database as the owners of its tables see it. */
import type { DatabaseSync, SQLOutputValue } from 'node:sqlite'

export type SqlRow = Record<string, SQLOutputValue>

/** Null, texts, numbers, big integers, bytes; true and false become 1 and 0. Anything else is refused. */
export type SqlParameter = unknown

export interface SqlState {
  /** The connection itself, for what the operations can't do. Nothing guards or orders its use. */
  readonly db: DatabaseSync
  /** One statement. */
  run(sql: string, params?: readonly SqlParameter[]): Promise<SqlChanges>
  /** The first row of one statement. */
  get(sql: string, params?: readonly SqlParameter[]): Promise<SqlRow | undefined>
  all(sql: string, params?: readonly SqlParameter[]): Promise<SqlRow[]>
  /** Any number of statements; the first that fails ends it. */
  exec(sql: string): Promise<void>
  /** Commits when the body completes, takes everything back when it fails. May stand within another. */
  transaction<Result>(body: (state: SqlState) => Promise<Result>): Promise<Result>
}

export interface SqlChanges {
  changes: number
  lastID: number
}

/** A connection as it was opened, without guard and order. */
export interface SqlConnection extends Omit<SqlState, 'transaction'> {
  close(): Promise<void>
}

/** One owner's road to the database. */
export interface StateDbAccess {
  openStateDb(): Promise<SqlState>
  withTransaction<Result>(body: (state: SqlState) => Promise<Result>): Promise<Result>
  stateDbFilePath(): string
}

/** For owners who don't know whose database it is. */
export type CreateStateDbAccess = (options: {
  stateDbPath: () => string
  initializeKey: string
  ownedTables: readonly string[]
  initialize(state: SqlState): Promise<void>
}) => StateDbAccess
