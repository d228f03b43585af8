/*
 * Plays the panel's surroundings in memory. Commands are logged in `asked`, then either answered
 * from `answers` or carried out on a map of sessions, whose changed entry is the reply. Replies
 * alone do not reach the session listener: a test uses `tell` for that, and `lease` to change who
 * holds the browser.
 */
import type {
  BrowserNavigationRequest,
  BrowserPanelRequest,
  BrowserUseSession,
  BrowserUseTab,
} from '@quillstead/types/device-surfaces'
import { ref, shallowRef } from 'vue'
import type { BrowserUseInteractiveLease } from '../../../shell/bridge/browser-use-lease.ts'
import {
  DEFAULT_QUILLSTEAD_BROWSER_USE_SETTINGS,
  type QuillsteadBrowserUseSettings,
} from '../../../shell/state/browser-use-settings.ts'
import type { BrowserPanelHost } from './browser-panel-host.ts'

/**
 * One object shared by the sample sessions, so changes are made on copies, as `navigate` does.
 */
export const SAMPLE_TAB: BrowserUseTab = {
  tabId: 'tab-1',
  url: 'about:blank',
  title: '',
  iconUrl: '',
  active: true,
  loadingState: 'idle',
  canGoBack: false,
  canGoForward: false,
  lastError: null,
}

/**
 * The changes are laid over the top level only. Given `tabs` replace the whole list, and
 * `activeTabId` stays `tab-1` unless it is given too.
 */
export function sampleSession(browserSessionId: string, changes: Partial<BrowserUseSession> = {}): BrowserUseSession {
  return {
    browserSessionId,
    ownerSessionKey: '',
    ownerRunId: null,
    profileId: 'shared',
    persistentProfile: true,
    lifecycleState: 'active',
    engineCapabilities: { engine: 'electron_chromium', domSnapshot: true, visibleSurface: true },
    tabs: [SAMPLE_TAB],
    activeTabId: SAMPLE_TAB.tabId,
    panel: { attached: false, visible: false },
    downloads: [],
    ...changes,
  }
}

