/*
 * Checks how a shop's key is packed, then mounts the panel in the document and uses it by clicks,
 * typing and scrolling against the scripted service. The helper that opens a panel waits for the
 * first page and returns ways to find and press buttons by their text key. It also replaces the
 * function that unmounts the panel after the test, so no panel is left behind for the next one.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { sampleConnection, sampleEntry, scriptExtensionService } from '../service/extension-service.fixture.ts'
import ExtensionMarketPanel from './ExtensionMarketPanel.vue'
import { packShopCredential } from './shop-credential.ts'

/**
 * A prefix and 40 hexadecimal digits in lower case. Rows below break this by capitals or by a
 * missing last digit.
 */
const consumerKey = `ck_${'0a'.repeat(20)}`
const consumerSecret = `cs_${'1b'.repeat(20)}`
const url = 'https://shop.example.com/books'

// Each row lays its change over a valid key. Spaces and final slashes around the address are
// tolerated, but a port, capitals in the host or plain http are not, nor is a space before the
// secret.
test.each<[boolean, object]>([
  [true, {}],
  [true, { url: ` ${url}// ` }],
  [false, { url: 'https://shop.example.com:8443' }],
  [false, { url: 'https://Shop.example.com' }],
  [false, { url: 'http://shop.example.com' }],
  [false, { consumerKey: consumerKey.toUpperCase() }],
  [false, { consumerSecret: consumerSecret.slice(0, -1) }],
  [false, { consumerSecret: ` ${consumerSecret}` }],
])('whether the key of a shop can be right is %s: %j', (isSound, change) => {
  // Built from the unchanged address, so the second row also proves that the spaces and slashes
  // are gone. A rejected key gives an empty text.
  const packed = isSound ? `${url}|${consumerKey}|${consumerSecret}` : ''
  expect(packShopCredential({ url, consumerKey, consumerSecret, ...change })).toBe(packed)
})

/**
 * Does nothing until a panel is open, as the tests of the key run through the same cleanup.
 */
let leave = () => {}
beforeEach(() =>
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      /**
       * Never calls back, so in these tests it can't be what asks for a further page.
       */
      observe() {}
      disconnect() {}
    },
  ),
)
afterEach(() => {
  leave()
  vi.unstubAllGlobals()
})

async function openPanel(service = scriptExtensionService(), props: object = {}) {
  const panel = mount(ExtensionMarketPanel, {
    props: { port: service.client, query: '', openUrl: async () => {}, ...props },
    attachTo: document.body,
  })
  leave = () => panel.unmount()
  // The first page has to be there before a test looks for its entries.
  await flushPromises()
  /** Without catalogs each text is its own key. */
  const button = (key: string) => panel.findAll('button').find((one) => one.text().endsWith(key))
  // Throws when there is no such button, which fails the test at the right place.
  const press = async (key: string) => {
    await button(key)!.trigger('click')
    await flushPromises()
  }
  return { panel, button, press }
}

/**
 * The installed release is the entry's own, not an older one.
 */
const installation = { installed: true, revision: 1, runtime_revision: 1, release_id: sampleEntry(1).release.id }

test('a key that was refused is gone, and can be typed again', async () => {
  const service = scriptExtensionService([sampleEntry(1, { installation })])
  service.connection = sampleConnection({ method: 'api_key' })
  // Only saving the key fails, so the application itself can still be read.
  service.before = (request) => {
    if (request.endsWith('/api-key')) throw new Error('Refused')
  }
  const { panel, press, button } = await openPanel(service)
  await press('Application 1')
  // Opening changes the state several times, but the event comes once.
  expect(panel.emitted('detailState')).toEqual([[true]])
  await press('enterKey')
  await panel.find('[type="password"]').setValue('secret')
  await panel.find('form').trigger('submit')
  await flushPromises()
  expect(service.requests.filter((request) => request.endsWith('/api-key'))).toHaveLength(1)
  // The refused key isn't kept in the field, and with nothing typed there is nothing to save.
  expect(panel.find<HTMLInputElement>('[type="password"]').element.value).toBe('')
  expect(panel.find('[role="alert"]').text()).toContain('操作未完成')
  expect(button('key.save')!.attributes('disabled')).toBeDefined()
})

test('of many tools some are shown, and a search finds the others', async () => {
  const service = scriptExtensionService([sampleEntry(1, { installation })])
  const tools = Array.from({ length: 120 }, (_, index) => ({ key: `t${index}`, name: `Tool ${index}`, feature: null }))
  service.connection = sampleConnection({ tools: tools.map((tool) => ({ ...tool, enabled: true })) })
  const { panel, press } = await openPanel(service)
  await press('Application 1')
  await press('tools.title')
  const rows = () => panel.findAll('.extension-tools__list li').length
  expect(rows()).toBe(50)
  await press('tools.more')
  expect(rows()).toBe(100)
  await panel.find('[type="search"]').setValue(' TOOL 11')
  // Tool 11 and Tool 110 to 119 make 11. Spaces and capitals don't matter, and tools beyond the
  // 100 shown so far are found too.
  expect(rows()).toBe(11)
})

test('what is shown in full elsewhere takes the place of the list', async () => {
  const service = scriptExtensionService([sampleEntry(1)])
  const { panel } = await openPanel(service, { externalDetail: true })
  expect(panel.find('header').exists()).toBe(false)
  expect(panel.find('.application-entry').exists()).toBe(false)
  await panel.setProps({ externalDetail: false })
  expect(panel.findAll('.application-entry')).toHaveLength(1)
})

test('the list goes on when its end comes into sight, and is where it was after a look at one application', async () => {
  // One full page of 50 and a second one of 10.
  const service = scriptExtensionService(Array.from({ length: 60 }, (_, index) => sampleEntry(index + 1)))
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(600)
  // Read by the mock at each call, so changing it later moves the end of the list. At 2000 it is
  // far below the viewport, which ends at 600.
  const end = { top: 2000, bottom: 2001 }
  vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockImplementation(function (this: HTMLElement) {
    return (this.className.includes('__more') ? end : { top: 0, bottom: 600 }) as DOMRect
  })
  const { panel, press } = await openPanel(service)
  const viewport = panel.find('.extension-market__viewport')
  const loaded = () => panel.findAll('.application-entry').length
  expect(loaded()).toBe(50)
  // Now 240 below the lower edge: not in sight yet, but near enough to load the next page.
  Object.assign(end, { top: 840, bottom: 841 })
  viewport.element.scrollTop = 1400
  await viewport.trigger('scroll')
  await flushPromises()
  expect(loaded()).toBe(60)

  await press('Application 60')
  // The detail starts at its top, and going back restores the 1400 of the list.
  expect(viewport.element.scrollTop).toBe(0)
  await press('extension.back')
  expect(viewport.element.scrollTop).toBe(1400)
  await panel.setProps({ query: 'Application 1' })
  await flushPromises()
  // Another query is another list, so the old position doesn't apply.
  expect(viewport.element.scrollTop).toBe(0)
  // The cleanup after each test takes back only the globals, not these spies on the prototype.
  vi.restoreAllMocks()
})
