/** The tables of the workspace domain, brought up to date at each start. */
import path from 'node:path'
import type { SqlState } from '@quillstead/desktop-host-storage/sql-state'
import {
  type WorkspaceDirectoryEntry,
  WORKSPACE_DIRECTORY_SCHEMA,
} from '@quillstead/native-device-host/workspaces/workspace-directory'
import { normalizeObject, normalizeStoreArray, text } from '../environment/shared-helpers.ts'
import { stableLegacyRuntimeScopeId, stablePathId } from './workspace-identifiers.ts'

/**
 * Brings the SQLite tables behind the workspace domain up to date and takes over workspaces that
 * were kept in an older store. Initialisation may run at each start: it creates what is absent,
 * adds later columns, fills and prunes the share cache, retires old artifact tables and builds
 * indexes last, so each step can rely on the columns before it. The import is a separate step that
 * needs the workspaces table to exist already, and it does nothing once a workspace is registered.
 */
export const QUILLSTEAD_WORKSPACE_STATE_TABLES = Object.freeze([
  'schema_meta',
  'workspaces',
  'artifact_shares',
  'message_artifact_links',
  'artifact_observations',
])

/**
 * Tables that initialisation moves out of use. The snapshot can still be in a database, because an
 * old artifacts table is renamed to it.
 */
export const QUILLSTEAD_WORKSPACE_STATE_RETIRED_TABLES = Object.freeze([
  'artifacts',
  'artifacts_legacy_snapshot',
  'legacy_artifact_imports',
])

export async function initializeQuillsteadWorkspaceStateDb(
  state: SqlState,
  { nowIso }: { nowIso(): string },
): Promise<void> {
  await state.exec('PRAGMA journal_mode = WAL; PRAGMA foreign_keys = ON;')
  await state.transaction(async (inner) => {
    await inner.exec(TABLES)
    // Indexes need these columns, and creating a table that exists adds none.
    await addMissingColumns(inner)
    // Filling comes before pruning: a row without a fetch time gets one from its own dates first,
    // and so can be pruned by age in the same start.
    await inner.exec(FILL_SHARE_CACHE)
    await pruneShareCache(inner, nowIso())
    await retireArtifactTables(inner)
    await inner.exec(INDEXES)
  })
}

export interface LegacyWorkspaceImport {
  nowIso(): string
  readLegacyWorkspaceStore(fallback: unknown): Promise<unknown>
  upsertWorkspaceRow(state: SqlState, record: WorkspaceDirectoryEntry): Promise<void>
}

/**
 * Takes over the workspaces of earlier releases while none is registered. Never call this within a transaction or
 * initialiser: the list may come from the same database.
 */
export async function importLegacyWorkspaceStores(
  state: SqlState,
  { nowIso, readLegacyWorkspaceStore, upsertWorkspaceRow }: LegacyWorkspaceImport,
): Promise<void> {
  // Spares reading the old store on later starts. The check is repeated inside the transaction,
  // since a workspace may be registered while the store is being read.
  if (await hasWorkspaces(state)) return
  const items = normalizeStoreArray(await readLegacyWorkspaceStore([]))
  await state.transaction(async (inner) => {
    if (await hasWorkspaces(inner)) return
    for (const item of items) {
      const record = legacyWorkspace(normalizeObject(item), nowIso())
      if (record) await upsertWorkspaceRow(inner, record)
    }
  })
}

/**
 * Accepts both camelCase and snake_case fields and gives null for an item without a string path,
 * which the import skips. With the path "/srv/x/../notes" and no name, the directory is
 * "/srv/notes" and the name "notes"; the root folder has no base name and becomes "workspace". A
 * missing creation time falls back to the update time, and that to now.
 */
