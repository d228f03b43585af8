import { eventChannel, LINK_OUT_EVENT } from '../bridge/channels.ts'
import type { HostPage } from '../host/desktop-host.ts'

export interface NavigationGuardDependencies {
  /** Its pages count as the application's own; null when the page build is shown. */
  developmentServerUrl: string | null
  openExternal(url: string): Promise<void>
}

export interface NavigationGuard {
  isQuillsteadRendererNavigationUrl(url: string): boolean
  /** `openWindow` shows one of the application's own URLs in a window that is guarded too. */
  protectMainWindowNavigation(page: HostPage, openWindow: (url: string) => void): void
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

  function isQuillsteadRendererNavigationUrl(url: string): boolean {
    const address = url.trim()
    if (APPLICATION_PREFIXES.some((prefix) => address.startsWith(prefix))) return true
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
        if (wish === 'application' && isOwn) openWindow(url)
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
  }
}

const APPLICATION_PREFIXES = [
  'quillstead://app/',
  'quillstead-attachment://',
  'quillstead-avatar://',
  'quillstead-preview://',
  'tavel://app/',
  'tavel-attachment://',
  'tavel-avatar://',
  'tavel-preview://',
]
