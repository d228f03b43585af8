import { readonly, ref } from 'vue'
import { createI18n } from 'vue-i18n'
import { MESSAGE_CATALOGS } from '../../locales/desktop/catalogs.ts'
import { DEFAULT_LOCALE, DISPLAY_LOCALES, resolveLocale, type DisplayLocale } from '../../locales/locales.ts'
import { installTranslator } from './translate.ts'

const STORAGE_KEY = 'quillstead-interface-locale'

/** The page's texts. Some screens merge more of them in, hence the copies. */
export const appI18n = createI18n<false>({
  // oxlint-disable-next-line no-deprecated -- it is on unless it is turned off
  legacy: false,
  globalInjection: false,
  locale: DEFAULT_LOCALE,
  fallbackLocale: DEFAULT_LOCALE,
  missingWarn: false,
  fallbackWarn: false,
  messages: { 'en-US': { ...MESSAGE_CATALOGS['en-US'] }, 'zh-CN': { ...MESSAGE_CATALOGS['zh-CN'] } },
})

const currentLocale = ref<DisplayLocale>(DEFAULT_LOCALE)

/** The language of the interface. */
export const interfaceLocale = readonly(currentLocale)

/** Shows the interface in that language, now and after the next start. Answers the locale that is shown. */
export function setInterfaceLocale(locale: DisplayLocale): DisplayLocale {
  showLocale(locale)
  try {
    localStorage.setItem(STORAGE_KEY, locale)
  } catch {
    // Then the choice holds for this page only.
  }
  return locale
}

/**
 * Shows the interface in the language that the page's address or the user names, else in the first of the system's
 * languages in which the texts are written out.
 */
export function restoreInterfaceLocale(): DisplayLocale {
  const locale = resolveLocale({
    urlLocale: new URLSearchParams(location.search).get('locale'),
    storedLocale: readStoredLocale(),
    supportedLocales: DISPLAY_LOCALES,
    fallbackLocale: resolveLocale({ navigatorLanguages: navigator.languages }),
  })
  showLocale(locale)
  return locale
}

function showLocale(locale: DisplayLocale): void {
  appI18n.global.locale.value = locale
  currentLocale.value = locale
  // The direction stays: for Arabic the shell's own texts are English.
  document.documentElement.lang = locale
  installTranslator(appI18n)
}

function readStoredLocale(): string | null {
  try {
    return localStorage.getItem(STORAGE_KEY)
  } catch {
    return null
  }
}
