/*
 * Stores settings, profile values and legacy documents in three tables of the shared state
 * database. Opening goes through one access object, which is given the schema set-up to run and
 * the names of the owned tables. Settings are left to `createAppLocalKv`; profiles and legacy
 * documents are read and written by the SQL here. Replacing a profile and importing documents each
 * run in one transaction, so that a failure halfway leaves the earlier rows.
 */
import { APP_LOCAL_KV_SCHEMA, createAppLocalKv } from '@quillstead/desktop-host-storage/app-local-kv'
import type { SqlState } from '@quillstead/desktop-host-storage/sql-state'
import { nowIso } from '../environment/shared-helpers.ts'
import { type LocalStateBackend, type ProfileEnv, profileEnvEntries } from './local-state-backend.ts'
import { createQuillsteadStateDbAccess } from './quillstead-state-db.ts'

const SQLITE_BACKEND = 'sqlite'

/** Keeps the desktop local state in the shared state database, which it opens at once. */
export async function createSqliteLocalState(stateDbPath: () => string): Promise<LocalStateBackend> {
  const { openStateDb, withTransaction } = createQuillsteadStateDbAccess({
    stateDbPath,
    initializeKey: 'desktop-local-state',
    ownedTables: ['app_local_kv', 'secure_profile_env', 'legacy_local_state_documents'],
    initialize: initializeDesktopLocalStateDb,
  })
  // Opening now lets a database that can't be opened fail the creation, where the caller can still
  // turn to the JSON file.
  await openStateDb()

  return {
    backendName: SQLITE_BACKEND,
    ...createAppLocalKv({ openStateDb, nowIso }),

    readSecureProfileEnv: async (profileId) => readProfile(await openStateDb(), profileId),

    replaceSecureProfileEnv: (profileId, values) =>
      withTransaction(async (state) => {
        const updatedAt = nowIso()
        await state.run('DELETE FROM secure_profile_env WHERE profile_id = ?', [profileId])
        for (const [name, value] of profileEnvEntries(values)) {
          // `OR REPLACE` is for names that are equal once trimmed, such as `A` and ` A`: the later
          // value stays instead of breaking the primary key.
          await state.run('INSERT OR REPLACE INTO secure_profile_env VALUES (?, ?, ?, ?)', [
            profileId,
            name,
            value,
            updatedAt,
          ])
        }
        return readProfile(state, profileId)
      }),

    async readLegacyDocument(name, fallback) {
      const state = await openStateDb()
      const row = await state.get('SELECT value_json FROM legacy_local_state_documents WHERE name = ?', [name])
      try {
        return row ? JSON.parse(String(row.value_json)) : fallback
      } catch {
        // Text that can't be parsed counts as absent.
        return fallback
      }
    },

    async importLegacyDocuments(documents, { importedAt, retainedUntil }) {
      if (documents.length === 0) return { imported: 0 }
      return withTransaction(async (state) => {
        let imported = 0
        for (const { name, source, value } of documents) {
          const { changes } = await state.run(
            'INSERT INTO legacy_local_state_documents VALUES (?, ?, ?, ?, ?) ON CONFLICT (name) DO NOTHING',
            [name, JSON.stringify(value), source, importedAt, retainedUntil],
          )
          // 1 for a new row and 0 where the name was taken, so offering one known and two new
          // documents gives 2.
          imported += changes
        }
        return { imported }
      })
    },
  }
}

export async function initializeDesktopLocalStateDb(state: SqlState): Promise<void> {
  // Stands outside the transaction because SQLite can't switch to WAL inside one and ignores
  // `foreign_keys` there.
  await state.exec('PRAGMA journal_mode = WAL; PRAGMA foreign_keys = ON;')
  await state.transaction(async (inner) => {
    await inner.exec(APP_LOCAL_KV_SCHEMA)
    await inner.exec(SCHEMA)
    // `tavel` has five letters, so `substr` from the sixth turns `tavel.theme` into
    // `quillstead.theme`. It needs the settings table, hence the order.
    await inner.exec(RENAME_LEGACY_KEYS)
  })
}

/**
 * The inserts above name no columns, so their values must follow the column order given here.
 */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS secure_profile_env (
    profile_id TEXT NOT NULL,
    env_key TEXT NOT NULL,
    encrypted_value TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    PRIMARY KEY (profile_id, env_key)
  );
  CREATE TABLE IF NOT EXISTS legacy_local_state_documents (
    name TEXT PRIMARY KEY,
    value_json TEXT NOT NULL,
    source TEXT NOT NULL,
    imported_at TEXT NOT NULL,
    retained_until TEXT NOT NULL
  );
`

/** LIKE takes no notice of letter case. A key that already has its current name wins. */
const RENAME_LEGACY_KEYS = `
  INSERT OR IGNORE INTO app_local_kv (key, value_json, updated_at)
    SELECT 'quillstead' || substr(key, 6), value_json, updated_at FROM app_local_kv WHERE key LIKE 'tavel%';
  DELETE FROM app_local_kv WHERE key LIKE 'tavel%';
`

async function readProfile(state: SqlState, profileId: string): Promise<ProfileEnv> {
  const rows = await state.all(
    'SELECT env_key, encrypted_value FROM secure_profile_env WHERE profile_id = ? ORDER BY env_key',
    [profileId],
  )
  return Object.fromEntries(
    rows.filter((row) => String(row.env_key).trim()).map((row) => [String(row.env_key), String(row.encrypted_value)]),
  )
}
