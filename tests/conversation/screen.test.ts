/*
 * Tests the conversation screen in a gallery page, without the rest of the application:
 * accessibility, panel widths, focus, scrolling and choosing by keys. One page is shared by all
 * tests, and the query given to open selects the sample to show. Because of this sharing, each
 * test opens its own sample first, and changes to the document itself have to be undone.
 */
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { accessibilityFaults } from '../kit-gallery/accessibility-faults.ts'
import { type Gallery, showNext, startGallery } from '../kit-gallery/open-gallery.ts'
import type { drawnFrames as DrawnFrames } from '../timeline/page/frames.ts'

let gallery: Gallery
let page: Page

beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
  page = await gallery.open('', { reducedMotion: 'reduce' })
})
afterAll(() => gallery.close())

const NARROW = { width: 1240, height: 800 }

async function open(query: string, viewport = { width: 1440, height: 960 }) {
  // The size is set before the sample is shown, so that its first layout already has the right
  // width. The wait ensures that the conversation area exists before a test measures or clicks.
  await page.setViewportSize(viewport)
  await showNext(page, `?${query}`)
  await page.locator('.workbench-layout__conversation').waitFor()
}

const faults = () => accessibilityFaults(page, { part: 'main' })

/**
 * Rounded, because layout can give fractions of a pixel. An element that is not visible has no
 * box, and the measurement then throws.
 */
