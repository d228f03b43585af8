/*
 * Opens the sample automation page in a browser and looks for accessibility faults in its rows,
 * menus, dialogs and tooltips, then checks how an archived conversation is reported. One gallery
 * serves the whole file, while each test opens and closes a page of its own. Rows are picked by
 * position, so the order of the tasks in page/scripted-shell.ts matters here.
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

async function faults(page: Page, part: string): Promise<string[]> {
  const found = await accessibilityFaults(page, { part, except: ['region'] })
  // Faults of several parts end up in one list, so each says where it was found.
  return found.map((fault) => `${part} ${fault}`)
}

test.each(['lang=en', 'lang=zh'])(
  'the tasks, their actions, the filter and the dialog are open to everybody: %s',
  async (query) => {
    const page = await gallery.open(`?${query}`, { reducedMotion: 'reduce' })
    const found: string[] = []
    const look = async (control: string, opened: string) => {
      await page.locator(control).first().click()
      await page.locator(opened).waitFor()
      found.push(...(await faults(page, opened)))
      await page.keyboard.press('Escape')
      // Waits until it is really gone, so that the next click can't land on something that is
      // still closing.
      await page.locator(opened).waitFor({ state: 'detached' })
    }
    // Counting starts at zero, so this is the eighth and last sample task.
    await page.locator('.automation-row').nth(7).waitFor()
    found.push(...(await faults(page, 'html')))
    await look('.automation-row__menu', '[role="menu"]')
    await look('.automation-filter', '[role="dialog"]')
    // Why a run failed shows without a pointer.
    await page.locator('button.automation-row__state').first().focus()
    await page.locator('[role="tooltip"]').waitFor()
    found.push(...(await faults(page, 'button.automation-row__state, [role="tooltip"]')))
    await page.keyboard.press('Escape')
    // Anywhere on the row.
    await look('.automation-row', '[role="dialog"]')
    // One whose conversation was archived asks for another.
    await page.locator('.automation-row').nth(1).click()
    await page.locator('.automation-dialog [role="alert"]').waitFor()
    found.push(...(await faults(page, '[role="dialog"]')))
    // Compared only at the end, so one run names the faults of all parts.
    expect(found).toEqual([])
    await page.close()
  },
)

test('whoever edits a task whose conversation was archived a moment ago hears of it at once', async () => {
  const page = await gallery.open('?state=unarchived', { reducedMotion: 'reduce' })
  const task = page.locator('.automation-row').nth(1)
  const complaint = page.locator('.automation-dialog [role="alert"]')
  await task.click()
  await page.locator('.automation-dialog').waitFor()
  // A count doesn't wait, so it means something only because the dialog is already there.
  expect(await complaint.count()).toBe(0)
  await page.keyboard.press('Escape')
  await page.locator('.automation-dialog').waitFor({ state: 'detached' })
  // Changes the shell's answer without reloading the page, so the complaint can appear only if the
  // page asks again.
  await page.evaluate('archive()')
  await task.click()
  await complaint.waitFor()
  await page.close()
})
