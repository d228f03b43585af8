/** Locales whose desktop texts are written out. The other display locales show English in their place. */
export const CATALOG_LOCALES = ['zh-CN', 'en-US'] as const

/** The interface languages on offer, in the order of the settings menu. */
export const DISPLAY_LOCALES = [
  ...CATALOG_LOCALES,
  'ja-JP',
  'ar',
  'es-ES',
  'pt-BR',
  'fr-FR',
  'de-DE',
  'ko-KR',
  'hi-IN',
  'id-ID',
  'ru-RU',
] as const

export type CatalogLocale = (typeof CATALOG_LOCALES)[number]
export type DisplayLocale = (typeof DISPLAY_LOCALES)[number]

export const DEFAULT_LOCALE = 'en-US' satisfies CatalogLocale

export const DISPLAY_LOCALE_LABELS: Record<DisplayLocale, { nativeLabel: string; label: string }> = {
  'zh-CN': { nativeLabel: '简体中文', label: 'Chinese (Simplified)' },
  'en-US': { nativeLabel: 'English', label: 'English' },
  'ja-JP': { nativeLabel: '日本語', label: 'Japanese' },
  ar: { nativeLabel: 'العربية', label: 'Arabic' },
  'es-ES': { nativeLabel: 'Español', label: 'Spanish' },
  'pt-BR': { nativeLabel: 'Português (Brasil)', label: 'Portuguese (Brazil)' },
  'fr-FR': { nativeLabel: 'Français', label: 'French' },
  'de-DE': { nativeLabel: 'Deutsch', label: 'German' },
  'ko-KR': { nativeLabel: '한국어', label: 'Korean' },
  'hi-IN': { nativeLabel: 'हिन्दी', label: 'Hindi' },
  'id-ID': { nativeLabel: 'Bahasa Indonesia', label: 'Indonesian' },
  'ru-RU': { nativeLabel: 'Русский', label: 'Russian' },
}

export interface LocaleCandidates {
  urlLocale?: string | null
  storedLocale?: string | null
  /** The system's preferred languages, most preferred first. */
  navigatorLanguages?: readonly string[]
  supportedLocales?: readonly DisplayLocale[]
  fallbackLocale?: DisplayLocale
}

/** The first candidate in a supported language: the page's address, then the stored choice, then the system's. */
export function resolveLocale({
  urlLocale,
  storedLocale,
  navigatorLanguages = [],
  supportedLocales = CATALOG_LOCALES,
  fallbackLocale = DEFAULT_LOCALE,
}: LocaleCandidates = {}): DisplayLocale {
  for (const candidate of [urlLocale, storedLocale, ...navigatorLanguages]) {
    if (!candidate) continue
    const locale = normalizeLocale(candidate)
    // A language that nobody speaks here normalizes to the default, which the user did not ask for.
    if (supportedLocales.includes(locale) && languageOf(locale) === languageOf(candidate)) return locale
  }
  return fallbackLocale
}

/** The display locale for any language tag: the tag itself, else the first of its language, else the default. */
export function normalizeLocale(value: string): DisplayLocale {
  const tag = canonicalCase(value)
  return (
    DISPLAY_LOCALES.find((locale) => locale.toLowerCase() === tag) ??
    DISPLAY_LOCALES.find((locale) => languageOf(locale) === languageOf(tag)) ??
    DEFAULT_LOCALE
  )
}

/** In which direction texts in that language are read. */
export function textDirection(locale: string): 'ltr' | 'rtl' {
  return normalizeLocale(locale) === 'ar' ? 'rtl' : 'ltr'
}

/** How a locale writes its numbers. */
export function resolveLocaleFormat(locale: string): { numberLocale: string } {
  // Plain "ar" keeps Western digits, as the Arabic texts do; "ar-EG" would not.
  return { numberLocale: normalizeLocale(locale) }
}

function languageOf(locale: string): string {
  return canonicalCase(locale).split('-', 1)[0] ?? ''
}

function canonicalCase(locale: string): string {
  return locale.trim().replaceAll('_', '-').toLowerCase()
}
