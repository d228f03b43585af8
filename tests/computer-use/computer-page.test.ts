import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { accessibilityFaults } from '../kit-gallery/accessibility-faults.ts'
import { type Gallery, startGallery } from '../kit-gallery/open-gallery.ts'

let gallery: Gallery

beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
})
afterAll(() => gallery.close())

test.each([
  ['marks', 'paper', 'en', '.overlay__badge'],
  ['marks', 'night', 'zh', '.overlay__badge'],
  ['panel=ready', 'mist', 'zh', 'figure img'],
  ['panel=permission', 'sand', 'en', '.quillstead-empty-state'],
  ['panel=failed', 'night', 'en', '.quillstead-error-state'],
])('"%s" is open to everybody in %s, %s', async (query, theme, lang, content) => {
  const page = await gallery.open(`?${query}&theme=${theme}&lang=${lang}`, { reducedMotion: 'reduce' })
  await page.locator(content).first().waitFor()
  expect(/\p{Script=Han}/u.test(await page.locator('main').innerText())).toBe(lang === 'zh')
  expect(await accessibilityFaults(page)).toEqual([])
  await page.close()
})
