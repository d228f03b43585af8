import { expect, test } from 'vitest'
import { systemLanguages } from './system-languages.ts'

test.each([
  ['a Chinese system', { LANG: 'zh_CN.UTF-8' }, ['zh-CN', 'zh'], 'zh-CN'],
  ['a British one', { LANG: 'en_GB.UTF-8' }, ['en-GB', 'en'], 'en-GB'],
  ['several languages', { LANG: 'de_DE', LANGUAGE: 'de_AT:de:fr' }, ['de-AT', 'de', 'fr', 'de-DE'], 'de-DE'],
  ['a clock of its own', { LANG: 'en_US.utf8', LC_TIME: 'sv_SE.utf8' }, ['en-US', 'en'], 'sv-SE'],
  ['one for everything', { LANG: 'en_US', LC_TIME: 'sv_SE', LC_ALL: 'ja_JP' }, ['ja-JP', 'ja'], 'ja-JP'],
  ['none', { LANG: 'C.UTF-8', LANGUAGE: 'de' }, [], null],
  ['nothing', {}, [], null],
  ['a name that is none', { LANG: '?' }, [], null],
])('the settings of the system name %s', (_, env, read, clock) => {
  expect(systemLanguages(env, 'linux')).toEqual({ read, clock })
})
