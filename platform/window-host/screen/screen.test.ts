/*
 * Checks the screen service against a virtual display, then the environments in which it must
 * refuse, and finally the choice of the nearest display, which needs no X11 at all.
 */
import { expect, onTestFinished, test } from 'vitest'
import { openVirtualDisplay } from '../../../tests/window-host/virtual-display.ts'
import type { Display } from '../../../shell/host/desktop-host.ts'
import { nearestDisplay } from './nearest-display.ts'
import { createScreen } from './screen.ts'

const complain = (error: unknown) => expect.fail(String(error))

test('the screens can be asked for once they are connected', async ({ skip }) => {
  const name = await openVirtualDisplay(onTestFinished)
  if (!name) return skip('Xvfb is missing')
  const screen = createScreen({ env: { DISPLAY: name }, complain })
  onTestFinished(screen.close)
  // `displays` answers synchronously from the open connection and doesn't connect by itself, so it
  // throws until `connect` has finished.
  expect(screen.displays).toThrow(expect.objectContaining({ code: 'CAPABILITY_UNAVAILABLE' }))
  await screen.connect()
  const { id, bounds } = screen.primary()
  expect(bounds).toEqual({ x: 0, y: 0, width: 1280, height: 900 })
  const [source, ...others] = await screen.sources({ kinds: ['screen'], width: 640, height: 640, icons: false })
  // 1280 × 900 fitted into 640 × 640 is halved to 640 × 450, which keeps the proportions.
  expect(source).toMatchObject({ id: `screen:${id}`, displayId: `${id}`, thumbnail: { width: 640, height: 450 } })
  expect(others).toEqual([])
})

// The first two are refused by the look at the environment; on Linux the third gets as far as
// connecting, and that error is wrapped in the same code.
test.each([
  ['no display', {}],
  ['Wayland', { DISPLAY: ':0', WAYLAND_DISPLAY: 'wayland-0' }],
  ['a display that has gone', { DISPLAY: ':32123' }],
])('%s refuses everything', async (_, env) => {
  const screen = createScreen({ env, complain })
  await expect(screen.connect()).rejects.toMatchObject({ code: 'CAPABILITY_UNAVAILABLE' })
})

test('a point beyond all displays belongs to the one that is least far away', () => {
  const display = (id: number, x: number): Display => ({
    id,
    bounds: { x, y: 0, width: 100, height: 100 },
    scaleFactor: 1,
    rotation: 0,
    internal: false,
  })
  const both = [display(1, 0), display(2, 100)]
  const at = (x: number, y: number) => nearestDisplay(both, { x, y }).id
  // The first display covers x from 0 to 99, so 100 is already the second's. The point (120, 400)
  // is 301 below both, but also 21 to the right of the first.
  expect([at(99, 5), at(100, 5), at(120, 400), at(-50, -50)]).toEqual([1, 2, 2, 1])
})
