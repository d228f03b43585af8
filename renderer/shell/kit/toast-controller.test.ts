/*
 * Checks how the toast controller makes room, replaces and cleans up, with fake timers so that
 * durations can be stepped through exactly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createToastController, type ToastController, type ToastTone } from './toast-controller.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const titles = (controller: ToastController) => controller.toasts.map((toast) => toast.title)

// At the default limit of 3, the fourth toast pushes one out. In the last row the error is the
// only one that isn't loading, so it goes itself, new as it is.
test.each<{ tones: ToastTone[]; left: string[] }>([
  { tones: ['info', 'loading', 'info', 'info'], left: ['1', '2', '3'] },
  { tones: ['loading', 'loading', 'loading', 'loading'], left: ['1', '2', '3'] },
  { tones: ['loading', 'loading', 'loading', 'error'], left: ['0', '1', '2'] },
])('what is loading is the last to make room: $tones', ({ tones, left }) => {
  const controller = createToastController()
  tones.forEach((tone, index) => controller.show({ title: String(index), tone }))
  expect(titles(controller)).toEqual(left)
})

test('a toast of the same id takes the place of the old one, with a time of its own', () => {
  const controller = createToastController()
  controller.show({ id: 'upload', title: 'Half done', durationMs: 1000 })
  controller.show({ title: 'Other', durationMs: 0 })
  vi.advanceTimersByTime(900)
  // This comes at 900 ms and cancels the timer due at 1000. The new one is due at 1900, so 'Done'
  // is still there at 1800.
  controller.show({ id: 'upload', title: 'Done', durationMs: 1000 })
  vi.advanceTimersByTime(900)
  expect(titles(controller)).toEqual(['Other', 'Done'])
  vi.advanceTimersByTime(100)
  expect(titles(controller)).toEqual(['Other'])
})

test('there is always room for one, and nothing is left to happen at the end', () => {
  const controller = createToastController({ maxCount: 0 })
  controller.show({ title: 'First' })
  // The limit of 0 counts as 1, so 'First' has gone, but the generated numbers go on.
  expect(controller.show({ title: 'Second' })).toBe('quillstead-toast-2')
  expect(titles(controller)).toEqual(['Second'])
  controller.dispose()
  expect(titles(controller)).toEqual([])
  // 'Second' still had its 5000 ms timer as an 'info' toast when `dispose` ran.
  expect(vi.getTimerCount()).toBe(0)
})
