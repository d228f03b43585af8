/*
 * Mounts the real frame around stub screens and checks its navigation, the life of its screens,
 * its focus handling and its keys. Each test opens its frame through one helper, which fixes the
 * window width, the language and the first route before mounting. The tests then act through the
 * router, window events and DOM events, and read the outcome from attributes. What a test needs
 * from localStorage or the bridge must be in place before the step that reads it.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { afterEach, expect, test, vi } from 'vitest'
import { defineComponent, h, onMounted } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { installDesktopBridge } from '../bridge/desktop-bridge.fixture.ts'
import { createAppPreferencesStore } from '../state/app-preferences.ts'
import { provideApplicationServices, type StartupServices } from '../state/application-services.ts'
import { setInterfaceLocale } from '../text/i18n.ts'
import QuillsteadConfirmDialog from '../kit/QuillsteadConfirmDialog.vue'
import DesktopShellLayout from './DesktopShellLayout.vue'

// What the frame loads by itself belongs to other rooms, and may come when the test is over.
vi.mock(import('./neighbours.ts'), async (importOriginal) => ({
  ...(await importOriginal()),
  ConversationCatalogNavigation: null,
  ProjectJoinDialogHost: null,
}))

// The preferences live in localStorage and some tests stop the clock, so either would leak into
// the next test without this.
afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
  localStorage.clear()
})

/**
 * Collects the names of screens as they mount. A screen that is kept or reused adds no second
 * name, which is how the tests tell it from one that begins anew.
 */
const mounted = vi.fn<(screen: string) => void>()
const screen = (name: string) =>
  defineComponent({ name, setup: () => (onMounted(() => mounted(name)), () => h('p', name)) })
const Conversation = screen('Conversation')
const entry = (order: number, section: 'primary' | 'secondary' = 'primary') =>
  ({ navigation: { labelKey: 'desktop.vnext.routes.taskHub', section, order, icon: 'tasks' } }) as const

/**
 * The extra address is what keeps this entry marked on /chores/one, which doesn't lie below
 * /tasks.
 */
const tasks = { navigation: { ...entry(10).navigation, alsoAt: ['/chores'] } }

/** The frame of a window of that width, around a few screens. */
async function openFrame(width: number) {
  vi.stubGlobal('innerWidth', width)
  await setInterfaceLocale('en-US')
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/workbench/new', component: Conversation },
      { path: '/workbench/conversations/:id', component: Conversation },
      { path: '/later', component: screen('Later'), meta: entry(5, 'secondary') },
      { path: '/skills', component: screen('SkillMarket'), meta: entry(30) },
      { path: '/tasks', component: screen('Tasks'), meta: tasks },
      { path: '/tasks/mine', component: screen('Mine') },
      { path: '/tasks-and-more', component: screen('More') },
      { path: '/chores/:id', component: screen('Chore') },
    ],
  })
  // The first route is settled before mounting, so the frame's first render already has a screen.
  await router.push('/tasks')
  const services = {
    install: (app: Parameters<typeof provideApplicationServices>[0]) =>
      provideApplicationServices(app, {
        shellPreferences: createAppPreferencesStore(localStorage),
        startup: {} as StartupServices,
      }),
  }
  // Cleared before the mount, so the first screen, Tasks, is counted in every list of mounts.
  mounted.mockClear()
  const plugins = [createPinia(), router, services]
  const frame = mount(DesktopShellLayout, { global: { plugins }, attachTo: document.body })
  return { frame, router, root: frame.get('.desktop-shell') }
}

test('the navigation lists the screens that have an entry, and marks the one that is open', async () => {
  // Without this record the entry for /tasks is absent, as the second half of the test shows.
  localStorage.setItem('quillstead-task-source', JSON.stringify({ hasSource: true }))
  const { frame, router } = await openFrame(1440)
  const links = () => frame.findAll('nav a')
  const selected = () =>
    links()
      .filter((link) => link.attributes('aria-current'))
      .map((link) => link.attributes('href'))
  // The section goes before the order: /later has 5, the lowest number, yet comes last because it
  // is secondary.
  expect(links().map((link) => link.attributes('href'))).toEqual(['/tasks', '/skills', '/later'])
  expect([links()[0]!.text(), ...selected()]).toEqual(['Task Hub', '/tasks'])
  await router.push('/tasks/mine')
  expect(selected()).toEqual(['/tasks'])
  // A shared beginning isn't enough: /tasks/mine lies below /tasks, while /tasks-and-more only
  // starts with the same letters.
  await router.push('/tasks-and-more')
  expect(selected()).toEqual([])
  await router.push('/chores/one')
  expect(selected()).toEqual(['/tasks'])
  frame.unmount()

  // The record is gone before a second frame opens, so only the entry that depends on it may
  // differ.
  localStorage.clear()
  const { frame: without } = await openFrame(1440)
  expect(without.findAll('nav a').map((link) => link.attributes('href'))).toEqual(['/skills', '/later'])
})

