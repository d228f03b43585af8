/**
 * The ledger of changes that touch several stores. It lets a repeated request find what became of the first one, and an
 * interrupted change be finished or undone at the next start.
 */
import { createHmac, randomBytes } from 'node:crypto'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import type { SqlRow, SqlState } from '@quillstead/desktop-host-storage/sql-state'
import type { JsonObject } from '@quillstead/types/json-object'
import { compactError, text } from '../environment/shared-helpers.ts'
import { createQuillsteadStateDbAccess } from '../state/quillstead-state-db.ts'
import { canonicalJson } from './canonical-json.ts'
import { currentCredentialRef } from './credential-refs.ts'
import { ModelConnectionError } from './model-connection-error.ts'
import { SECURE_STORAGE_DIAGNOSTIC_DISABLED_CODE } from './secure-storage-cryptography.ts'
import { decryptFromStorage, encryptForStorage, type StoreCryptography } from './stored-ciphertext.ts'

/**
 * An operation starts with begin, moves on with transition and is listed as recoverable until its
 * state is a final one. The store checks no order of states: a completed operation can be
 * reopened, which clears its time of completion.
 */
export interface ModelConnectionOperationStore {
  prepare(): Promise<void>
  /** Answers the operation of an earlier request when this one repeats it; refuses its id for any other request. */
  begin(request: BeginRequest): Promise<{ operation: ModelConnectionOperation; resumed: boolean }>
  /** Records a step. What it leaves out stays as it is. */
  transition(step: OperationStep): Promise<ModelConnectionOperation>
  /**
   * Null stands both for an unknown id and for an operation of another owner.
   */
  get(request: { localOwnerId: string; operationId: string }): Promise<ModelConnectionOperation | null>
  /** The unfinished operations, the oldest first. */
  listRecoverable(request: { localOwnerId: string }): Promise<ModelConnectionOperation[]>
  /**
   * Needs the fingerprint key, so it fails when secure storage refuses to make one.
   */
  requestFingerprint(request: FingerprintRequest): Promise<string>
}

export interface ModelConnectionOperation {
  operationId: string
  operationType: string
  localOwnerId: string
  connectionId: string
  /** Of the key that it staged or revoked; empty before that. */
  credentialRef: string
  /**
   * 0 until a step sets it.
   */
  credentialGeneration: number
  /**
   * Null if the request expected nothing in particular. 0 is an expectation of its own and must
   * not be mixed up with it.
   */
  expectedConnectionRevision: number | null
  state: string
  requestFingerprint: string
  /**
   * An empty object if the stored text can't be parsed.
   */
  request: JsonObject
  /** What undoing it needs. */
  compensation: JsonObject | null
  result: JsonObject | null
  lastErrorCode: string | null
  createdAt: string
  updatedAt: string
  /**
   * Set together with a final state, and null again after a step to an active one.
   */
  completedAt: string | null
}

/**
 * What decides whether two requests are the same.
 */
export interface FingerprintRequest {
  operationType: string
  connectionId: string
  request?: JsonObject
  /** The key in the request. It goes into the fingerprint and is stored nowhere. */
  secret?: string
}

/**
 * The expected revision and the compensation are not compared. A repeat that differs only in them
 * gets the stored operation with its first values.
 */
export interface BeginRequest extends FingerprintRequest {
  operationId: string
  localOwnerId: string
  expectedConnectionRevision?: number | null
  compensation?: JsonObject | null
}

export type ActiveOperationState = (typeof ACTIVE_STATES)[number]
export type FinalOperationState = (typeof FINAL_STATES)[number]

/**
 * Undefined leaves a column as it is, and null empties it. The state must be named in each step.
 */
export interface OperationStep {
  localOwnerId: string
  operationId: string
  state: ActiveOperationState | FinalOperationState
  credentialRef?: string | null
  credentialGeneration?: number
  request?: JsonObject
  /** Null clears it, as with the two below. */
  compensation?: JsonObject | null
  result?: JsonObject | null
  lastErrorCode?: string | null
}

/**
 * The types and the query of listRecoverable are both derived from this list, so a state added
 * here is recoverable at once. A retryable failure counts as unfinished.
 */
