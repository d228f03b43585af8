import { DeviceHostError, unavailable } from '../errors.ts'
import type { InteractionStopStore } from '../device-tools/interaction-stop-store.ts'
import type {
  BrowserEngineCapabilities,
  BrowserSessionRequest,
  BrowserSessionStore,
  BrowserUseSession,
} from './browser-session-store.ts'

export interface BrowserUseControllerOptions {
  sessionStore: BrowserSessionStore
  stopReceipts: InteractionStopStore
  defaultBrowserSessionId: string
  sessionUpdatedEvent: string
  getMainWindow: () => object | null
  emitToRenderer: (event: string, payload: unknown) => void
  normalizeRect: (rect: unknown) => object | null
  normalizeUrl: (url: unknown) => string
  now: () => string
}

export interface BrowserUseStatus {
  capability: 'browser_use'
  available: boolean
  defaultEngine: string | null
  engineCapabilities: BrowserEngineCapabilities | null
  sessions: readonly BrowserUseSession[]
}

export type BrowserUseController = ReturnType<typeof createBrowserUseController>

/** Knows the browser sessions, all of them suspended: this version has no view to show them in. */
export function createBrowserUseController(options: BrowserUseControllerOptions) {
  const sessions = new Map<string, BrowserUseSession>()

  return {
    /** Asked again for a session that exists, it answers that session. */
    async createSessionState(request: BrowserSessionRequest): Promise<BrowserUseSession> {
      const { browserSessionId, ownerSessionKey, profileId, engine } = request
      if (!browserSessionId) throw new DeviceHostError('INVALID_BROWSER_SESSION', 'A browser session needs an id')
      const existing = sessions.get(browserSessionId)
      if (existing) return existing
      const session: BrowserUseSession = {
        browserSessionId,
        ownerSessionKey,
        profileId,
        engine,
        lifecycleState: 'suspended',
        engineCapabilities: capabilitiesOf(engine),
        tabs: [],
        activeTabId: null,
        panel: { attached: false, visible: false },
        createdAt: options.now(),
      }
      sessions.set(browserSessionId, session)
      options.emitToRenderer(options.sessionUpdatedEvent, session)
      return session
    },

    status(): BrowserUseStatus {
      const engine = sessions.get(options.defaultBrowserSessionId)?.engine ?? null
      return {
        capability: 'browser_use',
        available: false,
        defaultEngine: engine,
        engineCapabilities: engine === null ? null : capabilitiesOf(engine),
        sessions: [...sessions.values()],
      }
    },

    /** Runs one of the browser commands that need a view. */
    perform: unavailable('Browsing with the agent') as (command: string, payload: unknown) => Promise<unknown>,

    bindHostWindow(_window: object): void {},

    /** Answers how many sessions were open. */
    async closeAllBrowserUseSessions(): Promise<{ closed: number }> {
      return { closed: 0 }
    },

    async flushCheckpoints(): Promise<void> {},
  }
}

function capabilitiesOf(engine: string): BrowserEngineCapabilities {
  return { engine, domSnapshot: false, visibleSurface: false }
}
