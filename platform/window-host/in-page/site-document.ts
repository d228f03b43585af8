import { SITE_BACK, SITE_CHANGED, type SiteNotice } from '@quillstead/types/site-messages'
import { decodeSitePath, isLinkedFile, SITE_HOSTS } from '@quillstead/types/site-rules'
import { LOOSE_LINK } from './page-road.ts'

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
  // Before the links to files, which open.
  if (location.hostname.endsWith(SITE_HOSTS)) watchDownloads(tell)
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

/**
 * The engine itself saves nothing for a site, or addresses could tell others what it knows. So the page that shows it gets
 * what the site has made, or has beside it.
 */
function watchDownloads(tell: (notice: SiteNotice) => void): void {
  async function take(address: URL, name: string): Promise<void> {
    const answer = await fetch(address)
    const path = address.protocol === 'https:' ? decodeSitePath(address.pathname).slice(1) : ''
    if (!answer.ok) return tell({ missingPage: path })
    const content = await answer.blob()
    const bytes = await content.arrayBuffer()
    const ownName = path.slice(path.lastIndexOf('/') + 1)
    tell({ madeFile: { name: name || ownName || 'download', mediaType: content.type, bytes } })
  }

  function save(link: EventTarget | null | undefined, event: Event): void {
    if (!(link instanceof HTMLAnchorElement) || !link.hasAttribute('download') || event.defaultPrevented) return
    const address = URL.parse(link.href)
    if (!address || (address.protocol !== 'data:' && address.origin !== location.origin)) return
    event.preventDefault()
    // At once: most sites forget what they have made right after the press.
    if (navigator.userActivation.isActive) take(address, link.download).catch(reportError)
  }

  window.addEventListener('click', (event) => {
    save(
      event.composedPath().find((target) => target instanceof HTMLAnchorElement),
      event,
    )
  })
  window.addEventListener(LOOSE_LINK, (event) => save((event as MouseEvent).relatedTarget, event))
  // Others lead their frame to what they have made, or want a window for it.
  navigation.addEventListener('navigate', (event) => {
    const { url } = event.destination
    if (!event.cancelable || event.defaultPrevented || event.downloadRequest !== null || isShownInFrame(url)) return
    event.preventDefault()
    if (navigator.userActivation.isActive) take(new URL(url), '').catch(reportError)
  })
}

/** No `data:` address is, whatever it holds. Only the blob itself knows its type, and must be asked within the event. */
function isShownInFrame(url: string): boolean {
  if (!url.startsWith('blob:')) return !url.startsWith('data:')
  const request = new XMLHttpRequest()
  request.open('GET', url, false)
  request.send()
  const type = request.getResponseHeader('content-type') ?? ''
  return /^($|(image|audio|video)\/|text\/(html|plain|xml)|application\/(json|xml|xhtml))/.test(type)
}
