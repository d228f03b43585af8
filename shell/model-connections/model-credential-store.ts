/**
 * The vault of earlier versions: keys in the state database, encrypted by the system's secure storage. Today it is only
 * where keys come from that move into the device's vault.
 */
import { randomUUID } from 'node:crypto'
import type { SqlParameter, SqlState } from '@quillstead/desktop-host-storage/sql-state'
import type { ModelSecretKind } from '@quillstead/types/model-connections'
import { text } from '../environment/shared-helpers.ts'
import { createQuillsteadStateDbAccess } from '../state/quillstead-state-db.ts'
import { createCredentialRef, CREDENTIAL_REF_PREFIX } from './credential-refs.ts'
import { ModelConnectionError } from './model-connection-error.ts'
import {
  CREDENTIAL_TABLES,
  type ImportedMetadata,
  importedMetadata,
  initializeCredentialTables,
  missingCredential,
  type StoredCredential,
  storedCredential,
  unreadableCredential,
} from './model-credential-tables.ts'
import type {
  CredentialReport,
  LocalOwner,
  ModelCredentialMetadata,
  ModelCredentialVault,
  ResolvedCredential,
  ResolveRequest,
} from './model-credential-vault.ts'
import { decryptFromStorage, encryptForStorage, type StoreCryptography } from './stored-ciphertext.ts'

export interface LegacyCredentialStore extends ModelCredentialVault {
  /** `leaseTtlMs` is held to between 5 seconds and 5 minutes. */
  resolve(request: ResolveRequest & { leaseTtlMs?: number }): Promise<ResolvedCredential>
  /**
   * Moves the owner's keys into the device's vault. A key leaves only once the device has it; those that can't be
   * decrypted stay, and are answered.
   */
  migrateToNative(request: LocalOwner & CredentialImporter): Promise<{ blocked: ModelCredentialMetadata[] }>
}

/** The device's side of the move. */
export interface CredentialImporter {
  /**
   * The secret is null for a revoked key and for one that has no value yet. A rejection ends the
   * move before the key is deleted.
   */
  importCredential(credential: { metadata: ImportedMetadata; secret: string | null }): Promise<unknown>
  /** Whether the device has this generation of the key, though its acknowledgement may have been lost. */
  checkImport(credential: { credentialRef: string; sourceGeneration: number }): Promise<boolean>
}

/**
 * The clock can be replaced; row times, lease times and expiries are all taken from it.
 */
export interface CredentialStoreOptions extends StoreCryptography {
  stateDbPath(): string
  now?: () => number
}

const KINDS: readonly ModelSecretKind[] = ['api_key', 'bearer_token', 'oauth_bundle']
const PURPOSES: readonly ResolveRequest['purpose'][] = ['inference', 'validation', 'oauth_refresh']
const OUTCOMES: readonly CredentialReport['outcome'][] = [
  'accepted',
  'auth_rejected',
  'rate_limited',
  'resolution_failed',
]

/** What a provider's answer makes of a key. */
const VERDICTS: Partial<Record<CredentialReport['outcome'], readonly [before: string, after: string]>> = {
  auth_rejected: ['active', 'invalid'],
  accepted: ['invalid', 'active'],
}

/**
 * Bounds for the lease time a caller may ask for. A value outside them is moved to the nearer
 * bound, not refused.
 */
const MIN_LEASE_MS = 5000
const MAX_LEASE_MS = 300_000
/**
 * 131,072 bytes, measured on the JSON text before it is encrypted.
 */
const MAX_BUNDLE_BYTES = 128 * 1024

