/*
 * Drives one page through the application's own schemes and checks what it loads, what a foreign
 * frame can reach, and how downloads, navigation and failures end. The first hook registers
 * handlers on the host, and the tests steer them through shared variables: bodies are looked up by
 * address, and the attachment handler records what it is asked. All tests share that page and its
 * downloads folder, so those that leave the home page or cut the network put it back, and those
 * that count requests empty the list first.
 */
import { createHash } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest'
import { PAGE_ORIGIN } from '../../platform/window-host/page-origin.ts'
import type { SchemeRequest } from '../../shell/host/desktop-host.ts'
import { startTestPage, type TestPage } from './test-page.ts'

const HOME = 'quillstead://app/'
/**
 * The slash at the end matters: tests append names such as `large` to it, and the handler looks
 * bodies up by the whole address.
 */
const ATTACHMENT = `quillstead-attachment://${'ab'.repeat(32)}/`
/** As strict as the application's own in everything that matters here. */
const POLICY =
  "default-src 'self'; script-src 'self' 'unsafe-inline'; img-src 'self' quillstead-avatar:; " +
  "media-src quillstead-attachment:; frame-src 'self' https: http: blob: quillstead-preview:; " +
  "connect-src 'self' quillstead: quillstead-attachment: quillstead-preview: quillstead-presentation:"

let page: TestPage
/**
 * Filled by the attachment handler alone, in order of arrival.
 */
const requests: SchemeRequest[] = []
const attachments = new Map<string, Buffer>()
let largeScript = ''
/**
 * Keyed by path alone, without scheme and host, unlike `attachments`.
 */
const previews = new Map<string, string>()

beforeAll(async () => {
  // The last scheme gets no handler below, which the tests of failures rely on.
  page = await startTestPage([
    'quillstead',
    'quillstead-attachment',
    'quillstead-avatar',
    'quillstead-preview',
    'quillstead-presentation',
  ])
  const { host } = page.schemes
  host.handle('quillstead', async ({ url }) => {
    if (url.endsWith('/broken')) throw new Error('The disk has failed')
    if (url.endsWith('.js')) {
      // A lasting script may be used for 600 seconds without asking again. With `no-cache` the
      // engine has to ask before each use, and so gets the text of the moment.
      const caching = url.includes('/lasting') ? 'max-age=600, immutable' : 'no-cache'
      return new Response(largeScript, { headers: { 'content-type': 'text/javascript', 'cache-control': caching } })
    }
    if (url.endsWith('/notes.txt')) return new Response('notes of the application')
    // Every other path ends here too, so `/chats/1` is a page as well. The policy holds single
    // quotes only, which lets it stand in a double-quoted attribute.
    return html(`<meta http-equiv="Content-Security-Policy" content="${POLICY}"><title>Home</title>`)
  })
  host.handle('quillstead-avatar', async () => {
    const headers = { 'content-type': 'image/svg+xml' }
    return new Response('<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"/>', { headers })
  })
  host.handle('quillstead-preview', async ({ url }) => html(previews.get(new URL(url).pathname) ?? 'Preview expired'))
  host.handle('quillstead-attachment', async (request) => {
    requests.push(request)
    const origin = request.headers.get('origin')
    // An address without an entry answers `attached`, so `ATTACHMENT` itself needs none. The file
    // name is percent-encoded and comes out as 中.txt in the downloads. Only the application's
    // origin is echoed back, and without that header a page of another origin cannot read the
    // answer.
    return new Response(new Uint8Array(attachments.get(request.url) ?? Buffer.from('attached')), {
      headers: {
        'content-type': request.url.endsWith('.wav') ? 'audio/wav' : 'text/plain',
        'content-disposition': 'inline; filename="%E4%B8%AD.txt"',
        ...(origin === 'quillstead://app' && { 'access-control-allow-origin': origin }),
      },
    })
  })
  await page.open(HOME)
})

// If the start failed, `page` is still undefined and there is nothing to close.
afterAll(() => page?.close())

