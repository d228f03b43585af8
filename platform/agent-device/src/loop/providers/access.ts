import type { ModelAddress } from '@quillstead/agent-protocol/runtime'
import { RUN_REASONS } from '@quillstead/types/run-reasons'
import { DeviceFailure } from '../../failure.ts'
import { isConnected } from '../../ledger/model-routes.ts'
import type { CredentialOutcome, DeviceLog, ModelCredentials } from '../../surroundings.ts'

/** What every call to a provider needs first: an address that a key may go to, and the key. */
export type OpenAccess = (model: Pick<ModelAddress, 'connectionId' | 'credentialRef' | 'provider'>) => Promise<Access>

export interface Access {
  baseUrl: string
  /** Whether the provider runs on this computer. */
  isLocal: boolean
  /** Null for a provider that wants none. */
  key: string | null
  /** Says what the provider did with the key. */
  report(outcome: CredentialOutcome): void
}

/** Takes the key out of the vault for each call. Nothing but the call's headers ever holds it. */
export function createAccess(credentials: ModelCredentials, log: DeviceLog): OpenAccess {
  async function takeKey(credentialRef: string, connectionId: string): Promise<Pick<Access, 'key' | 'report'>> {
    if (credentialRef === '') return { key: null, report() {} }
    const { value, leaseId } = await credentials.resolve(credentialRef, connectionId).catch((error: unknown) => {
      const { code, status } = error as { code?: unknown; status?: unknown }
      log.warn('model_key_unavailable', { code, status })
      // The vault can't be read or written, and entering the key again would change nothing.
      if (!String(code).startsWith('MODEL_CREDENTIAL_')) throw error
      throw new DeviceFailure('UNAUTHENTICATED', status === 'invalid' ? RUN_REASONS.keyRefused : RUN_REASONS.keyMissing)
    })
    // Only what the settings show of the connection depends on it.
    const report = (outcome: CredentialOutcome): void => {
      credentials.reportResult(leaseId, outcome).catch(() => log.warn('model_key_report_failed'))
    }
    // A key that was copied with its dots, or with words around it, fits into no request.
    if (/^[\x20-\x7e]+$/.test(value)) return { key: value, report }
    report('auth_rejected')
    throw new DeviceFailure('UNAUTHENTICATED', RUN_REASONS.keyMisspelt)
  }

  return async (model) => {
    if (!isConnected(credentials, model)) {
      throw new DeviceFailure('MODEL_ROUTE_UNAVAILABLE', RUN_REASONS.connectionEnded)
    }
    const baseUrl = safeAddress(model.provider?.baseUrl)
    if (baseUrl === null) throw unusableConnection()
    return { baseUrl, isLocal: isLocal(baseUrl), ...(await takeKey(model.credentialRef, model.connectionId)) }
  }
}

/** Whoever forbids something has known the key. */
export function outcomeOf({ status }: Response): CredentialOutcome {
  return OUTCOMES[status] ?? 'accepted'
}

const OUTCOMES: Readonly<Record<number, CredentialOutcome>> = { 401: 'auth_rejected', 429: 'rate_limited' }

export function isLocal(address: string): boolean {
  return /^(localhost|127\.0\.0\.1|\[::1\])$/.test(URL.parse(address)?.hostname ?? '')
}

export function unusableConnection(): DeviceFailure {
  return new DeviceFailure('MODEL_ROUTE_UNAVAILABLE', RUN_REASONS.connectionUnusable)
}

/** The application has tested the address, but keys shall not depend on that. */
function safeAddress(baseUrl = ''): string | null {
  const protocol = URL.parse(baseUrl)?.protocol
  const isSafe = protocol === 'https:' || (protocol === 'http:' && isLocal(baseUrl))
  return isSafe ? baseUrl.trim().replace(/\/+$/, '') : null
}
