import { SITE_CHANGED, type SiteNotice } from '@quillstead/types/site-messages'

/** Tells the page that shows this site how it fares, and has the site follow its files. */
export function followSite(page: Window): void {
  const tell = (notice: SiteNotice) => page.postMessage(notice, '*')

  window.addEventListener('message', (event) => {
    if (event.source !== page || event.data !== SITE_CHANGED) return
    event.stopImmediatePropagation()
    // The engine keeps the height.
    location.reload()
  })
  document.addEventListener('securitypolicyviolation', ({ isTrusted, blockedURI }) => {
    const { host = '' } = URL.parse(blockedURI) ?? {}
    if (isTrusted && host) tell({ notLoaded: host })
  })
  tell('site-begins')
}
