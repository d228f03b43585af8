/*
 * The tests drive the updater with a fake client whose notices they send themselves, and with a
 * map in place of the key-value storage. Everything emitted and every diagnostic is collected, so
 * a test can check the order of events as well as the state in each of them. Listeners are
 * registered only once an updater has configured the client, so a check or download must come
 * before a notice.
 */
import type { DiagnosticEvent } from '@quillstead/native-device-host/diagnostics/diagnostic-event'
import { beforeEach, expect, test, vi } from 'vitest'
import type { AppUpdateEvent } from '@quillstead/types/app-update'
import { createQuillsteadAppUpdater, type AppUpdaterOptions } from './app-updater.ts'

const check = vi.fn<() => Promise<unknown>>()
const download = vi.fn<() => Promise<string[]>>()
const client = {
  listeners: new Map<string, (detail?: unknown) => void>(),
  configure: vi.fn(),
  // Keeps one listener for each notice; a later registration replaces the earlier one.
  on(notice: string, listener: (detail?: unknown) => void) {
    client.listeners.set(notice, listener)
    return () => {}
  },
  check,
  download,
  quitAndInstall: vi.fn(),
}
/**
 * Throws if nobody listens to the notice, so a missing registration fails the test.
 */
const notify = (notice: string, detail?: unknown) => client.listeners.get(notice)!(detail)

let stored: Map<string, unknown>
let sent: AppUpdateEvent[]
let diagnostics: DiagnosticEvent[]

beforeEach(() => {
  // Also drops the behaviour a test gave to check and download; until they get a new one, they
  // answer undefined.
  vi.resetAllMocks()
  client.listeners.clear()
  stored = new Map()
  sent = []
  diagnostics = []
})

function createUpdater(more: Partial<AppUpdaterOptions> = {}) {
  return createQuillsteadAppUpdater({
    app: { version: '1.2.3', appRoot: '/nowhere' },
    diagnostic: (event) => diagnostics.push(event),
    isDev: false,
    emit: (_event, payload) => sent.push(payload),
    env: {},
    // A missing key gives the fallback, which is how the updater learns that no id is stored.
    readAppLocalKv: async (key, fallback) => stored.get(key) ?? fallback,
    writeAppLocalKv: async (key, value) => stored.set(key, value),
    autoUpdater: client,
    ...more,
  })
}

test('leads a page through check, download and installation', async () => {
  const updater = createUpdater()
  // The client sends its notice while the check is still running, hence 'available' before
  // 'checked' in the list below. It is this notice that ends the checking state.
  check.mockImplementation(async () => notify('available', { version: '2' }))
  expect(await updater.checkForUpdates()).toMatchObject({ event: 'checked', state: { checking: false } })
  // An update that is merely available can't be installed.
  expect(() => updater.quitAndInstall()).toThrow('当前没有已下载的更新')

  download.mockImplementation(async () => {
    notify('progress', { percent: 50 })
    notify('downloaded', { version: '2' })
    return ['package']
  })
  expect(await updater.downloadUpdate()).toMatchObject({ event: 'download_completed', files: ['package'] })
  updater.quitAndInstall()
  expect(client.quitAndInstall).toHaveBeenCalledWith({ silent: false, relaunch: true })

  // Check, download and installation all ask for the client, but it is configured only once.
  expect(client.configure).toHaveBeenCalledExactlyOnceWith({ feedUrl: '', autoDownload: false, installOnQuit: false })
  // Each event carries the state of its own moment: 'downloaded' turns true with the client's
  // notice, before the download call itself has ended.
  expect(sent.map(({ event, state }) => [event, state.checking, state.downloading, state.downloaded])).toEqual([
    ['checking', true, false, false],
    ['available', false, false, false],
    ['checked', false, false, false],
    ['download_started', false, true, false],
    ['download_progress', false, true, false],
    ['downloaded', false, false, true],
    ['download_completed', false, false, true],
    ['install_started', false, false, true],
  ])
  // The same sequence without 'download_progress', which is sent to pages but not recorded.
  expect(diagnostics.map(({ stage, phase }) => [stage, phase])).toEqual([
    ['checking', 'started'],
    ['available', 'started'],
    ['checked', 'ready'],
    ['download_started', 'started'],
    ['downloaded', 'ready'],
    ['download_completed', 'ready'],
    ['install_started', 'started'],
  ])
})

test('a failure stays in the state until the next attempt', async () => {
  const updater = createUpdater()
  check.mockRejectedValueOnce(new TypeError('no feed'))
  const lastError = { message: 'no feed', name: 'TypeError', stack: expect.any(String) }
  // The failure is answered as an event rather than thrown, with the same error in the event and
  // in its state.
  expect(await updater.checkForUpdates()).toMatchObject({ event: 'failed', error: lastError, state: { lastError } })
  expect(updater.getState()).toMatchObject({ checking: false, lastError })
  expect(diagnostics.at(-1)).toMatchObject({ stage: 'updater', phase: 'failed', errorName: 'TypeError' })

  // A rejection with a bare text has neither message nor name: the text becomes the message and
  // 'Error' the name.
  download.mockRejectedValueOnce('disk full')
  expect(await updater.downloadUpdate()).toMatchObject({ error: { message: 'disk full', name: 'Error' } })
  await updater.checkForUpdates()
  // This check resolves without a notice of its own, so the checking state lasts until this one
  // arrives.
  notify('none')
  expect(updater.getState()).toMatchObject({ checking: false, lastError: null, latestInfo: null })
})

test('without an update client a check fails and leaves no check under way', async () => {
  const updater = createUpdater({ autoUpdater: null })
  // Here the call rejects instead of answering 'failed', because the client is missing before the
  // check has begun.
  await expect(updater.checkForUpdates()).rejects.toThrow('unavailable')
  expect(updater.getState()).toMatchObject({ available: true, checking: false })
})

test('in development nothing is checked, but the installation gets its id', async () => {
  const updater = createUpdater({ isDev: true })
  expect(await updater.checkForUpdates()).toMatchObject({
    event: 'disabled',
    reason: 'updates_are_disabled_in_development',
    state: { available: false, enabled: false },
  })
  expect(check).not.toHaveBeenCalled()
  // The id is made before the development case is decided; the pattern fits the 36 characters of a
  // UUID.
  expect(stored.get('app-update.installation-id')).toMatch(/^[0-9a-f-]{36}$/)
})

test('one installation id, whoever asks first and whatever an earlier version stored', async () => {
  const updater = createUpdater()
  // The second call comes before the first has stored anything, so both must share one pending
  // answer.
  const [id, same] = await Promise.all([updater.getInstallationId(), updater.getInstallationId()])
  expect(same).toBe(id)
  // A new updater remembers nothing and has to find the id in storage.
  expect(await createUpdater().getInstallationId()).toBe(id)

  stored.clear()
  // With storage empty, the old document's id is taken over, trimmed, and stored under the new
  // key.
  const adopting = createUpdater({ readLegacyDocument: () => ({ installationId: ' old ' }) })
  expect(await adopting.getInstallationId()).toBe('old')
  expect(stored.get('app-update.installation-id')).toBe('old')
})
