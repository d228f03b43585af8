import type { MouseType, ViewInput } from '../wire.ts'
import { modifiersOf } from './view-keys.ts'

/** Passes on what the user does with the pointer, and nothing that a script of the page makes up. */
export function passOnPointer(canvas: HTMLElement, tell: (input: ViewInput) => void, focus: () => void): void {
  const pass = (type: MouseType) => (event: PointerEvent) => {
    if (!event.isTrusted) return
    if (type === 'mousePressed') {
      // Or the page would take the keyboard back.
      event.preventDefault()
      canvas.setPointerCapture(event.pointerId)
      focus()
    }
    const { offsetX: x, offsetY: y, button, buttons } = event
    tell({ kind: 'mouse', type, x, y, button, buttons, clicks: clicks(event), modifiers: modifiersOf(event) })
  }
  const clicks = createClickCounter()

  canvas.addEventListener('pointerdown', pass('mousePressed'))
  canvas.addEventListener('pointerup', pass('mouseReleased'))
  canvas.addEventListener('pointermove', pass('mouseMoved'))
  canvas.addEventListener('mousedown', (event) => event.preventDefault())
  canvas.addEventListener('contextmenu', (event) => event.preventDefault())
  canvas.addEventListener(
    'wheel',
    (event) => {
      if (!event.isTrusted) return
      event.preventDefault()
      const { offsetX: x, offsetY: y, deltaX, deltaY } = event
      const unit = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? LINE_HEIGHT : 1
      const modifiers = modifiersOf(event)
      tell({ kind: 'wheel', x, y, deltaX: deltaX * unit, deltaY: deltaY * unit, modifiers })
    },
    { passive: false },
  )
}

const LINE_HEIGHT = 40
const MAX_PAUSE_MS = 500
const MAX_DISTANCE = 4

/** Pointer events don't count clicks, as the website's own events do: a second one selects a word, a third a line. */
function createClickCounter(): (event: PointerEvent) => number {
  let last = { at: -Infinity, x: 0, y: 0, button: -1, count: 0 }
  return ({ type, timeStamp: at, offsetX: x, offsetY: y, button }) => {
    if (type !== 'pointerdown') return type === 'pointerup' ? last.count : 0
    const isNear = Math.hypot(x - last.x, y - last.y) <= MAX_DISTANCE
    const belongsToLast = isNear && button === last.button && at - last.at <= MAX_PAUSE_MS
    last = { at, x, y, button, count: belongsToLast ? last.count + 1 : 1 }
    return last.count
  }
}
