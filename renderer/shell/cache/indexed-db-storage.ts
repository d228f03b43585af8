/*
 * Keeps cache entries in one IndexedDB object store that namespaces share, told apart by a prefix
 * on each key. Every operation first awaits the shared connection, which is opened on demand and
 * forgotten when it fails or closes, so a later call connects again. Writes go through one
 * transaction per batch, while statistics and ordered reads go through a common cursor walk.
 * Expiry isn't checked on reading: callers judge the times in the metadata.
 */
import { openDB, type DBSchema, type IDBPDatabase } from 'idb'
import { getLogger } from '../diagnostics/logger.ts'
import {
  describeEntry,
  isCleared,
  namespacePrefix,
  type CacheClearFilter,
  type CacheEntry,
  type CacheLayer,
  type CachePriority,
  type NewCacheMetadata,
} from './cache-entry.ts'

export interface StoredCacheRecord extends CacheEntry {
  /**
   * Includes the namespace prefix, unlike the key that callers pass.
   */
  key: string
}

/**
 * Each name is both the name of an index and that of the metadata field it covers.
 */
const INDEXES = ['domain', 'sessionId', 'expiresAt', 'staleAt', 'priority', 'updatedAt'] as const
export type CacheIndex = (typeof INDEXES)[number]

interface Share {
  count: number
  size: number
}

export interface CacheStatistics {
  totalEntries: number
  totalSize: number
  byDomain: Record<string, Share>
  byPriority: Record<CachePriority, Share>
  expiredCount: number
  staleCount: number
}

const VERSION = 1
const STORE = 'entries'

interface CacheSchema extends DBSchema {
  [STORE]: { key: string; value: StoredCacheRecord; indexes: Record<CacheIndex, string | number> }
}

/** Keeps entries on disk, for all windows. */
export class IndexedDBStorage implements CacheLayer {
  readonly #prefix: string
  readonly #dbName: string
  /**
   * Holds the promise rather than the database, so calls that arrive during opening share one
   * attempt.
   */
  #database: Promise<IDBPDatabase<CacheSchema>> | undefined

  constructor(namespace: string, dbName = 'quillstead_cache') {
    this.#prefix = namespacePrefix(namespace)
    this.#dbName = dbName
  }

  async init(): Promise<void> {
    await this.#open()
  }

