import type { DeviceDirectModelRoute } from '@quillstead/agent-protocol/runtime'

/** Who and what the device works for. The application brings it at each of its starts, and when some of it changes. */
export interface DeviceBootstrap {
  actor: { tenantId: string; principalId: string; principalKind: 'USER' | 'SERVICE' | 'SYSTEM' }
  /** Public keys of the control plane, by key id. They verify the grants of commands. */
  keyring: { keyringId: string; keys: Readonly<Record<string, string>> }
  workspaceRoots: readonly { runtimeScopeId: string; path: string }[]
  /** Where commands find programs: the PATH of the user's login shell. */
  commandPath: string
  /** Tools of this machine that the application has made ready, such as one that uses the browser. */
  deviceProviders: readonly { id: string; [member: string]: unknown }[]
  /** Programs that speak with messaging platforms, once the application has found them. */
  channelConnectors?: readonly { provider: string; program: string }[]
  /** Where the device reaches the application; without an endpoint it can't. */
  desktopBridge: { endpoint: string | null; token: string | null }
}

/** The vault, as model calls use it. */
export interface ModelCredentials {
  /**
   * The key, for one call to the provider. Fails with a code of the vault, such as MODEL_CREDENTIAL_REQUIRED, and the
   * status of a key that it has but can't give.
   */
  resolve(credentialRef: string, connectionId: string): Promise<{ value: string; leaseId: string }>
  /** Whether there is one, perhaps refused by its provider. */
  hasKey(credentialRef: string): boolean
  /** What the user has connected. Null as long as no application has told. */
  connections(): ConnectedModels | null
  reportResult(leaseId: string, outcome: CredentialOutcome, errorCode?: string): Promise<void>
}

export interface ConnectedModels {
  /** Of the connections that are in use. Runs may still name others. */
  connectionIds: readonly string[]
  /** The model of new conversations. */
  defaultRoute?: DeviceDirectModelRoute
}

export type CredentialOutcome = 'accepted' | 'auth_rejected' | 'rate_limited' | 'resolution_failed'

/** Goes to the log file of the device. No keys, no message texts. */
export interface DeviceLog {
  info(event: string, fields?: object): void
  warn(event: string, fields?: object): void
}
