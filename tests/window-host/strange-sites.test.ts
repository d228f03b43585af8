/*
 * Drives tabs of a real, headless engine through sites that behave in unusual ways: frames from
 * other origins, sign-in, calls to other programs, endless redirects, copying, and links that open
 * new tabs. All tests share one host and one local server, which is reached under two names and so
 * counts as two sites. A script named `xclip` stands first on the host's PATH and records what
 * reaches the system's clipboard. Each test opens its own view or agent session and closes it at
 * the end.
 */
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { WebView } from '../../shell/host/desktop-host.ts'
import { createTestBrowser } from './test-browser.ts'
import { playUser, startTestHost, type TestHost } from './test-host.ts'

const FIELDS = `<label>Day <input type="date" name="day" value="2020-01-01"></label>
  <label>Colour <input type="color" name="colour"></label>
  <label>Short <input name="short" maxlength="3"></label>
  <label>Fixed <input name="fixed" readonly value="Old"></label>
  <div contenteditable role="textbox" aria-label="Letter"><p>Dear Ann,</p><p>no.</p></div>
  <label>Papers <input type="file" name="papers" multiple></label>`

/**
 * With no element focused, `activeElement` is the body.
 */
const HAS_KEYBOARD = 'document.activeElement !== document.body'

let host: TestHost
let server: Server
let own: string
let other: string
/** Holds a stand-in for the program that fills the system's clipboard. */
let programs: string

