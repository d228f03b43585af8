/*
 * Runs a site without a browser page or service worker: the test plays the page, collecting the
 * site's requests for files and answering them by hand. Since a file's bytes are its own path, the
 * text of an answer shows which file was chosen. The cases cover the choice of file, redirects,
 * byte ranges, and how requests are shared, limited and repeated.
 */
import { expect, test } from 'vitest'
import { newPreviewSession, type PreviewBundle } from '../preview-bundle.ts'
import type { PreviewResourceRequest } from '../preview-resource-server.ts'
import { createSite } from './site.ts'

const MEDIA_TYPES: Record<string, string> = { html: 'text/html', css: 'text/css', mp4: 'video/mp4' }

/** A site whose files hold their own names, and come from the page. */
function openSite(paths: readonly string[], more: Partial<PreviewBundle> = {}) {
  const bundle: PreviewBundle = {
    ...newPreviewSession(60_000),
    entrypoint: paths[0]!,
    sourceRevisionHash: 'a'.repeat(64),
    previewProfile: 'interactive-isolated',
    routing: { mode: 'multi-page' },
    files: paths.map((path) => {
      const mediaType = MEDIA_TYPES[path.split('.').at(-1)!] ?? 'application/octet-stream'
      return { path, mediaType, sha256: 'a'.repeat(64), byteLength: path.length }
    }),
    ...more,
  }
  const asked: PreviewResourceRequest[] = []
  // It names site before that is declared, which works because it is called only once the site
  // exists.
  const reply = ({ requestId, sessionId, path }: PreviewResourceRequest) =>
    site.take({ requestId, sessionId, status: 200, bytes: new TextEncoder().encode(path) })
  const site = createSite(bundle, (request) => void asked.push(request))
  return {
    bundle,
    site,
    asked,
    reply,
    async get(address: string, range: string | null = null) {
      const answering = site.answer({ url: `https://site.invalid${address}`, range })
      // The site has put its request by the time answer returns, so it can be served here before
      // the await; awaiting first would wait for ever. A file that the site still keeps leaves the
      // queue empty.
      while (asked.length > 0) reply(asked.shift()!)
      const { status, headers, bytes } = await answering
      return { status, text: new TextDecoder().decode(bytes), headers }
    },
  }
}

// /about names no file but about/index.html exists, so the address gets its slash and keeps its
// query. /settings/deep has no extension and falls back to the first page, while /gone.png has one
// and is not found.
test.each([
  ['/', 200, 'index.html'],
  ['/index.html', 200, 'index.html'],
  ['/about/', 200, 'about/index.html'],
  ['/about?from=home', 302, '/about/?from=home'],
  ['/css/style.css', 200, 'css/style.css'],
  ['/%C3%BCber%20uns.html', 200, 'über uns.html'],
  ['/settings/deep', 200, 'index.html'],
  ['/gone.png', 404, ''],
])('a site answers %s as a web server does', async (address, status, expected) => {
  const { get } = openSite(['index.html', 'about/index.html', 'css/style.css', 'über uns.html'])
  const { headers, text, ...answer } = await get(address)
  expect([answer.status, headers['Location'] ?? text]).toEqual([status, expected])
})

test('the address with the key leads to that which the page would have on a server', async () => {
  const { bundle, get } = openSite(['about/index.html', 'index.html'])
  const root = (key: string) => `/application-preview/${bundle.sessionId}/${key}/site/about/index.html`
  expect(await get(root(bundle.capabilityKey))).toMatchObject({ status: 302, headers: { Location: '/about/' } })
  // With another key the address is looked up like any file of the site, and its .html ending
  // rules out the fallback.
  expect(await get(root('b'.repeat(64)))).toMatchObject({ status: 404 })
})

test('made-up addresses of an application lead to the page that it names', async () => {
  // The fallback differs from the entrypoint, so the answer proves that the routing was followed.
  const { get } = openSite(['index.html', 'app.html'], { routing: { mode: 'spa', fallback: 'app.html' } })
  expect(await get('/settings')).toMatchObject({ text: 'app.html' })
})

test('films come in pieces, and are read once', async () => {
  const { get, asked, site, reply } = openSite(['film.mp4'])
  const first = site.answer({ url: 'https://site.invalid/film.mp4', range: 'bytes=0-3' })
  const second = site.answer({ url: 'https://site.invalid/film.mp4', range: 'bytes=4-' })
  // The second range arrives while the first still waits, and shares its read.
  expect(asked).toHaveLength(1)
  reply(asked.pop()!)
  const texts = (await Promise.all([first, second])).map(({ bytes }) => new TextDecoder().decode(bytes))
  expect(texts).toEqual(['film', '.mp4'])
  // The name is 8 bytes long: 2-3 lies within it, while a range from 9 starts past its end.
  const { status, headers } = await get('/film.mp4', 'bytes=2-3')
  expect([status, headers['Content-Range']]).toEqual([206, 'bytes 2-3/8'])
  expect(await get('/film.mp4', 'bytes=9-')).toMatchObject({ status: 416 })
})

test('a page with many files asks for a few at a time, and again for what has failed', async () => {
  const { asked, get, reply, site } = openSite(Array.from({ length: 100 }, (_, at) => `${at}.css`))
  const answers = Array.from({ length: 100 }, (_, at) =>
    site.answer({ url: `https://site.invalid/${at}.css`, range: null }),
  )
  const { requestId, sessionId } = asked.shift()!
  site.take({ requestId, sessionId, status: 503 })
  for (let answered = 1; answered < 100; answered++) {
    // The next request follows only after an answer has freed a turn, which takes a moment, hence
    // the polling. The site lets six wait at once, below the ten allowed here.
    await expect.poll(() => asked.length).toBeGreaterThan(0)
    expect(asked.length).toBeLessThan(10)
    reply(asked.shift()!)
  }
  expect((await Promise.all(answers)).map(({ status }) => status)).toEqual([503, ...Array(99).fill(200)])
  // The 503 was not kept, so the same file is asked for anew and now succeeds.
  expect(await get('/0.css')).toMatchObject({ status: 200, headers: { 'Content-Type': 'text/css; charset=utf-8' } })
})
