import type { AppUpdateEvent } from '@quillstead/types/app-update'
import type { AppUpdateState } from '@quillstead/types/app-update'
import { mount } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { installDesktopBridge } from '../bridge/desktop-bridge.fixture.ts'
import { installApi, reply } from '../http/http.fixture.ts'
import { TelemetryQueue } from '../telemetry/queue.ts'
import { clearTelemetryQueue } from '../telemetry/telemetry.ts'
import { setInterfaceLocale } from '../text/i18n.ts'
import { initializeAppUpdater, useAppUpdater } from './app-updater.ts'
import DesktopUpdatePrompt from './DesktopUpdatePrompt.vue'
import { clearDismissedUpdateVersion } from './dismissed-version.ts'
import { handleAppUpdateEvent } from './update-events.ts'

const idle: AppUpdateState = {
  available: true,
  enabled: true,
  source: 'application',
  checking: false,
  downloading: false,
  downloaded: false,
  appVersion: '1.0.0',
  feedUrl: 'https://feed.test',
  latestInfo: { version: '1.1.0' },
  downloadedInfo: null,
  lastError: null,
}
const happen = (event: AppUpdateEvent['event'], details: Partial<AppUpdateEvent> = {}) =>
  handleAppUpdateEvent({ event, state: idle, ...details })

beforeEach(async () => {
  vi.useFakeTimers()
  localStorage.clear()
  clearTelemetryQueue()
  clearDismissedUpdateVersion()
  installDesktopBridge(({ command }) =>
    command === 'app_update_get_installation_id' ? { installationId: 'installation' } : { ...idle, enabled: false },
  )
  await initializeAppUpdater()
})

test('the progress follows the events, whatever they say', async () => {
  installApi(() => reply({}))
  const updater = useAppUpdater()
  const seen: number[] = []
  const follow = async (event: AppUpdateEvent['event'], progress?: object) => {
    await happen(event, { progress })
    seen.push(updater.progressPercent)
  }
  await follow('download_progress', { percent: 104.2 })
  await follow('download_started')
  await follow('download_progress', { percent: -3 })
  await follow('downloaded', { total: 7 })
  await follow('download_completed')
  expect(seen).toEqual([100, 0, 0, 100, 100])
  expect(updater.progress).toEqual({ total: 7 })
})

test('every event is reported, but a service in trouble is left alone for ten minutes', async () => {
  vi.spyOn(Math, 'random').mockReturnValue(0.5)
  let status = 200
  const seen = installApi(() => reply({}, status))
  await happen('download_progress', { progress: { percent: 5 } })
  status = 503
  await happen('failed', { error: { name: 'FeedError', message: '', stack: undefined } })
  await happen('checking')
  await vi.advanceTimersByTimeAsync(600_000)
  await happen('checking')
  expect(seen.map(({ init }) => JSON.parse(String(init.body)).event_type)).toEqual(
    ['download_progress', 'failed', 'checking'].map((event) => `desktop.update.${event}`),
  )
  expect(JSON.parse(String(seen[1]?.init.body))).toMatchObject({ target_version: '1.1.0', error_code: 'FeedError' })
  expect(seen[0]?.headers.has('Authorization')).toBe(false)
  const { events } = new TelemetryQueue().nextBatch()
  expect(events.map(({ event_name, error_code }) => [event_name, error_code])).toEqual([
    ['client.update.failed', 'desktop_update_FeedError'],
    ['client.update.check_started', undefined],
    ['client.update.check_started', undefined],
  ])
})

test('the user is asked once, and hears when the download is done', async () => {
  await setInterfaceLocale('en-US')
  installApi(() => reply({}))
  const failure: { error?: object } = {}
  const { calls } = installDesktopBridge(() => ({ event: 'failed', state: idle, ...failure }))
  const prompt = mount(DesktopUpdatePrompt)
  expect(prompt.find('section').exists()).toBe(false)
  await happen('available')
  const [, later, download] = prompt.findAll('button')
  await download?.trigger('click')
  await vi.waitFor(() => expect(prompt.text()).toContain('has not finished downloading'))
  failure.error = { fullFolder: '/opt' }
  await download?.trigger('click')
  await vi.waitFor(() => expect(prompt.text()).toContain('too little room on the disk of /opt'))
  await later?.trigger('click')
  expect(prompt.find('section').exists()).toBe(false)

  await happen('downloaded', { state: { ...idle, downloaded: true, downloadedInfo: idle.latestInfo } })
  expect(prompt.text()).toContain('Your update is ready')
  await prompt.findAll('button')[2]?.trigger('click')
  const commands = ['app_update_download', 'app_update_download', 'app_update_install']
  expect(calls.map(({ command }) => command)).toEqual(commands)
})
