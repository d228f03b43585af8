import type { DeviceLog, ModelCredentials } from '../surroundings.ts'
import { connectedModels } from './connected-models.ts'
import { openCredentialVault } from './credential-vault.ts'
import { vaultOnDemand } from './vault-database.ts'

/** The vault as the device itself uses it. The application asks it in a process of its own. */
export interface DeviceVault extends ModelCredentials {
  /** Says which key seals the vault; null when the vault can't be trusted with anything. */
  fingerprint(): string | null
  close(): void
}

export function createDeviceVault(stateFolder: string, log: DeviceLog): DeviceVault {
  const { opened, close } = vaultOnDemand(() => openCredentialVault(stateFolder))

  return {
    fingerprint() {
      try {
        return opened().probe().fingerprint
      } catch (error) {
        log.warn('vault_unusable', { error: error instanceof Error ? error.message : typeof error })
        return null
      }
    },
    async resolve(credentialRef, connectionId) {
      const { value, leaseId } = opened().resolve({ credentialRef, connectionId, purpose: 'inference' })
      return { value, leaseId }
    },
    hasKey(credentialRef) {
      try {
        return opened().hasKey(credentialRef)
      } catch {
        // Whoever wants the key itself hears what is wrong with the vault.
        return true
      }
    },
    connections() {
      try {
        const list = opened().connections()
        return list && connectedModels(list)
      } catch {
        return null
      }
    },
    async reportResult(leaseId, outcome, errorCode) {
      opened().reportResult({ leaseId, outcome, errorCode })
    },
    close,
  }
}
