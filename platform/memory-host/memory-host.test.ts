/*
 * Drives the in-memory host from both ends: a test registers shell handlers and listeners, then
 * plays the page, the user or the system through the page, the window, `answers` or the launch
 * methods. Each test creates its own host, so window ids begin at 1 and nothing carries over. A
 * new window has loaded nothing yet, so tests that need its page script reload first. Some effects
 * arrive in a later turn, which is why a few assertions wait for `setImmediate`.
 */
import { expect, test, vi } from 'vitest'
import type { HostPage, PageMessages, WindowOptions } from '../../shell/host/desktop-host.ts'
import { createMemoryHost } from './memory-host.ts'

/**
 * The page script is source text that runs as a function body with `messages` as its parameter.
 * Here it exposes `bridge`, whose `ask` forwards its arguments to the shell's `ask` handler.
 */
const options: WindowOptions = {
  width: 800,
  height: 600,
  title: 'Test',
  backgroundColor: 'white',
  pageScript: "messages.expose('bridge', { ask: (...args) => messages.invoke('ask', ...args) })",
  spellcheck: true,
  backgroundThrottling: false,
}

test('a page asks the shell through the object of its page script', async () => {
  const host = createMemoryHost()
  const page = host.windows.create(options).page
  const seen = vi.fn()
  host.messages.handle('ask', ({ sender }, value) => {
    seen(sender.id, value)
    return value
  })
  // Without this load `exposed('bridge')` would throw, because creating the window doesn't run the
  // page script.
  await page.reload()
  // A view of the bytes 1, 2 inside a buffer of four. The answer must own a buffer of just 2
  // bytes, so the neighbouring 9s have not crossed with it.
  const pool = new Uint8Array([9, 1, 2, 9]).subarray(1, 3)
  // Plain JSON would lose or change these: a Date, a Map with a bigint key, `undefined` and NaN.
  // `toStrictEqual` also tells an undefined property from an absent one.
  const value = { pool, when: new Date(5), map: new Map([[1n, undefined]]), nothing: undefined, not: NaN }
  const answer = await page.exposed<{ ask<T>(value: T): Promise<T> }>('bridge').ask(value)

  expect(answer).toStrictEqual(value)
  expect(answer.pool).not.toBe(pool)
  expect(answer.pool.buffer.byteLength).toBe(2)
  expect(seen).toHaveBeenCalledWith(page.id, value)
  // Exposed objects are in scope by name for evaluated scripts, and `evaluate` waits for the
  // promise that `ask` returns.
  expect(await page.evaluate('bridge.ask(1 + 1)')).toBe(2)
})

test('of a failure only the message reaches the page, and functions cross in neither direction', async () => {
  const host = createMemoryHost()
  const { messages } = host.windows.create(options).page
  host.messages.handle('fail', () => {
    throw Object.assign(new TypeError('No such file'), { code: 'ENOENT' })
  })
  // The outer function is the handler and the inner one its answer, so the refusal happens on the
  // way back to the page.
  host.messages.handle('function', () => () => 1)

  const failure: unknown = await messages.invoke('fail').catch((error: unknown) => error)
  expect(failure).toStrictEqual(new Error('No such file'))
  expect(failure).not.toHaveProperty('code')
  await expect(messages.invoke('function')).rejects.toThrow('function cannot cross')
  // This handler would throw "No such file", so the other message shows that the argument was
  // refused first.
  await expect(messages.invoke('fail', () => 1)).rejects.toThrow('function cannot cross')
  await expect(messages.invoke('nobody')).rejects.toThrow('nobody')
})

test('a reload keeps the page and its id but takes listeners and answers from the old document', async () => {
  const host = createMemoryHost()
  const { page } = host.windows.create(options)
  const order: string[] = []
  let finish = () => {}
  host.messages.handle('slow', () => new Promise<void>((resolve) => (finish = resolve)))
  page.on('document', () => order.push('document'))
  page.on('load-finished', () => order.push('load-finished'))
  const old = page.messages
  const heard = vi.fn()
  old.on('event', heard)
  // `heard` takes both outcomes, so a rejection of the old call would fail the test just as an
  // answer would.
  old.invoke('slow').then(heard, heard)

  await page.reload()
  finish()
  page.send('event', 1)
  // Gives late callbacks a turn to run; checked at once, the next assertion could pass too early.
  await new Promise(setImmediate)
  expect(heard).not.toHaveBeenCalled()
  expect(page.messages).not.toBe(old)
  expect(page.sent).toEqual([{ channel: 'event', payload: 1 }])
  expect(order).toEqual(['document', 'load-finished'])
})

