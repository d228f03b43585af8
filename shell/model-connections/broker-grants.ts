import { text } from '../environment/shared-helpers.ts'
import { ModelConnectionError } from './model-connection-error.ts'

/** What may be done with one key, and for whom. */
export interface CredentialGrant {
  connectionIds: Set<string>
  purposes: Set<string>
  /** 0 when it isn't known. */
  generation: number
}

export interface CredentialGrantRequest {
  credentialRef: string
  connectionId: string
  generation?: number
  /** Unknown ones don't count. Without a list, a provider may be asked for its models and for answers. */
  purposes?: readonly string[]
}

const PURPOSES: readonly string[] = ['validation', 'inference', 'oauth_bootstrap', 'oauth_refresh']
const USUAL_PURPOSES = ['validation', 'inference']

/** By credential reference. Whoever names no key or no connection gets nothing; requests for one key are joined. */
export function grantsFrom(requests: readonly CredentialGrantRequest[]): Map<string, CredentialGrant> {
  const grants = new Map<string, CredentialGrant>()
  for (const { purposes = USUAL_PURPOSES, generation = 0, ...request } of requests) {
    const credentialRef = text(request.credentialRef)
    const connectionId = text(request.connectionId)
    if (!credentialRef || !connectionId) continue
    const grant = grants.get(credentialRef) ?? { connectionIds: new Set(), purposes: new Set(), generation }
    grant.connectionIds.add(connectionId)
    for (const purpose of purposes.map(text)) if (PURPOSES.includes(purpose)) grant.purposes.add(purpose)
    grant.generation = Math.max(grant.generation, generation)
    grants.set(credentialRef, grant)
  }
  return grants
}

/** Says no more than that, whatever was wrong. */
export function unauthorized(): Error {
  return new ModelConnectionError('CREDENTIAL_BROKER_UNAUTHORIZED', 'credential broker capability rejected')
}
