/*
 * Checks that lazily parsed catalogs work inside vue-i18n, both for lookup and for merging.
 */
import { expect, it } from 'vitest'
import { createI18n } from 'vue-i18n'
import { readWhenNeeded } from './read-when-needed.ts'
import { resolveText } from './resolve-text.ts'

it('is read only by whoever needs it, and takes further texts like a plain object', () => {
  // Parsing "no JSON" would throw, so the test passes only while nothing touches `neverRead`.
  const catalog = {
    shown: readWhenNeeded('{"title":"Title"}'),
    merged: readWhenNeeded('{"title":"Old","kept":"Kept"}'),
    neverRead: readWhenNeeded('no JSON'),
  }
  const { global: texts } = createI18n<false>({
    // oxlint-disable-next-line no-deprecated -- it is on unless it is turned off
    legacy: false,
    locale: 'en-US',
    messageResolver: resolveText,
    messages: {},
  })
  texts.setLocaleMessage('en-US', catalog)
  texts.mergeLocaleMessage('en-US', { merged: { title: 'New' } })
  expect(['shown.title', 'merged.title', 'merged.kept'].map((key) => texts.t(key))).toEqual(['Title', 'New', 'Kept'])
  // Spreading lists the keys before any property is read, so that step has to trigger the parsing
  // too.
  expect({ ...readWhenNeeded('{"a":"b"}') }).toEqual({ a: 'b' })
})
