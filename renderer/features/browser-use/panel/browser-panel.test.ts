/*
 * Mounts the real panel on the played browsers and judges it by the commands it sends and by what
 * it shows. Positions come from a mocked rectangle, since the tests need to move the panel at
 * will. A test opens the panel, lets it come to rest, then changes a prop, a lease, a session or
 * the rectangle and looks at the commands noted since. What was opened is taken down after the
 * test.
 */
import { browserUseScopeId } from '@quillstead/types/device-surfaces'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, h, nextTick, shallowReactive } from 'vue'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { playBrowsers, SAMPLE_TAB, sampleSession } from './browser-panel.fixture.ts'
import QuillsteadBrowserUsePanel from './QuillsteadBrowserUsePanel.vue'

const ID = browserUseScopeId('mara')
const OTHER = browserUseScopeId('otto')
/**
 * The mock reads this object whenever an element is measured, so changing a field moves the panel.
 * The fields are set back before each test.
 */
const place = { x: 10.4, y: 90, width: 600, height: 400 }
const ends: (() => void)[] = []

beforeEach(async () => {
  await setInterfaceLocale('en-US')
  Object.assign(place, { x: 10.4, y: 90, width: 600, height: 400 })
  vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockImplementation(() => DOMRect.fromRect(place))
})
// `splice(0)` empties the list as it hands it over, so no later test closes these panels again.
// They are closed while the rectangle is still mocked.
afterEach(() => {
  for (const end of ends.splice(0)) end()
  vi.restoreAllMocks()
})

/**
 * The props are reactive and read inside the render function, so assigning to the returned `props`
 * updates the mounted panel as a parent would. `input` and `button` look their element up anew at
 * each call, because rendering may have replaced it.
 */
function open(browsers: ReturnType<typeof playBrowsers>, given: Record<string, unknown> = {}) {
  const props = shallowReactive<Record<string, unknown>>({ activeSessionKey: 'mara', ...given })
  const root = document.createElement('div')
  document.body.append(root)
  const app = createApp(() => h(QuillsteadBrowserUsePanel, Object.assign({ host: browsers.host }, props)))
  app.mount(root)
  const close = () => {
    app.unmount()
    root.remove()
  }
  ends.push(close)
  const button = (label: string) => root.querySelector<HTMLButtonElement>(`button[aria-label="${label}"]`)!
  return { props, root, button, close, input: () => root.querySelector<HTMLInputElement>('input')! }
}

/** Until nothing more is asked. */
async function rest(browsers: ReturnType<typeof playBrowsers>) {
  // Begins at -1 so that at least one round is waited. A round is four animation frames and a
  // tick, and another follows if a command was noted meanwhile. A reply held back does not keep
  // this waiting.
  let count = -1
  while (count !== browsers.asked.length) {
    count = browsers.asked.length
    for (let frame = 0; frame < 4; frame++) await new Promise(requestAnimationFrame)
    await nextTick()
  }
}

