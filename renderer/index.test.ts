/*
 * Takes the inline script out of the raw page to compare its hash with the policy, and runs it to
 * see which theme and which texts it picks from what is stored.
 */
import { expect, test } from 'vitest'
import page from './index.html?raw'
import { createAppPreferencesStore } from './shell/state/app-preferences.ts'

test('the policy admits exactly the inline script that the page carries', async () => {
  // The hash covers every character between the tags, line breaks and indentation included, so
  // nothing may be trimmed.
  const script = /<script>([^]*?)<\/script>/.exec(page)?.[1] ?? ''
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(script))
  expect(page).toContain(`'sha256-${btoa(String.fromCharCode(...new Uint8Array(digest)))}'`)
})

test('the page opens in the theme that was saved last', () => {
  const script = /<script>([^]*?)<\/script>/.exec(page)?.[1] ?? ''
  // Saved through the store itself, so the script has to read the form in which the store writes.
  createAppPreferencesStore(localStorage).save({ schemaVersion: 1, sidebar: 'auto', theme: 'night' })
  // oxlint-disable-next-line no-implied-eval -- as the page does
  new Function(script)()
  expect(document.documentElement.dataset['theme']).toBe('night')
})

test.each([
  ['zh-CN', 'zh-CN'],
  ['ar', 'en-US'],
])('the page that was shown in %s asks for the texts in %s at once', (shown, written) => {
  const script = /<script>([^]*?)<\/script>/.exec(page)?.[1] ?? ''
  // Neither link has a `rel` yet, so one found as "modulepreload" later was changed by the script.
  document.head.innerHTML = '<link data-texts="en-US" /><link data-texts="zh-CN" />'
  localStorage.setItem('quillstead-interface-locale', shown)
  // oxlint-disable-next-line no-implied-eval -- as the page does
  new Function(script)()
  const asked = [...document.querySelectorAll<HTMLLinkElement>('link[rel="modulepreload"]')]
  expect(asked.map((link) => link.dataset['texts'])).toEqual([written])
})
