import type { CredentialStatus } from './credential-metadata.ts'

export type VaultErrorCode =
  | 'MODEL_CREDENTIAL_KIND_MISMATCH'
  | 'MODEL_CREDENTIAL_REVISION_CONFLICT'
  | 'MODEL_CREDENTIAL_REVOKED'
  | 'MODEL_CREDENTIAL_PURPOSE_FORBIDDEN'
  | 'MODEL_CREDENTIAL_REQUIRED'
  | 'MODEL_CREDENTIAL_PENDING'
  | 'MODEL_CREDENTIAL_OUTCOME_INVALID'
  | 'MODEL_CREDENTIAL_INVALID_REQUEST'

/** Callers branch on the code. Its message holds no key. */
export class VaultError extends Error {
  override readonly name = 'VaultError'
  readonly code: VaultErrorCode
  /** Of the credential that can't be used. */
  readonly status: CredentialStatus | undefined

  constructor(code: VaultErrorCode, message: string, status?: CredentialStatus) {
    super(message)
    this.code = code
    this.status = status
  }
}
