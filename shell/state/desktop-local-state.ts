/** The shell's small durable store: settings by key, encrypted environment values, documents of earlier releases. */
import path from 'node:path'
import { QUILLSTEAD_STATE_DB_FILE } from '../environment/product-storage-layout.ts'
import { compactError, text } from '../environment/shared-helpers.ts'
import type { LocalStateBackend, ProfileEnv } from './local-state-backend.ts'
import {
  type CreateDocumentStore,
  FILE_BACKEND,
  createFileLocalState,
  createJsonFileStore,
} from './local-state-file-store.ts'
import { type PreparedLocalState, importLegacyLocalState } from './local-state-legacy-import.ts'
import { createSqliteLocalState } from './local-state-sqlite.ts'

export { initializeDesktopLocalStateDb } from './local-state-sqlite.ts'

export interface DesktopLocalState {
  /** The fallback stands for an absent key. */
  readAppLocalKv(key: string, fallback?: unknown): Promise<unknown>
  writeAppLocalKv(key: string, value: unknown): Promise<unknown>
  deleteAppLocalKv(key: string): Promise<unknown>
  readSecureProfileEnv(profileId: string): Promise<ProfileEnv>
  /**
   * The given values become the whole profile: with `A` stored, passing only `B` leaves only `B`.
   * Answers with what is stored afterwards, so names and values come back trimmed and blank ones
   * are missing.
   */
  replaceSecureProfileEnv(profileId: string, values: ProfileEnv): Promise<ProfileEnv>
  /** Waits until the documents of earlier releases are taken over. */
  readLegacyDocument(name: string, fallback?: unknown): Promise<unknown>
  /** Takes them over. Only the first call does anything; its outcome serves all. */
  prepare(): Promise<PreparedLocalState>
  getBackendName(): Promise<string>
  /**
   * Only works out the path. It opens nothing, and answers the same when the JSON file serves
   * instead.
   */
  stateDbFilePath(): Promise<string>
}

export interface DesktopLocalStateOptions {
  /** The user data root. */
  getRootDir(): string
  stateDbPath?(): string
  backend?: string
  logger?: Pick<Console, 'warn'>
  createStore?: CreateDocumentStore
}

/**
 * Opens nothing yet: the first call that needs a backend does, and later ones share it. Settings
 * and profiles don't wait for the import; only `readLegacyDocument` does.
 */
export function createDesktopLocalState({
  getRootDir,
  stateDbPath = () => path.join(getRootDir(), QUILLSTEAD_STATE_DB_FILE),
  backend: requested = process.env.QUILLSTEAD_LOCAL_STATE_BACKEND || process.env.TAVEL_LOCAL_STATE_BACKEND,
  logger = console,
  createStore = (rootDir, storeName) => createJsonFileStore(rootDir, storeName, logger),
}: DesktopLocalStateOptions): DesktopLocalState {
  if (typeof getRootDir !== 'function') throw new TypeError('createDesktopLocalState requires getRootDir')
  const rootDir = () => path.resolve(getRootDir())
  // `JSON_FILE` becomes `json-file` here and asks for the file. Any other value, or none, means
  // the database with the file to fall back on.
  const wantsFile = text(requested).toLowerCase().replaceAll('_', '-') === FILE_BACKEND
  let opened: Promise<OpenedBackend> | undefined
  let prepared: Promise<PreparedLocalState> | undefined

  return {
    readAppLocalKv: async (key, fallback = null) => (await backend()).readAppLocalKv(required(key, 'key'), fallback),
    writeAppLocalKv: async (key, value) => (await backend()).writeAppLocalKv(required(key, 'key'), value),
    deleteAppLocalKv: async (key) => (await backend()).deleteAppLocalKv(required(key, 'key')),
    readSecureProfileEnv: async (profileId) =>
      (await backend()).readSecureProfileEnv(required(profileId, 'profile id')),
    replaceSecureProfileEnv: async (profileId, values) =>
      (await backend()).replaceSecureProfileEnv(required(profileId, 'profile id'), values),
    // The name is checked first, so a blank one rejects without starting the import. A failed
    // import rejects the read too, rather than passing off a document not yet taken over as
    // absent.
    async readLegacyDocument(name, fallback = null) {
      const documentName = required(name, 'legacy document name')
      await prepare()
      return (await backend()).readLegacyDocument(documentName, fallback)
    },
    prepare,
    getBackendName: async () => (await backend()).backendName,
    stateDbFilePath: async () => path.resolve(stateDbPath()),
  }

  // Keeps the promise itself, so calls that overlap share one import. A rejection is kept as well,
  // unlike in `open`. `isStandIn` travels along with the backend, since the import must know
  // whether it may retire the old files.
  function prepare(): Promise<PreparedLocalState> {
    prepared ??= open().then((backendOpened) =>
      importLegacyLocalState({ rootDir: rootDir(), logger, ...backendOpened }),
    )
    return prepared
  }

  async function backend(): Promise<LocalStateBackend> {
    return (await open()).backend
  }

  /** Whatever opens first serves to the end; after a failure the next caller tries again. */
  function open(): Promise<OpenedBackend> {
    // The promise is stored before it settles; otherwise two calls at the same time would each
    // open a backend.
    opened ??= openBackend().catch((error: unknown) => {
      opened = undefined
      throw error
    })
    return opened
  }

  async function openBackend(): Promise<OpenedBackend> {
    if (!wantsFile) {
      // Only a failure to open leads to the file. Once the database is open, its later errors
      // reach the caller.
      try {
        return { backend: await createSqliteLocalState(() => path.resolve(stateDbPath())), isStandIn: false }
      } catch (error) {
        logger.warn(`[desktop-local-state] sqlite backend unavailable; falling back to ${FILE_BACKEND}`, {
          error: compactError(error),
        })
      }
    }
    // `isStandIn` is false when the file was asked for by name: it is then the right backend, and
    // the import may finish there. A failure here has nothing left to fall back on and rejects.
    return { backend: await createFileLocalState(rootDir(), createStore), isStandIn: !wantsFile }
  }
}

/** The store as the shell's services get it, with everything of earlier releases taken over. */
export async function createPreparedDesktopLocalState({
  logger,
  runtimeEnv,
}: {
  logger: Pick<Console, 'info' | 'warn'>
  runtimeEnv: { userDataRoot: string; stateDbPath: string }
}): Promise<{ localState: DesktopLocalState; prepared: PreparedLocalState }> {
  const localState = createDesktopLocalState({
    getRootDir: () => runtimeEnv.userDataRoot,
    stateDbPath: () => runtimeEnv.stateDbPath,
    logger,
  })
  // An import that rejects keeps the store from being handed out. Entries that merely couldn't be
  // read are listed in `skipped` and only logged.
  const prepared = await localState.prepare()
  if (prepared.skipped.length > 0) {
    logger.warn('[startup] Quillstead legacy local state import skipped entries', prepared.skipped)
  }
  logger.info('[startup] Quillstead desktop local state ready', {
    backend: await localState.getBackendName(),
    importedLegacyDocuments: prepared.imported,
    legacyBackupPath: prepared.backupPath,
  })
  return { localState, prepared }
}

interface OpenedBackend {
  backend: LocalStateBackend
  /** The state database was wanted, but couldn't be opened. */
  isStandIn: boolean
}

/**
 * Hands back the name as `text` gives it, so that backends can rely on names that aren't empty.
 */
function required(value: string, what: string): string {
  const name = text(value)
  if (!name) throw new Error(`desktop local state requires ${what}`)
  return name
}
