/** Watches that each owner of the shared database keeps to its own tables. */
import { windowHostVariable } from '../host/host-name.ts'

/** Looks at a statement before it is carried out. */
export type OwnershipGuard = (sql: string) => void

export interface OwnershipGuardOptions {
  owner: string
  ownedTables: readonly string[]
  env?: NodeJS.ProcessEnv
  logger?: Pick<Console, 'warn'>
}

/**
 * Reports each foreign table once. In development it can also refuse the first statement that names one. Answers null
 * when there is nothing to watch.
 */
export function createOwnershipGuard({
  owner,
  ownedTables,
  env = process.env,
  logger = console,
}: OwnershipGuardOptions): OwnershipGuard | null {
  const passing = new Set(ownedTables.map(normalizeTableName).filter(Boolean))
  if (passing.size === 0 || OPT_OUTS.has(word(env.QUILLSTEAD_STATE_DB_OWNERSHIP_GUARD))) return null
  const isProduction = env[windowHostVariable('IS_PACKAGED')] === '1' || env.NODE_ENV === 'production'
  const refuses = !isProduction && OPT_INS.has(word(env.QUILLSTEAD_STATE_DB_OWNERSHIP_GUARD_THROW))

  return (sql) => {
    for (const table of collectSqlTableReferences(sql)) {
      if (passing.has(table)) continue
      passing.add(table)
      const details = { owner, table, sql: sql.trim().split('\n', 1)[0] }
      logger.warn('[quillstead-state-db] possible cross-domain table access', details)
      if (refuses) {
        throw Object.assign(new Error(`State DB owner ${owner} attempted to access unowned table ${table}`), {
          code: 'QUILLSTEAD_STATE_DB_OWNERSHIP_VIOLATION',
          details,
        })
      }
    }
  }
}

/** The tables that a text of SQL seems to name: it is searched, not parsed. */
export function collectSqlTableReferences(sql: string): ReadonlySet<string> {
  const known = scanned.get(sql)
  if (known) return known
  const tables = new Set<string>()
  for (const pattern of TABLE_PATTERNS) {
    for (const [, name = ''] of sql.matchAll(pattern)) {
      const table = normalizeTableName(name)
      if (table && !INTERNAL_TABLES.has(table)) tables.add(table)
    }
  }
  if (scanned.size >= MAX_SCANNED) scanned.clear()
  scanned.set(sql, tables)
  return tables
}

export function normalizeTableName(name: string): string {
  const bare = name
    .trim()
    .replace(/[;,)]+$/, '')
    .trim()
    .replace(/^(?:"(.*)"|`(.*)`|\[(.*)\])$/s, '$1$2$3')
  const table = bare.split('.').findLast(Boolean) ?? ''
  return table.replace(/["`[\]]/g, '').toLowerCase()
}

const OPT_OUTS = new Set(['0', 'false', 'off', 'no', 'disabled'])
const OPT_INS = new Set(['1', 'true', 'on', 'yes', 'enabled'])

const INTERNAL_TABLES = new Set(['sqlite_master', 'sqlite_schema', 'sqlite_sequence', 'sqlite_temp_master'])

const TABLE_PATTERNS = [
  'ALTER\\s+TABLE\\s+(?:IF\\s+EXISTS\\s+)?',
  'CREATE\\s+TABLE\\s+(?:IF\\s+NOT\\s+EXISTS\\s+)?',
  'DELETE\\s+FROM\\s+',
  'DROP\\s+TABLE\\s+(?:IF\\s+EXISTS\\s+)?',
  'INSERT\\s+(?:OR\\s+\\w+\\s+)?INTO\\s+',
  // The clause "DO UPDATE SET" names no table.
  'UPDATE\\s+(?!SET\\b)',
  'CREATE\\s+(?:UNIQUE\\s+)?INDEX\\s+(?:IF\\s+NOT\\s+EXISTS\\s+)?\\S+\\s+ON\\s+',
  'FROM\\s+',
  'JOIN\\s+',
].map((keywords) => new RegExp(`\\b${keywords}([\`"[]?[A-Za-z_][\\w.]*[\`"\\]]?)`, 'gi'))

/** Owners repeat the same few texts. */
const scanned = new Map<string, ReadonlySet<string>>()
const MAX_SCANNED = 512

function word(value: string | undefined): string {
  return (value ?? '').trim().toLowerCase()
}
