import { readonly, ref } from 'vue'
import { createI18n } from 'vue-i18n'
import { CATALOG_LOADERS } from '../../locales/desktop/load-catalog.ts'
import {
  CATALOG_LOCALES,
  DEFAULT_LOCALE,
  DISPLAY_LOCALES,
  resolveLocale,
  type CatalogLocale,
  type DisplayLocale,
} from '../../locales/locales.ts'
import { resolveText } from '../../locales/resolve-text.ts'
import { installTranslator } from './translate.ts'

const STORAGE_KEY = 'quillstead-interface-locale'

/** The page's texts, in the languages that have been shown. */
export const appI18n = createI18n<false>({
  // oxlint-disable-next-line no-deprecated -- it is on unless it is turned off
  legacy: false,
  globalInjection: false,
  locale: DEFAULT_LOCALE,
  fallbackLocale: DEFAULT_LOCALE,
  missingWarn: false,
  fallbackWarn: false,
  messageResolver: resolveText,
  messages: {},
})

const currentLocale = ref<DisplayLocale>(DEFAULT_LOCALE)
const loadedCatalogs = new Set<CatalogLocale>()
let wantedLocale: DisplayLocale | undefined

/** The language of the interface. */
export const interfaceLocale = readonly(currentLocale)

/** Shows the interface in that language, now and after the next start. Answers the locale. */
export async function setInterfaceLocale(locale: DisplayLocale): Promise<DisplayLocale> {
  try {
    localStorage.setItem(STORAGE_KEY, locale)
  } catch {
    // Then the choice holds for this page only.
  }
  return showLocale(locale)
}

/**
 * Shows the interface in the language that the page's address or the user names, else in the first of the system's
 * languages in which the texts are written out.
 */
export function restoreInterfaceLocale(): Promise<DisplayLocale> {
  return showLocale(
    resolveLocale({
      urlLocale: new URLSearchParams(location.search).get('locale'),
      storedLocale: readStoredLocale(),
      supportedLocales: DISPLAY_LOCALES,
      fallbackLocale: resolveLocale({ navigatorLanguages: navigator.languages }),
    }),
  )
}

/** Shows the language that the user chooses in another window. Answers how to stop. */
export function followInterfaceLocale(): () => void {
  const hearOtherWindows = ({ key }: StorageEvent) => {
    if (key === STORAGE_KEY) restoreInterfaceLocale().catch((error: unknown) => reportError(error))
  }
  window.addEventListener('storage', hearOtherWindows)
  return () => window.removeEventListener('storage', hearOtherWindows)
}

async function showLocale(locale: DisplayLocale): Promise<DisplayLocale> {
  wantedLocale = locale
  await loadCatalog(CATALOG_LOCALES.find((written) => written === locale) ?? DEFAULT_LOCALE)
  // The user may have chosen again meanwhile.
  if (wantedLocale !== locale) return locale
  appI18n.global.locale.value = locale
  currentLocale.value = locale
  // The direction stays: for Arabic the shell's own texts are English.
  document.documentElement.lang = locale
  installTranslator(appI18n)
  return locale
}

async function loadCatalog(locale: CatalogLocale): Promise<void> {
  if (loadedCatalogs.has(locale)) return
  const { default: texts } = await CATALOG_LOADERS[locale]()
  // Some screens merge more texts in, perhaps before this language is first shown.
  appI18n.global.setLocaleMessage(locale, { ...appI18n.global.getLocaleMessage(locale), ...texts })
  loadedCatalogs.add(locale)
}

function readStoredLocale(): string | null {
  try {
    return localStorage.getItem(STORAGE_KEY)
  } catch {
    return null
  }
}
