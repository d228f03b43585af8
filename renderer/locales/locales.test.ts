/*
 * Checks how language tags become display locales, and which of several candidates wins.
 */
import { expect, test } from 'vitest'
import { DISPLAY_LOCALES, normalizeLocale, resolveLocale, type LocaleCandidates } from './locales.ts'

// French is skipped in the third row because the default supported locales are only the two with
// catalogs; Arabic wins in the last because that row supports all display locales.
test.each<[LocaleCandidates | undefined, string]>([
  [undefined, 'en-US'],
  [{ urlLocale: 'zh', storedLocale: 'en-US', navigatorLanguages: ['en-US'] }, 'zh-CN'],
  [{ urlLocale: 'fr-FR', storedLocale: 'zh_cn', navigatorLanguages: ['en-US'] }, 'zh-CN'],
  [{ urlLocale: ' ', storedLocale: '', navigatorLanguages: ['de-DE', 'zh-TW', 'en-GB'] }, 'zh-CN'],
  // "nl" normalizes to English, but nobody asked for English.
  [{ urlLocale: 'nl', fallbackLocale: 'zh-CN' }, 'zh-CN'],
  [{ storedLocale: 'ar', navigatorLanguages: ['en'], supportedLocales: DISPLAY_LOCALES }, 'ar'],
])('%j resolves to %s', (candidates, locale) => {
  expect(resolveLocale(candidates)).toBe(locale)
})

// "pt-PT" has no exact match, so the first locale of its language is taken.
test.each([
  ['ZH_cn', 'zh-CN'],
  ['pt-PT', 'pt-BR'],
  ['ar-EG', 'ar'],
  ['en_US.UTF-8', 'en-US'],
  ['nl-NL', 'en-US'],
  ['', 'en-US'],
])('%j normalizes to %s', (value, locale) => {
  expect(normalizeLocale(value)).toBe(locale)
})
