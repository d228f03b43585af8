import { expect, test } from 'vitest'
import page from './index.html?raw'

test('the policy admits exactly the inline script that the page carries', async () => {
  const script = /<script>([^]*?)<\/script>/.exec(page)?.[1] ?? ''
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(script))
  expect(page).toContain(`'sha256-${btoa(String.fromCharCode(...new Uint8Array(digest)))}'`)
})
