/*
 * Checks which windows open, where their pages may go and how a start is traced or ended, over
 * windows held in memory. Each test builds a room of its own and lets pending loads finish with
 * settled() before it looks at what depends on them. Links that left the application are read from
 * host.record.openedUrls, questions to the user from the messages sent to a page, and start
 * results from seen.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createWindowRoom } from './window-room.fixture.ts'

const NEW_WINDOW_KEYS = { key: 'N', command: true, shift: true }

// Some tests replace Date or setTimeout; without this, later tests would run on a clock that
// stands still.
afterEach(() => void vi.useRealTimers())

test('the first window loads the page build; asking again brings it forward', async () => {
  const { createMainWindow, windows, settled, seen } = createWindowRoom()
  createMainWindow()
  await settled()
  const [window] = windows()
  expect(window?.page.url).toBe('quillstead://app/')
  expect(window?.options).toMatchObject({ width: 1440, height: 960, minWidth: 1040, title: 'Quillstead Dev' })
  // Without a window to cascade from, the bounds hold only a width and a height.
  expect(window?.options).not.toHaveProperty('x')
  expect(seen.traces).toHaveLength(1)

  // Minimised, the window is still the primary and so the preferred one, which the second call
  // restores and focuses.
  window?.minimize()
  expect(createMainWindow()).toBe(window)
  expect(window?.isFocused()).toBe(true)
  expect(windows()).toHaveLength(1)
})

test('a further window opens beside the one in front, also by its keys, and does not lead the start', async () => {
  const { createMainWindow, windows, windowManager, settled, seen } = createWindowRoom()
  createMainWindow()
  const [first] = windows()
  // The cascade adds 32 to both coordinates, so 100 and 80 become 132 and 112. The size comes from
  // this window, not from the 1440 by 960 fallback.
  first?.moveTo({ x: 100, y: 80, width: 1500, height: 1000 })
  expect(first?.page.pressKeys(NEW_WINDOW_KEYS)).toBe(true)
  expect(windows()[1]?.bounds()).toEqual({ x: 132, y: 112, width: 1500, height: 1000 })
  await settled()
  expect(windowManager.count()).toBe(2)
  // The second window was opened while a live one existed, so it isn't primary and emits no trace.
  expect(seen.traces).toHaveLength(1)
})

test('a page stays on the application, and web links go to the browser', async () => {
  const { createMainWindow, windows, host, settled } = createWindowRoom()
  createMainWindow()
  await settled()
  const page = windows()[0]!.page
  expect(await page.navigate('https://news.example/today')).toBe(false)
  // Neither file: nor mailto: is a web protocol, so both are blocked without reaching the browser.
  expect(await page.navigate('file:///etc/passwd')).toBe(false)
  expect(await page.navigate('mailto:mara@lindqvist.example')).toBe(false)
  expect(await page.navigate('http://localhost:5183/')).toBe(false)
  // The own prefix ends with a slash after "app", so a longer host that merely begins with it
  // doesn't match.
  expect(await page.navigate('quillstead://app.evil.example/')).toBe(false)
  expect(await page.navigate('quillstead://app/settings')).toBe(true)
  expect(host.record.openedUrls).toEqual(['https://news.example/today', 'http://localhost:5183/'])
})

test('a window that a page asks for is guarded like every other, and none of the application windows', async () => {
  const { createMainWindow, windows, windowManager, host, settled } = createWindowRoom()
  createMainWindow()
  const page = windows()[0]!.page
  page.wantWindow('https://news.example/')
  // Not an own address, so it goes the way of web links, where anything but http and https is
  // dropped.
  page.wantWindow('javascript:alert(1)')
  expect(windows()).toHaveLength(1)
  page.wantWindow('quillstead-preview://local/token/report.html')
  await settled()
  const opened = windows()[1]!.page
  expect(opened.url).toBe('quillstead-preview://local/token/report.html')
  // Windows that pages ask for aren't registered with the manager, so it counts one while the host
  // has two.
  expect(windowManager.count()).toBe(1)

  page.wantWindow('quillstead://app/settings')
  await settled()
  expect(await windows()[2]!.page.navigate('https://elsewhere.example/')).toBe(false)
  expect(host.record.openedUrls).toEqual(['https://news.example/', 'https://elsewhere.example/'])
})

test('a file in a window of its own leads nowhere before the user has been asked in the application', async () => {
  const { createMainWindow, windows, host, settled } = createWindowRoom()
  createMainWindow()
  await settled()
  const { page } = windows()[0]!
  page.wantWindow('quillstead-preview://local/token/report.html')
  await settled()
  const file = windows()[1]!.page
  file.wantWindow('https://news.example/', 'written-link')
  file.wantWindow('https://evil.example/?secret', 'document')
  expect(await file.navigate('https://evil.example/?more')).toBe(false)
  // An own screen is refused without a question; only foreign addresses are put to the user.
  expect(await file.navigate('quillstead://app/automation')).toBe(false)
  file.wantWindow('quillstead://app/automation', 'document')
  expect(await file.navigate('quillstead-preview://local/token/next.html')).toBe(true)
  await settled()
  expect(windows()).toHaveLength(2)
  // The question goes to the page of the preferred application window, which is brought forward
  // for it.
  expect(windows()[0]!.isFocused()).toBe(true)
  expect(host.record.openedUrls).toEqual(['https://news.example/'])
  const asked = page.sent.filter(({ channel }) => channel === 'quillstead:event:link-out')
  expect(asked.map(({ payload }) => payload)).toEqual(
    ['secret', 'more'].map((word) => ({ url: `https://evil.example/?${word}` })),
  )
})

test('a foreign document in a page opens none of the application’s screens, and the user hears of its addresses', async () => {
  const { createMainWindow, windows, host, settled } = createWindowRoom()
  createMainWindow()
  await settled()
  const { page } = windows()[0]!
  // Only the wish "application" may open an own address; with the other two it is dropped before
  // any question or browser.
  for (const wish of ['document', 'written-link'] as const) page.wantWindow('quillstead://app/automation', wish)
  page.wantWindow('https://evil.example/?secret', 'document')
  page.wantWindow('https://news.example/', 'written-link')
  await settled()
  expect(windows()).toHaveLength(1)
  expect(host.record.openedUrls).toEqual(['https://news.example/'])
  const asked = page.sent.filter(({ channel }) => channel === 'quillstead:event:link-out')
  expect(asked.map(({ payload }) => payload)).toEqual([{ url: 'https://evil.example/?secret' }])
})

test("the page server's address counts as the application's own while it is used", async () => {
  const { createMainWindow, windows, settled } = createWindowRoom({ developmentServerUrl: 'http://localhost:5183/' })
  createMainWindow()
  await settled()
  const page = windows()[0]!.page
  expect(page.url).toBe('http://localhost:5183/')
  expect(await page.navigate('http://localhost:5183/auth?next=1')).toBe(true)
  // The port is part of the compared host, so 5184 is foreign to 5183.
  expect(await page.navigate('http://localhost:5184/')).toBe(false)
  expect(await page.navigate('blob:http://localhost:5183/5b2f')).toBe(false)
})

test('a clock that was set back while the page loaded gives a trace that is not in the future', async () => {
  // Only Date is replaced, so the setImmediate behind settled() still runs. The window is created
  // at 5000 and its load ends at 2000; the smaller one is reported.
  vi.useFakeTimers({ toFake: ['Date'], now: 5000 })
  const { createMainWindow, settled, seen } = createWindowRoom()
  createMainWindow()
  vi.setSystemTime(2000)
  await settled()
  expect(seen.traces).toEqual([2000])
})

test('a measured start that fails ends the application; a page that fails to load does not', async () => {
  // No probe is enabled here, yet the first window still waits for readiness, and a rejection
  // there ends the application.
  const measured = createWindowRoom({ waitForVNextRendererReady: () => Promise.reject(new Error('no content')) })
  measured.createMainWindow()
  await measured.settled()
  expect(measured.seen.failures).toBe(1)

  const baselineProbe = { enabled: true, rendererReady: () => undefined }
  // The first load fails at once and ends the start through its failure callback. The second
  // doesn't settle, so only the 30 second deadline can end it.
  for (const load of [() => Promise.reject(new Error('refused')), () => new Promise<void>(() => {})]) {
    // Must come before the window is created, because the deadline timer is set during that call.
    vi.useFakeTimers({ toFake: ['setTimeout'] })
    const empty = createWindowRoom({ baselineProbe })
    empty.host.answers.load = load
    empty.createMainWindow()
    await empty.settled()
    vi.advanceTimersByTime(30_000)
    // A refused load may be counted again when the deadline passes, so the exact number is left
    // open.
    expect(empty.seen.failures).toBeGreaterThan(0)
  }

  const offline = createWindowRoom()
  offline.host.answers.load = () => Promise.reject(new Error('refused'))
  offline.createMainWindow()
  await offline.settled()
  expect(offline.seen).toMatchObject({ failures: 0, errors: [['[window] page failed to load', expect.anything()]] })
})
