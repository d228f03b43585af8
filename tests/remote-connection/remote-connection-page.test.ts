/*
 * Checks the sample page for accessibility faults in every state of STATES, once in English and
 * once in Chinese. One page is opened per language and led from state to state with window.show,
 * and some states are also opened up further by clicks. Faults are gathered along the way and
 * compared at the end, so a failing run lists those of all states.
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

/** What shows that a state has been reached. */
const STATES: [state: string, sign: string][] = [
  ['', '.channel-account[data-status=revoked]'],
  ['trouble', '.channel-account .quillstead-state-mark'],
  ['stopped', '.channel-account .quillstead-state-mark'],
  ['platforms', '.adapter-notice'],
  ['no-device', '[role=alert] + [role=alert]'],
  ['failing', '[role=alert]'],
  ['loading', '.remote-connection--starting button'],
  ['new', 'form'],
]

const faults = (page: Page) => accessibilityFaults(page, { except: ['region'] })

test.each(['lang=en', 'lang=zh'])('the page is open to everybody in each of its states: %s', async (query) => {
  const found: string[] = []
  // The page opens in the loading state, so the sign of the first entry can appear only after show
  // has been called.
  const page = await gallery.open(`?${query}&state=loading`, { reducedMotion: 'reduce' })
  for (const [state, sign] of STATES) {
    await page.evaluate((name) => (window as unknown as { show(state: string): void }).show(name), state)
    // Without this wait the check could still meet the state before.
    await page.locator(sign).first().waitFor()
    found.push(...(await faults(page)))
    // The third button of the footer, counted from zero, opens the dialog. It is closed again
    // after the check, so that it doesn't cover the next state.
    if (state === '') {
      // Who reports a leak types the account's name first.
      await page.locator('.channel-account footer button').nth(2).click()
      await page.locator('[role=dialog] input').waitFor()
      found.push(...(await faults(page)))
      await page.locator('[role=dialog] [data-autofocus]').click()
    }
    // The sample lists the platform with all the kinds of field last, after two that aren't
    // released.
    if (state === 'platforms') {
      // With a field of each kind.
      await page.locator('.platform-list__platform').last().click()
      await page.locator('form textarea').waitFor()
      found.push(...(await faults(page)))
    }
    // Sending the empty form brings up its alert, and the button beside it the code, so one check
    // covers both.
    if (state === 'new') {
      await page.locator('form [type=submit]').click()
      await page.locator('form [role=alert]').waitFor()
      await page.locator('.platform-section:has(form) + .platform-section button').click()
      await page.locator('.qr-login__code img').waitFor()
      found.push(...(await faults(page)))
    }
  }
  expect(found).toEqual([])
  await page.close()
})
