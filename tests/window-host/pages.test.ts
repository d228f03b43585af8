/*
 * Checks what pages, frames, workers and previews may do, and what the shell hears of it. One host
 * serves the `pages` table, and most tests share the window opened at the start, so each removes
 * its listeners and loads the page it needs. Scripts run in a page through `evaluate`, whereas
 * `playUser` produces real input, and the difference between the two is what several tests are
 * about. Results that arrive as messages or events are polled with `vi.waitFor`.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { HostWindow } from '../../shell/host/desktop-host.ts'
import { playUser, startTestHost, type TestHost } from './test-host.ts'

let host: TestHost
let window: HostWindow

/**
 * Three frames try to reach the bridge and report into `seen`. The preview is fixed to the top
 * left corner, where a later click at 20, 20 must land. It is appended to the root element because
 * the body does not exist yet when this script runs. The sandboxed frame has an origin of its own,
 * so touching `top.bridge` throws.
 */
const frames = `<script>
  seen = []
  onmessage = ({ data }) => seen.push(data)
  const preview = document.createElement('iframe')
  preview.style = 'position: fixed; top: 0; left: 0'
  preview.src = 'quillstead-preview://local/frame'
  document.documentElement.append(preview)
</script>
<iframe srcdoc="<script>parent.postMessage('srcdoc ' + typeof bridge, '*')</script>"></iframe>
<iframe sandbox="allow-scripts" srcdoc="<script>
  try { top.bridge } catch (error) { parent.postMessage('sandbox ' + error.name, '*') }
</script>"></iframe>`

/** Tries by itself what only the user may do there. */
const previewFrame = `<a target="_blank" href="https://example.com/from-frame">A link as wide as the frame</a><script>
  try { top.bridge } catch (error) { parent.postMessage('preview ' + error.name + typeof bridge, '*') }
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'k', ctrlKey: true, bubbles: true }))
  document.querySelector('a').click()
  open('https://example.com/opened')
  location.href = 'mailto:a@b.c'
</script>`

/**
 * One worker belongs to the page and one to a sandboxed frame, which has an origin of its own and
 * passes the news on through its parent.
 */
const workers = `<script>
  seen = []
  onmessage = ({ data }) => seen.push(data)
  const source = URL.createObjectURL(new Blob(['postMessage("page works"); close()']))
  new Worker(source).onmessage = ({ data }) => seen.push(data)
</script>
<iframe sandbox="allow-scripts" srcdoc="<script>
  const source = URL.createObjectURL(new Blob(['postMessage(1)']))
  new Worker(source).onmessage = () => parent.postMessage('frame works', '*')
</script>"></iframe>`

/**
 * The same paths are served under both schemes: tests load `/preview` and `/restless` as previews
 * and the others as pages of the app.
 */
const pages = {
  '/': `<title>Home</title>
    <a id="mail" href="mailto:a@b.c">Mail</a>
    <a id="route" href="quillstead://app/next">Next</a>`,
  '/next': '<title>Next</title>',
  '/frames': frames,
  '/frame': previewFrame,
  '/workers': workers,
  '/preview': '<title>Preview</title>',
  '/restless': `<a href="https://example.com/link">A link</a><script>
    tries = 0
    setInterval(() => { location.href = 'https://example.com/' + tries++ }, 20)
  </script>`,
}

beforeAll(async () => {
  // The first window of this host. A later test counts on that when it looks for page 2.
  host = await startTestHost(pages)
  window = await host.open('quillstead://app/')
})
afterAll(() => host.close())

test('values cross unchanged both ways', async () => {
  // The bytes are a window of 3 on a buffer of 5, starting at offset 1, so both a wrong offset and
  // a whole buffer sent along would show.
  const values = {
    bytes: new Uint8Array([9, 8, 0, 1, 9]).subarray(1, 4),
    floats: new Float32Array([1.5, -2]),
    big: 2n ** 70n,
    date: new Date(5),
    map: new Map([['a', new Set([1])]]),
    odd: [Number.NaN, -0, Number.NEGATIVE_INFINITY, undefined],
    absent: undefined,
    $: { $: 'date' },
    text: '漢字 \u2028 "quoted" 🙂',
  }
  let received: unknown
  // The assignment is also the returned value, so the page gets back what the shell has just
  // received.
  host.messages.handle('echo', (_event, value) => (received = value))
  host.messages.handle('give', () => values)
  // The page looks for itself before it sends the values back.
  const seen = await window.page.evaluate(`bridge.invoke('give').then(async (values) => {
    const { bytes, big, date, map, odd } = values
    const back = await bridge.invoke('echo', values)
    return [
      bytes instanceof Uint8Array && bytes.buffer.byteLength, String(big), date.getTime(), map.get('a').has(1),
      Object.is(odd[1], -0), 'absent' in values, back.bytes.length, back.text,
    ]
  })`)
  expect(seen).toEqual([3, '1180591620717411303424', 5, true, true, true, 3, values.text])
  // The strict comparison also tells a key holding `undefined` from a missing one.
  expect(received).toStrictEqual(values)
})

