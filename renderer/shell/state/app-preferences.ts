import { getLogger } from '../diagnostics/logger.ts'
import { DEFAULT_THEME, isThemeName, type ThemeName } from '../kit/themes.ts'
import { oneOf, readStoredRecord, writeStoredRecord } from './stored-record.ts'

export const SIDEBAR_MODES = ['auto', 'expanded', 'compact'] as const
export type SidebarMode = (typeof SIDEBAR_MODES)[number]

/** How the frame of the page looks. */
export interface AppPreferences {
  schemaVersion: 1
  sidebar: SidebarMode
  theme: ThemeName
}

export const DEFAULT_APP_PREFERENCES: Readonly<AppPreferences> = {
  schemaVersion: 1,
  sidebar: 'auto',
  theme: DEFAULT_THEME,
}

export interface AppPreferencesStore {
  /** Reads the storage anew. Always answers a usable record. */
  load(): AppPreferences
  save(preferences: AppPreferences): void
  /** Hands every record that this or another window saves from now on to the listener. Answers how to stop. */
  subscribe(listener: (preferences: AppPreferences) => void): () => void
}

const STORAGE_KEY = 'quillstead-app-preferences-v1'

/** Where earlier releases kept them. */
export const LEGACY_PREFERENCE_KEYS = { settings: 'quillstead-desktop-settings', theme: 'quillstead-theme' } as const

export function createAppPreferencesStore(storage: Pick<Storage, 'getItem' | 'setItem'>): AppPreferencesStore {
  const listeners = new Set<(preferences: AppPreferences) => void>()

  function save(preferences: AppPreferences) {
    writeStoredRecord(storage, STORAGE_KEY, preferences)
    const copy = { ...preferences }
    for (const listener of listeners) listener(copy)
  }

  function load(): AppPreferences {
    try {
      if (storage.getItem(STORAGE_KEY) !== null) {
        const { sidebar, theme } = readStoredRecord(storage, STORAGE_KEY) ?? {}
        return complete(sidebar, theme)
      }
    } catch {
      return { ...DEFAULT_APP_PREFERENCES }
    }
    const preferences = readLegacyPreferences(storage)
    try {
      save(preferences)
    } catch (error) {
      getLogger('AppPreferences').warn('The first preferences could not be stored', error)
    }
    return preferences
  }

  return {
    load,
    save,
    subscribe(listener) {
      const hearOtherWindows = ({ key }: StorageEvent) => {
        // Without a key everything was cleared.
        if (key === null || key === STORAGE_KEY) listener(load())
      }
      listeners.add(listener)
      window.addEventListener('storage', hearOtherWindows)
      return () => {
        listeners.delete(listener)
        window.removeEventListener('storage', hearOtherWindows)
      }
    },
  }
}

function readLegacyPreferences(storage: Pick<Storage, 'getItem'>): AppPreferences {
  const theme = storage.getItem(LEGACY_PREFERENCE_KEYS.theme)
  const { sidebarMode } = readStoredRecord(storage, LEGACY_PREFERENCE_KEYS.settings) ?? {}
  return complete(sidebarMode, theme === 'light' ? 'paper' : theme === 'dark' ? 'night' : theme)
}

function complete(sidebar: unknown, theme: unknown): AppPreferences {
  return {
    schemaVersion: 1,
    sidebar: oneOf(SIDEBAR_MODES, sidebar) ?? DEFAULT_APP_PREFERENCES.sidebar,
    theme: isThemeName(theme) ? theme : DEFAULT_APP_PREFERENCES.theme,
  }
}
