import { oneOf, readStoredRecord, writeStoredRecord } from './stored-record.ts'

const SEARCH_ENGINES = ['google', 'bing', 'baidu', 'duckduckgo'] as const
const NEW_TAB_MODES = ['blank', 'search', 'custom'] as const

export type QuillsteadBrowserSearchEngine = (typeof SEARCH_ENGINES)[number]
export type QuillsteadBrowserNewTabMode = (typeof NEW_TAB_MODES)[number]

/** How the user wants the built-in browser to be. */
export interface QuillsteadBrowserUseSettings {
  searchEngine: QuillsteadBrowserSearchEngine
  newTabMode: QuillsteadBrowserNewTabMode
  /** As typed; counts in the mode "custom". */
  customHomeUrl: string
  /** Whether a text that is no address is searched, not taken for a host. */
  searchFromAddressBar: boolean
  incognitoByDefault: boolean
  /** Empty for the usual one. */
  downloadDirectory: string
}

export const DEFAULT_QUILLSTEAD_BROWSER_USE_SETTINGS: Readonly<QuillsteadBrowserUseSettings> = {
  searchEngine: 'google',
  newTabMode: 'blank',
  customHomeUrl: '',
  searchFromAddressBar: true,
  incognitoByDefault: false,
  downloadDirectory: '',
}

export const QUILLSTEAD_BROWSER_SEARCH_ENGINE_HOME_URLS: Record<QuillsteadBrowserSearchEngine, string> = {
  google: 'https://www.google.com/',
  bing: 'https://www.bing.com/',
  baidu: 'https://www.baidu.com/',
  duckduckgo: 'https://duckduckgo.com/',
}

/** The encoded words follow. */
export const QUILLSTEAD_BROWSER_SEARCH_ENGINE_QUERY_URLS: Record<QuillsteadBrowserSearchEngine, string> = {
  google: 'https://www.google.com/search?q=',
  bing: 'https://www.bing.com/search?q=',
  baidu: 'https://www.baidu.com/s?wd=',
  duckduckgo: 'https://duckduckgo.com/?q=',
}

export const QUILLSTEAD_BROWSER_USE_SETTINGS_STORAGE_KEY = 'quillstead-browser-use-settings-v1'
export const LEGACY_BROWSER_USE_SETTINGS_KEY = 'quillstead-browser-use-settings'

/** Always answers a complete record of its own. */
export function loadQuillsteadBrowserUseSettings(
  key = QUILLSTEAD_BROWSER_USE_SETTINGS_STORAGE_KEY,
  legacyKey: string | null = LEGACY_BROWSER_USE_SETTINGS_KEY,
): QuillsteadBrowserUseSettings {
  const defaults = { ...DEFAULT_QUILLSTEAD_BROWSER_USE_SETTINGS }
  const stored = readStoredRecord(localStorage, isAbsent(key) && legacyKey ? legacyKey : key)
  if (!stored) return defaults
  const keep = <Value>(name: keyof QuillsteadBrowserUseSettings, fallback: Value) => {
    const value = stored[name]
    return typeof value === typeof fallback ? (value as Value) : fallback
  }
  return {
    searchEngine: oneOf(SEARCH_ENGINES, stored.searchEngine) ?? defaults.searchEngine,
    newTabMode: oneOf(NEW_TAB_MODES, stored.newTabMode) ?? defaults.newTabMode,
    customHomeUrl: keep('customHomeUrl', ''),
    searchFromAddressBar: keep('searchFromAddressBar', defaults.searchFromAddressBar),
    incognitoByDefault: keep('incognitoByDefault', defaults.incognitoByDefault),
    downloadDirectory: keep('downloadDirectory', defaults.downloadDirectory),
  }
}

export function saveQuillsteadBrowserUseSettings(settings: QuillsteadBrowserUseSettings): void {
  writeStoredRecord(localStorage, QUILLSTEAD_BROWSER_USE_SETTINGS_STORAGE_KEY, settings)
}

export function isQuillsteadBrowserSearchEngine(value: unknown): value is QuillsteadBrowserSearchEngine {
  return oneOf(SEARCH_ENGINES, value) !== undefined
}

export function isQuillsteadBrowserNewTabMode(value: unknown): value is QuillsteadBrowserNewTabMode {
  return oneOf(NEW_TAB_MODES, value) !== undefined
}

function isAbsent(key: string): boolean {
  try {
    return localStorage.getItem(key) === null
  } catch {
    return false
  }
}
