/*
 * Plays a website and a private server on one computer and checks which requests get from the
 * first to the second. Each test starts its website with `serve` first, because the port is
 * written into the switches of the engine that `useEngineWithSite` sets up, and starts the host
 * after that. A view then opens the site, page scripts run through DevTools, and the view's state
 * shows whether a load was refused. Loads that the page leads to are expected to fail with
 * `ERR_BLOCKED_BY_CLIENT`, while the same addresses open when `navigate` asks for them directly.
 */
import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Protocol } from 'devtools-protocol'
import { expect, onTestFinished, test, vi } from 'vitest'
import { findEngine } from '../../platform/window-host/engine-location.mjs'
import type { WebView } from '../../shell/host/desktop-host.ts'
import { startTestHost } from './test-host.ts'

type History = Protocol.Page.GetNavigationHistoryResponse

/** Answers the port. */
async function serve(answer: RequestListener): Promise<number> {
  const server = createServer(answer).on('upgrade', (request, socket) => {
    answer(request, { writeHead: () => ({ end: () => socket.destroy() }) } as never)
  })
  // Port 0 lets the system pick a free port, and the address keeps the server on the loopback
  // interface.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  // `close` alone only stops new connections; those the engine keeps open have to be ended as
  // well.
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })
  return (server.address() as AddressInfo).port
}

/** An engine for which this port of our own computer is a website on the open internet. */
async function useEngineWithSite(port: number): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'engine-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  const program = join(folder, 'engine')
  const switches = [
    `--ip-address-space-overrides=127.0.0.1:${port}=public`,
    '"--host-resolver-rules=MAP *.example 127.0.0.1"',
    // Only secure pages could ask the user for leave.
    `--unsafely-treat-insecure-origin-as-secure=http://site.example:${port}`,
  ]
  // Only a process with `website-engine` somewhere in its arguments gets the switches, appended
  // after its own; any other start passes through unchanged.
  const isForWebsites = `case "$*" in *website-engine*) set -- "$@" ${switches.join(' ')} ;; esac`
  // `exec` puts the engine in the place of the shell, so whoever started the script holds the
  // engine's own process.
  await writeFile(program, `#!/bin/sh\n${isForWebsites}\nexec "${findEngine()}" "$@"\n`)
  // A newly written file is not executable, and this one has to be started as a program.
  await chmod(program, 0o755)
  // Has to come before the host starts, as it does in each test here.
  vi.stubEnv('QUILLSTEAD_ENGINE', program)
  onTestFinished(() => void vi.unstubAllEnvs())
}

