/*
 * Shows sites in a window and checks what their origins still hold afterwards, once after a
 * release and once after the page that opened the site was loaded anew. The site's script writes
 * to local storage, cookies, caches and IndexedDB, and a page put in place of a missing answer
 * counts what is left of these.
 */
import { expect, onTestFinished, test } from 'vitest'
import { answerRunner } from '../../shell/protocols/runner-frame.ts'
import { startTestHost } from '../window-host/test-host.ts'
import type { SiteFiles } from './page.ts'
import page from './page.ts?script'

const SITE: SiteFiles = {
  'index.html': ['text/html', '<p>Inline</p><script type="module" src="/parts/main.js"></script>'],
  'parts/main.js': [
    'text/javascript',
    `const text = await fetch('parts/words.txt').then((answer) => answer.text())
    localStorage.visits = 1
    document.cookie = 'visits=1; path=/'
    await caches.open('visits')
    await new Promise((resolve) => (indexedDB.open('visits').onsuccess = resolve))
    parent.postMessage([location.pathname, document.querySelector('p').textContent, text], '*')`,
  ],
  'parts/words.txt': ['text/plain', 'and read when it is wanted'],
}
/**
 * In the order in which the script posts them: its path, the paragraph and the fetched text.
 */
const SHOWN = ['/', 'Inline', 'and read when it is wanted']

/** Stands where nothing of the site is found any more, and tells what has stayed. */
const GONE = `<script type="module">
  const all = await Promise.all([navigator.serviceWorker.getRegistrations(), indexedDB.databases(), caches.keys()])
  parent.postMessage(['Gone', ...all.map(({ length }) => length), localStorage.length, document.cookie], '*')
</script>`
/**
 * The three zeros after the word count service workers, databases and caches; the fourth counts
 * entries in local storage.
 */
const NOTHING_LEFT = ['Gone', 0, 0, 0, 0, '']

test('a site shows on an origin of its own until it is released, or its page has gone, and leaves nothing', async () => {
  const { close, open, schemes } = await startTestHost({ '/': `<body><script>${page}</script></body>` })
  onTestFinished(close)
  schemes.handle('quillstead-preview', async (request) => {
    const answer = await answerRunner(request)!
    // Only a page on the site's own origin can see its storage, so the counting page takes the
    // place of the 404.
    return answer.status === 404 ? new Response(GONE, { headers: { 'content-type': 'text/html' } }) : answer
  })
  const window = await open('quillstead://app/')
  const run = (script: string) => window.page.evaluate(`(async () => { ${script} })()`)
  // `site` is not declared, which makes it a global that the later call to release can still
  // reach.
  const openSite = () => run(`site = await exported.openSite(${JSON.stringify(SITE)}); return site.url`)
  const show = (url: unknown) => run(`return exported.showSite(${JSON.stringify(url)})`)

  const first = await openSite()
  expect(await show(first)).toEqual(SHOWN)
  await run('await site.release()')
  expect(await show(first)).toEqual(NOTHING_LEFT)

  const orphan = await openSite()
  expect(await show(orphan)).toEqual(SHOWN)
  // Loading the page anew drops `site` without a release.
  await window.load('quillstead://app/')
  expect(await show(await openSite())).toEqual(SHOWN)
  expect(await show(orphan)).toEqual(NOTHING_LEFT)
})
