/*
 * Walks the browser panel through six states, spread over four themes and two languages, and looks
 * for accessibility faults in the panel, in its dialog and after a step inside the dialog. The
 * tests share one gallery, and each opens a page of its own in it.
 */
import path from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { accessibilityFaults } from '../kit-gallery/accessibility-faults.ts'
import { type Gallery, startGallery } from '../kit-gallery/open-gallery.ts'

let gallery: Gallery

beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
})
afterAll(() => gallery.close())

test.each([
  ['', 'paper', 'en'],
  ['shared', 'night', 'zh'],
  ['taken-over', 'mist', 'en'],
  ['downloading', 'paper', 'zh'],
  ['failed', 'sand', 'zh'],
  ['unavailable', 'night', 'en'],
])('the browser’s panel is open to everybody in the state "%s", and its settings too', async (state, theme, lang) => {
  const page = await gallery.open(`?state=${state}&theme=${theme}&lang=${lang}`, { reducedMotion: 'reduce' })
  onTestFinished(() => page.close())
  const site = page.locator('.site')
  // Without an engine no site is placed, so an alert is awaited instead.
  const hasSite = state !== 'unavailable'
  if (hasSite) {
    const surface = page.locator('.browser-panel__surface')
    // Both boxes are measured anew on each try, since the site follows the surface only after the
    // panel has reported its place.
    await vi.waitFor(async () => expect(await site.boundingBox()).toEqual(await surface.boundingBox()))
  } else await page.getByRole('alert').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])

  await page.locator('[aria-haspopup=dialog]').click()
  await expect.poll(() => site.count()).toBe(0)
  expect(await accessibilityFaults(page)).toEqual([])
  await page.keyboard.press('Escape')
  // Escape must bring the site back, or leave the count at 0 where there was none.
  await expect.poll(() => site.count()).toBe(hasSite ? 1 : 0)

  await page.locator('[aria-haspopup=dialog]').click()
  await page.getByRole('dialog').getByRole('button').first().click()
  await page.locator('pre').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
})
