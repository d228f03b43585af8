/** A signed-in page's session, for which the agent's device works. */
export interface DesktopAgentRuntimeSession {
  schemaVersion: 'quillstead.desktop.agent-runtime-session.v1'
  apiOrigin: string
  accessToken: string
  refreshToken: string
}

/** What pages read of the state of the device. */
export interface AgentRuntimeDeviceStatus {
  /** It works for the account of the session. A process can be ready before that. */
  ready: boolean
  /** Null unless it is starting. */
  startupProgress: { phase: string } | null
  lastFailure: { startupCause: { code: string } } | null
  vaultAuthorization: VaultAuthorizationProgress | null
  process: {
    ready: boolean
    pid: number | null
    /** Another one for each process. */
    runtimeInstanceId: string | null
    /** False until it knows which messengers it can reach. */
    channelConfigurationApplied?: boolean
    /** How the program is that reaches them. */
    channelRuntimeState?: string
  }
}

/** How far the system has got with asking the user for the keys of the device's vault. */
export interface VaultAuthorizationProgress {
  phase: string
  completed: number
  total: number
  /** The key that it asks for. */
  entry: string | null
}

/** Tells a page whether it can work with conversations now, and what is missing. */
export interface ProductReadiness {
  readonly schemaVersion: 'quillstead.desktop.agent-runtime-product-readiness.v1'
  readonly ready: boolean
  readonly transport: {
    readonly owner: 'RuntimeProductPort'
    readonly service: 'RuntimeServiceClient'
    readonly ready: boolean
  }
  readonly authority: {
    readonly authenticatedActor: boolean
    readonly deviceIdentity: boolean
    readonly executionGrantTrustRoot: boolean
    readonly osVaultModelCredentialBinding: boolean
  }
  readonly identity: { readonly tenantId: string; readonly principalId: string; readonly deviceId: string } | null
  readonly blockers: readonly ReadinessBlocker[]
}

/** What keeps the product from working on a device, in the order in which it is reported. */
export type ReadinessBlocker =
  | 'RUNTIME_SERVICE_CLIENT_UNAVAILABLE'
  | 'BACKEND_DEVICE_COMMAND_CONTROL_PLANE_UNAVAILABLE'
  | 'DEVICE_IDENTITY_UNAVAILABLE'
  | 'AUTHENTICATED_ACTOR_UNAVAILABLE'
  | 'EXECUTION_GRANT_TRUST_ROOT_UNAVAILABLE'
  | 'OS_VAULT_MODEL_CREDENTIAL_BINDING_UNAVAILABLE'
