import type { AppUpdater } from '../owners/app-updater.ts'

interface CommandRegistrar {
  register(name: string, handler: () => unknown): void
}

export function registerAppUpdateCommands(registry: CommandRegistrar, deps: { appUpdater: AppUpdater }): void {
  const { appUpdater } = deps
  registry.register('app_update_get_state', () => appUpdater.getState())
  registry.register('app_update_get_installation_id', async () => ({
    installationId: await appUpdater.getInstallationId(),
  }))
  registry.register('app_update_check', () => appUpdater.checkForUpdates())
  registry.register('app_update_download', () => appUpdater.downloadUpdate())
  registry.register('app_update_install', () => appUpdater.quitAndInstall())
}
