import type { SqlState } from './sql-state.ts'

export const APP_LOCAL_KV_SCHEMA = `
  CREATE TABLE IF NOT EXISTS app_local_kv (
    key TEXT PRIMARY KEY NOT NULL,
    value_json TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
`

export interface AppLocalKv {
  /** The fallback stands for an absent key only: a stored null is answered as null. */
  readAppLocalKv(key: string, fallback?: unknown): Promise<unknown>
  writeAppLocalKv(key: string, value: unknown): Promise<unknown>
  deleteAppLocalKv(key: string): Promise<unknown>
}

/** Keeps one JSON value under each key. */
export function createAppLocalKv({
  openStateDb,
  nowIso,
}: {
  openStateDb(): Promise<SqlState>
  nowIso(): string
}): AppLocalKv {
  return {
    async readAppLocalKv(key, fallback = null) {
      const state = await openStateDb()
      const row = await state.get('SELECT value_json FROM app_local_kv WHERE key = ?', [key])
      return row ? JSON.parse(String(row.value_json)) : fallback
    },

    async writeAppLocalKv(key, value) {
      const json = JSON.stringify(value)
      if (json === undefined) throw new TypeError(`The value of "${key}" has no JSON form`)
      const state = await openStateDb()
      await state.run(
        `INSERT INTO app_local_kv (key, value_json, updated_at) VALUES (?, ?, ?)
         ON CONFLICT (key) DO UPDATE SET value_json = excluded.value_json, updated_at = excluded.updated_at`,
        [key, json, nowIso()],
      )
      return value
    },

    async deleteAppLocalKv(key) {
      const state = await openStateDb()
      await state.run('DELETE FROM app_local_kv WHERE key = ?', [key])
      return true
    },
  }
}