describe('what a page loads', () => {
  it('shows images under their canonical addresses', async () => {
    // The handler draws its picture 7 wide, so this number shows that its answer was decoded, not
    // just requested. `decode` rejects if the image can't be used.
    const width = await page.run(`
      const image = new Image()
      image.src = 'quillstead-avatar://system/bot/Nova'
      await image.decode()
      return image.width`)
    expect(width).toBe(7)
  })

  it.each([
    ['fetch', `return (await fetch('${ATTACHMENT}')).text()`],
    ['a Request', `return (await fetch(new Request(new URL('${ATTACHMENT}')))).text()`],
    ['fetch with a header of its own', `return (await fetch('${ATTACHMENT}', { headers: { 'X-Part': '1' } })).text()`],
    [
      'XMLHttpRequest',
      `
      const request = new XMLHttpRequest()
      request.open('GET', '${ATTACHMENT}')
      await new Promise((resolve) => { request.onloadend = resolve; request.send() })
      return request.responseText`,
    ],
  ])('reads attachments with %s, in the name of the application', async (_, action) => {
    requests.length = 0
    expect(await page.run(action)).toBe('attached')
    // Exactly one, even with the `X-Part` header, for which a browser would usually send a
    // preflight to another origin first. The handler must see no such extra request.
    expect(requests).toHaveLength(1)
    expect(requests[0]!.url).toBe(ATTACHMENT)
    expect(requests[0]!.headers.get('origin')).toBe('quillstead://app')
  })

  it('cannot read what an answer does not open to it', async () => {
    previews.set('/closed', 'closed')
    // The policy lets the page connect to this scheme, but the answer has no
    // `access-control-allow-origin`, so the fetch fails. `String` turns the error into text that
    // can be compared.
    expect(await page.run(`return fetch('quillstead-preview://local/closed').then(() => 'read', String)`)).toBe(
      'TypeError: Failed to fetch',
    )
    expect(await page.run(`return (await fetch('/notes.txt')).text()`)).toBe('notes of the application')
  })

  it.each([
    ['', false],
    [' even when the engine reaches no server', true],
  ])('gets large bodies whole%s', async (_, offline) => {
    // One byte over 3 MiB, so that pieces of an even size leave a rest. The pattern repeats every
    // five bytes, which divides no power of two, so two neighbouring pieces of such a size can't
    // change places without changing the digest.
    const bytes = Buffer.alloc(3 * 1024 * 1024 + 1, 'quill')
    attachments.set(`${ATTACHMENT}large`, bytes)
    await setOffline(offline)
    // Hashed inside the page, so that a short text comes back instead of three megabytes.
    const digest = await page.run(`
      const bytes = await (await fetch('${ATTACHMENT}large')).arrayBuffer()
      return new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)).toHex()`)
    await setOffline(false)
    expect(digest).toBe(createHash('sha256').update(bytes).digest('hex'))
  })

  it('keeps a large script only if that never changes, and gets it even when it reaches no server', async () => {
    const load = async (name: string, version: string, offline = false) => {
      // The padding makes 160,000 characters and sits in a comment, so the default export is all
      // that tells the versions apart.
      largeScript = `export default '${version}' // ${'padding '.repeat(20_000)}`
      // A new document forgets its modules. Without it the second import of a name would return
      // the first module and never ask for the script. It comes before the network goes, since the
      // page itself has to load.
      await page.open(HOME)
      await setOffline(offline)
      const loaded = await page.run(`return (await import('/${name}.js')).default`)
      await setOffline(false)
      return loaded
    }
    // The elements are evaluated in order, so `old` has been loaded before `new` is offered.
    expect([await load('changing', 'old'), await load('changing', 'new')]).toEqual(['old', 'new'])
    expect([await load('lasting-1', 'old'), await load('lasting-1', 'new')]).toEqual(['old', 'old'])
    // A name of its own, since `lasting-1` is already kept and would prove nothing about loading
    // offline.
    expect(await load('lasting-2', 'new', true)).toBe('new')
  })

  async function setOffline(offline: boolean): Promise<void> {
    await page.session.send('Network.enable')
    // A throughput of -1 means no limit, so `offline` is all that changes.
    const speed = { latency: 0, downloadThroughput: -1, uploadThroughput: -1 }
    await page.session.send('Network.emulateNetworkConditions', { offline, ...speed })
  }

  it('plays media to the end and from any place', async () => {
    // 60 seconds make 2,646,000 samples of one byte, plus 44 bytes of header.
    attachments.set(`${ATTACHMENT}long.wav`, silence(60))
    requests.length = 0
    // Each `next` is called after the step that causes its event. That is early enough, because
    // media events are only sent once the running script gives way. The last place leaves 0.2
    // seconds to play until the end, and a muted video may start without a click.
    const places = await page.run(`
      const video = document.createElement('video')
      const next = (event) => new Promise((resolve, reject) => {
        video.addEventListener(event, resolve, { once: true })
        video.addEventListener('error', () => reject(new Error(video.error.message)), { once: true })
      })
      const places = []
      video.muted = true
      video.src = '${ATTACHMENT}long.wav'
      await next('loadedmetadata')
      for (const place of [59.8, 20, 59.8]) {
        video.currentTime = place
        await next('seeked')
        places.push(video.currentTime)
      }
      video.play()
      await next('ended')
      return [...places, video.duration]`)
    expect(places).toEqual([59.8, 20, 59.8, 60])
    // The shell reads the file once, however many pieces the player takes.
    expect(requests).toHaveLength(1)
  })
})

