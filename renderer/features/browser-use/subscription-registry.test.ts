/*
 * Pins down how the registry counts the holders of a key and when it ends their subscription. The
 * cases cover sharing, letting go before the subscription has been made, and one that fails.
 * Promises resolved by hand keep a subscription pending, so that the states in between can be
 * checked.
 */
import { expect, test, vi } from 'vitest'
import { createSubscriptionRegistry, type Unsubscribe } from './subscription-registry.ts'

test('holders of one key share a subscription, which ends with the last of them', async () => {
  const registry = createSubscriptionRegistry()
  const unsubscribe = vi.fn()
  const subscribe = vi.fn(() => unsubscribe)
  // The spaces matter: keys are trimmed, so this and the next call get the same entry.
  const one = registry.acquire(' updates ', subscribe)
  expect(subscribe).not.toHaveBeenCalled()
  const other = registry.acquire('updates', subscribe)
  await other.ready
  expect(registry.snapshot()).toEqual({
    activeCount: 1,
    entries: [{ key: 'updates', refCount: 2, state: 'active', ready: true }],
  })
  await one.release()
  // A second release of the same handle counts for nothing. The count goes from 2 to 1, not to 0.
  await one.release()
  expect(unsubscribe).not.toHaveBeenCalled()
  await registry.release('updates ')
  expect([subscribe, unsubscribe].map(({ mock }) => mock.calls.length)).toEqual([1, 1])
  expect(registry.activeCount()).toBe(0)
})

test('whoever lets go while the subscription is being made leaves none behind', async () => {
  const registry = createSubscriptionRegistry()
  const made = Promise.withResolvers<Unsubscribe>()
  const unsubscribe = vi.fn()
  const first = registry.acquire('updates', () => made.promise)
  // Not awaited yet, because the state while the release is pending is what the next line looks
  // at.
  const released = first.release()
  expect(registry.snapshot().entries).toMatchObject([{ state: 'pending-release', refCount: 0 }])

  // Somebody comes back before it stands: the same one serves them.
  const second = registry.acquire('updates', () => expect.fail('subscribed twice'))
  made.resolve(unsubscribe)
  await released
  expect(registry.snapshot().entries).toMatchObject([{ state: 'active', refCount: 1 }])
  expect(unsubscribe).not.toHaveBeenCalled()
  await second.release()

  const late = Promise.withResolvers<Unsubscribe>()
  registry.acquire('late', () => late.promise)
  const all = registry.releaseAll()
  late.resolve(unsubscribe)
  await all
  // One call comes from the second holder's release, the other from the late subscription, which
  // is ended although it was made after `releaseAll`.
  expect(unsubscribe).toHaveBeenCalledTimes(2)
  expect(registry.snapshot().entries).toEqual([])
})

test('a subscription that fails frees its key', async () => {
  const registry = createSubscriptionRegistry()
  // A result that isn't a function rejects `ready`; `acquire` itself doesn't throw.
  const failed = registry.acquire('updates', () => 'odd' as never)
  await expect(failed.ready).rejects.toThrow('subscription subscribeFn must return an unsubscribe function')
  const next = registry.acquire('updates', () => () => undefined)
  // The failed handle must not take away the hold of its successor under the same key, so the
  // count below stays 1.
  await failed.release()
  await next.ready
  expect(registry.activeCount()).toBe(1)
  expect(() => registry.acquire(' ', () => () => undefined)).toThrow('subscription key required')
})
