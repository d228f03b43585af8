/*
 * Runs websites inside a window of a real test host and checks them from the outside and the
 * inside. A local HTTP server answers with the pages in `SITES`, and one host with one white
 * window serves all the tests, so a test has to take its views away again before the next one
 * looks at the window. `colorAt` reads pixels of the whole window, while `inView` evaluates code
 * in the website itself. Drawing, state and events arrive with a delay, which is why most
 * expectations are retried by `vi.waitFor`. The later tests go through the agent's browser instead
 * of handling views directly.
 */
import { createServer, type Server } from 'node:http'
import { readFile, readdir } from 'node:fs/promises'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { decode } from 'jpeg-js'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { HostWindow, WebDownload, WebView } from '../../shell/host/desktop-host.ts'
import { createTestBrowser } from './test-browser.ts'
import { playUser, startTestHost, type TestHost } from './test-host.ts'

/**
 * The place covers x from 100 to 500 and y from 50 to 350. The point (480, 330) used below
 * therefore lies just inside its lower right corner, and (600, 330) lies beside it. A click at
 * (150, 65) in the window reaches the website at (50, 15).
 */
const PLACE = { x: 100, y: 50, width: 400, height: 300 }
/**
 * Positions are absolute in the first page because the tests click at fixed coordinates. The tall
 * paragraph in the form pushes its button out of view, and the second page stores its own query,
 * so that each visit can leave a different mark.
 */
const SITES: Record<string, string> = {
  '/': `<title>Orders</title><link rel="icon" href="data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA=">
    <body style="margin: 0; background: rgb(0, 0, 255)">
    <input style="position: absolute; top: 0; left: 0; width: 200px; height: 30px">
    <button style="position: absolute; top: 40px; left: 0; width: 200px; height: 30px"
      onclick="this.textContent = confirm('Order it?')">Order</button>
    <a href="/second" target="_blank" style="position: absolute; top: 80px; left: 0">A new tab</a>
    <a href="/file" download="note.txt" style="position: absolute; top: 120px; left: 0">A file</a>`,
  '/form': `<title>Form</title><h1>Order</h1><form onsubmit="event.preventDefault(); alert('Sent'); sent.textContent =
    new URLSearchParams(new FormData(this))"><label>Name <input name="name" value="old"></label>
    <select name="size" aria-label="Size"><option>Small<option>Large</select>
    <p style="height: 3000px">Much text</p><button style="background: red; border: 0">Send</button></form><output id="sent" style="position: fixed; top: 0"></output>`,
  '/second': '<title>Second</title><script>localStorage.visited = "marked-word" + location.search</script>',
  '/file': 'Content',
}

let host: TestHost
let window: HostWindow
let server: Server
let address: string
/**
 * Holds request addresses as the server got them, with the query, so a test can count how often a
 * page was fetched.
 */
const asked: string[] = []
let downloads: string
const open = (privateProfile: string | null = null) => host.views.open({ privateProfile, downloads })
/**
 * Promises are not awaited here, and the value has to survive being copied out as JSON.
 * Expressions run only for their effect are wrapped in `void`, so that no DOM object has to be
 * returned.
 */
const inView = async <Value>(view: WebView, expression: string): Promise<Value> => {
  const reply = await view.devtools<{ result: { value: Value } }>('Runtime.evaluate', {
    expression,
    returnByValue: true,
  })
  return reply.result.value
}