function legacyWorkspace(item: Record<string, unknown>, now: string): WorkspaceDirectoryEntry | null {
  if (typeof item.path !== 'string') return null
  const directory = path.resolve(item.path)
  const updatedAt = text(item.updatedAt) || text(item.updated_at) || now
  const lastOpenedAt = text(item.lastOpenedAt) || text(item.last_opened_at)
  return {
    id: text(item.id) || stablePathId('workspace', directory),
    name: text(item.name) || path.basename(directory) || 'workspace',
    path: directory,
    runtimeScopeId: stableLegacyRuntimeScopeId(directory),
    kind: item.kind === 'default' ? 'default' : 'local',
    defaultAgentProfileId: text(item.defaultAgentProfileId) || text(item.default_agent_profile_id),
    lastAgentProfileId: text(item.lastAgentProfileId) || text(item.last_agent_profile_id),
    createdAt: text(item.createdAt) || text(item.created_at) || updatedAt,
    updatedAt,
    ...(lastOpenedAt && { lastOpenedAt }),
  }
}

/**
 * A query for one row gives undefined when the table is empty, so nothing needs counting.
 */
async function hasWorkspaces(state: SqlState): Promise<boolean> {
  return (await state.get('SELECT 1 FROM workspaces LIMIT 1')) !== undefined
}

/**
 * IF NOT EXISTS leaves tables of older databases as they are, so a column added here must also go
 * into LATER_COLUMNS. The unique index turns NULL ids into '' because SQLite treats NULLs as
 * distinct: two links of the same session, workspace and artifact without any message, run, turn
 * or client id would otherwise both be accepted.
 */
const TABLES = `
  CREATE TABLE IF NOT EXISTS schema_meta (
    key TEXT PRIMARY KEY,
    value TEXT NOT NULL
  );
  INSERT OR IGNORE INTO schema_meta (key, value) VALUES ('schema_version', '1');

  ${WORKSPACE_DIRECTORY_SCHEMA}

  CREATE TABLE IF NOT EXISTS artifact_shares (
    share_id TEXT PRIMARY KEY,
    session_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    artifact_id TEXT NOT NULL,
    path TEXT NOT NULL,
    file_identity TEXT,
    published_artifact_id TEXT,
    slug TEXT,
    url TEXT NOT NULL,
    visibility TEXT NOT NULL DEFAULT 'unlisted',
    expires_at TEXT,
    source_path TEXT,
    source_size_bytes INTEGER,
    source_modified_ms REAL,
    cache_fetched_at TEXT,
    cache_ttl_seconds INTEGER NOT NULL DEFAULT 300,
    cache_source TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    revoked_at TEXT
  );

  CREATE TABLE IF NOT EXISTS message_artifact_links (
    id TEXT PRIMARY KEY,
    session_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    artifact_id TEXT NOT NULL,
    path TEXT NOT NULL,
    file_identity TEXT,
    message_id TEXT,
    run_id TEXT,
    turn_id TEXT,
    client_message_id TEXT,
    source TEXT NOT NULL,
    operation TEXT NOT NULL,
    confidence TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE UNIQUE INDEX IF NOT EXISTS message_artifact_links_identity ON message_artifact_links (
    session_id, workspace_id, artifact_id,
    coalesce(message_id, ''), coalesce(run_id, ''), coalesce(turn_id, ''), coalesce(client_message_id, '')
  );

  CREATE TABLE IF NOT EXISTS artifact_observations (
    id TEXT PRIMARY KEY,
    session_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    run_id TEXT NOT NULL,
    turn_id TEXT,
    client_message_id TEXT,
    path TEXT NOT NULL,
    operation TEXT NOT NULL,
    size INTEGER,
    mtime_ms INTEGER,
    digest TEXT,
    source TEXT NOT NULL,
    observed_at TEXT NOT NULL
  );
`

/**
 * SQLite adds a NOT NULL column only with a default that isn't NULL, hence the 300 for
 * cache_ttl_seconds.
 */
const LATER_COLUMNS: [table: string, column: string, type: string][] = [
  ['workspaces', 'runtime_scope_id', 'TEXT'],
  ['artifact_shares', 'file_identity', 'TEXT'],
  ['artifact_shares', 'source_path', 'TEXT'],
  ['artifact_shares', 'source_size_bytes', 'INTEGER'],
  ['artifact_shares', 'source_modified_ms', 'REAL'],
  ['artifact_shares', 'cache_fetched_at', 'TEXT'],
  ['artifact_shares', 'cache_ttl_seconds', 'INTEGER NOT NULL DEFAULT 300'],
  ['artifact_shares', 'cache_source', 'TEXT'],
  ['message_artifact_links', 'file_identity', 'TEXT'],
]