describe('foreign content in a frame', () => {
  it('runs, but reaches neither the application nor its storage', async () => {
    // The frame learns the application's address from its referrer and tries to fetch the notes
    // there. `attempt` turns a refusal into the error's name, so one message carries all four
    // outcomes.
    previews.set(
      '/site.html',
      `<script>
      const attempt = (action) => { try { return String(action()) } catch (error) { return error.name } }
      fetch(document.referrer + 'notes.txt').then((answer) => answer.text(), (error) => error.name).then((notes) =>
        parent.postMessage({
          document: attempt(() => parent.document.title),
          bridge: attempt(() => parent.bridge),
          storage: attempt(() => localStorage.getItem('token')),
          notes,
        }, '*'))
    </script>`,
    )
    // The secrets are laid out and the listener is set before the frame is added, so the frame
    // finds what it could steal and its message can't be missed.
    const seen = await page.run(`
      window.bridge = 'open'
      localStorage.setItem('token', 'secret')
      const frame = document.createElement('iframe')
      frame.src = 'quillstead-preview://local/site.html'
      const message = new Promise((resolve) => addEventListener('message', resolve, { once: true }))
      document.body.append(frame)
      return (await message).data`)
    // Storage answers `null` rather than failing: the frame has a storage of its own, in which no
    // token was ever set.
    expect(seen).toEqual({ document: 'SecurityError', bridge: 'SecurityError', storage: 'null', notes: 'TypeError' })
  })

  it.each([
    [
      'an attribute',
      `
      const frame = document.createElement('iframe')
      frame.setAttribute('src', 'quillstead-preview://local/outer.html')
      document.body.append(frame)`,
    ],
    [
      'markup',
      `
      document.body.innerHTML = '<iframe src="quillstead-preview://local/outer.html"></iframe>'`,
    ],
  ])('comes from %s too, and loads further files of its own', async (_, show) => {
    // The inner address has no host and resolves against the outer frame's, so the message only
    // comes if a frame of this scheme can load more from it. It goes to `top`, past the outer
    // frame.
    previews.set('/outer.html', '<iframe src="/inner.html"></iframe>')
    previews.set('/inner.html', '<script>top.postMessage("inner", "*")</script>')
    const message = await page.run(`
      const message = new Promise((resolve) => addEventListener('message', resolve, { once: true }))
      ${show}
      return (await message).data`)
    expect(message).toBe('inner')
  })
})

