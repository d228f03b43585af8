/*
 * Runs one set of tests against the real window host and against the host in memory, so that code
 * tested with the second can rely on the first behaving alike. Two start functions hide how a key,
 * a navigation or a wanted window comes about in each. The tests of one host share it and the list
 * of windows opened so far, so their order matters: the last one closes them all.
 */
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { createMemoryHost } from '../../platform/memory-host/memory-host.ts'
import type { DesktopHost, HostPage, HostWindow, WindowOptions } from '../../shell/host/desktop-host.ts'
import { playUser, startTestHost } from './test-host.ts'

/** A host whose pages hold their name and the bridge. The page at /slow loads once it is let. */
interface HostInTest {
  host: DesktopHost
  letSlowPageLoad(): void
  /** The user presses it in the page, with Control and Shift. */
  press(window: HostWindow, key: string): Promise<void>
  /** What a script of the page does; a host in memory plays it. */
  follow(page: HostPage, url: string): Promise<void>
  wantWindow(page: HostPage, url: string): Promise<void>
  close(): Promise<void>
}

const ADDRESS = 'quillstead://app'

async function startWindowHost(): Promise<HostInTest> {
  const slow = Promise.withResolvers<void>()
  const host = await startTestHost({})
  // The title of a page is its path. A request for /slow stays unanswered while the promise is
  // open, which keeps a load under way for as long as a test needs it.
  host.schemes.handle('quillstead', async ({ url }) => {
    const name = new URL(url).pathname
    if (name === '/slow') await slow.promise
    return new Response(`<title>${name}</title>`, { headers: { 'content-type': 'text/html' } })
  })
  return {
    host,
    letSlowPageLoad: slow.resolve,
    // The key is played with Control here and with command in memory; a chord that asks for
    // command must be met by both.
    press: async (window, key) => (await playUser(window)).press(key, { control: true, shift: true }),
    follow: (page, url) => page.evaluate(`void (location.href = '${url}')`),
    wantWindow: (page, url) => page.evaluate(`void open('${url}')`),
    close: host.close,
  }
}

async function startMemoryHost(): Promise<HostInTest> {
  const slow = Promise.withResolvers<void>()
  const host = createMemoryHost()
  // Returns the promise for /slow, so the load waits for it; other addresses get undefined.
  host.answers.load = (url) => (url.endsWith('/slow') ? slow.promise : undefined)
  await host.app.whenReady()
  // The common page type has no methods for playing the user or a script. The host's own object
  // for the same page has them and is found by identity.
  const pageOf = (page: HostPage) => host.windows.all().find((window) => window.page === page)!.page
  return {
    host,
    letSlowPageLoad: slow.resolve,
    press: async ({ page }, key) => void pageOf(page).pressKeys({ key, command: true, shift: true }),
    follow: async (page, url) => void pageOf(page).navigate(url),
    wantWindow: async (page, url) => pageOf(page).wantWindow(url),
    close: async () => {},
  }
}

const OPTIONS: WindowOptions = {
  width: 800,
  height: 600,
  title: 'Test',
  backgroundColor: '#ffffff',
  spellcheck: false,
  backgroundThrottling: false,
  pageScript: 'messages.expose("bridge", messages)',
}

