import { askDesktop, isDesktopClient } from '../bridge/desktop-bridge.ts'
import { codeOf } from '../diagnostics/thrown-values.ts'
import { LEGACY_PREFERENCE_KEYS } from './app-preferences.ts'
import {
  DEFAULT_QUILLSTEAD_BROWSER_USE_SETTINGS,
  LEGACY_BROWSER_USE_SETTINGS_KEY,
  loadQuillsteadBrowserUseSettings,
  saveQuillsteadBrowserUseSettings,
} from './browser-use-settings.ts'
import { oneOf, readStoredRecord, writeStoredRecord } from './stored-record.ts'

export const STARTUP_TARGETS = ['new_chat', 'last_session'] as const

export interface GeneralSettings {
  /** What the application opens with. */
  startupTarget: (typeof STARTUP_TARGETS)[number]
}

const STORAGE_KEY = 'quillstead-general-settings-v1'
const defaultGeneralSettings: Readonly<GeneralSettings> = { startupTarget: 'new_chat' }

/** The settings that belong to this computer, and what the settings screens do with it. */
export function useDesktopSettings() {
  return desktopSettings
}

const desktopSettings = {
  defaultGeneralSettings,
  loadGeneralSettings(): GeneralSettings {
    const stored = readStoredRecord(localStorage, STORAGE_KEY)
    return { startupTarget: oneOf(STARTUP_TARGETS, stored?.startupTarget) ?? defaultGeneralSettings.startupTarget }
  },
  saveGeneralSettings(settings: GeneralSettings): void {
    writeStoredRecord(localStorage, STORAGE_KEY, settings)
  },

  defaultBrowserSettings: DEFAULT_QUILLSTEAD_BROWSER_USE_SETTINGS,
  loadBrowserSettings: () => loadQuillsteadBrowserUseSettings(),
  saveBrowserSettings: saveQuillsteadBrowserUseSettings,

  isDesktopEnvironment: isDesktopClient,
  async getBrowserStatus(): Promise<{ available?: boolean }> {
    return askDesktop('browser_use_get_status')
  },
  async clearBrowserData(): Promise<{ removedProfileBytes: number }> {
    try {
      return await askDesktop('browser_use_clear_data')
    } catch (error) {
      // A version without a browser has nothing to clear.
      if (codeOf(error) === 'CAPABILITY_UNAVAILABLE') return { removedProfileBytes: 0 }
      throw error
    }
  },
  /** Answers the folder that the user chose, if any. */
  async pickDirectory(): Promise<string | null> {
    return askDesktop('workspace_dir_pick_directory')
  },
  /** Removes what earlier releases left behind, so that it can't come back. */
  clearLegacySettings(): void {
    for (const key of [...Object.values(LEGACY_PREFERENCE_KEYS), LEGACY_BROWSER_USE_SETTINGS_KEY]) {
      localStorage.removeItem(key)
    }
  },
}
