import { randomUUID } from 'node:crypto'
import type { BrowserUseDownload, BrowserUseSession, BrowserUseTab } from '@quillstead/types/device-surfaces'
import { isSiteAddress } from '@quillstead/types/site-rules'
import type { HostViews, WebDownload, WebView } from '../../../shell/host/desktop-host.ts'
import { DeviceHostError } from '../errors.ts'
import type { StoredBrowserSession } from './browser-session-store.ts'

export interface BrowserSessionOptions {
  stored: StoredBrowserSession
  isPrivate: boolean
  openView: HostViews['open']
  panel(): BrowserUseSession['panel']
  /** Something of its record has changed. */
  changed(): void
  /** A tab that may be on the screen has got another view, or none. */
  viewChanged(): void
  now(): number
}

interface Tab {
  tabId: string
  url: string
  title: string
  /** The tab whose site has opened it. */
  openerId: string | null
  /** Only of a tab that was shown or driven. */
  view: Promise<WebView> | null
  open: WebView | null
  /** Why it has none. */
  failure: BrowserUseTab['lastError']
}

export type BrowserSession = ReturnType<typeof createBrowserSession>

/** The tabs of one browser. A tab has a view from the moment when somebody needs it; suspended, none has. */
export function createBrowserSession(options: BrowserSessionOptions) {
  const { stored, isPrivate, changed, viewChanged, now } = options
  const { profileId, engine } = stored
  const tabs: Tab[] = stored.tabs.map((tab) => ({ ...tab, ...UNOPENED }))
  let { browserSessionId, ownerSessionKey, activeTabId, usedAt } = stored
  let isSuspended = true
  let ownerRunId: string | null = null
  let lostAt = Number.NEGATIVE_INFINITY
  let downloads: readonly Download[] = []

  const active = () => tabs.find(({ tabId }) => tabId === activeTabId) ?? tabs[0] ?? null

  function find(tabId: string): Tab {
    const tab = tabs.find((other) => other.tabId === tabId)
    if (!tab) throw new DeviceHostError('BROWSER_TAB_NOT_FOUND', 'This tab has been closed')
    return tab
  }

  /** The tab's view, which shows its address again when it is a new one. */
  function viewOf(tab: Tab): Promise<WebView> {
    usedAt = now()
    isSuspended = false
    return (tab.view ??= open(tab))
  }

  async function open(tab: Tab): Promise<WebView> {
    try {
      const view = await options.openView({
        privateProfile: isPrivate ? profileId : null,
        downloads: stored.downloadDirectory,
      })
      if (!tabs.includes(tab)) {
        await view.close()
        throw new DeviceHostError('BROWSER_TAB_NOT_FOUND', 'This tab has been closed')
      }
      follow(tab, view)
      if (tab.url !== BLANK) navigateView(view, tab.url)
      return view
    } catch (error) {
      letGo(tab)
      if (error instanceof DeviceHostError) throw error
      const failure = failureOf('ERR_BROWSER_UNAVAILABLE', (error as Error).message)
      tab.failure = failure
      changed()
      throw new DeviceHostError(failure.code, failure.message, { cause: error })
    }
  }

  function follow(tab: Tab, view: WebView): void {
    tab.open = view
    tab.failure = null
    view.on('changed', () => {
      const { url, title, error } = view.state()
      if (tab.open !== view) return
      // What a site was not allowed to open may not open either when the tab comes back.
      Object.assign(tab, { url: error?.code === 'ERR_BLOCKED_BY_CLIENT' ? BLANK : url, title })
      changed()
    })
    view.on('new-window', (opened) => {
      const { url } = opened.state()
      follow(newTab(url, { view: Promise.resolve(opened), openerId: tab.tabId }), opened)
    })
    view.on('download', (download) => void keep(download))
    view.on('closed', (isAlone) => {
      if (tab.open !== view) return
      letGo(tab)
      if (isAlone && tab.openerId) return remove(tab)
      // Its engine has ended. Where it is on the screen it comes back, unless that has just been of no use.
      if (now() - lostAt < MIN_LIFE_MS) tab.failure = failureOf('ERR_BROWSER_ENDED', 'The browser has ended')
      else viewChanged()
      lostAt = now()
      changed()
    })
  }

  async function keep({ name, saved }: WebDownload): Promise<void> {
    const id = randomUUID()
    const begun: Download = { id, name, state: 'running', path: '', saved, toldAs: null }
    downloads = [...downloads, begun].slice(-MAX_DOWNLOADS)
    changed()
    const path = await saved
    const end = { state: path ? 'saved' : 'failed', path: path ?? '' } as const
    downloads = downloads.map((download) => (download.id === id ? { ...download, ...end } : download))
    changed()
  }

  function letGo(tab: Tab): void {
    tab.view = null
    tab.open = null
  }

  async function closeView(tab: Tab): Promise<void> {
    const view = tab.view
    letGo(tab)
    // The engine may have ended before it.
    await view?.then((open) => open.close()).catch(() => {})
  }

  function newTab(url: string, opened: Partial<Pick<Tab, 'view' | 'openerId'>> = {}): Tab {
    const tab: Tab = { tabId: randomUUID(), url, title: '', ...UNOPENED, ...opened }
    const place = tabs.findIndex(({ tabId }) => tabId === activeTabId)
    tabs.splice(place < 0 ? tabs.length : place + 1, 0, tab)
    activeTabId = tab.tabId
    changed()
    viewChanged()
    return tab
  }

  /** In front comes the one that has opened it, or its neighbour. */
  function remove(tab: Tab, fallbackUrl = BLANK): void {
    const place = tabs.indexOf(tab)
    tabs.splice(place, 1)
    if (tabs.length === 0) newTab(fallbackUrl)
    else if (activeTabId === tab.tabId) {
      const opener = tabs.find(({ tabId }) => tabId === tab.openerId)
      activeTabId = (opener ?? tabs[Math.min(place, tabs.length - 1)]!).tabId
    }
    changed()
    viewChanged()
  }

  async function suspend(): Promise<void> {
    isSuspended = true
    await Promise.all(tabs.map(closeView))
    changed()
  }

  return {
    id: () => browserSessionId,
    isPrivate,
    profileId,
    usedAt: () => usedAt,
    isSuspended: () => isSuspended,
    activeTabId: () => active()?.tabId ?? null,

    /** What it has open stays as it is. */
    rename(names: Pick<StoredBrowserSession, 'browserSessionId' | 'ownerSessionKey'>): void {
      browserSessionId = names.browserSessionId
      ownerSessionKey = names.ownerSessionKey
    },

    /** Counts as used from now on. A run names itself, a user doesn't. */
    use(runId?: string): void {
      usedAt = now()
      if (runId) ownerRunId = runId
    },

    record(): BrowserUseSession {
      const current = active()
      return {
        browserSessionId,
        ownerSessionKey,
        ownerRunId,
        profileId,
        persistentProfile: !isPrivate,
        lifecycleState: isSuspended ? 'suspended' : 'active',
        engineCapabilities: capabilitiesOf(engine),
        tabs: tabs.map((tab) => recordOf(tab, tab === current)),
        activeTabId: current?.tabId ?? null,
        panel: options.panel(),
        downloads: downloads.map(({ id, name, state, path }) => ({ id, name, state, path })),
      }
    },
    toStore: (): StoredBrowserSession => ({
      ...stored,
      browserSessionId,
      ownerSessionKey,
      // Addresses of sites that the agent has made end with the application.
      tabs: tabs.map(({ tabId, url, title }) => ({ tabId, url: isSiteAddress(url) ? BLANK : url, title })),
      activeTabId,
      usedAt,
    }),

    /** That of the tab in front, or of this one; without any tab a blank one is made. */
    view: (tabId?: string): Promise<WebView> => viewOf(tabId ? find(tabId) : (active() ?? newTab(BLANK))),
    /** For panels, which ask again and again: a tab whose browser has failed waits until somebody wants it. */
    async shownView(): Promise<WebView | null> {
      const tab = active() ?? newTab(BLANK)
      return tab.failure && !tab.view ? null : viewOf(tab)
    },
    /** That of the tab in front, only if there is one. */
    front: (): WebView | null => active()?.open ?? null,

    /** Settles when those have ended of which the agent has heard nothing at all. */
    newDownloadsEnd: () => Promise.all(downloads.flatMap(({ toldAs, saved }) => (toldAs ? [] : [saved]))),
    /** Downloads of which there is something to tell the agent. */
    untoldDownloads(): readonly BrowserUseDownload[] {
      const untold = downloads.filter(({ state, toldAs }) => state !== toldAs)
      for (const download of untold) download.toldAs = download.state
      return untold
    },

    /** Settles once the address is under way: how it went is told by the record. */
    async navigate(url: string, tabId?: string): Promise<void> {
      const tab = tabId ? find(tabId) : active()
      if (!tab) return void (await viewOf(newTab(url)))
      if (!tab.view) {
        tab.url = url
        return void (await viewOf(tab))
      }
      navigateView(await viewOf(tab), url)
    },
    async createTab(url: string): Promise<void> {
      await viewOf(newTab(url))
    },
    activate(tabId: string): void {
      activeTabId = find(tabId).tabId
      usedAt = now()
      changed()
      viewChanged()
    },
    async closeTab(tabId: string, fallbackUrl: string): Promise<void> {
      const tab = find(tabId)
      remove(tab, fallbackUrl)
      await closeView(tab)
    },
    async restore(): Promise<void> {
      isSuspended = false
      usedAt = now()
      changed()
    },
    suspend,
    /** Forgets the addresses as well. */
    async clear(): Promise<void> {
      const closing = tabs.splice(0)
      activeTabId = null
      downloads = []
      isSuspended = true
      await Promise.all(closing.map(closeView))
      changed()
    },
  }
}