test('a website reaches nothing on this computer, and the user still does', async () => {
  // Notes each path that reaches the private server. It must still be empty after all that the
  // website tries, and fills only once the user goes there.
  const asked: string[] = []
  // The answer lets any origin read it, so the usual cross-origin rules are not what keeps the
  // page out.
  const own = `http://127.0.0.1:${await serve(({ url }, response) => {
    asked.push(url!)
    response
      .writeHead(200, { 'access-control-allow-origin': '*', 'content-type': 'text/html' })
      .end('<title>Own</title>')
  })}`
  // Two ways lead from the site to the private server without a script: the redirect at `/away`,
  // and the icon that each other page names.
  const port = await serve(({ url }, response) => {
    if (url === '/away') response.writeHead(302, { location: `${own}/away`, 'access-control-allow-origin': '*' }).end()
    else
      response
        .writeHead(200, { 'content-type': 'text/html' })
        .end(`<title>Site</title><link rel=icon href=${own}/icon>`)
  })
  const site = `http://site.example:${port}/`
  await useEngineWithSite(port)
  const host = await startTestHost({ '/': '<title>App</title>' })
  onTestFinished(host.close)
  const view = await host.views.open({ privateProfile: null, downloads: '' })
  // Waits for a finished load as well as the given fields, so a state from the middle of a
  // navigation does not pass.
  const until = (state: object) => vi.waitFor(() => expect(view.state()).toMatchObject({ loading: false, ...state }))
  const inSite = (expression: string) => view.devtools('Runtime.evaluate', { expression, awaitPromise: true })

  await view.navigate(site)
  await until({ title: 'Site' })
  // Eight ways to reach the private server, some direct and some through the redirect. `ended`
  // resolves on whichever event comes first, so a failure ends a try just as a success does, and
  // `allSettled` waits for them all. The 8 only proves that every try came to an end; that none
  // got through is shown by `asked` further down.
  const tries = await inSite(`(async () => {
    const ended = (thing, ...events) => new Promise((resolve) => {
      for (const event of events) thing.addEventListener(event, () => resolve(event))
    })
    const element = (name, fields) => {
      const made = Object.assign(document.createElement(name), fields)
      const end = ended(made, 'load', 'error')
      document.body.append(made)
      return end
    }
    const work = 'fetch("${own}/worker", { mode: "no-cors" }).catch(() => {}).then(() => postMessage(0))'
    const all = await Promise.allSettled([
      fetch('${own}/fetch', { mode: 'no-cors', method: 'POST' }),
      fetch('/away', { mode: 'no-cors' }),
      ended(new WebSocket('${own.replace('http', 'ws')}/socket'), 'open', 'error'),
      ended(new Worker(URL.createObjectURL(new Blob([work]))), 'message'),
      element('img', { src: '${own}/picture' }),
      element('script', { src: '/away' }),
      element('iframe', { src: '${own}/frame' }),
      element('iframe', { src: '/away' }),
    ])
    return all.length
  })()`)
  expect(tries).toMatchObject({ result: { value: 8 } })
  expect(await inSite('typeof __QUILLSTEAD_DESKTOP__')).toMatchObject({ result: { value: 'undefined' } })

  const refused = { error: { code: 'ERR_BLOCKED_BY_CLIENT' } }
  // What was refused stays refused in the history, which has it a moment later.
  const arrivedAt = (url: string) =>
    vi.waitFor(async () => {
      const { currentIndex, entries } = await view.devtools<History>('Page.getNavigationHistory')
      expect(entries[currentIndex]!.url).toBe(url)
    })
  // The page itself leads here, by script. `void` keeps the assigned location from becoming the
  // result of the evaluation.
  await inSite(`void (location = '${own}/led')`)
  await until({ url: `${own}/led`, ...refused })
  await arrivedAt(`${own}/led`)
  // The user asks for the site, but its redirect chooses the private server, so this is refused
  // like a step of the page's own.
  await view.navigate(`${site}away`)
  await until({ url: `${own}/away`, ...refused })
  await arrivedAt(`${own}/away`)
  // The last three history entries are now the site, `/led` and `/away`. The steps go back from
  // `/away` to `/led` and to the site, then forward over both again, so a refused address gets no
  // second chance through the history.
  for (const [step, url] of [
    [-1, `${own}/led`],
    [-1, site],
    [1, `${own}/led`],
    [1, `${own}/away`],
  ] as const) {
    await view.go(step)
    await until(url === site ? { url, error: null } : { url, ...refused })
    await arrivedAt(url)
  }
  await view.navigate(site)
  await until({ title: 'Site' })
  // Listens before the page calls `open`, or the event could pass unheard. The user gesture keeps
  // the engine from treating the window as an unwanted popup.
  const opened = new Promise<WebView>((resolve) => void view.on('new-window', resolve))
  await view.devtools('Runtime.evaluate', { expression: `void open('${own}/opened')`, userGesture: true })
  const tab = await opened
  await vi.waitFor(() => expect(tab.state()).toMatchObject({ url: `${own}/opened`, loading: false, ...refused }))
  await tab.close()
  // Everything up to here was led by the website, and not one request arrived.
  expect(asked).toEqual([])

  // One gives way to the next, wherever it has got to by then.
  for (const pause of [0, 1, 5, 20]) {
    await view.navigate(site)
    await until({ title: 'Site' })
    const first = view.navigate(`${own}/wanted`)
    await new Promise((resolve) => setTimeout(resolve, pause))
    await Promise.all([first, view.navigate(`${own}/wanted`)])
    await until({ title: 'Own', url: `${own}/wanted`, error: null })
  }
  // The site becomes the newest entry, so one step back leads to `/wanted`, which the user had
  // opened and which therefore loads again.
  await view.navigate(site)
  await until({ title: 'Site' })
  await view.go(-1)
  await until({ title: 'Own', url: `${own}/wanted` })
  // Repeated loads make the number of requests uncertain, so only the presence of the path is
  // checked.
  expect(asked).toContain('/wanted')
})

