import { expect, test } from 'vitest'
import page from './index.html?raw'
import { createAppPreferencesStore } from './shell/state/app-preferences.ts'

test('the policy admits exactly the inline script that the page carries', async () => {
  const script = /<script>([^]*?)<\/script>/.exec(page)?.[1] ?? ''
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(script))
  expect(page).toContain(`'sha256-${btoa(String.fromCharCode(...new Uint8Array(digest)))}'`)
})

test('the page opens in the theme that was saved last', () => {
  const script = /<script>([^]*?)<\/script>/.exec(page)?.[1] ?? ''
  createAppPreferencesStore(localStorage).save({ schemaVersion: 1, sidebar: 'auto', theme: 'night' })
  // oxlint-disable-next-line no-implied-eval -- as the page does
  new Function(script)()
  expect(document.documentElement.dataset['theme']).toBe('night')
})
