import { SITE_BACK, SITE_CHANGED, type SiteNotice } from '@quillstead/types/site-messages'
import { decodeSitePath, isLinkedFile } from '@quillstead/types/site-rules'

/** Tells the page that shows this site how it fares, and has the site follow its files. */
export function followSite(page: Window): void {
  const tell = (notice: SiteNotice) => page.postMessage(notice, '*')

  window.addEventListener('message', (event) => {
    if (event.source !== page || (event.data !== SITE_CHANGED && event.data !== SITE_BACK)) return
    event.stopImmediatePropagation()
    // The engine keeps the height.
    if (event.data === SITE_CHANGED) location.reload()
    else if (navigation.canGoBack) navigation.back()
  })
  document.addEventListener('securitypolicyviolation', ({ isTrusted, blockedURI }) => {
    const { host = '' } = URL.parse(blockedURI) ?? {}
    if (isTrusted && host) tell({ notLoaded: host })
  })
  watchLinkedFiles((path) => tell({ linkedFile: path }))
  const tellPlace = () => {
    tell({ place: location.pathname + location.search + location.hash, canGoBack: navigation.canGoBack })
  }
  navigation.addEventListener('currententrychange', tellPlace)
  tell('site-begins')
  tellPlace()
  const [arrival] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
  if (arrival?.responseStatus === 404) tell({ missingPage: decodeSitePath(location.pathname).slice(1) })
}

function watchLinkedFiles(follow: (path: string) => void): void {
  const pathOf = (address: string) => {
    const { origin, pathname } = new URL(address)
    return origin === location.origin && isLinkedFile(pathname) ? decodeSitePath(pathname).slice(1) : null
  }
  navigation.addEventListener('navigate', (event) => {
    const path = event.cancelable && !event.defaultPrevented ? pathOf(event.destination.url) : null
    if (path === null) return
    event.preventDefault()
    follow(path)
  })
  // The engine saves nothing for a site, and says so to nobody.
  window.addEventListener('click', (event) => {
    const link = event.composedPath().find((target) => target instanceof HTMLAnchorElement)
    const path = link?.hasAttribute('download') && !event.defaultPrevented ? pathOf(link.href) : null
    if (path === null) return
    event.preventDefault()
    follow(path)
  })
}
