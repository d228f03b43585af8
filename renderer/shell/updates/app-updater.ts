import type { AppUpdateEvent } from '@quillstead/types/app-update'
import { readonly, type Component, type DeepReadonly } from 'vue'
import { askDesktop, isDesktopClient, listenDesktopEvent } from '../bridge/desktop-bridge.ts'
import { getLogger } from '../diagnostics/logger.ts'
import { handleAppUpdateEvent } from './update-events.ts'
import { pageUpdateState, type PageUpdateState } from './update-state.ts'

const CHECK_EVERY_MS = 6 * 60 * 60 * 1000

/**
 * Follows the shell's updater for as long as the page lives, and asks it now and then for a new version. Downloading
 * and installing is up to the user.
 */
export async function initializeAppUpdater(): Promise<void> {
  if (!isDesktopClient()) return
  await listenDesktopEvent('app-update', ({ payload }) => void handleAppUpdateEvent(payload as AppUpdateEvent))
  const { installationId } = await askDesktop('app_update_get_installation_id')
  pageUpdateState.installationId = installationId
  Object.assign(pageUpdateState, await askDesktop('app_update_get_state'))
  if (!pageUpdateState.enabled || pageUpdateState.source === 'none') return
  checkQuietly()
  setInterval(checkQuietly, CHECK_EVERY_MS)
}

/** Follows every change. */
export function useAppUpdater(): DeepReadonly<PageUpdateState> {
  return readonly(pageUpdateState)
}

/** These answer the last event of what they started; a check or download that failed says so there. */
export function checkForAppUpdates(): Promise<AppUpdateEvent> {
  return askDesktop('app_update_check')
}

export function downloadAppUpdate(): Promise<AppUpdateEvent> {
  return askDesktop('app_update_download')
}

/** Quits the application and starts the new version. */
export async function installAppUpdate(): Promise<void> {
  await askDesktop('app_update_install')
}

export async function loadDesktopUpdatePrompt(): Promise<Component> {
  return (await import('./DesktopUpdatePrompt.vue')).default
}

function checkQuietly(): void {
  const { checking, downloading, downloaded } = pageUpdateState
  if (checking || downloading || downloaded) return
  checkForAppUpdates().catch((error: unknown) => getLogger('AppUpdater').warn('Checking for updates failed', error))
}
