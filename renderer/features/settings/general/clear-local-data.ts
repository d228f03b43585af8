import { DEFAULT_APP_PREFERENCES, type AppPreferencesStore } from '../../../shell/state/app-preferences.ts'
import type { useDesktopSettings } from '../../../shell/state/desktop-settings.ts'
import { createDefaultExperienceSettings, type ExperienceSettings } from '../../../shell/state/experience-settings.ts'
import { clearTelemetryQueue } from '../../../shell/telemetry/telemetry.ts'
import { forgetRecentWebsites } from '../../../workbench-surfaces/browsing/recent-websites.ts'

export interface PreferenceOwners {
  settings: ReturnType<typeof useDesktopSettings>
  shellPreferences: Pick<AppPreferencesStore, 'save'>
}

export interface LocalDataOwners extends PreferenceOwners {
  /** Shows and stores them. */
  applyPrivacy(privacy: ExperienceSettings['privacy']): void
}

/** What the browser has kept, and how the user has set things. When the browser fails, the rest stays as it is. */
export async function clearLocalData({ applyPrivacy, ...owners }: LocalDataOwners): Promise<void> {
  if (owners.settings.isDesktopEnvironment()) await owners.settings.clearBrowserData()
  forgetRecentWebsites()
  restorePreferences(owners)
  applyPrivacy(createDefaultExperienceSettings().privacy)
  clearTelemetryQueue()
}

/** How the application looks, what it opens with, and its browser, as they were on the first day. */
export function restorePreferences({ settings, shellPreferences }: PreferenceOwners): void {
  settings.clearLegacySettings()
  settings.saveGeneralSettings({ ...settings.defaultGeneralSettings })
  settings.saveBrowserSettings({ ...settings.defaultBrowserSettings })
  shellPreferences.save({ ...DEFAULT_APP_PREFERENCES })
}
