/** Keeps the connections of all local owners in one file. It holds references to keys, never a key. */
import { mkdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { writeDamageReport } from '@quillstead/desktop-host-storage/damage-reports'
import { keptNameOf, setAside } from '@quillstead/desktop-host-storage/damaged-files'
import { replaceFile } from '@quillstead/desktop-host-storage/durable-files'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { createTurns } from '@quillstead/desktop-host-storage/turns'
import { isJsonObject, type JsonObject, ownMember } from '@quillstead/types/json-object'
import type { ConnectedModel, ModelConnectionRecord, VisionAuxModel } from '@quillstead/types/model-connections'
import { text } from '../environment/shared-helpers.ts'
import { CREDENTIAL_REF_PREFIX, currentCredentialRef } from './credential-refs.ts'
import { ModelConnectionError } from './model-connection-error.ts'

/**
 * Reads answer from the document in memory, and a change rewrites the whole file. An owner without
 * an entry reads as empty, but a change without an owner id is refused.
 */
export interface ModelConnectionStore {
  readonly path: string
  /** Reads the file. The other operations do so too; once it has failed, all of them fail. */
  prepare(): Promise<void>
  /** Removed connections aren't listed. Records leave the store as copies. */
  list(owner: Owner): Promise<ModelConnectionRecord[]>
  /**
   * Null also for a removed connection, unless tombstones are allowed.
   */
  get(request: Owner & { connectionId: string; allowTombstone?: boolean }): Promise<ModelConnectionRecord | null>
  /** Replaces the whole record. With an expected revision, nobody else may have written it since. */
  upsert(request: Owner & { connection: UnsavedConnection } & Expecting): Promise<ModelConnectionRecord>
  /** Leaves a tombstone, so that revisions go on rising when the connection comes back. */
  remove(request: Owner & { connectionId: string } & Expecting): Promise<ModelConnectionRecord>
  /**
   * Null if nothing was chosen, or if the stored choice lacks one of its ids.
   */
  getVisionAux(owner: Owner): Promise<VisionAuxModel | null>
  /**
   * Null clears the choice. Whether the connection exists isn't checked.
   */
  setVisionAux(request: Owner & { visionAux: VisionAuxModel | null }): Promise<VisionAuxModel | null>
  /** The model that the user has chosen for new conversations. */
  getDefaultModel(owner: Owner): Promise<ConnectedModel | null>
  setDefaultModel(request: Owner & { defaultModel: ConnectedModel | null }): Promise<ConnectedModel | null>
}

/** The store itself sets revision and times. */
export type UnsavedConnection = Omit<ModelConnectionRecord, StampedField> &
  Partial<Pick<ModelConnectionRecord, StampedField>>

/**
 * A caller may pass back a record just as it was read. What these fields hold is then overwritten,
 * or dropped in the case of deleted_at.
 */
type StampedField = 'revision' | 'created_at' | 'updated_at' | 'deleted_at'

interface Owner {
  localOwnerId: string
}

interface Expecting {
  /** 0: there is no such connection. */
  expectedRevision?: number | null
}

export function createModelConnectionStore({
  storePath,
  now = () => new Date(),
  logger = console,
}: {
  storePath: string
  now?: () => Date
  logger?: Pick<Console, 'warn'>
}): ModelConnectionStore {
  const file = path.resolve(storePath)
  // An empty path resolves to the working directory, so it has to be tested before it is resolved.
  if (!storePath || file === path.parse(file).root) throw new Error('model connection store requires a file path')
  // The queue and the document belong to this one store. Two stores that write to the same file
  // would overwrite each other's changes.
  const takeTurn = createTurns()
  // The file is read once, and readers that arrive together share the promise. Changes made to the
  // file from outside aren't noticed afterwards.
  let loading: Promise<ConnectionDocument> | null = null

  function load(): Promise<ConnectionDocument> {
    loading ??= readDocument(file, logger)
    return loading
  }

  /** Keeps what the change makes of the owner's entry. Readers see it once it is on the disk. */
  function change<Result>(
    { localOwnerId }: Owner,
    act: (entry: OwnerEntry, time: string) => { entry: OwnerEntry; result: Result },
  ): Promise<Result> {
    // The whole sequence of loading, checking and writing is one turn. Otherwise two changes could
    // start from the same document, both pass the check of revisions, and the later write would
    // undo the earlier one.
    return takeTurn(async () => {
      const document = await load()
      const ownerId = text(localOwnerId)
      if (!ownerId) throw new Error('model connection store requires a local owner id')
      // `act` must return a new entry and leave the given one alone: readers share it, and the
      // write may still fail.
      const { entry, result } = act(entryOf(document, ownerId), now().toISOString())
      // A computed name makes an own member even for an owner called __proto__.
      const changed = { ...document, owners: { ...document.owners, [ownerId]: entry } }
      await writeDocument(file, changed)
      // Not reached if the write throws, so the next change starts from what was last stored.
      loading = Promise.resolve(changed)
      // The result is also part of the document in memory, so the caller gets a copy.
      return structuredClone(result)
    })
  }

  async function preferredModel({ localOwnerId }: Owner, role: ModelRole): Promise<ConnectedModel | null> {
    const { preferences } = entryOf(await load(), text(localOwnerId))
    return connectedModelOf(preferences?.[role])
  }

  function preferModel(owner: Owner, role: ModelRole, model: ConnectedModel | null): Promise<ConnectedModel | null> {
    return change(owner, (entry) => {
      // Checked on the value as it was passed, since the next line picks out two ids and would
      // silently drop a field that carries a key.
      assertModelConnectionSecretFree(model)
      const chosen = connectedModelOf(model)
      if (model && !chosen) throw new Error('a model preference requires connection and model ids')
      // The former choice of this role is taken out first, so null leaves none, while the choice
      // for the other role stays.
      const { [role]: _former, ...others } = entry.preferences ?? {}
      const preferences = chosen ? { ...others, [role]: chosen } : others
      return { entry: { ...entry, preferences }, result: chosen }
    })
  }

  return {
    path: file,

    async prepare() {
      await load()
    },

    async list({ localOwnerId }) {
      const { connections } = entryOf(await load(), text(localOwnerId))
      return structuredClone(Object.values(connections).filter(isLive))
    },

    async get({ localOwnerId, connectionId, allowTombstone = false }) {
      const { connections } = entryOf(await load(), text(localOwnerId))
      // Looks at own members only, so an id like "constructor" finds nothing inherited.
      const record = ownMember(connections, text(connectionId))
      return record && (allowTombstone || isLive(record)) ? structuredClone(record) : null
    },

    upsert({ connection, expectedRevision, ...owner }) {
      return change(owner, (entry, time) => {
        const id = text(connection.connection_id)
        if (!id) throw new Error('model connection id is required')
        assertModelConnectionSecretFree(connection)
        assertCredentialRef(connection.credential_ref)
        const existing = ownMember(entry.connections, id)
        // Callers see no tombstone, so to them the connection is new.
        const visibleRevision = existing && isLive(existing) ? revisionOf(existing) : 0
        // A missing expectation becomes the visible revision and so passes. For a tombstone of
        // revision 4 the visible one is 0: expecting 0 passes, expecting 4 is a conflict.
        if (wholeNumber(expectedRevision, visibleRevision) !== visibleRevision) throw revisionConflict()
        // The copy keeps later changes of the caller's object out of the store. A deleted_at that
        // came along would hide the record.
        const { deleted_at: _alive, ...content } = structuredClone(connection)
        // The number goes on from the stored record, tombstones included: removed as 4, the
        // connection returns as 5. So no revision comes twice for an id, and a stale expectation
        // can't fit by chance.
        const record = {
          ...content,
          revision: revisionOf(existing) + 1,
          created_at: existing?.created_at ?? time,
          updated_at: time,
        }
        return { entry: withConnection(entry, id, record), result: record }
      })
    },

    remove({ connectionId, expectedRevision, ...owner }) {
      return change(owner, (entry, time) => {
        const id = text(connectionId)
        const existing = ownMember(entry.connections, id)
        // A tombstone counts as missing, so a second removal is refused and doesn't raise the
        // revision.
        if (!existing || !isLive(existing)) throw connectionNotFound()
        const revision = revisionOf(existing)
        // Unlike in upsert, a number that isn't whole ends as a conflict here.
        if (Number(expectedRevision ?? revision) !== revision) throw revisionConflict()
        // The other fields stay, the credential reference among them, for callers that ask for
        // tombstones.
        const tombstone = { ...existing, enabled: false, revision: revision + 1, updated_at: time, deleted_at: time }
        return { entry: withConnection(entry, id, tombstone), result: tombstone }
      })
    },

    getVisionAux: (owner) => preferredModel(owner, 'vision_aux_model'),
    setVisionAux: ({ visionAux, ...owner }) => preferModel(owner, 'vision_aux_model', visionAux),
    getDefaultModel: (owner) => preferredModel(owner, 'default_model'),
    setDefaultModel: ({ defaultModel, ...owner }) => preferModel(owner, 'default_model', defaultModel),
  }
}

/** Refuses a value in which something is called like a key. Model ids may be called anything. */
export function assertModelConnectionSecretFree(value: unknown, parentKey = ''): void {
  // An entry of a list is called nothing, so its fields are looked at.
  if (Array.isArray(value)) return value.forEach((item) => assertModelConnectionSecretFree(item))
  // Names are judged, not contents: a text or a number is passed over whatever it holds.
  if (!isJsonObject(value)) return
  // The members of these two are named by model ids, which aren't field names.
  const namesModels = parentKey === 'manual_models' || parentKey === 'model_preferences'
  for (const [key, member] of Object.entries(value)) {
    if (!namesModels && SECRET_NAME.test(key)) {
      const message = `model connection field "${key}" may not carry a plaintext secret`
      throw new ModelConnectionError('MODEL_CONNECTION_PLAINTEXT_SECRET', message)
    }
    // Below a model id the fields are judged again. The empty parent matters for a model that is
    // itself called "manual_models": with its name passed on, its fields would be excused as well.
    assertModelConnectionSecretFree(member, namesModels ? '' : key)
  }
}

export function connectionNotFound(): ModelConnectionError {
  return new ModelConnectionError('MODEL_CONNECTION_NOT_FOUND', 'model connection was not found')
}

export function revisionConflict(): ModelConnectionError {
  return new ModelConnectionError('MODEL_CONNECTION_REVISION_CONFLICT', 'model connection revision conflict')
}

/**
 * Matches anywhere in a name and in either case, so x-API-key, client_secret and max_tokens are
 * caught. credential_ref isn't.
 */
const SECRET_NAME = /api[-_]?key|secret|token|password|authorization/i

const SCHEMA = 'quillstead.model-connections.v1'
/**
 * Accepted when reading but not written any more.
 */
const LEGACY_SCHEMA = 'tavel.model-connections.v1'

/**
 * The entries of owners are unknown here, because their form is looked at when one is used, in
 * entryOf.
 */
interface ConnectionDocument {
  schema_version: string
  owners: Readonly<Record<string, unknown>>
}

/** As the file calls what a model was chosen for. */
type ModelRole = 'vision_aux_model' | 'default_model'

interface OwnerEntry {
  connections: Readonly<Record<string, ModelConnectionRecord>>
  preferences?: JsonObject
}

/**
 * A missing file gives an empty document, a damaged one is put aside, an unknown schema is
 * refused, and an older form is rewritten before anybody sees it.
 */
async function readDocument(file: string, logger: Pick<Console, 'warn'>): Promise<ConnectionDocument> {
  const written = await readFile(file, 'utf8').catch((error: unknown) => {
    // Other failures must get through. Were an unreadable file taken for a missing one, the next
    // change would replace it with an almost empty document.
    if (hasCode(error, 'ENOENT')) return null
    throw error
  })
  if (written === null) return { schema_version: SCHEMA, owners: {} }

  let rewritesRefs = false
  const document = parseJson(written, (key, value) => {
    if (key !== 'credential_ref' || typeof value !== 'string') return value
    const ref = currentCredentialRef(value)
    rewritesRefs ||= ref !== value
    return ref
  })
  if (!isConnectionDocument(document)) {
    // Asked before anything is moved, so the file of a later release stays where it is.
    if (isOfLaterRelease(document)) {
      const message = 'model connection store uses an unsupported schema'
      throw new ModelConnectionError('MODEL_CONNECTION_STORE_CORRUPT', message)
    }
    // Connections can be made again, but not by a user whose settings refuse to open.
    const keptPath = keptNameOf(file)
    setAside(file, keptPath)
    writeDamageReport({ of: 'models', extent: 'all', keptPath })
    logger.warn('[model-connections] the file was damaged; it is kept beside a new one', { file })
    return { schema_version: SCHEMA, owners: {} }
  }
  // Both are tested, since a file of the current schema may still hold old references. If the
  // rewriting fails, so does the loading.
  if (!rewritesRefs && document.schema_version === SCHEMA) return document
  const upgraded = { ...document, schema_version: SCHEMA }
  await writeDocument(file, upgraded)
  return upgraded
}

async function writeDocument(file: string, document: ConnectionDocument): Promise<void> {
  // The modes shut out other users of the system. A folder that exists already keeps the mode it
  // has.
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 })
  await replaceFile(file, `${JSON.stringify(document, null, 2)}\n`, { mode: 0o600 })
}

