/*
 * Walks through the growth page in English and Chinese, gathers the accessibility faults of each
 * tab and of the evidence dialog, and then adopts an experience there. Both cases use one gallery,
 * which opens before them and closes after them, while each has a page of its own.
 */
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { accessibilityFaults } from '../kit-gallery/accessibility-faults.ts'
import { type Gallery, startGallery } from '../kit-gallery/open-gallery.ts'

let gallery: Gallery
beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
})
afterAll(() => gallery.close())

async function faults(page: Page, where: string): Promise<string[]> {
  const found = await accessibilityFaults(page, { except: ['region'] })
  return found.map((fault) => `${where} ${fault}`)
}

test.each(['lang=en', 'lang=zh'])('all that the agent learns is open to everybody: %s', async (query) => {
  const page = await gallery.open(`?${query}&state=dreaming`, { reducedMotion: 'reduce' })
  const found: string[] = []
  const tabs = {
    overview: '[data-testid="growth-dream-schedule"]',
    learned: '.growth-filters',
    dreams: '.growth-explainer',
    settings: '[data-testid="growth-settings-form"]',
  }
  for (const [tab, content] of Object.entries(tabs)) {
    await page.locator(`#growth-tab-${tab}`).click()
    // The tab's own content has to be there first, or the search would still see the tab before
    // it.
    await page.locator(content).waitFor()
    found.push(...(await faults(page, tab)))
  }
  await page.locator('#growth-tab-overview').click()
  await page.locator('[data-testid="growth-experience"] .growth-link').first().click()
  await page.locator('[role="dialog"]').waitFor()
  found.push(...(await faults(page, 'evidence')))
  // Compared once at the end, so a fault in one tab doesn't hide those of the next.
  expect(found).toEqual([])

  // What is adopted there no longer waits.
  await page.locator('[role="dialog"] .quillstead-button--primary').click()
  await page.locator('[role="dialog"]').waitFor({ state: 'detached' })
  await page.locator('[data-testid="growth-experience"]').first().waitFor()
  // count doesn't wait, so the dialog must be gone first. The sample begins with two proposals,
  // and adopting one leaves one.
  expect(await page.locator('[data-testid="growth-experience"]').count()).toBe(1)
  await page.close()
})
