/*
 * Checks the retries of pictures under fake timers: the waits, the limit, and when the count and
 * the element key change. Each test makes its own set of records, reports failures or successes to
 * it, and moves the clock to let the retries happen.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useImageLoadRetry } from './use-image-load-retry.ts'

const PICTURE = 'https://pictures.example/roof.png'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('asks for a picture four times again, each time with a new element, and then gives up', () => {
  const loads = useImageLoadRetry()
  // Collects the different keys. A new key makes a new element, which is what asks for the picture
  // again.
  const keys = new Set([loads.elementKey('roof', PICTURE)])
  for (const retryDelayMs of [500, 1500, 4000, 10_000]) {
    expect(loads.markFailed('roof', PICTURE, true)).toMatchObject({ phase: 'retrying', retryDelayMs })
    // One millisecond before the end the retry must still be waiting, which pins the exact delay.
    vi.advanceTimersByTime(retryDelayMs - 1)
    expect(loads.isRetrying('roof', PICTURE)).toBe(true)
    vi.advanceTimersByTime(1)
    expect(loads.isRetrying('roof', PICTURE)).toBe(false)
    keys.add(loads.elementKey('roof', PICTURE))
  }
  // The first key and one for each of the four waits, with generations 0 to 4.
  expect(keys.size).toBe(5)
  // The fifth failure finds no delay left in the list, so it is final although it was reported as
  // retryable.
  expect(loads.markFailed('roof', PICTURE, true)).toEqual({ attempts: 5, phase: 'failed' })
  expect(loads.isFailed('roof', PICTURE)).toBe(true)
  // The record belongs to one source. Another address under the same id has not failed, and its
  // count starts at 1.
  expect(loads.isFailed('roof', `${PICTURE}?2`)).toBe(false)
  expect(loads.markFailed('roof', `${PICTURE}?2`, true)).toMatchObject({ attempts: 1, retryDelayMs: 500 })
})

test('keeps the element of a picture that has come, and counts from the beginning after it', () => {
  const loads = useImageLoadRetry()
  loads.markFailed('roof', PICTURE, true)
  vi.runAllTimers()
  const key = loads.elementKey('roof', PICTURE)
  loads.markLoaded('roof', PICTURE)
  // Success resets the attempts but not the generation. A changed key would replace the element
  // that has just loaded.
  expect(loads.elementKey('roof', PICTURE)).toBe(key)
  expect(loads.markFailed('roof', PICTURE, true)).toMatchObject({ attempts: 1, retryDelayMs: 500 })
})

test('forgets what is still to be asked for', () => {
  const loads = useImageLoadRetry()
  loads.markFailed('roof', PICTURE, true)
  loads.clear('roof')
  loads.markFailed('door', PICTURE, true)
  loads.reset()
  vi.runAllTimers()
  // Had a timer survived, running it would have raised the generation to 1.
  expect(loads.elementKey('roof', PICTURE)).toBe(`roof:${PICTURE}:0`)
  expect(loads.elementKey('door', PICTURE)).toBe(`door:${PICTURE}:0`)
})