  async get(key: string): Promise<CacheEntry | undefined> {
    return (await this.#open()).get(STORE, this.#prefix + key)
  }

  async set(key: string, value: unknown, metadata: NewCacheMetadata): Promise<void> {
    await this.setMany([{ key, value, metadata }])
  }

  /** Stores all or none. */
  async setMany(entries: readonly { key: string; value: unknown; metadata: NewCacheMetadata }[]): Promise<void> {
    const records = entries.map(({ key, value, metadata }) => ({
      key: this.#prefix + key,
      ...describeEntry(value, metadata),
    }))
    // The database is awaited before the transaction exists. A transaction commits by itself once
    // it has no requests left, so nothing unrelated may be awaited between here and its end.
    const transaction = (await this.#open()).transaction(STORE, 'readwrite')
    // It also rejects when a record fails, which is reported below.
    transaction.done.catch(() => {})
    try {
      for (const record of records) await transaction.store.put(record)
      // A successful `put` is not yet a commit; only this confirms that the batch was stored.
      await transaction.done
    } catch (error) {
      // Without this, the records put before the failing one would still be committed.
      abort(transaction)
      logger().warn('IndexedDB setMany 事务失败', { error })
      throw error
    }
  }

  async clear(filter?: CacheClearFilter): Promise<number> {
    const transaction = (await this.#open()).transaction(STORE, 'readwrite')
    const { store } = transaction
    if (!filter) {
      // Deleting a range doesn't tell how many records went, so they are counted first, in the
      // same transaction, where no other write can come between.
      const count = await store.count(this.#ownKeys())
      await store.delete(this.#ownKeys())
      await transaction.done
      logger().debug('IndexedDB 清理完成', { count })
      return count
    }
    const { maxCount = Infinity } = filter
    let count = 0
    for await (const cursor of store.iterate(this.#ownKeys())) {
      // Tested before deleting, so a `maxCount` of 0 clears nothing. The walk follows the keys, so
      // a limit takes the first matches by key, not the oldest.
      if (count >= maxCount) break
      if (!isCleared(cursor.value.metadata, filter)) continue
      await cursor.delete()
      count++
    }
    await transaction.done
    logger().debug('IndexedDB 条件清理完成', { count })
    return count
  }

  /** Answers the records in the order of the index, or of their keys, up to the one for which `visit` says false. */
  async withCursor(
    index: CacheIndex | undefined,
    range: IDBKeyRange | undefined,
    visit: (record: StoredCacheRecord, cursor: { key: IDBValidKey; primaryKey: IDBValidKey }) => unknown,
  ): Promise<StoredCacheRecord[]> {
    const { store } = (await this.#open()).transaction(STORE)
    const records: StoredCacheRecord[] = []
    // An index leaves out records without a valid value for it: a walk by `sessionId` skips
    // entries that have no session.
    for await (const cursor of index ? store.index(index).iterate(range) : store.iterate(range)) {
      const { key, primaryKey, value } = cursor
      // A range on an index limits the indexed value, not the key, so records of other namespaces
      // turn up here and must be passed over.
      if (!primaryKey.startsWith(this.#prefix)) continue
      // Only a plain `false` stops the walk; a promise from an async visitor doesn't.
      if (visit(value, { key, primaryKey }) === false) break
      records.push(value)
    }
    return records
  }

  async getStats(): Promise<CacheStatistics> {
    const now = Date.now()
    const statistics: CacheStatistics = {
      totalEntries: 0,
      totalSize: 0,
      byDomain: {},
      byPriority: { low: { count: 0, size: 0 }, medium: { count: 0, size: 0 }, high: { count: 0, size: 0 } },
      expiredCount: 0,
      staleCount: 0,
    }
    for (const { metadata } of await this.withCursor(undefined, this.#ownKeys(), () => true)) {
      const { domain, priority, size, expiresAt, staleAt } = metadata
      const ofDomain = (statistics.byDomain[domain] ??= { count: 0, size: 0 })
      for (const share of [ofDomain, statistics.byPriority[priority]]) {
        share.count++
        share.size += size
      }
      statistics.totalEntries++
      statistics.totalSize += size
      // The two counts overlap: at time 6, an entry with `staleAt` 1 and `expiresAt` 5 adds to
      // both.
      if (now > expiresAt) statistics.expiredCount++
      if (now > staleAt) statistics.staleCount++
    }
    return statistics
  }

  #ownKeys(): IDBKeyRange {
    return IDBKeyRange.bound(this.#prefix, `${this.#prefix}\uffff`)
  }

  /** Opens the database when it isn't open: at first, after a failure, and after the browser closed it. */
  async #open(): Promise<IDBPDatabase<CacheSchema>> {
    const opening = (this.#database ??= this.#connect())
    try {
      return await opening
    } catch (error) {
      // Another call may already have begun a new attempt, which must not be thrown away with this
      // one.
      if (this.#database === opening) this.#database = undefined
      throw error
    }
  }

  async #connect(): Promise<IDBPDatabase<CacheSchema>> {
    if (typeof indexedDB === 'undefined') throw new Error('IndexedDB 不可用')
    const forget = () => (this.#database = undefined)
    try {
      const database = await openDB<CacheSchema>(this.#dbName, VERSION, {
        upgrade(upgraded) {
          // An existing store is left as it is, so a changed index list reaches only databases
          // where the store is still to be created.
          if (upgraded.objectStoreNames.contains(STORE)) return
          const store = upgraded.createObjectStore(STORE, { keyPath: 'key' })
          for (const index of INDEXES) store.createIndex(index, `metadata.${index}`)
          logger().debug('IndexedDB 对象存储创建完成', { storeName: STORE })
        },
        blocking(_current, _blocked, { target }) {
          // Another window wants a newer version.
          forget()
          // The other window's upgrade waits until this connection closes. It is forgotten first,
          // so that new calls don't pick up a closing database.
          if (target instanceof IDBDatabase) target.close()
        },
        terminated: forget,
      })
      logger().debug('IndexedDBStorage 初始化完成', { dbName: this.#dbName })
      return database
    } catch (error) {
      logger().error('IndexedDB 打开失败', error)
      throw error
    }
  }
}

const logger = () => getLogger('IndexedDBStorage')

/** A record that can't be copied leaves its transaction open, with the records before it. */
function abort(transaction: { abort(): void }): void {
  try {
    transaction.abort()
  } catch {
    // It has ended by itself.
  }
}
