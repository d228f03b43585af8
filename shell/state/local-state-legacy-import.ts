/** Takes over, once, what earlier releases kept in a database and in files of their own. */
import { readFile, readdir, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { replaceFile } from '@quillstead/desktop-host-storage/durable-files'
import { sqliteDatabaseFamily } from '../environment/product-storage-layout.ts'
import { compactError, fileExists } from '../environment/shared-helpers.ts'
import type { LegacyDocument, LocalStateBackend } from './local-state-backend.ts'
import { withReadonlySqliteSnapshot } from './quillstead-sqlite-readonly.ts'

export interface PreparedLocalState {
  /** How many documents are new. */
  imported: number
  skipped: SkippedEntry[]
  /** Empty when there was nothing to keep. */
  backupPath: string
}

/**
 * `from` is the path of a file, or the database path and the document name joined by a colon.
 */
export interface SkippedEntry {
  from: string
  reason: string
}

export interface LegacyImportOptions {
  rootDir: string
  backend: LocalStateBackend
  /** The backend serves only until the right one can be opened again, which then must find everything in its place. */
  isStandIn: boolean
  logger: Pick<Console, 'warn'>
}

/**
 * Collects, writes the backup, imports, sets the marker, and only then removes the old files. A
 * rejection before the marker leaves the sources in place, so the next start goes through it all
 * again; documents already imported win and aren't doubled.
 */
export async function importLegacyLocalState(options: LegacyImportOptions): Promise<PreparedLocalState> {
  const { rootDir, backend, isStandIn, logger } = options
  // The marker ends the matter for good; only old backups still need clearing.
  if (await backend.readAppLocalKv(MARKER_KEY, '')) {
    await pruneBackups(rootDir, logger)
    return { imported: 0, skipped: [], backupPath: '' }
  }

  const [database, files] = await Promise.all([collectDatabase(rootDir), collectFiles(rootDir)])
  const exportedAt = new Date()
  const importedAt = exportedAt.toISOString()
  const retainedUntil = new Date(exportedAt.getTime() + RETENTION_MS).toISOString()
  // Database documents come first, so one named `quillstead-workspaces` there beats the file
  // `quillstead-workspaces.json`. The backup lists both.
  const effectiveDocuments = firstOfEachName([...database.documents, ...files.documents])
  const skipped = [...database.skipped, ...files.skipped]
  const removable = [...database.removable, ...files.removable]

  let backupPath = ''
  // Skipped entries alone are reason enough for a backup, as the text of an unparsable database
  // value is kept nowhere else once its database is removed.
  if (removable.length > 0 || skipped.length > 0) {
    backupPath = path.join(rootDir, `${BACKUP_PREFIX}${importedAt.replace(/[:.]/g, '-')}.json`)
    const backup = {
      exportedAt: importedAt,
      retainedUntil,
      sqliteDocuments: database.documents,
      fileDocuments: files.documents,
      effectiveDocuments,
      skipped,
    }
    await replaceFile(backupPath, `${JSON.stringify(backup, null, 2)}\n`, { mode: 0o600 })
  }

  const { imported } = await backend.importLegacyDocuments(effectiveDocuments, { importedAt, retainedUntil })
  if (!database.isUnreadable && !isStandIn) {
    const marker = { backupPath, importedAt, retainedUntil, documents: effectiveDocuments.length }
    // Comes before the removal: from here on a file that can't be removed is only reported, and
    // not imported again.
    await backend.writeAppLocalKv(MARKER_KEY, marker)
    await removeAll(removable, logger, '[desktop-local-state] failed to remove retired legacy state file')
  }
  await pruneBackups(rootDir, logger)
  // Leaves out `text`, which may hold secrets, because this list gets logged at startup.
  return { imported, skipped: skipped.map(({ from, reason }) => ({ from, reason })), backupPath }
}

const MARKER_KEY = 'desktop-local-state.legacy-imported-at'
const BACKUP_PREFIX = 'quillstead-legacy-local-state-backup-'
/**
 * 90 days, or 7,776,000,000 milliseconds. It sets both the `retainedUntil` written into records
 * and the age at which backups go.
 */
const RETENTION_MS = 90 * 24 * 60 * 60 * 1000
const LEGACY_DATABASE = 'quillstead-local-state.sqlite3'
/**
 * Each name is the file name without `.json` and also the name its document is later read by.
 */
const LEGACY_FILES = [
  'app-update',
  'quillstead-agent-profile-drafts',
  'quillstead-agent-profile-migration',
  'quillstead-agent-profile-versions',
  'quillstead-agent-profiles',
  'quillstead-secure-profile-env',
  'quillstead-workspaces',
]

interface Collection {
  documents: LegacyDocument[]
  /** The text of a value that can't be parsed goes into the backup only: it may hold secrets. */
  skipped: (SkippedEntry & { text?: string })[]
  /** Everything that they hold is in the documents or the skipped entries. */
  removable: string[]
}

async function collectDatabase(rootDir: string): Promise<Collection & { isUnreadable?: true }> {
  const dbPath = path.join(rootDir, LEGACY_DATABASE)
  const collection: Collection = { documents: [], skipped: [], removable: [] }
  // A missing database isn't an unreadable one: the import can still be marked as done.
  if (!(await fileExists(dbPath))) return collection
  try {
    for (const row of await readLegacyRows(dbPath)) {
      const name = String(row.name ?? '').trim()
      if (!name) continue
      const text = String(row.value_json)
      const parsed = parseJson(text)
      // Asks for the member and not its value, since `null`, `0` and `false` are valid documents.
      if ('value' in parsed) {
        const updatedAtMs = Number(row.updated_at_ms) || 0
        collection.documents.push({ name, source: 'legacy-sqlite', updatedAtMs, value: parsed.value })
      } else {
        collection.skipped.push({ from: `${dbPath}:${name}`, reason: 'invalid JSON document', text })
      }
    }
    collection.removable.push(...sqliteDatabaseFamily(dbPath))
    return collection
  } catch (error) {
    const skipped = [{ from: dbPath, reason: compactError(error) }]
    return { documents: [], skipped, removable: [], isUnreadable: true }
  }
}

async function readLegacyRows(dbPath: string) {
  return withReadonlySqliteSnapshot(dbPath, async ({ get, all }) => {
    // Without the table the query below would throw, and a database that merely lacks it would
    // count as unreadable at every start.
    const table = await get("SELECT name FROM sqlite_master WHERE type = 'table' AND name = 'json_documents'")
    return table ? all('SELECT name, value_json, updated_at_ms FROM json_documents ORDER BY name') : []
  })
}

async function collectFiles(rootDir: string): Promise<Collection> {
  const collection: Collection = { documents: [], skipped: [], removable: [] }
  for (const name of LEGACY_FILES) {
    const filePath = path.join(rootDir, `${name}.json`)
    if (!(await fileExists(filePath))) continue
    try {
      const value: unknown = JSON.parse(await readFile(filePath, 'utf8'))
      collection.documents.push({ name, source: 'legacy-file', value })
      collection.removable.push(filePath)
    } catch (error) {
      // The file isn't added to `removable`, so it stays where it is. Unlike an unreadable
      // database, it doesn't hold back the marker.
      collection.skipped.push({ from: filePath, reason: compactError(error) })
    }
  }
  return collection
}

function firstOfEachName(documents: readonly LegacyDocument[]): LegacyDocument[] {
  const byName = new Map<string, LegacyDocument>()
  for (const document of documents) {
    if (!byName.has(document.name)) byName.set(document.name, document)
  }
  return [...byName.values()]
}

async function pruneBackups(rootDir: string, logger: Pick<Console, 'warn'>): Promise<void> {
  const names = await readdir(rootDir).catch(() => [])
  const backups = names
    .filter((name) => name.startsWith(BACKUP_PREFIX) && name.endsWith('.json'))
    .map((name) => path.join(rootDir, name))
  const expired = await Promise.all(
    backups.map(async (backup) => {
      // A backup whose age can't be told stays: the current time minus `Infinity` is below any
      // limit.
      const { mtimeMs } = await stat(backup).catch(() => ({ mtimeMs: Infinity }))
      return Date.now() - mtimeMs > RETENTION_MS
    }),
  )
  const removable = backups.filter((_backup, index) => expired[index])
  await removeAll(removable, logger, '[desktop-local-state] failed to prune expired backup')
}

async function removeAll(filePaths: string[], logger: Pick<Console, 'warn'>, complaint: string): Promise<void> {
  await Promise.all(
    filePaths.map(async (filePath) => {
      try {
        // A file that is already gone is no error with `force`. Any other failure is logged and
        // doesn't keep the rest from being removed.
        await rm(filePath, { force: true })
      } catch (error) {
        logger.warn(complaint, { filePath, error: compactError(error) })
      }
    }),
  )
}

function parseJson(text: string): { value: unknown } | object {
  try {
    return { value: JSON.parse(text) }
  } catch {
    return {}
  }
}
