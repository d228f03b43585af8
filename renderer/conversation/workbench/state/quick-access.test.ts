import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, ref, shallowRef } from 'vue'
import { RECENT_WEBSITES_KEY } from '../../../workbench-surfaces/browsing/recent-websites.ts'
import type { SurfaceKind } from '../../../workbench-surfaces/surfaces/surface-types.ts'
import { useConversationWorkbenchQuickAccessControls } from './use-quick-access-controls.ts'

beforeEach(() => localStorage.clear())

test('shows where the browser was for this conversation, each website once and the newest first', () => {
  // The host number doubles as the time of the visit, so 6.test is the newest of these and 0.test
  // the oldest.
  const visits = [0, 1, 2, 3, 4, 5, 6].map((host) => ({
    url: `https://${host}.test`,
    lastUsedAt: host,
    label: `${host}`,
  }))
  // The first is newer than all the rest but belongs to another session, so it must not appear.
  // The second shares the label 6 with 6.test and is newer, 9 against 6, so it takes that one's
  // place in the list.
  const others = [
    { url: 'https://elsewhere.test', sessionKey: 'another', lastUsedAt: 10 },
    { url: 'https://again.test', label: '6', lastUsedAt: 9 },
  ]
  // The visit is spread last, so a session key of its own wins over the default one.
  const stored = [...visits, ...others].map((visit) => ({ kind: 'website', sessionKey: 'roof', ...visit }))
  localStorage.setItem(RECENT_WEBSITES_KEY, JSON.stringify(stored))
  const { controls } = open()
  const urls = () => controls.recentSurfaces.value.map(({ url }) => new URL(url).host)
  // Five are shown although more visits qualify.
  expect(urls()).toEqual(['again.test', '5.test', '4.test', '3.test', '2.test'])
  // Index 1 is 5.test. Once it is gone, 1.test moves up into the fifth place, while 6.test stays
  // hidden behind the newer entry with its label.
  controls.removeSurface(controls.recentSurfaces.value[1]!)
  expect(urls()).toEqual(['again.test', '4.test', '3.test', '2.test', '1.test'])
})

test('opens a panel and puts it away, and with an ability the panel that belongs to it', async () => {
  const { controls, shown, selected, closeByUser } = open()
  await controls.toggleSurface('files')
  expect(shown.value?.kind).toBe('files')
  await controls.toggleSurface('files')
  expect(shown.value).toBeUndefined()

  await controls.toggleCapability('browser')
  expect([shown.value?.kind, selected.value]).toEqual(['browser', ['browser']])
  // With another panel in front, the next toggle of the ability brings its panel back and leaves
  // it selected. It takes a further toggle, with the panel in view, to put both away.
  await controls.toggleSurface('files')
  await controls.toggleCapability('browser')
  expect([shown.value?.kind, selected.value]).toEqual(['browser', ['browser']])
  await controls.toggleCapability('browser')
  expect([shown.value, selected.value]).toEqual([undefined, []])
  await controls.toggleCapability('browser')
  // Closing the panel by hand gives up the ability too, through the event with reason user.
  closeByUser()
  expect([shown.value, selected.value]).toEqual([undefined, []])
  // This ability is selected without any panel coming up.
  await controls.toggleCapability('computer')
  expect([shown.value, selected.value]).toEqual([undefined, ['computer']])
})

test('an ability that is switched off on the device is taken from the agent, and isn’t given to it', async () => {
  const { controls, shown, selected, isAvailable } = open()
  await controls.toggleCapability('browser')
  await controls.toggleCapability('computer')
  // Until here the value was undefined, which did not keep the abilities from being selected. An
  // explicit false takes both away and closes the browser panel.
  isAvailable.value = false
  await vi.waitFor(() => expect([shown.value, selected.value]).toEqual([undefined, []]))
  // The panel is where it can be switched on.
  await controls.toggleCapability('browser')
  expect([shown.value?.kind, selected.value]).toEqual(['browser', []])
})