// Runs through the life of one panel: creation, moving, covering, loss of the site, change of
// conversation, and closing. The parts build on each other, so their order matters.
test('the site follows its place, gives way to what covers it, and comes back', async () => {
  const browsers = playBrowsers()
  const { props, close } = open(browsers)
  await vi.waitFor(() => expect(browsers.requests('attach')).not.toEqual([]))
  expect(browsers.requests('create')).toMatchObject([
    { browserSessionId: ID, profileId: 'shared', persistentProfile: true },
  ])
  // The measured 10.4 is sent as the whole number 10.
  expect(browsers.requests('attach')).toMatchObject([{ rect: { x: 10, y: 90, width: 600, height: 400 } }])

  place.x = 50
  window.dispatchEvent(new Event('resize'))
  await vi.waitFor(() => expect(browsers.requests('bounds').at(-1)).toMatchObject({ rect: { x: 50 } }))
  // While the layout is being resized the given panel rectangle counts, less 22 on either side:
  // 100 + 22 = 122 and 600 - 44 = 556. The height of 400 is still the measured one.
  Object.assign(props, { layoutResizing: true, layoutPanelRect: { x: 100, y: 0, width: 600, height: 500 } })
  await vi.waitFor(() =>
    expect(browsers.requests('bounds').at(-1)).toMatchObject({ rect: { x: 122, width: 556, height: 400 } }),
  )

  await rest(browsers)
  let before = browsers.asked.length
  // Reads `before` when called, so moving that mark later starts a new count.
  const askedSince = () => browsers.asked.slice(before).map(([command]) => command)
  browsers.isGlobalBlockingLayerActive.value = true
  await vi.waitFor(() => expect(askedSince()).toEqual(['detach']))
  // The reply to it must not begin anything.
  await rest(browsers)
  // The reply to detaching carries a session whose panel is not attached. Taken for a lost site,
  // it would bring the site back over the layer that covers it.
  expect(askedSince()).toEqual(['detach'])
  browsers.isGlobalBlockingLayerActive.value = false
  await vi.waitFor(() => expect(askedSince()).toContain('attach'))

  // After a crash nothing is there, though the place is the same.
  await rest(browsers)
  before = browsers.asked.length
  browsers.tell(ID, { panel: { attached: false, visible: false } })
  await vi.waitFor(() => expect(askedSince()).toContain('attach'))
  // Neither being covered nor losing the site prunes sessions. That is left to a change of
  // conversation and to closing.
  expect(browsers.requests('prune')).toEqual([])

  props['activeSessionKey'] = 'otto'
  await vi.waitFor(() => expect(browsers.requests('attach').at(-1)).toMatchObject({ browserSessionId: OTHER }))
  expect(browsers.requests('detach').at(-1)).toEqual({ browserSessionId: ID })
  // Three sessions may stay warm, for 15 minutes, and suspended ones last for a day.
  expect(browsers.requests('prune')).toEqual([{ maxWarmSessions: 3, warmTtlMs: 900_000, suspendedTtlMs: 86_400_000 }])

  await rest(browsers)
  before = browsers.asked.length
  close()
  // The exact list matters: the site is detached before pruning, and after the rest below nothing
  // else may have been asked by a panel that is gone.
  await vi.waitFor(() => expect(askedSince()).toEqual(['detach', 'prune']))
  await rest(browsers)
  expect(askedSince()).toEqual(['detach', 'prune'])
})

test('the caret stands in the address of an empty browser, unless somebody is writing elsewhere', async () => {
  const { input } = open(playBrowsers())
  await vi.waitFor(() => expect(document.activeElement).toBe(input()))

  const message = document.createElement('textarea')
  document.body.append(message)
  ends.push(() => message.remove())
  // The text area has the focus before the second panel opens, and must still have it once that
  // panel has settled.
  message.focus()
  const browsers = playBrowsers()
  open(browsers)
  await rest(browsers)
  expect(document.activeElement).toBe(message)
})

test('places asked for during a call become one more call', async () => {
  const browsers = playBrowsers()
  open(browsers)
  await vi.waitFor(() => expect(browsers.requests('attach')).not.toEqual([]))
  await rest(browsers)
  const before = browsers.requests('bounds').length
  const reply = Promise.withResolvers<unknown>()
  // Holds back the reply, so the first call stays under way while the place changes twice more.
  browsers.answers['bounds'] = () => reply.promise
  for (const x of [20, 30, 40]) {
    place.x = x
    window.dispatchEvent(new Event('resize'))
    await rest(browsers)
  }
  // `rest` has given the panel time to send more, so a single entry shows that 30 and 40 are
  // waiting.
  expect(browsers.requests('bounds').slice(before)).toMatchObject([{ rect: { x: 20 } }])
  reply.resolve({ updated: true })
  // Of the waiting places the last one wins: 20 and 40 are sent, 30 never is.
  await vi.waitFor(() => expect(browsers.requests('bounds').slice(before)).toHaveLength(2))
  expect(browsers.requests('bounds').at(-1)).toMatchObject({ rect: { x: 40 } })
})