test('conversations share one screen, the skill market waits for the user, others begin anew', async () => {
  const { router } = await openFrame(1440)
  // Seven screens are shown, counting the first /tasks, but only five mount. The second
  // conversation address reuses the screen of the first, and the second visit to /skills finds the
  // market still there. Tasks mounts again on each return.
  const visits = ['/workbench/new', '/workbench/conversations/a', '/skills', '/tasks', '/skills', '/tasks']
  for (const path of visits) {
    await router.push(path)
    await flushPromises()
  }
  expect(mounted.mock.calls.flat()).toEqual(['Tasks', 'Conversation', 'SkillMarket', 'Tasks', 'Tasks'])
})

test('the toggle keeps the focus, and in a narrow window opens the navigation over the screen', async () => {
  const { frame, root } = await openFrame(1440)
  // Looked up anew at each use. The selector matches the end of the label only, since its first
  // word changes with the state.
  const toggle = () => frame.get<HTMLButtonElement>('button[aria-label$=navigation]')
  toggle().element.focus()
  await toggle().trigger('click')
  expect(root.attributes('data-navigation-mode')).toBe('rail')
  expect([toggle().attributes('title'), document.activeElement === toggle().element]).toEqual([
    'Expand navigation',
    true,
  ])

  // At 1200 pixels the layout is a rail whatever the user prefers, so the toggle can only open the
  // navigation for a while. The stub alone tells nobody; the resize event does.
  vi.stubGlobal('innerWidth', 1200)
  window.dispatchEvent(new Event('resize'))
  await flushPromises()
  const host = frame.get('.desktop-navigation-host')
  const isOpen = () => [root.attributes('data-navigation-mode'), host.attributes('data-transient-expanded')]
  await toggle().trigger('click')
  await flushPromises()
  expect([...isOpen(), document.activeElement === toggle().element]).toEqual(['rail', 'true', true])
  await host.trigger('keydown', { key: 'Escape' })
  await flushPromises()
  // The mode stays "rail" throughout. Only the transient attribute comes and goes, and it is
  // absent rather than "false" when closed.
  expect([...isOpen(), document.activeElement === toggle().element]).toEqual(['rail', undefined, true])
})

test('a screen that needs room makes a rail of the navigation until the user leaves it or wants it back', async () => {
  const { frame, router, root } = await openFrame(1440)
  // Runs a step, lets rendering and navigation finish, and answers the mode that results.
  const modeAfter = async (step: () => unknown) => {
    await step()
    await flushPromises()
    return root.attributes('data-navigation-mode')
  }
  const askForRoom = () => window.dispatchEvent(new Event('quillstead:force-mini-sidebar'))
  expect(await modeAfter(askForRoom)).toBe('rail')
  // The request holds for the screen that made it: going to another one brings the navigation
  // back.
  expect(await modeAfter(() => router.push('/skills'))).toBe('expanded')
  expect(await modeAfter(askForRoom)).toBe('rail')
  // The toggle overrules the request while the same screen stays open.
  expect(await modeAfter(() => frame.get('button[aria-label$=navigation]').trigger('click'))).toBe('expanded')
})

