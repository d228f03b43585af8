/*
 * Checks how the steps of an answer look and behave on a gallery page in a real browser. One
 * gallery and one page serve all tests, so each begins with `open`, which shows the case named by
 * the query and waits for its first timeline entry. Reduced motion is asked for when the page is
 * opened.
 */
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { accessibilityFaults } from '../kit-gallery/accessibility-faults.ts'
import { type Gallery, showNext, startGallery } from '../kit-gallery/open-gallery.ts'

let gallery: Gallery
let page: Page

beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
  page = await gallery.open('', { reducedMotion: 'reduce' })
})
afterAll(() => gallery.close())

async function open(query: string) {
  await showNext(page, `?drawn=1&${query}`)
  await page.locator('.timeline-entry').first().waitFor()
}

const button = (name: string | RegExp) => page.getByRole('button', { name })

test.each([
  ['steps=1&theme=paper', '.interaction-card-display'],
  ['steps=2&theme=night', '.file-write-preview'],
  ['steps=3&theme=mist&lang=zh', '.qs-structured'],
  ['steps=more&theme=sand', '.subagent-cluster'],
  ['steps=slides&theme=night&lang=zh', '.slide-picture img'],
])('everybody can read what came of the steps of %s', async (query, last) => {
  await open(`${query}&unfolded`)
  // Each row names an element to wait for, so that the faults are not counted before it is drawn.
  await page.locator(last).first().waitFor()
  expect(await faults()).toEqual([])
})

test('everybody can read what happens beside the answers', async () => {
  await open('steps=notices')
  await button('Send failed · Retry').waitFor()
  expect(await faults()).toEqual([])
})

/**
 * Declared below its first uses, which is fine: the tests run only after the whole module has been
 * evaluated.
 */
const faults = () => accessibilityFaults(page, { part: '.conversation-timeline' })

test('steps are opened by keys, one after the other', async () => {
  await open('steps=2')
  await button('5 tool calls, Completed with errors').press('Enter')
  await button(/^01 Run command/).press('Enter')
  await page.getByText('photos.py: folder not found').waitFor()
  await button(/^04 Edit file/).press(' ')
  await page.getByText('Open studio on Saturday 18 April, 11–17.').waitFor()
  // The same key closes the step again. Opening the fourth step in between had not closed the
  // first.
  await button(/^01 Run command/).press('Enter')
  await page.getByText('photos.py: folder not found').waitFor({ state: 'detached' })
})

test('why a step has failed stands there in the language of the page', async () => {
  await open('steps=2&unfolded&lang=zh')
  await page.getByText('文件中没有这段内容。请重新读取文件。').first().waitFor()
  expect(await page.getByText('This passage is not in the file').count()).toBe(0)
})

test('the name of a step stays whole before a long title', async () => {
  await open('steps=2')
  await button('5 tool calls, Completed with errors').press('Enter')
  const link = page.locator('.qs-tool-item__open').first()
  // Twelve times 24 characters make a title of 288, enough to press on the name. The name's right
  // edge must still not pass the title's left edge.
  await link.evaluate((element) => (element.textContent = 'Slides for the partners '.repeat(12)))
  const name = await page.locator('.qs-tool-item:has(.qs-tool-item__open) .qs-tool-item__title').first().boundingBox()
  expect(name!.x + name!.width).toBeLessThanOrEqual((await link.boundingBox())!.x)
})

test('the newest pictures of slides stand open, and each opens large', async () => {
  await open('steps=slides')
  const slides = button(/^Slide \d/)
  await slides.first().waitFor()
  expect(await slides.allTextContents()).toEqual(['1', '2', '3', '5'])
  await button(/^01 Edit slides One year on/).click()
  // Opening the first step adds five pictures to the four that already stood open.
  await expect.poll(() => slides.count()).toBe(9)

  // Slide 5 may now have more than one button, so the last one is taken.
  await button('Slide 5: Two ways to grow').last().press('Enter')
  await page.locator('.workbench-layout__surface').getByRole('img', { name: 'Slide 5: Two ways to grow' }).waitFor()
})
