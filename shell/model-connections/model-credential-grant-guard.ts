/*
 * Stands between callers and the credential broker, so that a key is granted only for a connection
 * whose stored record names that key. A single grant is checked against the connection store, has
 * its purposes narrowed and then goes to the broker. A sync builds the owner's whole set of grants
 * from the stored connections and the state of their keys, and hands it over in one call. Nothing
 * is remembered here between calls.
 */
import { text } from '../environment/shared-helpers.ts'
import type { CredentialGrantRequest } from './broker-grants.ts'
import { ModelConnectionError } from './model-connection-error.ts'
import type { ModelConnectionStore } from './model-connection-store.ts'
import type { ModelCredentialBroker } from './model-credential-broker.ts'
import type { LocalOwner, ModelCredentialVault, OwnedCredential } from './model-credential-vault.ts'

/** Grants a key only to the connection that is bound to it, and only to ask its provider. */
export interface ModelCredentialGrantGuard {
  authorize(request: LocalOwner & CredentialGrantRequest): Promise<{ authorized: true }>
  deauthorize(request: OwnedCredential): Promise<{ deauthorized: boolean }>
  /** Grants what the stored connections need, and nothing else. */
  syncFromConnections(owner: LocalOwner): Promise<{ synchronized: true; count: number }>
}

export interface GrantGuardDependencies {
  broker: Pick<ModelCredentialBroker, 'authorizeCredential' | 'deauthorizeCredential' | 'replaceCredentialGrants'>
  connectionStore: Pick<ModelConnectionStore, 'get' | 'list'>
  credentialStore: Pick<ModelCredentialVault, 'status'>
}

/**
 * Limits single grants and is also what a sync hands out. A request for 'oauth_refresh' alone
 * leaves nothing over and is refused.
 */
export const MODEL_CREDENTIAL_RESOLVABLE_PURPOSES: readonly string[] = ['inference', 'validation']

export function createModelCredentialGrantGuard({
  broker,
  connectionStore,
  credentialStore,
}: GrantGuardDependencies): ModelCredentialGrantGuard {
  if (!broker || !connectionStore || !credentialStore) {
    throw new TypeError('model credential grant guard dependencies are incomplete')
  }

  return {
    async authorize({ localOwnerId, generation = 0, purposes = [], ...request }) {
      const credentialRef = text(request.credentialRef)
      const connectionId = text(request.connectionId)
      if (!credentialRef || !connectionId) throw forbidden('credential grant requires credential and connection ids')
      const connection = await connectionStore.get({ localOwnerId, connectionId })
      // The stored record decides, not the request. A connection that comes back empty fails the
      // same comparison as one bound to another key.
      if (connection?.credential_ref !== credentialRef) {
        throw forbidden('credential grant requires a connection store binding')
      }
      // Asking for no purposes means all resolvable ones. Otherwise the overlap is granted:
      // 'inference' with 'oauth_refresh' becomes 'inference' alone, without an error.
      const wanted = new Set(purposes.map(text))
      const granted = MODEL_CREDENTIAL_RESOLVABLE_PURPOSES.filter((purpose) => !wanted.size || wanted.has(purpose))
      if (granted.length === 0) throw forbidden('credential grant purpose is outside the resolvable set')
      return broker.authorizeCredential({ localOwnerId, credentialRef, connectionId, generation, purposes: granted })
    },

    deauthorize: (request) => broker.deauthorizeCredential(request),

    async syncFromConnections({ localOwnerId }) {
      const grants: CredentialGrantRequest[] = []
      for (const connection of await connectionStore.list({ localOwnerId })) {
        const { connection_id: connectionId, credential_ref: credentialRef } = connection
        if (!credentialRef) continue
        const { status, generation } = await credentialStore.status({ localOwnerId, credentialRef })
        // A key in any other state is passed over, so it doesn't hold up the grants of the rest.
        if (status !== 'active' && status !== 'staged') continue
        grants.push({ credentialRef, connectionId, generation, purposes: MODEL_CREDENTIAL_RESOLVABLE_PURPOSES })
      }
      // Called once every lookup has succeeded, even with an empty list. A failed lookup leaves
      // the broker uncalled.
      return broker.replaceCredentialGrants({ localOwnerId, grants })
    },
  }
}

function forbidden(message: string): Error {
  return new ModelConnectionError('MODEL_CREDENTIAL_GRANT_FORBIDDEN', message)
}
