/*
 * Checks on a fake clock when background work may go on: at once, at the limit of its patience, or
 * after a quiet spell.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createBackgroundThrottle } from './background-throttle.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('background work waits for the commands of pages, and for a moment of quiet, but not for ever', async () => {
  const { take, wait } = createBackgroundThrottle()
  const order: string[] = []
  const waiting = (name: string) => wait().then(() => void order.push(`${name} at ${performance.now() - start}`))
  const start = performance.now()
  await waiting('idle')
  const command = Promise.withResolvers<void>()
  const taken = take(() => command.promise)
  const patient = waiting('patient')
  await vi.advanceTimersByTimeAsync(300)
  command.resolve()
  await taken
  const quiet = waiting('quiet')
  await vi.advanceTimersByTimeAsync(100)
  await Promise.all([patient, quiet])
  // The command runs from 0 to 300, so patient gives up at 100. Quiet begins at 300, is still too
  // early at 310, and passes at 320, when 20 ms have gone by.
  expect(order).toEqual(['idle at 0', 'patient at 100', 'quiet at 320'])
})
