/*
 * Keeps the shared browsers in one map by id and answers requests to create, show, drive, prune
 * and close them. Requests that look up a session first wait for `load`, which brings in the
 * stored ones; the session then does the work and its `record()` is the answer. Changes are
 * reported to `changed`, and after a short pause `tell` sends the record to the renderer and
 * queues a write, unless the session is private. Writes and removals share one queue, so they
 * reach the store in the order they were queued. At shutdown `closeAllBrowserUseSessions` comes
 * first and `flushCheckpoints` after it, because only the flush waits for that queue.
 */
import { randomUUID } from 'node:crypto'
import {
  browserUseProfileId,
  browserUseScopeId,
  type BrowserActionRequest,
  type BrowserActionResult,
  type BrowserNavigationRequest,
  type BrowserObservation,
  type BrowserObserveRequest,
  type BrowserPruningPolicy,
  type BrowserSessionRequest,
  type BrowserUseRect,
  type BrowserUseSession,
  type BrowserUseStatus,
} from '@quillstead/types/device-surfaces'
import type { HostPage, HostViews, HostWindow } from '../../../shell/host/desktop-host.ts'
import { DeviceHostError } from '../errors.ts'
import type { BrowserSessionStore, StoredBrowserSession } from './browser-session-store.ts'
import { capabilitiesOf, createBrowserSession, type BrowserSession } from './browser-session.ts'
import { actOnPage, newDownloads } from './page-actions.ts'
import { createPageObservations, type KeepPicture } from './page-observation.ts'
import { createTypedAddresses } from './typed-addresses.ts'
import { createBrowserPanels, type PanelPlace } from './panels.ts'

export interface BrowserUseControllerOptions {
  sessionStore: BrowserSessionStore
  views: HostViews
  pageById(id: number): HostPage | null
  defaultBrowserSessionId: string
  sessionUpdatedEvent: string
  getMainWindow: () => HostWindow | null
  emitToRenderer: (event: string, payload: unknown) => void
  /**
   * Null makes `placeOf` refuse the panel with `INVALID_BROWSER_PANEL`.
   */
  normalizeRect: (rect: unknown) => BrowserUseRect | null
  normalizeUrl: (url: unknown) => string
  keepPicture: KeepPicture
  /** ISO date-time text in UTC. */
  now: () => string
}

/**
 * Derived from the factory, so a method added to the returned object is in the type at once.
 */
export type BrowserUseController = ReturnType<typeof createBrowserUseController>

