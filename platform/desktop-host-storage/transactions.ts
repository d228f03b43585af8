import type { SqlConnection, SqlState } from './sql-state.ts'
import { type TakeTurn, createTurns } from './turns.ts'

/** The state whose statements take their turns. */
export function createOrderedState(
  takeTurn: TakeTurn,
  handle: () => SqlState['db'],
  withConnection: <Result>(use: (connection: SqlConnection) => Promise<Result>) => Promise<Result>,
): SqlState {
  return {
    get db() {
      return handle()
    },
    run: (sql, params) => takeTurn(() => withConnection((connection) => connection.run(sql, params))),
    get: (sql, params) => takeTurn(() => withConnection((connection) => connection.get(sql, params))),
    all: (sql, params) => takeTurn(() => withConnection((connection) => connection.all(sql, params))),
    exec: (sql) => takeTurn(() => withConnection((connection) => connection.exec(sql))),
    transaction: (body) => takeTurn(() => withConnection((connection) => inTransaction(connection, body))),
  }
}

/** Carries out what the body does as a whole, or takes it back. Within a transaction it is a part that can fail alone. */
export async function inTransaction<Result>(
  connection: SqlConnection,
  body: (state: SqlState) => Promise<Result>,
): Promise<Result> {
  const isPart = connection.db.isTransaction
  await connection.exec(isPart ? 'SAVEPOINT part' : 'BEGIN IMMEDIATE')
  try {
    const result = await withOwnState(connection, body, refuseLostTransaction)
    refuseLostTransaction(connection)
    await connection.exec(isPart ? 'RELEASE part' : 'COMMIT')
    return result
  } catch (error) {
    if (connection.db.isTransaction) await connection.exec(isPart ? 'ROLLBACK TO part; RELEASE part' : 'ROLLBACK')
    throw error
  }
}

/** The state ends with the body, but not before everything that the body began with it. */
export async function withOwnState<Result>(
  connection: SqlConnection,
  body: (state: SqlState) => Promise<Result>,
  beforeStatement?: (connection: SqlConnection) => void,
): Promise<Result> {
  let hasEnded = false
  const takeTurn = createTurns()
  const state = createOrderedState(
    takeTurn,
    () => connection.db,
    async (use) => {
      if (hasEnded) throw failure('STATE_DATABASE_SCOPE_ENDED', 'The transaction of this state has ended')
      beforeStatement?.(connection)
      return use(connection)
    },
  )
  try {
    return await body(state)
  } finally {
    await takeTurn(async () => {
      hasEnded = true
    })
  }
}

/** After some failures SQLite takes the whole transaction back; later statements would then be carried out alone. */
function refuseLostTransaction(connection: SqlConnection): void {
  if (connection.db.isTransaction) return
  throw failure('STATE_DATABASE_TRANSACTION_LOST', 'SQLite took this transaction back after an earlier failure')
}

function failure(code: string, message: string): Error {
  return Object.assign(new Error(message), { code })
}