export function createModelCredentialStore({
  stateDbPath,
  now = Date.now,
  ...cryptography
}: CredentialStoreOptions): LegacyCredentialStore {
  // Checked on creation, so that a missing function shows here and not when the first key is
  // stored or read.
  if (typeof cryptography.encryptString !== 'function' || typeof cryptography.decryptString !== 'function') {
    throw new TypeError('model credential store requires encrypt/decrypt functions')
  }
  const { openStateDb, withTransaction } = createQuillsteadStateDbAccess({
    stateDbPath,
    initializeKey: 'model-credentials',
    ownedTables: CREDENTIAL_TABLES,
    initialize: initializeCredentialTables,
  })
  const isoTime = (ms = now()) => new Date(ms).toISOString()

  return {
    // Opening the database also sets up the tables, so a conflict between old and new reference
    // names is thrown here, before a key is asked for.
    async prepare() {
      await openStateDb()
    },

    async status({ localOwnerId, credentialRef }) {
      // The owner is part of the search. A key of someone else gives the same answer as one that
      // doesn't exist.
      const row = await find(await openStateDb(), ownerOf(localOwnerId), requiredText(credentialRef, 'credential ref'))
      return row?.metadata ?? missingCredential(credentialRef)
    },
    async list({ localOwnerId }) {
      const state = await openStateDb()
      const rows = await state.all(
        'SELECT * FROM model_credentials WHERE local_owner_id = ? ORDER BY updated_at DESC',
        [ownerOf(localOwnerId)],
      )
      return rows.map((row) => storedCredential(row).metadata)
    },

    async stage({ localOwnerId, secret, credentialRef, secretKind = 'api_key' }) {
      const owner = ownerOf(localOwnerId)
      const value = requiredText(secret, 'secret')
      const ref = refOrNew(credentialRef)
      const kind = knownWord(KINDS, secretKind)
      if (!kind) throw new Error('model credential secret kind is unsupported')
      // The input is checked and the value encrypted before the database is touched. If either
      // fails, the earlier value and its generation stay as they were.
      const staged = await put(owner, ref, kind, encryptForStorage(value, cryptography))
      const { generation, status, configured, updatedAt } = staged
      return { credentialRef: ref, generation, status, configured, updatedAt, secretKind: kind }
    },
    async reserve({ localOwnerId, credentialRef, secretKind = 'oauth_bundle' }) {
      const owner = ownerOf(localOwnerId)
      const ref = refOrNew(credentialRef)
      // A reserved credential is a staged row without a value. It can't be resolved until
      // updateOAuth fills it, which takes a new one from generation 1 to 2, so activation must
      // then name 2.
      if (secretKind.trim() !== 'oauth_bundle') throw new Error('only OAuth bundles may reserve an empty credential')
      return put(owner, ref, 'oauth_bundle', null)
    },

    async activate(request) {
      // Activation works once for each staged value. A second call finds the status already
      // changed and is refused, as is a call with an older generation.
      const active = await settle(request, 'active')
      return active ?? refuse('MODEL_CREDENTIAL_REVISION_CONFLICT', 'staged model credential changed before activation')
    },
    async markInvalid(request) {
      const invalid = await settle(request, 'invalid')
      return (
        invalid ??
        refuse('MODEL_CREDENTIAL_REVISION_CONFLICT', 'staged model credential changed before validation completed')
      )
    },

    async revoke({ localOwnerId, credentialRef }) {
      const at = isoTime()
      // The secret is erased, but the row stays to tell that the key was revoked. The raised
      // generation makes reports on earlier leases miss it, and a move that is under way won't
      // delete it. Revoking again raises the generation again.
      const revoked = await change(
        `UPDATE model_credentials
          SET encrypted_value = NULL, status = 'revoked', generation = generation + 1, updated_at = ?, revoked_at = ?
          WHERE local_owner_id = ? AND credential_ref = ? RETURNING *`,
        [at, at, ownerOf(localOwnerId), requiredText(credentialRef, 'credential ref')],
      )
      return revoked ?? missingCredential(credentialRef)
    },

    async updateOAuth({ localOwnerId, credentialRef, expectedGeneration, bundle }) {
      const owner = ownerOf(localOwnerId)
      const ref = requiredText(credentialRef, 'credential ref')
      // Checked and encrypted before the transaction begins, so a bad bundle never opens one and
      // the others don't wait for the encryption.
      const encrypted = encryptForStorage(bundleText(bundle), cryptography)
      // Reading, comparing and writing share one transaction. Otherwise two refreshes that both
      // expect generation 2 could pass the check, and the later would overwrite the tokens of the
      // earlier.
      return withTransaction(async (state) => {
        const row = await find(state, owner, ref)
        // A reference that isn't found ends here too, with the same code as a key of another kind.
        if (row?.metadata.secretKind !== 'oauth_bundle') {
          return refuse('MODEL_CREDENTIAL_KIND_MISMATCH', 'credential is not an OAuth bundle')
        }
        const { generation } = row.metadata
        if (expectedGeneration !== generation) {
          return refuse('MODEL_CREDENTIAL_REVISION_CONFLICT', 'OAuth credential generation changed')
        }
        if (!isResolvable(row)) return refuse('MODEL_CREDENTIAL_REVOKED', 'OAuth credential cannot be updated')
        const updatedAt = isoTime()
        // The status isn't touched: a staged bundle stays staged under its new generation and
        // still has to be activated.
        await state.run(
          'UPDATE model_credentials SET encrypted_value = ?, generation = ?, updated_at = ? WHERE credential_ref = ?',
          [encrypted, generation + 1, updatedAt, ref],
        )
        return { ...row.metadata, generation: generation + 1, updatedAt }
      })
    },

    async resolve({
      localOwnerId,
      credentialRef,
      connectionId = '',
      purpose: wanted,
      expectedGeneration,
      leaseTtlMs = 60_000,
    }) {
      const owner = ownerOf(localOwnerId)
      const ref = requiredText(credentialRef, 'credential ref')
      const purpose = knownWord(PURPOSES, requiredText(wanted, 'purpose'))
      // An unknown purpose is refused before the database is opened.
      if (!purpose) return refuse('MODEL_CREDENTIAL_PURPOSE_FORBIDDEN', 'unsupported model credential purpose')
      return withTransaction(async (state) => {
        const row = await find(state, owner, ref)
        // The provider of a refused one may have thought better of it.
        const isTested = purpose === 'validation' && row?.metadata.status === 'invalid'
        // A row without a value is refused whatever its status. An invalid key passes only for
        // validation, whose report can make it active again.
        if (!row?.encryptedValue || !(isResolvable(row) || isTested)) {
          const isRevoked = row?.metadata.status === 'revoked'
          return refuse(
            isRevoked ? 'MODEL_CREDENTIAL_REVOKED' : 'MODEL_CREDENTIAL_REQUIRED',
            'model credential is unavailable',
          )
        }
        const { generation, secretKind, status } = row.metadata
        // Leaving out the expected generation accepts the current one, whichever it is.
        if (expectedGeneration !== undefined && expectedGeneration !== generation) {
          return refuse('MODEL_CREDENTIAL_REVISION_CONFLICT', 'model credential generation changed')
        }
        // A staged key may be validated or refreshed, but serves inference only once it has been
        // activated.
        if (status === 'staged' && purpose === 'inference') {
          return refuse('MODEL_CREDENTIAL_PENDING', 'staged model credential is limited to validation')
        }
        // Decrypted before the lease is written, so a value that can't be read leaves no lease
        // behind.
        const value = decryptFromStorage(row.encryptedValue, cryptography)
        const leaseId = `lease_${randomUUID()}`
        // The clock is read once for both ends of the lease. Issued at 0 with 1000 asked for, it
        // expires at 5000; with 600,000, at 300,000.
        const issuedAt = now()
        const expiresAt = isoTime(issuedAt + Math.min(Math.max(leaseTtlMs, MIN_LEASE_MS), MAX_LEASE_MS))
        await state.run(
          `INSERT INTO model_credential_leases
            (lease_id, credential_ref, local_owner_id, connection_id, purpose, generation, issued_at, expires_at)
            VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
          [leaseId, ref, owner, connectionId.trim(), purpose, generation, isoTime(issuedAt), expiresAt],
        )
        return { value, secretKind, generation, leaseId, expiresAt }
      })
    },

    async reportResult({ localOwnerId, leaseId, outcome: told, errorCode = null }) {
      const owner = ownerOf(localOwnerId)
      const id = requiredText(leaseId, 'lease id')
      const outcome = knownWord(OUTCOMES, requiredText(told, 'outcome'))
      if (!outcome) return refuse('MODEL_CREDENTIAL_OUTCOME_INVALID', 'unsupported model credential outcome')
      return withTransaction(async (state) => {
        // Only the first report on a lease counts. A repeated one, an unknown lease or one of
        // another owner matches no row, answers false and leaves the key alone.
        const [lease] = await state.all(
          `UPDATE model_credential_leases SET reported_at = ?, outcome = ?, error_code = ?
            WHERE lease_id = ? AND local_owner_id = ? AND reported_at IS NULL RETURNING credential_ref, generation`,
          [isoTime(), outcome, errorCode, id, owner],
        )
        // Outcomes without a verdict, 'rate_limited' and 'resolution_failed', are recorded on the
        // lease but leave the key as it is.
        const [before, after] = VERDICTS[outcome] ?? []
        if (lease && before && after) {
          // A key that has been replaced since is not the one that was asked about.
          await state.run(
            `UPDATE model_credentials SET status = ?, updated_at = ?
              WHERE credential_ref = ? AND generation = ? AND status = ?`,
            [after, isoTime(), lease.credential_ref, lease.generation, before],
          )
        }
        // Tells whether the lease took the report, not whether a key changed: a lease on
        // generation 3 answers true although its key is at 4 by now.
        return { reported: lease !== undefined }
      })
    },

    async migrateToNative({ localOwnerId, importCredential, checkImport }) {
      const owner = ownerOf(localOwnerId)
      const state = await openStateDb()
      const blocked: ModelCredentialMetadata[] = []
      // Only the references are read up front. Each key is loaded when its turn comes, since the
      // device may take long over those before it.
      const refs = await state.all(
        'SELECT credential_ref FROM model_credentials WHERE local_owner_id = ? ORDER BY credential_ref',
        [owner],
      )
      for (const { credential_ref: ref } of refs) {
        const row = await find(state, owner, String(ref))
        // The key was removed after the list was read.
        if (!row) continue
        const { credentialRef, generation } = row.metadata
        // The device is asked outside of any transaction: every owner of the database would wait for it.
        if (!(await checkImport({ credentialRef, sourceGeneration: generation }))) {
          // Decrypted only if the device lacks the key. One that it has can be deleted here even
          // when its value can no longer be read.
          const secret = readableSecret(row)
          if (secret === undefined) {
            blocked.push(unreadableCredential(row))
            continue
          }
          // A rejection ends the whole run. Keys before this one are already gone from here, while
          // this one and those after it wait for the next run.
          await importCredential({ metadata: importedMetadata(row), secret })
        }
        // Its leases go with it. If it has changed meanwhile, the next run takes it along.
        await state.run('DELETE FROM model_credentials WHERE credential_ref = ? AND generation = ?', [ref, generation])
      }
      return { blocked }
    },
  }

  /** A new value makes a staged credential of whatever it was before. */
  async function put(
    owner: string,
    ref: string,
    kind: ModelSecretKind,
    encrypted: string | null,
  ): Promise<ModelCredentialMetadata> {
    const at = isoTime()
    // One statement inserts or replaces, so calls at the same time can't read the same generation
    // and both add one to it. An invalid key at generation 3 comes back staged at 4, no longer
    // revoked, with its first creation time kept.
    const stored = await change(
      `INSERT INTO model_credentials
          (credential_ref, local_owner_id, encrypted_value, secret_kind, status, generation, created_at, updated_at)
        VALUES (?, ?, ?, ?, 'staged', 1, ?, ?)
        ON CONFLICT (credential_ref) DO UPDATE SET encrypted_value = excluded.encrypted_value,
          secret_kind = excluded.secret_kind, status = 'staged', generation = generation + 1,
          updated_at = excluded.updated_at, revoked_at = NULL
          WHERE local_owner_id = excluded.local_owner_id
        RETURNING *`,
      [ref, owner, encrypted, kind, at, at],
    )
    // No row comes back only when the reference exists under another owner, because the update's
    // condition then fails.
    return stored ?? refuse('MODEL_CREDENTIAL_OWNER_MISMATCH', 'model credential belongs to another local owner')
  }

  // Changes a key only while it is staged at exactly this generation. If a newer value was staged
  // during the check of generation 1, the verdict on 1 misses generation 2 and the caller gets
  // undefined.
  async function settle(
    { localOwnerId, credentialRef, generation }: LocalOwner & { credentialRef: string; generation: number },
    status: 'active' | 'invalid',
  ): Promise<ModelCredentialMetadata | undefined> {
    return change(
      `UPDATE model_credentials SET status = ?, updated_at = ?
        WHERE local_owner_id = ? AND credential_ref = ? AND generation = ? AND status = 'staged' RETURNING *`,
      [status, isoTime(), ownerOf(localOwnerId), requiredText(credentialRef, 'credential ref'), generation],
    )
  }

  /** One statement that changes one credential, or none. */
  async function change(sql: string, params: SqlParameter[]): Promise<ModelCredentialMetadata | undefined> {
    const state = await openStateDb()
    // The statements given here end in RETURNING, so the changed row comes back with the write and
    // needs no second read.
    const [row] = await state.all(sql, params)
    return row && storedCredential(row).metadata
  }

  /** Null when there is nothing to decrypt, undefined when it can't be. */
  function readableSecret({ metadata, encryptedValue }: StoredCredential): string | null | undefined {
    // A null lets the move go on without a secret, so a revoked or merely reserved key is carried
    // over, not blocked.
    if (metadata.status === 'revoked' || !encryptedValue) return null
    try {
      // Whatever decryption throws counts as unreadable, even if it would pass later. The key
      // stays in the database, and the next run tries it again.
      return decryptFromStorage(encryptedValue, cryptography)
    } catch {
      return undefined
    }
  }
}

/**
 * Takes the connection from its caller, so that inside a transaction the read belongs to it.
 */
async function find(state: SqlState, owner: string, ref: string): Promise<StoredCredential | undefined> {
  const sql = 'SELECT * FROM model_credentials WHERE credential_ref = ? AND local_owner_id = ?'
  const row = await state.get(sql, [ref, owner])
  return row && storedCredential(row)
}

/**
 * Leaves out invalid keys; resolve makes its own exception for validating them.
 */
function isResolvable({ metadata }: StoredCredential): boolean {
  return metadata.status === 'active' || metadata.status === 'staged'
}

function refOrNew(credentialRef: string | undefined): string {
  // A blank reference counts as none and gets a new one. A given one must carry the current
  // prefix, so nothing new is stored under another.
  const ref = credentialRef?.trim() || createCredentialRef()
  if (!ref.startsWith(CREDENTIAL_REF_PREFIX)) {
    throw new Error('credential ref is outside the Quillstead model credential namespace')
  }
  return ref
}

function bundleText(bundle: unknown): string {
  // Arrays are ruled out by name, since their typeof is 'object' as well.
  if (typeof bundle !== 'object' || bundle === null || Array.isArray(bundle)) {
    throw new Error('OAuth credential update requires a token bundle')
  }
  const { access_token, accessToken } = bundle as { access_token?: unknown; accessToken?: unknown }
  // Either spelling of the token will do, and the bundle is stored with the one it came with.
  if (!text(access_token) && !text(accessToken)) throw new Error('OAuth credential bundle requires access_token')
  const json = JSON.stringify(bundle)
  // Counted in bytes, not characters: 'é' takes two in UTF-8.
  if (Buffer.byteLength(json) > MAX_BUNDLE_BYTES) throw new Error('OAuth credential bundle is too large')
  return json
}

function ownerOf(localOwnerId: string): string {
  return requiredText(localOwnerId, 'local owner id')
}

function requiredText(value: unknown, what: string): string {
  // Callers go on with what text makes of the value, not with the value as given.
  const given = text(value)
  if (!given) throw new Error(`model credential store requires ${what}`)
  return given
}

function knownWord<Word extends string>(words: readonly Word[], given: string): Word | undefined {
  // Spaces around the word are ignored, but case counts. The list's own entry is returned, which
  // gives the caller the narrow type: ' inference ' becomes 'inference', and 'Inference' gives
  // undefined.
  return words.find((word) => word === given.trim())
}

/**
 * The never type lets it stand after ?? or in a return without widening the result.
 */
function refuse(code: string, message: string): never {
  throw new ModelConnectionError(code, message)
}
