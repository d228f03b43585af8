/*
 * Tests the settings' address handling, size texts and icons. The routing tests run
 * useSettingsRouting in a small component on an in-memory router, so that addresses and history
 * can be checked without a browser.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { defineComponent } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { formatSettingsByteSize } from './byte-size.ts'
import { sanitizeSettingsReturnRoute, SETTINGS_SECTION_KEYS } from './settings-sections.ts'
import SettingsIcon from './SettingsIcon.vue'
import { useSettingsRouting } from './use-settings-routing.ts'

async function openAt(address: string, isDialog: boolean) {
  // One catch-all route matches every address, so the tests depend on the query and path alone,
  // not on the real screens.
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:path(.*)*', component: { template: '' } }],
  })
  // Gives the history an entry behind the tested address, which a later step back can reach.
  await router.push('/before')
  await router.push(address)
  let routing!: ReturnType<typeof useSettingsRouting>
  const component = defineComponent(() => {
    routing = useSettingsRouting(() => isDialog)
    return () => null
  })
  mount(component, { global: { plugins: [router] } })
  return { router, routing }
}

// Keys are matched exactly, so a capital letter falls back to the account. A repeated parameter
// arrives as an array and equals no key, and "settings" counts only for the dialog.
test.each([
  ['/settings?section=general', false, 'general'],
  ['/settings?section=General', false, 'account'],
  ['/settings?section=general&section=models', false, 'account'],
  ['/settings?settings=general', false, 'account'],
  ['/tasks?settings=models', true, 'models'],
])('%s, as a dialog: %s, opens the section %s', async (address, isDialog, section) => {
  const { routing } = await openAt(address, isDialog)
  expect(routing.activeSection.value).toBe(section)
})

test('the settings open with the account, the first of all their sections', async () => {
  const { routing } = await openAt('/settings', false)
  expect(routing.currentSection.value.key).toBe(routing.sections.value[0]?.key)
  expect(routing.sections.value.map(({ key }) => key)).toEqual(SETTINGS_SECTION_KEYS)
})

test('the dialog changes its own part of the address only, and leaves no trail in the history', async () => {
  const { router, routing } = await openAt('/tasks?settings=account&view=mine#latest', true)
  await routing.setActiveSection('browser')
  expect(router.currentRoute.value.fullPath).toBe('/tasks?settings=browser&view=mine#latest')
  await routing.goBack()
  expect(router.currentRoute.value.fullPath).toBe('/tasks?view=mine#latest')
  // router.back returns nothing to await, so the end of the navigation is caught with afterEach.
  // Landing on /before shows that both changes replaced the entry instead of adding new ones.
  const { promise, resolve } = Promise.withResolvers<void>()
  router.afterEach(() => resolve())
  router.back()
  await promise
  expect(router.currentRoute.value.fullPath).toBe('/before')
})

test('the page goes back to where the address says', async () => {
  const { router, routing } = await openAt('/settings?returnTo=/tasks/7', false)
  await routing.goBack()
  expect(router.currentRoute.value.fullPath).toBe('/tasks/7')
})

// Blanks around a path are trimmed. Two leading slashes would name another host, and an array
// isn't a string, so both give way to the new conversation.
test.each([
  [' /workbench/conversations/1 ', '/workbench/conversations/1'],
  ['/settings?section=models', '/settings?section=models'],
  ['/settings', '/workbench/new'],
  ['//elsewhere.test', '/workbench/new'],
  ['https://elsewhere.test', '/workbench/new'],
  [['/tasks'], '/workbench/new'],
])('the way back to %s leads to %s', (wanted, path) => {
  expect(sanitizeSettingsReturnRoute(wanted)).toBe(path)
})

// One decimal is shown below 100 KB and none from there on. 102399 bytes are just under 100 KB and
// round to 100.0, while 102400 read 100. GB is the largest unit, so 5 * 1024 ** 4 bytes stay
// 5120.0 GB.
test.each([
  [-5, '0 B'],
  ['no number', '0 B'],
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [100 * 1024 - 1, '100.0 KB'],
  [100 * 1024, '100 KB'],
  [1024 ** 2 - 1, '1024 KB'],
  [1024 ** 3, '1.0 GB'],
  [5 * 1024 ** 4, '5120.0 GB'],
])('%s bytes read %s', (bytes, text) => {
  expect(formatSettingsByteSize(bytes)).toBe(text)
})

// "constructor" exists on every plain object through its prototype, so a bare lookup by name would
// find something there. It has to look the same as an unknown name.
test('a glyph that nobody knows is drawn as a file', () => {
  const [unknown, inherited, binary, play] = ['unheard-of', 'constructor', 'binary', 'play'].map((name) =>
    mount(SettingsIcon, { props: { name } }).html(),
  )
  expect([unknown, inherited]).toEqual([binary, binary])
  expect(play).toContain('fill="currentColor"')
})
