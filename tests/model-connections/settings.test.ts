/*
 * Checks the settings for models in a real browser: accessibility of the section and its dialogs,
 * width with a very long name, return of the focus, and long lists under Tab. The tests share one
 * page, and open() brings it to a known size and query before each. The page answers from sample
 * rows, and a check of a provider never finishes there, which keeps passing states on show.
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

async function open(query: string) {
  // The test of the long name makes the window narrower, and the next one would inherit that.
  await page.setViewportSize({ width: 1440, height: 1600 })
  await showNext(page, query)
}

/**
 * Looks at the whole page unless a selector narrows it to one part.
 */
const faults = (part = 'html') => accessibilityFaults(page, { part, except: ['region'] })

const provider = (name: string) => page.getByRole('article', { name })

test.each(['lang=en', 'lang=zh'])('the models section and its dialogs are open to everybody: %s', async (query) => {
  await open(`?section=models&${query}`)
  await provider('Halden AI').locator('.provider__chevron').click()
  await provider('Studio computer').locator('[aria-haspopup="menu"]').click()
  await page.getByRole('menuitem').first().click()
  // The played connection never answers a check, so this text stays for as long as the search for
  // faults takes.
  await provider('Studio computer')
    .getByText(/Checking|检查中/)
    .waitFor()
  // Faults are gathered to the end, so one run names those of the section and of all the dialogs.
  const found = await faults()

  await open(`?settings=models&dialog=new&${query}`)
  // The settings are a dialog too. Their navigation tells them apart from the dialogs that open
  // above them.
  const settings = page.locator('[role="dialog"]:has(nav)')
  await settings.waitFor()
  found.push(...(await faults('[role="dialog"]:has(nav)')))
  const isLast = page.getByText('There are no more dialogs')
  // Escape closes one dialog and the page brings the next, until the text says that none is left.
  while (!(await isLast.isVisible())) {
    const dialog = page.locator('[role="dialog"]:not(:has(nav))')
    await dialog.waitFor()
    found.push(...(await faults('[role="dialog"]:not(:has(nav))')))
    // Keeps hold of this very element, because the selector would match the next dialog just as
    // well.
    const shown = await dialog.elementHandle()
    await page.keyboard.press('Escape')
    await page.waitForFunction((element) => !element?.isConnected, shown)
  }
  expect(found).toEqual([])
})

test('a model with a long name leaves the settings as wide as they are', async () => {
  await open('?settings=models')
  // Has to come after open(), which sets the wide window.
  await page.setViewportSize({ width: 1040, height: 800 })
  await page.locator('.models-default button').click()
  await page.locator('.model-settings [role="menuitem"]').first().click()
  // Part of the name is enough to find the entry; the title below must still hold the name to its
  // end.
  await page.getByRole('menuitemradio', { name: 'registry.studio.test' }).click()
  await page.getByTitle(/^Studio computer · registry\.studio\.test.*Q4_K_M/).waitFor()
  const settings = page.locator('.settings-shell__main')
  // Content that sticks out makes scrollWidth larger than clientWidth, so 0 means that nothing
  // does.
  expect(await settings.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0)
})

test('the dialog of the settings gives the focus back', async () => {
  await open('?settings')
  const settings = page.getByRole('dialog', { name: 'Settings' })
  const button = page.getByRole('button', { name: 'Settings' })
  for (const leave of ['Escape', 'Enter']) {
    await button.press('Enter')
    await settings.waitFor()
    // The way back is the first control.
    await page.keyboard.press(leave)
    // The focus is looked at once the dialog has gone, as it may return no sooner.
    await settings.waitFor({ state: 'detached' })
    expect(await button.evaluate((element) => element === document.activeElement)).toBe(true)
  }
})

test('of hundreds of models those in sight are drawn, and Tab reaches all', async () => {
  await open('?section=models&rows=many')
  const first = provider('Provider 0')
  await first.locator('.provider__chevron').press('Enter')
  // The chevron has the focus after its key press, and the first Tab goes to model-0-0. With one
  // stop per model, 40 presses end at model-0-39.
  for (let step = 0; step < 40; step++) {
    await page.keyboard.press('Tab')
    // Tab can reach no row that isn't drawn yet, so the list gets time to draw further ones after
    // each press.
    await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))))
  }
  expect(await page.evaluate(() => document.activeElement?.ariaLabel)).toContain('model-0-39')
  // Still holds after scrolling past 40 of the 400 models: rows left behind are taken out again.
  expect(await first.getByRole('listitem').count()).toBeLessThan(30)
})
