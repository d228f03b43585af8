/*
 * Mounts the chat layout in a real document and drives its separator with pointer events, then
 * checks the share of the chat pane in percent, the stored width and the emitted events. The
 * stored text is the link between the parts: a width put there before mounting is the one shown,
 * and a finished drag writes it back.
 */
import { mount } from '@vue/test-utils'
import { beforeEach, expect, it, vi } from 'vitest'
import ChatLayoutContainer from './ChatLayoutContainer.vue'

/**
 * The prefix, a colon and the panel mode key without its outer spaces: ' files ' below becomes
 * 'files'.
 */
const KEY = 'width:files'

beforeEach(() => {
  localStorage.clear()
  // With a container 1000 pixels wide, 10 pixels of pointer movement are one percent.
  vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockReturnValue(new DOMRect(100, 0, 1000, 600))
})

function show(showToolPanel = true) {
  const props = { showToolPanel, panelModeKey: ' files ', widthStorageKeyPrefix: 'width', defaultChatSectionWidth: 52 }
  const layout = mount(ChatLayoutContainer, { props, attachTo: document.body })
  const fire = (target: EventTarget, type: string, clientX: number) =>
    target.dispatchEvent(new PointerEvent(type, { clientX, pointerId: 1, isPrimary: true, bubbles: true }))
  return {
    layout,
    width: () => layout.get('[role="separator"]').attributes('aria-valuenow'),
    press: (x: number) => fire(layout.get('[role="separator"]').element, 'pointerdown', x),
    move: (x: number) => fire(window, 'pointermove', x),
    release: (x: number) => fire(window, 'pointerup', x),
  }
}

// Stored widths count from 20 to 90, both included, which is wider than the 30 to 80 of a drag.
// Text that is no number gives the default.
it.each([
  ['15', '52'],
  ['20', '20'],
  ['90', '90'],
  ['95', '52'],
  ['wide', '52'],
])('begins a stored width of %s with %s percent', (stored, shown) => {
  localStorage.setItem(KEY, stored)
  expect(show().width()).toBe(shown)
})

it('applies the last move of a drag before it stores the width, within its limits', async () => {
  const { layout, press, move, release } = show()
  press(500)
  // Both moves come before a frame is drawn, so the release applies just the second: 52 + (600 -
  // 500) / 1000 * 100 = 62, with one resize event.
  move(550)
  move(600)
  release(600)
  expect(localStorage.getItem(KEY)).toBe('62')
  expect(layout.emitted('panel-resize')).toHaveLength(1)
  expect(layout.emitted('panel-resize-end')).toEqual([
    [
      {
        chatSectionWidth: 62,
        toolPanelWidth: 38,
        containerWidth: 1000,
        panelModeKey: 'files',
        panelRect: { x: 721, y: 0, width: 379, height: 600 },
      },
    ],
  ])
  // From 62, a move by -1400 pixels would give -78 and is held at 30; from 30, one by +1400 would
  // give 170 and is held at 80.
  for (const [x, stored] of [
    [-900, '30'],
    [1900, '80'],
  ] as const) {
    press(500)
    move(x)
    release(x)
    expect(localStorage.getItem(KEY)).toBe(stored)
  }
  expect(document.body.style.cursor).toBe('')
})

it('asks for room each time the panel comes', async () => {
  const heard = vi.fn()
  window.addEventListener('quillstead:force-mini-sidebar', heard)
  const { layout } = show(false)
  expect(heard).not.toHaveBeenCalled()
  for (const showToolPanel of [true, false, true]) await layout.setProps({ showToolPanel } as object)
  expect(heard).toHaveBeenCalledTimes(2)
  window.removeEventListener('quillstead:force-mini-sidebar', heard)
})
