import { createServer, type Server } from 'node:http'
import { readFile, readdir } from 'node:fs/promises'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { HostWindow, WebView } from '../../shell/host/desktop-host.ts'
import { playUser, startTestHost, type TestHost } from './test-host.ts'

const PLACE = { x: 100, y: 50, width: 400, height: 300 }
const SITES: Record<string, string> = {
  '/': `<title>Orders</title><link rel="icon" href="data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA=">
    <body style="margin: 0; background: rgb(0, 0, 255)">
    <input style="position: absolute; top: 0; left: 0; width: 200px; height: 30px">
    <button style="position: absolute; top: 40px; left: 0; width: 200px; height: 30px"
      onclick="this.textContent = confirm('Order it?')">Order</button>
    <a href="/second" target="_blank" style="position: absolute; top: 80px; left: 0">A new tab</a>
    <a href="/file" download="note.txt" style="position: absolute; top: 120px; left: 0">A file</a>`,
  '/second': '<title>Second</title><script>localStorage.visited = "marked-word"</script>',
  '/file': 'Content',
}

let host: TestHost
let window: HostWindow
let server: Server
let address: string
let downloads: string
const open = (privateProfile: string | null = null) => host.views.open({ privateProfile, downloads })
const until = (check: () => unknown) => vi.waitFor(check, { timeout: 20_000, interval: 50 })
const inView = async <Value>(view: WebView, expression: string): Promise<Value> => {
  const reply = await view.devtools<{ result: { value: Value } }>('Runtime.evaluate', {
    expression,
    returnByValue: true,
  })
  return reply.result.value
}

beforeAll(async () => {
  server = createServer((request, response) => {
    const site = SITES[request.url!]
    response.writeHead(site ? 200 : 404, { 'content-type': 'text/html' }).end(site)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  host = await startTestHost({ '/': '<title>App</title><body style="background: white">' })
  downloads = join(host.userDataPath, 'downloads')
  window = await host.open('quillstead://app/')
})
afterAll(async () => {
  await host?.close()
  server?.close()
})

/** What is drawn at this point of the window. */
async function colorAt(x: number, y: number): Promise<number[]> {
  const png = Buffer.from(await window.page.capturePng()).toString('base64')
  return window.page.evaluate(`(async () => {
    const image = await createImageBitmap(await (await fetch('data:image/png;base64,${png}')).blob())
    const context = new OffscreenCanvas(image.width, image.height).getContext('2d')
    context.drawImage(image, 0, 0)
    return [...context.getImageData(${x}, ${y}, 1, 1).data]
  })()`)
}

test('a website is drawn over its place in the page, and the user works in it there', async () => {
  const view = await open()
  await view.navigate(`${address}/`)
  await until(() => expect(view.state()).toMatchObject({ title: 'Orders', loading: false, error: null }))
  await until(() => expect(view.state().icon).toMatch(/^data:image\/gif/))
  await view.show(window.page, PLACE)
  await until(async () => {
    const [red, , blue] = await colorAt(480, 330)
    expect([red! < 30, blue! > 200]).toEqual([true, true])
  })
  expect(await colorAt(600, 330)).toEqual([255, 255, 255, 255])
  expect(await inView(view, '[innerWidth, innerHeight]')).toEqual([400, 300])

  const user = await playUser(window)
  await user.click(150, 65)
  await user.session.send('Input.insertText', { text: '你好' })
  await user.press('Enter')
  await until(async () => expect(await inView(view, 'document.querySelector("input").value')).toBe('你好'))

  await user.click(150, 105)
  await until(() => expect(view.state().dialog).toEqual({ kind: 'confirm', message: 'Order it?' }))
  // The question has the keyboard as soon as it is drawn.
  await until(async () => {
    await user.press('Escape')
    expect(view.state().dialog).toBeNull()
  })
  expect(await inView(view, 'document.querySelector("button").textContent')).toBe('false')

  const wanted = vi.fn()
  view.on('new-window', wanted)
  await user.click(130, 140)
  await until(() => expect(wanted).toHaveBeenCalledExactlyOnceWith(`${address}/second`))
  await user.click(120, 180)
  await until(async () => expect(await readFile(join(downloads, 'note.txt'), 'utf8')).toBe('Content'))

  await view.hide(window.page)
  await until(async () => expect(await colorAt(480, 330)).toEqual([255, 255, 255, 255]))
  await view.close()
})

test('only websites open, and a failure keeps the address that was wanted', async () => {
  const view = await open()
  for (const [url, code] of [
    ['file:///etc/passwd', 'ERR_UNKNOWN_URL_SCHEME'],
    ['chrome://version', 'ERR_UNKNOWN_URL_SCHEME'],
    ['http://127.0.0.1:1/', 'ERR_UNSAFE_PORT'],
  ]) {
    await view.navigate(url!)
    await until(() => expect(view.state()).toMatchObject({ url, loading: false, error: { code } }))
  }
  await view.navigate(`${address}/`)
  await until(() => expect(view.state()).toMatchObject({ url: `${address}/`, title: 'Orders', error: null }))
  await view.close()
})

test('a private visit leaves nothing behind, and clearing takes the rest', async () => {
  const visit = async (profile: string | null) => {
    const view = await open(profile)
    await view.navigate(`${address}/second`)
    await until(async () => expect(await inView(view, 'localStorage.visited')).toBe('marked-word'))
    return view
  }
  const tabs = [await visit('private'), await visit(null)]
  const closed = vi.fn()
  for (const view of tabs) view.on('closed', closed)
  expect(await host.views.clear()).toBeGreaterThan(0)
  await until(() => expect(closed).toHaveBeenCalledTimes(2))
  expect(await readdir(host.userDataPath)).not.toContain('website-engine')

  const view = await open()
  await view.navigate(`${address}/`)
  expect(await inView(view, 'localStorage.visited ?? null')).toBeNull()
})