describe.each([
  ['the window host', startWindowHost],
  ['the host in memory', startMemoryHost],
])('%s', (_name, start) => {
  let room: HostInTest
  const opened: HostWindow[] = []
  beforeAll(async () => {
    room = await start()
    // With its last window the host would end.
    await openWindow()
  })
  afterAll(() => room.close())

  function createWindow(): HostWindow {
    // Each window is noted, even one that a test destroys itself, so that the last test can close
    // whatever is left.
    const window = room.host.windows.create(OPTIONS)
    opened.push(window)
    return window
  }

  async function openWindow(): Promise<HostWindow> {
    const window = createWindow()
    await window.load(`${ADDRESS}/`)
    return window
  }

  test('a page is loading from the order until everybody hears that it has loaded', async () => {
    const window = createWindow()
    const { page } = window
    // The state is noted together with the event, at the moment it is heard. A look afterwards
    // could not tell whether loading had ended before or after the listeners were called.
    const seen: [string, boolean][] = [['created', page.isLoading()]]
    for (const event of ['document', 'load-finished'] as const)
      page.on(event, () => seen.push([event, page.isLoading()]))
    const loaded = window.load(`${ADDRESS}/`)
    // Read without waiting in between, so the page must count as loading as soon as load has been
    // called.
    seen.push(['ordered', page.isLoading()])
    await loaded
    seen.push(['loaded', page.isLoading()])
    expect(seen).toEqual([
      ['created', false],
      ['ordered', true],
      ['document', true],
      ['load-finished', false],
      ['loaded', false],
    ])
  })

  test('a load gives way to the next one without a word, and fails with its window', async () => {
    const window = await openWindow()
    const finished = vi.fn()
    window.page.on('load-finished', finished)
    const first = window.load(`${ADDRESS}/slow`)
    // The first load never gets its page, yet its promise must resolve once the second has taken
    // over. Listeners hear of one finished load and not of two.
    await Promise.all([first, window.load(`${ADDRESS}/next`)])
    expect(finished).toHaveBeenCalledOnce()
    expect(window.page.isLoading()).toBe(false)

    // Destroying the window rejects the load under way, and a new load on the destroyed window is
    // rejected as well. Neither may leave the page marked as loading.
    const last = window.load(`${ADDRESS}/slow`)
    window.destroy()
    await expect(last).rejects.toThrow('cannot be loaded')
    await expect(window.load(`${ADDRESS}/`)).rejects.toThrow('cannot be loaded')
    expect(window.page.isLoading()).toBe(false)
  })

  test('whoever hears that a window has closed finds it gone', async () => {
    const { windows } = room.host
    const window = await openWindow()
    const { page } = window
    const seen: unknown[] = []
    // Returns a listener that asks the host at the moment of the event, so the entries show what
    // another listener would find then.
    const look = (event: string) => () => {
      seen.push([event, windows.pageById(page.id), windows.windowOf(page), page.isDestroyed(), window.isDestroyed()])
    }
    page.on('destroyed', look('destroyed'))
    window.on('closed', look('closed'))
    window.destroy()
    // The second call must do nothing; otherwise the list below would hold more than two entries.
    window.destroy()
    expect(seen).toEqual([
      ['destroyed', null, null, true, true],
      ['closed', null, null, true, true],
    ])
    expect([window.isFocused(), window.isVisible()]).toEqual([false, false])
    await expect(page.evaluate('1')).rejects.toThrow()
    await expect(page.capturePng()).rejects.toThrow()
    // What expects an answer rejects on a page that is gone, while sending and focusing are passed
    // over in silence. A throw here would fail the test.
    page.send('news', 1)
    window.focus()
  })

  test('the shell is asked about everything but its own loads', async () => {
    const { page } = await openWindow()
    const asked: string[] = []
    page.on('will-navigate', (event, url) => {
      asked.push(url)
      // Foreign addresses are stopped and the application's own may go on, so the last navigation
      // can finish.
      if (!url.startsWith(ADDRESS)) event.preventDefault()
    })
    page.on('window-wanted', (url) => asked.push(`window ${url}`))
    await room.follow(page, 'https://example.com/')
    // Waiting for the entry before the next step fixes the order of the list that is compared at
    // the end.
    await vi.waitFor(() => expect(asked).toHaveLength(1))
    await room.wantWindow(page, 'https://example.com/window')
    await vi.waitFor(() => expect(asked).toHaveLength(2))
    const finished = vi.fn()
    page.on('load-finished', finished)
    await room.follow(page, `${ADDRESS}/next`)
    await vi.waitFor(() => expect(finished).toHaveBeenCalledOnce())
    expect(asked).toEqual(['https://example.com/', 'window https://example.com/window', `${ADDRESS}/next`])
    expect(room.host.windows.pageById(page.id + 1)).toBeNull()
  })

  test('a key that several want goes to the first', async () => {
    const window = await openWindow()
    const heard: string[] = []
    const chord = (key: string) => ({ key, command: true, shift: true })
    // The listener gets the position of the chord in its own list. So y is 1 for the first and 0
    // for the second, which shows who was given the key.
    const stop = window.page.captureKeys([chord('x'), chord('y')], (index) => heard.push(`first ${index}`))
    window.page.captureKeys([chord('y'), chord('z')], (index) => heard.push(`second ${index}`))
    // The capital letter must match the chord y, since Shift is held.
    await room.press(window, 'Y')
    await room.press(window, 'z')
    await vi.waitFor(() => expect(heard).toEqual(['first 1', 'second 1']))
    // Once the first has stopped, the same key falls to the second, which had asked for it all
    // along.
    stop()
    await room.press(window, 'y')
    await vi.waitFor(() => expect(heard).toEqual(['first 1', 'second 1', 'second 0']))
  })

  test('a page asks, hears of failures by their message, and is told of events', async () => {
    const { messages } = room.host
    const { page } = await openWindow()
    messages.handle('double', ({ sender }, value) => [sender === page, Number(value) * 2])
    messages.handle('fail', () => {
      throw Object.assign(new TypeError('Disk full'), { path: '/secret' })
    })
    // A name has one handler at a time, and a second is refused instead of replacing the first.
    expect(() => messages.handle('fail', () => 1)).toThrow('has a handler already')
    const off = messages.handle('gone', () => 1)
    // Takes the handler away again, so a call to this name fails like one that never had any.
    off()
    expect(await page.evaluate('bridge.invoke("double", 21)')).toEqual([true, 42])
    const failures = ['fail', 'gone'].map((name) => `bridge.invoke('${name}').catch((error) => error.message)`)
    expect(await page.evaluate(`Promise.all([${failures.join()}])`)).toEqual(['Disk full', 'Nobody answers on "gone"'])

    const reports: unknown[] = []
    messages.on('report', ({ sender }, value) => reports.push([sender.id, value]))
    // The promise is not awaited yet, as it resolves with the event. The call after it is awaited,
    // so the page has its listener before the event is sent.
    const news = page.evaluate('new Promise((resolve) => bridge.on("news", resolve))')
    await page.evaluate('bridge.send("report", 7)')
    page.send('news', { at: 5 })
    expect(await news).toEqual({ at: 5 })
    await vi.waitFor(() => expect(reports).toEqual([[page.id, 7]]))
    await expect(page.evaluate('missing.member')).rejects.toThrow('missing is not defined')
  })

  test('what must come before the engine is refused after it, and how it draws is known then', async () => {
    // The engine has been running since the set-up, so the calls below come too late. Both hosts
    // must refuse them aloud, since a switch that was silently dropped would be hard to notice.
    const { app, schemes } = room.host
    for (const state of Object.values(await app.gpuFeatures())) expect(state).toBeTypeOf('string')
    expect(() => app.setEngineSwitch('a', 'b')).toThrow('must come before')
    expect(() => app.setUserDataPath('/elsewhere')).toThrow('must come before')
    expect(() => schemes.grantPrivileges([{ scheme: 'late', privileges: {} }])).toThrow('must come before')
  })

  test('a dialog ends with its window, and a quit can be refused', async () => {
    const { app, dialogs } = room.host
    const window = await openWindow()
    const stay = vi.fn()
    app.on('before-quit', (event) => {
      stay()
      event.preventDefault()
    })
    // The listener is asked during the call itself, and its refusal leaves the host running for
    // the rest of the tests.
    app.quit()
    expect(stay).toHaveBeenCalledOnce()
    window.destroy()
    // The window is already gone, so the dialogs end without a choice: null for saving and an
    // empty list for opening.
    expect(await dialogs.save(window, {})).toBeNull()
    expect(await dialogs.open(window, { folders: true })).toEqual([])
    expect(await dialogs.open(window, {})).toEqual([])
  })
  test('the end of the last window is told once, in a later turn', async () => {
    const allClosed = vi.fn()
    room.host.app.on('all-windows-closed', allClosed)
    // Some of these windows were destroyed by earlier tests, which is harmless because a repeated
    // call does nothing.
    for (const window of opened) window.destroy()
    // The event must not come from within destroy, so the code that closes the windows can finish
    // first.
    expect(allClosed).not.toHaveBeenCalled()
    await vi.waitFor(() => expect(allClosed).toHaveBeenCalledOnce())
  })
})
