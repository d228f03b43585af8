export type SecretKind = 'api_key' | 'bearer_token' | 'oauth_bundle'
export type CredentialStatus = 'missing' | 'staged' | 'active' | 'invalid' | 'revoked'

/** What may be told of a credential. */
export interface CredentialMetadata {
  credentialRef: string
  configured: boolean
  status: CredentialStatus
  /** Goes up with every new value and with every revocation. */
  generation: number
  secretKind?: SecretKind
  createdAtMs: number
  updatedAtMs: number
  revokedAtMs: number | null
}

/** As the database has it. */
export interface CredentialRow {
  ref: string
  sealed: Uint8Array | null
  kind: SecretKind
  status: Exclude<CredentialStatus, 'missing'>
  generation: number
  created_at: number
  updated_at: number
  revoked_at: number | null
}

export function metadataOf(row: CredentialRow): CredentialMetadata {
  return {
    credentialRef: row.ref,
    configured: row.status === 'active',
    status: row.status,
    generation: row.generation,
    secretKind: row.kind,
    createdAtMs: row.created_at,
    updatedAtMs: row.updated_at,
    revokedAtMs: row.revoked_at,
  }
}

export function missingCredential(credentialRef: string): CredentialMetadata {
  return {
    credentialRef,
    configured: false,
    status: 'missing',
    generation: 0,
    createdAtMs: 0,
    updatedAtMs: 0,
    revokedAtMs: null,
  }
}
