/*
 * Tests the life of the host's windows: system settings, captured keys, loading, closing, and the
 * crash of the page engine. The earlier tests share one host and depend on their order, since
 * `window` keeps that host alive until one test destroys it on purpose and so ends the
 * application. Tests after that start a host of their own with `startOwnHost`. Several tests reach
 * past the host to its engine process, whose number comes from `enginePid`.
 */
import { existsSync } from 'node:fs'
import { readFile, readlink } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import type { HostWindow } from '../../shell/host/desktop-host.ts'
import { playUser, startTestHost, type TestHost } from './test-host.ts'

const pages = { '/': '<title>Home</title>', '/other': '<title>Other</title>' }

/** Most tests share it. */
let host: TestHost
/** With its last window the host would end, so this one is always open. */
let window: HostWindow

beforeAll(async () => {
  // Language and time format come from two different locales, so a page has to get `zh-CN` from
  // one and a 24-hour clock from the other.
  const settings = { LANGUAGE: '', LC_ALL: '', LANG: 'zh_CN.UTF-8', LC_TIME: 'en_GB.UTF-8' }
  host = await startTestHost(pages, undefined, null, settings)
  window = await host.open('quillstead://app/')
})
afterAll(() => host?.close())

async function startOwnHost(): Promise<TestHost> {
  const own = await startTestHost(pages)
  // Registered right after the start, so the host is closed even if the test fails. This works
  // only while a test is running.
  onTestFinished(own.close)
  return own
}

test('a dark page leaves a mark for the next start', async () => {
  const mark = join(host.userDataPath, 'dark-windows')
  // The mark must not exist yet, so no earlier test may darken a page of the shared host.
  expect(existsSync(mark)).toBe(false)
  await window.page.evaluate(`document.documentElement.style.colorScheme = 'dark', dispatchEvent(new Event('resize'))`)
  await vi.waitFor(() => expect(existsSync(mark)).toBe(true))
})

test('the engine listens on no port', async () => {
  const commandLine = await readFile(`/proc/${await enginePid(host.userDataPath)}/cmdline`, 'utf8')
  expect(commandLine).toContain('--remote-debugging-pipe')
  expect(commandLine).not.toContain('--remote-debugging-port')
})

test('pages know the language and the clock of the system, in every window and for as long as one is there', async () => {
  const first = window
  const second = await host.open('quillstead://app/')
  // The shared variable moves to the second window before the first is destroyed. Later tests then
  // find a living window, and the host never loses its last one here.
  window = second
  // The date is built from local parts, so 15:00 comes out in any time zone. The empty list of
  // locales asks for the page's default, which is the setting under test.
  const told = ({ page }: HostWindow) =>
    page.evaluate('[navigator.languages.join(), new Date(2026, 0, 31, 15).toLocaleString([], { timeStyle: "short" })]')
  const expected = ['zh-CN,zh', '15:00']
  expect(await told(first)).toEqual(expected)
  expect(await told(second)).toEqual(expected)
  first.destroy()
  await vi.waitFor(() => expect(first.isDestroyed()).toBe(true))
  expect(await told(second)).toEqual(expected)
  await second.load('quillstead://app/other')
  expect(await told(second)).toEqual(expected)
})

test('chosen keys reach the shell once a press and never the page', async () => {
  const pressed: number[] = []
  const stop = window.page.captureKeys(
    [
      { key: 'k', command: false, shift: false },
      { key: 'n', command: true, shift: true },
    ],
    (index) => pressed.push(index),
  )
  // Sends a made-up key event through the page and returns two answers: whether a listener of the
  // page saw it, and whether its default action was left alone. A captured key gives `[false,
  // false]`, an untouched one `[true, true]`.
  const press = (init: object) =>
    window.page.evaluate(`{
    let seen = false
    addEventListener('keydown', () => { seen = true }, { once: true })
    const event = new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...${JSON.stringify(init)} })
    const allowed = document.documentElement.dispatchEvent(event);
    [seen, allowed]
  }`)
  const chord = { key: 'N', ctrlKey: true, shiftKey: true }
  expect(await press(chord)).toEqual([false, false])
  // A repeat is withheld from the page too, but not reported. The next press has a Cyrillic letter
  // and matches by its physical key, `KeyN`. Three captured events thus give only two reports,
  // both with index 1, the place of `n` in the list.
  expect(await press({ ...chord, repeat: true })).toEqual([false, false])
  expect(await press({ key: 'Т', code: 'KeyN', ctrlKey: true, shiftKey: true })).toEqual([false, false])
  // The engine's own new window is cancelled, yet the page may use the key.
  expect(await press({ key: 'n', ctrlKey: true })).toEqual([true, false])
  expect(await press({ key: 'n' })).toEqual([true, true])
  await vi.waitFor(() => expect(pressed).toEqual([1, 1]))
  stop()
  // `k` without modifiers was the first captured key, so its return to the page shows that the
  // capture has ended. That takes a moment, hence the retry.
  await vi.waitFor(async () => expect(await press({ key: 'k' })).toEqual([true, true]))
})

