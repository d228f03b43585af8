/*
 * Runs update checks, downloads and installation through the platform's client and tells pages and
 * diagnostics about each step. Its variables form one state, changed both by the calls of a page
 * and by the client's notices; every change that matters to pages is followed by a broadcast with
 * a new snapshot. The client is configured and listened to on first use, and an installation needs
 * a finished download. In development, checks and downloads answer 'disabled' without touching the
 * client.
 */
import { randomUUID } from 'node:crypto'
import { diagnosticError } from '@quillstead/native-device-host/diagnostics/diagnostic-error'
import type { RecordDiagnostic } from '@quillstead/native-device-host/diagnostics/diagnostic-event'
import type { AppUpdateError, AppUpdateEvent, AppUpdateEventName, AppUpdateState } from '@quillstead/types/app-update'
import { trimmedText } from '@quillstead/types/untested-values'
import type { UpdateClient } from '../host/desktop-host.ts'
import { resolveUpdateFeedUrl } from './update-feed.ts'

export interface AppUpdaterOptions {
  app: { version: string; appRoot: string }
  diagnostic: RecordDiagnostic
  isDev: boolean
  emit: (event: 'app-update', payload: AppUpdateEvent) => void
  env?: NodeJS.ProcessEnv
  readAppLocalKv: (key: string, fallback: unknown) => unknown
  writeAppLocalKv: (key: string, value: string) => unknown
  readLegacyDocument?: (name: string, fallback: unknown) => unknown
  /** Null where the platform has none: then a check or download fails. */
  autoUpdater: UpdateClient | null
}

/** Keeps a packaged application up to date, but downloads and installs only when a page asks for it. */
export interface AppUpdater {
  getState(): AppUpdateState
  /** One random id for each installation; made when it is first asked for. */
  getInstallationId(): Promise<string>
  checkForUpdates(): Promise<AppUpdateEvent>
  downloadUpdate(): Promise<AppUpdateEvent>
  quitAndInstall(): void
}

type AppUpdateDetails = Omit<AppUpdateEvent, 'event' | 'state'>

const INSTALLATION_ID_KEY = 'app-update.installation-id'
/**
 * These are recorded as 'ready'. The other recorded steps, such as 'available', count as
 * 'started'.
 */
const ENDED: readonly AppUpdateEventName[] = ['downloaded', 'checked', 'not_available', 'download_completed']