describe('downloads', () => {
  // `address` is an expression for the page to evaluate, so callers put plain addresses in quotes
  // themselves. With an empty `fileName` the link still downloads, under the name that the answer
  // or the address gives.
  const link = (address: string, fileName: string) => `
    Object.assign(document.createElement('a'), { href: ${address}, download: '${fileName}' }).click()`

  it('end under free names, and the page stays', async () => {
    await page.run('window.stays = true')
    await page.run(link(`URL.createObjectURL(new Blob(['first']))`, 'a.txt'))
    // The first file has to be there before the second is asked for, or it would be open which of
    // them becomes `a (1).txt`.
    await vi.waitFor(async () => expect(await downloaded()).toEqual({ 'a.txt': 'first' }))
    await page.run(link(`URL.createObjectURL(new Blob(['second']))`, 'a.txt'))
    await page.run([link(`'${ATTACHMENT}'`, 'b.txt'), link(`'${ATTACHMENT}'`, ''), link(`'/notes.txt'`, '')].join('\n'))
    await vi.waitFor(async () =>
      expect(await downloaded()).toEqual({
        'a.txt': 'first',
        'a (1).txt': 'second',
        'b.txt': 'attached',
        '中.txt': 'attached',
        'notes.txt': 'notes of the application',
      }),
    )
    // A page that had been left or loaded again would have lost this mark.
    expect(await page.run('return window.stays')).toBe(true)
  })

  it('come from other servers too, and a failed one leaves the page alone', async () => {
    const server = createServer(({ url }, response) => {
      if (url === '/moved') response.writeHead(302, { location: '/page.html' }).end()
      else response.writeHead(url === '/page.html' ? 200 : 404).end('<title>Elsewhere</title>')
    })
    onTestFinished(() => void server.close())
    // Port 0 lets the system pick a free one, which `address` tells afterwards.
    await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve))
    const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    // The server is on this machine, and Chromium ties requests to such addresses to a permission.
    const permission = { name: 'loopback-network' }
    await page.session.send('Browser.setPermission', { permission, setting: 'granted', origin: PAGE_ORIGIN })
    await page.run('window.stays = true')
    await page.run([link(`'${origin}/gone'`, 'gone.html'), link(`'${origin}/moved'`, 'moved.html')].join('\n'))
    // Looks for one name instead of comparing the whole folder, which still holds the downloads of
    // the test before.
    await vi.waitFor(async () => expect(Object.keys(await downloaded())).toContain('moved.html'))
    expect((await downloaded())['moved.html']).toBe('<title>Elsewhere</title>')
    // As a plain string the name would be read as a path, `html` inside `gone`. The array makes it
    // one key.
    expect(await downloaded()).not.toHaveProperty(['gone.html'])
    expect(await page.run('return window.stays')).toBe(true)
  })

  async function downloaded(): Promise<Record<string, string>> {
    const names = await readdir(page.downloadsFolder)
    const read = (name: string) => readFile(join(page.downloadsFolder, name), 'utf8')
    return Object.fromEntries(await Promise.all(names.map(async (name) => [name, await read(name)])))
  }
})

describe('navigation', () => {
  it('keeps the page when it is refused', async () => {
    page.refused.add('quillstead://app/elsewhere').add('https://example.com/')
    await page.run(`
      window.stays = true
      location.href = 'quillstead://app/elsewhere'`)
    await page.run(`location.href = 'https://example.com/'`)
    // No event tells that nothing happens, so a wrong navigation gets this long to show itself.
    await new Promise((resolve) => setTimeout(resolve, 200))
    expect(await page.run('return [window.stays, location.pathname]')).toEqual([true, '/'])
  })

  it('follows canonical addresses', async () => {
    // Listens before the address changes, so that the load can't be over first.
    const loaded = new Promise<void>((resolve) => void page.session.on('Page.loadEventFired', () => resolve()))
    await page.run(`location.href = 'quillstead://app/chats/1'`)
    await loaded
    expect(await page.run('return location.pathname')).toBe('/chats/1')
    // The tests that follow expect the home page.
    await page.open(HOME)
  })
})

describe('failures', () => {
  it.each([
    ['whose handler fails', 'quillstead://app/broken', /disk has failed/],
    ['on a scheme without a handler', 'quillstead-presentation://local/', /No handler/],
  ])('answer a request %s', async (_, address, reason) => {
    page.warnings.length = 0
    // An answer with an error status would give its number here. A failed handler has to look like
    // a failed connection instead, and its reason goes to the warnings only.
    const outcome = await page.run(`return fetch('${address}').then((answer) => answer.status, (error) => error.name)`)
    expect(outcome).toBe('TypeError')
    expect(page.warnings.map(([, error]) => String(error)).join()).toMatch(reason)
  })
})

function html(text: string): Response {
  return new Response(`<!doctype html>${text}`, { headers: { 'content-type': 'text/html; charset=utf-8' } })
}

/** A sound file of 8-bit samples, 44100 a second. */
function silence(seconds: number): Buffer {
  const rate = 44_100
  const header = Buffer.alloc(44)
  // The four dots keep the place of the length, which the next line writes over them.
  header.write('RIFF....WAVEfmt ')
  // The length of all that follows this field: 44 bytes of header less the first 8, plus the
  // samples.
  header.writeUInt32LE(36 + seconds * rate, 4)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(rate, 24)
  // Bytes a second, equal to the rate because a sample is one byte on one channel. The player gets
  // the duration from it: 2,646,000 / 44,100 = 60.
  header.writeUInt32LE(rate, 28)
  header.writeUInt16LE(1, 32)
  header.writeUInt16LE(8, 34)
  header.write('data', 36)
  header.writeUInt32LE(seconds * rate, 40)
  // Samples of 8 bits are unsigned, so silence is the middle, 128, and not 0.
  return Buffer.concat([header, Buffer.alloc(seconds * rate, 128)])
}
