import path from 'node:path'
import axe from 'axe-core'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { type Gallery, startGallery } from '../kit-gallery/open-gallery.ts'

let gallery: Gallery

beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
})
afterAll(() => gallery.close())

async function faults(page: Page): Promise<string[]> {
  await page.evaluate(axe.source)
  const { violations } = await page.evaluate(() => (window as unknown as { axe: typeof axe }).axe.run(document))
  return violations.flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.html}`))
}

test.each([
  ['', 'paper', 'en'],
  ['shared', 'night', 'zh'],
  ['taken-over', 'mist', 'en'],
  ['failed', 'sand', 'zh'],
  ['unavailable', 'night', 'en'],
])('the browser’s panel is open to everybody in the state "%s", and its settings too', async (state, theme, lang) => {
  const page = await gallery.open(`?state=${state}&theme=${theme}&lang=${lang}`, { reducedMotion: 'reduce' })
  onTestFinished(() => page.context().close())
  const site = page.locator('.site')
  const hasSite = state !== 'unavailable'
  if (hasSite) {
    const place = await page.locator('.browser-panel__surface').boundingBox()
    await expect.poll(() => site.boundingBox()).toEqual(place)
  } else await page.getByRole('alert').waitFor()
  expect(await faults(page)).toEqual([])

  await page.locator('[aria-haspopup=dialog]').click()
  await expect.poll(() => site.count()).toBe(0)
  expect(await faults(page)).toEqual([])
  await page.keyboard.press('Escape')
  await expect.poll(() => site.count()).toBe(hasSite ? 1 : 0)

  await page.locator('[aria-haspopup=dialog]').click()
  await page.getByRole('dialog').getByRole('button').first().click()
  await page.locator('pre').waitFor()
  expect(await faults(page)).toEqual([])
})
