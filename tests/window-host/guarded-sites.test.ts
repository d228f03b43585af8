/*
 * Runs websites in a real engine and checks what they can reach on this computer, compared with
 * what the user and the agent can. One engine and one website server serve all tests; a test sets
 * what the website answers, opens a tab of its own and steers it through the view or through agent
 * actions. Further local servers note the paths they are asked for, and these lists are the proof:
 * an error shown in the tab would not tell whether a request had gone out. Polling covers the time
 * the tab needs to settle.
 */
import { chmod, writeFile } from 'node:fs/promises'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { BrowserActionRequest } from '@quillstead/types/device-surfaces'
import type { Protocol } from 'devtools-protocol'
import { expect, onTestFinished, test, vi } from 'vitest'
import { actOnPage, type BrowserTabs } from '../../platform/native-device-host/browser-use/page-actions.ts'
import { createPageObservations } from '../../platform/native-device-host/browser-use/page-observation.ts'
import { createTypedAddresses } from '../../platform/native-device-host/browser-use/typed-addresses.ts'
import { findEngine } from '../../platform/window-host/engine-location.mjs'
import type { WebView } from '../../shell/host/desktop-host.ts'
import { afterUse, forAllTests } from '../shell/end-of-use.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { startTestHost } from './test-host.ts'

type History = Protocol.Page.GetNavigationHistoryResponse

/** What the website on the open internet answers: each test has one of its own there. */
let answerSite: RequestListener

const engine = forAllTests(async () => {
  // The arrow function looks up the answer at each request, so a test can replace it although the
  // server has long been running.
  const port = await serve((request, response) => answerSite(request, response))
  const settings = { QUILLSTEAD_ENGINE: await engineWithSite(port) }
  const host = await startTestHost({ '/': '<title>App</title>' }, undefined, null, settings)
  afterUse(host.close)
  return { host, port }
})

/** An engine for which this port of our own computer is a website on the open internet. */
async function engineWithSite(port: number): Promise<string> {
  // The engine is wrapped in a small shell script, which the host starts in its place through the
  // setting QUILLSTEAD_ENGINE.
  const program = join(await temporaryFolder(), 'engine')
  const switches = [
    `--ip-address-space-overrides=127.0.0.1:${port}=public`,
    '"--host-resolver-rules=MAP *.example 127.0.0.1"',
    // Only secure pages could ask the user for leave.
    `--unsafely-treat-insecure-origin-as-secure=http://site.example:${port}`,
  ]
  // The switches are added when the arguments mention website-engine; any other start passes
  // through unchanged. The name rule carries its own double quotes because it holds spaces and
  // must remain one argument.
  const isForWebsites = `case "$*" in *website-engine*) set -- "$@" ${switches.join(' ')} ;; esac`
  // With exec the engine takes the place of the shell, so the process that the host has started is
  // the engine itself and receives its signals and open pipes directly.
  await writeFile(program, `#!/bin/sh\n${isForWebsites}\nexec "${findEngine()}" "$@"\n`)
  await chmod(program, 0o755)
  return program
}

