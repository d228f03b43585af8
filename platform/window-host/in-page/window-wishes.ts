import { isPreviewDocument, isSiteDocument } from './own-document.ts'
import type { FrameMessage } from './wire.ts'

/** Has the shell open an address outside this window. `isLink`: the user has pressed a link that leads there. */
export type WantWindow = (url: string, isLink: boolean) => void

/**
 * Foreign documents can read what lies beside them, and an address could tell it. Only links that stand in their file were
 * there before any script could write one.
 */
export function createWindowWishes(tell: (message: FrameMessage) => void, isOwn: boolean): WantWindow {
  const file = location.href
  return (url, isLink) => {
    if (isOwn) return tell(['window-wanted', url, 'application'])
    // Nobody else could read what a site has made, and it has one place to show it.
    if (isSiteDocument() && /^(blob|data):/.test(url)) return location.assign(url)
    const isWritten = isLink && isPreviewDocument() ? standsIn(file, url) : Promise.resolve(false)
    void isWritten.then((written) => tell(['window-wanted', url, written ? 'written-link' : 'document']))
  }
}

async function standsIn(file: string, url: string): Promise<boolean> {
  const text = await fetch(file).then(
    (response) => response.text(),
    () => '',
  )
  // Not the document itself: whatever stands there may have been changed since, its base too.
  const written = new DOMParser().parseFromString(text, 'text/html')
  const base = URL.parse(written.querySelector('base')?.getAttribute('href') ?? '', file) ?? file
  const links = [...written.querySelectorAll('a[href], area[href]')]
  return links.some((link) => URL.parse(link.getAttribute('href')!, base)?.href === url)
}