export function capabilitiesOf(engine: string) {
  return { engine, domSnapshot: true, visibleSurface: true }
}

interface Download extends BrowserUseDownload, Pick<WebDownload, 'saved'> {
  /** What the agent knows of it. */
  toldAs: BrowserUseDownload['state'] | null
}

const UNOPENED: Pick<Tab, 'openerId' | 'view' | 'open' | 'failure'> = {
  openerId: null,
  view: null,
  open: null,
  failure: null,
}
const BLANK = 'about:blank'
const MAX_DOWNLOADS = 5
const MIN_LIFE_MS = 10_000

/** Pages know a failure by the code in its words, and say it in the user's language. */
function failureOf(code: string, words: string): { code: string; message: string } {
  return { code, message: `${code}: ${words}` }
}

/** A server may take its time; a view that goes away meanwhile tells so itself. */
function navigateView(view: WebView, url: string): void {
  view.navigate(url).catch(() => {})
}

function recordOf({ tabId, url, title, open, failure }: Tab, active: boolean): BrowserUseTab {
  const state = open?.state()
  const lastError = state ? state.error : failure
  return {
    tabId,
    url: state?.url ?? url,
    title,
    iconUrl: state?.icon ?? '',
    active,
    loadingState: lastError ? 'error' : state?.loading ? 'loading' : 'idle',
    canGoBack: state?.canGoBack ?? false,
    canGoForward: state?.canGoForward ?? false,
    lastError,
  }
}
