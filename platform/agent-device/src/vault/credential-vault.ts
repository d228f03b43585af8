import { randomBytes, randomUUID } from 'node:crypto'
import type { ConnectionList } from '../../wire/vault-messages.ts'
import type { CredentialOutcome } from '../surroundings.ts'
import {
  type CredentialMetadata,
  type CredentialRow,
  metadataOf,
  missingCredential,
  type SecretKind,
} from './credential-metadata.ts'
import { openVaultDatabase } from './vault-database.ts'
import { VaultError } from './vault-error.ts'
import type { VaultKey } from './vault-key.ts'

export interface ResolvedCredential {
  value: string
  secretKind: SecretKind
  generation: number
  leaseId: string
  expiresAtMs: number
}

export interface ResolveRequest {
  credentialRef: string
  connectionId?: string
  purpose: string
  expectedGeneration?: number
  leaseTtlMs?: number
}

/** The keys of this device's model providers. Every change is on the disk when its call returns. */
export interface CredentialVault {
  /** Says which key seals the vault, once it has kept a value and given it back. */
  probe(): { fingerprint: string }
  status(credentialRef: string): CredentialMetadata
  /** Whether there is a value for whoever names this credential, perhaps one that its provider refuses. */
  hasKey(credentialRef: string): boolean
  list(): CredentialMetadata[]
  /** Keeps a key until it is known whether it works. */
  stage(request: { credentialRef?: string; secret: string; secretKind?: string }): CredentialMetadata
  /** A place for a bundle that comes later. */
  reserve(request: { credentialRef?: string; secretKind?: string }): CredentialMetadata
  activate(credentialRef: string, generation: number): CredentialMetadata
  markInvalid(credentialRef: string, generation: number): CredentialMetadata
  /** Whoever still names the credential for a model gets the one that has replaced it, if any has. */
  revoke(credentialRef: string, replacedBy?: string): CredentialMetadata
  updateOAuth(request: { credentialRef: string; expectedGeneration: number; bundle: unknown }): CredentialMetadata
  resolve(request: ResolveRequest): ResolvedCredential
  reportResult(request: { leaseId: string; outcome: string; errorCode?: string | null }): { reported: boolean }
  /** Takes a credential over from where earlier versions kept it. The receipt of that stays for good. */
  importLegacy(metadata: CredentialMetadata, secret: string | null): void
  /** Whether the credential was taken over at this generation of its former place. */
  importStatus(credentialRef: string, sourceGeneration: number): boolean
  /** Takes the place of the list that was told before. */
  keepConnections(list: ConnectionList): void
  connections(): ConnectionList | null
  /** See `VaultDatabase`. */
  isReplaced(): boolean
  close(): void
}

export const CREDENTIAL_REF_PREFIX = 'quillstead-secure://model-credentials/'

const KINDS: readonly string[] = ['api_key', 'bearer_token', 'oauth_bundle'] satisfies SecretKind[]
const PURPOSES: readonly string[] = ['inference', 'validation', 'oauth_refresh']
const OUTCOMES: readonly string[] = [
  'accepted',
  'auth_rejected',
  'rate_limited',
  'resolution_failed',
] satisfies CredentialOutcome[]

/** What a provider's answer makes of a key. */
const VERDICTS: Readonly<Record<string, readonly [before: string, after: string] | undefined>> = {
  auth_rejected: ['active', 'invalid'],
  accepted: ['invalid', 'active'],
}

const MAX_BUNDLE_BYTES = 128 * 1024

