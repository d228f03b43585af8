import { isJsonObject } from '@quillstead/types/json-object'
import { computed, type ComputedRef, shallowRef } from 'vue'

/** A website that the agent's browser has visited for a conversation. */
export interface RecentWebsite {
  /** Of conversation and site: another page of the site is the same one. */
  readonly id: string
  readonly kind: 'website'
  /** Whose browser it was. */
  readonly sessionKey: string
  readonly label: string
  readonly subtitle: string
  readonly url: string
  readonly domain: string
  readonly origin: string
  readonly title?: string
  readonly iconUrl?: string
  readonly browserSessionId?: string
  readonly tabId?: string
  readonly lastUsedAt: number
  readonly useCount: number
  /** From 0 to 1. */
  readonly confidence: number
}

export interface BrowserSessionTabs {
  readonly ownerSessionKey?: string
  readonly browserSessionId?: string
  readonly activeTabId?: string | null
  readonly tabs: ReadonlyArray<{
    readonly tabId?: string
    readonly url?: string
    readonly title?: string
    readonly iconUrl?: string
  }>
}

export interface RecentWebsites {
  /** The newest first. */
  readonly list: ComputedRef<readonly RecentWebsite[]>
  /** Another key than the session's own counts when it is given. */
  rememberBrowserSession(session: BrowserSessionTabs, ownerSessionKey?: string): void
  merge(entries: readonly unknown[]): void
  remove(id: string): RecentWebsite | null
  dispose(): void
}

export const RECENT_WEBSITES_KEY = 'quillstead.browser.recent-surfaces.v1'
const MAX_WEBSITES = 12
const ACTIVE_TAB = 0.86
const OTHER_TAB = 0.68
const UNKNOWN_TAB = 0.72

/** Where one signs in is no place to come back to. */
const SIGN_IN_HOSTS = [
  'login.microsoftonline.com',
  'login.live.com',
  'login.microsoft.com',
  'accounts.google.com',
  'appleid.apple.com',
  'signin.aws.amazon.com',
  'auth0.com',
  'okta.com',
]

/** All windows share the list: each changes what is stored at that moment, and hears of the others' changes. */
export function createRecentWebsites(
  storage: Pick<Storage, 'getItem' | 'setItem'> = localStorage,
  now: () => number = Date.now,
): RecentWebsites {
  const current = shallowRef(readRecentWebsites(storage) ?? [])
  let hasFailed = false
  const listening = new AbortController()
  const readAgain = ({ key }: StorageEvent): void => {
    if (key === RECENT_WEBSITES_KEY) current.value = readRecentWebsites(storage) ?? []
  }
  window.addEventListener('storage', readAgain, { signal: listening.signal })

  function change(edit: (list: readonly RecentWebsite[]) => readonly RecentWebsite[]): void {
    const known = hasFailed ? current.value : (readRecentWebsites(storage) ?? current.value)
    current.value = normalizeRecentWebsiteList(edit(known))
    const text = JSON.stringify(current.value)
    if (text === JSON.stringify(known)) return
    try {
      storage.setItem(RECENT_WEBSITES_KEY, text)
      hasFailed = false
    } catch {
      // Then the list holds for this page only.
      hasFailed = true
    }
  }
  return {
    list: computed(() => current.value),

    rememberBrowserSession({ tabs, activeTabId, browserSessionId, ownerSessionKey: ownKey }, ownerSessionKey) {
      const sessionKey = (ownerSessionKey ?? ownKey ?? '').trim()
      if (!sessionKey) return
      change((list) =>
        tabs.reduce((known, { tabId, url, title, iconUrl }) => {
          const visited = toWebsite({
            sessionKey,
            url,
            title,
            label: title,
            iconUrl,
            browserSessionId,
            tabId,
            confidence: tabId !== undefined && tabId === activeTabId ? ACTIVE_TAB : OTHER_TAB,
            lastUsedAt: now(),
          })
          if (!visited) return known
          const useCount = (known.find(({ id }) => id === visited.id)?.useCount ?? 0) + 1
          return [{ ...visited, useCount }, ...known.filter(({ id }) => id !== visited.id)]
        }, list),
      )
    },

    merge(entries) {
      const websites = entries.flatMap((entry) => toWebsite(entry, now()) ?? [])
      change((list) => [...list, ...websites])
    },

    remove(id) {
      const removed = current.value.find((website) => website.id === id.trim())
      if (removed) change((list) => list.filter((website) => website.id !== removed.id))
      return removed ?? null
    },

    dispose: () => listening.abort(),
  }
}

