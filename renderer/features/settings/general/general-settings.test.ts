/*
 * Mounts the general, privacy, advanced and browser sections against real preference stores and
 * checks what ends up in them, in localStorage and on the screen. The stores are shared by all
 * tests, so storage is emptied before each one. Shell commands are answered by a fake bridge,
 * while questions and notices are caught by a feedback adapter and kept in two lists. A question
 * does nothing by itself: the test runs its onOk to play the user who agrees.
 */
import { flushPromises, mount, type VueWrapper } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type App, defineComponent, h, type Component } from 'vue'
import { installDesktopBridge } from '../../../shell/bridge/desktop-bridge.fixture.ts'
import { clientFeedback, type ClientConfirmRequest } from '../../../shell/feedback/client-feedback.ts'
import QuillsteadSwitch from '../../../shell/kit/QuillsteadSwitch.vue'
import { createAppPreferencesStore } from '../../../shell/state/app-preferences.ts'
import { provideApplicationServices, type ApplicationServices } from '../../../shell/state/application-services.ts'
import { useDesktopSettings } from '../../../shell/state/desktop-settings.ts'
import { loadExperienceSettings } from '../../../shell/state/experience-settings.ts'
import { trackClientEvent } from '../../../shell/telemetry/telemetry.ts'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import {
  RECENT_WEBSITES_KEY,
  rememberBrowserSessionWebsites,
} from '../../../workbench-surfaces/browsing/recent-websites.ts'
import SettingsBrowserSection from '../browser/SettingsBrowserSection.vue'
import { useSettingsDiagnostics } from '../diagnostics/use-settings-diagnostics.ts'
import SettingsAdvancedSection from './SettingsAdvancedSection.vue'
import SettingsGeneralSection from './SettingsGeneralSection.vue'
import SettingsPrivacySection from './SettingsPrivacySection.vue'

// It loads after these tests have ended, and asks for stores that they don't have.
vi.mock('../../shared-projects/maintenance/ProjectCopies.vue', () => ({
  __esModule: true,
  default: { render: () => 'Copies' },
}))

/**
 * The same store is handed to the mounted sections, so a save made here is one that they must
 * reckon with.
 */
const preferences = createAppPreferencesStore(localStorage)
const settings = useDesktopSettings()
/**
 * The storage key under which unsent events wait; the analytics test looks at it directly.
 */
const QUEUE = 'quillstead.telemetry.queue.v1'

let questions: ClientConfirmRequest[]
let notices: string[]

beforeEach(async () => {
  localStorage.clear()
  await setInterfaceLocale('en-US')
  questions = []
  notices = []
  // Toasts are reduced to their text and return a closing function that does nothing. Questions
  // are kept whole, because the tests need their onOk.
  clientFeedback.setAdapter({
    toast: ({ content }) => (notices.push(content), () => {}),
    confirm: (question) => void questions.push(question),
    destroy() {},
  })
})
afterEach(() => void vi.restoreAllMocks())

/**
 * Mounts the section inside a small host with a new Pinia, then lets its first requests settle. A
 * request that a test holds back stays open beyond that.
 */
async function show(section: Component): Promise<VueWrapper> {
  const plugin = {
    install: (app: App) => {
      app.use(createPinia())
      // The cast hides that shellPreferences is the sole service provided; a section that needs
      // another one must have it added here.
      provideApplicationServices(app, { shellPreferences: preferences } as ApplicationServices)
    },
  }
  const wrapper = mount(
    defineComponent(() => () => h(section)),
    { global: { plugins: [plugin] } },
  )
  await flushPromises()
  return wrapper
}

/**
 * The text must match exactly. A missing button makes this throw at once, so a renamed label shows
 * up as an error rather than as a click without effect.
 */
function press(section: VueWrapper, name: string) {
  return section
    .findAll('button')
    .find((button) => button.text() === name)!
    .trigger('click')
}

test('a theme is chosen beside whatever else has changed since the section was opened', async () => {
  const section = await show(SettingsGeneralSection)
  // Saved after the section was mounted. A section that wrote back the preferences it had read on
  // opening would lose the compact sidebar.
  preferences.save({ ...preferences.load(), sidebar: 'compact' })
  await press(section, 'Night')
  expect(preferences.load()).toMatchObject({ sidebar: 'compact', theme: 'night' })
  expect(section.find('[aria-pressed="true"]').text()).toBe('Night')
})

