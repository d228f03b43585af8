/*
 * Turns method calls into shell commands: a method picks the command name, puts its argument under
 * the key the command is sent with, and returns what `ask` returns. Session updates come the other
 * way, through `listen`. The client keeps no state, so two clients differ only in the functions
 * they were given. The one at the end is bound to the desktop bridge.
 */
import type {
  BrowserActionRequest,
  BrowserNavigationRequest,
  BrowserObserveRequest,
  BrowserPanelRequest,
  BrowserPruningPolicy,
  BrowserSessionRequest,
  BrowserUseSession,
} from '@quillstead/types/device-surfaces'
import { askDesktop, listenDesktopEvent } from '../../shell/bridge/desktop-bridge.ts'

/**
 * Taking the types from the bridge keeps a replacement to the same signatures, so a change there
 * shows up here when types are checked.
 */
export interface BrowserUseClientDependencies {
  ask: typeof askDesktop
  listen: typeof listenDesktopEvent
}

export type BrowserUseClient = ReturnType<typeof createBrowserUseClient>

interface SessionRequest {
  browserSessionId: string
}

/** A method for each command of the shell's browsers. */
export function createBrowserUseClient({ ask, listen }: BrowserUseClientDependencies) {
  return {
    getBrowserUseStatus: () => ask('browser_use_get_status'),
    listBrowserUseSessions: () => ask('browser_use_list_sessions'),
    // With the default, a call without arguments still sends `{ request: {} }`, so the key is
    // present.
    createBrowserUseSession: (request: Partial<BrowserSessionRequest> = {}) =>
      ask('browser_use_create_session', { request }),
    // Here the id is a top-level argument. Wrapping it like its neighbours would change what is
    // sent.
    closeBrowserUseSession: (browserSessionId: string) => ask('browser_use_close_session', { browserSessionId }),
    touchBrowserUseSession: (request: SessionRequest) => ask('browser_use_touch_session', { request }),
    suspendBrowserUseSession: (request: SessionRequest) => ask('browser_use_suspend_session', { request }),
    restoreBrowserUseSession: (request: SessionRequest) => ask('browser_use_restore_session', { request }),
    // The argument is named `policy`, not `request`, and is an empty object when the caller gives
    // none.
    pruneBrowserUseSessions: (policy: BrowserPruningPolicy = {}) => ask('browser_use_prune_sessions', { policy }),

    attachBrowserUsePanel: (request: BrowserPanelRequest) => ask('browser_use_attach_panel', { request }),
    // The narrower type holds at compile time only: the object is forwarded as it is, with
    // whatever further fields it carries.
    updateBrowserUsePanelBounds: (request: Pick<BrowserPanelRequest, 'browserSessionId' | 'rect' | 'visible'>) =>
      ask('browser_use_update_panel_bounds', { request }),
    /** Null when the page has shown none. */
    detachBrowserUsePanel: (request: Partial<SessionRequest> = {}) => ask('browser_use_detach_panel', { request }),

    navigateBrowserUse: (request: BrowserNavigationRequest) => ask('browser_use_navigate', { request }),
    createBrowserUseTab: (request: Partial<BrowserNavigationRequest> = {}) =>
      ask('browser_use_create_tab', { request }),
    activateBrowserUseTab: (request: SessionRequest & { tabId: string }) =>
      ask('browser_use_activate_tab', { request }),
    closeBrowserUseTab: (request: SessionRequest & { tabId: string; fallbackUrl: string }) =>
      ask('browser_use_close_tab', { request }),
    goBackBrowserUse: (request: SessionRequest) => ask('browser_use_go_back', { request }),
    goForwardBrowserUse: (request: SessionRequest) => ask('browser_use_go_forward', { request }),
    stopBrowserUseLoading: (request: Partial<SessionRequest> = {}) => ask('browser_use_stop_loading', { request }),

    observeBrowserUseEmbedded: (request: Partial<BrowserObserveRequest> = {}) =>
      ask('browser_use_observe_embedded', { request }),
    actionBrowserUseEmbedded: (request: BrowserActionRequest) => ask('browser_use_action_embedded', { request }),

    cleanupBrowserUseSurfaces: () => ask('browser_use_cleanup_surfaces'),
    clearBrowserUseData: () => ask('browser_use_clear_data'),

    // The handler gets the bare payload, without the event around it. The cast checks nothing at
    // run time.
    listenBrowserUseSessionUpdates: (handler: (session: BrowserUseSession) => void) =>
      listen('browser-use:session-updated', ({ payload }) => handler(payload as BrowserUseSession)),
  }
}

/** The page's one client; its methods are also to be had one by one. */
export const browserUseClient = createBrowserUseClient({ ask: askDesktop, listen: listenDesktopEvent })

/**
 * Taking the methods off the object works because they are arrow functions over `ask` and
 * `listen`, and none reads `this`. A new method has to be named here too before it can be imported
 * by itself.
 */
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
