/*
 * Tests the shared budget for open previews against an in-memory IndexedDB and a fake lock
 * service. The tests cover the limits on bytes and count, the refusal of bad leases, and what
 * `recover` releases with and without locks. Leaving a lease takes two forms here: `acknowledge`
 * frees its room, while `abandon` gives up the lock and leaves the lease to be recovered.
 */
import 'fake-indexeddb/auto'
import { beforeEach, expect, test, vi } from 'vitest'
import { createLocks } from './lock-service.fixture.ts'
import { createPreviewStorageBudget } from './preview-storage-budget.ts'

const MIB = 1024 * 1024
const ORIGINS = 'https://{sessionId}.preview.test/'
const full = '文件预览已达到容量上限，请关闭已有预览后重试'
const invalid = '文件预览容量参数无效'

let factory: IDBFactory
beforeEach(() => {
  // A fresh factory has no databases, so leases don't carry over from one test to the next.
  factory = new IDBFactory()
})

function lease(changes = {}) {
  return {
    sessionId: crypto.randomUUID() as string,
    originTemplate: ORIGINS,
    expiresAt: Date.now() + 60_000,
    bytes: 0,
    ...changes,
  }
}

test('takes previews as long as there is room', async () => {
  const budget = createPreviewStorageBudget(factory, createLocks())
  const first = lease({ bytes: 100 * MIB })
  const { acknowledge } = await budget.reserve(first)
  // Asks for no further bytes, yet is refused because the session already has a lease.
  await expect(budget.reserve({ ...first, bytes: 0 })).rejects.toThrow(full)
  await budget.reserve(lease({ bytes: 100 * MIB }))
  // 100 + 100 + 57 is 257 MiB, one more than all previews may have together. Once the first is
  // acknowledged, the same size fits.
  await expect(budget.reserve(lease({ bytes: 57 * MIB }))).rejects.toThrow(full)
  await acknowledge()
  // A second call is harmless and doesn't fail.
  await acknowledge()
  await budget.reserve(lease({ bytes: 57 * MIB }))
  // Two leases are there, and six empty ones make eight, so the next is refused by count although
  // bytes are left.
  for (let count = 2; count < 8; count++) await budget.reserve(lease())
  await expect(budget.reserve(lease())).rejects.toThrow(full)
})

test.each([
  ['more bytes than one may have', { bytes: 100 * MIB + 1 }],
  ['an end in the past', { expiresAt: 1 }],
  ['no origin of its own', { originTemplate: 'https://preview.test/' }],
])('refuses %s', async (_case, changes) => {
  await expect(createPreviewStorageBudget(factory, createLocks()).reserve(lease(changes))).rejects.toThrow(invalid)
})

test('releases what a page has left behind, and nothing that lives', async () => {
  const budget = createPreviewStorageBudget(factory, createLocks())
  const orphan = lease()
  await budget.reserve(lease())
  const { abandon } = await budget.reserve(orphan)
  // Abandoned as well, but of another origin template, so recovery for `ORIGINS` leaves it alone.
  const other = await budget.reserve(lease({ originTemplate: 'https://{sessionId}.other.test/' }))
  await abandon()
  await other.abandon()

  const release = vi.fn().mockRejectedValueOnce(new Error('No answer'))
  await expect(budget.recover(ORIGINS, release)).rejects.toThrow('No answer')
  // The failed release kept the lease, so it is tried again. Of two recoveries at once, one
  // releases it; the other finds it locked or already gone.
  await Promise.all([budget.recover(ORIGINS, release), budget.recover(ORIGINS, release)])
  await budget.recover(ORIGINS, release)
  expect(release.mock.calls).toEqual([[orphan], [orphan]])
})

test('without locks only those that have ended are released', async () => {
  const budget = createPreviewStorageBudget(factory, undefined)
  const short = lease({ expiresAt: Date.now() + 5000 })
  await budget.reserve(lease())
  await budget.reserve(short)
  const release = vi.fn()
  await budget.recover(ORIGINS, release)
  expect(release).not.toHaveBeenCalled()
  // At exactly `expiresAt` a lease counts as ended. The first one has nearly 55 seconds left and
  // stays.
  vi.spyOn(Date, 'now').mockReturnValue(short.expiresAt)
  await budget.recover(ORIGINS, release)
  expect(release.mock.calls).toEqual([[short]])
  vi.restoreAllMocks()
})
