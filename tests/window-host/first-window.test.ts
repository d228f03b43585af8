/*
 * Starts a host while the environment names a recording server as proxy, lets the first window
 * wait for a while, and then has a page fetch from two invented hosts. The list of addresses that
 * reached the proxy is the evidence for both halves of the test, so the variables must be set
 * before the host starts.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { listenOnLoopback } from '../../platform/loopback.ts'
import { startTestHost } from './test-host.ts'
import { openVirtualDisplay } from './virtual-display.ts'

test('the first window waits without the proxy, which pages still use as the user has set it', async ({ skip }) => {
  const display = await openVirtualDisplay(onTestFinished)
  if (display === null) return skip('this machine has no Xvfb')
  const asked: string[] = []
  const proxy = createServer(({ url = '' }, response) => {
    asked.push(url)
    response.writeHead(502).end()
  })
  // A browser asks a proxy for an https address with CONNECT and gives host and port, so
  // far.invalid is noted as far.invalid:443.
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
  // Takes the lower-case name away, so that a value from the machine cannot compete with the one
  // below.
  vi.stubEnv('no_proxy', undefined)
  vi.stubEnv('NO_PROXY', 'direct.invalid')

  const { close, open } = await startTestHost({ '/': '<title>Home</title>' }, undefined, display)
  onTestFinished(close)
  // As with a slow shell. What the engine asks for itself tells that it has reached the network.
  await Promise.race([once(proxy, 'request'), sleep(3000)])
  await sleep(500)
  const { page } = await open('quillstead://app/')
  for (const host of ['direct', 'far']) await page.evaluate(`fetch('https://${host}.invalid/').catch(() => {})`)
  // Compared as a set, since the engine may try a failed address more than once.
  expect(new Set(asked.filter((url) => url.includes('.invalid')))).toEqual(new Set(['far.invalid:443']))
  expect(asked.filter((url) => url.includes('/time/'))).toEqual([])
})