test('long messages arrive whole and in order, and let short answers pass', async () => {
  host.messages.handle('long', () => '🙂'.repeat(400_000))
  host.messages.handle('short', () => 'short')
  const heard: number[] = []
  host.messages.on('report', (_event, value) => void heard.push(String(value).length))
  // The two reports are sent back to back, a huge one before a tiny one, and must be heard in that
  // order. Answers are different: the short one may overtake the long one, which was asked for
  // earlier.
  const [order, length] = await window.page.evaluate<[string[], number]>(`(async () => {
    const order = []
    bridge.send('report', '🙂'.repeat(200_001))
    bridge.send('report', 'x')
    const long = bridge.invoke('long').then((text) => { order.push('long'); return text })
    await bridge.invoke('short').then(() => order.push('short'))
    return [(await long, order), (await long) === '🙂'.repeat(400_000)]
  })()`)
  expect([order, length, heard]).toEqual([['short', 'long'], true, [400_002, 1]])
})

test('of a failure only the message reaches the page', async () => {
  host.messages.handle('fail', () => {
    throw Object.assign(new Error('Disk full'), { path: '/secret' })
  })
  host.messages.handle('function', () => () => {})
  // Each call is caught on its own, so one failure does not hide the others. The stack is searched
  // for `platform` to see that no file paths of the shell come along.
  const failures = await window.page.evaluate(`Promise.all([
    bridge.invoke('fail'), bridge.invoke('function'), bridge.invoke('nobody'), bridge.invoke('echo', () => {}),
  ].map((call) => call.catch((error) => [error.message, error.path, error.stack.includes('platform')])))`)
  expect(failures).toEqual([
    ['Disk full', null, false],
    ['A function cannot cross between a page and the shell', null, false],
    ['Nobody answers on "nobody"', null, false],
    [expect.stringContaining('could not be cloned'), null, false],
  ])
})

test('events reach every listener until it stops', async () => {
  // `stop` belongs to one registration and not to the function, so calling it twice still leaves
  // the second registration listening.
  const heard = window.page.evaluate(`new Promise((resolve) => {
    const heard = []
    const hear = ({ at }) => heard.push(at)
    const stop = bridge.on('news', hear)
    bridge.on('news', hear)
    stop()
    stop()
    bridge.on('end', () => resolve(String(heard)))
  })`)
  // Evaluations are answered by the page, so once this one returns, the listeners registered
  // before it exist.
  await window.page.evaluate('1')
  window.page.send('news', { at: 1n })
  window.page.send('end', null)
  expect(await heard).toBe('1')
})

test('a reload raises "document" before the page speaks', async () => {
  const order: string[] = []
  const stop = [
    window.page.on('document', () => order.push('document')),
    window.page.on('load-finished', () => order.push('loaded')),
    host.messages.on('hello', () => order.push('hello')),
  ]
  await window.page.evaluate('location.reload()')
  // Waits for the new document to finish loading, because a message evaluated earlier could still
  // run in the old one.
  await vi.waitFor(() => expect(order).toEqual(['document', 'loaded']))
  await window.page.evaluate('bridge.send("hello")')
  await vi.waitFor(() => expect(order).toEqual(['document', 'loaded', 'hello']))
  // The window lives on in the next tests, so the listeners are taken off.
  stop.forEach((off) => off())
})

test('the shell is asked before the page navigates, and its own loads need no permission', async () => {
  const asked: string[] = []
  // Refuses whatever leaves the app's own scheme and notes every address it is asked about, the
  // allowed ones included.
  const stop = window.page.on('will-navigate', (event, url) => {
    asked.push(url)
    if (!url.startsWith('quillstead:')) event.preventDefault()
  })
  await window.page.evaluate('location.href = "https://example.com/"')
  await vi.waitFor(() => expect(asked).toEqual(['https://example.com/']))
  await window.page.evaluate('document.querySelector("#mail").click()')
  await vi.waitFor(() => expect(asked).toEqual(['https://example.com/', 'mailto:a@b.c']))
  await window.page.evaluate('location.href = URL.createObjectURL(new Blob(["<p>Made by the page"]))')
  // `splice(2)` takes the blob address out again, since its random part cannot be compared later.
  // While the address is missing it returns an empty list, and the check is repeated.
  await vi.waitFor(() => expect(asked.splice(2)).toEqual([expect.stringMatching('^blob:')]))
  // All three attempts were refused, so the first page is still there.
  expect(await window.page.evaluate('document.title')).toBe('Home')

  await window.page.evaluate('document.querySelector("#route").click()')
  await vi.waitFor(async () => expect(await window.page.evaluate('document.title')).toBe('Next'))
  // A load by the shell itself. It does not appear in the list below, which ends with the link
  // that the page followed.
  await window.load('quillstead://app/')
  expect(asked).toEqual(['https://example.com/', 'mailto:a@b.c', 'quillstead://app/next'])
  stop()
})

