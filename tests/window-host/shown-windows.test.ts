import { createServer } from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import { listenOnLoopback } from '../../platform/loopback.ts'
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
