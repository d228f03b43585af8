/*
 * Feeds marks by hand to the overlay's state and checks how long they stay, and which label an
 * action gets.
 */
import type { ComputerUseOverlayPayload } from '@quillstead/types/computer-use'
import { afterEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { markLabel, useOverlayMarks } from './overlay-marks.ts'

afterEach(() => void vi.useRealTimers())

const mark = (id: string, key: string, hideAfterMs: number) =>
  ({ id, hideAfterMs, event: { key } }) as ComputerUseOverlayPayload

test('a mark lasts as long as it is told to, however often it comes', () => {
  vi.useFakeTimers()
  let tell!: (payload: ComputerUseOverlayPayload | null) => void
  const ended = vi.fn<() => void>()
  const scope = effectScope()
  const shown = scope.run(() =>
    useOverlayMarks((listener) => {
      tell = listener
      return ended
    }),
  )!
  // A duration of 0 sets no timer, so the mark stays until another message replaces it.
  tell(mark('a', 'click:1', 0))
  vi.advanceTimersByTime(60_000)
  expect(shown.value?.id).toBe('a')

  tell(mark('a', 'click:2', 2400))
  vi.advanceTimersByTime(2000)
  // The same id and key again don't restart the timer: 2000 + 400 ms reach the 2400 of the first
  // telling.
  tell(mark('a', 'click:2', 2400))
  vi.advanceTimersByTime(400)
  expect(shown.value).toBeNull()

  tell(mark('b', 'click:3', 0))
  tell(null)
  expect(shown.value).toBeNull()
  scope.stop()
  expect(ended).toHaveBeenCalledOnce()
})

test('actions are called as in the rest of the interface, others as the shell calls them', async () => {
  await setInterfaceLocale('en-US')
  // The name ends at the last colon and is trimmed. 'constructor' has no entry in the map, so the
  // given label stays.
  const labels = ['set_text_submit:1', ' click :2', 'constructor:3'].map((key) => markLabel({ key, label: '其他' }))
  expect(labels).toEqual(['Type and submit', 'Click', '其他'])
})