test('knows where the agent has been while nobody was there, and lets it go on from a site', async () => {
  const tabs = [{ url: 'https://slate.test/prices', title: 'Slate' }]
  const { controls, selected, openUrl } = open(async (id) => (id === 'roof' ? [{ tabs }] : []))
  // Storage is empty here, so the entry can have come from nowhere but the listed tab.
  await vi.waitFor(() => expect(controls.recentSurfaces.value).toMatchObject([{ label: 'Slate' }]))
  await controls.selectSurface(controls.recentSurfaces.value[0]!)
  expect(openUrl).toHaveBeenCalledWith(tabs[0]!.url)
  expect(selected.value).toEqual(['browser'])
})

test('a site that is still open shows in its tab, wherever that has gone on to', async () => {
  const tabs = [
    { tabId: '1', url: 'https://other.test' },
    { tabId: '2', url: 'https://www.slate.test/prices/2', title: 'Slate' },
  ]
  const { controls, shown, openUrl, showTab } = open(async () => [{ browserSessionId: 'b', activeTabId: '1', tabs }])
  await vi.waitFor(() => expect(controls.recentSurfaces.value).toHaveLength(2))
  const site = controls.recentSurfaces.value.find(({ label }) => label === 'Slate')!
  // The listing hands out this same array, so the change is what a later listing reports. Both the
  // path and the www prefix now differ from the site in the list, yet tab 2 must still be found.
  tabs[1]!.url = 'https://slate.test/contact'
  await controls.selectSurface(site)
  expect([showTab.mock.lastCall, shown.value]).toEqual([
    [expect.objectContaining({ browserSessionId: 'b', tabId: '2' })],
    { kind: 'browser' },
  ])
  // With its tab gone, the site is opened by the address it was listed with, not by the one the
  // tab had moved on to.
  tabs.pop()
  expect(openUrl).not.toHaveBeenCalled()
  await controls.selectSurface(site)
  expect(openUrl).toHaveBeenCalledWith(site.url)
})

type Inputs = Parameters<typeof useConversationWorkbenchQuickAccessControls>[0]

/**
 * By default no browser session exists, so recent websites come from storage alone.
 */
function open(listBrowserSessions: Inputs['listBrowserSessions'] = async () => []) {
  const shown = shallowRef<{ kind: SurfaceKind }>()
  const selected = ref<string[]>([])
  const isAvailable = ref<boolean>()
  const openUrl = vi.fn()
  const showTab = vi.fn<Inputs['showTab']>()
  // Does nothing until the controls subscribe; subscribeEvents then puts their listener here.
  let tell = (_event: { reason: 'user'; instance: { kind: SurfaceKind } }) => {}
  function closeByUser() {
    // Read before the panel is cleared, since the event has to name the panel that was closed. A
    // panel must be in front when this is called.
    const instance = shown.value!
    shown.value = undefined
    tell({ reason: 'user', instance })
  }
  const surfaces = {
    active: shown,
    openSurface: async (kind: SurfaceKind) => void (shown.value = { kind }),
    runtime: { snapshot: {}, collapse: closeByUser, subscribeEvents: (hear: typeof tell) => (tell = hear) },
  }
  // The scope gives the controls' watchers an owner outside a component. Its run may return
  // undefined by type, hence the assertion at the end.
  const controls = effectScope().run(() =>
    useConversationWorkbenchQuickAccessControls({
      conversationId: () => 'roof',
      isShown: () => true,
      entries: ref([]),
      missionGraph: ref(undefined),
      surfaces: surfaces as unknown as Inputs['surfaces'],
      capabilities: {
        isSelected: (id) => selected.value.includes(id),
        // The set keeps an ability from being listed twice when it is selected again.
        select: async (id) => void (selected.value = [...new Set([...selected.value, id])]),
        deselect: async (id) => void (selected.value = selected.value.filter((each) => each !== id)),
      },
      // The id is ignored, so one switch covers both abilities.
      isAvailable: () => isAvailable.value,
      openUrl,
      showTab,
      listBrowserSessions,
    }),
  )!
  return { controls, shown, selected, isAvailable, openUrl, showTab, closeByUser }
}
