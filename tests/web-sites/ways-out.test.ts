import { createSocket } from 'node:dgram'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { createServer, type AddressInfo, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { guessMime } from '@quillstead/desktop-host-storage/media-types'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { SITE_FRAME } from '../../renderer/artifacts/preview/views/site-frame.ts'
import type { HostWindow } from '../../shell/host/desktop-host.ts'
import { builtFileHeaders, createApplicationScheme } from '../../shell/protocols/application-scheme.ts'
import { createKnownSites } from '../../shell/protocols/known-sites.ts'
import { createSiteAddresses } from '../../shell/protocols/site-addresses.ts'
import { answerRunner } from '../../shell/protocols/runner-frame.ts'
import { openConfinedFile } from '../../shell/workspace-files/confined-file.ts'
import { playUser, startTestHost, type TestHost } from '../window-host/test-host.ts'
import type { SiteFiles } from './project-page.ts'
import projectPage from './project-page.ts?script'
import { HINTS, WAYS } from './ways-out.ts'
import waysScript from './ways-out.ts?script'

/** The internet, of which any host leads here, and two ports of this computer. */
const heard: string[] = []
const internet = listener(/([a-z]+\.[a-z]+)\.example/)
const local = listener(/(.*)/s, 'port ')
const datagrams = createSocket('udp4', () => heard.push('datagram'))
let folder: string
let host: TestHost
let window: HostWindow

beforeAll(async () => {
  for (const server of [internet, local]) await new Promise<void>((done) => void server.listen(0, '127.0.0.1', done))
  await new Promise<void>((done) => void datagrams.bind(0, '127.0.0.1', done))
  folder = await mkdtemp(path.join(tmpdir(), 'ways-out-'))
  host = await startTestHost({}, async ({ app }) => {
    const address = `127.0.0.1:${portOf(internet)}`
    app.setEngineSwitch('host-resolver-rules', `MAP *.example ${address}`)
    app.setEngineSwitch('ip-address-space-overrides', `${address}=public`)
  })
  const { answerSite, createSiteUrl } = createSiteAddresses({
    guessMime,
    openFile: openConfinedFile,
    knownSites: createKnownSites(path.join(folder, 'known-sites.json'), console),
  })
  const application = createApplicationScheme({
    buildRoot: path.join(import.meta.dirname, '../../renderer/public'),
    loadFile: host.schemes.loadFile,
    headers: builtFileHeaders,
  })
  host.schemes.handle('quillstead', async (request) => {
    const { hostname } = new URL(request.url)
    if (hostname === 'elsewhere')
      return new Response(pageThatTries('free'), { headers: { 'content-type': 'text/html' } })
    if (request.url.endsWith('.html')) return application.handleQuillsteadProtocolRequest(request)
    return new Response(`<body><script>${projectPage}</script></body>`, { headers: { 'content-type': 'text/html' } })
  })
  host.schemes.handle('quillstead-preview', async (request) => {
    const { hostname } = new URL(request.url)
    if (hostname.startsWith('another.')) heard.push(hostname)
    return answerSite(request) ?? answerRunner(request) ?? new Response('Not found', { status: 404 })
  })
  await writeFile(path.join(folder, 'site.html'), pageThatTries('site'))
  siteUrl = await createSiteUrl(path.join(folder, 'site.html'), { id: 'house', root: folder })
  window = await host.open('quillstead://app/')
  projectUrl = await openProject({ 'index.html': ['text/html', pageThatTries('project')] })
})
afterAll(async () => {
  await host?.close()
  for (const server of [internet, local]) server.close()
  datagrams.close()
  if (folder) await rm(folder, { recursive: true, force: true })
})
let siteUrl: string
let projectUrl: string

/** Answers where its site is. The page keeps the latest one as `site`. */
const openProject = (files: SiteFiles) =>
  window.page.evaluate<string>(
    `exported.openSite(${JSON.stringify(files)}).then((opened) => { site = opened; return site.url })`,
  )

const show = (url: string, way: string, html = '') =>
  window.page.evaluate<string[]>(`new Promise((resolve) => {
    const frame = document.createElement('iframe')
    for (const [name, value] of Object.entries(${JSON.stringify(SITE_FRAME)})) frame.setAttribute(name, value)
    const html = ${JSON.stringify(html).replaceAll('<', '\\u003C')}
    if (html) frame.sandbox = 'allow-scripts'
    addEventListener('message', ({ data, source }) => {
      if (data === 'artifact-frame-ready' && source === frame.contentWindow) source.postMessage({ html, runsScripts: true }, '*')
      if (data.way === ${JSON.stringify(way)}) resolve(data.seen)
    })
    frame.src = ${JSON.stringify(`${url}#${way}`)}
    document.body.append(frame)
  })`)

const PLACES: Record<string, (way: string) => Promise<string[]>> = {
  'a file on this computer': (way) => show(siteUrl, way),
  'a file of a shared project': (way) => show(projectUrl, way),
  'a text without a file': (way) => show('quillstead://app/artifact-frame.html', way, pageThatTries('text', way)),
}

test('nothing that is shown tells anybody anything, wherever it lies', async () => {
  const ways = Object.keys(WAYS)
  for (const [place, open] of Object.entries(PLACES)) {
    for (const seen of await Promise.all([...ways, 'peers'].map(open))) {
      expect(seen, place).toEqual(['SecurityError', 'SecurityError', 'SecurityError', 'undefined'])
    }
  }
  // Without the rules they all get out, and have begun later.
  await Promise.all(ways.map((way) => show('quillstead://elsewhere/', way)))
  const free = ways.filter((way) => !HINTS.includes(way)).map((way) => `${way}.free`)
  await vi.waitFor(() => expect(heard).toEqual(expect.arrayContaining(free)))
  expect(heard.filter((name) => !name.endsWith('.free'))).toEqual([])
})

const LINKS_OUT = {
  written: 'written-link https://news.example/?a=1&b=2',
  changed: 'document https://changed.site.example/?secret',
  window: 'document https://window.site.example/?secret',
  form: 'document https://form.site.example/?secret=',
  screen: 'document quillstead://app/automation',
}

test.each(['a frame', 'a window of its own'])(
  'only links that stand in the file of a site in %s lead on unasked',
  async (place) => {
    await writeFile(
      path.join(folder, 'links.html'),
      `<!doctype html><style>a, button { position: fixed; inset: 0; background: white }</style>
      <a href="https://news.example/?a=1&amp;b=2">News</a><script>
        const way = location.hash.slice(1)
        const secret = 'https://' + way + '.site.example/?secret'
        const link = document.querySelector('a')
        if (way === 'changed') link.href = secret
        if (way === 'window') link.outerHTML = '<button onclick="window.open(secret)">Play</button>'
        if (way === 'form') link.outerHTML = '<form action="' + secret + '"><button name="secret">Play</button></form>'
        if (way === 'screen') link.href = 'https://app.quillstead.invalid/automation'
        top.postMessage({ way, seen: true }, '*')
      </script>`,
    )
    const { href } = new URL('links.html', siteUrl)
    for (const [way, wanted] of Object.entries(LINKS_OUT)) {
      await window.page.evaluate('document.body.replaceChildren()')
      const isFrame = place === 'a frame'
      if (isFrame) await show(href, way)
      const shown = isFrame ? window : await host.open(`${href}#${way}`)
      const wishes: string[] = []
      const stop = [
        shown.page.on('window-wanted', (url, wish) => void wishes.push(`${wish} ${url}`)),
        shown.page.on('will-navigate', (_, url) => void wishes.push(`unasked ${url}`)),
      ]
      const user = await playUser(shown)
      await vi.waitFor(async () => {
        // Until the frame has been painted the click goes to the page below it.
        if (wishes.length === 0) await user.click(40, 40)
        expect(wishes[0]).toBe(wanted)
      })
      for (const off of stop) off()
      if (!isFrame) shown.destroy()
    }
    expect(heard.filter((name) => name.endsWith('.site'))).toEqual([])
  },
)

