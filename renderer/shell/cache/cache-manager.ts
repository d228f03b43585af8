import { getLogger } from '../diagnostics/logger.ts'
import type { CacheEntry, CacheLayer, CachePriority } from './cache-entry.ts'
import { IndexedDBStorage } from './indexed-db-storage.ts'
import { MemoryCacheLayer } from './memory-layer.ts'
import { PageLifecycle } from './page-lifecycle.ts'
import { SessionStorageCacheLayer } from './session-layer.ts'

/** What holds for one kind of data. */
export interface CacheDomain {
  staleTime: number
  ttl: number
  priority: CachePriority
  /** False keeps it out of the session storage, or off the disk. */
  persistToSession?: boolean
  persistToIndexedDB?: boolean
}

export interface CacheConfig {
  /** Managers of different namespaces don't see each other's entries. */
  namespace: string
  /** Memory. */
  enableL1: boolean
  l1MaxEntries: number
  l1MaxSize: number
  /** Session storage. */
  enableL2: boolean
  /** IndexedDB. */
  enableL3: boolean
  enableSmartCleanup: boolean
  /** Shows a stale value while a new one is fetched. */
  enableSWR: boolean
  /** Domains that aren't named here are kept as usual. */
  domains: Readonly<Record<string, CacheDomain>>
}

export interface CacheGetOptions<Value> {
  domain?: string
  sessionId?: string
  allowExpired?: boolean
  allowStale?: boolean
  forceRefresh?: boolean
  fetcher?: () => Promise<Value>
  onBackgroundRefresh?: (value: Value) => void
}

export interface CacheSetOptions {
  domain?: string
  sessionId?: string
  /** False keeps the value in memory only. */
  persist?: boolean
  priority?: CachePriority
  /** Both in milliseconds. */
  ttl?: number
  staleTime?: number
}

export interface CacheGetResult<Value> {
  data: Value | null
  /** The layer that had it; "L4" is the fetcher. */
  source: LayerName | 'L4' | null
  isExpired: boolean
  isStale: boolean
  isRefreshing: boolean
}

type LayerName = 'L1' | 'L2' | 'L3'

const MINUTE_MS = 60 * 1000
const REFRESH_PAUSE_MS = 5000
const USUAL_DOMAIN: CacheDomain = { staleTime: 5 * MINUTE_MS, ttl: 60 * MINUTE_MS, priority: 'medium' }
const MISS = { data: null, source: null, isExpired: false, isStale: false, isRefreshing: false } as const
const DEFAULTS = {
  enableL1: true,
  l1MaxEntries: 500,
  l1MaxSize: 10 * 1024 * 1024,
  enableL2: true,
  enableL3: true,
  enableSmartCleanup: true,
  enableSWR: true,
  domains: {},
}

/** Reads through memory, session storage and disk before it fetches. */
export class CacheManager {
  readonly #config: CacheConfig
  readonly #lifecycle = new PageLifecycle()
  /** By the key of the entry. */
  readonly #refreshes = new Map<string, { startedAt: number }>()
  #layers: Promise<Map<LayerName, CacheLayer>> | undefined

  constructor(config: Partial<CacheConfig> & Pick<CacheConfig, 'namespace'>) {
    this.#config = { ...DEFAULTS, ...config }
  }

