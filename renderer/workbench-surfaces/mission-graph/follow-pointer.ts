/*
 * Turns one press into a stream of distances and a single end, with listeners on the pressed
 * element that ignore other pointers.
 */
import type { Point } from './frame-layout.ts'

/** Follows the pointer that has just pressed an element, until it lets go. Distances count from the press. */
export function followPointer(press: PointerEvent, on: { move(distance: Point): void; end(): void }): void {
  // The browser sets `currentTarget` only while the event is being dispatched, so this has to run
  // inside the press handler.
  const element = press.currentTarget as HTMLElement
  const following = new AbortController()
  const { signal } = following
  const ofSamePointer = (act: (event: PointerEvent) => void) => (event: PointerEvent) => {
    if (event.pointerId === press.pointerId) act(event)
  }
  const move = ({ clientX, clientY }: PointerEvent) =>
    on.move({ x: clientX - press.clientX, y: clientY - press.clientY })
  const end = () => {
    // Removes all three listeners at once, so `end` runs once per press.
    following.abort()
    on.end()
  }
  element.setPointerCapture(press.pointerId)
  element.addEventListener('pointermove', ofSamePointer(move), { signal })
  element.addEventListener('pointerup', ofSamePointer(end), { signal })
  element.addEventListener('pointercancel', ofSamePointer(end), { signal })
}
