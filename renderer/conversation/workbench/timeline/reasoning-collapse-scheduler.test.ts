/*
 * Feeds the scheduler one input after another and reads whether the block is open. The clock is
 * fake, so a fold, even one without delay, comes only when a test moves the time. Most inputs are
 * copies of a finished or a streaming block with single fields changed.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { PLAIN_TIMERS, ReasoningCollapseScheduler, type ReasoningInput } from './reasoning-collapse-scheduler.ts'

const ENDED: ReasoningInput = {
  streaming: false,
  hasContent: true,
  contentVersion: 'a',
  autoExpand: true,
  autoCollapse: true,
  autoCollapseDelayMs: 0,
  forceCollapsed: false,
}
const STREAMING = { ...ENDED, streaming: true }

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function begin(input: ReasoningInput) {
  const onAutoCollapsed = vi.fn()
  const scheduler = new ReasoningCollapseScheduler(PLAIN_TIMERS, input, onAutoCollapsed)
  return { scheduler, onAutoCollapsed, isOpen: () => scheduler.getSnapshot() }
}

test('thoughts are open while they come, and fold at their end', () => {
  const { scheduler, onAutoCollapsed, isOpen } = begin(STREAMING)
  expect(isOpen()).toBe(true)
  scheduler.toggle()
  expect(isOpen()).toBe(false)
  // The version goes from 'a' to 'ab', which counts as new text and opens again what was closed by
  // hand.
  scheduler.observe({ ...STREAMING, contentVersion: 'ab' })
  expect(isOpen()).toBe(true)
  scheduler.observe(ENDED)
  expect(isOpen()).toBe(true)
  vi.runAllTimers()
  expect([isOpen(), onAutoCollapsed.mock.calls.length]).toEqual([false, 1])
})

// Both acts disarm the fold while the stream still runs, so its end schedules nothing.
test.each<[string, (scheduler: ReasoningCollapseScheduler) => void]>([
  ['who has turned a page', (scheduler) => scheduler.selectPage()],
  ['who has scrolled up or selected', (scheduler) => scheduler.takeOver()],
])('thoughts stay open for somebody %s', (_who, act) => {
  const { scheduler, isOpen } = begin(STREAMING)
  act(scheduler)
  scheduler.observe(ENDED)
  vi.runAllTimers()
  expect(isOpen()).toBe(true)
})

// The delay is cut to 250 ms, so after 249 the fold is still due. The first press cancels it, and
// the second merely opens the block again.
test('a press while the fold is due drops it', () => {
  const { scheduler, onAutoCollapsed, isOpen } = begin({ ...STREAMING, autoCollapseDelayMs: 250.7 })
  scheduler.observe({ ...ENDED, autoCollapseDelayMs: 250.7 })
  vi.advanceTimersByTime(249)
  scheduler.toggle()
  scheduler.toggle()
  vi.runAllTimers()
  expect([isOpen(), onAutoCollapsed.mock.calls.length]).toEqual([true, 0])
})

// With no input before it, a finished block gets its state at once and no timer. Being held closed
// wins even over a running stream.
test.each([
  ['finished, nothing folds by itself', { ...ENDED, autoCollapse: false }, true],
  ['finished, folds by itself', ENDED, false],
  ['empty', { ...ENDED, autoCollapse: false, hasContent: false }, false],
  ['held closed', { ...STREAMING, forceCollapsed: true }, false],
])('first seen %s', (_how, input, isOpenAtFirst) => {
  expect(begin(input).isOpen()).toBe(isOpenAtFirst)
})
