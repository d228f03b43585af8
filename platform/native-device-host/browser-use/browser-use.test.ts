/*
 * Drives the controller through its registered commands, and directly where a test needs more,
 * against a host that lives in memory. The tests share `host`, `stored`, `time` and `events`,
 * which are set up anew before each one. `start` builds a new controller over the same `stored`
 * map, which is how a restart is played. The clock stands still unless a test moves `time`, while
 * the pauses of the controller run on real timers, so what is told late is awaited with
 * `vi.waitFor`.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { BrowserUseSession } from '@quillstead/types/device-surfaces'
import { createMemoryHost, type MemoryHost } from '@quillstead/memory-host/memory-host'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { HostPage } from '../../../shell/host/desktop-host.ts'
import { BROWSER_USE_COMMANDS } from '../command-names.ts'
import type { StoredBrowserSession } from './browser-session-store.ts'
import { registerBrowserUseCommands } from './browser-use-commands.ts'
import { createBrowserUseController } from './browser-use-controller.ts'
import { normalizeComputerUseRect, normalizeComputerUseUrl } from './geometry.ts'

/**
 * Fractions on purpose: 1.4 becomes 1, and the height 0.2 rounds to 0 and is then raised to 1.
 */
const RECT = { x: 1.4, y: 2, width: 300, height: 0.2 }
const OWNER = { ownerSessionKey: 'talk', engine: 'engine' }

let host: MemoryHost
let stored: Map<string, StoredBrowserSession>
let time: number
let events: BrowserUseSession[]
/**
 * Runs the handler of a command, so the checks made there are tested along with the controller.
 */
let call: <Reply = BrowserUseSession>(command: string, payload?: object) => Promise<Reply>
let controller: ReturnType<typeof createBrowserUseController>

/** Another start of the application, with what the last one has stored. */
function start(): void {
  events = []
  const commands = new Map<string, (payload: unknown) => unknown>()
  controller = createBrowserUseController({
    views: host.views,
    pageById: host.windows.pageById,
    sessionStore: {
      initialize: async () => {},
      list: async () => [...stored.values()],
      // A copy, so that later changes to a session can't reach what counts as written.
      save: async (session) => void stored.set(session.browserSessionId, structuredClone(session)),
      remove: async (id) => void stored.delete(id),
    },
    defaultBrowserSessionId: 'default',
    sessionUpdatedEvent: 'updated',
    // There is no main window, so panel requests must name their page.
    getMainWindow: () => null,
    emitToRenderer: (_event, session) => void events.push(session as BrowserUseSession),
    normalizeRect: normalizeComputerUseRect,
    normalizeUrl: normalizeComputerUseUrl,
    keepPicture: async () => ({ url: '', path: '' }),
    now: () => new Date(time).toISOString(),
  })
  registerBrowserUseCommands(
    { register: (name, handler) => void commands.set(name, handler as (payload: unknown) => unknown) },
    { browserUse: controller },
  )
  // Fails at every start if a command has no handler, or a handler has no listed command.
  expect([...commands.keys()].toSorted()).toEqual([...BROWSER_USE_COMMANDS].toSorted())
  // As an async function it turns a handler that throws at once into a rejection, which the tests
  // can await.
  call = async <Reply>(command: string, payload?: object) => (await commands.get(command)!(payload)) as Reply
}

function openWindow() {
  return host.windows.create({
    width: 800,
    height: 600,
    title: '',
    backgroundColor: '',
    pageScript: '',
    spellcheck: false,
    backgroundThrottling: false,
  })
}

/**
 * `more` is spread last, so a test can replace the shared profile or make the session private.
 */
const create = (browserSessionId: string, more: object = {}) =>
  call('browser_use_create_session', { request: { browserSessionId, profileId: 'shared', ...OWNER, ...more } })
const attach = (page: HostPage, browserSessionId: string) =>
  call('browser_use_attach_panel', {
    request: { browserSessionId, ...OWNER, rect: RECT, visible: true, hostWebContentsId: page.id },
  })
const navigate = (browserSessionId: string, url: string) =>
  call('browser_use_navigate', { request: { browserSessionId, url } })
const urlsOf = ({ tabs }: BrowserUseSession) => tabs.map(({ url }) => url)

beforeEach(() => {
  host = createMemoryHost()
  host.answers.visit = (url) => ({ title: `At ${url}` })
  stored = new Map()
  time = 1_000_000
  // Comes after the host, the store and the clock, because `start` and the controller read them.
  start()
})
// Ends the controller that stands at the end of the test, which is the second one where `start`
// was called again.
afterEach(() => controller.closeAllBrowserUseSessions())