/** The browsers that users and their agents share: their tabs, and where pages show them. */
export function createBrowserUseController(options: BrowserUseControllerOptions) {
  const { sessionStore, views, defaultBrowserSessionId, normalizeRect, normalizeUrl } = options
  // Milliseconds since the epoch, to be compared with `usedAt()` and the limits of a pruning
  // policy.
  const now = () => Date.parse(options.now())
  // Holds suspended sessions too. The key must equal `session.id()`, which is why `rename` moves
  // the entry.
  const sessions = new Map<string, BrowserSession>()
  // One instance serves `observe` and `act`, so that a ref given out by the first can be resolved
  // by the second.
  const observations = createPageObservations(options.keepPicture)
  const typed = createTypedAddresses()
  const panels = createBrowserPanels({
    // Goes through `find`, so showing a browser that has been closed fails with
    // `BROWSER_SESSION_NOT_FOUND`.
    viewOf: async (id) => (await find(id)).shownView(),
    dropped: (id) => changed(id),
  })
  /** By session: it is told and stored a moment after its first change. */
  const waiting = new Map<string, NodeJS.Timeout>()
  // The tail of the write queue: each `save` hangs its write on this promise and replaces it.
  let saving: Promise<void> = Promise.resolve()
  let loading: Promise<void> | null = null
  /** Whether the last browser that a page made was for a private visit: those that the agent makes are like it. */
  let isPrivate = true
  let isClosing = false

  /** What earlier starts have left, all of it suspended. */
  function load(): Promise<void> {
    // Callers share one reading of the store, however many arrive while it runs.
    loading ??= sessionStore.list().then(
      (stored) => {
        // A session that is already in the map wins over its stored record. Stored ones are added
        // as not private, since `tell` doesn't write private ones.
        for (const session of stored) if (!sessions.has(session.browserSessionId)) add(session, false)
      },
      (error: unknown) => {
        // Forgets the failed attempt, so that the next request reads the store again instead of
        // getting the same error for ever.
        loading = null
        throw error
      },
    )
    return loading
  }

  function add(stored: StoredBrowserSession, privately: boolean): BrowserSession {
    const session: BrowserSession = createBrowserSession({
      stored,
      isPrivate: privately,
      openView: views.open,
      // The callbacks ask for `session.id()` each time they run. An id captured here would be out
      // of date after `rename`.
      panel: () => panels.of(session.id()),
      changed: () => changed(session.id()),
      // What goes wrong stands in the tab's record.
      viewChanged: () => void (isClosing || panels.refresh(session.id()).catch(() => changed(session.id()))),
      now,
    })
    sessions.set(session.id(), session)
    return session
  }

  function rename(session: BrowserSession, names: BrowserSessionRequest): void {
    // The caller makes sure that the new id is free; otherwise the session under it would be
    // replaced in the map. A timer still waiting for the former id does no harm, as `tell` finds
    // no session there.
    const [former, id] = [session.id(), names.browserSessionId]
    sessions.delete(former)
    session.rename(names)
    sessions.set(id, session)
    panels.rename(former, id)
    // Queued before the record is written under its new id, which `changed` puts off until its
    // pause is over.
    save(() => sessionStore.remove(former))
    changed(id)
  }

  function changed(id: string): void {
    // The first change starts the pause and later ones join it, so a steady stream of changes
    // can't put off the telling. Ids that have left the map are ignored, which silences a session
    // while `closeSession` clears it.
    if (waiting.has(id) || !sessions.has(id)) return
    // `unref` lets the process end during the pause; what is still waiting then is written only if
    // `flushCheckpoints` is called.
    waiting.set(id, setTimeout(tell, TELLING_PAUSE_MS, id).unref())
  }

  let nextLook: NodeJS.Timeout | undefined

  /** Spares what somebody sees, and what was used a moment ago. Looks again when the next one has rested long enough. */
  async function prune(policy: BrowserPruningPolicy): Promise<void> {
    await load()
    // A limit that the policy leaves out becomes infinite and so puts nothing to rest.
    const { maxWarmSessions = Infinity, warmTtlMs = Infinity, suspendedTtlMs = Infinity } = policy
    const unseen = [...sessions.values()]
      .filter((session) => !panels.of(session.id()).visible)
      .map((session) => ({ session, restsFor: now() - session.usedAt() }))
      .sort((one, other) => one.restsFor - other.restsFor)
    const idle = unseen.filter(({ restsFor }) => restsFor >= MIN_REST_MS)
    const warm = idle.filter(({ session }) => !session.isSuspended())
    // The list runs from the latest used to the longest idle, so the surplus is at its end. With
    // `maxWarmSessions` 1 and rests of 100,000 and 200,000 ms, index 1 is suspended. Visible
    // sessions and those used within the last minute don't count towards the limit.
    const surplus = warm.filter(({ restsFor }, index) => index >= maxWarmSessions || restsFor > warmTtlMs)
    // Chosen before anything is suspended below, so a session put to rest in this round is not
    // also forgotten in it. The default session stays, because `status` reads the engine from it.
    const forgotten = idle.filter(
      ({ session, restsFor }) =>
        session.isSuspended() && restsFor > suspendedTtlMs && session.id() !== defaultBrowserSessionId,
    )
    await Promise.all([
      ...surplus.map(({ session }) => session.suspend()),
      ...forgotten.map(({ session }) => closeSession(session.id())),
    ])

    // No await lies between this and the new timer, so two prunings that overlap leave one timer
    // behind, not two.
    clearTimeout(nextLook)
    // Asked after the suspending, so only sessions still awake count. With none left the maximum
    // is -Infinity, the wait becomes infinite and no timer is set.
    const rested = Math.max(...unseen.filter(({ session }) => !session.isSuspended()).map(({ restsFor }) => restsFor))
    // With a `warmTtlMs` of 900,000 and a longest rest of 0 the next look comes after 960,000 ms.
    // The added minute also keeps a session that is already over its limit from being looked at
    // without a pause.
    const restsUntil = Math.max(warmTtlMs - rested, 0) + MIN_REST_MS
    // A site that can't be put to rest is looked at when the next panel closes.
    if (!isClosing && Number.isFinite(restsUntil)) {
      nextLook = setTimeout(() => void prune(policy).catch(() => {}), restsUntil).unref()
    }
  }

  function tell(id: string): void {
    // The flush and the closing call this before the pause is over, so the timer must go as well.
    // Without its entry in `waiting`, the next change starts a new pause.
    clearTimeout(waiting.get(id))
    waiting.delete(id)
    const session = sessions.get(id)
    if (!session) return
    options.emitToRenderer(options.sessionUpdatedEvent, session.record())
    if (!session.isPrivate) save(() => sessionStore.save(session.toStore()))
  }

  /** One after the other. A failure is told by `flushCheckpoints`. */
  function save(write: () => Promise<void>): void {
    saving = saving.then(write)
    // Only marks the rejection as handled, so that it isn't reported as unhandled. `saving` itself
    // stays rejected for the flush to find.
    saving.catch(() => {})
  }

  async function find(id: string): Promise<BrowserSession> {
    await load()
    const session = sessions.get(id)
    if (!session) throw new DeviceHostError('BROWSER_SESSION_NOT_FOUND', 'This browser has been closed')
    return session
  }

  async function findOrCreate(id: string): Promise<BrowserSession> {
    await load()
    // The id of a conversation's session is the prefix followed by the owner's key; any other id
    // serves as the key itself.
    const ownerSessionKey = id.startsWith(OWNED) ? id.slice(OWNED.length) : id
    const profileId = browserUseProfileId(ownerSessionKey, isPrivate ? 'conversation' : 'shared')
    const engine = (await status()).defaultEngine ?? ''
    const request = { browserSessionId: id, ownerSessionKey, profileId, persistentProfile: !isPrivate, engine }
    // Looked up only after the last await, and `create` runs without a pause, so two requests for
    // one unknown id end up with the same session.
    return sessions.get(id) ?? create(request)
  }

  function create(request: BrowserSessionRequest): BrowserSession {
    const { persistentProfile = true, downloadDirectory = '', formerSessionId: _, ...names } = request
    if (!request.browserSessionId) {
      throw new DeviceHostError('INVALID_BROWSER_SESSION', 'A browser session needs an id')
    }
    // Tabs of one private profile know each other, and a renamed session has kept its own.
    const isTaken = [...sessions.values()].some((other) => other.isPrivate && other.profileId === names.profileId)
    const profileId = isTaken ? `${names.profileId}-${randomUUID()}` : names.profileId
    const stored = { ...names, profileId, downloadDirectory, tabs: [], activeTabId: null, usedAt: now() }
    const session = add(stored, !persistentProfile)
    changed(request.browserSessionId)
    return session
  }

  async function createSessionState(request: BrowserSessionRequest): Promise<BrowserUseSession> {
    await load()
    // An existing session is answered as it is; a different profile or engine in the request
    // changes nothing.
    return (sessions.get(request.browserSessionId) ?? create(request)).record()
  }

  async function status(): Promise<BrowserUseStatus> {
    await load()
    // Null until the default session exists, and then `defaultEngine` is null too.
    const engineCapabilities = sessions.get(defaultBrowserSessionId)?.record().engineCapabilities ?? null
    return {
      capability: 'browser_use',
      available: views.available(),
      defaultEngine: engineCapabilities?.engine ?? null,
      engineCapabilities: engineCapabilities && capabilitiesOf(engineCapabilities.engine),
      sessions: [...sessions.values()].map((session) => session.record()),
    }
  }

  function pageOf(pageId: number | undefined): HostPage {
    // A request without a page id is meant for the main window.
    const page = pageId === undefined ? options.getMainWindow()?.page : options.pageById(pageId)
    if (!page) throw new DeviceHostError('BROWSER_PAGE_GONE', 'The page that wants to show a browser has gone')
    return page
  }

  function placeOf({ browserSessionId, rect, visible }: PanelRequest): PanelPlace {
    const place = normalizeRect(rect)
    if (!place) throw new DeviceHostError('INVALID_BROWSER_PANEL', 'A browser needs a place in the page')
    return { browserSessionId, rect: place, visible }
  }

  async function closeSession(id: string): Promise<void> {
    await load()
    const session = sessions.get(id)
    if (!session) return
    clearTimeout(waiting.get(id))
    waiting.delete(id)
    // Leaves the map before the first wait, so requests that arrive during the clearing find it
    // closed. The removal is queued after any write of this session that is already in the queue.
    sessions.delete(id)
    await session.clear()
    save(() => sessionStore.remove(id))
  }

  return {
    status,
    /** Writes down a session and starts nothing. Asked again for one that exists, it answers that. */
    createSessionState,
    async createSession(request: BrowserSessionRequest): Promise<BrowserUseSession> {
      await load()
      const former = sessions.get(request.formerSessionId ?? '')
      // If the new id is already in use, the former session stays where it is and the existing one
      // is answered.
      if (former && !sessions.has(request.browserSessionId)) rename(former, request)
      // `findOrCreate` reads this for sessions that the agent begins by itself.
      // `createSessionState` alone leaves it as it was.
      isPrivate = request.persistentProfile === false
      await createSessionState(request)
      const session = await find(request.browserSessionId)
      await session.restore()
      return session.record()
    },
    closeSession,
    async restoreSession(id: string): Promise<BrowserUseSession> {
      const session = await find(id)
      await session.restore()
      return session.record()
    },
    async suspendSession(id: string): Promise<BrowserUseSession> {
      const session = await find(id)
      await session.suspend()
      return session.record()
    },
    async touchSession(id: string): Promise<BrowserUseSession> {
      const session = await find(id)
      session.use()
      return session.record()
    },

    prune,

    async attachPanel(request: PanelRequest & { ownerRunId?: string }): Promise<BrowserUseSession> {
      const session = await find(request.browserSessionId)
      session.use(request.ownerRunId)
      // The page and the place are checked before `attach` is called, so a bad request leaves the
      // panels as they were.
      await panels.attach(pageOf(request.hostWebContentsId), placeOf(request))
      changed(request.browserSessionId)
      return session.record()
    },
    async updatePanel(request: PanelRequest): Promise<{ updated: boolean }> {
      // False when the page's panel shows another browser by now, as with bounds that arrive late.
      return { updated: await panels.update(pageOf(request.hostWebContentsId), placeOf(request)) }
    },
    async detachPanel(pageId?: number, browserSessionId?: string): Promise<BrowserUseSession | null> {
      // Without an id in the request, the answer of `detach` says which browser was shown. A
      // session closed meanwhile gives null.
      const id = (await panels.detach(pageOf(pageId), browserSessionId)) ?? browserSessionId
      if (id) changed(id)
      return sessions.get(id ?? '')?.record() ?? null
    },

    async navigate({ browserSessionId, tabId, url }: BrowserNavigationRequest): Promise<BrowserUseSession> {
      const session = await findOrCreate(browserSessionId)
      await session.navigate(normalizeUrl(url), tabId)
      return session.record()
    },
    async createTab({ browserSessionId, url }: BrowserNavigationRequest): Promise<BrowserUseSession> {
      const session = await findOrCreate(browserSessionId)
      await session.createTab(normalizeUrl(url))
      return session.record()
    },
    async activateTab(id: string, tabId: string): Promise<BrowserUseSession> {
      const session = await find(id)
      session.activate(tabId)
      return session.record()
    },
    async closeTab(id: string, tabId: string, fallbackUrl: string): Promise<BrowserUseSession> {
      const session = await find(id)
      await session.closeTab(tabId, normalizeUrl(fallbackUrl))
      return session.record()
    },
    async go(id: string, step: -1 | 1): Promise<BrowserUseSession> {
      const session = await find(id)
      await (await session.view()).go(step)
      return session.record()
    },
    async stopLoading(id: string): Promise<BrowserUseSession> {
      const session = await find(id)
      // `front()` may be null, and then there is nothing to stop; `go` asks for `view()` instead
      // because it needs a page.
      await session.front()?.stop()
      return session.record()
    },

    async observe(request: BrowserObserveRequest): Promise<BrowserObservation> {
      const session = await findOrCreate(request.browserSessionId)
      session.use(request.runId)
      const view = await session.view(request.tabId)
      // Read after `view()`, since the `!` relies on a tab being in front by then.
      const tabId = request.tabId ?? session.activeTabId()!
      // May wait some seconds for downloads that have just begun, so it comes before the page is
      // looked at and not after.
      const notes = await newDownloads(session)
      const seen = await observations.observe(view, { tabId, screenshot: request.screenshot === true })
      return { ...seen, output: [...notes, seen.output].join('\n') }
    },
    async act(request: BrowserActionRequest): Promise<BrowserActionResult> {
      const session = await findOrCreate(request.browserSessionId)
      session.use(request.runId)
      return actOnPage(await session.view(), request, observations, session, typed)
    },

    /** Deletes what websites have stored, and which were open. */
    async clearData(): Promise<{ removedProfileBytes: number }> {
      await load()
      // Panels go first, so that none asks for a view while the sessions are being cleared. The
      // websites' data goes last, when the sessions have let go of their tabs. The sessions
      // themselves stay in the map.
      await panels.detachAll()
      await Promise.all([...sessions.values()].map((session) => session.clear()))
      return { removedProfileBytes: await views.clear() }
    },

    /** Pages drop their panels themselves; a window needs nothing more. */
    bindHostWindow(_window: HostWindow): void {},

    /** Answers how many sessions were open. What is kept of them is written first, or deleted. */
    async closeAllBrowserUseSessions({ preserveCheckpoints = false } = {}): Promise<{ closed: number }> {
      // Set before anything is closed: from here on views that end don't refresh their panels, and
      // `prune` sets no further timer. Nothing sets it back.
      isClosing = true
      clearTimeout(nextLook)
      // Counted before the closing, which would leave none of them open.
      const open = [...sessions.values()].filter((session) => !session.isSuspended())
      for (const id of waiting.keys()) tell(id)
      if (preserveCheckpoints) await Promise.all(open.map((session) => session.suspend()))
      else await Promise.all([...sessions.keys()].map(closeSession))
      return { closed: open.length }
    },
    async flushCheckpoints(): Promise<void> {
      for (const id of waiting.keys()) tell(id)
      // Read after the loop, so it includes the writes just queued. A write that failed rejects
      // here.
      await saving
    },
  }
}

export interface PanelRequest {
  browserSessionId: string
  /**
   * Comes from a page unchecked; `placeOf` turns it into whole pixels or refuses it.
   */
  rect: unknown
  visible: boolean
  /** The page that asks; added by the shell. */
  hostWebContentsId?: number
}

const TELLING_PAUSE_MS = 100
const MIN_REST_MS = 60_000
/** How the sessions of conversations begin. */
const OWNED = browserUseScopeId('-').slice(0, -1)
