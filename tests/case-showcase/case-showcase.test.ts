/*
 * Goes through the case showcase as a visitor does, from the landing into a case, to one of its
 * files and back, and then looks at a case that fails to load. The gallery is started once and
 * shared, while each test opens and closes its own page.
 */
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { accessibilityFaults } from '../kit-gallery/accessibility-faults.ts'
import { startGallery, type Gallery } from '../kit-gallery/open-gallery.ts'

let gallery: Gallery
beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
})
afterAll(() => gallery.close())

/**
 * Looks at the whole document unless a part is named, and leaves the `region` rule out.
 */
const faults = (page: Page, part = 'html') => accessibilityFaults(page, { part, except: ['region'] })

test.each(['lang=en', 'lang=zh'])(
  'a case opens from the landing, with its files, and leads back: %s',
  async (query) => {
    const page = await gallery.open(`?${query}`, { reducedMotion: 'reduce' })
    await page.locator('.quillstead-case-strip button').first().waitFor()
    // Faults are gathered here and compared at the end, so that the walk is finished first.
    const found = await faults(page)
    await page.locator('.quillstead-case-strip button').first().click()
    await page.locator('.timeline-entry__artifact-preview').click()
    await page.locator('.artifact-preview table:visible').first().waitFor()
    found.push(...(await faults(page)))

    const conversation = page.locator('.chat-layout__chat')
    const handle = page.locator('.chat-layout__handle')
    const [before, grip] = [await conversation.boundingBox(), await handle.boundingBox()]
    // Grips the handle 4 pixels in and pulls it 100 to the right, from x + 4 to x + 104, so the
    // conversation must grow by 100, give or take less than half a pixel.
    await page.mouse.move(grip!.x + 4, grip!.y + 300)
    await page.mouse.down()
    await page.mouse.move(grip!.x + 104, grip!.y + 300, { steps: 4 })
    await page.mouse.up()
    await expect.poll(async () => (await conversation.boundingBox())!.width - before!.width).toBeCloseTo(100, 0)

    await page.locator('.artifact-preview__head button').last().click()
    await handle.waitFor({ state: 'detached' })
    await page.locator('.case-conversation__home').click()
    await page.locator('.landing').waitFor()
    expect(found).toEqual([])
    await page.close()
  },
)

test('a case that does not come says so in plain words, and can be asked for again', async () => {
  const page = await gallery.open('?at=/cases/scans&state=failing')
  const state = page.locator('.case-state')
  await state.getByRole('button', { name: 'Reload' }).waitFor()
  // The sample service puts this address into its error message, which must not reach the reader.
  expect(await state.innerText()).not.toContain('10.0.0.1')
  expect(await faults(page, '.case-page')).toEqual([])
  await page.close()
})
