/**
 * Shares one subscription among many holders by counting references for each trimmed key.
 * `acquire` finds or opens an entry and returns a handle, and `open` stores the entry before
 * `begin` calls the subscriber, so later callers join it. Giving back the last reference leads
 * through `close` to `finish`, which waits for a subscription still starting before ending it.
 * Acquiring again during that wait rescues the entry.
 */
export type Unsubscribe = () => unknown

export interface SubscriptionHandle {
  readonly key: string
  /** Rejects when subscribing failed. */
  readonly ready: Promise<void>
  /** Gives back this one reference; again it does nothing. */
  release(): Promise<void>
}

type SubscriptionState = 'subscribing' | 'active' | 'pending-release' | 'releasing'

interface Entry {
  readonly key: string
  refCount: number
  state: SubscriptionState
  ready: Promise<void>
  /**
   * Tells synchronously what the promise `ready` cannot: that `unsubscribe` has been stored.
   * `close` and `acquire` both branch on it.
   */
  readyResolved: boolean
  unsubscribe: Unsubscribe | null
  closing: Promise<void> | null
}

/** Subscribes once for each key, however many hold it, and ends that with the last of them. */
export function createSubscriptionRegistry() {
  const entries = new Map<string, Entry>()
  // Compares the object and not just the key, so a handle of an ended entry cannot touch a newer
  // entry under the same key.
  const isStored = (entry: Entry) => entries.get(entry.key) === entry

  function open(key: string, subscribe: () => Unsubscribe | Promise<Unsubscribe>): Entry {
    const entry: Entry = {
      key,
      refCount: 0,
      state: 'subscribing',
      ready: Promise.resolve(),
      readyResolved: false,
      unsubscribe: null,
      closing: null,
    }
    entries.set(key, entry)
    entry.ready = begin(entry, subscribe)
    // Whoever cares waits for it.
    entry.ready.catch(() => undefined)
    return entry
  }

  async function begin(entry: Entry, subscribe: () => Unsubscribe | Promise<Unsubscribe>): Promise<void> {
    // Never within the call of whoever acquires.
    await Promise.resolve()
    try {
      const unsubscribe: unknown = await subscribe()
      // Thrown inside the `try`, so a wrong return value removes the entry just as a failed
      // subscriber does.
      if (typeof unsubscribe !== 'function') {
        throw new TypeError('subscription subscribeFn must return an unsubscribe function')
      }
      entry.unsubscribe = unsubscribe as Unsubscribe
      entry.readyResolved = true
      // An entry given back meanwhile stays 'pending-release', which is how `acquire` knows that
      // it can still be rescued.
      if (entry.state === 'subscribing') entry.state = 'active'
    } catch (error) {
      // With the failed entry gone, the next `acquire` of this key subscribes anew.
      if (isStored(entry)) entries.delete(entry.key)
      throw error
    }
  }

  async function giveBack(entry: Entry | undefined): Promise<void> {
    if (!entry || !isStored(entry)) return
    // The floor matters after `releaseAll` has set the count to 0 while a handle is still to be
    // released.
    entry.refCount = Math.max(0, entry.refCount - 1)
    if (entry.refCount === 0) await close(entry)
  }

  function close(entry: Entry): Promise<void> {
    // Whoever closes during a running close waits for that same one.
    if (entry.closing) return entry.closing
    if (!entry.readyResolved) entry.state = 'pending-release'
    entry.closing = entry.readyResolved ? finish(entry) : finishOnceReady(entry)
    return entry.closing
  }

  async function finishOnceReady(entry: Entry): Promise<void> {
    try {
      await entry.ready
    } catch {
      // A failed one has left by itself.
      return
    }
    await finish(entry)
  }

  async function finish(entry: Entry): Promise<void> {
    // A rescue doesn't cancel the earlier wait, so the wait ends here when it finds a new holder
    // or an entry already removed.
    if (!isStored(entry) || entry.refCount > 0) return
    entry.state = 'releasing'
    // Removed before `unsubscribe` is awaited, so an `acquire` in the meantime opens a fresh
    // subscription.
    entries.delete(entry.key)
    await entry.unsubscribe?.()
  }

  const activeCount = () => [...entries.values()].filter(({ refCount }) => refCount > 0).length

  return {
    acquire(name: string, subscribe: () => Unsubscribe | Promise<Unsubscribe>): SubscriptionHandle {
      const key = name.trim()
      if (!key) throw new Error('subscription key required')
      // When the key is already stored, the `subscribe` passed here is not called.
      const entry = entries.get(key) ?? open(key, subscribe)
      if (entry.state === 'pending-release') {
        entry.state = entry.readyResolved ? 'active' : 'subscribing'
        entry.closing = null
      }
      entry.refCount += 1
      let isHeld = true
      return {
        key,
        ready: entry.ready,
        async release() {
          if (!isHeld) return
          isHeld = false
          await giveBack(entry)
        },
      }
    },
    release: (name: string): Promise<void> => giveBack(entries.get(name.trim())),
    async releaseAll(): Promise<void> {
      await Promise.all(
        [...entries.values()].map((entry) => {
          entry.refCount = 0
          return close(entry)
        }),
      )
    },
    activeCount,
    snapshot: () => ({
      activeCount: activeCount(),
      entries: [...entries.values()].map(({ key, refCount, state, readyResolved }) => ({
        key,
        refCount,
        state,
        ready: readyResolved,
      })),
    }),
  }
}
