/** Where the keys of model providers lie: the vault of the agent's device, or that of earlier versions. */
import type { ModelCredentialStatus, ModelSecretKind } from '@quillstead/types/model-connections'

/** Keys belong to a local owner, whom every call names. Failures carry codes that begin with "MODEL_CREDENTIAL_". */
export interface ModelCredentialVault {
  /** Opens the vault. The other operations do so too. */
  prepare(): Promise<void>
  status(request: OwnedCredential): Promise<ModelCredentialMetadata>
  list(request: LocalOwner): Promise<ModelCredentialMetadata[]>
  /** Keeps a key until it is known whether it works. Without a reference it gets a new one. */
  stage(request: StageRequest): Promise<StagedCredential>
  /** A place for a bundle that comes later. */
  reserve(request: ReserveRequest): Promise<ModelCredentialMetadata>
  /** Of the staged key, as long as it still has this generation. */
  activate(request: CredentialAtGeneration): Promise<ModelCredentialMetadata>
  markInvalid(request: CredentialAtGeneration): Promise<ModelCredentialMetadata>
  revoke(request: RevokeRequest): Promise<ModelCredentialMetadata>
  updateOAuth(request: UpdateOAuthRequest): Promise<ModelCredentialMetadata>
  /** Hands the key out. What became of it is told by `reportResult`. */
  resolve(request: ResolveRequest): Promise<ResolvedCredential>
  reportResult(request: CredentialReport): Promise<{ reported: boolean }>
}

/** What may be told of a key. */
export interface ModelCredentialMetadata {
  credentialRef: string
  /** Whether it is active. */
  configured: boolean
  status: ModelCredentialStatus
  /** Goes up with every new value and with every revocation; 0 when there is none. */
  generation: number
  secretKind?: ModelSecretKind
  /** ISO texts, empty when not known. */
  createdAt: string
  updatedAt: string
  revokedAt: string | null
  /** Says why it is "unreadable". */
  diagnosticCode?: string
}

export type StagedCredential = Pick<
  ModelCredentialMetadata,
  'credentialRef' | 'configured' | 'status' | 'generation' | 'secretKind' | 'updatedAt'
>

export interface LocalOwner {
  /** "device-" and the id of the device in use. */
  localOwnerId: string
}

export interface OwnedCredential extends LocalOwner {
  credentialRef: string
}

export interface CredentialAtGeneration extends OwnedCredential {
  generation: number
}

export interface StageRequest extends LocalOwner {
  secret: string
  secretKind?: ModelSecretKind
  credentialRef?: string
}

export interface ReserveRequest extends LocalOwner {
  credentialRef?: string
  secretKind?: ModelSecretKind
}

export interface RevokeRequest extends OwnedCredential {
  /** The key that serves from now on whoever still names the revoked one. */
  replacedBy?: string
}

export interface UpdateOAuthRequest extends OwnedCredential {
  expectedGeneration: number
  bundle: object
}

export interface ResolveRequest extends OwnedCredential {
  connectionId?: string
  purpose: 'inference' | 'validation' | 'oauth_refresh'
  expectedGeneration?: number
}

export interface ResolvedCredential {
  /** The key itself. */
  value: string
  secretKind: ModelSecretKind
  generation: number
  leaseId: string
  expiresAt: string
}

export interface CredentialReport extends LocalOwner {
  leaseId: string
  outcome: 'accepted' | 'auth_rejected' | 'rate_limited' | 'resolution_failed'
  errorCode?: string | null
}