test('a session starts no engine before a tab is shown or driven, and comes back after a restart', async () => {
  // Only writes the session down and doesn't restore it, so it isn't among the two that are
  // counted as closed below.
  await controller.createSessionState({ browserSessionId: 'default', profileId: 'default', ...OWNER })
  expect(await create('a')).toMatchObject({ lifecycleState: 'active', tabs: [], persistentProfile: true })
  // Asked again for an existing id, the controller keeps the profile "shared" and ignores "other".
  expect(await create('a', { profileId: 'other' })).toMatchObject({ profileId: 'shared' })
  await create('private', { profileId: 'own', persistentProfile: false })
  expect(host.views.all()).toEqual([])

  await navigate('a', 'https://one.example/')
  await call('browser_use_create_tab', { request: { browserSessionId: 'a', url: 'https://two.example/' } })
  await navigate('private', 'https://secret.example/')
  // Tabs of a session with a lasting profile carry no private profile; the tab of the private one
  // carries its name.
  expect(host.views.all().map(({ options }) => options.privateProfile)).toEqual([null, null, 'own'])
  expect(await controller.closeAllBrowserUseSessions({ preserveCheckpoints: true })).toEqual({ closed: 2 })
  // The writes are only queued by the closing, so `stored` may be read after this and not before.
  await controller.flushCheckpoints()
  expect(host.views.all()).toEqual([])
  expect(JSON.stringify([...stored.values()])).not.toContain('secret')

  start()
  const { sessions } = await call<{ sessions: BrowserUseSession[] }>('browser_use_list_sessions')
  // "private" is missing because its record was never written.
  expect(sessions.map(({ browserSessionId }) => browserSessionId).toSorted()).toEqual(['a', 'default'])
  const restored = await call('browser_use_restore_session', { request: { browserSessionId: 'a' } })
  expect(restored).toMatchObject({ lifecycleState: 'active', activeTabId: restored.tabs[1]!.tabId })
  expect(urlsOf(restored)).toEqual(['https://one.example/', 'https://two.example/'])
  const { page } = openWindow()
  await attach(page, 'a')
  // Two tabs are restored, but only the one in front gets a view when the panel shows it.
  expect(host.views.all().map((view) => view.state().url)).toEqual(['https://two.example/'])
})

test('the panel shows the tab in front, wherever that changes, until its page goes away', async () => {
  const { page } = openWindow()
  await create('a')
  await navigate('a', 'https://one.example/')
  expect(await attach(page, 'a')).toMatchObject({ panel: { attached: true, visible: true } })
  // The addresses of the views that have a place in this page.
  const shown = () => host.views.all().flatMap((view) => (view.places.has(page) ? [view.state().url] : []))
  expect([...host.views.all()[0]!.places.values()]).toEqual([{ x: 1, y: 2, width: 300, height: 1 }])

  const opened = host.views.all()[0]!.openWindow('https://two.example/')
  await vi.waitFor(() => expect(shown()).toEqual(['https://two.example/']))
  // The renderer hears of a change after a pause of 100 ms, so the event comes later than the
  // view.
  await vi.waitFor(() => expect(events.at(-1)?.tabs).toHaveLength(2))
  // What a site has opened it may close, and the user is back where it began.
  const another = { request: { browserSessionId: 'a', url: 'https://three.example/' } }
  const [first, second, third] = (await call('browser_use_create_tab', another)).tabs
  // Puts the opened tab in front of the third. When it ends, the first tab must follow, as its
  // opener, and not the latest one.
  await call('browser_use_activate_tab', { request: { browserSessionId: 'a', tabId: second!.tabId } })
  opened.end(true)
  await vi.waitFor(() => expect(shown()).toEqual(['https://one.example/']))
  // After these two no tab is left, and the fallback address takes their place.
  for (const { tabId } of [first!, third!]) {
    await call('browser_use_close_tab', { request: { browserSessionId: 'a', tabId, fallbackUrl: 'about:blank' } })
  }
  await vi.waitFor(() => expect(shown()).toEqual(['about:blank']))

  await create('b')
  await attach(page, 'b')
  const update = { browserSessionId: 'a', rect: RECT, visible: true, hostWebContentsId: page.id }
  // The page shows "b" by now, so bounds that arrive late for "a" must not bring it back.
  expect(await call('browser_use_update_panel_bounds', { request: update })).toEqual({ updated: false })
  // A reload takes the page's content away, and the panel with it, though nobody has called
  // detach.
  await page.reload()
  await vi.waitFor(() => expect(shown()).toEqual([]))
  await vi.waitFor(() => expect(events.at(-1)?.panel).toEqual({ attached: false, visible: false }))
})