  /** Never rejects because of its fetcher. */
  async get<Value>(key: string, options: CacheGetOptions<Value> = {}): Promise<CacheGetResult<Value>> {
    const { sessionId, allowExpired = false, allowStale = true, forceRefresh, fetcher } = options
    const layers = await this.#open()
    if (forceRefresh && fetcher) return this.#fetchAndCache(key, options)

    const fullKey = entryKey(key, sessionId)
    for (const [source, layer] of layers) {
      const entry = await layer.get(fullKey)
      const now = Date.now()
      const isExpired = now > (entry?.metadata.expiresAt ?? 0)
      const isStale = now > (entry?.metadata.staleAt ?? 0)
      if (!entry || (isExpired && !allowExpired) || (isStale && !allowStale)) continue

      // First the copy, lest it overwrite the new value.
      await this.#copyForward(fullKey, entry, source)
      if (isStale && this.#config.enableSWR) this.#refreshInBackground(key, options)
      const isRefreshing = this.#refreshes.has(fullKey)
      return { data: entry.value as Value, source, isExpired, isStale, isRefreshing }
    }
    return this.#fetchAndCache(key, options)
  }

  async set(key: string, value: unknown, options: CacheSetOptions = {}): Promise<void> {
    const { domain = 'default', sessionId, persist = true } = options
    const usual = this.#config.domains[domain] ?? USUAL_DOMAIN
    const { priority = usual.priority, ttl = usual.ttl, staleTime = usual.staleTime } = options
    const now = Date.now()
    const metadata = { domain, sessionId, priority, staleAt: now + staleTime, expiresAt: now + ttl }
    for (const [name, layer] of await this.#open()) {
      const isAllowed = name === 'L1' || (persist && this.#mayHold(name, domain))
      if (isAllowed) await layer.set(entryKey(key, sessionId), value, metadata)
    }
  }

  /** Drops what has expired, and from memory what matters little while the user is away. */
  async performSmartCleanup(): Promise<void> {
    if (!this.#lifecycle.claimCleanup()) return
    logger().debug('开始智能清理')
    const layers = await this.#open()
    const memory = this.#lifecycle.state === 'away' ? layers.get('L1') : undefined
    const counts = await Promise.all([
      ...[...layers.values()].map((layer) => layer.clear({ expiredOnly: true })),
      ...(memory ? [memory.clear({ maxPriority: 'low' })] : []),
    ])
    logger().debug('智能清理完成', { totalCleaned: counts.reduce((total, count) => total + count, 0) })
  }

  dispose(): void {
    this.#lifecycle.stop()
  }

  async #fetchAndCache<Value>(key: string, options: CacheGetOptions<Value>): Promise<CacheGetResult<Value>> {
    const { domain, sessionId, fetcher } = options
    if (!fetcher) return MISS
    let value: Value
    try {
      value = await fetcher()
    } catch (error) {
      logger().warn('获取数据失败', { key, error })
      return MISS
    }
    // The caller gets what was fetched, whether or not it can be kept.
    await this.set(key, value, { domain, sessionId }).catch((error: unknown) => {
      logger().warn('写入缓存失败', { key, error })
    })
    return { ...MISS, data: value, source: 'L4' }
  }

  #refreshInBackground<Value>(key: string, options: CacheGetOptions<Value>): void {
    const { domain, sessionId, fetcher, onBackgroundRefresh } = options
    const fullKey = entryKey(key, sessionId)
    const running = this.#refreshes.get(fullKey)
    if (!fetcher || (running && Date.now() - running.startedAt < REFRESH_PAUSE_MS)) return

    const task = { startedAt: Date.now() }
    this.#refreshes.set(fullKey, task)
    const refresh = async () => {
      logger().debug('开始后台刷新', { key })
      try {
        const value = await fetcher()
        await this.set(key, value, { domain, sessionId })
        onBackgroundRefresh?.(value)
        logger().debug('后台刷新完成', { key })
      } catch (error) {
        logger().warn('后台刷新失败', { key, error })
      } finally {
        // A slow one may have been overtaken by the next.
        if (this.#refreshes.get(fullKey) === task) this.#refreshes.delete(fullKey)
      }
    }
    void refresh()
  }

  /** The next read finds it in a faster layer. */
  async #copyForward(fullKey: string, { value, metadata }: CacheEntry, source: LayerName): Promise<void> {
    for (const [name, layer] of await this.#open()) {
      if (name === source) return
      if (this.#mayHold(name, metadata.domain)) await layer.set(fullKey, value, metadata)
    }
  }

  #mayHold(layer: LayerName, domain: string): boolean {
    const { persistToSession = true, persistToIndexedDB = true } = this.#config.domains[domain] ?? USUAL_DOMAIN
    return { L1: true, L2: persistToSession, L3: persistToIndexedDB }[layer]
  }

  /** A failed start is forgotten, so that the next read tries again. */
  async #open(): Promise<Map<LayerName, CacheLayer>> {
    const opening = (this.#layers ??= this.#initialise())
    try {
      return await opening
    } catch (error) {
      if (this.#layers === opening) this.#layers = undefined
      throw error
    }
  }

  async #initialise(): Promise<Map<LayerName, CacheLayer>> {
    const { namespace, enableL1, enableL2, enableL3, l1MaxEntries, l1MaxSize, enableSmartCleanup } = this.#config
    const layers = new Map<LayerName, CacheLayer>()
    if (enableL1) layers.set('L1', new MemoryCacheLayer({ maxEntries: l1MaxEntries, maxSize: l1MaxSize }))
    if (enableL2) layers.set('L2', new SessionStorageCacheLayer(namespace))
    if (enableL3) layers.set('L3', new IndexedDBStorage(namespace))
    if (enableSmartCleanup) this.#lifecycle.start(() => this.#cleanUpQuietly())
    for (const layer of layers.values()) await layer.init()
    logger().debug('CacheManager 初始化完成', this.#config)
    return layers
  }

  #cleanUpQuietly(): void {
    this.performSmartCleanup().catch((error: unknown) => logger().warn('智能清理失败', { error }))
  }
}

function entryKey(key: string, sessionId?: string): string {
  return JSON.stringify([sessionId ?? null, key])
}

const logger = () => getLogger('CacheManager')