test('without analytics nothing waits to be sent any more; crash reports have no say in that', async () => {
  const section = await show(SettingsPrivacySection)
  // The order on the page matters here: the first switch is for analytics, the second for crash
  // reports.
  const [analytics, crashes] = section.findAllComponents(QuillsteadSwitch)
  trackClientEvent('client.app.ready')
  // The crash switch goes first, while an event is waiting, to show that it leaves the queue
  // alone.
  await crashes!.trigger('click')
  expect(localStorage.getItem(QUEUE)).not.toBeNull()
  await analytics!.trigger('click')
  expect(localStorage.getItem(QUEUE)).toBeNull()
  expect(loadExperienceSettings().privacy).toEqual({ usageAnalytics: false, crashReports: false })
})

test('clearing resets the preferences and nothing else, and not even those when the browser fails', async () => {
  // The bridge reads this variable at every command, so changing it later changes the answer
  // without installing a new bridge.
  let failure: object | null = { code: 'BROWSER_BUSY', message: 'The browser is busy' }
  installDesktopBridge(() => (failure ? { error: failure } : { removedProfileBytes: 5 }))
  const section = await show(SettingsPrivacySection)
  localStorage.setItem('user_info', 'ann')
  const changed = { ...preferences.load(), theme: 'night' } as const
  preferences.save(changed)
  settings.saveGeneralSettings({ startupTarget: 'last_session' })
  // Turns analytics off, away from its default, so that a later true proves a reset.
  await section.findComponent(QuillsteadSwitch).trigger('click')
  await press(section, 'Clear data')
  const [question] = questions
  expect(question).toMatchObject({ kind: 'typed-confirm', confirmationText: 'DELETE' })

  // The browser is cleared before anything else, so its failure must leave both the theme and the
  // privacy choice untouched.
  await expect(question!.onOk?.(() => {})).rejects.toThrow('The browser is busy')
  expect([preferences.load(), loadExperienceSettings().privacy.usageAnalytics]).toEqual([changed, false])
  // A version without a browser has nothing to clear there.
  failure = { code: 'CAPABILITY_UNAVAILABLE', message: 'none' }
  // The bridge still answers with an error, but this code doesn't stop the rest: the theme, the
  // general settings and the privacy choice all return to their defaults.
  await question!.onOk?.(() => {})
  expect(preferences.load().theme).toBe('paper')
  expect(settings.loadGeneralSettings()).toEqual(settings.defaultGeneralSettings)
  expect(loadExperienceSettings().privacy.usageAnalytics).toBe(true)
  // Data under keys of others must survive, which rules out emptying localStorage as a whole.
  expect(localStorage.getItem('user_info')).toBe('ann')
})

test('what is kept of attachments is shown, and cleared kind by kind once the user has agreed', async () => {
  const kept = { imageCount: 2, imageBytes: 2048, otherCount: 0, otherBytes: 0 }
  const looks = { computerUseFrameCount: 1, computerUseFrameBytes: 1024 }
  // The list command gets the full summary. Any other gets what remains after the pictures are
  // gone: no images, everything else as before.
  const { calls } = installDesktopBridge(({ command }) =>
    command === 'local_attachment_list'
      ? { items: [], summary: { ...kept, ...looks } }
      : { deletedBytes: 2048, remainingSummary: { ...kept, ...looks, imageCount: 0, imageBytes: 0 } },
  )
  const section = await show(SettingsPrivacySection)
  const rows = () => section.findAll('.kept-attachments li').map((row) => row.text())
  const clearing = () => section.findAll('.kept-attachments li button')
  expect(rows()).toEqual([
    'Pictures you attached2.0 KBClear',
    'Other files you attached0 BClear',
    'Pictures of the screen1.0 KBClear',
  ])
  // An empty string means that the disabled attribute is present: the kind with nothing kept can't
  // be cleared.
  expect(clearing().map((button) => button.attributes('disabled'))).toEqual([undefined, '', undefined])
  // The click may only raise the question; the clear command must wait until onOk runs.
  await clearing()[0]!.trigger('click')
  expect(questions[0]!.content).toMatch('2 pictures are deleted')
  expect(calls.map(({ command }) => command)).not.toContain('local_attachment_clear')
  await questions[0]!.onOk?.(() => {})
  expect(calls.at(-1)).toEqual({ command: 'local_attachment_clear', payload: { category: 'images' } })
  // The row is redrawn from the summary that came with the answer, so 2.0 KB becomes 0 B.
  expect(rows()[0]).toBe('Pictures you attached0 BClear')
})