export function openCredentialVault(stateFolder: string, now: () => number = Date.now): CredentialVault {
  const { key, store, isReplaced, close } = openVaultDatabase(stateFolder, now)
  const { run, transaction } = store
  const find = (ref: string) => store.first<CredentialRow>('SELECT * FROM credential WHERE ref = ?', ref)

  function status(credentialRef: string): CredentialMetadata {
    const row = find(requiredText(credentialRef, 'credential ref'))
    return row ? metadataOf(row) : missingCredential(credentialRef)
  }

  /** Runs that wait, or are repeated, name the credential that they began with. */
  function successorOf(row: CredentialRow | undefined): CredentialRow | undefined {
    const seen = new Set<string>()
    let latest = row
    while (latest?.status === 'revoked' && !seen.has(latest.ref)) {
      seen.add(latest.ref)
      const next = store.first<{ ref: string }>('SELECT replaced_by AS ref FROM replacement WHERE ref = ?', latest.ref)
      latest = (next && find(next.ref)) ?? latest
    }
    return latest
  }

  /** A new value makes a staged credential of whatever it was before. */
  function put(credentialRef: string | undefined, kind: SecretKind, secret: string | null): CredentialMetadata {
    const ref = credentialRef?.trim() || `${CREDENTIAL_REF_PREFIX}cred_${randomBytes(18).toString('base64url')}`
    if (!ref.startsWith(CREDENTIAL_REF_PREFIX)) {
      throw invalid('credential ref is outside the Quillstead model credential namespace')
    }
    run(
      `INSERT INTO credential VALUES (?, ?, ?, 'staged', 1, ?, ?, NULL)
        ON CONFLICT (ref) DO UPDATE SET sealed = excluded.sealed, kind = excluded.kind, status = 'staged',
          generation = generation + 1, updated_at = excluded.updated_at, revoked_at = NULL`,
      ref,
      secret === null ? null : key.seal(ref, secret),
      kind,
      now(),
      now(),
    )
    return status(ref)
  }

  function settle(credentialRef: string, generation: number, outcome: 'active' | 'invalid', conflict: string) {
    const changed = run(
      "UPDATE credential SET status = ?, updated_at = ? WHERE ref = ? AND generation = ? AND status = 'staged'",
      outcome,
      now(),
      requiredText(credentialRef, 'credential ref'),
      generation,
    )
    if (changed === 0) throw new VaultError('MODEL_CREDENTIAL_REVISION_CONFLICT', conflict)
    return status(credentialRef)
  }

  return {
    hasKey(credentialRef) {
      const row = successorOf(find(credentialRef))
      return row !== undefined && row.status !== 'revoked'
    },

    probe() {
      const value = randomUUID()
      run('INSERT OR REPLACE INTO probe VALUES (1, ?)', key.seal('probe', value))
      const kept = store.first<{ sealed: Uint8Array }>('SELECT sealed FROM probe')
      if (!kept || key.open('probe', kept.sealed) !== value) throw new Error('The vault keeps nothing')
      return { fingerprint: key.fingerprint }
    },

    status,
    list: () => store.all<CredentialRow>('SELECT * FROM credential ORDER BY updated_at DESC').map(metadataOf),

    stage({ credentialRef, secret, secretKind = 'api_key' }) {
      const kind = secretKind.trim()
      if (!isKind(kind)) throw invalid('model credential secret kind is unsupported')
      return put(credentialRef, kind, requiredText(secret, 'secret'))
    },
    reserve({ credentialRef, secretKind = 'oauth_bundle' }) {
      if (secretKind.trim() !== 'oauth_bundle') throw invalid('only OAuth bundles may reserve an empty credential')
      return put(credentialRef, 'oauth_bundle', null)
    },
    activate: (credentialRef, generation) =>
      settle(credentialRef, generation, 'active', 'staged model credential changed before activation'),
    markInvalid: (credentialRef, generation) =>
      settle(credentialRef, generation, 'invalid', 'staged model credential changed before validation completed'),

    revoke(credentialRef, replacedBy) {
      const ref = requiredText(credentialRef, 'credential ref')
      return transaction(() => {
        run(
          `UPDATE credential
            SET sealed = NULL, status = 'revoked', generation = generation + 1, updated_at = ?, revoked_at = ?
            WHERE ref = ?`,
          now(),
          now(),
          ref,
        )
        if (replacedBy === undefined) run('DELETE FROM replacement WHERE ref = ?', ref)
        else run('INSERT OR REPLACE INTO replacement VALUES (?, ?)', ref, requiredText(replacedBy, 'replacement'))
        return status(ref)
      })
    },

    updateOAuth({ credentialRef, expectedGeneration, bundle }) {
      const text = bundleText(bundle)
      return transaction(() => {
        const row = find(requiredText(credentialRef, 'credential ref'))
        if (row?.kind !== 'oauth_bundle') {
          throw new VaultError('MODEL_CREDENTIAL_KIND_MISMATCH', 'credential is not an OAuth bundle')
        }
        if (row.generation !== expectedGeneration) {
          throw new VaultError('MODEL_CREDENTIAL_REVISION_CONFLICT', 'OAuth credential generation changed')
        }
        if (!isResolvable(row)) throw new VaultError('MODEL_CREDENTIAL_REVOKED', 'OAuth credential cannot be updated')
        run(
          'UPDATE credential SET sealed = ?, generation = generation + 1, updated_at = ? WHERE ref = ?',
          key.seal(row.ref, text),
          now(),
          row.ref,
        )
        return status(row.ref)
      })
    },

    resolve({ credentialRef, connectionId = '', purpose, expectedGeneration, leaseTtlMs = 60_000 }) {
      if (!PURPOSES.includes(requiredText(purpose, 'purpose'))) {
        throw new VaultError('MODEL_CREDENTIAL_PURPOSE_FORBIDDEN', 'unsupported model credential purpose')
      }
      return transaction(() => {
        const named = find(requiredText(credentialRef, 'credential ref'))
        const row = purpose.trim() === 'inference' ? successorOf(named) : named
        const isInvalid = row?.status === 'invalid'
        // Its provider may have thought better of it.
        const isWanted = row && (isResolvable(row) || (isInvalid && purpose.trim() === 'validation'))
        if (!row?.sealed || !isWanted) throw unavailable(row)
        if (expectedGeneration !== undefined && expectedGeneration !== row.generation) {
          throw new VaultError('MODEL_CREDENTIAL_REVISION_CONFLICT', 'model credential generation changed')
        }
        if (row.status === 'staged' && purpose.trim() === 'inference') {
          throw new VaultError('MODEL_CREDENTIAL_PENDING', 'staged model credential is limited to validation')
        }
        const value = openOrNull(key, row.ref, row.sealed)
        if (value === null) throw unavailable(row)
        const leaseId = `lease_${randomUUID()}`
        const expiresAtMs = now() + Math.min(Math.max(leaseTtlMs, 5000), 300_000)
        run(
          'INSERT INTO lease VALUES (?, ?, ?, ?, ?, ?, ?, NULL, NULL, NULL)',
          leaseId,
          row.ref,
          connectionId.trim(),
          purpose.trim(),
          row.generation,
          now(),
          expiresAtMs,
        )
        return { value, secretKind: row.kind, generation: row.generation, leaseId, expiresAtMs }
      })
    },

    reportResult({ leaseId, outcome, errorCode = null }) {
      const id = requiredText(leaseId, 'lease id')
      if (!OUTCOMES.includes(requiredText(outcome, 'outcome'))) {
        throw new VaultError('MODEL_CREDENTIAL_OUTCOME_INVALID', 'unsupported model credential outcome')
      }
      return transaction(() => {
        const reported = run(
          'UPDATE lease SET reported_at = ?, outcome = ?, error_code = ? WHERE id = ? AND reported_at IS NULL',
          now(),
          outcome.trim(),
          errorCode,
          id,
        )
        const [before, after] = VERDICTS[outcome.trim()] ?? []
        if (reported > 0 && before && after) {
          // A key that has been replaced since is not the one that was asked about.
          run(
            `UPDATE credential SET status = ?, updated_at = ? FROM lease
              WHERE lease.id = ? AND credential.ref = lease.ref AND credential.generation = lease.generation
                AND status = ?`,
            after,
            now(),
            id,
            before,
          )
        }
        return { reported: reported > 0 }
      })
    },

    importLegacy({ credentialRef, status: state, generation, secretKind = 'api_key', ...times }, secret) {
      transaction(() => {
        // What the device has already may have been changed since, so it stays.
        run(
          'INSERT INTO credential VALUES (?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING',
          credentialRef,
          secret === null ? null : key.seal(credentialRef, secret),
          secretKind,
          state,
          generation,
          times.createdAtMs,
          times.updatedAtMs,
          times.revokedAtMs,
        )
        run('INSERT INTO import_receipt VALUES (?, ?) ON CONFLICT DO NOTHING', credentialRef, generation)
      })
    },
    importStatus(credentialRef, sourceGeneration) {
      const receipt = 'SELECT 1 FROM import_receipt WHERE ref = ? AND source_generation = ?'
      return store.first(receipt, credentialRef, sourceGeneration) !== undefined
    },

    keepConnections(list) {
      run('INSERT OR REPLACE INTO connection_list VALUES (1, ?)', JSON.stringify(list))
    },
    connections() {
      const kept = store.first<{ list: string }>('SELECT list FROM connection_list')
      return kept ? (JSON.parse(kept.list) as ConnectionList) : null
    },

    isReplaced,
    close,
  }
}

