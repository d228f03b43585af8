/** The shared state database: each owner gets an access of its own, which keeps it to the tables that it declared. */
import type { SqlState, StateDbAccess } from '@quillstead/desktop-host-storage/sql-state'
import { createStateDatabaseCoordinator } from '@quillstead/desktop-host-storage/state-database-coordinator'
import { registerDisposable } from '../quit/quillstead-disposables.ts'
import { openStateSqliteConnection } from './sqlite-connection.ts'
import { type OwnershipGuard, createOwnershipGuard } from './table-ownership.ts'

export interface StateDbOwnerOptions {
  /** Read at each use. */
  stateDbPath(): string
  /** Prepares the owner's tables before their first use in a process, so it must stand being repeated. */
  initialize?(state: SqlState): Promise<void>
  /** The owner's name. */
  initializeKey?: string
  ownedTables?: readonly string[]
  busyTimeoutMs?: number
}

export function createQuillsteadStateDbAccess({
  stateDbPath,
  initialize,
  initializeKey = 'default',
  ownedTables = [],
  busyTimeoutMs = 5000,
}: StateDbOwnerOptions): StateDbAccess {
  if (typeof stateDbPath !== 'function') throw new TypeError('createQuillsteadStateDbAccess requires stateDbPath')
  const guard = createOwnershipGuard({ owner: initializeKey, ownedTables })
  registerDisposable('quillstead-state-db', closeAllStateDbs)
  return coordinator.createAccess({
    stateDbPath,
    busyTimeoutMs,
    initializeKey,
    initialize,
    wrap: (state) => (guard ? guardedState(state, guard) : state),
  })
}

export function closeAllStateDbs(): Promise<void> {
  return coordinator.closeAll()
}

/** One for the process, so that all owners of a file share its connection. */
const coordinator = createStateDatabaseCoordinator({ openConnection: openStateSqliteConnection })

function guardedState(state: SqlState, guard: OwnershipGuard): SqlState {
  return {
    get db() {
      return state.db
    },
    async run(sql, params) {
      guard(sql)
      return state.run(sql, params)
    },
    async get(sql, params) {
      guard(sql)
      return state.get(sql, params)
    },
    async all(sql, params) {
      guard(sql)
      return state.all(sql, params)
    },
    async exec(sql) {
      guard(sql)
      return state.exec(sql)
    },
    transaction: (body) => state.transaction((inner) => body(guardedState(inner, guard))),
  }
}