const widthOf = async (selector: string) => Math.round((await page.locator(selector).boundingBox())!.width)
const panel = () => page.locator('.workbench-layout__surface')
/**
 * Without exact, a name would also match as part of a longer one, whatever its case: "Files" would
 * find "Conversation files".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

test.each([
  ['theme=paper&new', 'the landing'],
  ['theme=night&new&first', 'the landing before there is a model'],
  ['theme=mist&lang=zh&drawn=1&branched', 'a conversation with a plan and another way on'],
  ['theme=sand&drawn=1&surface=files', 'files beside it'],
  ['theme=night&mission_running_preview=1', 'a mission'],
  ['theme=night&drawn=1&deliveries', 'pictures and files that the agent hands over'],
])('the screen is open to everybody: %s, %s', async (query) => {
  await open(query)
  expect(await faults()).toEqual([])
})

test.each([
  ['ltr', -1, 'ArrowLeft', 'ArrowRight'],
  ['rtl', 1, 'ArrowRight', 'ArrowLeft'],
])('a panel is as wide as the user has made it, also the next time: %s', async (direction, side, wider, narrower) => {
  await open('drawn=1&surface=files')
  await page.evaluate((dir) => (document.dir = dir), direction)
  // The direction belongs to the shared document and would otherwise carry over into later tests.
  // void keeps the assigned value from being returned.
  onTestFinished(() => page.evaluate(() => void (document.dir = '')))
  const handle = page.getByRole('separator', { name: 'Resize tool workspace' })
  // Both directions start at 420, so a width set in one run must not reach the next.
  expect(await widthOf('.workbench-layout__surface')).toBe(420)
  const { x, y } = (await handle.boundingBox())!
  await page.mouse.move(x + 4, y + 400)
  await page.mouse.down()
  // 100 pixels sideways turn 420 into 520. The upward movement of 100 is there too, but must not
  // count.
  await page.mouse.move(x + 4 + side * 100, y + 300, { steps: 4 })
  await expect.poll(() => widthOf('.workbench-layout__surface')).toBe(520)
  await page.mouse.up()
  await handle.press(wider)
  // One key press is worth 24 pixels: 520 becomes 544, and two presses back give 496.
  expect(await handle.getAttribute('aria-valuenow')).toBe('544')
  await handle.press(narrower)
  await handle.press(narrower)
  expect(await widthOf('.workbench-layout__surface')).toBe(496)

  await button('Close').click()
  await panel().waitFor({ state: 'detached' })
  await button('Files').click()
  // The panel was removed and made anew, so 496 must have been kept outside of it.
  expect(await widthOf('.workbench-layout__surface')).toBe(496)
})

test('in a narrow window a panel lies over the conversation, and the focus finds its way there and back', async () => {
  await open('drawn=1', NARROW)
  await button('Expand quick actions').press('Enter')
  await button('Files').press('Enter')
  // Opening moves the focus to the panel itself; closing with Escape must return it to the button
  // that opened it.
  await expect.poll(() => panel().evaluate((element) => element === document.activeElement)).toBe(true)
  expect(await panel().getAttribute('data-surface-presentation')).toBe('overlay')
  await page.keyboard.press('Escape')
  await panel().waitFor({ state: 'detached' })
  await expect.poll(() => button('Files').evaluate((element) => element === document.activeElement)).toBe(true)

  await button('Files').press('Enter')
  // A click normally goes to the middle of an element; the position moves it close to the top left
  // corner.
  await button('Collapse tool workspace').click({ position: { x: 10, y: 10 } })
  await panel().waitFor({ state: 'detached' })
})

test('the text keeps its place while the margin is empty, and moves only when the user folds it', async () => {
  // The left edge of the composer stands for the place of the text.
  const start = async () => Math.round((await page.locator('.workbench-layout__composer').boundingBox())!.x)
  await open('timeline_preview=1')
  expect(await page.getByText('Current run plan').count()).toBe(0)
  const withoutPlan = await start()
  await open('drawn=1')
  await page.getByText('Draft the reply to Nordlund').waitFor()
  // A plan in the margin must not push the text aside; only folding the margin, below, may shift
  // it to the right.
  expect(await start()).toBe(withoutPlan)
  await button('Collapse quick actions').click()
  expect(await start()).toBeGreaterThan(withoutPlan)
})

test('whoever reads keeps the line in every frame, and whoever follows sees the end, while the screen moves', async () => {
  await open('drawn=1&times=25')
  const view = page.locator('.conversation-timeline__viewport')
  await view.locator('p').first().waitFor()
  const watch = () =>
    page.evaluate(async () => {
      const { drawnFrames, grow } = window as unknown as { drawnFrames: typeof DrawnFrames; grow(): void }
      const layout = document.querySelector<HTMLElement>('.workbench-layout')!
      const growing = await drawnFrames(20, grow)
      const folding = await drawnFrames(20, (frame) => {
        const { top } = document.querySelector('.conversation-timeline')!.getBoundingClientRect()
        const steps = [...document.querySelectorAll<HTMLElement>('.conversation-timeline [aria-expanded]')]
        // Four of the 20 frames click the last step that lies wholly above the visible part. A
        // height that changes up there is what would shift the lines below it.
        if (frame % 5 === 0) steps.findLast((step) => step.getBoundingClientRect().bottom < top)?.click()
      })
      // Each frame takes another 20 pixels off the width, so the text keeps wrapping anew.
      const narrowing = await drawnFrames(20, (frame) => (layout.style.width = `${1150 - frame * 20}px`))
      return [...growing, ...folding, ...narrowing]
    })
  // Nobody has scrolled yet, so the view follows, and the end may be at most 2 pixels away in any
  // frame.
  for (const { distance } of await watch()) expect(distance).toBeLessThanOrEqual(2)
  await view.evaluate((element) => element.scrollBy(0, -900))
  // This button shows that the view has stopped following; the same changes must now leave the
  // reader's line where it is.
  await button('Back to latest').waitFor()
  for (const { movement, overlap } of await watch()) {
    expect(Math.abs(movement)).toBeLessThanOrEqual(2)
    expect(overlap).toBeLessThanOrEqual(1)
  }
})

test('a new conversation tells how the agent has grown, and leads there', async () => {
  await open('new')
  const waiting = page.getByRole('button', { name: /^Needs your review 2/ })
  await waiting.waitFor()
  expect(await faults()).toEqual([])
  await waiting.click()
  await page.locator('.landing').waitFor({ state: 'detached' })

  await open('theme=night&new&growth=failing')
  await button('Retry').click()
  // The sample goes on failing, so the message has to be there after the retry as well.
  await page.getByText('Unable to load growth history').waitFor()
  expect(await faults()).toEqual([])
})

test('the folder of a new conversation is chosen by keys', async () => {
  await open('new')
  const picker = page.getByRole('button', { name: /^Working directory: / })
  await picker.press('ArrowDown')
  // The first ArrowDown only opens the menu. Waiting for the entry keeps the next key from
  // arriving too early; that one moves to Studio, and Enter takes it.
  await page.getByRole('menuitemradio', { name: 'Studio' }).waitFor()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Working directory: Studio' }).waitFor()
  // textContent ignores capitals made by a style sheet, so STUDIO stands like this in the text
  // itself.
  expect(await page.locator('.landing__place').textContent()).toMatch(/ · STUDIO$/)
})

test('a presentation begins with a template, which is offered while the user writes on', async () => {
  await open('drawn=1&templates')
  const shelf = page.getByRole('dialog', { name: 'Templates' })
  await shelf.getByRole('button', { name: 'Select template Studio' }).waitFor()
  // Typed without focusing anything first: the open shelf must leave the focus in the message
  // field.
  await page.keyboard.type('Slides')
  expect(await page.locator('textarea').inputValue()).toBe('Slides')

  await shelf.getByRole('button', { name: 'View Studio' }).click()
  await page.getByRole('dialog', { name: 'Studio' }).getByRole('img', { name: 'Studio · 1' }).waitFor()
  await page.keyboard.press('Escape')
  // Escape may close only the view of the template, since the shelf behind it is still needed
  // here.
  await shelf.getByRole('button', { name: 'Select template Studio' }).click()
  await button('Presentations · Studio').waitFor()
  // Choosing a template closes the shelf, and removing the skill afterwards must take its label
  // away too.
  await expect.poll(() => shelf.count()).toBe(0)
  await button('Remove skill Presentations').click()
  await expect.poll(() => page.getByText('Presentations').count()).toBe(0)
})