/** Undefined for what isn't JSON. */
function parseJson(written: string, revive: (key: string, value: unknown) => unknown): unknown {
  try {
    return JSON.parse(written, revive)
  } catch {
    return undefined
  }
}

const KNOWN_SCHEMAS: readonly unknown[] = [SCHEMA, LEGACY_SCHEMA]

/**
 * A known schema without owners is neither a document nor of a later release, and so it is treated
 * as damaged.
 */
function isConnectionDocument(value: unknown): value is ConnectionDocument {
  return isJsonObject(value) && isJsonObject(value.owners) && KNOWN_SCHEMAS.includes(value.schema_version)
}

/**
 * Any other text in schema_version is taken for a later release. A missing or non-text one isn't.
 */
function isOfLaterRelease(value: unknown): boolean {
  return (
    isJsonObject(value) && typeof value.schema_version === 'string' && !KNOWN_SCHEMAS.includes(value.schema_version)
  )
}

/** An owner without an entry has an empty one. */
function entryOf({ owners }: ConnectionDocument, ownerId: string): OwnerEntry {
  const entry = ownMember(owners, ownerId)
  if (!isJsonObject(entry)) return { connections: {} }
  // Members that this code doesn't know are carried along, so the next write doesn't lose them.
  const { connections, preferences, ...others } = entry
  return {
    ...others,
    connections: isJsonObject(connections) ? (connections as OwnerEntry['connections']) : {},
    ...(isJsonObject(preferences) && { preferences }),
  }
}