test('the defaults bring back how everything looked, and leave what was written down alone', async () => {
  installDesktopBridge(() => [])
  let restore = async () => {}
  // The first question is answered with no, the second with yes, which lets one test cover both
  // ways.
  const ask = vi.spyOn(clientFeedback, 'confirmAsync').mockResolvedValueOnce(false).mockResolvedValueOnce(true)
  onTestFinished(() => ask.mockRestore())
  await show(
    defineComponent(() => {
      // The composable has to run in the setup of a mounted component, where the provided services
      // can be found. Its function is carried out to be called later.
      restore = useSettingsDiagnostics().resetPreferences
      return () => null
    }),
  )
  const seen = vi.fn()
  const stop = preferences.subscribe(seen)
  preferences.save({ ...preferences.load(), theme: 'night', sidebar: 'compact' })
  settings.saveGeneralSettings({ startupTarget: 'last_session' })
  localStorage.setItem('user_info', 'ann')
  // Refused, so the night theme stays.
  await restore()
  expect(preferences.load().theme).toBe('night')
  await restore()
  stop()
  // Subscribers must hear of the reset too, not just find the defaults when they next load.
  expect(seen).toHaveBeenLastCalledWith({ schemaVersion: 1, theme: 'paper', sidebar: 'auto' })
  expect(settings.loadGeneralSettings()).toEqual(settings.defaultGeneralSettings)
  expect(localStorage.getItem('user_info')).toBe('ann')
})

test('keeping awake shows what really holds, and waits for the first answer', async () => {
  // Holds back the first answer, so the switch can be examined while the real state is still
  // unknown.
  const first = Promise.withResolvers<object>()
  const { calls } = installDesktopBridge(({ command }) =>
    command === 'desktop_keep_awake_get' ? first.promise : { enabled: false },
  )
  const section = await show(SettingsAdvancedSection)
  const awake = section.getComponent(QuillsteadSwitch)
  // Emitted directly because a test click has no effect on a disabled element. Even then no second
  // command may go out: the one call counted is the initial question.
  awake.vm.$emit('update:modelValue', true)
  expect([awake.props('disabled'), calls.length]).toEqual([true, 1])
  // A failed first answer is told to the user and still frees the switch, so that it can be tried
  // again.
  first.reject(new Error('The shell is starting'))
  await flushPromises()
  expect([awake.props('disabled'), notices]).toEqual([false, ['The shell is starting']])
  await awake.trigger('click')
  await flushPromises()
  // The user asked for true, but the shell answered false. The switch follows the answer, and a
  // second notice explains why.
  expect([awake.props('modelValue'), calls.at(-1)?.payload]).toEqual([false, { enabled: true }])
  expect(notices[1]).toMatch("can't be kept awake")
})

test('the browser keeps what its own panel changes meanwhile, and says how much it has cleared', async () => {
  // One size for each of the three clearings: 0 bytes give a notice without an amount, 1000 bytes
  // round to 0.0 MB, and 5 × 1024² bytes read as 5.0 MB.
  const sizes = [0, 1000, 5 * 1024 * 1024]
  installDesktopBridge(({ command }) =>
    command === 'browser_use_clear_data' ? { removedProfileBytes: sizes.shift() } : { available: true },
  )
  settings.saveBrowserSettings({ ...settings.loadBrowserSettings(), newTabMode: 'custom', customHomeUrl: 'a' })
  const section = await show(SettingsBrowserSection)
  expect(section.text()).toContain('Installed')
  // Changed behind the open section. Setting the home address afterwards must keep this search
  // engine, so the section has to save on top of the current settings.
  settings.saveBrowserSettings({ ...settings.loadBrowserSettings(), searchEngine: 'bing' })
  await section.get('input').setValue('https://home.test')
  const stored = { searchEngine: 'bing', newTabMode: 'custom', customHomeUrl: 'https://home.test' }
  expect(settings.loadBrowserSettings()).toMatchObject(stored)

  // Puts a site into the recent ones first, otherwise their absence after the clearing would prove
  // nothing.
  rememberBrowserSessionWebsites({ tabs: [{ url: 'https://shop.test' }] }, 'talk')
  expect(localStorage.getItem(RECENT_WEBSITES_KEY)).toContain('shop.test')
  await press(section, 'Clear browser cache and site data')
  // Runs the same question three times, as each run takes the next size from the list.
  for (let time = 0; time < 3; time++) await questions[0]!.onOk?.(() => {})
  expect(localStorage.getItem(RECENT_WEBSITES_KEY)).toBeNull()
  expect(notices.map((notice) => /[\d.]+ MB/.exec(notice)?.[0])).toEqual([undefined, '0.0 MB', '5.0 MB'])
  await press(section, 'Restore browser defaults')
  expect(settings.loadBrowserSettings()).toEqual(settings.defaultBrowserSettings)
})
