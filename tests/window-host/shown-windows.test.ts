/*
 * Checks windows of a real engine on a virtual X display: where they are placed, what the engine
 * asks of a proxy, how requests for permission end, and how a window looks before its page has
 * come. Three of the tests share one host, its first window and the list of requests that reached
 * the proxy, while the last starts an engine of its own on another display. Each test is skipped
 * where no display can be opened. The proxy forwards nothing: it notes a request and then lets it
 * fail.
 */
import { createServer } from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import { CLOUD_ORIGIN } from '../../platform/cloud/origin.ts'
import { createLocalServices } from '../../platform/local-services.ts'
import { listenOnLoopback } from '../../platform/loopback.ts'
import { startEngine } from '../../platform/window-host/devtools/engine-process.ts'
import { findEngine } from '../../platform/window-host/engine-location.mjs'
import { connectDisplay } from '../../platform/x11/connection.ts'
import { readPng } from '../../platform/x11/read-png.ts'
import { listWindows } from '../../platform/x11/windows.ts'
import { afterUse, forAllTests } from '../shell/end-of-use.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { startTestHost } from './test-host.ts'
import { openVirtualDisplay } from './virtual-display.ts'

const NO_DISPLAY = 'this machine has no Xvfb'

/** A host behind a proxy, which knows the cloud service. Null on a machine that has nowhere to show windows. */
const shown = forAllTests(async () => {
  const display = await openVirtualDisplay(afterUse)
  if (display === null) return null
  /** What the proxy is asked for. */
  const asked: string[] = []
  // Plain HTTP arrives here with the whole address as `url`, so paths such as `/update` and
  // `/time/` can be found in the list.
  const proxy = createServer(({ url = '' }, response) => {
    asked.push(url)
    response.writeHead(502).end()
  })
  // HTTPS arrives as CONNECT, where `url` is just host and port, such as `far.invalid:443`.
  // Closing the socket makes the fetch in the page fail.
  proxy.on('connect', ({ url = '' }, socket) => {
    asked.push(url)
    socket.destroy()
  })
  afterUse(() => proxy.close())
  const address = `http://127.0.0.1:${await listenOnLoopback(proxy, 0)}`
  // startTestHost spreads these after the machine's own environment, so they win. The undefined
  // entry overrides an inherited lower-case `no_proxy`, which leaves `direct.invalid` as the one
  // exemption given here.
  const proxies = { http_proxy: address, https_proxy: address, no_proxy: undefined, NO_PROXY: 'direct.invalid' }

  const services = createLocalServices({
    version: '1.0.0',
    apiOrigin: CLOUD_ORIGIN,
    cloudPort: await serve('welcome'),
    developmentServerUrl: null,
    notice: () => undefined,
  })
  const { resolverRules, publicEndpoints } = await services.start('')
  // The rules and endpoints are known only once the services have started, and must become
  // switches before the engine is ready. startTestHost awaits this callback before `whenReady`,
  // which keeps that order.
  const { close, open } = await startTestHost(
    { '/': '<title>Home</title>' },
    async ({ app }) => {
      for (const rule of resolverRules) app.setEngineSwitch('host-resolver-rules', rule)
      for (const endpoint of publicEndpoints) app.setEngineSwitch('ip-address-space-overrides', `${endpoint}=public`)
    },
    display,
    proxies,
  )
  afterUse(close)
  const window = await open('quillstead://app/', { x: 1200, y: 30, width: 600, height: 500 })
  return { asked, open, window }
})

test('a window opens within the screen, whatever place and size are wished for', async ({ skip }) => {
  const { open, window } = shown() ?? skip(NO_DISPLAY)
  // As wished, the right edge would lie at 1200 + 600 = 1800. The window keeps its size and moves
  // left to 680, so that it ends at 1280.
  await vi.waitFor(() => expect(window.bounds()).toEqual({ x: 680, y: 30, width: 600, height: 500 }))

  // Even the minimum width of 1300 gives way to the 1280 of the screen. In height the window ends
  // at 40 + 860 = 900.
  const large = await open('quillstead://app/', { width: 1440, height: 960, minWidth: 1300, minHeight: 900 })
  // A title bar of the system would stand above it.
  await vi.waitFor(() => expect(large.bounds()).toEqual({ x: 0, y: 40, width: 1280, height: 860 }))
  large.destroy()
})