test('a browser that fails is not started again and again, but when somebody wants it', async () => {
  const { page } = openWindow()
  const open = vi.spyOn(host.views, 'open').mockRejectedValue(new Error('No such program'))
  start()
  await create('a')
  // The first attempt reaches the caller as an error. Later ones succeed and show a tab that
  // carries the failure.
  await expect(attach(page, 'a')).rejects.toThrow('No such program')
  const failed = { loadingState: 'error', lastError: { code: 'ERR_BROWSER_UNAVAILABLE' } }
  for (let time = 0; time < 3; time++) expect((await attach(page, 'a')).tabs).toMatchObject([failed])
  // Four attachments, one start: showing a failed tab again doesn't try the engine anew.
  expect(open).toHaveBeenCalledOnce()

  open.mockRestore()
  // A navigation is an explicit wish, so it does start the engine again.
  await navigate('a', 'https://one.example/')
  await attach(page, 'a')
  expect(host.views.all().map((view) => view.places.has(page))).toEqual([true])
})

test('the browser of a new conversation goes on under its id', async () => {
  const { page } = openWindow()
  const privately = { persistentProfile: false, profileId: 'own' }
  await create('new', privately)
  await navigate('new', 'https://one.example/')
  await attach(page, 'new')
  const [view] = host.views.all()
  // The request names its former id, so the session is renamed and its tab comes along.
  expect(urlsOf(await create('talk', { ...privately, formerSessionId: 'new' }))).toEqual(['https://one.example/'])
  expect(await attach(page, 'talk')).toMatchObject({ browserSessionId: 'talk', panel: { visible: true } })
  // The very same view: renaming must not load the page again.
  expect(host.views.all()).toEqual([view])
  view!.change({ title: 'Changed' })
  // The change comes from a view opened under the old id, yet has to be told under the new one.
  await vi.waitFor(() =>
    expect(events.at(-1)).toMatchObject({ browserSessionId: 'talk', tabs: [{ title: 'Changed' }] }),
  )

  // The next new conversation begins with nothing, and nobody is signed in there.
  expect(await create('new', { ...privately, formerSessionId: 'gone' })).toMatchObject({ tabs: [] })
  await navigate('new', 'https://one.example/')
  expect(host.views.all()[1]!.options.privateProfile).not.toBe('own')
})

test('the agent hears once that a download runs, and once where it has ended', async () => {
  // The least that an observation needs from the engine: one frame and no content, so that
  // `output` holds only the notes on downloads.
  host.answers.devtools = () => ({
    frameTree: { frame: { id: 'page', url: 'https://one.example/', loaderId: '1' } },
    nodes: [],
    documents: [],
    cssVisualViewport: {},
  })
  await create('a')
  await navigate('a', 'https://one.example/')
  // The download runs until the test resolves this promise.
  const { promise: saved, resolve: save } = Promise.withResolvers<string>()
  host.views.all()[0]!.download({ name: 'plan.pdf', saved })
  const look = async () => (await controller.observe({ browserSessionId: 'a' })).output.trim()
  // The first look waits for the new download until its patience of 5 seconds ends, in real time.
  // That is why this test has a longer limit.
  expect(await look()).toBe('"plan.pdf" is still being downloaded.')
  // The agent has been told that it runs, so there is nothing new to say.
  expect(await look()).toBe('')
  save('/in/plan.pdf')
  // Each look uses up what it tells. The loop ends with the look that brings the news, so the next
  // one must be empty.
  await vi.waitFor(async () => expect(await look()).toBe('Downloaded "plan.pdf" to /in/plan.pdf'))
  expect(await look()).toBe('')
}, 20_000)

test('the agent hears where its click has led, however busy the page is', async () => {
  await create('a')
  await navigate('a', 'https://one.example/')
  const [view] = host.views.all()
  // Stands for the page's own work: an evaluation is answered only when this has settled.
  let untilFree = Promise.resolve()
  host.answers.devtools = async (method, params) => {
    if (method === 'Runtime.evaluate') await untilFree
    if (params && 'type' in params && params.type === 'mouseReleased') {
      // The page leads on 400 ms after the click, longer than the 150 ms that `settle` allows for
      // a reaction. Only waiting for the evaluations to be answered catches it.
      untilFree = delay(400).then(() => void view!.navigate('https://two.example/'))
    }
    return {}
  }
  const click = { browserSessionId: 'a', action: 'click', point: { x: 1, y: 1 } } as const
  expect(await controller.act(click)).toMatchObject({ url: 'https://two.example/' })
})

