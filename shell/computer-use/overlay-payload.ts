/*
 * Turns a request for an action, and its result if there is one, into the screen rectangle of the
 * overlay and the payload that its page draws. The rectangle is settled first, because the points
 * arrive in screen coordinates and are then made relative to it. Fields are looked up in the
 * request before the result, while the backend, focus and cursor flags come from the result alone.
 * Nothing is kept between calls; the only outside state is the host's displays, asked when the
 * request names no rectangle.
 */
import { randomUUID } from 'node:crypto'
import { fieldsOf, parameter, textParameter, type Fields } from '@quillstead/computer-use-helper/two-forms'
import type { ComputerUseOverlayPayload, ComputerUsePoint as Point } from '@quillstead/types/computer-use'
import type { HostScreen, Rect } from '../host/desktop-host.ts'
import { computerUseActionLabel, computerUseOverlayKind } from './action-words.ts'

/**
 * Stands in only for a missing time. An explicit 0 is kept.
 */
const USUAL_MARK_MS = 2400

/** The builder takes the host's displays for granted: connect its screen first. */
export function createComputerUseOverlayPayloadBuilder({
  screen,
}: {
  screen: Pick<HostScreen, 'nearest' | 'primary'>
}) {
  if (!screen) throw new Error('createComputerUseOverlayPayloadBuilder requires screen')

  return function buildComputerUseOverlayPayload(
    request: Fields = {},
    result: Fields = {},
  ): { rect: Rect; payload: ComputerUseOverlayPayload } {
    // With `??` a 0 or false in the request still wins over the result. Texts use `||` instead, so
    // an empty one gives way to the result's.
    const either = (name: string) => parameter(request, name) ?? parameter(result, name)
    const textOfEither = (name: string) => textParameter(request, name) || textParameter(result, name)
    const action = textOfEither('action')
    // A given overlay rectangle goes first, then the window, and only without both the whole
    // display.
    const rect = toRect(parameter(request, 'overlayRect') || parameter(request, 'windowRect') || boundsAround(either))
    const localPoint = (name: string) => toLocal(toPoint(either(name)), rect)
    const [point, fromPoint, endPoint] = [localPoint('point'), localPoint('fromPoint'), localPoint('toPoint')]
    // Read once, so that a generated id and the event's key carry the same time.
    const now = Date.now()
    const backendLabel = textParameter(result, 'inputBackend')
    return {
      rect,
      payload: {
        id: textParameter(request, 'overlayId') || `computer-use:${now}:${randomUUID()}`,
        frame: { width: rect.width, height: rect.height },
        targetId: parameter(request, 'targetId') || null,
        targetKind: parameter(request, 'targetKind') || 'display',
        appName: textOfEither('appName'),
        bundleId: textOfEither('bundleId'),
        windowId: textOfEither('windowId'),
        blocking: Boolean(request.blocking),
        hideAfterMs: Number(parameter(request, 'hideAfterMs') ?? USUAL_MARK_MS),
        event: {
          key: `${action}:${now}`,
          kind: computerUseOverlayKind(action),
          point: endPoint ?? point ?? fromPoint ?? middleOf(rect),
          fromPoint,
          toPoint: endPoint,
          rect: request.rect || parameter(request, 'targetRect') || null,
          deltaX: Number(either('deltaX')) || 0,
          deltaY: Number(either('deltaY')) || 0,
          label: computerUseActionLabel(action),
          backendLabel,
          nativeFallback: backendLabel.includes('system_events'),
          focusLocked: Boolean(parameter(result, 'focusLocked')),
          cursorRestored: Boolean(parameter(result, 'cursorRestored')),
        },
      },
    }
  }

  /** The display on which it happens. */
  function boundsAround(either: (name: string) => unknown): Rect {
    // The start of a drag isn't consulted: a drag from one display to another is marked on the one
    // where it ends. Without a usable point the primary display is taken.
    const point = toPoint(either('point') || either('toPoint'))
    return (point ? screen.nearest(point) : screen.primary()).bounds
  }
}

function toPoint(value: unknown): Point | null {
  const { x, y } = fieldsOf(value)
  // Nothing is converted here: a coordinate given as text, such as "5", makes the whole point
  // null, and so does a missing one.
  return Number.isFinite(x) && Number.isFinite(y) ? { x: Math.round(x as number), y: Math.round(y as number) } : null
}

function toRect(value: unknown): Rect {
  const { x, y, width, height } = fieldsOf(value)
  // Unlike a point, a rectangle accepts numbers given as text, and what can't be read as a number
  // becomes 0. Width and height are then raised to at least 1, so the frame is never empty.
  const whole = (number: unknown) => Math.round(Number(number)) || 0
  return { x: whole(x), y: whole(y), width: Math.max(1, whole(width)), height: Math.max(1, whole(height)) }
}

/** What lies outside of the frame is taken for local already. */
function toLocal(point: Point | null, { x, y, width, height }: Rect): Point | null {
  if (!point) return null
  // All four edges count as inside. With x 1920 and width 1920, a point at 2100 becomes 180, while
  // one at 100 lies outside and stays 100.
  const isInside = point.x >= x && point.y >= y && point.x <= x + width && point.y <= y + height
  return isInside ? { x: point.x - x, y: point.y - y } : point
}

/**
 * Relative to the frame, as the other points are, so x and y of the rectangle play no part: 1920
 * by 1080 gives 960, 540.
 */
const middleOf = ({ width, height }: Rect): Point => ({ x: Math.round(width / 2), y: Math.round(height / 2) })
