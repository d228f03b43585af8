import type { DatabaseSync } from 'node:sqlite'
import { createAbsentAgent } from './absent-agent.ts'
import { openConversations } from './conversations.ts'
import { EMPTY_CAPABILITIES } from './empty-capabilities.ts'
import type { DeviceHandlers } from './handlers.ts'

/** Who and what the device works for. The application brings it at each of its starts. */
export interface DeviceBootstrap {
  actor: { tenantId: string; principalId: string; principalKind: 'USER' | 'SERVICE' | 'SYSTEM' }
  /** Public keys of the control plane, by key id. They verify the grants of commands. */
  keyring: { keyringId: string; keys: Readonly<Record<string, string>> }
  workspaceRoots: readonly { runtimeScopeId: string; path: string }[]
  /** Where commands find programs: the PATH of the user's login shell. */
  commandPath: string
}

export interface ProductDependencies {
  deviceId: string
  /** `ledger.db`: locked for this process, flushed at every commit. All reads and writes go over this connection. */
  database: DatabaseSync
  /** For contents that are too large for the database. */
  contentFolder: string
  credentials: ModelCredentials
  log: DeviceLog
}

/** The vault, as model calls use it. */
export interface ModelCredentials {
  /** The key, for one call to the provider. Fails with a code of the vault, such as MODEL_CREDENTIAL_REQUIRED. */
  resolve(credentialRef: string, connectionId: string): Promise<{ value: string; leaseId: string }>
  reportResult(leaseId: string, outcome: CredentialOutcome, errorCode?: string): Promise<void>
}

export type CredentialOutcome = 'accepted' | 'auth_rejected' | 'rate_limited' | 'resolution_failed'

/** Goes to the log file of the device. No keys, no message texts. */
export interface DeviceLog {
  info(event: string, fields?: object): void
  warn(event: string, fields?: object): void
}

/** Conversations, their runs and all that belongs to them. */
export interface DeviceProduct {
  handlers: DeviceHandlers
  /** Called before the first handler, and again when another application process takes over. Work that waits begins. */
  activate(bootstrap: DeviceBootstrap): void
  /** Whether something works that shall go on without any window, such as a run that waits for nobody. */
  isBusy(): boolean
  /** Leaves the ledger as a killed process would, only tidier. The process ends afterwards. */
  close(): Promise<void>
}

/** Runs once, before anybody can call: what the last process left unfinished is settled here. */
export function createDeviceProduct({ deviceId, database, contentFolder, log }: ProductDependencies): DeviceProduct {
  const conversations = openConversations({
    deviceId,
    database,
    contentFolder,
    onUnobserved(error) {
      // Without the message, which may quote what the user has written.
      const at = error instanceof Error ? error.stack?.split('\n').filter((line) => line.startsWith('    at ')) : []
      log.warn('unobserved_failure', { at })
    },
  })
  const agent = createAbsentAgent(conversations.journal)
  let isActive = false

  return {
    handlers: { ...EMPTY_CAPABILITIES, ...conversations.handlers },
    activate() {
      if (!isActive) conversations.journal.assign(agent)
      isActive = true
    },
    isBusy: conversations.isBusy,
    close: async () => conversations.close(),
  }
}