test('an engine that ends comes back with its page once, and says so the next time', async () => {
  const { page } = openWindow()
  await create('a')
  await navigate('a', 'https://one.example/')
  await attach(page, 'a')
  host.views.endEngine()
  // The new view must be placed in the page again without another request from it.
  await vi.waitFor(() => expect(host.views.all()[0]?.places.has(page)).toBe(true))
  expect(host.views.all()[0]!.state().url).toBe('https://one.example/')
  // The second end is not made good: the tab shows an error and no view is left.
  host.views.endEngine()
  await vi.waitFor(() => expect(events.at(-1)?.tabs[0]).toMatchObject({ loadingState: 'error' }))
  expect(host.views.all()).toEqual([])
})

test('pruning spares what is seen or was just used', async () => {
  const { page } = openWindow()
  for (const id of ['seen', 'old', 'warm', 'new']) {
    // The sessions are last used at 1,100,000, 1,200,000, 1,300,000 and 1,400,000, in the order of
    // the list.
    time += 100_000
    await create(id)
    await navigate(id, 'https://one.example/')
    if (id === 'seen') await attach(page, id)
  }
  const states = async () => {
    const { sessions } = await call<{ sessions: BrowserUseSession[] }>('browser_use_list_sessions')
    return Object.fromEntries(sessions.map((session) => [session.browserSessionId, session.lifecycleState]))
  }
  // "seen" is visible and "new" has rested 0 ms, so neither is considered. "warm" with 100,000
  // takes the one warm place, and "old" with 200,000 is suspended.
  await call('browser_use_prune_sessions', { policy: { maxWarmSessions: 1, warmTtlMs: 900_000 } })
  expect(await states()).toEqual({ seen: 'active', old: 'suspended', warm: 'active', new: 'active' })
  time += 1_000_000
  // "new" has rested 1,000,000 ms and "warm" 1,100,000, so both are suspended. "old" was suspended
  // before and is past its limit, so it is forgotten; the other two are not, as they were awake
  // when the round began.
  await call('browser_use_prune_sessions', { policy: { warmTtlMs: 900_000, suspendedTtlMs: 900_000 } })
  expect(await states()).toEqual({ seen: 'active', warm: 'suspended', new: 'suspended' })
})

test('a site that nobody sees rests in time, though no other panel closes', async () => {
  await create('a')
  await navigate('a', 'https://one.example/')
  // Only these two are replaced. The age of a session follows `time`, which the test moves itself.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  // The session has rested 0 ms, so it stays open and the next look is set for 960,000 ms from
  // now.
  await call('browser_use_prune_sessions', { policy: { warmTtlMs: 900_000 } })
  expect(host.views.all()).toHaveLength(1)
  // Moved before the timers run, so that the look finds a rest of 1,000,000 ms, which is over the
  // limit.
  time += 1_000_000
  await vi.advanceTimersByTimeAsync(1_000_000)
  await vi.waitFor(() => expect(host.views.all()).toEqual([]))
})

test('clearing takes the panel, the tabs and what was stored of them', async () => {
  const { page } = openWindow()
  await create('a')
  await navigate('a', 'https://one.example/')
  await attach(page, 'a')
  expect(await call('browser_use_clear_data')).toEqual({ removedProfileBytes: 0 })
  // Tells and writes what is still waiting, so that the last event and the store are up to date.
  await controller.flushCheckpoints()
  expect(events.at(-1)).toMatchObject({ tabs: [], panel: { attached: false }, lifecycleState: 'suspended' })
  // The session's record may stay, but no address of its tabs may be left in it.
  expect(JSON.stringify([...stored.values()])).not.toContain('one.example')
  expect(host.views.all()).toEqual([])
})

// A missing request, a navigation without a session id, and an action that doesn't exist.
test.each([
  ['browser_use_create_session', {}],
  ['browser_use_navigate', { request: { url: 'https://one.example/' } }],
  ['browser_use_action_embedded', { request: { browserSessionId: 'a', action: 'destroy' } }],
])('%s refuses %j', async (command, payload) => {
  // All three share one code, so a caller can tell a malformed request from a browser that has
  // failed.
  await expect(call(command, payload)).rejects.toMatchObject({ code: 'INVALID_BROWSER_REQUEST' })
})
