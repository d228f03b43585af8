import type { DesktopBridgeEvent } from '@quillstead/types/desktop-bridge'
import type {
  BrowserActionRequest,
  BrowserActionResult,
  BrowserNavigationRequest,
  BrowserObservation,
  BrowserObserveRequest,
  BrowserPanelRequest,
  BrowserPruningPolicy,
  BrowserSessionRequest,
  BrowserUseSession,
  BrowserUseStatus,
} from '@quillstead/types/device-surfaces'
import { invokeDesktopCommand, listenDesktopEvent } from '../../shell/bridge/desktop-bridge.ts'

export interface BrowserUseClientDependencies {
  invoke(command: string, payload?: object): Promise<unknown>
  /** Answers how to stop listening. */
  listen(event: string, handler: (event: DesktopBridgeEvent) => void): Promise<() => void>
}

export type BrowserUseClient = ReturnType<typeof createBrowserUseClient>

interface SessionRequest {
  browserSessionId: string
}

/** A method for each command of the shell's browsers. */
export function createBrowserUseClient({ invoke, listen }: BrowserUseClientDependencies) {
  async function ask<Reply>(command: string, payload?: object): Promise<Reply> {
    return (await invoke(command, payload)) as Reply
  }
  const askSession = (command: string, request: object) => ask<BrowserUseSession>(command, { request })

  return {
    getBrowserUseStatus: () => ask<BrowserUseStatus>('browser_use_get_status'),
    listBrowserUseSessions: () => ask<{ sessions: readonly BrowserUseSession[] }>('browser_use_list_sessions'),
    createBrowserUseSession: (request: Partial<BrowserSessionRequest> = {}) =>
      askSession('browser_use_create_session', request),
    closeBrowserUseSession: (browserSessionId: string) => ask<void>('browser_use_close_session', { browserSessionId }),
    touchBrowserUseSession: (request: SessionRequest) => askSession('browser_use_touch_session', request),
    suspendBrowserUseSession: (request: SessionRequest) => askSession('browser_use_suspend_session', request),
    restoreBrowserUseSession: (request: SessionRequest) => askSession('browser_use_restore_session', request),
    pruneBrowserUseSessions: (policy: BrowserPruningPolicy = {}) => ask<void>('browser_use_prune_sessions', { policy }),

    attachBrowserUsePanel: (request: BrowserPanelRequest) => askSession('browser_use_attach_panel', request),
    updateBrowserUsePanelBounds: (request: Pick<BrowserPanelRequest, 'browserSessionId' | 'rect' | 'visible'>) =>
      ask<{ updated: boolean }>('browser_use_update_panel_bounds', { request }),
    /** Null when the page has shown none. */
    detachBrowserUsePanel: (request: Partial<SessionRequest> = {}) =>
      ask<BrowserUseSession | null>('browser_use_detach_panel', { request }),

    navigateBrowserUse: (request: BrowserNavigationRequest) => askSession('browser_use_navigate', request),
    createBrowserUseTab: (request: Partial<BrowserNavigationRequest> = {}) =>
      askSession('browser_use_create_tab', request),
    activateBrowserUseTab: (request: SessionRequest & { tabId: string }) =>
      askSession('browser_use_activate_tab', request),
    closeBrowserUseTab: (request: SessionRequest & { tabId: string; fallbackUrl: string }) =>
      askSession('browser_use_close_tab', request),
    goBackBrowserUse: (request: SessionRequest) => askSession('browser_use_go_back', request),
    goForwardBrowserUse: (request: SessionRequest) => askSession('browser_use_go_forward', request),
    stopBrowserUseLoading: (request: Partial<SessionRequest> = {}) => askSession('browser_use_stop_loading', request),

    observeBrowserUseEmbedded: (request: Partial<BrowserObserveRequest> = {}) =>
      ask<BrowserObservation>('browser_use_observe_embedded', { request }),
    actionBrowserUseEmbedded: (request: BrowserActionRequest) =>
      ask<BrowserActionResult>('browser_use_action_embedded', { request }),

    cleanupBrowserUseSurfaces: () => ask<void>('browser_use_cleanup_surfaces'),
    clearBrowserUseData: () => ask<{ removedProfileBytes: number }>('browser_use_clear_data'),

    listenBrowserUseSessionUpdates: (handler: (session: BrowserUseSession) => void) =>
      listen('browser-use:session-updated', ({ payload }) => handler(payload as BrowserUseSession)),
  }
}

/** The page's one client; its methods are also to be had one by one. */
export const browserUseClient = createBrowserUseClient({ invoke: invokeDesktopCommand, listen: listenDesktopEvent })

export const {
  getBrowserUseStatus,
  listBrowserUseSessions,
  createBrowserUseSession,
  closeBrowserUseSession,
  touchBrowserUseSession,
  suspendBrowserUseSession,
  restoreBrowserUseSession,
  pruneBrowserUseSessions,
  attachBrowserUsePanel,
  updateBrowserUsePanelBounds,
  detachBrowserUsePanel,
  navigateBrowserUse,
  createBrowserUseTab,
  activateBrowserUseTab,
  closeBrowserUseTab,
  goBackBrowserUse,
  goForwardBrowserUse,
  stopBrowserUseLoading,
  observeBrowserUseEmbedded,
  actionBrowserUseEmbedded,
  cleanupBrowserUseSurfaces,
  clearBrowserUseData,
  listenBrowserUseSessionUpdates,
} = browserUseClient
