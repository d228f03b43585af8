/** Keeps the desktop local state in one JSON file, for when the state database can't serve. */
import { mkdir, readFile, rename } from 'node:fs/promises'
import path from 'node:path'
import { createTurns } from '@quillstead/desktop-host-storage/turns'
import { replaceFile } from '@quillstead/desktop-host-storage/durable-files'
import { compactError, normalizeObject } from '../environment/shared-helpers.ts'
import { type LocalStateBackend, profileEnvEntries } from './local-state-backend.ts'

/**
 * Also what the requested backend is compared with after lower-casing and turning `_` into `-`, so
 * it must itself have no capitals or underscores.
 */
export const FILE_BACKEND = 'json-file'

/** The members of one JSON document. Values enter and leave as copies. */
export interface DocumentStore {
  read(member: string, fallback: unknown): Promise<unknown>
  write(member: string, value: unknown): Promise<void>
  delete(member: string): Promise<void>
}

export type CreateDocumentStore = (rootDir: string, storeName: string) => DocumentStore | Promise<DocumentStore>

/**
 * Settings, profiles and legacy documents are three members of one document. A change rewrites its
 * whole member by way of `changeMember`, while reads go straight to the store.
 */
export async function createFileLocalState(
  rootDir: string,
  createStore: CreateDocumentStore,
): Promise<LocalStateBackend> {
  await mkdir(rootDir, { recursive: true })
  const store = await createStore(rootDir, 'quillstead-local-state')
  const takeTurn = createTurns()

  return {
    backendName: FILE_BACKEND,

    async readAppLocalKv(key, fallback = null) {
      const values = await readMember('appLocalKv')
      // `hasOwn` keeps a key such as `constructor` from finding what objects inherit, and lets a
      // stored null come back as null instead of the fallback.
      return Object.hasOwn(values, key) ? values[key] : fallback
    },
    async writeAppLocalKv(key, value) {
      // Undefined and functions have no JSON text. Without this check a JSON copy of the member
      // would drop the key silently, and the write would seem to have succeeded.
      if (JSON.stringify(value) === undefined) {
        throw new TypeError('desktop local state value must be JSON serializable')
      }
      await changeMember('appLocalKv', (values) => ({ ...values, [key]: value }))
      return value
    },
    // Answers true whether or not the key was there.
    async deleteAppLocalKv(key) {
      await changeMember('appLocalKv', ({ [key]: _removed, ...others }) => others)
      return true
    },

    readSecureProfileEnv: readProfile,
    async replaceSecureProfileEnv(profileId, values) {
      // If two names are equal once trimmed, such as `A` and ` A`, the later value stays.
      const profile = Object.fromEntries(profileEnvEntries(values))
      await changeMember('secureProfileEnv', (profiles) => ({ ...profiles, [profileId]: profile }))
      return readProfile(profileId)
    },

    async readLegacyDocument(name, fallback) {
      const document = ownRecord(await readMember('legacyLocalStateDocuments'), name)
      return Object.hasOwn(document, 'value') ? document.value : fallback
    },
    async importLegacyDocuments(documents, { importedAt, retainedUntil }) {
      let imported = 0
      if (documents.length === 0) return { imported }
      await changeMember('legacyLocalStateDocuments', (known) => {
        const all = new Map(Object.entries(known))
        for (const { name, source, value } of documents) {
          if (!all.has(name)) all.set(name, { importedAt, retainedUntil, source, value })
        }
        // With `a` known and `a` and `b` offered, the map ends with two names, so 2 - 1 = 1 is
        // imported.
        imported = all.size - Object.keys(known).length
        return Object.fromEntries(all)
      })
      return { imported }
    },
  }

  async function readProfile(profileId: string): Promise<Record<string, string>> {
    const profile = ownRecord(await readMember('secureProfileEnv'), profileId)
    return Object.fromEntries(Object.entries(profile).map(([name, value]) => [name, String(value)]))
  }

  async function readMember(member: string): Promise<Record<string, unknown>> {
    return normalizeObject(await store.read(member, {}))
  }

  /** Nobody else changes the member between its reading and its writing. */
  function changeMember(
    member: string,
    change: (values: Record<string, unknown>) => Record<string, unknown>,
  ): Promise<void> {
    // Reading belongs inside the turn: if two writes of different keys both read first, the second
    // would put back a member without the first one's key.
    return takeTurn(async () => store.write(member, change(await readMember(member))))
  }
}

/** The default store: the file `<store name>.json`. One that can't be read as JSON is kept under another name. */
export async function createJsonFileStore(
  rootDir: string,
  storeName: string,
  logger: Pick<Console, 'warn'> = console,
): Promise<DocumentStore> {
  const filePath = path.join(rootDir, `${storeName}.json`)
  const takeTurn = createTurns()
  // Read once, here. From then on reads are served from memory and the file is only written.
  let document = await readDocument(filePath, logger)

  return {
    async read(member, fallback) {
      return Object.hasOwn(document, member) ? copyOf(document[member]) : fallback
    },
    write: (member, value) => replaceDocument((current) => ({ ...current, [member]: copyOf(value) })),
    delete: (member) => replaceDocument(({ [member]: _removed, ...others }) => others),
  }

  function replaceDocument(change: (current: StoredDocument) => StoredDocument): Promise<void> {
    return takeTurn(async () => {
      const next = change(document)
      // The memory follows only after the file is replaced, so after a failed write reads still
      // answer with the former state. Mode 0o600 lets only the owner read or write the file.
      await replaceFile(filePath, JSON.stringify(next), { mode: 0o600 })
      document = next
    })
  }
}

type StoredDocument = Record<string, unknown>

async function readDocument(filePath: string, logger: Pick<Console, 'warn'>): Promise<StoredDocument> {
  let content: string
  try {
    content = await readFile(filePath, 'utf8')
  } catch (error) {
    // No file means a first start. Any other error is thrown: taking an unreadable file for an
    // empty one would let the next write replace everything in it.
    if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return {}
    throw error
  }
  try {
    return normalizeObject(JSON.parse(content))
  } catch (error) {
    const keptPath = `${filePath}.damaged-${new Date().toISOString().replace(/[:.]/g, '-')}`
    // Moved before anything else is written, because the next write goes to the same path. Colons,
    // which Windows forbids in file names, and dots were replaced: `03:04:05.678Z` ends as
    // `03-04-05-678Z`.
    await rename(filePath, keptPath)
    logger.warn('[desktop-local-state] damaged state file set aside', { keptPath, error: compactError(error) })
    return {}
  }
}

function ownRecord(values: Record<string, unknown>, name: string): Record<string, unknown> {
  return Object.hasOwn(values, name) ? normalizeObject(values[name]) : {}
}

/**
 * Goes by way of JSON text, so a `Date` becomes a string and undefined members vanish. Undefined
 * itself makes it throw.
 */
function copyOf(value: unknown): unknown {
  return JSON.parse(JSON.stringify(value))
}
