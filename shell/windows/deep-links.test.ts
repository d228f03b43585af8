import { expect, test } from 'vitest'
import { createMemoryHost } from '../../platform/memory-host/memory-host.ts'
import type { MemoryWindow } from '../../platform/memory-host/memory-windows.ts'
import { createDeepLinks, isExternalQuillsteadDeepLinkUrl, type DeepLinkDependencies } from './deep-links.ts'
import { createWindowRoom } from './window-room.fixture.ts'

function links(window: MemoryWindow | undefined): unknown[] {
  const events = window?.page.sent.filter(({ channel }) => channel === 'quillstead:event:external-deep-link') ?? []
  return events.map(({ payload }) => (payload as { url: string }).url)
}

test.each([
  ['quillstead://task/42', true],
  [' quillstead:task/42 ', true],
  ['TAVEL://task/42', true],
  ['quillstead://app/', false],
  ['quillstead-preview://local/x', false],
  ['https://quillstead.example/', false],
  ['quillstead', false],
  ['', false],
])('%j comes from outside: %s', (url, expected) => {
  expect(isExternalQuillsteadDeepLinkUrl(url)).toBe(expected)
})

test('links that come before the page is there wait for it, in their order', async () => {
  const { deepLinks, windows, settled } = createWindowRoom()
  expect(deepLinks.handleExternalQuillsteadDeepLink('quillstead://app/settings')).toBe(false)
  expect(windows()).toEqual([])

  expect(deepLinks.handleExternalQuillsteadDeepLink('TAVEL://Task/42?a=tavel:')).toBe(true)
  expect(deepLinks.handleExternalQuillsteadDeepLink('quillstead:second')).toBe(true)
  expect(windows()).toHaveLength(1)
  expect(links(windows()[0])).toEqual([])
  await settled()
  expect(links(windows()[0])).toEqual(['quillstead://Task/42?a=tavel:', 'quillstead:second'])
})

test('a link that comes during a reload is delivered after it, and only to the window in front', async () => {
  const { deepLinks, createMainWindow, windows, settled } = createWindowRoom()
  createMainWindow()
  createMainWindow({ forceNew: true })
  await settled()
  const [behind, front] = windows()
  const reloaded = front?.page.reload()
  deepLinks.handleExternalQuillsteadDeepLink('quillstead://task/1')
  expect(links(front)).toEqual([])
  await reloaded
  expect(links(front)).toEqual(['quillstead://task/1'])
  expect(links(behind)).toEqual([])
})

test('the system is asked to hand over links only on request, and with the script of an unpackaged start', () => {
  const host = createMemoryHost({ launchScript: '/opt/quillstead/main.ts' })
  const warnings: unknown[][] = []
  const register = (env: NodeJS.ProcessEnv, changes: Partial<DeepLinkDependencies> = {}) =>
    createDeepLinks({
      app: host.app,
      windowManager: { focusPreferred: () => false, getPreferred: () => null },
      openMainWindow: () => undefined,
      isDev: true,
      env,
      execPath: '/opt/host',
      logger: { warn: (...line) => void warnings.push(line) },
      ...changes,
    }).registerExternalDeepLinkProtocol()

  const wanted = { QUILLSTEAD_REGISTER_DEEP_LINK_PROTOCOL: '1' }
  expect(register({ QUILLSTEAD_REGISTER_DEEP_LINK_PROTOCOL: 'true' }).reason).toBe('development-disabled')
  expect(register({}, { isDev: false }).reason).toBe('bundle-owned')
  expect(register(wanted)).toEqual({ registered: true, reason: 'registered' })
  expect(host.app.isDeepLinkHandler('quillstead', '/opt/host', ['/opt/quillstead/main.ts'])).toBe(true)
  expect(register(wanted)).toEqual({ registered: false, reason: 'already-default' })

  const broken = {
    ...host.app,
    isDeepLinkHandler: () => {
      throw new Error('no registry')
    },
  }
  expect(register(wanted, { app: broken })).toEqual({ registered: false, reason: 'failed' })
  expect(warnings[0]?.[0]).toBe('Failed to register Quillstead deep link protocol')
})
