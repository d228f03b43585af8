/** Names and paths of the product's durable files. Imports nothing of the project, so that every owner can use it. */
import path from 'node:path'

export const QUILLSTEAD_STATE_DB_FILE = 'quillstead-state.db'
export const LEGACY_TAVEL_STATE_DB_FILE = 'tavel-state.db'
export const QUILLSTEAD_NAMESPACE_MIGRATION_RECEIPT = 'quillstead-namespace-migration-v1.json'

// Workspace scope ids are hashes over these texts: changing one, or its trailing NUL, changes every id.
export const QUILLSTEAD_RUNTIME_SCOPE_ID_DOMAIN = 'quillstead.desktop.workspace-runtime-scope.v2\0'
export const LEGACY_TAVEL_RUNTIME_SCOPE_ID_DOMAIN = 'tavel.desktop.workspace-runtime-scope.v1\0'

export function quillsteadStateDbPath(userDataRoot: string): string {
  return path.join(path.resolve(userDataRoot), QUILLSTEAD_STATE_DB_FILE)
}

export function legacyTavelStateDbPath(userDataRoot: string): string {
  return path.join(path.resolve(userDataRoot), LEGACY_TAVEL_STATE_DB_FILE)
}

/** The files of one database in write-ahead-log mode; they belong together. */
export function sqliteDatabaseFamily(dbPath: string): readonly [string, string, string] {
  const main = path.resolve(dbPath)
  return Object.freeze([main, `${main}-wal`, `${main}-shm`] as const)
}
