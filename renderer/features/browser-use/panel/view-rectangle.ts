import type { BrowserUseRect } from '@quillstead/types/device-surfaces'

export interface BrowserPanelLayout {
  /** The user drags the panel's edge. */
  readonly resizing: boolean
  /** Where the panel will be, which during a drag is known before the page has moved. */
  readonly panelRect: Pick<BrowserUseRect, 'x' | 'width'> | null
}

const INSET_PROPERTY = '--quillstead-browser-surface-layout-inline-inset'
const USUAL_INSET = 44

/** Where in the page the site belongs. Nothing while there is no room for it. */
export function measureBrowserView(
  surface: HTMLElement | null | undefined,
  panel: HTMLElement | null | undefined,
  { resizing, panelRect }: BrowserPanelLayout,
): BrowserUseRect | null {
  const place = surface?.getBoundingClientRect()
  if (!place || place.width < 1 || place.height < 1) return null
  const { x, y, width, height } = place
  if (!resizing || !panelRect) return roundedRect({ x, y, width, height })
  const inset = inlineInset(panel)
  return roundedRect({ x: panelRect.x + inset / 2, y, width: panelRect.width - inset, height })
}

export function roundedRect({ x, y, width, height }: BrowserUseRect): BrowserUseRect {
  return {
    x: Math.round(x),
    y: Math.round(y),
    width: Math.max(1, Math.round(width)),
    height: Math.max(1, Math.round(height)),
  }
}

/** The same for the same session at the same place. */
export function boundsKey(browserSessionId: string, { x, y, width, height }: BrowserUseRect): string {
  return [browserSessionId, x, y, width, height].join(':')
}

function inlineInset(panel: HTMLElement | null | undefined): number {
  const inset = panel ? Number.parseFloat(getComputedStyle(panel).getPropertyValue(INSET_PROPERTY)) : Number.NaN
  return Number.isFinite(inset) && inset >= 0 ? inset : USUAL_INSET
}
