/*
 * Shows the settings in a real browser and checks them for accessibility faults, for width, and
 * for what export, theme, language and picture do. One gallery and one page serve all tests in
 * turn, so each test starts with `open`, which sets size and address anew. The accessibility tests
 * gather faults along the whole walk and compare them with an empty list at the end, so one
 * failure shows everything that was found.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { accessibilityFaults } from '../kit-gallery/accessibility-faults.ts'
import { showNext, startGallery, type Gallery } from '../kit-gallery/open-gallery.ts'

let gallery: Gallery
let page: Page

beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
  // Reduced motion is asked for so that checks and waits don't depend on animations.
  page = await gallery.open('', { reducedMotion: 'reduce' })
})
afterAll(() => gallery.close())

async function open(query: string) {
  // Set anew each time, because the test of the small window leaves the shared page small.
  await page.setViewportSize({ width: 1440, height: 1200 })
  await showNext(page, query)
}

/** In the topmost dialog, or on the page. */
async function faults(part = 'html'): Promise<string[]> {
  const found = await accessibilityFaults(page, { part, except: ['region'] })
  // The part goes in front, since faults from many places end up in one list.
  return found.map((fault) => `${part} ${fault}`)
}

/** By their place in the list: a control of each section, what pressing it opens, and the key that closes that. */
const SECTIONS: [place: number, control: string, opened: string, key: string][] = [
  [0, '.settings-account .setting-row button', '[role="dialog"]', 'Escape'],
  [1, '[role="combobox"]', '[role="listbox"]', 'Escape'],
  [3, '.kept-attachments__clear', '[role="dialog"]', 'Enter'],
  [3, '.setting-row .quillstead-button--danger', '[role="dialog"]', 'Enter'],
  [4, '.device-permissions button', '.device-panel__permission', 'Tab'],
  [5, '.settings-browser .quillstead-button--danger', '[role="dialog"]', 'Enter'],
  [6, '[role="switch"]:enabled', '[aria-checked="false"]', 'Tab'],
  [7, '[data-testid="diagnostics-stop-all"]:enabled', '[role="dialog"]', 'Enter'],
]

test.each(['lang=en', 'lang=zh', 'lang=ar'])(
  'all sections and what they ask are open to everybody: %s',
  async (query) => {
    const found: string[] = []
    await open(`?section=account&${query}`)
    // The places in `SECTIONS` count these buttons from zero. Place 3 comes twice because it has
    // two controls to try, and place 2 has none in the list.
    const entries = page.locator('nav button')
    for (const [place, control, opened, key] of SECTIONS) {
      await entries.nth(place).click()
      await page.locator(control).first().click()
      await page.locator(opened).first().waitFor()
      found.push(...(await faults(opened)))
      await page.keyboard.press(key)
      // Rows closed with Tab open neither a dialog nor a list, so for them nothing matches and the
      // wait ends at once.
      await page.locator('[role="dialog"], [role="listbox"]').waitFor({ state: 'detached' })
      // Checked once more after closing, since the control may now look different, such as a
      // switch that is off.
      found.push(...(await faults()))
    }
    await entries.first().click()
    await page.locator('.account-deletion button').click()
    await page.locator('.account-deletion__submit').waitFor()
    found.push(...(await faults('.account-deletion')))

    await open(`?panel&${query}`)
    await page.locator('.diagnostic-report .quillstead-button--primary').click()
    // The Arabic run has to match one of these two texts as well.
    await page.getByText(/Diagnostic archive is ready|诊断包已准备好/).waitFor()
    found.push(...(await faults('.diagnostic-report')))
    expect(found).toEqual([])
  },
)

test('where a small window shows everything larger, all sections keep within their width', async () => {
  await open('?settings=account')
  // Has to follow `open`, which would set the large size again.
  await page.setViewportSize({ width: 594, height: 411 })
  const main = page.locator('.settings-shell__main')
  for (const [place] of SECTIONS) {
    await page.locator('[role="dialog"] nav button').nth(place).click()
    await main.locator('.setting-row, .device-permissions').first().waitFor()
    // What can be scrolled sideways is the part that doesn't fit, so 0 means all is visible. Where
    // a section has no such texts, the minimum of nothing is Infinity and the second check passes.
    const widths = await main.evaluate((section) => ({
      hidden: section.scrollWidth - section.clientWidth,
      ofTexts: Math.min(...[...section.querySelectorAll('.setting-row__text')].map((text) => text.clientWidth)),
    }))
    expect(widths.hidden, `section ${place}`).toBe(0)
    expect(widths.ofTexts, `section ${place}`).toBeGreaterThan(200)
  }
})

test.each(['lang=en', 'lang=zh'])('what a start says after damage is open to everybody: %s', async (query) => {
  const found: string[] = []
  // A bare name stands for damage that left something readable, and "-all" for damage that left
  // nothing.
  for (const sample of ['conversations', 'conversations-all', 'settings-all', 'models-all', 'keys', 'account']) {
    await open(`?recovered=${sample}&${query}`)
    await page.getByRole('alertdialog').waitFor()
    found.push(...(await faults('[role="alertdialog"]')))
  }
  expect(found).toEqual([])
})

test('the summary of how the application is doing is saved as a file', async () => {
  await open('?section=diagnostics')
  // Listening starts before the click and is awaited after it; a download that begins at once
  // would otherwise be missed.
  const saved = page.waitForEvent('download')
  await page.getByRole('button', { name: 'Export', exact: true }).click()
  const file = await saved
  expect(file.suggestedFilename()).toBe('quillstead-diagnostics.json')
  const summary = JSON.parse(await readFile(await file.path(), 'utf8')) as object
  // The counts come from the workspaces in the scripted shell: three in all, two of kind "local".
  expect(summary).toMatchObject({ formatVersion: 3, system: { name: 'macOS' }, workspaces: { total: 3, local: 2 } })
  // This word is in the scripted home folder and so in the paths of all the workspaces; finding it
  // would mean that a path got into the file.
  expect(JSON.stringify(summary)).not.toContain('mara')
})

test('the colours and the language change at once, and a picture becomes small enough to keep', async () => {
  await open('?settings=general')
  await page.getByRole('button', { name: 'Night' }).click()
  await page.locator('html[data-theme="night"]').waitFor()
  await page.getByRole('combobox', { name: 'Interface language' }).click()
  await page.getByRole('option', { name: 'Chinese' }).click()
  await page.getByText('界面语言已更新').waitFor()

  await page.getByRole('button', { name: '账户', exact: true }).click()
  await page.locator('.settings-account .setting-row button').first().click()
  // A screenshot of the whole window serves as a picture that is much too large to keep as it is.
  const buffer = Buffer.from(await page.screenshot({ type: 'png' }))
  await page.locator('input[type="file"]').setInputFiles({ name: 'me.png', mimeType: 'image/png', buffer })
  const picture = page.locator('.profile-form__picture img')
  await picture.waitFor()
  const address = (await picture.getAttribute('src')) ?? ''
  // A PNG went in, so a WebP shows that the picture was encoded anew. The limit counts characters
  // of the address; base64 takes four for three bytes, so the picture itself stays below 30,000
  // bytes.
  expect(address).toMatch(/^data:image\/webp/)
  expect(address.length).toBeLessThan(40_000)
})