test('without a conversation nothing is asked but the status', async () => {
  const browsers = playBrowsers()
  // The key is a blank, not missing, and an address is requested as well. Neither may create a
  // session, and closing must not detach or prune one.
  const { close } = open(browsers, { activeSessionKey: ' ', requestedUrl: 'a.bc', navigationRequestId: '1' })
  await rest(browsers)
  close()
  await rest(browsers)
  expect(browsers.asked.map(([command]) => command)).toEqual(['status'])
})

test('a requested address opens once, in the blank tab or in a new one', async () => {
  // A known but suspended session is to be restored, not created a second time.
  const browsers = playBrowsers([sampleSession(ID, { lifecycleState: 'suspended' })])
  browsers.lease([{ scopeId: ID, phase: 'hard', stale: false }])
  const { props } = open(browsers, { requestedUrl: 'a.bc', navigationRequestId: '1' })
  await vi.waitFor(() => expect(browsers.requests('navigate')).toMatchObject([{ url: 'https://a.bc', tabId: 'tab-1' }]))
  expect([browsers.requests('restore').length, browsers.requests('create').length]).toEqual([1, 0])
  // A new address under the old request id is not a new request, so nothing opens until the id
  // changes below.
  props['requestedUrl'] = 'b.bc'
  await rest(browsers)
  expect(browsers.requests('new tab')).toEqual([])
  props['navigationRequestId'] = '2'
  await vi.waitFor(() => expect(browsers.requests('new tab')).toMatchObject([{ url: 'https://b.bc' }]))
  // The agent's hard lease neither stops a requested address nor is taken over by it.
  expect(browsers.requests('take over')).toEqual([])
})

test('while the agent operates the browser its controls are locked; else the user takes over', async () => {
  const browsers = playBrowsers([
    sampleSession(ID, { tabs: [{ ...SAMPLE_TAB, url: 'https://a.bc/', canGoBack: true }] }),
  ])
  browsers.lease([{ scopeId: ID, phase: 'hard', stale: false }])
  const { root, button, input } = open(browsers)
  await vi.waitFor(() => expect(input().value).toBe('https://a.bc/'))
  expect(root.textContent).toContain('Navigation and tabs are temporarily locked')
  // The list holds the disabled state of five buttons, and having no `false` in it means that all
  // are locked. Closing the panel stays possible.
  expect(['Back', 'Refresh', 'Open', 'New tab', 'Close tab'].map((label) => button(label).disabled)).not.toContain(
    false,
  )
  expect([input().disabled, button('Close').disabled]).toEqual([true, false])

  browsers.lease([{ scopeId: ID, phase: 'soft', stale: false }])
  await nextTick()
  expect(root.textContent).toContain('Shared')
  input().focus()
  input().value = 'two words'
  input().dispatchEvent(new Event('input'))
  await nextTick()
  // One entry for the typing, with its reason. The host marks the lease stale and tells the panel,
  // which then shows that the user has control.
  expect(browsers.requests('take over')).toEqual(['user_address_input'])
  expect(root.textContent).toContain('You control')
  // What the user types stays.
  browsers.tell(ID, { tabs: [{ ...SAMPLE_TAB, url: 'https://b.bc/' }] })
  await nextTick()
  expect(input().value).toBe('two words')
  // The event is made by hand, and must be cancelable for a handler to be able to prevent the
  // form's own submission.
  root.querySelector('form')!.dispatchEvent(new Event('submit', { cancelable: true }))
  await vi.waitFor(() =>
    expect(browsers.requests('navigate')).toMatchObject([{ url: 'https://www.google.com/search?q=two%20words' }]),
  )
})

test('the address is that of the tab in view', async () => {
  const page = { ...SAMPLE_TAB, url: 'https://a.bc/' }
  // Both tabs are marked active by the sample they are copied from, so the address can follow
  // `activeTabId` alone. For the blank tab the field is empty and does not read `about:blank`.
  const blank = { ...SAMPLE_TAB, tabId: 'tab-2' }
  const browsers = playBrowsers([sampleSession(ID, { tabs: [page] })])
  const { input } = open(browsers)
  await vi.waitFor(() => expect(input().value).toBe('https://a.bc/'))
  browsers.tell(ID, { tabs: [page, blank], activeTabId: 'tab-2' })
  await nextTick()
  expect(input().value).toBe('')
  browsers.tell(ID, { activeTabId: 'tab-1' })
  await nextTick()
  expect(input().value).toBe('https://a.bc/')
})

