import path from 'node:path'
import type { HostApp } from '../host/desktop-host.ts'
import type { QuillsteadWindowManager } from './window-manager.ts'

const DEEP_LINK_SCHEME = 'quillstead'
const LEGACY_DEEP_LINK_SCHEME = 'tavel'

/** Links of the product's scheme that come from outside. The host "app" is the application's own. */
export function isExternalQuillsteadDeepLinkUrl(rawUrl: string): boolean {
  const url = URL.parse(rawUrl.trim())
  if (!url || url.hostname === 'app') return false
  return url.protocol === `${DEEP_LINK_SCHEME}:` || url.protocol === `${LEGACY_DEEP_LINK_SCHEME}:`
}

export interface DeepLinkDependencies {
  app: Pick<HostApp, 'isDeepLinkHandler' | 'setDeepLinkHandler' | 'removeLostDeepLinkHandler' | 'launchScript'>
  windowManager: Pick<QuillsteadWindowManager, 'focusPreferred' | 'getPreferred'>
  /** Opens a window, which calls the flush when its page has loaded. */
  openMainWindow(): void
  isDev: boolean
  env: NodeJS.ProcessEnv
  /** The program that runs the shell. */
  execPath: string
  logger: Pick<Console, 'warn'>
}

export interface DeepLinks {
  /** Answers false for what is no external deep link. */
  handleExternalQuillsteadDeepLink(rawUrl: string): boolean
  /** Delivers what waits, if the preferred window's page has loaded. */
  flushPendingExternalDeepLinks(): void
  registerExternalDeepLinkProtocol(): DeepLinkRegistration
}

export interface DeepLinkRegistration {
  registered: boolean
  reason: 'registered' | 'already-default' | 'development-disabled' | 'bundle-owned' | 'failed'
}

export function createDeepLinks({
  app,
  windowManager,
  openMainWindow,
  isDev,
  env,
  execPath,
  logger,
}: DeepLinkDependencies): DeepLinks {
  const pending: string[] = []

  function flushPendingExternalDeepLinks(): void {
    const page = windowManager.getPreferred()?.page
    if (!page || page.isLoading()) return
    for (const url of pending.splice(0)) {
      page.send('quillstead:event:external-deep-link', { url, received_at: new Date().toISOString() })
    }
  }

  return {
    handleExternalQuillsteadDeepLink(rawUrl) {
      if (!isExternalQuillsteadDeepLinkUrl(rawUrl)) return false
      pending.push(withCurrentScheme(rawUrl.trim()))
      if (windowManager.focusPreferred()) flushPendingExternalDeepLinks()
      else openMainWindow()
      return true
    },

    flushPendingExternalDeepLinks,

    registerExternalDeepLinkProtocol() {
      if (env.QUILLSTEAD_REGISTER_DEEP_LINK_PROTOCOL !== '1') {
        // One that was unpacked here, and then deleted, would keep the links from those that the system knows.
        app.removeLostDeepLinkHandler(DEEP_LINK_SCHEME)
        return { registered: false, reason: isDev ? 'development-disabled' : 'bundle-owned' }
      }
      // An unpackaged start is a program with the application's script as its argument.
      const program: [string?, string[]?] = app.launchScript ? [execPath, [path.resolve(app.launchScript)]] : []
      try {
        if (app.isDeepLinkHandler(DEEP_LINK_SCHEME, ...program)) {
          return { registered: false, reason: 'already-default' }
        }
        return { registered: app.setDeepLinkHandler(DEEP_LINK_SCHEME, ...program), reason: 'registered' }
      } catch (error) {
        logger.warn('Failed to register Quillstead deep link protocol', error)
        return { registered: false, reason: 'failed' }
      }
    },
  }
}

/** By the position of the colon, since the scheme may be written in capitals. */
function withCurrentScheme(url: string): string {
  return DEEP_LINK_SCHEME + url.slice(url.indexOf(':'))
}