/**
 * The title turns from "Begun" to "Loaded" only with the load event, which waits for the style
 * sheet. It therefore tells a complete page from one that was stopped halfway.
 */
const PAGE = `<!doctype html>
<title>Begun</title>
<link rel="stylesheet" href="/style.css">
<body><script>addEventListener('load', () => { document.title = 'Loaded' })</script>`

/** The engine takes Escape for "stop loading", and would leave the window with what it has by then. */
test.each(['/document', '/style.css'])(
  'a page loads although Escape is pressed while it waits for %s',
  async (path) => {
    const asked = vi.fn()
    const pressed = Promise.withResolvers<void>()
    // This handler belongs to the shared host and is not set back at the end, so later tests with
    // that host cannot count on the pages it was started with.
    host.schemes.handle('quillstead', async ({ url }) => {
      const { pathname } = new URL(url)
      if (pathname === path) {
        asked()
        await pressed.promise
      }
      const headers = { 'content-type': pathname.endsWith('.css') ? 'text/css' : 'text/html' }
      return new Response(pathname === '/document' ? PAGE : '', { headers })
    })
    const loading = await host.open('quillstead://app/start')
    onTestFinished(() => loading.destroy())
    const { press } = await playUser(loading)

    // Must not be awaited yet: the answer is held back until `pressed` is resolved below, so
    // waiting here would never end. Escape is pressed only once the request has arrived, which
    // puts it in the middle of the wait.
    const loaded = loading.load('quillstead://app/document')
    await vi.waitFor(() => expect(asked).toHaveBeenCalled())
    await press('Escape')
    pressed.resolve()
    await loaded
    await vi.waitFor(async () => expect(await loading.page.evaluate('document.title')).toBe('Loaded'))
    expect(loading.page.isLoading()).toBe(false)
  },
)

test('a page that was stopped before it was drawn is loaded anew, however often', async () => {
  const asked: string[] = []
  // Gates for the second and third counted requests. The first document makes the length 1 and
  // finds no gate at index -1, the style makes it 2 and waits at index 0, and the repeated
  // document makes it 3 and waits at index 1. From the fourth request on nothing is held.
  const held = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  host.schemes.handle('quillstead', async ({ url }) => {
    const { pathname } = new URL(url)
    if (['/document', '/style.css'].includes(pathname)) asked.push(pathname)
    // The first style, and then the second document.
    await held[asked.length - 2]?.promise
    const headers = { 'content-type': pathname.endsWith('.css') ? 'text/css' : 'text/html' }
    return new Response(pathname === '/document' ? PAGE : '', { headers })
  })
  const loading = await host.open('quillstead://app/start')
  onTestFinished(() => loading.destroy())
  const { session } = await playUser(loading)
  void loading.load('quillstead://app/document')
  for (const [index, { resolve }] of held.entries()) {
    await vi.waitFor(() => expect(asked).toHaveLength(2 + index))
    // The stop has to be complete before the gate opens, or the answer could still finish the
    // load. It goes straight to the engine, with no key involved.
    await session.send('Page.stopLoading')
    resolve()
  }
  await vi.waitFor(async () => expect(await loading.page.evaluate('document.title')).toBe('Loaded'))
  expect(asked).toEqual(['/document', '/style.css', '/document', '/document', '/style.css'])
})

