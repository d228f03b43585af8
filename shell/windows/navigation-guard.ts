import { eventChannel, LINK_OUT_EVENT } from '../bridge/channels.ts'
import type { HostPage } from '../host/desktop-host.ts'

export interface NavigationGuardDependencies {
  /** Its pages count as the application's own; null when the page build is shown. */
  developmentServerUrl: string | null
  openExternal(url: string): Promise<void>
}

export interface NavigationGuard {
  isQuillsteadRendererNavigationUrl(url: string): boolean
  /** `openWindow` shows one of the application's own URLs, or a file of the user, in a window that is guarded too. */
  protectMainWindowNavigation(page: HostPage, openWindow: (url: string, shows: 'application' | 'file') => void): void
  /** For a window that shows a file, which is a foreign document. `ask` has the user decide whether an address opens. */
  protectFileNavigation(page: HostPage, ask: (url: string) => void): void
}

/**
 * Keeps pages on the application's own URLs; web links go to the user's browser. The page asks the user first about
 * addresses that a foreign document in it has made.
 */
export function createNavigationGuard({
  developmentServerUrl,
  openExternal,
}: NavigationGuardDependencies): NavigationGuard {
  const developmentServer = developmentServerUrl === null ? null : new URL(developmentServerUrl)

  function isFile(url: string): boolean {
    return FILE_PREFIXES.some((prefix) => url.trim().startsWith(prefix))
  }

  function isQuillsteadRendererNavigationUrl(url: string): boolean {
    const address = url.trim()
    if (isFile(address) || SCREEN_PREFIXES.some((prefix) => address.startsWith(prefix))) return true
    if (!developmentServer) return false
    // Not compared by origin: a "blob:" URL has the origin of the page that made it.
    const parsed = URL.parse(address)
    return parsed?.protocol === developmentServer.protocol && parsed.host === developmentServer.host
  }

  function handToBrowser(url: string): void {
    const protocol = URL.parse(url)?.protocol
    if (protocol !== 'http:' && protocol !== 'https:') return
    // Without a browser on the system the link is dead; there is nobody to tell.
    openExternal(url).catch(() => undefined)
  }

  return {
    isQuillsteadRendererNavigationUrl,
    protectMainWindowNavigation(page, openWindow) {
      page.on('window-wanted', (url, wish) => {
        const isOwn = isQuillsteadRendererNavigationUrl(url)
        if (wish === 'application' && isOwn) openWindow(url, isFile(url) ? 'file' : 'application')
        // Nobody but the application opens its screens.
        else if (isOwn) return
        else if (wish === 'document') page.send(eventChannel(LINK_OUT_EVENT), { url })
        else handToBrowser(url)
      })
      page.on('will-navigate', (event, url) => {
        if (isQuillsteadRendererNavigationUrl(url)) return
        event.preventDefault()
        handToBrowser(url)
      })
    },
    protectFileNavigation(page, ask) {
      page.on('window-wanted', (url, wish) => {
        if (isQuillsteadRendererNavigationUrl(url)) return
        if (wish === 'written-link') handToBrowser(url)
        else ask(url)
      })
      page.on('will-navigate', (event, url) => {
        if (isFile(url)) return
        event.preventDefault()
        if (!isQuillsteadRendererNavigationUrl(url)) ask(url)
      })
    },
  }
}

const SCREEN_PREFIXES = ['quillstead://app/', 'tavel://app/']

const FILE_PREFIXES = [
  'quillstead-attachment://',
  'quillstead-avatar://',
  'quillstead-preview://',
  'tavel-attachment://',
  'tavel-avatar://',
  'tavel-preview://',
]