/** For panels. */
export function rememberBrowserSessionWebsites(session: BrowserSessionTabs, ownerSessionKey?: string): void {
  const websites = createRecentWebsites()
  websites.rememberBrowserSession(session, ownerSessionKey)
  websites.dispose()
  tellThisPage()
}

export function forgetRecentWebsites(): void {
  localStorage.removeItem(RECENT_WEBSITES_KEY)
  tellThisPage()
}

/** The storage tells only other windows. */
function tellThisPage(): void {
  window.dispatchEvent(new StorageEvent('storage', { key: RECENT_WEBSITES_KEY }))
}

/** The first of those that are called alike. */
export function dedupeRecentWebsitesByLabel(entries: readonly RecentWebsite[]): RecentWebsite[] {
  const keyOf = ({ label, id }: RecentWebsite): string => label.trim().toLowerCase() || id
  return entries.filter((entry, index) => entries.findIndex((other) => keyOf(other) === keyOf(entry)) === index)
}

/** One for each id, the newest first. */
export function normalizeRecentWebsiteList(entries: readonly RecentWebsite[]): RecentWebsite[] {
  const newest = new Map<string, RecentWebsite>()
  for (const entry of entries) {
    const known = newest.get(entry.id)
    if (!known || entry.lastUsedAt >= known.lastUsedAt) newest.set(entry.id, entry)
  }
  return [...newest.values()].toSorted((one, other) => other.lastUsedAt - one.lastUsedAt).slice(0, MAX_WEBSITES)
}

/** The address of a page worth coming back to, without name and password. */
export function parseRecentWebsiteUrl(value: unknown): URL | undefined {
  const url = typeof value === 'string' ? URL.parse(value.trim()) : null
  if (!url || !/^https?:$/.test(url.protocol)) return undefined
  if (SIGN_IN_HOSTS.some((host) => url.hostname === host || url.hostname.endsWith(`.${host}`))) return undefined
  url.username = ''
  url.password = ''
  return url
}

export function recentWebsiteId(sessionKey: string, { protocol, hostname, port }: URL): string {
  const site = `${protocol}//${withoutWww(hostname)}${port && `:${port}`}`
  return `session:${encodeURIComponent(sessionKey)}:website:origin:${site}`
}

/** Nothing when the storage can't be read. */
function readRecentWebsites(storage: Pick<Storage, 'getItem'>): RecentWebsite[] | undefined {
  try {
    const stored: unknown = JSON.parse(storage.getItem(RECENT_WEBSITES_KEY) ?? '[]')
    const entries = Array.isArray(stored)
      ? stored.filter((entry) => isJsonObject(entry) && entry.kind === 'website')
      : []
    return normalizeRecentWebsiteList(entries.flatMap((entry) => toWebsite(entry) ?? []))
  } catch {
    return undefined
  }
}

/** What comes from elsewhere, with all that follows from its address. */
function toWebsite(entry: unknown, now = Date.now()): RecentWebsite | undefined {
  if (!isJsonObject(entry)) return undefined
  const address = parseRecentWebsiteUrl(entry.url)
  const sessionKey = trimmed(entry.sessionKey)
  if (!address || !sessionKey) return undefined
  const domain = withoutWww(address.hostname)
  const title = trimmed(entry.title)
  const [iconUrl, browserSessionId, tabId] = [entry.iconUrl, entry.browserSessionId, entry.tabId].map(trimmed)
  return {
    id: recentWebsiteId(sessionKey, address),
    kind: 'website',
    sessionKey,
    label: trimmed(entry.label) || title || domain,
    subtitle: trimmed(entry.subtitle) || domain,
    url: address.href,
    domain,
    origin: address.origin,
    ...(title && { title }),
    ...(iconUrl && { iconUrl }),
    ...(browserSessionId && { browserSessionId }),
    ...(tabId && { tabId }),
    lastUsedAt: finiteOr(entry.lastUsedAt, now),
    useCount: finiteOr(entry.useCount, 1),
    confidence: finiteOr(entry.confidence, UNKNOWN_TAB),
  }
}

function withoutWww(host: string): string {
  return host.replace(/^www\./i, '')
}

function trimmed(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''
}

function finiteOr(value: unknown, fallback: number): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : fallback
}
