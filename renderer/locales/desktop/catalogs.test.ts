import { describe, expect, test } from 'vitest'
import { createI18n } from 'vue-i18n'
import { CATALOG_LOCALES, type CatalogLocale } from '../locales.ts'
import { resolveText } from '../resolve-text.ts'
import { MESSAGE_CATALOGS } from './catalogs.ts'

/** These say nothing on purpose. */
const SILENT = [
  'common.footer.rights',
  'desktop.chat.home.subtitle',
  'desktop.vnext.conversation.catalog.indicators.activity_time',
]

const sources = import.meta.glob<string>('./*/**/*.json', { eager: true, query: '?raw', import: 'default' })
const files = Object.entries(sources).map(([path, source]) => {
  const [locale, ...place] = path.replaceAll(/^\.\/|\.json$/g, '').split('/')
  return { path, locale: locale as CatalogLocale, place, source, content: JSON.parse(source) as object }
})
const texts = {
  'zh-CN': textsBelow(MESSAGE_CATALOGS['zh-CN']),
  'en-US': textsBelow(MESSAGE_CATALOGS['en-US']),
}

describe.each(CATALOG_LOCALES)('%s', (locale) => {
  test('has the keys of the English texts in their order', () => {
    expect([...texts[locale].keys()]).toEqual([...texts['en-US'].keys()])
  })

  test('names the placeholders of the English texts, each once', () => {
    const differing = [...texts[locale]].filter(([key, text]) => {
      const english = placeholdersOf(texts['en-US'].get(key) ?? '').toSorted()
      const names = placeholdersOf(text).toSorted()
      return names.join() !== english.join() || names.length !== new Set(names).size
    })
    expect(differing).toEqual([])
  })

  test('is silent only on purpose', () => {
    const missing = [...texts[locale]].filter(([key, text]) => text === '' && !SILENT.includes(key))
    expect(missing).toEqual([])
  })

  // In the plug-in's full syntax "@" refers to another text and "|" separates plural forms.
  test.each([
    ['the plug-in', undefined],
    ['our own resolver', resolveText],
  ])('shows every text as it is written with %s', (_, messageResolver) => {
    const messages = { [locale]: MESSAGE_CATALOGS[locale] }
    const { t } = createI18n({ legacy: false, locale, messages, messageResolver }).global
    const shown = [...texts[locale]].map(([key, text]) => {
      return t(key, Object.fromEntries(placeholdersOf(text).map((name) => [name, `<${name}>`])))
    })
    const written = [...texts[locale].values()].map((text) => {
      return text.replaceAll("{'@'}", '@').replaceAll(/\{(\w+)\}/g, '<$1>')
    })
    expect(shown).toEqual(written)
  })
})

test('every file stands where its path says, written plainly', () => {
  const misplaced = files.filter(({ locale, place, content }) => {
    return [...textsBelow(content, place)].some(([key, text]) => texts[locale].get(key) !== text)
  })
  expect(misplaced).toEqual([])
  // A key that stands twice gets lost on the way.
  const odd = files.filter(({ source, content }) => source !== `${JSON.stringify(content, null, 2)}\n`)
  expect(odd.map(({ path }) => path)).toEqual([])
})

function textsBelow(node: object, place: string[] = []): Map<string, string> {
  return new Map(
    Object.entries(node).flatMap(([key, value]: [string, string | object]): Array<[string, string]> => {
      const here = [...place, key]
      return typeof value === 'string' ? [[here.join('.'), value]] : [...textsBelow(value, here)]
    }),
  )
}

function placeholdersOf(text: string): string[] {
  return [...text.matchAll(/\{(\w+)\}/g)].map(([, name]) => name ?? '')
}
