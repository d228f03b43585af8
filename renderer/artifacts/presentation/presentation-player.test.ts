/*
 * Mounts the player on a playback source that notes its calls, and checks in which order the
 * player opens, selects, samples and closes. A picture is a single pixel whose first byte is the
 * page number, so drawn lists the pages that have reached the canvas. Some tests hold back the
 * answer to open or sample with a promise of their own, which lets a change of page or an unmount
 * fall between question and answer.
 */
import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { PlaybackPicture, PresentationPlaybackSource } from '../model/presentation-record.ts'
import PresentationPlayer from './PresentationPlayer.vue'

/** Notes what the player asks for, and answers at once unless `open` or `sample` say otherwise. */
function mountPlayer(answers: { open?: () => Promise<void>; sample?: () => Promise<void> } = {}) {
  const calls: string[] = []
  const drawn: number[] = []
  vi.stubGlobal(
    'ImageData',
    class {
      readonly data: Uint8ClampedArray
      constructor(data: Uint8ClampedArray) {
        this.data = data
      }
    },
  )
  // Nothing is painted. The first byte of the pixels is noted instead, which is the number of the
  // page.
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockImplementation(
    () => ({ putImageData: ({ data }: ImageData) => drawn.push(data[0]!) }) as never,
  )
  onTestFinished(() => {
    vi.unstubAllGlobals()
    vi.restoreAllMocks()
  })
  let page = 0
  const source: PresentationPlaybackSource = {
    async open(width) {
      calls.push(`open ${width}`)
      await answers.open?.()
      return {
        async select(index) {
          page = index
          calls.push(`select ${index}`)
        },
        async sample(time, action): Promise<PlaybackPicture> {
          calls.push(`sample ${time}${action ? ` ${action}` : ''}`)
          // Taken before the wait, so a picture that comes late still carries the page it was
          // asked for.
          const shown = page
          await answers.sample?.()
          return { width: 1, height: 1, pixels: Uint8Array.of(shown, 0, 0, 255) }
        },
        close: () => void calls.push('close'),
      }
    },
  }
  const player = mount(PresentationPlayer, { props: { source, index: 0 } })
  const go = (index: number) => player.setProps({ index } as object)
  return { player, calls, drawn, go }
}

test('pages share one playback, and clicks step through their animations', async () => {
  const { player, calls, drawn, go } = mountPlayer()
  // The first picture has to be there before the click, so that the actions meet an open playback.
  await vi.waitFor(() => expect(drawn).toEqual([0]))
  await player.get('canvas').trigger('click')
  await player.get('canvas').trigger('keydown', { key: 'ArrowLeft' })
  await go(3)
  await vi.waitFor(() => expect(drawn.at(-1)).toBe(3))
  // There is one open for both pages. The time stays at 0 throughout because the clock was never
  // started, and the new page begins with a sample that has no action.
  expect(calls).toEqual([
    'open 1280',
    'select 0',
    'sample 0',
    'sample 0 click',
    'sample 0 previous',
    'select 3',
    'sample 0',
  ])
  player.unmount()
  expect(calls.at(-1)).toBe('close')
})

test('a quick change of pages draws the last one only, and leaves no playback behind', async () => {
  const opened = Promise.withResolvers<void>()
  const { player, calls, drawn, go } = mountPlayer({ open: () => opened.promise })
  // Both changes come while open is still waiting, so page 1 is passed over without a select or a
  // sample.
  await go(1)
  await go(2)
  opened.resolve()
  await vi.waitFor(() => expect(drawn).toEqual([2]))
  expect(calls).toEqual(['open 1280', 'select 2', 'sample 0'])
  player.unmount()
  expect(calls.filter((call) => call === 'close')).toHaveLength(1)
})

test('a playback that opens after the player has gone is closed', async () => {
  const opened = Promise.withResolvers<void>()
  const { player, calls } = mountPlayer({ open: () => opened.promise })
  // Makes sure that open has been asked for before the player goes, as there would be nothing to
  // close otherwise.
  await vi.waitFor(() => expect(calls).toEqual(['open 1280']))
  player.unmount()
  // The source here takes no notice of a signal and opens all the same, so the player has to close
  // what it gets after its end.
  opened.resolve()
  await vi.waitFor(() => expect(calls).toEqual(['open 1280', 'close']))
})

test('after a failure the page can be played anew', async () => {
  let isBroken = true
  const sample = async () => {
    if (isBroken) throw new Error('Out of memory')
  }
  const { player, calls, drawn } = mountPlayer({ sample })
  onTestFinished(() => player.unmount())
  await vi.waitFor(() => expect(player.text()).toContain('Out of memory'))
  // The failed playback is closed at once and isn't kept for the next attempt, which opens another
  // one.
  expect(calls.at(-1)).toBe('close')
  isBroken = false
  // The second button is the one that tries again.
  await player.findAll('button')[1]!.trigger('click')
  await vi.waitFor(() => expect(drawn).toEqual([0]))
  expect(player.text()).not.toContain('Out of memory')
})

test('what fails on a page that has gone leaves no broken playback to the next one', async () => {
  const late = Promise.withResolvers<void>()
  let answer = () => late.promise
  // Looks up answer at each sample. The sample already asked keeps waiting for late, while those
  // after the exchange below succeed.
  const { player, calls, drawn, go } = mountPlayer({ sample: () => answer() })
  onTestFinished(() => player.unmount())
  await vi.waitFor(() => expect(calls.at(-1)).toBe('sample 0'))
  await go(1)
  answer = async () => {}
  late.reject(new Error('Out of memory'))
  await vi.waitFor(() => expect(drawn).toEqual([1]))
  // The failure belongs to page 0, but page 1 is chosen by then. The broken playback is closed and
  // a second one opened for page 1, and the user is told nothing of it.
  expect(calls).toEqual(['open 1280', 'select 0', 'sample 0', 'close', 'open 1280', 'select 1', 'sample 0'])
  expect(player.text()).not.toContain('Out of memory')
})

test('while the clock runs one picture is asked for after the other', async () => {
  // Holds one resolve function per sample, so its length tells how many pictures have been asked
  // for.
  const waiting: (() => void)[] = []
  const { player, calls, drawn } = mountPlayer({ sample: () => new Promise((resolve) => waiting.push(resolve)) })
  onTestFinished(() => player.unmount())
  const answer = async (count: number) => {
    // The exact count matters. If the player asked again before its last question was answered,
    // there would be more than count entries and the wait would fail.
    await vi.waitFor(() => expect(waiting).toHaveLength(count))
    waiting[count - 1]!()
    await vi.waitFor(() => expect(drawn).toHaveLength(count))
  }
  await answer(1)
  // The button can't be used until the first picture is there, and a click before that would start
  // nothing.
  await vi.waitFor(() => expect(player.get('button').attributes('disabled')).toBeUndefined())
  await player.get('button').trigger('click')
  await answer(2)
  await answer(3)
  // The first two calls are open and select. The rest are samples, whose second word is the time.
  const times = calls.slice(2).map((call) => Number(call.split(' ')[1]))
  // Sorting changes nothing when the time never goes back. Two equal times in a row are allowed.
  expect(times).toEqual(times.toSorted((one, other) => one - other))
})