test('no frame of a website, wherever it comes from, has connections between browsers', async () => {
  // Reports to the top page the type of `RTCPeerConnection` in the given window, which is
  // `undefined` where it does not exist.
  const tell = (world = 'self') => `<script>top.postMessage(typeof ${world}.RTCPeerConnection, '*')</script>`
  const port = await serve(({ url }, response) => {
    // Four reports are due: from the page itself, from the blank frame whose window the page
    // inspects, from the `srcdoc` frame and from the frame of another origin. `push` returns the
    // new length, so the promise resolves with the fourth. All should be equal, so their order
    // does not matter.
    const frames = `<script>heard = new Promise((resolve) => {
        const kinds = []
        onmessage = ({ data }) => kinds.push(data) === 4 && resolve(kinds.join())
      })</script>
      <iframe id="blank"></iframe>${tell('blank.contentWindow')}
      <iframe srcdoc="${tell()}"></iframe><iframe src="http://127.0.0.1:${port}/frame"></iframe>`
    response.writeHead(200, { 'content-type': 'text/html' }).end(url === '/' ? frames + tell() : tell())
  })
  await useEngineWithSite(port)
  const host = await startTestHost({ '/': '<title>App</title>' })
  onTestFinished(host.close)
  const view = await host.views.open({ privateProfile: null, downloads: '' })
  await view.navigate(`http://site.example:${port}/`)
  // Evaluating too early finds no `heard` or an unfinished page, so the question is repeated until
  // the four answers are there.
  await vi.waitFor(async () => {
    const heard = await view.devtools('Runtime.evaluate', { expression: 'heard', awaitPromise: true })
    expect(heard).toMatchObject({ result: { value: 'undefined,undefined,undefined,undefined' } })
  })
})

test('a name that leads inside for the engine alone is refused, and a server that restarts is not', async () => {
  const port = await serve((_, response) => {
    response.writeHead(200, { 'content-type': 'text/html' }).end('<title>Site</title>')
  })
  await useEngineWithSite(port)
  const host = await startTestHost({ '/': '<title>App</title>' })
  onTestFinished(host.close)
  const view = await host.views.open({ privateProfile: null, downloads: '' })
  const until = (state: object) => vi.waitFor(() => expect(view.state()).toMatchObject({ loading: false, ...state }))
  // Made without `serve`, because this server is closed and opened again on the same port during
  // the test.
  const own = createServer((_, response) => {
    response.writeHead(200, { 'content-type': 'text/html' }).end('<title>Own</title>Secret')
  })
  const listen = (at: number) => new Promise<void>((resolve) => own.listen(at, '127.0.0.1', resolve))
  await listen(0)
  const { port: ownPort } = own.address() as AddressInfo
  onTestFinished(() => {
    own.close()
    own.closeAllConnections()
  })

  await view.navigate(`http://site.example:${port}/`)
  await until({ title: 'Site' })
  // Only the engine's resolver rule knows this name. Outside the engine nothing in the test tells
  // that it leads to this computer.
  await view.devtools('Runtime.evaluate', { expression: `void (location = 'http://router.example:${ownPort}/')` })
  await until({ url: `http://router.example:${ownPort}/`, error: { code: 'ERR_BLOCKED_BY_CLIENT' } })
  // The address in the state alone would not show whether the content came through, so the
  // document is searched for it. A document without a root counts as not containing it.
  const text = await view.devtools('Runtime.evaluate', {
    expression: 'String(document.documentElement?.textContent).includes("Secret")',
  })
  expect(text).toMatchObject({ result: { value: false } })
  // The same address opens once the user asks for it.
  await view.navigate(`http://router.example:${ownPort}/`)
  await until({ title: 'Own', error: null })

  // `close` calls back only after the last connection has ended, so the open ones are cut right
  // after it.
  await new Promise((resolve) => {
    own.close(resolve)
    own.closeAllConnections()
  })
  // A server that is down must show up as an ordinary refused connection and not as a blocked one.
  await view.navigate(`http://127.0.0.1:${ownPort}/`)
  await until({ error: { code: 'ERR_CONNECTION_REFUSED' } })
  await listen(ownPort)
  // As the engine does by itself after a while. Its error page may not stand yet.
  await vi.waitFor(() => view.devtools('Page.reload'))
  // The reload came from the engine and not from `navigate`, yet the page loads, since the user
  // had asked for this address.
  await until({ title: 'Own', error: null })
})
