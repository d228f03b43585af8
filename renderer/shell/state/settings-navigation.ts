import type { Router } from 'vue-router'

type SettingsRouter = Pick<Router, 'push' | 'currentRoute'>

let settingsRouter: SettingsRouter | undefined

/** From now on the settings open there. */
export function configureSettingsNavigation(router: SettingsRouter): void {
  settingsRouter = router
}

/** Whether there are settings to open. */
export function hasSettings(): boolean {
  return settingsRouter !== undefined
}

/** Opens the settings above the current screen. */
export async function openSettingsSection(section = 'account'): Promise<void> {
  if (!settingsRouter) throw new Error('The settings have no router yet')
  const { path, query, hash } = settingsRouter.currentRoute.value
  await settingsRouter.push({ path, query: { ...query, settings: section }, hash })
}
