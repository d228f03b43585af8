/*
 * Opens a real window on a virtual display and checks that the engine settles permission questions
 * with a refusal instead of asking. Local services supply switches that lead the cloud's address
 * to a small server on this machine and declare it public, while a second server stays an ordinary
 * loopback address. The page fetches from both and reads the permission states.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { CLOUD_ORIGIN } from '../../platform/cloud/origin.ts'
import { createLocalServices } from '../../platform/local-services.ts'
import { openVirtualDisplay } from './virtual-display.ts'
import { startTestHost } from './test-host.ts'

// Without a display the engine refuses by itself, so only a real window shows the difference.
test('a window never asks the user whether a page may do something', async ({ skip }) => {
  const display = await openVirtualDisplay(onTestFinished)
  if (display === null) return skip('this machine has no Xvfb')
  const cloudPort = await listen('welcome')
  const otherPort = await listen('secret')
  const { close, open } = await startTestHost(
    { '/': '<title>Home</title>' },
    async ({ app }) => {
      const services = createLocalServices({
        version: '1.0.0',
        apiOrigin: CLOUD_ORIGIN,
        cloudPort,
        developmentServerUrl: null,
        notice: () => undefined,
      })
      // The services must have started before the engine does, since their rules become engine
      // switches, which have no effect on an engine that already runs.
      const { resolverRules, publicEndpoints } = await services.start('')
      for (const rule of resolverRules) app.setEngineSwitch('host-resolver-rules', rule)
      for (const endpoint of publicEndpoints) app.setEngineSwitch('ip-address-space-overrides', `${endpoint}=public`)
    },
    display,
  )
  onTestFinished(close)
  const { page } = await open('quillstead://app/')
  const read = (url: string) => page.evaluate(`fetch('${url}').then((answer) => answer.text()).catch(String)`)
  const loopbackAccess = () =>
    page.evaluate(`navigator.permissions.query({ name: 'loopback-network' }).then(({ state }) => state)`)

  // The engine asks because of the address alone, even while it lets the request pass.
  expect(await read(CLOUD_ORIGIN)).toBe('welcome')
  // The state may change a moment after the fetch, hence the polling. The next fetch shows that
  // the refusal does not cut off the cloud's address.
  await vi.waitFor(async () => expect(await loopbackAccess()).toBe('denied'))
  expect(await read(CLOUD_ORIGIN)).toBe('welcome')
  // This server allows any origin as well, so the failure comes from its address and not from a
  // missing header.
  expect(await read(`http://127.0.0.1:${otherPort}`)).toBe('TypeError: Failed to fetch')
  expect(await page.evaluate('Notification.requestPermission()')).toBe('denied')
})

async function listen(text: string): Promise<number> {
  const server = createServer((_request, response) => {
    response.setHeader('access-control-allow-origin', '*').end(text)
  })
  onTestFinished(() => {
    // Closing alone would wait for connections that are still in use, so these are cut as well.
    server.close()
    server.closeAllConnections()
  })
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve))
  return (server.address() as AddressInfo).port
}
