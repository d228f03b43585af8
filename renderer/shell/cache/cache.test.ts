/*
 * Runs the cache manager, the disk layer and the memory layer against an in-memory IndexedDB. The
 * clock stands still at zero and is moved by hand, so stale and expired entries come about without
 * waiting. Each manager gets a namespace of its own unless a test reopens the previous one, which
 * keeps entries of one test out of the next although they share a database. The later tests use
 * the storage and memory layers directly, with metadata whose times are small numbers on that
 * clock.
 */
import 'fake-indexeddb/auto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { NewCacheMetadata } from './cache-entry.ts'
import { CacheManager, type CacheConfig } from './cache-manager.ts'
import { IndexedDBStorage } from './indexed-db-storage.ts'
import { MemoryCacheLayer } from './memory-layer.ts'

const MINUTE = 60_000
let namespaces = 0
const managers: CacheManager[] = []

/**
 * Smart cleanup is off by default, so entries don't vanish through a timer in tests about
 * something else; a test that needs it passes its own value, which wins because `config` is spread
 * last.
 */
function openCache(config: Partial<CacheConfig> = {}) {
  const manager = new CacheManager({ namespace: `test-${++namespaces}`, enableSmartCleanup: false, ...config })
  managers.push(manager)
  return manager
}

/** As after a restart: memory and session storage are empty. */
function reopen(config: Partial<CacheConfig> = {}) {
  sessionStorage.clear()
  // Undoes the last increment, so `openCache` arrives at the same name again, for example from 3
  // to 2 and back to 3. This works only for the cache that was opened last.
  namespaces--
  return openCache(config)
}