test('windows keep their state at once, and the end of the last one is told', async () => {
  const host = createMemoryHost()
  const allClosed = vi.fn()
  host.app.on('all-windows-closed', allClosed)
  const first = host.windows.create(options)
  const second = host.windows.create(options)
  const destroyed: HostPage[] = []
  for (const { page } of [first, second]) page.on('destroyed', () => destroyed.push(page))

  expect([first.isFocused(), second.isFocused()]).toEqual([false, true])
  second.minimize()
  expect([second.isFocused(), second.isMinimized()]).toEqual([false, true])
  first.close()
  expect([first.isDestroyed(), host.windows.pageById(first.page.id)]).toEqual([true, null])
  second.destroy()
  // The repeat must change nothing: `destroyed` still lists each page once and `allClosed` is
  // called once.
  second.destroy()
  expect(destroyed).toEqual([first.page, second.page])
  expect(allClosed).not.toHaveBeenCalled()
  await new Promise(setImmediate)
  expect(allClosed).toHaveBeenCalledOnce()
  // Ids count on after windows are gone: 1 and 2 were used, so this one is 3.
  expect(host.windows.create(options).page.id).toBe(3)
})

test('the user, links and other launches are played by the test', async () => {
  const host = createMemoryHost()
  const { page } = host.windows.create(options)
  // Only https links are cancelled, so the first `navigate` below answers false and the second
  // loads its page.
  page.on('will-navigate', (event, url) => url.startsWith('https:') && event.preventDefault())
  const wanted = vi.fn()
  page.on('window-wanted', wanted)
  const pressed = vi.fn()
  const off = page.captureKeys([{ key: 'n', command: true, shift: true }], pressed)

  expect(await page.navigate('https://example.com/')).toBe(false)
  expect(await page.navigate('quillstead://app/a')).toBe(true)
  page.wantWindow('https://example.com/')
  expect(wanted).toHaveBeenCalledExactlyOnceWith('https://example.com/', 'application')
  // Matches the chord registered as `n`, since the case of the key is ignored; the listener
  // receives its index, 0.
  expect(page.pressKeys({ key: 'N', command: true, shift: true })).toBe(true)
  expect(pressed).toHaveBeenCalledExactlyOnceWith(0)
  off()
  expect(page.pressKeys({ key: 'N', command: true, shift: true })).toBe(false)

  expect(await host.dialogs.save(null, {})).toBeNull()
  // Answers are looked up at each call, so replacing one works after the host has been created.
  host.answers.save = () => '/tmp/chosen'
  expect(await host.dialogs.save(null, {})).toBe('/tmp/chosen')
  host.app.on('open-url', (event, url) => url === 'quillstead:task' && event.preventDefault())
  expect([host.openUrl('quillstead:task'), host.openUrl('https://example.com/')]).toEqual([true, false])
})

test('nothing leaves the process until the test answers', async () => {
  const host = createMemoryHost()
  await expect(host.net.fetch('https://example.com/')).rejects.toThrow('failed to connect')
  await expect(host.processes.run('ls', [], {})).rejects.toMatchObject({ code: 'ENOENT' })
  // A missing program is reported by an `error` event after `spawn` has returned, which leaves
  // time to attach the listener.
  const failure = await new Promise((resolve) => host.processes.spawn('ls', [], {}).once('error', resolve))
  expect(failure).toMatchObject({ code: 'ENOENT' })

  // This answer never settles, so only the abort can end the request.
  host.answers.fetch = () => new Promise(() => {})
  const stop = new AbortController()
  const hanging = host.net.fetch('https://example.com/', { signal: stop.signal })
  stop.abort(new Error('enough'))
  await expect(hanging).rejects.toThrow('enough')
})

test('a page script may also be run by hand', async () => {
  const host = createMemoryHost({ platform: 'darwin', env: { TRACE: '1' } })
  const { messages, exposed } = host.windows.create(options).page
  // Nothing is loaded here, so `options.pageScript` never runs and `tools` comes from this call
  // alone.
  const script = ({ expose, platform, env }: PageMessages) => expose('tools', { platform, trace: env.TRACE })
  script(messages)
  expect(exposed('tools')).toEqual({ platform: 'darwin', trace: '1' })
})