const ACTIVE_STATES = [
  'started',
  'credential_staged',
  'connection_committed',
  'oauth_authorizing',
  'validation_started',
  'credential_promoted',
  'compensating',
  'failed_retryable',
] as const
/**
 * Reaching one of these sets completed_at and takes the operation out of listRecoverable.
 */
const FINAL_STATES = ['completed', 'failed_terminal'] as const

/**
 * The fingerprint key is loaded when a fingerprint is first needed, not here. So get, transition
 * and listRecoverable don't depend on the keyring.
 */
export function createModelConnectionOperationStore({
  stateDbPath,
  now = () => new Date(),
  logger = console,
  ...cryptography
}: StoreCryptography & {
  stateDbPath(): string
  now?: () => Date
  logger?: Pick<Console, 'warn'>
}): ModelConnectionOperationStore {
  const { openStateDb, withTransaction } = createQuillsteadStateDbAccess({
    stateDbPath,
    initializeKey: 'model-connection-operations',
    ownedTables: ['model_connection_operation_meta', 'model_connection_operations'],
    initialize: (state) => state.exec(SCHEMA),
  })
  // The promise is kept, not just the key, so requests that arrive together share one load. With
  // an unreadable key this matters: two loads would give two random keys, and repeats would go
  // unrecognised.
  let loadingKey: Promise<Buffer> | null = null

  /** A failure is forgotten: the user may unlock the system's keyring and try again. */
  async function fingerprintKey(): Promise<Buffer> {
    const loading = (loadingKey ??= loadKey())
    try {
      return await loading
    } catch (error) {
      // Several callers may wait for the same failed load. The comparison keeps a late one from
      // throwing away a newer attempt that has begun meanwhile.
      if (loadingKey === loading) loadingKey = null
      throw error
    }
  }

  // The key is 32 random bytes, kept as encrypted base64 text. It is made once per database, since
  // fingerprints can be compared only under the same key.
  async function loadKey(): Promise<Buffer> {
    const state = await openStateDb()
    let stored = await readStoredKey(state)
    if (!stored) {
      // If encryption is refused, this throws before anything is inserted, and the next request
      // tries again.
      const made = encryptForStorage(randomBytes(32).toString('base64'), cryptography)
      // An existing row wins over the new one. That is why the key is read again below: a process
      // that went on with its own `made` would use a key that is stored nowhere.
      await state.run(
        'INSERT OR IGNORE INTO model_connection_operation_meta (key, encrypted_value, created_at) VALUES (?, ?, ?)',
        [KEY_NAME, made, now().toISOString()],
      )
      // Another process may have been faster.
      stored = await readStoredKey(state)
    }
    try {
      return Buffer.from(decryptFromStorage(stored, cryptography), 'base64')
    } catch (error) {
      // Here the stored key isn't lost, just out of reach in this run. A random one would turn
      // true repeats into reused ids.
      if (hasCode(error, SECURE_STORAGE_DIAGNOSTIC_DISABLED_CODE)) throw error
      // A lost keyring must not end all changes for good. Only requests from before this start aren't recognised.
      logger.warn('[model-connections] the key of request fingerprints cannot be read', compactError(error))
      // This key lasts as long as the store and isn't saved. The stored row stays, so a later
      // start that can decrypt it recognises the older requests again.
      return randomBytes(32)
    }
  }

  // The secret goes in so that the same id with another key is refused. As the hash is keyed, a
  // guess at the secret can't be checked against the stored fingerprint without the fingerprint
  // key. Canonical text makes the order of members irrelevant.
  async function requestFingerprint({ operationType, connectionId, request = {}, secret = '' }: FingerprintRequest) {
    const envelope = {
      operationType: text(operationType),
      connectionId: text(connectionId),
      request,
      secretEnvelope: secret,
    }
    return createHmac('sha256', await fingerprintKey())
      .update(canonicalJson(envelope))
      .digest('base64url')
  }

  return {
    async prepare() {
      // Doesn't load the key, so a locked keyring doesn't fail here.
      await openStateDb()
    },

    async begin({ expectedConnectionRevision = null, request = {}, secret, compensation = null, ...ids }) {
      const operationId = required(ids.operationId, 'operation id')
      const operationType = required(ids.operationType, 'operation type')
      const localOwnerId = required(ids.localOwnerId, 'local owner id')
      const connectionId = required(ids.connectionId, 'connection id')
      // Made before the transaction: loading the key does its own work on the database, and a
      // refusal of the keyring ends the request with no operation written.
      const fingerprint = await requestFingerprint({ operationType, connectionId, request, secret })
      const time = now().toISOString()
      // Search and insertion share one transaction, so that a second request with the same id
      // finds the first row and doesn't run into the primary key.
      return withTransaction(async (state) => {
        // The search is by id alone, because ids are unique across all owners.
        const known = await findOperation(state, operationId)
        if (known) {
          // The fingerprint covers type, connection, request and secret, but not the owner, who
          // has to be compared here.
          const isRepeated =
            known.localOwnerId === localOwnerId &&
            known.operationType === operationType &&
            known.connectionId === connectionId &&
            known.requestFingerprint === fingerprint
          if (isRepeated) return { operation: known, resumed: true }
          const message = 'operation id was reused for a different request'
          throw new ModelConnectionError('MODEL_OPERATION_ID_REUSED', message)
        }
        // The reference and the generation are left to the defaults of the table and read as empty
        // text and 0. A compensation of null is stored as NULL, not as JSON.
        await state.run(
          `INSERT INTO model_connection_operations (operation_id, operation_type, local_owner_id, connection_id,
            expected_connection_revision, state, request_fingerprint, request_json, compensation_json, created_at,
            updated_at) VALUES (?, ?, ?, ?, ?, 'started', ?, ?, ?, ?, ?)`,
          [
            operationId,
            operationType,
            localOwnerId,
            connectionId,
            expectedConnectionRevision,
            fingerprint,
            canonicalJson(request),
            compensation && canonicalJson(compensation),
            time,
            time,
          ],
        )
        // Read back, so that the first answer has the same form as the one a repeated request
        // gets.
        return { operation: await requireOperation(state, operationId, localOwnerId), resumed: false }
      })
    },

    async transition({ credentialRef, credentialGeneration, request, compensation, result, lastErrorCode, ...step }) {
      const localOwnerId = required(step.localOwnerId, 'local owner id')
      const operationId = required(step.operationId, 'operation id')
      const time = now().toISOString()
      const isFinal = FINAL_STATES.some((state) => state === step.state)
      // A column with the value undefined is dropped, one with null is written. A step with state
      // "completed" and lastErrorCode "" therefore sets state, last_error_code, updated_at and
      // completed_at, and nothing else. The names come from this literal and the values are bound,
      // so no text of a caller enters the SQL.
      const columns = Object.entries({
        state: step.state,
        credential_ref: credentialRef === null ? '' : credentialRef,
        credential_generation: credentialGeneration,
        request_json: request && canonicalJson(request),
        compensation_json: compensation && canonicalJson(compensation),
        result_json: result && canonicalJson(result),
        last_error_code: lastErrorCode === '' ? null : lastErrorCode,
        updated_at: time,
        completed_at: isFinal ? time : null,
      }).filter(([, value]) => value !== undefined)

      return withTransaction(async (state) => {
        // The update below filters by id alone, so this check is what keeps an owner from changing
        // the operation of another.
        await requireOperation(state, operationId, localOwnerId)
        await state.run(
          `UPDATE model_connection_operations SET ${columns.map(([name]) => `${name} = ?`).join(', ')}
            WHERE operation_id = ?`,
          [...columns.map(([, value]) => value), operationId],
        )
        return requireOperation(state, operationId, localOwnerId)
      })
    },

    async get({ localOwnerId, operationId }) {
      const operation = await findOperation(await openStateDb(), required(operationId, 'operation id'))
      // An empty owner id throws even if no operation was found, because the right side is
      // evaluated in either case.
      return operation?.localOwnerId === required(localOwnerId, 'local owner id') ? operation : null
    },

    async listRecoverable({ localOwnerId }) {
      const state = await openStateDb()
      // ISO times sort as text. For operations begun in the same millisecond the rowid decides,
      // which follows the order of insertion.
      const rows = await state.all(
        `SELECT * FROM model_connection_operations
          WHERE local_owner_id = ? AND state IN (${ACTIVE_STATES.map(() => '?').join(', ')})
          ORDER BY created_at, rowid`,
        [required(localOwnerId, 'local owner id'), ...ACTIVE_STATES],
      )
      return rows.map(operationOf)
    },

    requestFingerprint,
  }
}

