import { createServer } from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import { listenOnLoopback } from '../../platform/loopback.ts'
import { startEngine } from '../../platform/window-host/devtools/engine-process.ts'
import { findEngine } from '../../platform/window-host/engine-location.mjs'
import { connectDisplay } from '../../platform/x11/connection.ts'
import { readPng } from '../../platform/x11/read-png.ts'
import { listWindows } from '../../platform/x11/windows.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { startTestHost } from './test-host.ts'
import { openVirtualDisplay } from './virtual-display.ts'

test("the network is reached through the user's proxy, and the engine asks nobody there for the time", async ({
  skip,
}) => {
  const display = await openVirtualDisplay(onTestFinished)
  if (display === null) return skip('this machine has no Xvfb')
  const asked: string[] = []
  const proxy = createServer(({ url = '' }, response) => {
    asked.push(url)
    response.writeHead(502).end()
  })
  proxy.on('connect', ({ url = '' }, socket) => {
    asked.push(url)
    socket.destroy()
  })
  onTestFinished(() => {
    proxy.close()
    vi.unstubAllEnvs()
  })
  const address = `http://127.0.0.1:${await listenOnLoopback(proxy, 0)}`
  for (const name of ['http_proxy', 'https_proxy']) vi.stubEnv(name, address)
  vi.stubEnv('no_proxy', undefined)
  vi.stubEnv('NO_PROXY', 'direct.invalid')

  const { close, open } = await startTestHost({ '/': '<title>Home</title>' }, undefined, display)
  onTestFinished(close)
  const { page } = await open('quillstead://app/')
  for (const host of ['direct', 'far']) await page.evaluate(`fetch('https://${host}.invalid/').catch(() => {})`)
  expect(new Set(asked.filter((url) => url.includes('.invalid')))).toEqual(new Set(['far.invalid:443']))
  // What the engine does ask by itself comes after that.
  await vi.waitFor(() => expect(asked.some((url) => url.includes('/update'))).toBe(true))
  expect(asked.filter((url) => url.includes('/time/'))).toEqual([])
})

test('a window opens within the screen, whatever place and size are wished for', async ({ skip }) => {
  const display = await openVirtualDisplay(onTestFinished)
  if (display === null) return skip('this machine has no Xvfb')
  const { close, open } = await startTestHost({ '/': '<title>Home</title>' }, undefined, display)
  onTestFinished(close)
  const window = await open('quillstead://app/', { x: 1200, y: 30, width: 600, height: 500 })
  await vi.waitFor(() => expect(window.bounds()).toEqual({ x: 680, y: 30, width: 600, height: 500 }))

  const large = await open('quillstead://app/', { width: 1440, height: 960, minWidth: 1300, minHeight: 900 })
  // A title bar of the system would stand above it.
  await vi.waitFor(() => expect(large.bounds()).toEqual({ x: 0, y: 40, width: 1280, height: 860 }))
})

test('until its page comes, a window has a name that people can read, and is dark at night', async ({ skip }) => {
  const display = await openVirtualDisplay(onTestFinished)
  if (display === null) return skip('this machine has no Xvfb')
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
  const attached = new Promise<string>((resolve) => {
    engine.on('Target.attachedToTarget', ({ sessionId }) => resolve(sessionId))
  })
  const pages = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter: [{ type: 'page' }] }
  await engine.send('Target.setAutoAttach', pages)
  const x = await connectDisplay(display, (error) => expect.fail(error.message))
  onTestFinished(x.close)
  // The engine makes it of the same words as the first title, which is soon gone.
  await vi.waitFor(async () => expect(await listWindows(x)).toMatchObject([{ instance: 'Night_day' }]))

  const page = session(await attached)
  await vi.waitFor(async () => {
    const { result } = await page.send('Runtime.evaluate', { expression: 'location.protocol + document.readyState' })
    expect(result.value).toBe('data:complete')
  })
  const { data } = await page.send('Page.captureScreenshot')
  expect(Math.max(...readPng(Buffer.from(data, 'base64')).samples.subarray(0, 3))).toBeLessThan(64)
})