/**
 * Builds new objects down to the changed record and keeps the preferences. The entry in memory
 * stays as it was.
 */
function withConnection(entry: OwnerEntry, id: string, record: ModelConnectionRecord): OwnerEntry {
  return { ...entry, connections: { ...entry.connections, [id]: record } }
}

/**
 * The mere presence of a value marks a removal, whatever the time says.
 */
function isLive(record: ModelConnectionRecord): boolean {
  return record.deleted_at === undefined
}

/**
 * 0 for a connection that has never been stored, so the first record gets revision 1.
 */
function revisionOf(record: ModelConnectionRecord | undefined): number {
  return record?.revision ?? 0
}

/**
 * Picks the two ids and drops everything else. Unless both are more than blanks, there is no
 * choice.
 */
function connectedModelOf(value: unknown): ConnectedModel | null {
  const { connection_id, model_id } = isJsonObject(value) ? value : {}
  const chosen = { connection_id: text(connection_id), model_id: text(model_id) }
  return chosen.connection_id && chosen.model_id ? chosen : null
}

/** Without an expectation, whatever is there is expected. */
function wholeNumber(value: unknown, fallback: number): number {
  // Text like "3" passes as a number, while NaN, fractions and negative numbers are refused.
  const number = Number(value ?? fallback)
  if (Number.isInteger(number) && number >= 0) return number
  throw new Error('expected revision must be a non-negative integer')
}

function assertCredentialRef(ref: unknown): void {
  // An empty reference stands for a connection without a key.
  if (text(ref) === '' || text(ref).startsWith(CREDENTIAL_REF_PREFIX)) return
  const message = 'model connection credential ref is outside the Quillstead credential namespace'
  throw new ModelConnectionError('MODEL_CONNECTION_CREDENTIAL_REF_FORBIDDEN', message)
}
