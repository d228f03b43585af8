import type { AppUpdateEvent } from '@quillstead/types/app-update'
import { memberOf } from '../diagnostics/thrown-values.ts'
import { getApiRoot } from '../http/api-origin.ts'
import { trackClientEvent, type TelemetryEventName } from '../telemetry/telemetry.ts'
import { pageUpdateState, versionOf } from './update-state.ts'

/** Brings the page up to date and tells what happened. Resolves when the product's cloud knows it, or won't. */
export async function handleAppUpdateEvent(update: AppUpdateEvent): Promise<void> {
  const { event, state, progress } = update
  Object.assign(pageUpdateState, state)
  const percent = memberOf(progress, 'percent')
  if (percent !== undefined) {
    pageUpdateState.progressPercent = Math.min(Math.max(Number(percent) || 0, 0), 100)
    pageUpdateState.progress = progress
  }
  if (event === 'download_started') Object.assign(pageUpdateState, { progressPercent: 0, progress: null })
  if (event === 'downloaded' || event === 'download_completed') {
    pageUpdateState.progressPercent = 100
    pageUpdateState.progress = progress ?? pageUpdateState.progress
  }

  trackAppUpdateEvent(update)
  await reportAppUpdateEvent(update)
}

export function appUpdateTelemetryName(event: string): TelemetryEventName {
  return `client.update.${TELEMETRY_NAMES.get(event) ?? (event || 'event')}`
}

const TELEMETRY_NAMES: ReadonlyMap<string, string> = new Map([
  ['download_progress', 'download_progressed'],
  ['download_started', 'download_started'],
  ['downloaded', 'downloaded'],
  ['download_completed', 'downloaded'],
  ['checking', 'check_started'],
  ['available', 'available'],
  ['update_available', 'available'],
  ['not_available', 'not_available'],
  ['update_not_available', 'not_available'],
  ['error', 'failed'],
  ['failed', 'failed'],
])

function trackAppUpdateEvent(update: AppUpdateEvent): void {
  const { event, state, progress, error } = update
  const properties = {
    current_version: state.appVersion,
    target_version: targetVersionOf(update),
    progress_percent: memberOf(progress, 'percent'),
    error_name: error?.name,
  }
  trackClientEvent(appUpdateTelemetryName(event), properties, {
    ...(event === 'failed' && { success: false }),
    ...(error?.name && { errorCode: `desktop_update_${error.name}`, errorClass: error.name }),
    // The report carries every step.
    sampleRate: event === 'download_progress' ? 0.1 : 1,
  })
}

const REPORT_PAUSE_MS = 10 * 60 * 1000
let silentUntil = 0

async function reportAppUpdateEvent(update: AppUpdateEvent): Promise<void> {
  const { event, state, progress, error } = update
  const { installationId } = pageUpdateState
  if (!installationId || Date.now() < silentUntil || !event) return
  const report = {
    installation_id: installationId,
    current_version: state.appVersion,
    target_version: targetVersionOf(update),
    channel: 'stable',
    platform: 'mac',
    arch: navigator.userAgent.includes('arm64') ? 'arm64' : 'universal',
    event_type: `desktop.update.${event}`,
    error_code: error?.name,
    extra_data: { feed_url: state.feedUrl, progress, error },
  }
  try {
    const { ok } = await fetch(`${getApiRoot()}/v1/desktop-updates/events`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      credentials: 'omit',
      body: JSON.stringify(report),
    })
    if (!ok) silentUntil = Date.now() + REPORT_PAUSE_MS
  } catch {
    silentUntil = Date.now() + REPORT_PAUSE_MS
  }
}

function targetVersionOf({ info, state }: AppUpdateEvent): string | undefined {
  return versionOf(info) ?? versionOf(state.latestInfo)
}
