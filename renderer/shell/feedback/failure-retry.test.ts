/*
 * Drives the retry with fake timers and a monitor of its own, and counts the tries that result.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { NetworkStatusMonitor } from '../http/network-status.ts'
import { createFailureRetry } from './failure-retry.ts'

const outage = new TypeError('Failed to fetch')

// The clock is faked along with the timers, so `Date.now()` measures the advanced time.
beforeEach(() => void vi.useFakeTimers())

test('what failed is tried ever more rarely, until it succeeds', async () => {
  const tries: number[] = []
  const start = Date.now()
  const failing = createFailureRetry({
    retry() {
      tries.push((Date.now() - start) / 1000)
      if (tries.length < 7) throw outage
      failing.succeeded()
    },
  })
  failing.failed(outage)
  // A second report while a timer is pending arms no other and doesn't lengthen the delay.
  failing.failed(outage)
  await vi.advanceTimersByTimeAsync(200_000)
  // The delays are 2, 4, 8 and 16 seconds, then 30 each time, as 32 is over the limit.
  expect(tries).toEqual([2, 6, 14, 30, 60, 90, 120])
  failing.failed(outage)
  await vi.advanceTimersByTimeAsync(2000)
  expect(tries).toHaveLength(8)
  failing.dispose()
})

test('a recovery of the network brings the next try at once, and never two together', async () => {
  const monitor = new NetworkStatusMonitor()
  let finish = (_: unknown) => {}
  const retry = vi.fn(() => new Promise((_, reject) => (finish = reject)))
  const failing = createFailureRetry({ retry, monitor })
  // Nothing has failed yet, so a recovery starts no try.
  monitor.retry()
  failing.failed(outage)
  monitor.retry()
  monitor.retry()
  expect(retry).toHaveBeenCalledOnce()

  // The reset begins a new generation, so the rejection that follows is ignored and arms no timer.
  failing.reset()
  finish(outage)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(retry).toHaveBeenCalledOnce()
  failing.failed(new Error('pointless'))
  failing.failed(outage)
  failing.dispose()
  monitor.retry()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(retry).toHaveBeenCalledOnce()
})
