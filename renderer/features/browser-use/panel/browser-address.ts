/*
 * Decides which address typed text or a new tab leads to, and what a tab is called. Both kinds of
 * address pass through the same normalizing, so a custom home page may be written as loosely as
 * typed text.
 */
import type { BrowserUseTab } from '@quillstead/types/device-surfaces'
import {
  QUILLSTEAD_BROWSER_SEARCH_ENGINE_HOME_URLS,
  QUILLSTEAD_BROWSER_SEARCH_ENGINE_QUERY_URLS,
  type QuillsteadBrowserUseSettings,
} from '../../../shell/state/browser-use-settings.ts'

const BLANK_PAGE = 'about:blank'

/**
 * The two slashes are required, which is why `about:blank` needs a test of its own.
 */
const SCHEME = /^[a-z][a-z\d+.-]*:\/\//i
const HOSTS = [/^localhost(:\d+)?(\/|$)/i, /^\d{1,3}(\.\d{1,3}){3}(:\d+)?(\/|$)/, /^\S+\.\S{2,}(\/|$)/]

/** What the user has typed, as an address: words are searched. */
export function normalizeBrowserAddress(
  typed: string,
  settings: Pick<QuillsteadBrowserUseSettings, 'searchEngine' | 'searchFromAddressBar'>,
): string {
  const text = typed.trim()
  if (!text || text === BLANK_PAGE || SCHEME.test(text)) return text
  if (HOSTS.some((host) => host.test(text))) return `${isLocal(text) ? 'http' : 'https'}://${text}`
  return settings.searchFromAddressBar
    ? QUILLSTEAD_BROWSER_SEARCH_ENGINE_QUERY_URLS[settings.searchEngine] + encodeURIComponent(text)
    : `https://${text}`
}

/** What a new tab begins with. */
export function newTabUrl(settings: QuillsteadBrowserUseSettings): string {
  if (settings.newTabMode === 'search') return QUILLSTEAD_BROWSER_SEARCH_ENGINE_HOME_URLS[settings.searchEngine]
  // An empty or blank custom address normalizes to an empty string, and the next line turns that
  // into the blank page.
  const own = settings.newTabMode === 'custom' ? normalizeBrowserAddress(settings.customHomeUrl, settings) : ''
  return own || BLANK_PAGE
}

/** Null for a tab that has neither title nor page yet. */
export function tabLabel({ title, url }: Pick<BrowserUseTab, 'title' | 'url'>): string | null {
  if (title.trim()) return title.trim()
  if (isBlankPage(url)) return null
  const address = URL.parse(url)
  return (address ? address.hostname : url.replace(SCHEME, '').split('/', 1)[0]) || url
}

export function isBlankPage(url: string | undefined): boolean {
  return !url?.trim() || url.trim() === BLANK_PAGE
}

function isLocal(address: string): boolean {
  const beforePath = address.split(/[/?#]/, 1)[0]!
  const host = beforePath.slice(beforePath.lastIndexOf('@') + 1).split(':', 1)[0]!
  return /^(localhost|127\.0\.0\.1|.*\.localhost)$/i.test(host.trim())
}
