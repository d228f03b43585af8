/*
 * Binds the `app_update_*` commands to the one updater passed in and keeps no state of its own, so
 * results and failures are those of the updater.
 */
import type { AppUpdater } from '../owners/app-updater.ts'
import type { CommandRegistration } from '../registry/command-registry.ts'

export function registerAppUpdateCommands(
  registry: CommandRegistration,
  { appUpdater }: { appUpdater: AppUpdater },
): void {
  registry.register('app_update_get_state', () => appUpdater.getState())
  // The id is wrapped in an object, while the other handlers return the updater's answer
  // unchanged.
  registry.register('app_update_get_installation_id', async () => ({
    installationId: await appUpdater.getInstallationId(),
  }))
  registry.register('app_update_check', () => appUpdater.checkForUpdates())
  registry.register('app_update_download', () => appUpdater.downloadUpdate())
  registry.register('app_update_install', () => appUpdater.quitAndInstall())
}
