/*
 * Drives one timeline page in a real browser and judges it by what each drawn frame reports. A
 * test shows a fresh timeline, brings the view to a place with the wheel, the keys or a script,
 * and then lets a named change of the page run while frames are recorded. In those records,
 * distance is what is left to the end, and movement adds up from the start of the recording. The
 * page is shared, so the tests can't run side by side.
 */
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { accessibilityFaults } from '../kit-gallery/accessibility-faults.ts'
import { showNext, startGallery, type Gallery } from '../kit-gallery/open-gallery.ts'

let gallery: Gallery
/** The tests share its document, but no timeline. */
let page: Page

beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
  page = await gallery.open('', { viewport: { width: 900, height: 640 } })
})
afterAll(() => gallery.close())

/**
 * A function, because page is still undefined when this module loads.
 */
const viewport = () => page.locator('.conversation-timeline__viewport')
const latestButton = () => page.getByRole('button', { name: 'Back to latest' })

async function openTimeline(query = '?', reducedMotion: 'reduce' | null = 'reduce') {
  // Set before the timeline is shown, so that it starts under this preference. Null takes the
  // emulation away, which the tests that need a smooth glide rely on.
  await page.emulateMedia({ reducedMotion })
  await showNext(page, query)
  await viewport().waitFor()
}

/** Turns the wheel, and comes back when the view has moved and come to rest. */
async function wheel(distance: number) {
  // Wheel events go to whatever is under the mouse, so it has to be over the timeline first.
  await page.mouse.move(450, 300)
  const before = await viewport().evaluate((view) => view.scrollTop)
  await page.mouse.wheel(0, distance)
  await viewport().evaluate(async (view, before) => {
    let top = before
    // Ten frames in a row must show the same place, and one other than the start. With 1000
    // before, the frames 900, 850, 850 count as one still frame. A view that can't move at all
    // keeps this waiting until the test times out, so call it only where there is room to scroll.
    for (let stillFrames = 0; stillFrames < 10; top = view.scrollTop) {
      await new Promise((resolve) => requestAnimationFrame(resolve))
      stillFrames = view.scrollTop === top && top !== before ? stillFrames + 1 : 0
    }
  }, before)
}

/** What each frame has shown while something went on. */
function watch(change: string, frames = 30) {
  // Functions can't be handed to the page, so the change goes there by its name and is looked up
  // in the page.
  return page.evaluate(([change, frames]) => window.timeline.drawnFrames(frames, window.timeline.changes[change]!), [
    change,
    frames,
  ] as const)
}

/**
 * Each name has to be a key of the page's changes. The lookup is asserted and not checked, so a
 * misspelt one arrives as undefined.
 */
const CHANGES = [
  'the answer grows',
  'new rows come',
  'pictures load',
  'pictures go',
  'reasoning folds and unfolds',
  'earlier messages arrive',
  'the window changes its width',
  'messages are taken back',
]

test.each(CHANGES)('whoever follows sees the end in every frame while %s', async (change) => {
  await openTimeline()
  for (const { distance, overlap } of await watch(change)) {
    expect(distance).toBeLessThanOrEqual(2)
    expect(overlap).toBeLessThanOrEqual(1)
  }
})

test.each(CHANGES)('whoever reads keeps the line in every frame while %s', async (change) => {
  await openTimeline()
  // Far enough from the end that the view no longer follows.
  await wheel(-1500)
  for (const { movement, overlap } of await watch(change)) {
    expect(Math.abs(movement)).toBeLessThanOrEqual(2)
    expect(overlap).toBeLessThanOrEqual(1)
  }
})

test('whoever jumps to where nothing has been drawn yet finds the rows there', async () => {
  await openTimeline('?count=2000', null)
  const errors: Error[] = []
  page.on('pageerror', (error) => errors.push(error))
  // Down, back up and down again, so that rows are missing on either side of those already drawn.
  for (const part of [0.5, 0.2, 0.8]) {
    await viewport().evaluate(async (view, part) => {
      view.scrollTop = view.scrollHeight * part
      // The point is the middle of a window 900 wide. As long as no entry lies under it, the rows
      // there haven't been drawn.
      const isEmpty = () => !document.elementFromPoint(450, 300)?.closest('[data-timeline-entry-id]')
      while (isEmpty()) await new Promise((resolve) => requestAnimationFrame(resolve))
    }, part)
    const frames = await watch('the answer grows', 10)
    expect(frames.at(-1)!.overlap).toBeLessThanOrEqual(1)
    expect(errors).toEqual([])
  }
})

