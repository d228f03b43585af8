import { text } from '../environment/shared-helpers.ts'
import { type CredentialGrant, unauthorized } from './broker-grants.ts'
import { ModelConnectionError } from './model-connection-error.ts'
import type {
  CredentialReport,
  ModelCredentialMetadata,
  ModelCredentialVault,
  ResolveRequest,
} from './model-credential-vault.ts'

/** What the device may ask of the broker. */
export const BROKER_METHODS: ReadonlyMap<unknown, BrokerMethod> = new Map<string, BrokerMethod>([
  [
    'credential.status',
    async ({ localOwnerId, credentials, credentialStore }, params) => {
      const { credentialRef } = grantedCredential(credentials, params)
      return toldStatus(await credentialStore.status({ localOwnerId, credentialRef }))
    },
  ],
  [
    'credential.resolve',
    async ({ localOwnerId, credentials, credentialStore }, params) => {
      const { credentialRef, connectionId, purpose, grant } = grantedUse(credentials, params)
      const wanted = params.expected_generation ?? undefined
      const resolved = await credentialStore.resolve({
        localOwnerId,
        credentialRef,
        connectionId,
        purpose: purpose as ResolveRequest['purpose'],
        expectedGeneration: wanted === undefined ? grant.generation || undefined : Number(wanted),
      })
      if (wanted !== undefined && resolved.generation !== Number(wanted)) {
        throw new ModelConnectionError(
          'MODEL_CREDENTIAL_REVISION_CONFLICT',
          'credential generation changed before resolution',
        )
      }
      return {
        value: resolved.value,
        secret_kind: resolved.secretKind,
        generation: resolved.generation,
        lease_id: resolved.leaseId,
        expires_at: resolved.expiresAt,
      }
    },
  ],
  [
    'credential.update_oauth',
    async ({ localOwnerId, credentials, credentialStore }, params) => {
      const { credentialRef, purpose, grant } = grantedUse(credentials, params)
      if (purpose !== 'oauth_bootstrap' && purpose !== 'oauth_refresh') {
        throw purposeForbidden('credential broker OAuth purpose rejected')
      }
      const updated = await credentialStore.updateOAuth({
        localOwnerId,
        credentialRef,
        expectedGeneration: Number(params.expected_generation),
        bundle: params.bundle as object,
      })
      grant.generation = updated.generation
      return toldStatus(updated)
    },
  ],
  [
    // No grant is needed: only who has got the key knows the lease.
    'credential.report_result',
    ({ localOwnerId, credentialStore }, params) =>
      credentialStore.reportResult({
        localOwnerId,
        leaseId: text(params.lease_id),
        outcome: text(params.outcome) as CredentialReport['outcome'],
        errorCode: text(params.error_code) || null,
      }),
  ],
])

export type BrokerMethod = (context: BrokerContext, params: Readonly<Record<string, unknown>>) => Promise<unknown>

export interface BrokerContext {
  localOwnerId: string
  credentials: ReadonlyMap<string, CredentialGrant>
  credentialStore: BrokerVault
}

export type BrokerVault = Pick<ModelCredentialVault, 'status' | 'resolve' | 'updateOAuth' | 'reportResult'>

function grantedCredential(credentials: BrokerContext['credentials'], params: Readonly<Record<string, unknown>>) {
  const credentialRef = text(params.credential_ref)
  const grant = credentials.get(credentialRef)
  if (!grant) throw unauthorized()
  return { credentialRef, grant }
}

/** Whoever names no connection may use the key for any that it was granted for. */
function grantedUse(credentials: BrokerContext['credentials'], params: Readonly<Record<string, unknown>>) {
  const { credentialRef, grant } = grantedCredential(credentials, params)
  const connectionId = text(params.connection_id)
  if (connectionId && !grant.connectionIds.has(connectionId)) throw unauthorized()
  const purpose = text(params.purpose)
  if (!grant.purposes.has(purpose)) throw purposeForbidden('credential broker purpose rejected')
  return { credentialRef, connectionId, purpose, grant }
}

function toldStatus({ configured, status, generation, secretKind, updatedAt }: ModelCredentialMetadata) {
  return { configured, status, generation, secret_kind: secretKind, updated_at: updatedAt }
}

function purposeForbidden(message: string): Error {
  return new ModelConnectionError('CREDENTIAL_BROKER_PURPOSE_FORBIDDEN', message)
}
