import { computed } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { appI18n, followInterfaceLocale, interfaceLocale, restoreInterfaceLocale, setInterfaceLocale } from './i18n.ts'
import { joinSentences } from './join-sentences.ts'
import { translateForSystem } from './system-text.ts'
import { hasText, installTranslator, interpolateText, translate, translateValue } from './translate.ts'

beforeEach(() => localStorage.clear())

test('a text that can’t be had is the fallback, filled in', () => {
  const key = 'desktop.shared.common.cancel'
  expect(translate(key)).toBe(key)
  for (const t of [
    () => key,
    () => '',
    () => {
      throw new Error('broken')
    },
  ]) {
    installTranslator({ global: { t } })
    expect(translate(key, { count: 0 }, '{count} of {total}')).toBe('0 of {total}')
  }
  expect(interpolateText('{a} {b} {c}', { a: '', b: null, c: false })).toBe(' {b} false')
  expect(interpolateText('{a}')).toBe('{a}')
})

test('texts follow the language, and the next start finds it again', async () => {
  vi.spyOn(navigator, 'languages', 'get').mockReturnValue(['ko-KR', 'zh-TW', 'en'])
  expect(await restoreInterfaceLocale()).toBe('zh-CN')
  const label = computed(() => translate('desktop.shared.common.cancel'))
  expect(label.value).toBe('取消')

  expect(await setInterfaceLocale('ja-JP')).toBe('ja-JP')
  expect([label.value, interfaceLocale.value, document.documentElement.lang]).toEqual(['Cancel', 'ja-JP', 'ja-JP'])
  appI18n.global.locale.value = 'en-US'
  expect(await restoreInterfaceLocale()).toBe('ja-JP')
})

test('a value from outside never reaches a text beyond its group', async () => {
  await setInterfaceLocale('en-US')
  expect(translateValue('desktop.taskHub.report', ['types', 'wrong_link'])).not.toBe('types.wrong_link')
  expect(translateValue('desktop.shared.common', 'cancel')).toBe('Cancel')
  for (const path of ['nothing', 'common.cancel', '', [], ['common', 'cancel', 'x']]) {
    expect(translateValue('desktop.shared', path, { a: 1 }, 'unknown {a}')).toBe('unknown 1')
    expect(hasText('desktop.shared', path)).toBe(false)
  }
  expect(translateValue('desktop.shared', 'common')).toBe('common')
  expect(hasText('desktop.shared', ['common', 'cancel'])).toBe(true)
})

test('whichever language was chosen last is shown, however long its texts take', async () => {
  vi.resetModules()
  const { interfaceLocale: locale, setInterfaceLocale: show } = await import('./i18n.ts')
  await Promise.all([show('zh-CN'), show('en-US')])
  expect(locale.value).toBe('en-US')
  expect(document.documentElement.lang).toBe('en-US')
})

test('a language chosen in another window shows here too', async () => {
  await setInterfaceLocale('en-US')
  const stop = followInterfaceLocale()
  localStorage.setItem('quillstead-interface-locale', 'zh-CN')
  window.dispatchEvent(new StorageEvent('storage', { key: 'quillstead-interface-locale' }))
  await vi.waitFor(() => expect(interfaceLocale.value).toBe('zh-CN'))
  stop()
})

test.each([
  ['MacIntel', 'View and control apps on this Mac.'],
  ['Linux x86_64', 'View and control apps on this computer.'],
])('on %s the user’s computer is called by its name', async (platform, text) => {
  await setInterfaceLocale('en-US')
  vi.spyOn(navigator, 'platform', 'get').mockReturnValue(platform)
  const group = 'desktop.skillMarket.plugin.catalog'
  expect(translateForSystem(group, ['computerUse', 'description'], '')).toBe(text)
  expect(translateForSystem(group, ['computerUse', 'name'], '')).toBe('Computer Use')
})

test('only languages that have one get a space between sentences', () => {
  expect(joinSentences('It is gone.', 'The rest stays.')).toBe('It is gone. The rest stays.')
  expect(joinSentences('已移除 3 MB。', '其余内容会保留。')).toBe('已移除 3 MB。其余内容会保留。')
})
