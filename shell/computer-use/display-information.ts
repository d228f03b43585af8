import type { Display } from '../host/desktop-host.ts'

/** Size in device pixels, origin in the logical space that all displays share. */
export interface ComputerUseDisplayInfo {
  id: string
  name: string
  x: number
  y: number
  width: number
  height: number
  scaleFactor: number
  rotation: number
  isPrimary: boolean
  isBuiltin: boolean
}

/** `index` is the display's place in the host's list. */
export function displayToInfo(display: Display, index: number, primary: Display): ComputerUseDisplayInfo {
  const { id, bounds, rotation, internal } = display
  const scaleFactor = display.scaleFactor > 0 ? display.scaleFactor : 1
  return {
    id: String(id),
    name: index === 0 ? 'Primary Display' : `Display ${index + 1}`,
    x: bounds.x,
    y: bounds.y,
    width: Math.round(bounds.width * scaleFactor),
    height: Math.round(bounds.height * scaleFactor),
    scaleFactor,
    rotation: rotation || 0,
    isPrimary: id === primary.id,
    isBuiltin: Boolean(internal),
  }
}