test('the rail opens while the pointer is on it, and Escape closes it at once', async () => {
  const { frame } = await openFrame(1200)
  // The clock stops only after the frame is open, so its loading still runs on real time.
  vi.useFakeTimers()
  const host = frame.get('.desktop-navigation-host')
  const isOpen = () => host.attributes('data-transient-expanded') === 'true'
  await host.trigger('pointerenter')
  expect([isOpen(), host.text().includes('Quillstead')]).toEqual([true, true])
  await host.trigger('pointerleave')
  // The pointer is away for 100 milliseconds and then reaches the navigation itself. That must
  // call off the pending close, so the rail is still open 5000 milliseconds later.
  await vi.advanceTimersByTimeAsync(100)
  await frame.get('.desktop-navigation').trigger('pointerenter')
  await vi.advanceTimersByTimeAsync(5000)
  expect(isOpen()).toBe(true)
  await host.trigger('keydown', { key: 'Escape' })
  expect(isOpen()).toBe(false)
  // The counterpart: with no return of the pointer, the same wait closes the rail.
  await host.trigger('pointerenter')
  await host.trigger('pointerleave')
  await vi.advanceTimersByTimeAsync(5000)
  expect(isOpen()).toBe(false)
})

test('the open rail stays for whoever goes through it by keyboard, and gives the focus back when it closes', async () => {
  const { frame } = await openFrame(1200)
  vi.useFakeTimers()
  const host = frame.get('.desktop-navigation-host')
  const isOpen = () => host.attributes('data-transient-expanded') === 'true'
  const entry = frame.get<HTMLElement>('nav a').element
  const outside = document.body.appendChild(document.createElement('button'))
  const dialog = document.body.appendChild(document.createElement('section'))
  // Marks the section as a modal dialog, so that moving the focus there differs from moving it to
  // the plain button outside.
  dialog.setAttribute('aria-modal', 'true')
  const inDialog = dialog.appendChild(document.createElement('button'))
  await host.trigger('pointerenter')
  // The focus leaves and comes back with no time between, then goes into the dialog. Neither may
  // close the rail.
  for (const element of [entry, outside, entry, inDialog]) element.focus()
  await vi.advanceTimersByTimeAsync(5000)
  entry.focus()
  // The pointer leaves while an entry has the focus, and the focus alone must hold the rail open.
  await host.trigger('pointerleave')
  await vi.advanceTimersByTimeAsync(5000)
  expect(isOpen()).toBe(true)

  frame.get<HTMLElement>('button[aria-label$=navigation]').element.focus()
  await host.trigger('keydown', { key: 'Escape' })
  expect([isOpen(), document.activeElement?.getAttribute('aria-label')]).toEqual([false, 'Expand navigation'])
  // Opening by pointer must not take the focus from where the user is working.
  outside.focus()
  await host.trigger('pointerenter')
  expect([isOpen(), document.activeElement === outside]).toEqual([true, true])
})

test('a key begins a task in the workspace of the last one', async () => {
  // Installed before the frame opens, so that its commands are recorded from the start.
  const { calls } = installDesktopBridge()
  const { router } = await openFrame(1440)
  // Each press starts from /tasks, so the path shows whether the key led anywhere. The event must
  // be cancelable, or defaultPrevented would stay false whatever the handler did.
  const press = async (init: KeyboardEventInit) => {
    await router.push('/tasks')
    const event = new KeyboardEvent('keydown', { cancelable: true, ...init })
    window.dispatchEvent(event)
    await flushPromises()
    return [router.currentRoute.value.fullPath, event.defaultPrevented]
  }
  expect(await press({ key: 'n', ctrlKey: true })).toEqual(['/workbench/new', true])
  // The blanks around the id are there to be trimmed: " w1 " ends up as w1 in the query.
  localStorage.setItem('quillstead-remembered-workspace', JSON.stringify({ workspaceId: ' w1 ' }))
  expect(await press({ key: 'N', metaKey: true })).toEqual(['/workbench/new?workspace_id=w1', true])
  expect(await press({ key: 'n' })).toEqual(['/tasks', false])
  // With Shift the key asks the bridge for a new window, so the route stays although the key is
  // used up.
  expect(await press({ key: 'N', ctrlKey: true, shiftKey: true })).toEqual(['/tasks', true])
  expect(calls.map(({ command }) => command)).toContain('desktop_open_new_window')

  // An open question holds the user on the screen, yet the key is still kept from the engine.
  const question = mount(QuillsteadConfirmDialog, { props: { open: true, title: 'Delete?' } })
  expect(await press({ key: 'n', ctrlKey: true })).toEqual(['/tasks', true])
  question.unmount()
})