/** Stands in for the page around the panel and for the shell's browsers. Notes what is asked of them. */
export function playBrowsers(known: readonly BrowserUseSession[] = []) {
  const sessions = new Map(known.map((session) => [session.browserSessionId, session]))
  // Holds the order of the calls as well as their arguments. Its length also tells a test whether
  // the panel has come to rest.
  const asked: [command: string, request: unknown][] = []
  /** Answered instead of doing the command. */
  const answers: Record<string, () => Promise<unknown>> = {}
  const leases = shallowRef<readonly BrowserUseInteractiveLease[]>([])
  const settings = shallowRef<QuillsteadBrowserUseSettings>({ ...DEFAULT_QUILLSTEAD_BROWSER_USE_SETTINGS })
  const [isGlobalBlockingLayerActive, isNativeSurfaceOccluded] = [ref(false), ref(false)]
  // Does nothing until the panel listens, so a session told before that changes the map and is
  // heard by nobody.
  let tellSession: (session: BrowserUseSession) => void = () => {}
  let tellLeases: (all: readonly BrowserUseInteractiveLease[]) => void = () => {}

  // An unknown id begins as a sample session. The entry is replaced by a new object, so sessions
  // handed out earlier keep their old values.
  function change(id: string, changes: Partial<BrowserUseSession>): BrowserUseSession {
    const session = { ...(sessions.get(id) ?? sampleSession(id)), ...changes }
    sessions.set(id, session)
    return session
  }
  // Also serves as the answer to `new tab`: it changes the address of the active tab and adds no
  // tab.
  function navigate({ browserSessionId, url }: BrowserNavigationRequest): BrowserUseSession {
    const tabs = (sessions.get(browserSessionId)?.tabs ?? [SAMPLE_TAB]).map((tab) =>
      tab.active ? { ...tab, url } : tab,
    )
    return change(browserSessionId, { tabs })
  }
  // The request is noted before anything is awaited, so it counts even while its reply is held
  // back. `answers` is read at each call, which lets a test replace a reply after the panel is
  // mounted. A replaced command leaves the sessions as they were.
  function command<Request, Reply>(name: string, answer: (request: Request) => Reply) {
    return async (request: Request): Promise<Reply> => {
      asked.push([name, request])
      return answers[name] ? ((await answers[name]()) as Reply) : answer(request)
    }
  }
  // Changes nothing in a known session, but creates an unknown one. That makes it enough for
  // `create`.
  const same = ({ browserSessionId }: { browserSessionId: string }) => change(browserSessionId, {})
  const shown = (isShown: boolean) => ({ panel: { attached: isShown, visible: isShown } })

  const host = {
    getBrowserUseStatus: command('status', () => ({
      capability: 'browser_use',
      available: true,
      defaultEngine: 'electron_chromium',
      engineCapabilities: null,
      sessions: [...sessions.values()],
    })),
    createBrowserUseSession: command('create', same),
    restoreBrowserUseSession: command('restore', ({ browserSessionId }: { browserSessionId: string }) =>
      change(browserSessionId, { lifecycleState: 'active' }),
    ),
    pruneBrowserUseSessions: command('prune', () => undefined),
    updateBrowserUsePanelBounds: command('bounds', () => ({ updated: true })),
    attachOwnedBrowserUsePanel: command('attach', ({ browserSessionId }: BrowserPanelRequest) =>
      change(browserSessionId, shown(true)),
    ),
    detachOwnedBrowserUsePanel: command('detach', ({ browserSessionId }: { browserSessionId: string }) =>
      change(browserSessionId, shown(false)),
    ),
    navigateBrowserUse: command('navigate', navigate),
    createBrowserUseTab: command('new tab', navigate),
    activateBrowserUseTab: command('select tab', same),
    closeBrowserUseTab: command('close tab', same),
    goBackBrowserUse: command('back', same),
    goForwardBrowserUse: command('forward', same),
    stopBrowserUseLoading: command('stop', same),
    // There is room for one listener: a second would take the place of the first, and stopping
    // either silences both.
    async listenBrowserUseSessionUpdates(listener: (session: BrowserUseSession) => void) {
      tellSession = listener
      return () => void (tellSession = () => {})
    },
    // The listener is called at once with the present leases, so those set before mounting reach
    // the panel.
    subscribeBrowserUseInteractiveLeases(listener: typeof tellLeases) {
      tellLeases = listener
      listener(leases.value)
      return () => void (tellLeases = () => {})
    },
    // Logged by hand, with the reason in place of the request. The changed leases are then told,
    // so the panel sees its own takeover.
    markBrowserUseInteractiveLeaseStale({ scopeId, reason }: { scopeId: string; reason?: string }) {
      asked.push(['take over', reason])
      lease(leases.value.map((one) => (one.scopeId === scopeId ? { ...one, stale: true } : one)))
    },
    // A copy, so that a caller who alters what it loaded does not alter the stored settings.
    loadQuillsteadBrowserUseSettings: () => ({ ...settings.value }),
    saveQuillsteadBrowserUseSettings: (changed: QuillsteadBrowserUseSettings) => void (settings.value = changed),
    isGlobalBlockingLayerActive,
    isNativeSurfaceOccluded,
  } as unknown as BrowserPanelHost

  // Tests may give just the fields they need. The list is stored before it is told, so a later
  // subscriber gets the same one.
  function lease(all: readonly Partial<BrowserUseInteractiveLease>[]): void {
    leases.value = all as BrowserUseInteractiveLease[]
    tellLeases(leases.value)
  }
  return {
    host,
    asked,
    answers,
    settings,
    isGlobalBlockingLayerActive,
    lease,
    tell: (id: string, changes: Partial<BrowserUseSession>) => tellSession(change(id, changes)),
    /** The requests of one command. */
    requests: (name: string) => asked.flatMap(([command, request]) => (command === name ? [request] : [])),
  }
}