beforeEach(() => {
  // Only `Date` is faked: real timers still run, so asynchronous storage work can finish while the
  // time stays put.
  vi.useFakeTimers({ toFake: ['Date'], now: 0 })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  // `splice(0)` empties the list as it hands it over, so no manager is disposed a second time
  // after the next test.
  for (const manager of managers.splice(0)) manager.dispose()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('a hit on disk moves into the faster layers that its domain allows', async () => {
  const domains = { secret: { staleTime: MINUTE, ttl: MINUTE, priority: 'high', persistToSession: false } } as const
  await openCache({ domains }).set('a', { text: 'x' }, { domain: 'secret' })
  const cache = reopen({ domains })
  // Memory is new and the session storage is cleared, so the disk answers. That hit is copied to
  // memory but not to the session storage, which the domain forbids.
  expect(await cache.get('a')).toMatchObject({ data: { text: 'x' }, source: 'L3' })
  expect(await cache.get('a')).toMatchObject({ source: 'L1' })
  expect(sessionStorage).toHaveLength(0)
  // The session is part of the entry's key, so the same name within a session is another entry.
  expect(await cache.get('a', { sessionId: 's' })).toMatchObject({ data: null, source: null })
  expect(await openCache({ domains }).get('a')).toMatchObject({ source: null })
})

test('a stale value is shown while one refresh runs; an expired one only on request', async () => {
  const cache = openCache()
  // Stale after minute 1 and expired after minute 3, so at minute 2 the value is stale but can
  // still be shown.
  await cache.set('a', 'old', { staleTime: MINUTE, ttl: 3 * MINUTE })
  vi.setSystemTime(2 * MINUTE)
  const { promise, resolve } = Promise.withResolvers<string>()
  const fetcher = vi.fn(() => promise)
  const refreshed = vi.fn()
  const read = () => cache.get('a', { fetcher, onBackgroundRefresh: refreshed })
  expect(await read()).toEqual({ data: 'old', source: 'L1', isExpired: false, isStale: true, isRefreshing: true })
  // The clock hasn't moved since the first refresh began, so this read falls within the pause of
  // 5000 ms and starts no other fetch.
  await read()
  expect(fetcher).toHaveBeenCalledOnce()
  resolve('new')
  await vi.waitFor(() => expect(refreshed).toHaveBeenCalledWith('new'))
  // The refresh stored the value with the usual times, counted from minute 2: fresh until minute
  // 7, expired after minute 62. That is why minute 200 below is past both.
  expect(await cache.get('a', { allowStale: false })).toMatchObject({ data: 'new', isStale: false })

  vi.setSystemTime(200 * MINUTE)
  expect(await cache.get('a')).toMatchObject({ data: null })
  expect(await cache.get('a', { allowExpired: true })).toMatchObject({ data: 'new', isExpired: true })
})

test('a fetcher that fails is a miss, a cache that fails costs nothing that was fetched', async () => {
  const cache = openCache()
  const offline = () => Promise.reject(new Error('offline'))
  expect(await cache.get('a', { fetcher: offline })).toMatchObject({ data: null, source: null })
  // The fetched value is itself a function, which IndexedDB can't clone. The write fails, yet the
  // caller still gets the value from the fetcher.
  expect(await cache.get('f', { fetcher: async () => () => 'not storable' })).toMatchObject({ source: 'L4' })
  await cache.set('a', 1)
  // The 1 just stored is still fresh, so the 2 shows that a forced refresh passes over the layers.
  expect(await cache.get('a', { fetcher: async () => 2, forceRefresh: true })).toMatchObject({ data: 2, source: 'L4' })
})

test('a start that failed is tried again', async () => {
  // Only the first call throws; later ones reach the real `open`. The count of 2 below proves that
  // the second read opened anew instead of reusing the rejected promise.
  const open = vi.spyOn(indexedDB, 'open').mockImplementationOnce(() => {
    throw new Error('disk full')
  })
  const cache = openCache()
  await expect(cache.get('a')).rejects.toThrow('disk full')
  expect(await cache.get('a')).toMatchObject({ data: null })
  expect(open).toHaveBeenCalledTimes(2)
})

const metadata = (changes: Partial<NewCacheMetadata> = {}): NewCacheMetadata => ({
  domain: 'd',
  staleAt: 1,
  expiresAt: 10,
  priority: 'medium',
  ...changes,
})

test('the disk is cleared by filter, within one namespace, and stores all or nothing', async () => {
  // One name begins with the other. The quotes in the prefix keep `"notes":` and `"notes:2":`
  // apart.
  const storage = new IndexedDBStorage('notes')
  const other = new IndexedDBStorage('notes:2')
  await other.set('a', 1, metadata())
  await storage.setMany([
    { key: 'a', value: 'x', metadata: metadata({ priority: 'low', sessionId: 's' }) },
    { key: 'b', value: 'x', metadata: metadata({ expiresAt: 5 }) },
    { key: 'c', value: 'x', metadata: metadata({ priority: 'high', domain: 'e' }) },
  ])
  // At 6 all three are past `staleAt` 1, but only "b", which expires at 5, has expired.
  vi.setSystemTime(6)
  const uncopyable = { key: 'e', value: () => {}, metadata: metadata() }
  // "d" could be stored by itself, but goes when "e" fails; the total of 3 below shows it.
  await expect(storage.setMany([{ key: 'd', value: 1, metadata: metadata() }, uncopyable])).rejects.toThrow()
  expect(await storage.getStats()).toMatchObject({
    totalEntries: 3,
    expiredCount: 1,
    staleCount: 3,
    byDomain: { d: { count: 2 }, e: { count: 1 } },
    byPriority: { low: { count: 1 }, medium: { count: 1 }, high: { count: 1 } },
  })
  // Walks by expiry: "b" at 5, "a" at 10, then "c", also at 10 but later by key. Its domain "e"
  // ends the walk and it is left out.
  const inOrder = await storage.withCursor('expiresAt', undefined, ({ metadata: { domain } }) => domain !== 'e')
  expect(inOrder.map(({ metadata: { expiresAt } }) => expiresAt)).toEqual([5, 10])

  expect(await storage.clear({ expiredOnly: true })).toBe(1)
  expect(await storage.clear({ sessionId: 'other' })).toBe(0)
  // Only "a" is left at or below medium, so 1 goes although 5 might; "c" is high and stays for the
  // last call.
  expect(await storage.clear({ maxPriority: 'medium', maxCount: 5 })).toBe(1)
  expect(await storage.clear()).toBe(1)
  expect(await other.get('a')).toMatchObject({ value: 1 })
})

test('a full memory gives up what matters least, then what was used longest ago', async () => {
  const memory = new MemoryCacheLayer({ maxEntries: 3, maxSize: 100 })
  await memory.set('high', 1, metadata({ priority: 'high' }))
  await memory.set('first', 1, metadata())
  await memory.set('second', 1, metadata())
  // Makes "second" the medium entry unused for longest, so it leaves when "third" exceeds three
  // entries.
  await memory.get('first')
  await memory.set('third', 1, metadata())
  // 51 letters and two quotes are 53 characters, counted as 106 bytes. That exceeds the whole
  // limit of 100, so nothing is evicted for it.
  await memory.set('huge', 'x'.repeat(51), metadata({ priority: 'high' }))
  const held = await Promise.all(['high', 'first', 'second', 'third', 'huge'].map(async (key) => await memory.get(key)))
  expect(held.map(Boolean)).toEqual([true, true, false, true, false])
  // Counts 98 bytes beside three entries of 2 each, 104 in all. "first" and then "third" leave,
  // which brings the total to exactly 100, and that is allowed.
  await memory.set('large', 'x'.repeat(47), metadata({ priority: 'high' }))
  expect(await memory.clear()).toBe(2)
})

test('while the user is away the memory keeps only what matters', async () => {
  // Here every timer is faked, not just the date, so that the cleanup runs as the time is
  // advanced.
  vi.useFakeTimers({ now: 0 })
  const cache = openCache({ enableL2: false, enableL3: false, enableSmartCleanup: true })
  // The first access opens the layers and starts the lifecycle, so it has to come before the
  // visibility event.
  await cache.set('low', 1, { priority: 'low' })
  await cache.set('medium', 1)
  vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden')
  document.dispatchEvent(new Event('visibilitychange'))
  await vi.advanceTimersByTimeAsync(4 * MINUTE)
  expect(await cache.get('low')).toMatchObject({ data: 1 })
  await vi.advanceTimersByTimeAsync(MINUTE)
  // With `allowExpired` a miss can't be due to age: the entry has really been removed.
  expect(await cache.get('low', { allowExpired: true })).toMatchObject({ data: null })
  expect(await cache.get('medium', { allowExpired: true })).toMatchObject({ data: 1 })
})
