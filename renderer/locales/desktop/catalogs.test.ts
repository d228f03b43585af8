/*
 * Compares the message catalogs with the English ones and checks that their texts come out as
 * written. Each tree is flattened to a map from dotted keys to texts, on which most checks work.
 * The raw files are read as well, to check their places and their formatting.
 */
import { describe, expect, test } from 'vitest'
import { createI18n } from 'vue-i18n'
import { CATALOG_LOCALES, DISPLAY_LOCALES, type DisplayLocale } from '../locales.ts'
import { resolveText } from '../resolve-text.ts'
import { MESSAGE_CATALOGS } from './catalogs.ts'

/** These say nothing on purpose. */
const SILENT = [
  'common.footer.rights',
  'desktop.chat.home.subtitle',
  'desktop.vnext.conversation.catalog.indicators.activity_time',
]

/** The words for one and for any other number, which are ours alone. */
const FORM = /\{\w+\|([^|{}]*)\|([^|{}]*)\}/g

const sources = import.meta.glob<string>(['./*/**/*.json', '../personal-agent/*.json'], {
  eager: true,
  query: '?raw',
  import: 'default',
})
const files = Object.entries(sources).map(([path, source]) => ({
  path,
  source,
  content: JSON.parse(source) as MessageTree,
}))

const catalogs = [
  ...CATALOG_LOCALES.map((locale) => catalogOf('the desktop', locale, MESSAGE_CATALOGS[locale])),
  ...DISPLAY_LOCALES.map((locale) => {
    // A locale without a file gets an empty tree, so the lack shows as a difference from the
    // English keys.
    const file = files.find(({ path }) => path === `../personal-agent/${locale}.json`)
    return catalogOf('the personal agent', locale, file?.content ?? {})
  }),
]

describe.each(catalogs)('$of in $locale', ({ of, locale, tree, texts }) => {
  const english = catalogs.find((other) => other.of === of && other.locale === 'en-US')!.texts

  test('has the keys of the English texts in their order', () => {
    // Lists are compared because the order counts in them.
    expect([...texts.keys()]).toEqual([...english.keys()])
  })

  test('names the placeholders of the English texts, each once', () => {
    const differing = [...texts].filter(([key, text]) => {
      // Sorted, since each language may put its placeholders in another order.
      const expected = placeholdersOf(english.get(key) ?? '').toSorted()
      const names = placeholdersOf(text).toSorted()
      return names.join() !== expected.join() || names.length !== new Set(names).size
    })
    expect(differing).toEqual([])
  })

  test('is silent only on purpose', () => {
    const missing = [...texts].filter(([key, text]) => text === '' && !SILENT.includes(key))
    expect(missing).toEqual([])
  })

  // In the plug-in's full syntax "@" refers to another text and "|" separates plural forms.
  test.each([
    ['the plug-in', undefined],
    ['our own resolver', resolveText],
  ])('shows every text as it is written with %s', (_, messageResolver) => {
    const { t } = createI18n({ legacy: false, locale, messages: { [locale]: tree }, messageResolver }).global
    // The plug-in alone doesn't know our forms for one and many, so texts with them are left to
    // our resolver.
    const plain = [...texts].filter(([, text]) => messageResolver || text.search(FORM) < 0)
    const shown = plain.map(([key, text]) => {
      return t(key, Object.fromEntries(placeholdersOf(text).map((name) => [name, `<${name}>`])))
    })
    // Works out the expected text without either resolver. A value such as "<count>" isn't the
    // number one, so the second words apply: "{count} open {count|task|tasks}" becomes "<count>
    // open tasks".
    const written = plain.map(([, text]) => {
      return text
        .replaceAll("{'@'}", '@')
        .replaceAll(FORM, '$2')
        .replaceAll(/\{(\w+)\}/g, '<$1>')
    })
    expect(shown).toEqual(written)
  })
})

test('words follow their number', () => {
  const { t } = createI18n({
    legacy: false,
    locale: 'en-US',
    messages: { 'en-US': { found: '{count} open {count|task|tasks} {count|is|are} left' } },
    messageResolver: resolveText,
  }).global
  // Only 1 takes the first words; 0 takes the second like 12.
  expect([0, 1, 12].map((count) => t('found', { count }))).toEqual([
    '0 open tasks are left',
    '1 open task is left',
    '12 open tasks are left',
  ])
})

test('every file of the desktop stands where its path says', () => {
  const misplaced = files.filter(({ path, content }) => {
    // A file "./en-US/desktop/chat.json" must hold the texts whose keys begin with "desktop.chat".
    // Files of the personal agent don't match the pattern, find no catalog and are passed over.
    const [, locale, place = ''] = /^\.\/([^/]+)\/(.+)\.json$/.exec(path) ?? []
    const texts = catalogs.find((catalog) => catalog.of === 'the desktop' && catalog.locale === locale)?.texts
    return texts && [...textsBelow(content, place.split('/'))].some(([key, text]) => texts.get(key) !== text)
  })
  expect(misplaced.map(({ path }) => path)).toEqual([])
})

// Plain means just what `JSON.stringify` writes with two spaces of indentation, and one line break
// at the end.
test('every file is written plainly', () => {
  // A key that stands twice gets lost on the way.
  const odd = files.filter(({ source, content }) => source !== `${JSON.stringify(content, null, 2)}\n`)
  expect(odd.map(({ path }) => path)).toEqual([])
})

interface MessageTree {
  readonly [key: string]: string | MessageTree
}

function catalogOf(of: string, locale: DisplayLocale, tree: MessageTree) {
  return { of, locale, tree, texts: textsBelow(tree) }
}

/**
 * Goes down the tree and joins the keys on the way with dots: `{ a: { b: 'x' } }` gives "a.b" with
 * 'x'. The order of the tree is kept, which the comparison of keys relies on.
 */
function textsBelow(node: MessageTree, place: string[] = []): Map<string, string> {
  return new Map(
    Object.entries(node).flatMap(([key, value]): Array<[string, string]> => {
      const here = [...place, key]
      return typeof value === 'string' ? [[here.join('.'), value]] : [...textsBelow(value, here)]
    }),
  )
}

/**
 * Repeated names stay in the list so that a test can find them. A form such as
 * "{count|task|tasks}" isn't counted, because the brace must close right after the name.
 */
function placeholdersOf(text: string): string[] {
  return [...text.matchAll(/\{(\w+)\}/g)].map(([, name]) => name ?? '')
}
