/*
 * Checks the personal agent's texts from the merging of catalogs, through lookup by tag and issue,
 * to what the interface shows after a change of language.
 */
import { expect, test } from 'vitest'
import { setInterfaceLocale } from '../../shell/text/i18n.ts'
import { translate } from '../../shell/text/translate.ts'
import { DISPLAY_LOCALES } from '../locales.ts'
import { deepMergeCatalog, type CatalogTree } from './merge-catalogs.ts'
import {
  getPersonalAgentCatalog,
  installPersonalAgentMessages,
  PERSONAL_AGENT_CATALOGS,
  resolvePersonalAgentIssueText,
  usePersonalAgentCopy,
} from './personal-agent-copy.ts'

test('a catalog wins over its fallback text by text, and keeps its order', () => {
  const fallback = { a: 'A', b: { c: 'C', d: 'D' }, e: { f: 'F' } }
  // Covers both clashes of kind: the text `a` gives way to a group, and the group `e` to a text.
  // The strings are compared because `toEqual` would ignore the order of keys.
  const merged = deepMergeCatalog(fallback, { b: { d: 'd', x: 'x' }, a: { g: 'g' }, e: 'e' })
  expect(JSON.stringify(merged)).toBe(JSON.stringify({ a: { g: 'g' }, b: { c: 'C', d: 'd', x: 'x' }, e: 'e' }))
  expect(fallback.b).toEqual({ c: 'C', d: 'D' })
})

function keysOf(tree: CatalogTree, path = ''): string[] {
  return Object.entries(tree).flatMap(([key, value]) =>
    typeof value === 'string' ? [path + key] : keysOf(value, `${path}${key}.`),
  )
}

test('all languages have the same keys, and a word for the way back', () => {
  expect(Object.keys(PERSONAL_AGENT_CATALOGS).toSorted()).toEqual(DISPLAY_LOCALES.toSorted())
  const keys = keysOf(PERSONAL_AGENT_CATALOGS['en-US'])
  // Pins the size of the English catalog, so adding or removing a text means changing this number.
  expect(keys).toHaveLength(1323)
  for (const catalog of Object.values(PERSONAL_AGENT_CATALOGS)) {
    // Order counts too. Chinese is not merged with English and must hold every key itself; in the
    // merged languages a missing text is filled in and goes unnoticed here.
    expect(keysOf(catalog)).toEqual(keys)
    expect(catalog.ui.back).not.toBe('')
  }
  expect(['en', 'AR', '', 'constructor'].map(getPersonalAgentCatalog)).toEqual([
    undefined,
    undefined,
    undefined,
    undefined,
  ])
})

// No issue reads as an empty text, while a code without its parameter gives `undefined`.
// "constructor" shows that inherited property names do not count as codes.
test.each([
  [null, ''],
  [{ code: 'operation_unavailable', params: { operation: 'sync' } }, 'Messages cannot sync right now. Reconnect.'],
  [{ code: 'scope_mismatch', params: { resource: 'file' } }, 'The file does not match its owner. Reopen it.'],
  [{ code: 'draft_conflict' }, 'Another window updated the draft. Your current input has been kept.'],
  [{ code: 'operation_unavailable' }, undefined],
  [{ code: 'constructor' }, undefined],
])('the issue %j reads %s', (issue, text) => {
  expect(resolvePersonalAgentIssueText(issue, PERSONAL_AGENT_CATALOGS['en-US'])).toBe(text)
})

test('the texts follow the language, also one that is shown for the first time', async () => {
  await setInterfaceLocale('de-DE')
  installPersonalAgentMessages()
  const { copy, ui } = usePersonalAgentCopy()
  // `copy` reads the catalogs directly, whereas `ui` goes through the i18n messages and needs the
  // installation above.
  expect([copy.value.ui.back, ui('back'), translate('personalAgent.ui.back')]).toEqual(Array(3).fill('Zurück'))
  await setInterfaceLocale('zh-CN')
  // The same `copy` and `ui` follow the switch without being fetched again, and the desktop's own
  // texts remain beside the merged ones.
  expect([copy.value.ui.back, ui('back'), translate('desktop.shared.common.cancel')]).toEqual(['返回', '返回', '取消'])
})