test('the shell opens the windows that a page asks for, and they know no opener', async () => {
  const asked: string[] = []
  // The event only tells what is wanted; a window comes about because this listener opens one, and
  // it does so for the app's own schemes alone.
  const stop = window.page.on('window-wanted', (url) => {
    asked.push(url)
    if (url.startsWith('quillstead')) void host.open(url)
  })
  const results = await window.page.evaluate(`[
    open('https://example.com/a'), open('quillstead-preview://local/preview'), open('https://example.com/b', 'name'),
  ].map((opened) => opened === null)`)
  // The two calls without a name return `null`. The one with a name does not, yet it still reaches
  // the shell as a wish and opens no window.
  expect(results).toEqual([true, true, false])
  await vi.waitFor(() =>
    expect(asked).toEqual(['https://example.com/a', 'quillstead-preview://local/preview', 'https://example.com/b']),
  )
  // The window is opened without being waited for, so page 2 may not exist or be ready on the
  // first tries.
  await vi.waitFor(async () => {
    const preview = host.windows.pageById(2)!
    expect(await preview.evaluate('[document.title, opener, typeof bridge]')).toEqual(['Preview', null, 'undefined'])
  })
  // The two web addresses were noted but opened nothing.
  expect(host.windows.pageById(3)).toBeNull()
  stop()
})

test('frames never reach the bridge, and the shell hears from them only what the user does there', async () => {
  const pressed = vi.fn()
  // A set, because the click below may be repeated and ask for the same address more than once.
  const wanted = new Set<string>()
  const stop = [
    window.page.captureKeys([{ key: 'k', command: true, shift: false }], pressed),
    window.page.on('window-wanted', (url) => void wanted.add(url)),
  ]
  await window.load('quillstead://app/frames')
  // The messages come in no fixed order, hence the sorting. The first text is the error's name
  // directly followed by the type of `bridge`.
  await vi.waitFor(async () =>
    expect((await window.page.evaluate<string[]>('seen')).sort()).toEqual([
      'preview SecurityErrorundefined',
      'sandbox SecurityError',
      'srcdoc undefined',
    ]),
  )
  const user = await playUser(window)
  await vi.waitFor(async () => {
    // Until the frame has been painted the click goes to the page below it.
    await user.click(20, 20)
    // The frame's script clicked the same link and called `open` by itself. The address of that
    // `open` must be missing here.
    expect([...wanted]).toEqual(['https://example.com/from-frame'])
  })
  await user.press('k', { control: true })
  // The handler gets the position of the key in the list, here 0. The frame had already sent
  // itself a made-up Ctrl+K, and exactly one call shows that it did not count.
  await vi.waitFor(() => expect(pressed).toHaveBeenCalledExactlyOnceWith(0))
  stop.forEach((off) => off())
})

test('workers run, of the page and of its frames', async () => {
  await window.load('quillstead://app/workers')
  await vi.waitFor(async () =>
    expect((await window.page.evaluate<string[]>('seen')).sort()).toEqual(['frame works', 'page works']),
  )
})

test('a preview in a window of its own leads out of it only with the user', async () => {
  const preview = await host.open('quillstead-preview://local/restless')
  const asked: string[] = []
  // Refuses every navigation, so that the page stays and its timer keeps trying.
  preview.page.on('will-navigate', (event, url) => {
    event.preventDefault()
    asked.push(url)
  })
  preview.page.on('window-wanted', (url) => void asked.push(url))
  // Waits until the page has tried at least six times, since an empty list proves nothing before
  // that.
  await vi.waitFor(async () => expect(await preview.page.evaluate('tries')).toBeGreaterThan(5))
  expect(asked).toEqual([])
  await (await playUser(preview)).click(20, 15)
  // The link is reported by its own address, without any of the numbered ones that the timer
  // tries.
  await vi.waitFor(() => expect(asked).toEqual(['https://example.com/link']))
})

test('a preview can have the engine ask the user for nothing but a file', async () => {
  const preview = await host.open('quillstead-preview://local/preview')
  // Returns the features from the list that the document's policy allows, together with whether
  // the directory picker exists.
  const askFor = (features: string[]) =>
    `[${JSON.stringify(features)}.filter((name) => document.featurePolicy.allowsFeature(name)), typeof showDirectoryPicker]`
  const features = ['display-capture', 'usb', 'serial', 'hid', 'publickey-credentials-get']
  // The app's own page is allowed all five, which shows that the engine knows these names. The
  // empty list for the preview is therefore a refusal and not a misspelling.
  expect(await window.page.evaluate(askFor(features))).toEqual([features, 'undefined'])
  expect(await preview.page.evaluate(askFor(features))).toEqual([[], 'undefined'])
  // A feature that the preview does have, so the empty list above is not simply what a preview
  // always answers.
  expect(await preview.page.evaluate(askFor(['fullscreen']))).toEqual([['fullscreen'], 'undefined'])
})
