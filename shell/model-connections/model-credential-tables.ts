import type { SqlRow, SqlState } from '@quillstead/desktop-host-storage/sql-state'
import type { ModelCredentialStatus, ModelSecretKind } from '@quillstead/types/model-connections'
import { currentCredentialRef, LEGACY_CREDENTIAL_REF_PREFIX } from './credential-refs.ts'
import { ModelConnectionError } from './model-connection-error.ts'
import type { ModelCredentialMetadata } from './model-credential-vault.ts'

export const CREDENTIAL_TABLES = ['model_credentials', 'model_credential_leases']

export interface StoredCredential {
  metadata: ModelCredentialMetadata & { secretKind: ModelSecretKind }
  /** Null for one that is only reserved, or revoked. */
  encryptedValue: string | null
}

export function storedCredential(row: SqlRow): StoredCredential {
  const status = String(row.status) as ModelCredentialStatus
  return {
    metadata: {
      credentialRef: String(row.credential_ref),
      configured: status === 'active',
      status,
      generation: Number(row.generation),
      secretKind: (row.secret_kind || 'api_key') as ModelSecretKind,
      createdAt: String(row.created_at),
      updatedAt: String(row.updated_at),
      revokedAt: row.revoked_at ? String(row.revoked_at) : null,
    },
    encryptedValue: row.encrypted_value ? String(row.encrypted_value) : null,
  }
}

export function missingCredential(credentialRef: string): ModelCredentialMetadata {
  return {
    credentialRef,
    configured: false,
    status: 'missing',
    generation: 0,
    createdAt: '',
    updatedAt: '',
    revokedAt: null,
  }
}

/** Neither the encrypted value nor what the secure storage said of it goes out. */
export function unreadableCredential({ metadata }: StoredCredential): ModelCredentialMetadata {
  return { ...metadata, configured: false, status: 'unreadable', diagnosticCode: LEGACY_DECRYPTION_FAILED_CODE }
}

export const LEGACY_DECRYPTION_FAILED_CODE = 'MODEL_CREDENTIAL_LEGACY_DECRYPTION_FAILED'

/** As the device's vault takes it over. */
export type ImportedMetadata = ReturnType<typeof importedMetadata>

export function importedMetadata({ metadata }: StoredCredential) {
  const { createdAt, updatedAt, revokedAt, ...told } = metadata
  const milliseconds = (time: string) => Date.parse(time) || 0
  return {
    ...told,
    createdAtMs: milliseconds(createdAt),
    updatedAtMs: milliseconds(updatedAt),
    revokedAtMs: revokedAt === null ? null : milliseconds(revokedAt),
  }
}

export async function initializeCredentialTables(state: SqlState): Promise<void> {
  await state.exec(SCHEMA)
  const columns = await state.all('PRAGMA table_info(model_credentials)')
  if (!columns.some(({ name }) => name === 'secret_kind')) {
    await state.exec("ALTER TABLE model_credentials ADD COLUMN secret_kind TEXT NOT NULL DEFAULT 'api_key'")
  }
  await moveToCurrentNamespace(state)
}

const SCHEMA = `
  PRAGMA foreign_keys = ON;
  CREATE TABLE IF NOT EXISTS model_credentials (
    credential_ref TEXT PRIMARY KEY,
    local_owner_id TEXT NOT NULL,
    encrypted_value TEXT,
    secret_kind TEXT NOT NULL DEFAULT 'api_key',
    status TEXT NOT NULL,
    generation INTEGER NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    revoked_at TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_model_credentials_owner ON model_credentials (local_owner_id, updated_at DESC);
  CREATE TABLE IF NOT EXISTS model_credential_leases (
    lease_id TEXT PRIMARY KEY,
    credential_ref TEXT NOT NULL,
    local_owner_id TEXT NOT NULL,
    connection_id TEXT NOT NULL,
    purpose TEXT NOT NULL,
    generation INTEGER NOT NULL,
    issued_at TEXT NOT NULL,
    expires_at TEXT NOT NULL,
    reported_at TEXT,
    outcome TEXT,
    error_code TEXT,
    FOREIGN KEY (credential_ref) REFERENCES model_credentials (credential_ref) ON DELETE CASCADE
  );
  CREATE INDEX IF NOT EXISTS idx_model_credential_leases_owner
    ON model_credential_leases (local_owner_id, expires_at);
`

/** All references move or none. Foreign keys are off meanwhile, since leases name their credential by its reference. */
async function moveToCurrentNamespace(state: SqlState): Promise<void> {
  await state.exec('PRAGMA foreign_keys = OFF; BEGIN IMMEDIATE')
  try {
    await moveReferences(state)
    await state.exec('COMMIT')
  } catch (error) {
    await state.exec('ROLLBACK').catch((failure: unknown) => {
      throw new AggregateError([error, failure], 'model credential namespace migration rollback failed')
    })
    throw error
  } finally {
    await state.exec('PRAGMA foreign_keys = ON')
  }
}

async function moveReferences(state: SqlState): Promise<void> {
  const legacy = await state.all(
    `SELECT credential_ref FROM model_credentials WHERE substr(credential_ref, 1, ?) = ? ORDER BY credential_ref`,
    [LEGACY_CREDENTIAL_REF_PREFIX.length, LEGACY_CREDENTIAL_REF_PREFIX],
  )
  for (const { credential_ref: former } of legacy) {
    const current = currentCredentialRef(String(former))
    if (await state.get('SELECT 1 FROM model_credentials WHERE credential_ref = ?', [current])) {
      throw new ModelConnectionError(
        'MODEL_CREDENTIAL_NAMESPACE_CONFLICT',
        'model credential namespace migration found a conflicting ref',
      )
    }
    for (const table of CREDENTIAL_TABLES.toReversed()) {
      await state.run(`UPDATE ${table} SET credential_ref = ? WHERE credential_ref = ?`, [current, former])
    }
  }
  if (await state.get('PRAGMA foreign_key_check(model_credential_leases)')) {
    throw new ModelConnectionError(
      'MODEL_CREDENTIAL_NAMESPACE_CORRUPT',
      'model credential namespace migration violated lease ownership',
    )
  }
}
