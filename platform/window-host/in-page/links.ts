import { isPreviewDocument } from './own-document.ts'
import type { WantWindow } from './window-wishes.ts'
import type { FrameMessage } from './wire.ts'

const SAME_WINDOW = new Set(['', '_self', '_parent', '_top'])
/** What a frame may show without asking anybody. */
const LOCAL_PROTOCOLS = new Set(['about:', 'blob:', 'data:'])

/**
 * The shell learns of web addresses when the engine asks for them. Here it learns of all others, which never get that
 * far: the engine would hand them to another program, or show a document that the page has made itself.
 *
 * In a document of others, scripts alone lead neither there nor to the web: the shell would open a browser each time.
 * And a site of the agent stays on its host, or it could tell another one all that it knows by leading its frame there.
 */
export function watchNavigation(tell: (message: FrameMessage) => void, wantWindow: WantWindow, isOwn: boolean): void {
  const isWindow = window === window.top
  const isPreview = isPreviewDocument()
  navigation.addEventListener('navigate', (event) => {
    const { url } = event.destination
    const { protocol, hostname } = new URL(url)
    if (event.defaultPrevented || !event.cancelable || event.downloadRequest !== null) return
    const isMeant = isOwn || event.userInitiated
    // A form's address holds what stands in its fields.
    const isLink = event.sourceElement?.matches('a, area') ?? false
    if (isPreview && hostname !== location.hostname && !LOCAL_PROTOCOLS.has(protocol)) {
      event.preventDefault()
      if (isMeant) wantWindow(url, isLink)
      return
    }
    if (/^https?:$/.test(protocol)) {
      if (isWindow && !isMeant && !hostname.endsWith('.invalid')) event.preventDefault()
      return
    }
    if (!isWindow && LOCAL_PROTOCOLS.has(protocol)) return
    event.preventDefault()
    if (!isMeant) return
    if (isWindow) tell(['navigation-wanted', url])
    else wantWindow(url, isLink)
  })
}

/**
 * Takes links that lead out of the window from the engine: it would open a browser window with all its controls, if
 * only for the moment until the shell has decided.
 */
export function watchLinks(wantWindow: WantWindow, isMeant: (event: Event) => boolean): void {
  function follow(event: Event): void {
    if (event.defaultPrevented || !(event instanceof MouseEvent) || event.button === 2) return
    const link = event.composedPath().find(isLink)
    if (!link?.href || link.hasAttribute('download') || !leavesWindow(event, link.target)) return
    event.preventDefault()
    if (!isMeant(event)) return
    // A site of the agent has one place to show its pages.
    if (isPreviewDocument() && link.hostname === location.hostname) location.assign(link.href)
    else wantWindow(link.href, true)
  }

  for (const type of ['click', 'auxclick']) {
    // Placed anew behind all others each time, so that whatever the page does with the click comes first.
    window.addEventListener(
      type,
      () => {
        window.removeEventListener(type, follow)
        window.addEventListener(type, follow)
      },
      { capture: true },
    )
  }
}

function isLink(target: EventTarget): target is HTMLAnchorElement | HTMLAreaElement {
  return target instanceof HTMLAnchorElement || target instanceof HTMLAreaElement
}

function leavesWindow(event: MouseEvent, target: string): boolean {
  if (event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey) return true
  return !SAME_WINDOW.has(target.toLowerCase()) && !document.querySelector(`iframe[name="${CSS.escape(target)}"]`)
}
