/*
 * Checks the message bridge between a page and the shell with one host and one window shared by
 * all tests. Handlers registered on `host.messages` answer the page's `bridge.invoke` and hear its
 * `bridge.send`, while `window.page.send` goes the other way to listeners set with `bridge.on`.
 * Page code runs as text through `evaluate`, and its result is compared in the test.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { HostWindow } from '../../shell/host/desktop-host.ts'
import { startTestHost, type TestHost } from './test-host.ts'

let host: TestHost
let window: HostWindow

beforeAll(async () => {
  host = await startTestHost({ '/': '<title>Hello</title>' })
  window = await host.open('quillstead://app/')
})
afterAll(() => host.close())

test('values cross unchanged both ways', async () => {
  // Values that plain JSON would lose or change: bytes, a bigint, a date, a map, `NaN`, `-0` and
  // `undefined`. The key `$` with an object of the same shape checks that ordinary data is not
  // mistaken for a marker.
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
  // The byte array is a view of 3 bytes on a buffer of 5, and the page must get a buffer of just
  // those 3. The long number is 2 to the power of 70.
  expect(seen).toEqual([3, '1180591620717411303424', 5, true, true, true, 3, values.text])
  expect(received).toStrictEqual(values)
})

test('long messages arrive whole and in order, and let short answers pass', async () => {
  host.messages.handle('long', () => '🙂'.repeat(400_000))
  host.messages.handle('short', () => 'short')
  const heard: number[] = []
  // Only lengths are kept. The emoji takes two UTF-16 units, so 200,001 of them give 400,002.
  host.messages.on('report', (_event, value) => void heard.push(String(value).length))
  // `long` is asked for first but `short` must be answered first. The order is read after both
  // have arrived.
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
  // Four kinds of failure: a handler that throws, an answer that cannot cross, a channel without a
  // handler, and an argument that cannot be cloned. The `path` put on the first error must not
  // show up in the page.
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
  // The same function is registered twice and one registration is stopped twice. The second `stop`
  // must not take the other registration with it, so a single `1` is heard.
  const heard = window.page.evaluate(`new Promise((resolve) => {
    const heard = []
    const hear = ({ at }) => heard.push(at)
    const stop = bridge.on('news', hear)
    bridge.on('news', hear)
    stop()
    stop()
    bridge.on('end', () => resolve(String(heard)))
  })`)
  // A round trip to the page, so that the listeners above are in place before anything is sent.
  await window.page.evaluate('1')
  window.page.send('news', { at: 1n })
  window.page.send('end', null)
  expect(await heard).toBe('1')
})
