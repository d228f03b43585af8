import type { Router } from 'vue-router'

type SettingsRouter = Pick<Router, 'push' | 'currentRoute'>

/** Whoever connects the first model goes on with the message. Others come to say which of their models understand images. */
export type SettingsPurpose = 'first-model' | 'sight'

let settingsRouter: SettingsRouter | undefined

/** From now on the settings open there. */
export function configureSettingsNavigation(router: SettingsRouter): void {
  settingsRouter = router
}

/** Whether there are settings to open. */
export function hasSettings(): boolean {
  return settingsRouter !== undefined
}

/** Opens the settings above the current screen. `purpose` is what the user comes for. */
export async function openSettingsSection(section = 'account', purpose?: SettingsPurpose): Promise<void> {
  if (!settingsRouter) throw new Error('The settings have no router yet')
  const { path, query, hash } = settingsRouter.currentRoute.value
  await settingsRouter.push({ path, query: { ...query, settings: section, settings_for: purpose }, hash })
}
