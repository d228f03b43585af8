/*
 * Drives the overlay manager against an in-memory host, where windows, sent messages and page
 * loads can be inspected. The first test follows one window through showing, updating, hiding,
 * reuse and its end after a rest. The second covers a page that never finishes loading and one
 * that fails to load.
 */
import { createMemoryHost } from '@quillstead/memory-host/memory-host'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createComputerUseOverlayManager } from './overlay-window.ts'

const RECT = { x: 10, y: 20, width: 300, height: 200 }

/**
 * Each test gets a host and a manager of its own, since the manager remembers its current window.
 * `load` stands for the loading of the page, and a test can make it hang or fail.
 */
function setUp() {
  const host = createMemoryHost()
  const load = vi.fn<(url: string) => void | Promise<void>>()
  host.answers.load = load
  const warn = vi.fn<(line: string) => void>()
  const overlay = createComputerUseOverlayManager({
    createOverlay: host.windows.createOverlay,
    screen: host.screen,
    pageScript: '',
    applicationUrl: 'quillstead://app/',
    locale: async () => 'zh-CN',
    now: () => 'now',
    logger: { warn },
  })
  return { host, load, warn, overlay }
}

test('one overlay shows the newest mark, and hiding takes it off the screen', async () => {
  // The manager's rest is measured in minutes, so the clock is moved by hand.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { host, load, overlay } = setUp()
  expect(await overlay.show({ rect: RECT, payload: { id: 'a' } })).toMatchObject({ status: 'shown', rect: RECT })
  expect(load).toHaveBeenCalledExactlyOnceWith('quillstead://app/?window=computer-use-overlay&locale=zh-CN')
  // A width of 0 counts as left out, just like the missing height, so both come from the display.
  // The request has no `rect` and no `payload` and is read as both itself.
  expect(await overlay.show({ id: 'b', x: 5, y: 5, width: 0 })).toMatchObject({
    rect: { x: 5, y: 5, width: 1280, height: 900 },
  })
  const [window, ...others] = host.windows.all()
  expect(others).toEqual([])
  expect(window!.isVisible()).toBe(true)
  expect(window!.page.sent.at(-1)).toEqual({
    channel: 'quillstead:event:computer-use-overlay:update',
    payload: expect.objectContaining({ id: 'b', frame: { width: 1280, height: 900 }, shownAt: 'now' }),
  })
  expect(await overlay.hide()).toEqual({ status: 'hidden', windowLabel: 'computer-use-overlay' })
  expect(window!.isVisible()).toBe(false)
  expect(window!.page.sent.at(-1)).toMatchObject({ channel: 'quillstead:event:computer-use-overlay:hide' })

  // The next mark needs no new page; only when none comes for long it ends.
  await overlay.show({ rect: RECT, payload: { id: 'c', hideAfterMs: 0 } })
  expect(host.windows.all()).toEqual([window])
  expect(window!.isVisible()).toBe(true)
  expect(load).toHaveBeenCalledOnce()
  // A mark with `hideAfterMs` 0 starts no timer, so the window outlasts even ten minutes.
  vi.advanceTimersByTime(600_000)
  expect(host.windows.all()).toEqual([window])
  // Hiding starts the rest of 60 seconds, after which the window is destroyed. Hiding once more
  // without a window still answers as usual.
  await overlay.hide()
  vi.advanceTimersByTime(600_000)
  expect(host.windows.all()).toEqual([])
  expect(await overlay.hide()).toMatchObject({ status: 'hidden' })
})

test('hiding ends the wait for a page that never loads, and a failed load is only told', async () => {
  const { host, load, warn, overlay } = setUp()
  // Only the first load hangs. The wait below makes sure that it has begun before the overlay is
  // hidden.
  load.mockReturnValueOnce(new Promise(() => {}))
  const shown = overlay.show({ rect: RECT, payload: {} })
  await vi.waitFor(() => expect(load).toHaveBeenCalled())
  // As the page hasn't settled, hiding destroys the window instead of keeping it. Its `closed`
  // event is what lets the pending `show` return.
  await overlay.hide()
  expect(await shown).toMatchObject({ rect: RECT })

  // The destroyed window can't be reused, so this call opens a new one and loads again. The
  // failure reaches the logger, not the caller, and the window stays.
  load.mockRejectedValueOnce(new Error('no page'))
  await overlay.show({ rect: RECT, payload: {} })
  expect(warn).toHaveBeenCalledExactlyOnceWith(
    expect.stringMatching(/^\[computer-use-overlay\] load failed: .*no page$/),
  )
  expect(host.windows.all()).toHaveLength(1)
})
