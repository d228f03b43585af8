export const CACHE_PRIORITIES = ['low', 'medium', 'high'] as const
export type CachePriority = (typeof CACHE_PRIORITIES)[number]

export interface CacheEntryMetadata {
  /** The kind of data. */
  domain: string
  /** Entries of one session can be cleared together. */
  sessionId?: string
  /** Milliseconds since the epoch, like all times here: past it the value may still be shown, but wants renewal. */
  staleAt: number
  expiresAt: number
  priority: CachePriority
  /** Both are set by the layer. */
  updatedAt: number
  size: number
}

export type NewCacheMetadata = Omit<CacheEntryMetadata, 'updatedAt' | 'size'>

export interface CacheEntry {
  /** Whoever gets it must not change it. */
  value: unknown
  metadata: CacheEntryMetadata
}

export interface CacheClearFilter {
  domain?: string
  sessionId?: string
  expiredOnly?: boolean
  /** Spares entries of a higher priority. */
  maxPriority?: CachePriority
  /** Clears no more than this many. */
  maxCount?: number
}

/** A place that keeps the entries of one namespace. */
export interface CacheLayer {
  init(): Promise<void>
  get(key: string): Promise<CacheEntry | undefined>
  set(key: string, value: unknown, metadata: NewCacheMetadata): Promise<void>
  /** Without a filter clears everything. Answers how many entries are gone. */
  clear(filter?: CacheClearFilter): Promise<number>
}

/** What the keys of a namespace begin with, and no others. */
export function namespacePrefix(namespace: string): string {
  return `${JSON.stringify(namespace)}:`
}

export function describeEntry(value: unknown, metadata: NewCacheMetadata): CacheEntry {
  return { value, metadata: { ...metadata, updatedAt: Date.now(), size: estimateSize(value) } }
}

export function isCleared(metadata: CacheEntryMetadata, filter: CacheClearFilter, now = Date.now()): boolean {
  const { domain = metadata.domain, sessionId = metadata.sessionId, expiredOnly, maxPriority = 'high' } = filter
  return (
    metadata.domain === domain &&
    metadata.sessionId === sessionId &&
    (!expiredOnly || now > metadata.expiresAt) &&
    CACHE_PRIORITIES.indexOf(metadata.priority) <= CACHE_PRIORITIES.indexOf(maxPriority)
  )
}

/** In bytes, roughly. */
function estimateSize(value: unknown): number {
  if (value instanceof Blob) return value.size
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) return value.byteLength
  try {
    return 2 * (JSON.stringify(value)?.length ?? 0)
  } catch {
    return 0
  }
}