/** One site shows frames of another, which shows one of the first. */
beforeAll(async () => {
  server = createServer((request, response) => {
    // The browser sends this header only after a name and password were given, so the first
    // request gets 401 and the page titled "Closed".
    if (request.url === '/closed' && request.headers.authorization !== `Basic ${btoa('ann:open sesame')}`) {
      response.writeHead(401, { 'www-authenticate': 'Basic realm="Orders"' }).end('<title>Closed</title>')
      return
    }
    if (request.url === '/elsewhere') {
      response.writeHead(302, { location: 'strange-program:open' }).end()
      return
    }
    if (request.url === '/round') {
      response.writeHead(302, { location: '/round' }).end()
      return
    }
    // Built anew for each request, because `own` and `other` are known only once the server
    // listens and has its port.
    const pages: Record<string, string> = {
      '/calls': `<body style="height: 600px" onclick="document.title = 'Clicked'"><iframe></iframe>`,
      '/links': '<a href="/inner" style="position: fixed; inset: 0">Elsewhere</a>',
      '/copies': `<body onclick="navigator.clipboard.writeText('By itself')">
        <p oncopy="event.stopPropagation()">Selected</p><b>Bold</b><iframe src="${other}/sneaks"></iframe>`,
      '/sneaks': `<script>setInterval(() => quillsteadCopied('By a stranger'), 50)</script>`,
      '/closed': '<title>Open</title>',
      '/': `<title>Outer</title><h1>Outer</h1><p style="height: 900px">Much text</p>
        <iframe title="Fields" src="${other}/fields" style="margin: 30px; border: 5px solid; width: 500px; height: 200px"></iframe>
        <iframe title="Note" srcdoc="<button onclick='this.textContent = 7 * 6'>Count</button>"></iframe>`,
      '/fields': `<title>Fields</title><p style="height: 500px">More text</p><form>${FIELDS}</form>
        <iframe title="Innermost" src="${own}/inner"></iframe>`,
      '/inner': '<button onclick="this.textContent = 6 * 4">Count within</button>',
    }
    // A path that isn't listed, such as one the engine asks for by itself, gets an empty page with
    // status 200.
    response.writeHead(200, { 'content-type': 'text/html' }).end(pages[request.url!])
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  own = `http://127.0.0.1:${port}`
  other = `http://localhost:${port}`
  programs = await mkdtemp(join(tmpdir(), 'programs-'))
  // `tee` overwrites `copied` with its input, and its output is appended to `all-copied`. The
  // first file therefore holds the latest text and the second everything that was ever copied.
  await writeFile(join(programs, 'xclip'), `#!/bin/sh\ntee '${programs}/copied' >> '${programs}/all-copied'\n`, {
    mode: 0o755,
  })
  const PATH = [programs, process.env.PATH].join(delimiter)
  // The folder comes first in PATH, so this `xclip` is found before an installed one.
  // WAYLAND_DISPLAY is emptied here because startTestHost does so only when it is given a display.
  host = await startTestHost({ '/': '<title>App</title>' }, undefined, null, { PATH, WAYLAND_DISPLAY: '' })
})
afterAll(async () => {
  // The host goes first, as its engine may hold connections to the server. The question marks
  // cover a `beforeAll` that failed before either was set.
  await host?.close()
  server?.close()
  await rm(programs, { recursive: true, force: true })
})

test('the agent works in frames of all sites, and hears what a field doesn’t take', async () => {
  const browser = createTestBrowser(host)
  const browserSessionId = 'a'
  await browser.act({ browserSessionId, action: 'navigate', url: own })
  const { output, sites } = await browser.observe({ browserSessionId })
  // Finds the reference in the outline's form, so `[e12] "Day"` gives `e12`. The references come
  // from this one observation, and a name that is absent makes the test fail right here.
  const refOf = (name: string) => new RegExp(`\\[(e\\d+)\\] "${name}"`).exec(output)![1]!
  const act = async (name: string, more: object = {}) =>
    (await browser.act({ browserSessionId, ref: refOf(name), action: 'click', ...more })).output
  const type = (name: string, text: string, more?: object) => act(name, { action: 'type', text, ...more })
  // `sites` maps a reference to the address of the foreign frame that holds it. "Count within"
  // sits two frames deep, but its site is that of the page itself, so it isn't listed.
  expect(sites).toMatchObject({ [refOf('Letter')]: `${other}/fields` })
  expect(Object.keys(sites)).not.toContain(refOf('Count within'))

  await type('Day', '2030-05-06')
  await expect(type('Day', 'tomorrow')).rejects.toThrow('looks like 2030-12-31')
  await type('Colour', '#AABBCC')
  // `maxlength` keeps three of the six letters, and the answer tells the agent what the field
  // really holds. The host in `site` matches that of the frame, so the action is allowed.
  expect(await type('Short', 'abcdef', { site: new URL(other).host })).toContain('now holds "abc"')
  // Leave for the page is none for the sites that it shows.
  await expect(type('Short', 'xyz', { site: new URL(own).host })).rejects.toMatchObject({ code: 'ELEMENT_GONE' })
  await expect(type('Fixed', 'New')).rejects.toThrow('takes no text')
  // The new text takes the place of both old paragraphs, as the second observation shows.
  await type('Letter', 'Dear Bob, yes.')

  const papers = ['one.txt', 'two.txt'].map((name) => join(host.userDataPath, name))
  for (const paper of papers) await writeFile(paper, 'Paper')
  // A click on a file field opens no dialog here but reports that files are wanted. The upload
  // then is an action of its own.
  expect(await act('Papers')).toContain('asks for files')
  await act('Papers', { action: 'upload', files: papers })
  await expect(act('Short', { action: 'upload', files: papers })).rejects.toThrow('asks for no files')
  await act('Count')
  await act('Count within')

  const after = (await browser.observe({ browserSessionId })).output
  const fields = ['Day', 'Colour', 'Short', 'Fixed', 'Letter', 'Papers']
  // The value stands behind the name as `"Day" = "2030-05-06"`. The colour comes back in lower
  // case, because the engine normalises it, and the read-only field still has its old text.
  expect(fields.map((name) => new RegExp(`"${name}" = (".*")`).exec(after)?.[1])).toEqual([
    '"2030-05-06"',
    '"#aabbcc"',
    '"abc"',
    '"Old"',
    '"Dear Bob, yes."',
    '"2 files"',
  ])
  // The buttons now bear their results, 6 * 4 = 24 and 7 * 6 = 42. The frame with 24 stands
  // earlier in the page, and `[^]*` also spans the line breaks between them.
  expect(after).toMatch(/"24"[^]*"42"/)
  await browser.closeAllBrowserUseSessions()
})

test('where a site wants a name and password, the user is asked for them, and nobody else', async () => {
  const window = await host.open('quillstead://app/')
  const view = await host.views.open({ privateProfile: null, downloads: '' })
  const until = (state: object) => vi.waitFor(() => expect(view.state()).toMatchObject(state))
  // The view isn't shown in any window yet, so there is no one to ask: the load ends on the
  // server's 401 page without a dialog.
  await view.navigate(`${own}/closed`)
  await until({ title: 'Closed', loading: false, dialog: null })

  await view.show(window.page, { x: 0, y: 0, width: 600, height: 400 })
  const user = await playUser(window)
  // Not awaited, since the answer to the question is typed further down, while the page is still
  // waiting for it.
  void view.navigate(`${own}/closed`)
  await until({ dialog: { kind: 'sign-in', message: own } })
  // The question has the keyboard as soon as it is drawn.
  await vi.waitFor(async () => expect(await window.page.evaluate(HAS_KEYBOARD)).toBe(true))
  // The text goes to whatever has the focus, which is why the wait for the keyboard comes first.
  // Tab then leads from the name to the password.
  await user.session.send('Input.insertText', { text: 'ann' })
  await user.press('Tab')
  await user.session.send('Input.insertText', { text: 'open sesame' })
  await user.press('Enter')
  await until({ title: 'Open', loading: false, dialog: null })
  await view.close()
})

test('a tab still hears the user after its site has called another program', async () => {
  const view = await host.views.open({ privateProfile: null, downloads: '' })
  const run = async (expression: string) => {
    const { result } = await view.devtools<{ result: { value: unknown } }>('Runtime.evaluate', { expression })
    return result.value
  }
  await view.navigate(`${own}/calls`)
  await vi.waitFor(() => expect(view.state().loading).toBe(false))
  for (const call of [
    `location = 'strange-program:open'`,
    `location = '/elsewhere'`,
    `document.querySelector('iframe').src = 'strange-program:open'`,
  ]) {
    // The title is set back in each round, or "Clicked" from the round before would pass for a new
    // click.
    await run(`document.title = 'Calls'; ${call}`)
    // Nothing tells when the engine would ask.
    await delay(1000)
    // The body is 600 pixels high and the frame keeps its default 300 by 150 at the top left, so a
    // click at 500, 500 lands on the body and not in the frame.
    for (const type of ['mousePressed', 'mouseReleased']) {
      await view.devtools('Input.dispatchMouseEvent', { type, x: 500, y: 500, button: 'left', clickCount: 1 })
    }
    expect(await run('document.title'), call).toBe('Clicked')
  }
  await view.close()
})

test('a tab tells why its site could lead nowhere', async () => {
  const view = await host.views.open({ privateProfile: null, downloads: '' })
  await view.navigate(`${own}/calls`)
  // `void` keeps the assigned address from being the result. The state then names the address that
  // failed, not the page that was left.
  await view.devtools('Runtime.evaluate', { expression: `void (location = '/round')` })
  await vi.waitFor(() =>
    expect(view.state()).toMatchObject({ url: `${own}/round`, error: { code: 'ERR_TOO_MANY_REDIRECTS' } }),
  )
  await view.close()
})

test('what a site copies on a click is on the system’s clipboard', async () => {
  const window = await host.open('quillstead://app/')
  const view = await host.views.open({ privateProfile: null, downloads: '' })
  // `userGesture` makes the engine run the script as if the user had just acted.
  const run = (expression: string) => view.devtools('Runtime.evaluate', { expression, userGesture: true })
  const copied = () => readFile(join(programs, 'copied'), 'utf8').catch(() => '')
  await view.navigate(`${own}/copies`)
  await vi.waitFor(() => expect(view.state().loading).toBe(false))
  await run(`navigator.clipboard.writeText('Without the user')`)

  await view.show(window.page, { x: 0, y: 0, width: 600, height: 400 })
  const user = await playUser(window)
  // The click is repeated with each try, as an early one may come before the view takes input. It
  // bubbles from the paragraph to the body, whose handler copies.
  await vi.waitFor(async () => {
    await user.click(50, 25)
    expect(await copied()).toBe('By itself')
  })
  await view.faults()
  // The paragraph stops its `copy` event from bubbling, so a listener that waits for it further up
  // would miss this one. The selected text must arrive all the same.
  await run(`getSelection().selectAllChildren(document.querySelector('p')); document.execCommand('copy')`)
  await vi.waitFor(async () => expect(await copied()).toBe('Selected'))
  // Here the page cancels the normal copy and supplies its own data, so "Bold", the selected text,
  // must not be what arrives.
  await run(`
    document.addEventListener('copy', (event) => {
      event.preventDefault()
      event.clipboardData.setData('text/plain', 'In its own words')
    }, { once: true })
    getSelection().selectAllChildren(document.querySelector('b'))
    document.execCommand('copy')`)
  await vi.waitFor(async () => expect(await copied()).toBe('In its own words'))
  // Nobody has pressed anything in its frame.
  expect(await readFile(join(programs, 'all-copied'), 'utf8')).not.toContain('stranger')
  await view.close()
})

test('links open in a tab of their own when the user asks for that', async () => {
  const view = await host.views.open({ privateProfile: null, downloads: '' })
  await view.navigate(`${own}/links`)
  await vi.waitFor(() => expect(view.state().loading).toBe(false))
  const CONTROL = 2
  // The link covers the whole view, so 20, 20 always hits it. A left click with Control and a
  // middle click have to lead to the same result.
  for (const press of [{ button: 'left', modifiers: CONTROL }, { button: 'middle' }]) {
    // Listening starts before the click, so the event can't be missed. A listener left from the
    // first round merely resolves a promise that is already settled.
    const opened = new Promise<WebView>((resolve) => void view.on('new-window', resolve))
    for (const type of ['mousePressed', 'mouseReleased']) {
      await view.devtools('Input.dispatchMouseEvent', { type, x: 20, y: 20, clickCount: 1, ...press })
    }
    const tab = await opened
    await vi.waitFor(() => expect(tab.state()).toMatchObject({ url: `${own}/inner`, loading: false }))
    await tab.close()
  }
  await view.close()
})
