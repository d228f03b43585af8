import { beforeEach, expect, test } from 'vitest'
import { createBrowserSurfaceOwner } from './browser-surface-owner.ts'
import { createRecentWebsites, dedupeRecentWebsitesByLabel, RECENT_WEBSITES_KEY } from './recent-websites.ts'

let time = 0
const open = () => createRecentWebsites(localStorage, () => ++time)
const tabsOf = (...urls: string[]) => ({
  ownerSessionKey: 's',
  activeTabId: '0',
  tabs: urls.map((url, index) => ({ url, tabId: `${index}` })),
})

beforeEach(() => localStorage.clear())

test('pages of one site are one website', () => {
  const websites = open()
  websites.rememberBrowserSession(tabsOf('https://www.A.test/1', 'https://a.test/2', 'https://a.test:8443'))
  expect(
    websites.list.value.map(({ id, url, useCount, confidence }) => [id.slice(25), url, useCount, confidence]),
  ).toEqual([
    ['https://a.test:8443', 'https://a.test:8443/', 1, 0.68],
    ['https://a.test', 'https://a.test/2', 2, 0.68],
  ])
  websites.rememberBrowserSession(tabsOf('https://a.test/3'), 'other')
  expect(websites.list.value).toHaveLength(3)
  websites.dispose()
})

test('only pages to come back to are kept, without passwords, and 12 of them', () => {
  const websites = open()
  const odd = ['about:blank', ' ', 'file:///a', 'https://x.okta.com', 'https://login.live.com/a']
  websites.rememberBrowserSession(tabsOf(...odd, 'https://me:secret@notokta.com/'))
  expect(websites.list.value.map(({ url }) => url)).toEqual(['https://notokta.com/'])
  websites.rememberBrowserSession(tabsOf(...Array.from({ length: 12 }, (_, index) => `https://${index}.test`)))
  expect(websites.list.value.map(({ domain }) => domain)).toEqual(
    Array.from({ length: 12 }, (_, index) => `${11 - index}.test`),
  )
  expect(localStorage.getItem(RECENT_WEBSITES_KEY)).not.toContain('secret')
  websites.dispose()
})

test('two windows change one list', () => {
  const [one, other] = [open(), open()]
  one.rememberBrowserSession(tabsOf('https://a.test'))
  other.rememberBrowserSession(tabsOf('https://b.test'))
  expect(other.list.value.map(({ domain }) => domain)).toEqual(['b.test', 'a.test'])
  expect(one.list.value).toHaveLength(1)
  window.dispatchEvent(new StorageEvent('storage', { key: RECENT_WEBSITES_KEY }))
  expect(one.list.value).toEqual(other.list.value)
  expect(one.remove(` ${one.list.value[0]?.id} `)?.domain).toBe('b.test')
  expect(one.remove('odd')).toBeNull()
  expect(open().list.value.map(({ domain }) => domain)).toEqual(['a.test'])
})

test('what comes from elsewhere is read anew, and full or broken storage harms nothing', () => {
  localStorage.setItem(RECENT_WEBSITES_KEY, '[{"kind":"website"},3,{"url":"https://a.test","sessionKey":"s"}]')
  const websites = open()
  websites.merge([{ url: 'https://a.test', sessionKey: ' s ', label: 'A', domain: 'wrong' }, { url: 'https://b.test' }])
  expect(websites.list.value).toMatchObject([{ label: 'A', domain: 'a.test', useCount: 1, confidence: 0.72 }])
  expect(
    dedupeRecentWebsitesByLabel([...websites.list.value, { ...websites.list.value[0]!, label: ' a' }]),
  ).toHaveLength(1)

  const full = createRecentWebsites({
    getItem: () => '{',
    setItem() {
      throw new Error('full')
    },
  })
  full.merge([{ url: 'https://a.test', sessionKey: 's' }])
  full.merge([{ url: 'https://b.test', sessionKey: 's' }])
  expect(full.list.value).toHaveLength(2)
})

test('a browser leaves the window before another one comes', async () => {
  const done: string[] = []
  const owner = createBrowserSurfaceOwner({
    async attachBrowserUsePanel({ browserSessionId }) {
      done.push(`attach ${browserSessionId}`)
      return { panel: { attached: true, visible: true } }
    },
    async detachBrowserUsePanel({ browserSessionId }) {
      done.push(`detach ${browserSessionId}`)
      if (browserSessionId === 'stuck') throw new Error('stuck')
    },
    async cleanupBrowserUseSurfaces() {
      done.push('clean up')
    },
  })
  const attach = (browserSessionId: string, visible = true) =>
    owner.attachOwnedBrowserUsePanel({ ownerSessionKey: 's', browserSessionId, visible })

  await Promise.all([attach('a'), attach('b'), attach('b'), attach('c', false)])
  expect(done).toEqual(['attach a', 'detach a', 'attach b', 'attach b', 'attach c'])
  expect(owner.getVisibleBrowserSurfaceOwner()).toMatchObject({ surfaceId: 'b' })
  await owner.detachOwnedBrowserUsePanel({ browserSessionId: 'c' })
  expect(owner.getVisibleBrowserSurfaceOwner()).not.toBeNull()
  await attach('stuck')
  await expect(attach('d')).rejects.toThrow('stuck')
  expect(owner.getVisibleBrowserSurfaceOwner()).toMatchObject({ surfaceId: 'stuck' })
  await owner.cleanupOwnedBrowserUseSurfaces()
  expect(owner.getVisibleBrowserSurfaceOwner()).toBeNull()
  await expect(attach(' ')).rejects.toThrow('BROWSER_SURFACE_OWNER_REQUIRED')
})