test('failures are shown, whether thrown, answered or told by the tab', async () => {
  const browsers = playBrowsers([sampleSession(ID, { tabs: [{ ...SAMPLE_TAB, url: 'https://a.bc/' }] })])
  const { root, button } = open(browsers)
  const alert = () => root.querySelector('[role="alert"]')?.textContent?.trim()
  await vi.waitFor(() => expect(browsers.requests('attach')).not.toEqual([]))
  await rest(browsers)
  // The call succeeds and the failure lies in its reply, so catching rejections would not be
  // enough to show it.
  browsers.answers['navigate'] = async () => ({ error: { code: 'BUSY', message: 'The profile is in use' } })
  button('Refresh').click()
  await vi.waitFor(() => expect(alert()).toContain('The profile is in use'))
  const lastError = { code: 'ERR_TIMED_OUT', message: '' }
  browsers.tell(ID, { tabs: [{ ...SAMPLE_TAB, url: 'https://a.bc/', loadingState: 'error', lastError }] })
  // The told failure must take the place of the earlier one about the profile, which came from a
  // command.
  button('New tab').click()
  await vi.waitFor(() => expect(alert()).toContain('Page failed to load (ERR_TIMED_OUT)'))

  // The browser itself may have failed, before there was any address.
  browsers.tell(ID, { tabs: [{ ...SAMPLE_TAB, loadingState: 'error', lastError }] })
  await nextTick()
  // The button in the alert tries again, and must send the blank address too instead of doing
  // nothing for want of a page.
  root.querySelector<HTMLElement>('[role="alert"] button')!.click()
  await vi.waitFor(() => expect(browsers.requests('navigate').at(-1)).toMatchObject({ url: SAMPLE_TAB.url }))
})

test('a changed setting leaves alone what others have changed since', async () => {
  const browsers = playBrowsers()
  const { root, button } = open(browsers)
  await vi.waitFor(() => expect(browsers.requests('attach')).not.toEqual([]))
  // Stored after the panel has opened, so a panel that saved the settings it first loaded would
  // undo this.
  browsers.settings.value = { ...browsers.settings.value, downloadDirectory: '/home/mara' }
  await rest(browsers)
  const attached = browsers.requests('attach').length
  button('Browser settings').click()
  // The open dialog counts as covering the site, which is therefore detached until a press outside
  // closes the dialog.
  await vi.waitFor(() => expect(browsers.requests('detach')).toHaveLength(1))
  root.querySelector<HTMLInputElement>('[type="checkbox"]')!.click()
  expect(browsers.settings.value).toMatchObject({ searchFromAddressBar: false, downloadDirectory: '/home/mara' })
  document.body.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  await vi.waitFor(() => expect(browsers.requests('attach').length).toBeGreaterThan(attached))
  expect(root.querySelector('[role="dialog"]')).toBeNull()
})

test('a download is told from its beginning to the folder that has it', async () => {
  const browsers = playBrowsers([sampleSession(ID)])
  const { root } = open(browsers)
  await vi.waitFor(() => expect(browsers.requests('attach')).not.toEqual([]))
  const download = { id: 'plan', name: 'plan.pdf', state: 'running', path: '' } as const
  const told = () => root.querySelector('.browser-download')?.textContent?.trim()
  browsers.tell(ID, { downloads: [download] })
  await vi.waitFor(() => expect(told()).toBe('Downloading plan.pdf'))
  // The name still says `plan.pdf`. The text expected below has the file name and the folder from
  // the path, which shows where the file really went.
  browsers.tell(ID, { downloads: [{ ...download, state: 'saved', path: '/home/ann/in/plan (1).pdf' }] })
  await vi.waitFor(() => expect(told()).toBe('plan (1).pdf is in /home/ann/in'))
  root.querySelector<HTMLElement>('.browser-download button')!.click()
  await nextTick()
  expect(told()).toBeUndefined()
})