test.each(['pictures load', 'earlier messages arrive'])(
  'a glide goes all its way, and never back, while %s',
  async (change) => {
    await openTimeline('?count=400', null)
    await wheel(-900)
    const frames = await page.evaluate(
      (change) =>
        window.timeline.drawnFrames(60, (frame) => {
          const view = document.querySelector('.conversation-timeline__viewport')!
          if (frame === 0) view.scrollBy({ top: -500, behavior: 'smooth' })
          // The glide starts in frame 0 and has five frames to itself before the rows around it
          // begin to change.
          if (frame > 4) window.timeline.changes[change]!(frame)
        }),
      change,
    )
    const movements = frames.map(({ movement }) => movement)
    // Sorting changes nothing as long as the view only goes one way: 0, 120, 90 would become 0,
    // 90, 120 and fail.
    expect(movements).toEqual(movements.toSorted((a, b) => a - b))
    expect(Math.abs(movements.at(-1)! - 500)).toBeLessThanOrEqual(2)
  },
)

test('earlier steps that join the answer in view leave it where it is', async () => {
  await openTimeline()
  await page.evaluate(() => (window.timeline.props.entries = window.timeline.steps(0, 90)))
  await wheel(-1000)
  // The range grows at its front: frame 3 gives the steps from -3 to 89. Those from 0 on keep
  // their ids, so they are the same rows with others before them.
  const frames = await page.evaluate(() =>
    window.timeline.drawnFrames(10, (frame) => (window.timeline.props.entries = window.timeline.steps(-frame, 90))),
  )
  expect(frames.map(({ movement }) => movement)).toEqual(frames.map(() => 0))
})

/**
 * Several moves with the button down, as a selection needs to grow. All of them stay inside the
 * window, so nothing is scrolled by reaching its edge.
 */
const drag = async (...ys: number[]) => {
  for (const y of ys) await page.mouse.move(450, y)
}

test.each<[string, () => Promise<unknown>]>([
  ['the wheel', () => wheel(-300)],
  ...['ArrowUp', 'PageUp', 'Home'].map((key): [string, () => Promise<unknown>] => [key, () => viewport().press(key)]),
  [
    'a selection',
    async () => {
      await page.mouse.move(300, 400)
      await page.mouse.down()
      await drag(430, 460)
      await page.mouse.up()
    },
  ],
  ['whatever else scrolls', () => viewport().evaluate((view) => void (view.scrollTop -= 300))],
])('%s ends the following, in the middle of an answer', async (_, leave) => {
  await openTimeline()
  // Not awaited yet, so that the user leaves while the answer is growing. It has to finish before
  // the next recording starts, or two would change the answer at once.
  const growing = watch('the answer grows', 40)
  await leave()
  await growing
  const [first, ...others] = await watch('the answer grows')
  // Whatever movement the first frame has must remain to the last, while the end moves more than
  // 100 pixels away.
  expect(others.map(({ movement }) => movement)).toEqual(others.map(() => first!.movement))
  expect(others.at(-1)!.distance).toBeGreaterThan(100)
})

test('following begins again at the end, with the button, and with whatever the user sends', async () => {
  await openTimeline()
  // Asking has an effect of its own: each call makes the answer longer, so a view that doesn't
  // follow is left further behind.
  const follows = async () => (await watch('the answer grows')).every(({ distance }) => distance <= 2)
  await wheel(-600)
  expect(await follows()).toBe(false)
  await wheel(9000)
  expect(await follows()).toBe(true)
  await wheel(-600)
  await latestButton().click()
  expect(await follows()).toBe(true)
  expect(await latestButton().count()).toBe(0)
  await wheel(-6000)
  await page.evaluate(() => {
    const { props, messages } = window.timeline
    // An even number makes a message of the user, and 100 to 101 holds just that one.
    const [sent] = messages(100, 101)
    props.entries = [...props.entries, { ...sent!, status: 'pending' }]
  })
  expect(await follows()).toBe(true)
})