test("the network is reached through the user's proxy, and the engine asks nobody there for the time", async ({
  skip,
}) => {
  const { asked, window } = shown() ?? skip(NO_DISPLAY)
  for (const host of ['direct', 'far']) {
    await window.page.evaluate(`fetch('https://${host}.invalid/').catch(() => {})`)
  }
  // A set, because it doesn't matter how often the engine tries a host. `direct.invalid` has to be
  // absent, since NO_PROXY names it.
  expect(new Set(asked.filter((url) => url.includes('.invalid')))).toEqual(new Set(['far.invalid:443']))
  // What the engine does ask by itself comes after that.
  await vi.waitFor(() => expect(asked.some((url) => url.includes('/update'))).toBe(true))
  // The wait above gives this its meaning: before the engine has sent requests of its own, the
  // list would be empty in any case.
  expect(asked.filter((url) => url.includes('/time/'))).toEqual([])
})

// Without a display the engine refuses by itself, so only a real window shows the difference.
test('a window never asks the user whether a page may do something', async ({ skip }) => {
  const { page } = (shown() ?? skip(NO_DISPLAY)).window
  const otherPort = await serve('secret')
  const read = (url: string) => page.evaluate(`fetch('${url}').then((answer) => answer.text()).catch(String)`)
  const loopbackAccess = () =>
    page.evaluate(`navigator.permissions.query({ name: 'loopback-network' }).then(({ state }) => state)`)

  // The engine asks because of the address alone, even while it lets the request pass.
  expect(await read(CLOUD_ORIGIN)).toBe('welcome')
  await vi.waitFor(async () => expect(await loopbackAccess()).toBe('denied'))
  expect(await read(CLOUD_ORIGIN)).toBe('welcome')
  // This server allows every origin, just as the one behind the cloud's address does, so the
  // failure doesn't come from a missing header for sharing between origins.
  expect(await read(`http://127.0.0.1:${otherPort}`)).toBe('TypeError: Failed to fetch')
  expect(await page.evaluate('Notification.requestPermission()')).toBe('denied')
})

test('until its page comes, a window has a name that people can read, and is dark at night', async ({ skip }) => {
  const display = await openVirtualDisplay(onTestFinished)
  if (display === null) return skip(NO_DISPLAY)
  const { engine, session, close, exited } = await startEngine({
    executable: findEngine()!,
    profilePath: await temporaryFolder(),
    headless: false,
    isDark: true,
    switches: new Map(),
    firstWindow: { title: 'Night & day', width: 800, height: 600 },
    env: { ...process.env, DISPLAY: display, WAYLAND_DISPLAY: '' },
    log: { info() {}, error: console.error },
  })
  onTestFinished(async () => {
    close()
    await exited
  })
  // The listener has to be in place before `Target.setAutoAttach` is sent, since the page may
  // already exist and be announced at once.
  const attached = new Promise<string>((resolve) => {
    engine.on('Target.attachedToTarget', ({ sessionId }) => resolve(sessionId))
  })
  // With `flatten`, the page's session runs over the same connection and is addressed by its
  // `sessionId`. The page isn't paused on being attached.
  const pages = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter: [{ type: 'page' }] }
  await engine.send('Target.setAutoAttach', pages)
  const x = await connectDisplay(display, (error) => expect.fail(error.message))
  onTestFinished(x.close)
  // The engine makes it of the same words as the first title, which is soon gone.
  await vi.waitFor(async () => expect(await listWindows(x)).toMatchObject([{ instance: 'Night_day' }]))

  const page = session(await attached)
  // The first page is a `data:` address. A picture taken before it is complete could show
  // something else.
  await vi.waitFor(async () => {
    const { result } = await page.send('Runtime.evaluate', { expression: 'location.protocol + document.readyState' })
    expect(result.value).toBe('data:complete')
  })
  const { data } = await page.send('Page.captureScreenshot')
  // The first three samples are red, green and blue of the top left pixel. The brightest of them
  // must stay below 64, where a white page would have 255.
  expect(Math.max(...readPng(Buffer.from(data, 'base64')).samples.subarray(0, 3))).toBeLessThan(64)
})

/** Answers the port at which every page may read this text. */
async function serve(text: string): Promise<number> {
  const server = createServer((_request, response) => {
    response.setHeader('access-control-allow-origin', '*').end(text)
  })
  // `close` only stops new connections. Those that the engine keeps open have to be ended as well,
  // or the server would linger.
  afterUse(() => {
    server.close()
    server.closeAllConnections()
  })
  return listenOnLoopback(server, 0)
}
