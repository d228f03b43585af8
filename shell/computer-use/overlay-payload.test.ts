/*
 * Builds overlay payloads on a host with two displays side by side and checks which rectangle is
 * chosen and where the marks lie within it. The table varies the action and the source of its
 * point. The last test covers what is read from the result, and the defaults of a call without
 * arguments.
 */
import { createMemoryHost } from '@quillstead/memory-host/memory-host'
import { expect, test } from 'vitest'
import { createComputerUseOverlayPayloadBuilder } from './overlay-payload.ts'

const host = createMemoryHost()
const display = {
  id: 1,
  bounds: { x: 0, y: 0, width: 1920, height: 1080 },
  scaleFactor: 1,
  rotation: 0,
  internal: false,
}
/**
 * It begins where the first display ends, so a global x of 2100 is 180 in its own frame.
 */
const second = { ...display, id: 2, bounds: { ...display.bounds, x: 1920 } }
host.answers.displays = () => [display, second]
const build = createComputerUseOverlayPayloadBuilder({ screen: host.screen })

// The third column is the left edge of the frame, the fourth a part of the event. The drag has no
// `point`, so its end chooses the display and also serves as the mark. In the window, the width 0
// and the missing height both become 1, and the middle, 0.5, rounds to 1.
test.each([
  ['on another display', { action: 'click', point: { x: 2100, y: 300 } }, 1920, { point: { x: 180, y: 300 } }],
  [
    'on the first one',
    { action: ' click ', point: { x: 100, y: 100 } },
    0,
    { point: { x: 100, y: 100 }, label: '点击', kind: 'point' },
  ],
  [
    'a drag',
    { action: 'drag', from_point: { x: 1930, y: 5 }, to_point: { x: 1950, y: 9.6 } },
    1920,
    { point: { x: 30, y: 10 }, fromPoint: { x: 10, y: 5 }, toPoint: { x: 30, y: 10 } },
  ],
  ['without a point', { action: 'scroll', delta_y: 5 }, 0, { point: { x: 960, y: 540 }, deltaY: 5, label: '滚动' }],
  ['in a window', { action: 'type', window_rect: { x: 10.4, y: 20, width: 0 } }, 10, { point: { x: 1, y: 1 } }],
])('the mark of an action %s', (_, request, x, event) => {
  const { rect, payload } = build(request)
  expect(rect.x).toBe(x)
  expect(payload.event).toMatchObject(event)
})

test('what the result tells is marked too, and 0 keeps the mark', () => {
  const result = { input_backend: 'macos_system_events', focus_locked: true, appName: 'Notes' }
  // The 0 must come through as it is: a default chosen by truthiness would turn it into 2400.
  const { payload } = build({ action: 'type', hide_after_ms: 0, overlayId: 'a' }, result)
  expect(payload).toMatchObject({ id: 'a', hideAfterMs: 0, appName: 'Notes' })
  expect(payload.event).toMatchObject({ nativeFallback: true, focusLocked: true, cursorRestored: false })
  expect(build().payload).toMatchObject({ hideAfterMs: 2400, event: { label: '电脑操作', nativeFallback: false } })
})