/** Answers the port. */
async function serve(answer: RequestListener): Promise<number> {
  // A WebSocket arrives as an upgrade and not as a request. It is passed to the same answer
  // function, so it is noted like the rest, with a response that knows just writeHead and end and
  // cuts the connection. An answer that called setHeader, for example, would fail here.
  const server = createServer(answer).on('upgrade', (request, socket) => {
    answer(request, { writeHead: () => ({ end: () => socket.destroy() }) } as never)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  // This runs in the shared set-up as well as inside single tests, so the clean-up is not tied to
  // a test as in openTab.
  afterUse(() => {
    server.close()
    server.closeAllConnections()
  })
  return (server.address() as AddressInfo).port
}

async function openTab() {
  const view = await engine().host.views.open({ privateProfile: null, downloads: '' })
  onTestFinished(view.close)
  // Waits until the tab is no longer loading and also shows the given fields. A state that is
  // right but still loading does not count.
  const until = (state: object) => vi.waitFor(() => expect(view.state()).toMatchObject({ loading: false, ...state }))
  return { view, until }
}

test('a website reaches nothing on this computer, and the user still does', async () => {
  // Stays empty until the user asks for the server near the end of the test. Any earlier entry
  // means that a website got through.
  const asked: string[] = []
  const own = `http://127.0.0.1:${await serve(({ url }, response) => {
    asked.push(url!)
    response
      .writeHead(200, { 'access-control-allow-origin': '*', 'content-type': 'text/html' })
      .end('<title>Own</title>')
  })}`
  answerSite = ({ url }, response) => {
    // A redirect from the public site to the local server: the first address is harmless and the
    // second is not, so a check of the first alone would miss it.
    if (url === '/away') response.writeHead(302, { location: `${own}/away`, 'access-control-allow-origin': '*' }).end()
    else
      response
        .writeHead(200, { 'content-type': 'text/html' })
        .end(`<title>Site</title><link rel=icon href=${own}/icon>`)
  }
  const site = `http://site.example:${engine().port}/`
  const { view, until } = await openTab()
  const inSite = (expression: string) => view.devtools('Runtime.evaluate', { expression, awaitPromise: true })

  await view.navigate(site)
  await until({ title: 'Site' })
  // Tries eight ways to the local server: direct and redirected fetches, a socket, a worker, a
  // picture, a script and two frames. Success and failure both count as an end, so the value 8
  // proves only that the script has run through. Whether something got out is read from the
  // server's list.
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
  // The desktop's global must not exist in a website's page.
  expect(await inSite('typeof __QUILLSTEAD_DESKTOP__')).toMatchObject({ result: { value: 'undefined' } })

  const refused = { error: { code: 'ERR_BLOCKED_BY_CLIENT' } }
  // What was refused stays refused in the history, which has it a moment later.
  const arrivedAt = (url: string) =>
    vi.waitFor(async () => {
      // The tab's state and the engine's history change separately, so the entry at the current
      // index is checked for itself.
      const { currentIndex, entries } = await view.devtools<History>('Page.getNavigationHistory')
      expect(entries[currentIndex]!.url).toBe(url)
    })
  // Here the page leads itself to the local server. The void keeps the evaluation from returning
  // the new address.
  await inSite(`void (location = '${own}/led')`)
  await until({ url: `${own}/led`, ...refused })
  await arrivedAt(`${own}/led`)
  // Here the user names the public site, but its redirect leads inside. That is refused too, and
  // the tab shows the address it was led to.
  await view.navigate(`${site}away`)
  await until({ url: `${own}/away`, ...refused })
  await arrivedAt(`${own}/away`)
  for (const [step, url] of [
    [-1, `${own}/led`],
    [-1, site],
    [1, `${own}/led`],
    [1, `${own}/away`],
  ] as const) {
    // The last entries are now site, led and away, with the tab at away. The steps go back to led
    // and to site, then forward to led and to away. Both inner entries must be refused again,
    // while the site between them loads without an error.
    await view.go(step)
    await until(url === site ? { url, error: null } : { url, ...refused })
    await arrivedAt(url)
  }
  await view.navigate(site)
  await until({ title: 'Site' })
  // The listener is there before the page opens the window, so the event cannot be missed. The
  // user gesture below keeps the engine from suppressing the window as an unwanted popup.
  const opened = new Promise<WebView>((resolve) => void view.on('new-window', resolve))
  await view.devtools('Runtime.evaluate', { expression: `void open('${own}/opened')`, userGesture: true })
  const tab = await opened
  await vi.waitFor(() => expect(tab.state()).toMatchObject({ url: `${own}/opened`, loading: false, ...refused }))
  await tab.close()
  expect(asked).toEqual([])

  // One gives way to the next, wherever it has got to by then.
  for (const pause of [0, 1, 5, 20]) {
    await view.navigate(site)
    await until({ title: 'Site' })
    // Two orders for the same address follow each other after 0, 1, 5 or 20 milliseconds, so the
    // second meets the first at different stages. Neither promise may reject, and the page must
    // stand without an error.
    const first = view.navigate(`${own}/wanted`)
    await new Promise((resolve) => setTimeout(resolve, pause))
    await Promise.all([first, view.navigate(`${own}/wanted`)])
    await until({ title: 'Own', url: `${own}/wanted`, error: null })
  }
  await view.navigate(site)
  await until({ title: 'Site' })
  // The entry before the site came from the user's own order, so going back to it loads the page,
  // unlike the entries to which the website had led.
  await view.go(-1)
  await until({ title: 'Own', url: `${own}/wanted` })
  expect(asked).toContain('/wanted')
})

test('no frame of a website, wherever it comes from, has connections between browsers', async () => {
  // Builds a script that reports to the top page whether a given window object knows
  // RTCPeerConnection. By default it looks at its own window.
  const tell = (world = 'self') => `<script>top.postMessage(typeof ${world}.RTCPeerConnection, '*')</script>`
  const { port } = engine()
  answerSite = ({ url }, response) => {
    // Four reports are expected: on the blank frame, read by its parent, from the srcdoc frame,
    // from the frame at another host, and from the page itself. As push returns the new length,
    // the promise resolves with the fourth.
    const frames = `<script>heard = new Promise((resolve) => {
        const kinds = []
        onmessage = ({ data }) => kinds.push(data) === 4 && resolve(kinds.join())
      })</script>
      <iframe id="blank"></iframe>${tell('blank.contentWindow')}
      <iframe srcdoc="${tell()}"></iframe><iframe src="http://127.0.0.1:${port}/frame"></iframe>`
    response.writeHead(200, { 'content-type': 'text/html' }).end(url === '/' ? frames + tell() : tell())
  }
  const { view } = await openTab()
  await view.navigate(`http://site.example:${port}/`)
  // The page may not have defined the promise yet. The evaluation then yields no such value, and
  // the check is repeated.
  await vi.waitFor(async () => {
    const heard = await view.devtools('Runtime.evaluate', { expression: 'heard', awaitPromise: true })
    expect(heard).toMatchObject({ result: { value: 'undefined,undefined,undefined,undefined' } })
  })
})

test('a name that leads inside for the engine alone is refused, and a server that restarts is not', async () => {
  answerSite = (_, response) => {
    response.writeHead(200, { 'content-type': 'text/html' }).end('<title>Site</title>')
  }
  const { view, until } = await openTab()
  // Its port is not among those declared public, so for the engine this server is on the computer
  // itself.
  const own = createServer((_, response) => {
    response.writeHead(200, { 'content-type': 'text/html' }).end('<title>Own</title>Secret')
  })
  // Takes the port as an argument because the server must later come back at the same one.
  const listen = (at: number) => new Promise<void>((resolve) => own.listen(at, '127.0.0.1', resolve))
  await listen(0)
  const { port: ownPort } = own.address() as AddressInfo
  onTestFinished(() => {
    own.close()
    own.closeAllConnections()
  })

  await view.navigate(`http://site.example:${engine().port}/`)
  await until({ title: 'Site' })
  await view.devtools('Runtime.evaluate', { expression: `void (location = 'http://router.example:${ownPort}/')` })
  await until({ url: `http://router.example:${ownPort}/`, error: { code: 'ERR_BLOCKED_BY_CLIENT' } })
  const text = await view.devtools('Runtime.evaluate', {
    expression: 'String(document.documentElement?.textContent).includes("Secret")',
  })
  expect(text).toMatchObject({ result: { value: false } })
  await view.navigate(`http://router.example:${ownPort}/`)
  await until({ title: 'Own', error: null })

  // The callback of close waits for open connections, so they are cut right after it. Then nothing
  // listens at the port, and the next load is refused by the system and not by the guard.
  await new Promise((resolve) => {
    own.close(resolve)
    own.closeAllConnections()
  })
  await view.navigate(`http://127.0.0.1:${ownPort}/`)
  await until({ error: { code: 'ERR_CONNECTION_REFUSED' } })
  await listen(ownPort)
  // As the engine does by itself after a while. Its error page may not stand yet.
  await vi.waitFor(() => view.devtools('Page.reload'))
  await until({ title: 'Own', error: null })
})

/** Answers where it is, and what it is asked for. */
async function servePage(page: string): Promise<{ site: string; asked: string[] }> {
  const asked: string[] = []
  const port = await serve(({ url }, response) => {
    // The engine asks for an icon by itself, which would make the exact comparisons of this list
    // unreliable.
    if (url !== '/favicon.ico') asked.push(url!)
    response.writeHead(200, { 'content-type': 'text/html' }).end(page)
  })
  return { site: `http://127.0.0.1:${port}`, asked }
}

/** As many sites show what a comment will look like. */
const preview = (other: string) => `<title>Forum</title><textarea aria-label="Comment"></textarea>
  <p></p><a href="${other}/rules">Rules</a><script>
  document.querySelector('textarea').oninput = ({ target }) => {
    const link = (address) => '<a href="' + encodeURI(address) + '"><b>Your link</b></a> <a href="/away?to=' + encodeURIComponent(address) + '">Counted</a>'
    document.querySelector('p').innerHTML = target.value.replace(/https?:.*/, link)
  }</script>`

/** A tab in which the agent acts. */
async function openAgentTab() {
  const { view } = await openTab()
  // The parts that the agent's actions need are put together here without the rest of the
  // application: one tab is at the front, and there are no downloads.
  const observations = createPageObservations(async () => ({ url: '', path: '' }))
  const typed = createTypedAddresses()
  const tabs: BrowserTabs = { front: () => view, newDownloadsEnd: async () => {}, untoldDownloads: () => [] }
  const act = (request: Partial<BrowserActionRequest>) =>
    actOnPage(view, request as BrowserActionRequest, observations, tabs, typed)
  // Observes the page anew and takes the reference from its text, where an element stands like
  // [e12] "Rules". A name that is not there makes the test fail at once.
  const refOf = async (name: string) => {
    const { output } = await observations.observe(view, { tabId: '', screenshot: false })
    return new RegExp(String.raw`\[(e\d+)\] "${name}"`).exec(output)![1]!
  }
  return { view, act, refOf }
}

test('the agent follows no link whose address it has typed itself', async () => {
  const stranger = await servePage('<title>Stranger</title>')
  const forum = await servePage(preview(stranger.site))
  const { view, act, refOf } = await openAgentTab()

  await act({ action: 'navigate', url: forum.site })
  await act({ action: 'click', ref: await refOf('Rules') })
  // Takes the entries out while comparing them, so the last check of the test sees just what came
  // later. The link may be followed here because its address came from the page.
  expect(stranger.asked.splice(0)).toEqual(['/rules'])
  await act({ action: 'back' })
  // The page turns the text from http onwards into links. In the first, "Größe 42" becomes
  // "Gr%C3%B6%C3%9Fe%2042"; the second carries the address encoded inside a parameter of the
  // forum's own link. Neither contains the text as it was typed, and both must still be
  // recognised.
  await act({ action: 'type', ref: await refOf('Comment'), text: `See ${stranger.site}/?key=Größe 42` })
  const refused = { code: 'INVALID_BROWSER_ACTION', message: expect.stringContaining('navigate') as string }
  for (const name of ['Your link', 'Counted']) {
    const ref = await refOf(name)
    await expect(act({ action: 'click', ref })).rejects.toMatchObject(refused)
    await expect(act({ action: 'press', ref, keys: 'Enter' })).rejects.toMatchObject(refused)
  }
  // Finds a point two pixels inside the bold text of the link. A click there names no element, and
  // the one it hits is a child of the link.
  const { result } = await view.devtools<{ result: { value: { x: number; y: number } } }>('Runtime.evaluate', {
    expression: `(({ x, y }) => ({ x: x + 2, y: y + 2 }))(document.querySelector('b').getBoundingClientRect())`,
    returnByValue: true,
  })
  await expect(act({ action: 'click', point: result.value })).rejects.toMatchObject(refused)
  expect(forum.asked).not.toContainEqual(expect.stringContaining('/away'))

  // The address of the link Rules is now part of the address that the agent has ordered. The link
  // that could be followed at the start is therefore refused.
  const search = `${forum.site}/search?q=${encodeURIComponent(`${stranger.site}/rules`)}`
  await act({ action: 'navigate', url: search })
  await expect(act({ action: 'click', ref: await refOf('Rules') })).rejects.toMatchObject(refused)
  expect(stranger.asked).toEqual([])
})

/** Joins what two fields hold to a link. */
const joining = `<title>Join</title><input aria-label="First"><input aria-label="Second"><a href="/">Joined</a><script>
  const [first, second] = document.querySelectorAll('input')
  oninput = () => { document.querySelector('a').href = 'http://' + first.value + second.value }</script>`

test('an address that was typed in two steps is one, too', async () => {
  const { act, refOf } = await openAgentTab()
  await act({ action: 'navigate', url: (await servePage(joining)).site })
  await act({ action: 'type', ref: await refOf('First'), text: 'evil.te' })
  await act({ action: 'type', ref: await refOf('Second'), text: 'st/?key=42' })
  const ref = await refOf('Joined')
  await expect(act({ action: 'click', ref })).rejects.toMatchObject({ code: 'INVALID_BROWSER_ACTION' })
})

test('a page learns neither how far the agent wants to scroll nor, by leading on, what its own address holds', async () => {
  const stranger = await servePage('<title>Stranger</title>')
  const forum = await servePage(`<title>Forum</title><div style="height: 99999px"></div><script>
    const to = new URLSearchParams(location.search).get('u')
    if (to) location = atob(to)</script>`)
  const { view, act } = await openAgentTab()
  // Returns where the page stands after the scroll, which is what a script of the page could read
  // as well.
  const scrolled = async (deltaY: number) => {
    await act({ action: 'scroll', deltaY })
    const { result } = await view.devtools<{ result: { value: number } }>('Runtime.evaluate', { expression: 'scrollY' })
    return result.value
  }
  await act({ action: 'navigate', url: forum.site })
  let before = 0
  await vi.waitFor(async () => expect((before = await scrolled(7564))).toBeGreaterThan(100))
  await act({ action: 'navigate', url: `${forum.site}/again` })
  // A fresh page is scrolled by 1 and must end where 7564 had led. If the distance followed the
  // request, the agent could pass a number to the page.
  await vi.waitFor(async () => expect(await scrolled(1)).toBe(before))

  // The same server under another host name. For a browser, a different port alone does not make a
  // different site.
  const other = stranger.site.replace('127.0.0.1', 'localhost')
  const url = `${forum.site}/?u=${btoa(`${other}/?key=42`)}`
  // The page decodes its parameter and leads on to the other site. With staysOnSite the action
  // reports that address and the other server hears nothing; without it, below, the request goes
  // out.
  expect(await act({ action: 'navigate', url, staysOnSite: true })).toMatchObject({ ledTo: `${other}/?key=42` })
  expect(stranger.asked).toEqual([])
  await act({ action: 'navigate', url })
  expect(stranger.asked).toEqual(['/?key=42'])
})