test('what the user unfolds opens below their pointer, and following goes on once it is folded again', async () => {
  await openTimeline()
  const name = await page.evaluate(() => {
    // With 50 pixels to spare on both sides, the click needs no scrolling of its own, which would
    // shift the place that is compared below.
    const isInView = ({ top, bottom }: DOMRect) => top > 50 && bottom < innerHeight - 50
    const folds = [...document.querySelectorAll<HTMLElement>('article button')]
    return folds.find((fold) => isInView(fold.getBoundingClientRect()))!.innerText
  })
  const fold = page.getByRole('button', { name, exact: true })
  const place = async () => Math.round((await fold.boundingBox())!.y)
  const before = await place()
  for (const isOpen of [true, false]) {
    await fold.click()
    await expect.poll(() => fold.getAttribute('aria-expanded')).toBe(String(isOpen))
    const frames = await page.evaluate(() => window.timeline.drawnFrames(5, () => {}))
    expect(await place()).toBe(before)
    // Open, the fold pushes the end away by more than 2 pixels. Closed, the end must be back in
    // view.
    expect(frames.at(-1)!.distance <= 2).toBe(!isOpen)
  }
  for (const { distance } of await watch('the answer grows')) expect(distance).toBeLessThanOrEqual(2)
})

test('what is selected or has the focus stays, however far the view goes', async () => {
  await openTimeline('?count=400')
  const selected = () => page.evaluate(() => String(getSelection()))
  await wheel(-200)
  await page.evaluate(() => {
    const button = [...document.querySelectorAll('article button')].at(-1) as HTMLElement
    // Focusing would otherwise scroll the view to the button.
    button.focus({ preventScroll: true })
    getSelection()!.selectAllChildren([...document.querySelectorAll('article p')].at(-1)!)
  })
  const text = await selected()
  await viewport().evaluate((view) => void (view.scrollTop = 0))
  await page.getByText('0.0 The quote').first().waitFor()
  // Had the rows been taken out of the document, the selection would have gone with them and the
  // focus would have fallen back to the body.
  expect(await selected()).toBe(text)
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('BUTTON')
  // Keeping those two rows must not mean keeping them all: there are 400 messages.
  expect(await page.locator('article').count()).toBeLessThan(40)
})

test('earlier messages are asked for near the top, once, and until the window is full', async () => {
  await openTimeline('?count=2')
  const requests = () => page.evaluate(() => window.timeline.olderRequests)
  const answer = (count: number) =>
    page.evaluate(async (count) => {
      const { props, messages } = window.timeline
      props.loadingOlder = true
      // Gives the timeline a turn to notice that loading has begun. Without it, both values of
      // loadingOlder would be set in one go and the change could pass unseen.
      await new Promise((resolve) => setTimeout(resolve))
      const first = props.entries[0]!.occurredAt
      // The time of a message is its number, so the new range ends right before the first one. If
      // that is 0, a count of 1 adds message -1.
      props.entries = [...messages(first - count, first), ...props.entries]
      props.loadingOlder = false
    }, count)
  await page.evaluate(() => void (window.timeline.props.hasOlder = true))
  await expect.poll(requests).toBe(1)
  await answer(1)
  // Two messages and one more still don't fill the window, so the next request comes without any
  // scrolling.
  await expect.poll(requests).toBe(2)
  // One that has failed isn't repeated by itself.
  await answer(0)
  await answer(60)
  await watch('the answer grows')
  // Sixty more fill the window, and a view at the end is far from the top, so the count stays
  // until the wheel goes up.
  expect(await requests()).toBe(2)
  await wheel(-20_000)
  await expect.poll(requests).toBe(3)
})

test.each(['lang=en', 'lang=zh'])('the timeline is open to everybody: %s', async (query) => {
  await openTimeline(`?${query}`)
  await wheel(-900)
  // Puts the timeline in its loading state, so that this is examined as well.
  await page.evaluate(() => void (window.timeline.props.loadingOlder = true))
  expect(await accessibilityFaults(page)).toEqual([])
})
