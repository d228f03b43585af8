import type { Display } from '../../../shell/host/desktop-host.ts'

/** The display that holds the point, else the one that is least far away. */
export function nearestDisplay(displays: Display[], point: { x: number; y: number }): Display {
  const beyond = (at: number, start: number, length: number) => Math.max(start - at, 0, at - (start + length - 1))
  const distance = ({ bounds }: Display) =>
    Math.hypot(beyond(point.x, bounds.x, bounds.width), beyond(point.y, bounds.y, bounds.height))
  return displays.reduce((nearest, display) => (distance(display) < distance(nearest) ? display : nearest))
}