// Uses up the shared host, so any test that needs it has to stand above this one.
test('without anybody who listens, the last window ends the application', async () => {
  window.destroy()
  await vi.waitFor(() => expect(host.process.exited).toBe(0))
})

test('several windows live side by side and close one by one', async () => {
  // `process` is the host's own here and hides the one of Node within this test.
  const { app, open, windows, process } = await startOwnHost()
  const events: string[] = []
  app.on('all-windows-closed', () => events.push('all closed'))
  const [first, second] = await Promise.all([
    open('quillstead://app/', { x: 20, y: 30, width: 900, height: 640 }),
    open('quillstead://app/other', { x: 52, y: 62, width: 700, height: 500 }),
  ])
  expect([first.page.id, second.page.id]).toEqual([1, 2])
  expect(await second.page.evaluate('document.title')).toBe('Other')
  // With anything behind its first page "Back" would empty the window.
  await vi.waitFor(async () => expect(await second.page.evaluate('history.length')).toBe(1))
  await vi.waitFor(() => {
    expect(first.bounds()).toEqual({ x: 20, y: 30, width: 900, height: 640 })
    expect(second.bounds()).toEqual({ x: 52, y: 62, width: 700, height: 500 })
  })

  first.on('closed', () => events.push('first closed'))
  first.page.on('destroyed', () => events.push('first page destroyed'))
  first.destroy()
  // Checked without any waiting in between: `destroy` has to take effect, and send its events,
  // before it returns. The page goes first, then its window.
  expect([first.isDestroyed(), windows.pageById(1), windows.windowOf(first.page)]).toEqual([true, null, null])
  expect(events).toEqual(['first page destroyed', 'first closed'])

  // The page closes its own window.
  second.page.evaluate('close()').catch(() => {})
  // The page may disappear before it can answer `close()`, so that call's rejection is ignored.
  // Because somebody listens for the last window here, the process must stay alive.
  await vi.waitFor(() => expect(events).toEqual(['first page destroyed', 'first closed', 'all closed']))
  expect(process.exitCode).toBeUndefined()
})

test('an engine that crashes is replaced once, with all windows as they were; then the process ends with code 1', async () => {
  const own = await startOwnHost()
  const { app, open, userDataPath } = own
  const place = { x: 52, y: 62, width: 700, height: 500 }
  const [first, second] = await Promise.all([open('quillstead://app/'), open('quillstead://app/other', place)])
  // Moves the first window to another address without loading it. After the crash its title has to
  // be "Other" and not "Home", which shows that the current address is restored and not the one it
  // was opened with.
  await first.page.evaluate(`history.pushState(null, '', '/other#part')`)
  // The expectation inside checks the moment of the event: the exit code must already be set when
  // listeners hear of it.
  const closed = vi.fn(() => expect(own.process.exitCode).toBe(1))
  app.on('all-windows-closed', closed)
  // This promise never settles by itself, so only the end of the engine can reject the call.
  const call = first.page.evaluate('new Promise(() => {})')
  const crashed = await enginePid(userDataPath)
  process.kill(crashed, 'SIGKILL')
  await expect(call).rejects.toThrow('The page engine has ended')
  for (const { page } of [first, second]) {
    await vi.waitFor(async () => expect(await page.evaluate('document.title')).toBe('Other'))
  }
  expect(await first.page.evaluate('location.hash')).toBe('#part')
  await vi.waitFor(() => expect(second.bounds()).toEqual(place))
  expect(first.isDestroyed()).toBe(false)

  const next = await enginePid(userDataPath)
  expect(next).not.toBe(crashed)
  process.kill(next, 'SIGKILL')
  await vi.waitFor(() => expect(closed).toHaveBeenCalledOnce())
  expect([first.isDestroyed(), second.isDestroyed()]).toEqual([true, true])
})

async function enginePid(userDataPath: string): Promise<number> {
  // The lock is a symbolic link whose target is the machine's name, a hyphen and the process
  // number. Taking the last part also works for names with hyphens: `my-box-4711` gives 4711.
  return Number((await readlink(`${userDataPath}/page-engine/SingletonLock`)).split('-').at(-1))
}
