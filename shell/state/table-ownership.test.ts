import { expect, test, vi } from 'vitest'
import { windowHostVariable } from '../host/host-name.ts'
import { collectSqlTableReferences, createOwnershipGuard, normalizeTableName } from './table-ownership.ts'

test.each([
  ['INSERT INTO app_local_kv VALUES (1) ON CONFLICT (key) DO UPDATE SET value_json = 1', ['app_local_kv']],
  ['select a from Main.Notes n\nleft join "marks" on 1', ['notes', 'marks']],
  ['CREATE UNIQUE INDEX IF NOT EXISTS i ON notes (a); DROP TABLE IF EXISTS [old]', ['old', 'notes']],
  ['INSERT OR REPLACE INTO notes SELECT * FROM sqlite_master', ['notes']],
  ['UPDATE notes SET a = 1; ALTER TABLE marks ADD b; DELETE FROM lines', ['marks', 'lines', 'notes']],
  ["SELECT 'taken from memory'", ['memory']],
])('%s names tables', (sql, tables) => {
  expect([...collectSqlTableReferences(sql)]).toEqual(tables)
})

test.each([
  [' main.app_local_kv ', 'app_local_kv'],
  ['"APP_LOCAL_KV"', 'app_local_kv'],
  ['[app_local_kv]);', 'app_local_kv'],
  [' ; ', ''],
])('the table name %s is read as %s', (name, table) => {
  expect(normalizeTableName(name)).toBe(table)
})

test.each<[string, NodeJS.ProcessEnv, string[], 'refused' | 'reported' | 'unwatched']>([
  ['in development', { QUILLSTEAD_STATE_DB_OWNERSHIP_GUARD_THROW: 'on' }, ['notes'], 'refused'],
  [
    'in a packaged build',
    { QUILLSTEAD_STATE_DB_OWNERSHIP_GUARD_THROW: 'on', [windowHostVariable('IS_PACKAGED')]: '1' },
    ['notes'],
    'reported',
  ],
  ['by default', {}, ['notes'], 'reported'],
  ['after an opt-out', { QUILLSTEAD_STATE_DB_OWNERSHIP_GUARD: ' Disabled ' }, ['notes'], 'unwatched'],
  ['of an owner without tables', {}, [' '], 'unwatched'],
])('a foreign table %s', (_when, env, ownedTables, outcome) => {
  const warn = vi.fn()
  const guard = createOwnershipGuard({ owner: 'notes', ownedTables, env, logger: { warn } })
  let refused = false
  try {
    guard?.('SELECT * FROM marks')
  } catch {
    refused = true
  }
  expect(refused ? 'refused' : warn.mock.calls.length > 0 ? 'reported' : 'unwatched').toBe(outcome)
})
