import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { accessibilityFaults } from '../kit-gallery/accessibility-faults.ts'
import { startGallery, type Gallery } from '../kit-gallery/open-gallery.ts'

let gallery: Gallery
let page: Page

beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
})
afterEach(() => page.close())
afterAll(() => gallery.close())

async function open(query: string) {
  page = await gallery.open(query, { reducedMotion: 'reduce' })
  await page.locator('h2').first().waitFor()
}

test.each([
  ['theme=paper&at=/tasks?region=Europe', 'form button[aria-haspopup="dialog"]'],
  ['theme=mist&lang=zh&at=/tasks/ferry', 'aside button'],
  ['theme=sand&at=/tasks/mine', 'footer button:last-child'],
  ['theme=night&lang=zh&at=/found/proposal', 'footer button'],
  ['theme=night&at=/tasks&state=failing', 'h1'],
])('%s is open to everybody, also with what %s opens', async (query, opener) => {
  await open(`?${query}`)
  for (const step of ['before', 'after']) {
    if (step === 'after') await page.locator(opener).first().click()
    // A button that is at work says so in place of its name, and soon has it back.
    await page.locator('[aria-busy=true]').first().waitFor({ state: 'detached' })
    expect(await accessibilityFaults(page, { except: ['region'] }), step).toEqual([])
  }
})

test('who comes back from a task finds the list where they left it', async () => {
  await open('?at=/tasks&state=many')
  const region = page.locator('.task-hub-page__scroll')
  const task = page.locator('.task-hub-card').nth(40)
  await expect
    .poll(async () => {
      await region.evaluate((element) => element.scrollBy(0, 800))
      return task.count()
    })
    .toBe(1)
  await task.scrollIntoViewIfNeeded()
  // What the scrolling uncovers takes its height, and moves the rest, only while the next pictures are drawn.
  const before = await task.evaluate(async (card) => {
    for (let frame = 0; frame < 5; frame++) await new Promise(requestAnimationFrame)
    const { top } = card.getBoundingClientRect()
    card.querySelector<HTMLElement>('.task-hub-card__open')!.click()
    return Math.round(top)
  })
  await page.locator('aside').waitFor()
  await page.locator('nav button').click()
  await expect.poll(() => task.evaluate((card) => Math.round(card.getBoundingClientRect().top))).toBe(before)
})
