export interface BrowserSessionRequest {
  browserSessionId: string
  ownerSessionKey: string
  profileId: string
  engine: string
}

export interface BrowserUseSession extends BrowserSessionRequest {
  lifecycleState: 'suspended'
  engineCapabilities: BrowserEngineCapabilities
  tabs: readonly object[]
  activeTabId: string | null
  panel: { attached: boolean; visible: boolean }
  createdAt: string
}

export interface BrowserEngineCapabilities {
  engine: string
  domSnapshot: boolean
  visibleSurface: boolean
}

export interface BrowserSessionStoreOptions {
  stateDbPath: () => string
}

export interface BrowserSessionStore {
  initialize(): Promise<void>
  list(): Promise<readonly BrowserUseSession[]>
}

/** Browser sessions outlive the application here. This version can't browse, so there are none to keep. */
export function createBrowserSessionStore(_options: BrowserSessionStoreOptions): BrowserSessionStore {
  return {
    initialize: async () => {},
    list: async () => [],
  }
}
