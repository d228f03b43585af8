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
