/*
 * Starts one gallery from the page folder and shares it between the check for barriers, which runs
 * for the languages at the same time, and a look at a single scene.
 */
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findBarriers, LANGUAGES } from '../kit-gallery/check-scenes.ts'
import { startGallery, type Gallery } from '../kit-gallery/open-gallery.ts'

let gallery: Gallery
beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
})
afterAll(() => gallery.close())

/** There are dozens, and a busy machine takes seconds for each. */
const PATIENCE_MS = 10 * 60 * 1000

test.concurrent.each(LANGUAGES)(
  'all screens of shared projects are open to everybody: %s',
  async (language) => {
    expect(await findBarriers(gallery, language)).toEqual([])
  },
  PATIENCE_MS,
)

test('whoever has joined stands beside the project as soon as its members are read', async () => {
  const page = await gallery.open('?scene=projects&state=joined')
  // The fourth entry in the dialog shows that the members are read, so the marks are counted right
  // then, without another wait.
  await page.locator('[role="dialog"] li:nth-child(4)').waitFor()
  expect(await page.locator('.project-head .member-mark').count()).toBe(4)
  await page.close()
})