beforeAll(async () => {
  server = createServer((request, response) => {
    asked.push(request.url!)
    // The query is cut off before the lookup: `/second?lasting` finds the page of `/second`, and
    // an unknown path gets a 404.
    const site = SITES[request.url!.replace(/\?.*/, '')]
    response.writeHead(site ? 200 : 404, { 'content-type': 'text/html' }).end(site)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  host = await startTestHost({ '/': '<title>App</title><body style="background: white">' })
  downloads = join(host.userDataPath, 'downloads')
  window = await host.open('quillstead://app/')
})
afterAll(async () => {
  // If the setup failed halfway, either of the two may still be undefined.
  await host?.close()
  server?.close()
})

/** What is drawn at this point of the window. */
async function colorAt(x: number, y: number): Promise<number[]> {
  // The picture is decoded by the window's own page, which saves a PNG library. The result is red,
  // green, blue and alpha from 0 to 255, and x and y count pixels of the picture from the top left
  // of the window.
  const png = Buffer.from(await window.page.capturePng()).toString('base64')
  return window.page.evaluate(`(async () => {
    const image = await createImageBitmap(await (await fetch('data:image/png;base64,${png}')).blob())
    const context = new OffscreenCanvas(image.width, image.height).getContext('2d')
    context.drawImage(image, 0, 0)
    return [...context.getImageData(${x}, ${y}, 1, 1).data]
  })()`)
}

// At either moment the tab has no document, or one that has just come from another process.
test.each([0, 150])('a tab that was shown before its first website draws that too: %d ms later', async (ms) => {
  const view = await open()
  // The promise is kept and only awaited after the navigation, because the view has to be shown
  // before it has a website. Awaiting it here would remove the overlap that is being tested.
  const isShown = view.show(window.page, PLACE)
  await new Promise((resolve) => setTimeout(resolve, ms))
  await view.navigate(`${address}/`)
  await isShown
  await vi.waitFor(async () => {
    // The website is blue and the page beneath is white, which has a red of 255. The limits leave
    // room for small color differences and still tell the two apart.
    const [red, , blue] = await colorAt(480, 330)
    expect([red! < 30, blue! > 200]).toEqual([true, true])
  })
  await view.close()
  await vi.waitFor(async () => expect(await colorAt(480, 330)).toEqual([255, 255, 255, 255]))
})

test('a website is drawn over its place in the page, and the user works in it there', async () => {
  const view = await open()
  await view.navigate(`${address}/`)
  await vi.waitFor(() => expect(view.state()).toMatchObject({ title: 'Orders', loading: false, error: null }))
  await vi.waitFor(() => expect(view.state().icon).toMatch(/^data:image\/gif/))
  await view.show(window.page, PLACE)
  await vi.waitFor(async () => {
    const [red, , blue] = await colorAt(480, 330)
    expect([red! < 30, blue! > 200]).toEqual([true, true])
  })
  // White beside the place shows that the website does not spill over its right edge at 500.
  expect(await colorAt(600, 330)).toEqual([255, 255, 255, 255])
  expect(await inView(view, '[innerWidth, innerHeight]')).toEqual([400, 300])
  // An element named `--website` is put into the page for a moment, and the body's last element
  // has to take over its rectangle. The anchor is prepended because it must come before the
  // element that is positioned by it. Measuring forces the layout at once, so the anchor can be
  // removed in the same script.
  const alongWithAnchor = await window.page.evaluate(`(() => {
    const anchor = document.createElement('div')
    anchor.style = 'anchor-name: --website; position: fixed; inset: 60px auto auto 120px; width: 300px; height: 200px'
    document.body.prepend(anchor)
    const { x, y, width, height } = document.body.lastElementChild.getBoundingClientRect()
    anchor.remove()
    return [x, y, width, height]
  })()`)
  expect(alongWithAnchor).toEqual([120, 60, 300, 200])

  // The input goes to the window's page and not to the view, so these clicks and keys also test
  // the way from the window to the website.
  const user = await playUser(window)
  await user.click(150, 65)
  await user.session.send('Input.insertText', { text: '你好' })
  // As programs type what no key writes.
  await user.session.send('Input.dispatchKeyEvent', { type: 'keyDown', text: '吗' })
  await user.press('Enter')
  await vi.waitFor(async () => expect(await inView(view, 'document.querySelector("input").value')).toBe('你好吗'))

  // This is (50, 55) in the website, on the button that spans 40 to 70. Its handler stays inside
  // `confirm` until the question is answered, and Escape makes it return false, which becomes the
  // button's text.
  await user.click(150, 105)
  await vi.waitFor(() => expect(view.state().dialog).toEqual({ kind: 'confirm', message: 'Order it?' }))
  // The question has the keyboard as soon as it is drawn.
  await vi.waitFor(async () => {
    await user.press('Escape')
    expect(view.state().dialog).toBeNull()
  })
  expect(await inView(view, 'document.querySelector("button").textContent')).toBe('false')
  // Its veil darkens the website, and takes clicks, until the page has heard of the end.
  await vi.waitFor(async () => expect((await colorAt(480, 330))[2]).toBeGreaterThan(240))

  // The listener has to be there before the click, or the event could pass unheard. The same holds
  // for the download below.
  const opened = new Promise<WebView>((resolve) => void view.on('new-window', resolve))
  await user.click(130, 140)
  const tab = await opened
  await vi.waitFor(() =>
    expect(tab.state()).toMatchObject({ url: `${address}/second`, title: 'Second', loading: false }),
  )
  // An address may count once.
  expect(asked.filter((url) => url === '/second')).toEqual(['/second'])
  await tab.close()
  const downloaded = new Promise<WebDownload>((resolve) => void view.on('download', resolve))
  await user.click(120, 180)
  // The event comes with the name at once, while `saved` is a promise for the final path. The file
  // may only be read after that promise has been fulfilled.
  const { name, saved } = await downloaded
  expect([name, await saved]).toEqual(['note.txt', join(downloads, 'note.txt')])
  expect(await readFile(join(downloads, 'note.txt'), 'utf8')).toBe('Content')

  // Changes the title without a navigation, so the state has to follow the living document and not
  // just page loads.
  await inView(view, 'void (document.title = document.body.textContent = "Changed")')
  await vi.waitFor(() => expect(view.state().title).toBe('Changed'))
  await view.hide(window.page)
  await vi.waitFor(async () => expect(await colorAt(480, 330)).toEqual([255, 255, 255, 255]))
  await view.close()
})

test('only websites open, and a failure keeps the address that was wanted', async () => {
  const view = await open()
  // `navigate` resolves even when the page fails, and the failure appears in the state next to the
  // wanted address. Port 1 is on the engine's own list of refused ports, so that case needs no
  // connection. The successful navigation afterwards has to clear the error.
  for (const [url, code] of [
    ['file:///etc/passwd', 'ERR_UNKNOWN_URL_SCHEME'],
    ['chrome://version', 'ERR_UNKNOWN_URL_SCHEME'],
    ['http://127.0.0.1:1/', 'ERR_UNSAFE_PORT'],
  ]) {
    await view.navigate(url!)
    await vi.waitFor(() => expect(view.state()).toMatchObject({ url, loading: false, error: { code } }))
  }
  await view.navigate(`${address}/`)
  await vi.waitFor(() => expect(view.state()).toMatchObject({ url: `${address}/`, title: 'Orders', error: null }))

  // A link in a frame of another site.
  let tab: WebView | undefined
  view.on('new-window', (opened) => void (tab = opened))
  await inView(view, `void (document.body.innerHTML = '<iframe src="${address.replace('127.0.0.1', 'localhost')}/">')`)
  // The frame may not be loaded at the first click, so clicking is repeated until a tab appears.
  // The early return keeps a late event from causing yet another click. With the frame's border of
  // 2 pixels, (40, 92) is (38, 90) inside it, on the link that starts at 80.
  await vi.waitFor(async () => {
    if (tab) return
    const at = { x: 40, y: 92, button: 'left', clickCount: 1 }
    await view.devtools('Input.dispatchMouseEvent', { type: 'mousePressed', ...at })
    await view.devtools('Input.dispatchMouseEvent', { type: 'mouseReleased', ...at })
    expect(tab).toBeDefined()
  })
  await vi.waitFor(() => expect(tab!.state()).toMatchObject({ url: expect.stringMatching(/localhost.*second$/) }))
  await view.close()
})

test('a private visit leaves nothing on the disk, and clearing takes the rest', async () => {
  const visit = async (profile: string | null, mark: string) => {
    const view = await open(profile)
    await view.navigate(`${address}/second?${mark}`)
    await vi.waitFor(async () => expect(await inView(view, 'localStorage.visited')).toBe(`marked-word?${mark}`))
    return view
  }
  // Joins all files of the engine's folder into one buffer for a search by bytes. A file can
  // vanish between the listing and the reading while the engine runs, and then counts as empty.
  const stored = async () => {
    const folder = join(host.userDataPath, 'website-engine')
    const entries = await readdir(folder, { recursive: true, withFileTypes: true })
    const files = entries.filter((entry) => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name))
    return Buffer.concat(await Promise.all(files.map((file) => readFile(file).catch(() => Buffer.alloc(0)))))
  }
  const privateTab = await visit('private', 'hidden')
  const lastingTab = await visit(null, 'lasting')
  await privateTab.close()
  // The engine writes a while later.
  await vi.waitFor(async () => expect((await stored()).includes('marked-word?lasting')).toBe(true))
  expect((await stored()).includes('?hidden')).toBe(false)

  const closed = vi.fn()
  lastingTab.on('closed', closed)
  expect(await host.views.clear()).toBeGreaterThan(0)
  await vi.waitFor(() => expect(closed).toHaveBeenCalledOnce())
  expect(await readdir(host.userDataPath)).not.toContain('website-engine')

  // Views can be opened again after the clearing. This page has the same origin as `/second`, so
  // it would see `localStorage.visited` if anything had survived.
  const view = await open()
  await view.navigate(`${address}/`)
  expect(await inView(view, 'localStorage.visited ?? null')).toBeNull()
  await view.close()
})

test('the agent reads a form, fills it in and sends it', async () => {
  const browser = createTestBrowser(host)
  const browserSessionId = 'browser:agent-runtime:owner:talk'
  const opened = await browser.act({ browserSessionId, action: 'navigate', url: `${address}/form` })
  expect(opened).toMatchObject({ title: 'Form', url: `${address}/form` })

  const { output, generation } = await browser.observe({ browserSessionId })
  expect(output.indexOf('"Name"')).toBeLessThan(output.indexOf('Out of view:'))
  expect(output.indexOf('"Send"')).toBeGreaterThan(output.indexOf('Out of view:'))
  // References such as `[e3] "Name"` are taken from the first observation, and its generation is
  // sent with them. `more` comes last and can replace the click with another action. After a
  // second observation this helper therefore sends outdated references, which the expected
  // rejection relies on.
  const act = (name: string, more: object) => {
    const ref = new RegExp(`\\[(e\\d+)\\] "${name}"`).exec(output)?.[1]
    return browser.act({ browserSessionId, generation, ref, action: 'click', ...more })
  }
  await act('Name', { action: 'type', text: '你好 & Ü' })
  await act('Size', { action: 'select', text: 'Large' })
  expect(await act('Send', {})).toMatchObject({ target: 'button "Send"', output: expect.stringContaining('"Sent"') })
  const after = await browser.observe({ browserSessionId })
  // The form's data is shown URL-encoded, with `+` for a space and `%26` for the typed `&`.
  // Finding the new text right after `name=` shows that typing replaced the old value.
  expect(decodeURIComponent(after.output).replaceAll('+', ' ')).toContain('name=你好 & Ü&size=Large')
  // Another look has given the references new meanings.
  await expect(act('Send', {})).rejects.toMatchObject({ code: 'ELEMENT_GONE' })

  const { screenshot, screenshotPath } = await browser.observe({ browserSessionId, screenshot: true })
  expect(screenshot).toBe('picture:seen')
  const { data, width } = decode(await readFile(screenshotPath!))
  // The decoded picture has four bytes per pixel, and the search goes row by row, so it finds the
  // top left of the red button. In a picture 800 wide, index 80130 would be x 130 and y 100. Two
  // more pixels each way move the click off the edge.
  const red = Array.from({ length: data.length / 4 }, (_, pixel) => pixel).find(
    (pixel) => data[pixel * 4]! > 240 && data[pixel * 4 + 1]! < 20,
  )!
  const point = { x: (red % width) + 2, y: Math.floor(red / width) + 2 }
  const again = await browser.act({ browserSessionId, action: 'click', point })
  expect(again.output).toContain('"Sent"')
  await browser.closeAllBrowserUseSessions()
})

test('when its engine is killed, the page comes back to its place', async () => {
  const browser = createTestBrowser(host)
  const place = { browserSessionId: 'a', rect: PLACE, visible: true, hostWebContentsId: window.page.id }
  await browser.createSession({ browserSessionId: 'a', ownerSessionKey: 'a', profileId: 'shared', engine: '' })
  await browser.navigate({ browserSessionId: 'a', url: `${address}/` })
  await browser.attachPanel(place)
  // Used before and after the kill, so the same picture has to return without a new navigation or
  // attachment by the test.
  const isDrawn = () =>
    vi.waitFor(async () => {
      const [red, , blue] = await colorAt(480, 330)
      expect([red! < 30, blue! > 200]).toEqual([true, true])
    })
  await isDrawn()

  // Looks through `/proc` for the websites' engine. Its profile folder tells it from the engine of
  // the windows, and the missing `--type=` tells the main process from its helpers. Entries that
  // are no process, or have ended since, give an empty line.
  const processes = await readdir('/proc')
  const commandLines = processes.map(async (id) => [id, await readFile(`/proc/${id}/cmdline`, 'utf8').catch(() => '')])
  const own = `--user-data-dir=${join(host.userDataPath, 'website-engine')}`
  const [engine] = (await Promise.all(commandLines)).find(
    ([, line]) => line!.includes(own) && !line!.includes('--type='),
  )!
  process.kill(Number(engine), 'SIGKILL')
  // White has to be seen first. Otherwise the next check could pass on the picture from before the
  // kill.
  await vi.waitFor(async () => expect(await colorAt(480, 330)).toEqual([255, 255, 255, 255]))
  await isDrawn()
  expect(window.isDestroyed()).toBe(false)
  await browser.closeAllBrowserUseSessions()
})
