import { type DBSchema, type IDBPDatabase, type IDBPObjectStore, wrap } from 'idb'
import { isCount } from '@quillstead/types/untested-values'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { translate } from '../../shell/text/translate.ts'

/** What an open preview takes of the storage that the runner has. */
export interface PreviewLease {
  sessionId: string
  /** Of the host that shows it. */
  originTemplate: string
  /** In milliseconds since the epoch. */
  expiresAt: number
  /** Estimated. */
  bytes: number
}

/** Keeps previews from filling the disk, of all pages together. */
export interface PreviewStorageBudget {
  /** Releases what pages that have gone have left behind. Stops at the first failure; the next call goes on there. */
  recover(originTemplate: string, release: (lease: PreviewLease) => Promise<void>): Promise<void>
  /** Fails when no room is left. */
  reserve(lease: PreviewLease): Promise<PreviewReservation>
}

export interface PreviewReservation {
  /** The preview has gone, and its room is free. */
  acknowledge(): Promise<void>
  /** Nobody knows whether the preview has gone: whoever recovers next sees to it. */
  abandon(): Promise<void>
}

const DATABASE = 'quillstead-preview-leases-v1'
const LEASES = 'leases'
const OPEN_TIMEOUT_MS = 10_000
const MAX_LEASES = 8
const MAX_BYTES = 256 * 1024 * 1024
const MAX_LEASE_BYTES = 100 * 1024 * 1024

/** Whoever holds the lock of a session is its living owner. Without a lock service only the time tells. */
export function createPreviewStorageBudget(
  factory: IDBFactory = indexedDB,
  locks: LockManager | undefined = navigator.locks,
): PreviewStorageBudget {
  const own = (sessionId: string) => (locks ? takeLock(locks, sessionId) : async () => {})
  const forget = (sessionId: string) => change(factory, 'readwrite', (leases) => leases.delete(sessionId))

  return {
    async recover(originTemplate, release) {
      const leases = await change(factory, 'readonly', (stored) => stored.getAll())
      const candidates = leases.filter(
        (lease) => lease.originTemplate === originTemplate && isCanonicalUuid(lease.sessionId),
      )
      for (const lease of candidates) {
        const { sessionId, expiresAt } = lease
        const unlock = await own(sessionId)
        if (!unlock || (!locks && expiresAt > Date.now())) continue
        try {
          // Its owner may have finished since.
          const isThere = await change(factory, 'readonly', (stored) => stored.getKey(sessionId))
          if (!isThere) continue
          await release(lease)
          await forget(sessionId)
        } finally {
          await unlock()
        }
      }
    },

    async reserve(lease) {
      const { sessionId, originTemplate, expiresAt, bytes } = lease
      const isInTime = Number.isSafeInteger(expiresAt) && expiresAt > Date.now()
      const isBounded = isCount(bytes) && bytes <= MAX_LEASE_BYTES
      if (!isCanonicalUuid(sessionId) || !isOriginTemplate(originTemplate) || !isInTime || !isBounded) {
        throw new Error(translate('sharedProject.previewSizeInvalid', {}, '文件预览容量参数无效'))
      }
      const unlock = await own(sessionId)
      if (!unlock) throw noRoom()
      try {
        await change(factory, 'readwrite', async (stored) => {
          const leases = await stored.getAll()
          const total = leases.reduce((sum, other) => sum + other.bytes, bytes)
          const isKnown = leases.some((other) => other.sessionId === sessionId)
          if (isKnown || leases.length >= MAX_LEASES || total > MAX_BYTES) throw noRoom()
          await stored.put({ sessionId, originTemplate, expiresAt, bytes })
        })
      } catch (error) {
        await unlock()
        throw error
      }

      let forgetting: Promise<void> | undefined
      return {
        acknowledge: () => (forgetting ??= forget(sessionId)).finally(unlock),
        abandon: unlock,
      }
    },
  }
}

/** Each preview has an origin of its own, named after its session. */
export function isOriginTemplate(template: string): boolean {
  return /^https?:\/\/\{sessionId\}\.[^/]+\/$/.test(template)
}

interface LeaseSchema extends DBSchema {
  [LEASES]: { key: string; value: PreviewLease }
}

type LeaseStore = IDBPObjectStore<LeaseSchema, [typeof LEASES], typeof LEASES, 'readwrite'>

/** Gives what ends the lock, or nothing while somebody else has it. */
async function takeLock(locks: LockManager, sessionId: string): Promise<(() => Promise<void>) | undefined> {
  const isOurs = Promise.withResolvers<boolean>()
  const release = Promise.withResolvers<void>()
  const request = locks.request(`quillstead-preview:${sessionId}`, { ifAvailable: true }, async (lock) => {
    isOurs.resolve(lock !== null)
    if (lock) await release.promise
  })
  request.catch(isOurs.reject)
  if (!(await isOurs.promise)) return undefined
  return () => {
    release.resolve()
    return request
  }
}

/** All of it happens or nothing. */
async function change<Result>(
  factory: IDBFactory,
  mode: 'readonly' | 'readwrite',
  work: (leases: LeaseStore) => Promise<Result>,
): Promise<Result> {
  const database = await openDatabase(factory)
  try {
    const transaction = database.transaction(LEASES, mode)
    // It rejects along with the work, whose failure is the one to tell.
    transaction.done.catch(() => {})
    try {
      const result = await work(transaction.store as unknown as LeaseStore)
      await transaction.done
      return result
    } catch (error) {
      abort(transaction)
      await transaction.done.catch(() => {})
      throw error
    }
  } finally {
    database.close()
  }
}

function abort(transaction: { abort(): void }): void {
  try {
    transaction.abort()
  } catch {
    // It has ended by itself.
  }
}

function openDatabase(factory: IDBFactory): Promise<IDBPDatabase<LeaseSchema>> {
  const { promise, resolve, reject } = Promise.withResolvers<IDBPDatabase<LeaseSchema>>()
  const request = factory.open(DATABASE, 1)
  let isTooLate = false
  const giveUp = (reason: Error) => {
    isTooLate = true
    reject(reason)
  }
  const fail = () =>
    giveUp(
      readFailure(request) ?? new Error(translate('sharedProject.previewStorageUnavailable', {}, '预览存储不可用')),
    )
  const timeout = setTimeout(
    () => giveUp(new Error(translate('sharedProject.previewStorageTimeout', {}, '预览存储打开超时'))),
    OPEN_TIMEOUT_MS,
  )
  request.addEventListener('upgradeneeded', () => request.result.createObjectStore(LEASES, { keyPath: 'sessionId' }))
  request.addEventListener('blocked', fail)
  request.addEventListener('error', fail)
  request.addEventListener('success', () => {
    const database = request.result
    // Another page wants a newer version.
    database.addEventListener('versionchange', () => database.close())
    if (isTooLate) database.close()
    else resolve(wrap(database) as unknown as IDBPDatabase<LeaseSchema>)
  })
  return promise.finally(() => clearTimeout(timeout))
}

/** A request that is still waiting has none, and says so by throwing. */
function readFailure(request: IDBOpenDBRequest): DOMException | null {
  return request.readyState === 'done' ? request.error : null
}

function noRoom(): Error {
  return new Error(
    translate('sharedProject.previewCapacityReached', {}, '文件预览已达到容量上限，请关闭已有预览后重试'),
  )
}
