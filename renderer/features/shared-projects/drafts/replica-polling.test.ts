/*
 * Follows the polling on a simulated clock, noting in seconds when `look` is called.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useReplicaPolling } from './replica-polling.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a device that doesn’t answer is asked less and less often, until it answers', async () => {
  const times: number[] = []
  const begun = Date.now()
  let answers = false
  let isBusy = false
  const look = async () => {
    times.push((Date.now() - begun) / 1000)
    return answers
  }
  const scope = effectScope()
  scope.run(() => useReplicaPolling(look, () => isBusy))!.start()
  await vi.advanceTimersByTimeAsync(100_000)
  // The wait doubles from 2 s before each next look: 4, 8 and 16, then 30 instead of 32, which
  // gives 0, 4, 12, 28, 58, 88.
  expect(times).toEqual([0, 4, 12, 28, 58, 88])
  answers = true
  await vi.advanceTimersByTimeAsync(20_000)
  expect(times.slice(6)).toEqual([118, 120])
  // Something is under way, which nobody wants to hear about halfway.
  isBusy = true
  // While busy, the timer goes on every 2 s without calling `look`.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(times).toHaveLength(8)
  isBusy = false
  scope.stop()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(times).toHaveLength(8)
})
