/** Lets several owners keep their tables in one database: one connection for each file, one order for all its work. */
import path from 'node:path'
import type { SqlConnection, SqlState, StateDbAccess } from './sql-state.ts'
import { createOrderedState, inTransaction, withOwnState } from './transactions.ts'
import { createTurns } from './turns.ts'

export interface StateDatabaseCoordinator {
  createAccess(options: StateDbAccessOptions): StateDbAccess
  /** Waits for the work that is under way. Whoever uses a database afterwards opens it again. */
  closeAll(): Promise<void>
}

export interface StateDbAccessOptions {
  stateDbPath(): string
  busyTimeoutMs: number
  /** Names the owner: its initialiser runs once for each file, again only after a failure. */
  initializeKey: string
  /** Runs before the owner gets the database, outside any transaction. */
  initialize?(state: SqlState): Promise<void>
  /** Turns every state that the owner gets into the owner's own. */
  wrap(state: SqlState): SqlState
}

export interface CoordinatorOptions {
  openConnection(filePath: string, options: { busyTimeoutMs: number }): Promise<SqlConnection>
}

export class UnclosedStateDatabaseError extends Error {
  override readonly name = 'UnclosedStateDatabaseError'
  readonly errors: readonly unknown[]

  constructor(errors: readonly unknown[]) {
    super('A state database could not be closed')
    this.errors = errors
  }
}

export function createStateDatabaseCoordinator({ openConnection }: CoordinatorOptions): StateDatabaseCoordinator {
  const databases = new Map<string, StateDatabase>()

  return {
    createAccess({ stateDbPath, busyTimeoutMs, initializeKey, initialize, wrap }) {
      const stateDbFilePath = () => path.resolve(stateDbPath())
      const openDatabase = () => databaseAt(stateDbFilePath(), busyTimeoutMs)
      const prepare = async (database: StateDatabase) => {
        if (initialize) await database.initializeOnce(initializeKey, (state) => initialize(wrap(state)))
        else await database.connection()
      }
      return {
        stateDbFilePath,
        async openStateDb() {
          const database = openDatabase()
          await database.takeTurn(() => prepare(database))
          return wrap(database.state)
        },
        async withTransaction(body) {
          const database = openDatabase()
          return database.takeTurn(async () => {
            await prepare(database)
            return inTransaction(await database.connection(), (state) => body(wrap(state)))
          })
        },
      }
    },

    async closeAll() {
      const outcomes = await Promise.allSettled([...databases.values()].map((database) => database.close()))
      const errors = outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason] : []))
      if (errors.length > 0) throw new UnclosedStateDatabaseError(errors)
    },
  }

  function databaseAt(filePath: string, busyTimeoutMs: number): StateDatabase {
    let database = databases.get(filePath)
    if (!database) {
      database = createStateDatabase(() => openConnection(filePath, { busyTimeoutMs }))
      databases.set(filePath, database)
    }
    return database
  }
}

type StateDatabase = ReturnType<typeof createStateDatabase>

/** All but `takeTurn`, `state` and `close` is for those whose turn it is. */
function createStateDatabase(openConnection: () => Promise<SqlConnection>) {
  const takeTurn = createTurns()
  const initialized = new Set<string>()
  let current: SqlConnection | undefined
  let handle: SqlState['db'] | undefined

  return {
    takeTurn,
    connection,
    initializeOnce,
    close: () => takeTurn(closeConnection),
    state: createOrderedState(
      takeTurn,
      () => {
        if (!handle) throw new Error('The state database is not open')
        return handle
      },
      async (use) => {
        const open = await connection()
        try {
          return await use(open)
        } finally {
          await refuseOpenTransaction(open)
        }
      },
    ),
  }

  async function connection(): Promise<SqlConnection> {
    current ??= await openConnection()
    handle = current.db
    return current
  }

  async function initializeOnce(key: string, initialize: (state: SqlState) => Promise<void>): Promise<void> {
    const open = await connection()
    if (initialized.has(key)) return
    try {
      await withOwnState(open, initialize)
      await refuseOpenTransaction(open)
      initialized.add(key)
    } catch (error) {
      // It may have left a transaction open or foreign keys off: the next one gets a fresh connection.
      await closeConnection().catch((closeFailure: unknown) => {
        throw new UnclosedStateDatabaseError([error, closeFailure])
      })
      throw error
    }
  }

  async function closeConnection(): Promise<void> {
    const closing = current
    current = undefined
    // What is opened next may be a new database, if this one turns out to be damaged.
    initialized.clear()
    await closing?.close()
  }
}

async function refuseOpenTransaction(connection: SqlConnection): Promise<void> {
  if (!connection.db.isTransaction) return
  await connection.exec('ROLLBACK')
  throw new Error('A transaction was left open: begin them with "transaction" or "withTransaction"')
}
