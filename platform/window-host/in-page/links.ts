import type { FrameMessage } from './wire.ts'

/** Everything else the engine would hand to another program, or refuse. */
const ENGINE_PROTOCOLS = new Set(['http:', 'https:', 'blob:', 'data:', 'about:', 'javascript:', 'file:'])
const SAME_WINDOW = new Set(['', '_self', '_parent', '_top'])

/**
 * Takes links that lead out of the window from the engine: it would open a browser window with all its controls, if
 * only for the moment until the shell has decided.
 */
export function watchLinks(tell: (message: FrameMessage) => void): void {
  function follow(event: Event): void {
    if (event.defaultPrevented || !(event instanceof MouseEvent) || event.button === 2) return
    const link = event.composedPath().find((target) => target instanceof HTMLAnchorElement || target instanceof HTMLAreaElement)
    if (!link?.href || link.hasAttribute('download')) return
    if (!ENGINE_PROTOCOLS.has(link.protocol)) tell(['link', link.href])
    else if (leavesWindow(event, link.target)) tell(['window-wanted', link.href])
    else return
    event.preventDefault()
  }

  for (const type of ['click', 'auxclick']) {
    // Placed anew behind all others each time, so that whatever the page does with the click comes first.
    window.addEventListener(type, () => {
      window.removeEventListener(type, follow)
      window.addEventListener(type, follow)
    }, { capture: true })
  }
}

function leavesWindow(event: MouseEvent, target: string): boolean {
  if (event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey) return true
  return !SAME_WINDOW.has(target.toLowerCase()) && !document.querySelector(`iframe[name="${CSS.escape(target)}"]`)
}
