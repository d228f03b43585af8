import type { BrowserUseSession } from './browser-use-controller.ts'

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
