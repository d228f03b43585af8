/*
 * Drives the two generators that tie a stream to its host, with a fake host that the tests switch
 * by hand. The source yields once and then hangs until aborted, so `next()` has to be called
 * before a change for the generator to be waiting inside its attempt. The yielded number tells how
 * often the source was started, and the size of the listener set whether each subscription was
 * given back.
 */
import { expect, test } from 'vitest'
import { abortableRead } from '../../shell/support/abortable-read.ts'
import { retryWhileHostInactive, runWhileHostActive, type SubscriptionLifecycle } from './host-lifecycle.ts'

function aHost() {
  const listeners = new Set<() => void>()
  const host = {
    available: true,
    suspensionReason: undefined as string | undefined,
    subscribe(listener: () => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  } satisfies SubscriptionLifecycle
  const change = (available: boolean, suspensionReason?: string) => {
    // The state comes first, because listeners read it from the host when they are called.
    Object.assign(host, { available, suspensionReason })
    for (const listener of listeners) listener()
  }
  return { host, change, listeners }
}

/** Gives the number of the attempt, then waits for news that never come. */
function aSource() {
  // Shared by all attempts of one source, so a restart yields 2.
  let attempts = 0
  return async function* attempt(signal: AbortSignal) {
    yield ++attempts
    await abortableRead(new Promise(() => {}), signal)
  }
}

test('a stream begins anew when its host wakes up, and ends when the network is gone', async () => {
  const { host, change, listeners } = aHost()
  const stream = retryWhileHostInactive(host, new AbortController().signal, aSource())
  expect(await stream.next()).toEqual({ done: false, value: 1 })
  const next = stream.next()
  change(false)
  // Waking up at once doesn't save the first attempt, which `change(false)` has already aborted.
  change(true)
  expect(await next).toEqual({ done: false, value: 2 })

  const end = stream.next()
  change(false, 'offline')
  // What comes later doesn't change why.
  change(false, 'host_inactive')
  await expect(end).rejects.toMatchObject({ name: 'SubscriptionSuspendedError', reason: 'offline' })
  expect(listeners.size).toBe(0)
})

test('nothing starts while the host sleeps, and whoever waits can leave', async () => {
  const { host, change, listeners } = aHost()
  change(false)
  const over = new AbortController()
  const first = runWhileHostActive(host, over.signal, aSource()).next()
  over.abort(new Error('enough'))
  await expect(first).rejects.toThrow('enough')
  expect(listeners.size).toBe(0)
  // With an aborted signal the retry loop isn't even entered, so it ends quietly where
  // `runWhileHostActive` rejects.
  expect(await retryWhileHostInactive(host, over.signal, aSource()).next()).toEqual({ done: true, value: undefined })
})

test('the failure of a stream itself passes', async () => {
  const { host } = aHost()
  const failing = async function* () {
    yield 1
    throw new Error('broken')
  }
  await expect(Array.fromAsync(retryWhileHostInactive(host, new AbortController().signal, failing))).rejects.toThrow(
    'broken',
  )
})