export function createQuillsteadAppUpdater(options: AppUpdaterOptions): AppUpdater {
  const { app, diagnostic, isDev, emit, env = process.env, readAppLocalKv, writeAppLocalKv, autoUpdater } = options
  if (!readAppLocalKv || !writeAppLocalKv) throw new Error('app updater requires app local kv access')

  // Resolved once, so the address stays the same as long as the updater lives.
  const feedUrl = resolveUpdateFeedUrl(app.appRoot, env)
  let checking = false
  let downloading = false
  let latestInfo: unknown = null
  // Its presence is what counts as downloaded. Nothing sets it back, so a later check that finds
  // no update leaves the download installable.
  let downloadedInfo: unknown = null
  let lastError: AppUpdateError | null = null
  let configuredClient: UpdateClient | null = null
  let installationId: Promise<string> | null = null

  return { getState, getInstallationId, checkForUpdates, downloadUpdate, quitAndInstall }

  // Builds a new object each time, so flags in an event already sent don't change with later
  // steps.
  function getState(): AppUpdateState {
    return {
      available: !isDev,
      enabled: !isDev,
      source: updateSource(autoUpdater, feedUrl),
      checking,
      downloading,
      downloaded: Boolean(downloadedInfo),
      appVersion: app.version,
      feedUrl,
      latestInfo,
      downloadedInfo,
      lastError,
    }
  }

  function getInstallationId(): Promise<string> {
    // The promise is kept, not the id, so calls that arrive together can't each make an id of
    // their own.
    installationId ??= resolveInstallationId()
    return installationId
  }

  async function resolveInstallationId(): Promise<string> {
    // The order decides: a stored id wins, then the one from the older document, and only then a
    // random one. A blank text counts as none.
    const stored = trimmedText(await readAppLocalKv(INSTALLATION_ID_KEY, ''))
    if (stored) return stored
    const legacy = (await options.readLegacyDocument?.('app-update', {})) as { installationId?: unknown } | null
    const id = trimmedText(legacy?.installationId) || randomUUID()
    await writeAppLocalKv(INSTALLATION_ID_KEY, id)
    return id
  }

  async function checkForUpdates(): Promise<AppUpdateEvent> {
    // Comes before the development case, so an installation gets its id there too.
    await getInstallationId()
    if (isDev) return reportDisabled()
    // Must come before the flag is set: it throws when there is no client, and the state would
    // otherwise show a check that never ends.
    const client = configure()
    checking = true
    lastError = null
    broadcast('checking')
    try {
      // Success doesn't clear the flag; the client's 'available' or 'none' notice does.
      await client.check()
      return broadcast('checked')
    } catch (error) {
      // A rejected check needn't come with a notice, so the flag is cleared here, before the
      // failure is broadcast with the state.
      checking = false
      return reportFailure(error)
    }
  }

  async function downloadUpdate(): Promise<AppUpdateEvent> {
    if (isDev) return reportDisabled()
    const client = configure()
    downloading = true
    lastError = null
    broadcast('download_started')
    try {
      // The download is awaited before the event is built, so notices sent meanwhile, 'downloaded'
      // among them, go out first.
      return broadcast('download_completed', { files: await client.download() })
    } catch (error) {
      downloading = false
      return reportFailure(error)
    }
  }

  function quitAndInstall(): void {
    // Unlike a failed check or download, this is thrown to the caller and not broadcast.
    if (!downloadedInfo) throw new Error('当前没有已下载的更新')
    const client = configure()
    // Told before the client is called, as the application may quit at once.
    broadcast('install_started')
    client.quitAndInstall({ silent: false, relaunch: true })
  }

  function configure(): UpdateClient {
    if (configuredClient) return configuredClient
    if (!autoUpdater) throw new Error('The update client is unavailable on this platform')
    autoUpdater.configure({ feedUrl, autoDownload: false, installOnQuit: false })
    follow(autoUpdater)
    // Remembered last: if configuring throws, the next call tries again. Later calls return above,
    // so no listener is registered twice.
    configuredClient = autoUpdater
    return autoUpdater
  }

  function follow(client: UpdateClient): void {
    client.on('checking', () => {
      checking = true
      lastError = null
      broadcast('checking')
    })
    // Ends the check but starts no download, because the client was configured with autoDownload
    // off.
    client.on('available', (info) => {
      checking = false
      lastError = null
      latestInfo = info
      broadcast('available', { info })
    })
    client.on('none', (info) => {
      checking = false
      lastError = null
      latestInfo = null
      broadcast('not_available', { info })
    })
    client.on('progress', (progress) => {
      downloading = true
      broadcast('download_progress', { progress })
    })
    // The info must not be empty, since quitAndInstall takes its presence as proof of a download.
    client.on('downloaded', (info) => {
      downloading = false
      lastError = null
      downloadedInfo = info
      broadcast('downloaded', { info })
    })
    // The notice doesn't say which operation failed, so both flags are cleared.
    client.on('error', (error) => {
      checking = false
      downloading = false
      reportFailure(error)
    })
  }

  function reportDisabled(): AppUpdateEvent {
    return broadcast('disabled', { reason: 'updates_are_disabled_in_development' })
  }

  // Answers the 'failed' event instead of throwing, so callers of a check or download must look at
  // the event. The error is set first so that the state in the event contains it.
  function reportFailure(error: unknown): AppUpdateEvent {
    lastError = describeError(error)
    diagnostic({ ...PLACE, stage: 'updater', phase: 'failed', ...diagnosticError(error) })
    return broadcast('failed', { error: lastError })
  }

  function broadcast(event: AppUpdateEventName, details: AppUpdateDetails = {}): AppUpdateEvent {
    // A failure has been recorded by reportFailure with its details, and progress isn't recorded
    // at all.
    if (event !== 'download_progress' && event !== 'failed') {
      diagnostic({ ...PLACE, stage: event, phase: ENDED.includes(event) ? 'ready' : 'started' })
    }
    // The snapshot is taken here, so callers must change the variables before they broadcast.
    const payload = { event, state: getState(), ...details }
    emit('app-update', payload)
    return payload
  }
}

const PLACE = { scope: 'process', source: 'updater', event: 'client_update' } as const

function describeError(error: unknown): AppUpdateError | null {
  if (error === undefined || error === null) return null
  // Anything may be thrown: the text 'disk full' has no such properties, so it becomes the message
  // itself. The fullFolder property is left out altogether when there is none.
  const { message, name, stack, fullFolder } = error as Partial<AppUpdateError>
  return { message: message || String(error), name: name || 'Error', stack, ...(fullFolder && { fullFolder }) }
}

function updateSource(client: UpdateClient | null, feedUrl: string): AppUpdateState['source'] {
  // Comes first, so a client kept by the system counts as 'system' even without a feed address.
  // Any other client needs an address to count as a source.
  if (client?.isKeptBySystem) return 'system'
  return client && feedUrl ? 'application' : 'none'
}
