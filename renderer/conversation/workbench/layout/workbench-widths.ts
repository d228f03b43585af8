/** How the screen of a conversation divides the width that it has, in CSS pixels. */

export type WorkbenchWidthName = 'wide' | 'medium' | 'narrow' | 'compact'

export interface WorkbenchWidthClass {
  readonly name: WorkbenchWidthName
  /** Where an open panel goes. */
  readonly surface: 'docked' | 'overlay'
  readonly surfaceMin: number
  readonly surfaceMax: number
  readonly conversationMin: number
  readonly inlineGutter: number
}

export const PREFERRED_CONTENT_WIDTH = 800
const MIN_INLINE_START_GUTTER = 60
export const CONTROLS_EDGE_INSET = 18
export const CONTROLS_CONTENT_GAP = 24

export function workbenchWidthClass(containerWidth: number): WorkbenchWidthClass {
  if (containerWidth >= 1120) {
    const isWide = containerWidth >= 1360
    return {
      name: isWide ? 'wide' : 'medium',
      surface: 'docked',
      surfaceMin: isWide ? 360 : 300,
      surfaceMax: Math.floor(containerWidth * 0.8),
      conversationMin: 320,
      inlineGutter: 24,
    }
  }
  return containerWidth >= 1040 ? NARROW : COMPACT
}

/** The widest that a panel may be. One that is wanted wider or narrower comes as near as it can. */
export function surfaceWidthLimit(
  { surfaceMin, surfaceMax, conversationMin }: WorkbenchWidthClass,
  containerWidth: number,
  wantedMax = surfaceMax,
): number {
  return Math.max(surfaceMin, Math.min(wantedMax, containerWidth - conversationMin))
}

/** Where the text stands beside the unfolded controls, as its distance from the middle. */
export function quickAccessPlacement(
  containerWidth: number,
  controlsWidth: number,
): { contentMaxWidth: number; contentShiftX: number } {
  const room = containerWidth - controlsWidth - CONTROLS_EDGE_INSET - CONTROLS_CONTENT_GAP
  const contentMaxWidth = Math.max(0, Math.min(PREFERRED_CONTENT_WIDTH, room - MIN_INLINE_START_GUTTER))
  const start = Math.max(MIN_INLINE_START_GUTTER, (room - contentMaxWidth) / 2)
  return { contentMaxWidth, contentShiftX: start + contentMaxWidth / 2 - containerWidth / 2 }
}

const NARROW: WorkbenchWidthClass = {
  name: 'narrow',
  surface: 'overlay',
  surfaceMin: 320,
  surfaceMax: 380,
  conversationMin: 480,
  inlineGutter: 20,
}

const COMPACT: WorkbenchWidthClass = {
  name: 'compact',
  surface: 'overlay',
  surfaceMin: 240,
  surfaceMax: 320,
  conversationMin: 0,
  inlineGutter: 16,
}
