/*
 * Drives the model picker in a real browser, by keyboard and by pointer, and checks what is
 * chosen, where the focus is and which menus are open. One gallery and one page serve all the
 * tests, so each of them begins with open(), which shows the page for its query. Keys go through
 * press(), and focused() and pickedModel() read the result as a user would meet it. The expected
 * names and their order come from the sample rows.
 */
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { accessibilityFaults } from '../kit-gallery/accessibility-faults.ts'
import { showNext, startGallery, type Gallery } from '../kit-gallery/open-gallery.ts'

let gallery: Gallery
let page: Page

beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
  page = await gallery.open('', { reducedMotion: 'reduce' })
})
afterAll(() => gallery.close())

const open = (query = '?') => showNext(page, query)

async function press(...keys: string[]) {
  for (const key of keys) {
    await page.keyboard.press(key)
    // Waits for a frame and then for a new task, so that the page has dealt with one key before
    // the next arrives.
    await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))))
  }
}

/** The entry, row or button that the keys go to. */
function focused(): Promise<string> {
  // In a list the real focus may stay on one control, which names the current entry in
  // aria-activedescendant. Without such an entry the control itself is the answer.
  return page.evaluate(() => {
    const control = document.activeElement!
    const entry = document.getElementById(control.getAttribute('aria-activedescendant') ?? '')
    return (entry ?? control).textContent?.trim() ?? ''
  })
}

/** What the picker's button says to those who see it. */
function pickedModel(picker = '#picker'): Promise<string> {
  return page.locator(`${picker} .model-settings-trigger__label`).innerText()
}

test.each(['lang=en', 'lang=zh'])('every state of the picker is open to everybody: %s', async (query) => {
  await open(`?still&${query}`)
  // The check must not start on a page that is half drawn, so it waits for all 12 open menus. A
  // further state with a menu changes this number.
  await expect.poll(() => page.getByRole('menu').count()).toBe(12)
  expect(await accessibilityFaults(page, { except: ['region'] })).toEqual([])
})

test('model and effort are chosen by keyboard alone, and Escape leaves one layer at a time', async () => {
  await open()
  await page.locator('#picker').focus()
  await press('Enter', 'ArrowRight')
  expect(await focused()).toContain('Halden 2 Large')
  // Up from the first entry goes round to the last. The next Up then reaches Halden 2 Small, the
  // second of three.
  await press('ArrowUp')
  expect(await focused()).toContain('Gable 12B')
  await press('ArrowUp', 'Enter')
  expect(await pickedModel()).toBe('Halden AI · Halden 2 Small')
  // Goes back to Halden 2 Large, since the small model has no efforts for the steps below. Escape
  // closes the list and leaves the menu, hence one menu.
  await press('Home', 'Enter', 'Escape')
  expect(await focused()).toMatch(/^Model/)
  expect(await page.getByRole('menu').count()).toBe(1)

  await press('ArrowDown', 'Enter')
  expect(await focused()).toBe('High')
  // Space chooses like Enter, and the left arrow returns to the row that opened the list.
  await press('ArrowDown', ' ', 'ArrowLeft')
  expect(await focused()).toMatch(/^Reasoning effort.*Extra high$/)
  // The last entry of the menu opens the settings.
  await press('End', 'Enter')
  await page.getByText('The settings are open').waitFor()
  expect(await focused()).toContain('Halden AI · Halden 2 Large')
})

test('in a dialog the picker leaves the dialog open', async () => {
  await open()
  await page.locator('#open-dialog').click()
  await page.locator('#picker-in-dialog').focus()
  // Opens the menu, then the list of models, goes to its last entry and chooses it.
  await press('Enter', 'Enter', 'End', 'Enter')
  expect(await pickedModel('#picker-in-dialog')).toBe('Studio computer · Gable 12B')
  // One Escape for the list and one for the menu; neither may reach the dialog around them.
  await press('Escape', 'Escape')
  await page.getByRole('menu').waitFor({ state: 'detached' })
  expect(await page.getByRole('dialog').count()).toBe(1)
})

test('a list stays while the pointer crosses to it, and closes when it goes elsewhere', async () => {
  await open()
  await page.locator('#picker').click()
  const modelRow = page.getByRole('menuitem', { name: /^Model/ })
  const list = page.getByRole('menu', { name: 'Model', exact: true })
  await modelRow.hover()
  // The click moves the pointer from the row into the list, which has to survive the way there.
  await list.getByRole('menuitemradio', { name: 'Halden 2 Large' }).click()
  await page.getByRole('menuitem', { name: /^Reasoning/ }).hover()
  await list.waitFor({ state: 'detached' })
  // The focus is on the row whose list has closed, not on the one under the pointer.
  expect(await focused()).toMatch(/^Model/)

  await modelRow.hover()
  await list.getByRole('menuitemradio', { name: 'Gable 12B' }).click()
  expect(await pickedModel()).toBe('Studio computer · Gable 12B')
  // A place far to the right in the heading, away from both the row and its list.
  await page.getByRole('heading').hover({ position: { x: 900, y: 10 } })
  await list.waitFor({ state: 'detached' })
})

test('of thousands of models only those in sight are drawn', async () => {
  await open('?many')
  await page.locator('#picker').focus()
  await press('Enter', 'Enter', 'End')
  await expect.poll(focused).toContain('model-19-399')
  // Counts the entries that exist in the document, out of 8,000.
  expect(await page.getByRole('menuitemradio').count()).toBeLessThan(30)
  await press('PageUp', 'ArrowDown', 'Enter')
  // PageUp goes 8 entries back from 399 to 391, and the arrow one down to 392.
  expect(await pickedModel()).toBe('Provider 19 · model-19-392')
})