/**
 * The name of the row that holds the key. Under another name a new key would be made, and earlier
 * fingerprints would match no more.
 */
const KEY_NAME = 'request-fingerprint-hmac-v1'

/**
 * IF NOT EXISTS lets this run on a database that has the tables already. It doesn't alter them, so
 * a column added here would not reach an existing table.
 */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS model_connection_operation_meta (
    key TEXT PRIMARY KEY,
    encrypted_value TEXT NOT NULL,
    created_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS model_connection_operations (
    operation_id TEXT PRIMARY KEY,
    operation_type TEXT NOT NULL,
    local_owner_id TEXT NOT NULL,
    connection_id TEXT NOT NULL,
    credential_ref TEXT,
    credential_generation INTEGER NOT NULL DEFAULT 0,
    expected_connection_revision INTEGER,
    state TEXT NOT NULL,
    request_fingerprint TEXT NOT NULL,
    request_json TEXT NOT NULL,
    compensation_json TEXT,
    result_json TEXT,
    last_error_code TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    completed_at TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_model_connection_operations_owner_state
    ON model_connection_operations (local_owner_id, state, updated_at);
`

/**
 * Empty text if there is no such row, which loadKey takes as the sign to make a key.
 */
async function readStoredKey(state: SqlState): Promise<string> {
  const query = 'SELECT encrypted_value FROM model_connection_operation_meta WHERE key = ?'
  return text((await state.get(query, [KEY_NAME]))?.encrypted_value)
}

/**
 * Doesn't look at the owner; the callers must.
 */
async function findOperation(state: SqlState, operationId: string): Promise<ModelConnectionOperation | null> {
  const row = await state.get('SELECT * FROM model_connection_operations WHERE operation_id = ?', [operationId])
  return row ? operationOf(row) : null
}

/**
 * An operation of another owner gives the same error as a missing one.
 */
async function requireOperation(state: SqlState, operationId: string, localOwnerId: string) {
  const operation = await findOperation(state, operationId)
  if (operation?.localOwnerId !== localOwnerId) throw new Error('model connection operation was not found')
  return operation
}

/**
 * The expected revision is tested for null first, because Number(null) is 0 and would turn "no
 * expectation" into "expects no connection". Empty texts become null where the type allows it.
 */
function operationOf(row: SqlRow): ModelConnectionOperation {
  const { expected_connection_revision: expectedRevision, completed_at: completedAt } = row
  return {
    operationId: text(row.operation_id),
    operationType: text(row.operation_type),
    localOwnerId: text(row.local_owner_id),
    connectionId: text(row.connection_id),
    credentialRef: currentCredentialRef(text(row.credential_ref)),
    credentialGeneration: Number(row.credential_generation),
    expectedConnectionRevision: expectedRevision === null ? null : Number(expectedRevision),
    state: text(row.state),
    requestFingerprint: text(row.request_fingerprint),
    request: parsedJson(row.request_json) ?? {},
    compensation: parsedJson(row.compensation_json),
    result: parsedJson(row.result_json),
    lastErrorCode: text(row.last_error_code) || null,
    createdAt: text(row.created_at),
    updatedAt: text(row.updated_at),
    completedAt: text(completedAt) || null,
  }
}

/** References in it are read in today's form. */
function parsedJson(json: unknown): JsonObject | null {
  try {
    // The function sees the members at every depth, so references nested in a request or a result
    // are translated too.
    return JSON.parse(text(json), (key, value: unknown) => {
      // A null reference becomes empty text. Values that are neither null nor text are left alone.
      if (key !== 'credential_ref' || (value !== null && typeof value !== 'string')) return value
      return currentCredentialRef(value ?? '')
    }) as JsonObject | null
  } catch {
    // A column that is NULL ends here as well, since its empty text is no JSON.
    return null
  }
}

/**
 * Spaces around an id are cut off and blanks alone count as missing. The trimmed form is what gets
 * stored and compared, so " one " and "one" name the same operation.
 */
function required(value: string, name: string): string {
  const trimmed = text(value)
  if (!trimmed) throw new Error(`model connection operation requires ${name}`)
  return trimmed
}
