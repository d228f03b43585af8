/*
 * Keeps cache entries as JSON text in sessionStorage, under names that begin with a prefix made
 * from the namespace. Reading and writing add the key to that prefix, and clearing looks only at
 * names that begin with it. Text that can't be parsed counts as no entry.
 */
import { getLogger } from '../diagnostics/logger.ts'
import {
  describeEntry,
  isCleared,
  namespacePrefix,
  type CacheClearFilter,
  type CacheEntry,
  type CacheLayer,
  type NewCacheMetadata,
} from './cache-entry.ts'

/** Lives as long as the window, also through a reload. */
export class SessionStorageCacheLayer implements CacheLayer {
  readonly #prefix: string

  constructor(namespace: string) {
    this.#prefix = `quillstead_cache:${namespacePrefix(namespace)}`
  }

  async init(): Promise<void> {}

  async get(key: string): Promise<CacheEntry | undefined> {
    return this.#read(this.#prefix + key)
  }

  /** What doesn't fit in, or is no plain data, is left out: here are copies only. */
  async set(key: string, value: unknown, metadata: NewCacheMetadata): Promise<void> {
    const name = this.#prefix + key
    try {
      sessionStorage.setItem(name, JSON.stringify(describeEntry(value, metadata)))
    } catch (error) {
      getLogger('SessionStorageCacheLayer').debug('An entry is left out', { key, error })
      // A failed write leaves the former text in place, and `get` would go on answering that
      // outdated value.
      sessionStorage.removeItem(name)
    }
  }

  async clear(filter: CacheClearFilter = {}): Promise<number> {
    const now = Date.now()
    const names = Object.keys(sessionStorage).filter((name) => name.startsWith(this.#prefix))
    const cleared = names.filter((name) => {
      const entry = this.#read(name)
      // An unreadable entry goes whatever the filter asks for, since `get` can't answer it anyway.
      return !entry || isCleared(entry.metadata, filter, now)
    })
    // Without a `maxCount` the slice reaches to the end, and everything that matched is removed.
    const removed = cleared.slice(0, filter.maxCount)
    for (const name of removed) sessionStorage.removeItem(name)
    return removed.length
  }

  #read(name: string): CacheEntry | undefined {
    const text = sessionStorage.getItem(name)
    if (text === null) return undefined
    try {
      return JSON.parse(text) as CacheEntry
    } catch {
      return undefined
    }
  }
}