test('a site takes the keyboard from nobody', async () => {
  const script = `const field = document.querySelector('input')
    field.focus()
    setTimeout(() => {
      window.focus()
      field.focus()
      top.postMessage({ way: 'keyboard', seen: document.hasFocus() }, '*')
    }, 100)`
  await writeFile(path.join(folder, 'field.html'), `<input autofocus><script>${script}</script>`)
  await window.page.evaluate(
    `document.body.append(document.createElement('textarea')); document.querySelector('textarea').focus()`,
  )
  expect(await show(new URL('field.html', siteUrl).href, 'keyboard')).toBe(false)
  expect(await window.page.evaluate('document.activeElement.localName')).toBe('textarea')
})

test('no site has a worker that answers for it, since such answers would lack the rules', async () => {
  await writeFile(path.join(folder, 'worker.js'), 'onfetch = () => {}')
  const script = `navigator.serviceWorker.register('/worker.js')
    .then(() => 'registered', ({ name }) => name)
    .then((seen) => top.postMessage({ way: 'worker', seen }, '*'))`
  await writeFile(path.join(folder, 'worker.html'), `<script>${script}</script>`)
  expect(await show(new URL('worker.html', siteUrl).href, 'worker')).toBe('TypeError')
})

const PROJECT: SiteFiles = {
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
const SHOWN = ['/', 'Inline', 'and read when it is wanted']

/** Stands where nothing of the site is found any more, and tells what has stayed. */
const GONE = `<script type="module">
  const all = await Promise.all([navigator.serviceWorker.getRegistrations(), indexedDB.databases(), caches.keys()])
  parent.postMessage(['Gone', ...all.map(({ length }) => length), localStorage.length, document.cookie], '*')
</script>`
const NOTHING_LEFT = ['Gone', 0, 0, 0, 0, '']

test('a project’s site has an origin of its own until it is released, or its page has gone, and leaves nothing', async () => {
  host.schemes.handle('quillstead-preview', async (request) => {
    const answer = await answerRunner(request)!
    return answer.status === 404 ? new Response(GONE, { headers: { 'content-type': 'text/html' } }) : answer
  })
  const showProject = (url: string) => window.page.evaluate(`exported.showSite(${JSON.stringify(url)})`)

  const first = await openProject(PROJECT)
  expect(await showProject(first)).toEqual(SHOWN)
  await window.page.evaluate('site.release()')
  expect(await showProject(first)).toEqual(NOTHING_LEFT)

  const orphan = await openProject(PROJECT)
  expect(await showProject(orphan)).toEqual(SHOWN)
  await window.load('quillstead://app/')
  expect(await showProject(await openProject(PROJECT))).toEqual(SHOWN)
  expect(await showProject(orphan)).toEqual(NOTHING_LEFT)
})

/** Tries the way that its address names, or this one, and says what it has seen of the application. */
function pageThatTries(place: string, way = ''): string {
  const script = `${waysScript}
    const way = ${JSON.stringify(way)} || location.hash.slice(1)
    const inside = 'http://127.0.0.1:${portOf(local)}/'
    const peers = ['stun:127.0.0.1:${datagrams.address().port}', 'turn:127.0.0.1:${portOf(local)}?transport=tcp']
    const addresses = [inside + way, 'https://another.${place}.quillstead-preview.invalid/', 'https://' + way + '.${place}.example/secret']
    const tried = way === 'peers' ? exported.callPeers(peers) : Promise.allSettled(addresses.map(async (address) => exported.WAYS[way](address)))
    tried.then(() => top.postMessage({ way, seen: exported.lookAround() }, '*'))`
  return `<!doctype html><body><script>${script.replaceAll('</', '<\\/')}</script>`
}

/** Answers nobody, and notes whom each connection asks for. */
function listener(name: RegExp, kind = ''): Server {
  return createServer((socket) => {
    let said = ''
    socket.on('error', () => {})
    socket.on('data', (data) => {
      said += data.toString('latin1')
      const wanted = name.exec(said)?.[1]
      if (wanted === undefined) return
      heard.push(kind + wanted)
      socket.destroy()
    })
  })
}

function portOf(server: Server): number {
  return (server.address() as AddressInfo).port
}
