import type { DatabaseSync, SQLInputValue, StatementSync } from 'node:sqlite'
import { inPlainWords } from '@quillstead/desktop-host-storage/damaged-files'
import type { SqlConnection, SqlParameter } from '@quillstead/desktop-host-storage/sql-state'

/**
 * Carries out statements, refusing what the driver would quietly get wrong: it stores NULL for missing values and takes
 * an object in first place for named ones, and of several statements it carries out only the first.
 */
export function createSqlConnection(db: DatabaseSync, onFailure: (error: unknown) => void = () => {}): SqlConnection {
  const prepared = new Map<string, PreparedStatement>()

  return {
    db,
    async run(sql, params) {
      const { changes, lastInsertRowid } = use(sql, params, (statement, values) => statement.run(...values))
      return { changes: Number(changes), lastID: Number(lastInsertRowid) }
    },
    get: async (sql, params) => use(sql, params, (statement, values) => statement.get(...values)),
    all: async (sql, params) => use(sql, params, (statement, values) => statement.all(...values)),
    async exec(sql) {
      if (!KEEPS_COLUMNS.test(sql)) prepared.clear()
      attempt(() => db.exec(sql))
    },
    async close() {
      prepared.clear()
      db.close()
    },
  }

  function use<Result>(
    sql: string,
    params: readonly SqlParameter[] = [],
    carryOut: (statement: StatementSync, values: SQLInputValue[]) => Result,
  ): Result {
    const { statement, placeholders } = attempt(() => prepare(sql))
    if (params.length !== placeholders) {
      throw refusal(`The statement has ${placeholders} placeholders, but got ${params.length} values`, sql)
    }
    const values = params.map((value) => bindable(value, sql))
    return attempt(() => carryOut(statement, values))
  }

  function attempt<Result>(work: () => Result): Result {
    try {
      return work()
    } catch (error) {
      onFailure(error)
      throw inPlainWords(error)
    }
  }

  function prepare(sql: string): PreparedStatement {
    const known = prepared.get(sql)
    if (known) return known
    const statement = db.prepare(sql)
    const fresh = { statement, placeholders: countPlaceholders(sql, statement.sourceSQL) }
    if (!READS_OR_WRITES_ROWS.test(sql)) {
      // A prepared statement answers with the columns that a table had before.
      prepared.clear()
      return fresh
    }
    if (prepared.size >= MAX_PREPARED) prepared.clear()
    prepared.set(sql, fresh)
    return fresh
  }
}

interface PreparedStatement {
  statement: StatementSync
  placeholders: number
}

const MAX_PREPARED = 256
const READS_OR_WRITES_ROWS = /^\s*(?:SELECT|INSERT|UPDATE|DELETE|REPLACE|WITH)\b/i
/** The single statements that begin and end transactions. */
const KEEPS_COLUMNS = /^(?:BEGIN IMMEDIATE|COMMIT|SAVEPOINT \w+|RELEASE \w+)$/

function countPlaceholders(sql: string, firstStatement: string): number {
  if (tokensOf(sql.slice(firstStatement.length)).some((token) => token !== ';')) {
    throw refusal('Only "exec" carries out several statements', sql)
  }
  const parameters = tokensOf(firstStatement).filter((token) => /^[?:@$]/.test(token))
  if (parameters.some((token) => token !== '?')) throw refusal('Values are bound to "?" only', sql)
  return parameters.length
}

/** Texts, quoted names and comments are skipped; the rest is cut just finely enough to see parameters. */
function tokensOf(sql: string): string[] {
  return [...sql.matchAll(TOKENS)].flatMap(({ groups }) => groups?.token ?? [])
}

const TOKENS =
  /'(?:[^']|'')*'|"(?:[^"]|"")*"|`(?:[^`]|``)*`|\[[^\]]*\]|--[^\n]*|\/\*[^]*?(?:\*\/|$)|(?<token>[?:@$]\w*|\w+|\S)/g

function bindable(value: SqlParameter, sql: string): SQLInputValue {
  if (typeof value === 'boolean') return value ? 1 : 0
  const isPlain = value === null || typeof value === 'string' || typeof value === 'bigint'
  // SQLite has no NaN and would store NULL.
  if (isPlain || (typeof value === 'number' && !Number.isNaN(value)) || value instanceof Uint8Array) return value
  throw refusal(`A value of type ${Object.prototype.toString.call(value).slice(8, -1)} can't be stored`, sql)
}

function refusal(message: string, sql: string): Error {
  return Object.assign(new TypeError(message), { code: 'SQL_STATEMENT_REFUSED', sql: sql.trim().split('\n', 1)[0] })
}