function isKind(kind: string): kind is SecretKind {
  return KINDS.includes(kind)
}

function isResolvable({ status }: CredentialRow): boolean {
  return status === 'active' || status === 'staged'
}

function unavailable(row: CredentialRow | undefined): VaultError {
  const code = row?.status === 'revoked' ? 'MODEL_CREDENTIAL_REVOKED' : 'MODEL_CREDENTIAL_REQUIRED'
  return new VaultError(code, 'model credential is unavailable', row?.status)
}

/** A credential that another key has sealed is lost: its user has to enter it again. */
function openOrNull(key: VaultKey, name: string, sealed: Uint8Array): string | null {
  try {
    return key.open(name, sealed)
  } catch {
    return null
  }
}

function bundleText(bundle: unknown): string {
  if (typeof bundle !== 'object' || bundle === null || Array.isArray(bundle)) {
    throw invalid('OAuth credential update requires a token bundle')
  }
  const { access_token, accessToken }: { access_token?: unknown; accessToken?: unknown } = bundle
  const token = [access_token, accessToken].find((value) => typeof value === 'string' && value.trim() !== '')
  if (token === undefined) throw invalid('OAuth credential bundle requires access_token')
  const text = JSON.stringify(bundle)
  if (Buffer.byteLength(text) > MAX_BUNDLE_BYTES) throw invalid('OAuth credential bundle is too large')
  return text
}

function requiredText(value: unknown, name: string): string {
  const text = typeof value === 'string' ? value.trim() : ''
  if (!text) throw invalid(`model credential store requires ${name}`)
  return text
}

function invalid(message: string): VaultError {
  return new VaultError('MODEL_CREDENTIAL_INVALID_REQUEST', message)
}