async function addMissingColumns(state: SqlState): Promise<void> {
  for (const [table, column, type] of LATER_COLUMNS) {
    // SQLite has no "ADD COLUMN IF NOT EXISTS", so the present columns are looked up first. Names
    // can't be bound as parameters; those put into the SQL here come from the constant list.
    const present = await state.all(`PRAGMA table_info(${table})`)
    if (present.some(({ name }) => name === column)) continue
    await state.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${type}`)
  }
}

/**
 * Touches only rows that lack a cache value and keeps the values they do have. A row with a
 * lifetime of 60 and no source keeps the 60 and gets the source 'legacy_local_cache'; a lifetime
 * of 0 becomes 300.
 */
const FILL_SHARE_CACHE = `
  UPDATE artifact_shares SET
    cache_fetched_at = coalesce(nullif(cache_fetched_at, ''), nullif(updated_at, ''), created_at),
    cache_ttl_seconds = CASE WHEN cache_ttl_seconds > 0 THEN cache_ttl_seconds ELSE 300 END,
    cache_source = coalesce(nullif(cache_source, ''), 'legacy_local_cache')
  WHERE coalesce(cache_fetched_at, '') = '' OR coalesce(cache_ttl_seconds, 0) <= 0 OR coalesce(cache_source, '') = '';
`

const SHARE_CACHE_LIFE_MS = 24 * 60 * 60 * 1000

/**
 * Deletes shares by the age of their cache entry, whatever their own cache_ttl_seconds says. Times
 * are compared as text, which matches their order as long as they are stored in the UTC form of
 * toISOString. With now at noon, a row fetched at 11:59 the day before goes and one fetched at
 * 12:01 stays.
 */
async function pruneShareCache(state: SqlState, now: string): Promise<void> {
  const cutoff = Date.parse(now) - SHARE_CACHE_LIFE_MS
  // An unreadable time would make toISOString throw and fail the whole initialisation, so pruning
  // is skipped instead.
  if (Number.isNaN(cutoff)) return
  await state.run("DELETE FROM artifact_shares WHERE cache_fetched_at <> '' AND cache_fetched_at < ?", [
    new Date(cutoff).toISOString(),
  ])
}

async function retireArtifactTables(state: SqlState): Promise<void> {
  const rows = await state.all("SELECT name FROM sqlite_master WHERE type = 'table'")
  const tables = new Set(rows.map(({ name }) => name))
  // The first snapshot is the one that is kept: if it exists already, a newer artifacts table is
  // dropped, since a rename onto a taken name would fail.
  if (tables.has('artifacts')) {
    await state.exec(
      tables.has('artifacts_legacy_snapshot')
        ? 'DROP TABLE artifacts'
        : 'ALTER TABLE artifacts RENAME TO artifacts_legacy_snapshot',
    )
  }
  await state.exec('DROP TABLE IF EXISTS legacy_artifact_imports')
}

const INDEXES = `
  CREATE INDEX IF NOT EXISTS artifact_shares_artifact_active
    ON artifact_shares (session_id, workspace_id, artifact_id, revoked_at, updated_at DESC);
  CREATE INDEX IF NOT EXISTS artifact_shares_path_active
    ON artifact_shares (session_id, workspace_id, path, revoked_at, updated_at DESC);
  CREATE INDEX IF NOT EXISTS artifact_shares_file_identity_active
    ON artifact_shares (session_id, workspace_id, file_identity, revoked_at, updated_at DESC);
  CREATE INDEX IF NOT EXISTS artifact_shares_cache_fetched ON artifact_shares (cache_fetched_at);
  CREATE INDEX IF NOT EXISTS message_artifact_links_session
    ON message_artifact_links (session_id, workspace_id, message_id, run_id, turn_id, client_message_id);
  CREATE INDEX IF NOT EXISTS message_artifact_links_session_workspace_updated_at
    ON message_artifact_links (session_id, workspace_id, updated_at DESC);
  CREATE INDEX IF NOT EXISTS artifact_observations_session
    ON artifact_observations (session_id, workspace_id, run_id, observed_at DESC);
`
