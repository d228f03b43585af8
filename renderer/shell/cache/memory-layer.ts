/*
 * Holds values in a Map whose order doubles as the order of use, and keeps a running total of
 * their estimated sizes. Reading moves an entry to the end, and a write that exceeds a limit
 * evicts from the front, lowest priority first. Values are kept by reference, so changing one
 * changes what the cache answers.
 */
import {
  CACHE_PRIORITIES,
  describeEntry,
  isCleared,
  type CacheClearFilter,
  type CacheEntry,
  type CacheLayer,
  type NewCacheMetadata,
} from './cache-entry.ts'

interface MemoryLimits {
  maxEntries: number
  /** In bytes. */
  maxSize: number
}

/** When it is full, the least important entries leave, and among those the one that was used longest ago. */
export class MemoryCacheLayer implements CacheLayer {
  readonly #limits: MemoryLimits
  /** The last used stands last. */
  readonly #entries = new Map<string, CacheEntry>()
  #size = 0

  constructor(limits: MemoryLimits) {
    this.#limits = limits
  }

  async init(): Promise<void> {}

  async get(key: string): Promise<CacheEntry | undefined> {
    const entry = this.#entries.get(key)
    if (entry) {
      this.#entries.delete(key)
      this.#entries.set(key, entry)
    }
    return entry
  }

  async set(key: string, value: unknown, metadata: NewCacheMetadata): Promise<void> {
    const entry = describeEntry(value, metadata)
    // Takes the old size off the total first. The old value is gone even if the new one proves too
    // large.
    this.#remove(key)
    if (entry.metadata.size > this.#limits.maxSize) return
    this.#entries.set(key, entry)
    this.#size += entry.metadata.size
    while (this.#entries.size > this.#limits.maxEntries || this.#size > this.#limits.maxSize) {
      // This may be the new entry itself, if all others matter more.
      this.#remove(this.#leastImportant())
    }
  }

  async clear(filter: CacheClearFilter = {}): Promise<number> {
    const now = Date.now()
    const cleared = [...this.#entries].filter(([, { metadata }]) => isCleared(metadata, filter, now))
    // Without `maxCount` the slice takes all; with it, those unused for longest go first.
    const keys = cleared.slice(0, filter.maxCount).map(([key]) => key)
    for (const key of keys) this.#remove(key)
    return keys.length
  }

  #remove(key: string): void {
    this.#size -= this.#entries.get(key)?.metadata.size ?? 0
    this.#entries.delete(key)
  }

  #leastImportant(): string {
    for (const priority of CACHE_PRIORITIES) {
      for (const [key, { metadata }] of this.#entries) if (metadata.priority === priority) return key
    }
    throw new Error('An empty cache has nothing to give up')
  }
}
