/*
 * Operates the sidebar in a browser against the scripted shell, by pointer and by keyboard. A
 * gallery is started once, and each test opens a page of its own whose address chooses the sample
 * list. The helpers read the shared "page" variable when they are called, so a test has to open
 * its page before using them, and two tests can't run at the same time. Expected numbers and names
 * come from the sample lists and change with them.
 */
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { ConversationCatalogRow } from '../../renderer/conversation/catalog/catalog-records.ts'
import { idOf } from '../../renderer/conversation/catalog/catalog.fixture.ts'
import { accessibilityFaults } from '../kit-gallery/accessibility-faults.ts'
import { startGallery, type Gallery } from '../kit-gallery/open-gallery.ts'

let gallery: Gallery
let page: Page

beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
})
afterEach(() => page.close())
afterAll(() => gallery.close())

/**
 * An empty name fits any link, so this returns once the first conversation is visible. Lists
 * without a visible link can't be opened this way.
 */
async function openSidebar(query = '') {
  page = await gallery.open(query, { reducedMotion: 'reduce' })
  await link('').first().waitFor()
}

/**
 * A text matches any part of the accessible name regardless of case, so the beginning of a title
 * is enough. The name holds the state as well, as in "Chimney, Running".
 */
const link = (name: string) => page.getByRole('link', { name })
const folder = (name: string) => page.getByRole('group', { name })

async function titles(): Promise<string[]> {
  const texts = await page.locator('.conversation-row__title').allTextContents()
  return texts.map((text) => text.trim())
}

/**
 * The account part and the "region" rule are left out of the check.
 */
const faults = () => accessibilityFaults(page, { part: { exclude: ['.account'] }, except: ['region'] })

test.each(['lang=en', 'lang=zh'])('the list is open to everybody: %s', async (query) => {
  await openSidebar(`?${query}&list=marks`)
  expect(await faults()).toEqual([])
  // Found by its class and not by its name, since the name depends on the language. The check is
  // then repeated for what the click has changed.
  await page.locator('.catalog__header button').first().click()
  expect(await faults()).toEqual([])
})

test('a conversation is renamed by keyboard alone', async () => {
  await openSidebar()
  await link('Permit letter').focus()
  // Tab goes from the row to its actions, the first Enter opens the menu and the second takes its
  // first entry, which is renaming.
  for (const key of ['Tab', 'Enter', 'Enter']) await page.keyboard.press(key)
  const name = page.getByRole('textbox', { name: 'Session name' })
  expect(await name.inputValue()).toBe('Permit letter, second draft')
  expect(await faults()).toEqual([])
  // A name of spaces alone counts as empty and can't be saved.
  await name.fill(' ')
  expect(await page.getByRole('button', { name: 'Save' }).isDisabled()).toBe(true)
  await name.fill('Permit letter, third draft')
  await page.keyboard.press('Enter')
  await link('Permit letter, third draft').waitFor()
  await page.getByText('Session renamed').waitFor()
})

test('nothing moves when the pointer comes, and the open conversation makes room when it is archived', async () => {
  await openSidebar()
  const row = link('Compare the roofing quotes')
  // Rectangles of the titles in the order of the page; equal lists mean that hovering has neither
  // moved nor resized one of them.
  const places = () =>
    page.locator('.conversation-row__title').evaluateAll((all) => all.map((each) => each.getBoundingClientRect()))
  const before = await places()
  await row.hover()
  expect(await places()).toEqual(before)

  const archive = async () => {
    await page.getByRole('button', { name: 'Session actions' }).first().click()
    await page.getByRole('menuitem', { name: 'Archive' }).click()
    await page.getByRole('button', { name: 'Archive session' }).click()
  }
  // This sample has a running execution, so the first attempt is turned down with an alert.
  // Setting the running count to 0 below is what lets the second one through.
  await archive()
  await page.getByRole('alert').getByText('still working').waitFor()
  await page.getByRole('button', { name: 'Cancel' }).click()
  await change(1, { root: 0 })
  await archive()
  await row.waitFor({ state: 'detached' })
  // The archived conversation was the open one, so its address has to be left too.
  await page.waitForURL(/#\/workbench\/new$/)
})

test('whoever tidies up by keyboard goes on with the next conversation', async () => {
  await openSidebar()
  const row = page.locator('.catalog-row', { hasText: 'Paint colours' })
  await row.focus()
  // As a pointer does that rests on it.
  await row.evaluate((element) => {
    // A link without an address can't hold the focus. Giving it a tab index first keeps the row
    // focused when the address goes.
    element.tabIndex = 0
    element.removeAttribute('href')
  })
  // As in renaming, but ArrowDown moves on to the second entry of the menu, which is archiving.
  for (const key of ['Tab', 'Enter', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
  await page.getByRole('button', { name: 'Archive session' }).press('Enter')
  await row.waitFor({ state: 'detached' })
  // "Insurance" follows "Paint colours" in the sample list. The focus may arrive a moment after
  // the row is gone, hence the polling.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toContain('Insurance')
})

test('folders close and open, and tell what goes on in them', async () => {
  await openSidebar()
  const house = folder('Harbour Street')
  await house.getByRole('button', { name: '2 more' }).click()
  await house.getByRole('button', { name: 'Collapse' }).click()
  // The folders hold 7, 3 and 2 conversations. Collapsed, the first shows 5, which makes 5 + 3 + 2
  // = 10; closing it altogether leaves 3 + 2 = 5.
  expect(await titles()).toHaveLength(10)
  await house.getByRole('button', { name: /^Harbour Street/ }).click()
  expect(await titles()).toHaveLength(5)
  // A closed folder sums up its hidden rows: one sample waits for approval and one is running.
  await house.getByRole('img', { name: '1 pending action · 1 active execution' }).waitFor()
  await page.getByRole('button', { name: 'Expand all work directories' }).click()
  expect(await titles()).toHaveLength(10)

  await folder('Studio').getByRole('button', { name: 'Work directory actions' }).click()
  await page.getByRole('menuitem', { name: 'Remove from sidebar' }).click()
  await folder('Studio').waitFor({ state: 'detached' })
})

test('after a year each folder shows its latest conversations, and the latest run of each automation', async () => {
  await openSidebar('?list=year')
  await link('Final meter readings').waitFor()
  const studio = folder('Studio')
  // The first pages of this folder hold runs alone but for one conversation.
  await link('Portfolio captions').waitFor()
  // The mailbox appears twice: once for its latest run and once for the older run that waits for
  // approval. The other runs are folded away.
  expect(await studio.locator('.conversation-row__title').allTextContents()).toEqual([
    'Invoice reminders for March',
    'Watch the mailbox',
    'Watch the mailbox',
    'Sort the scans by client',
    'Portfolio captions in English',
  ])
  expect(await studio.getByRole('img', { name: 'Awaiting approval' }).count()).toBe(1)
  // Runs that are folded away don't count: Studio has 5 conversations and 2 runs, Backups one run
  // for its 12. Receipts knows of just its first page of 20, so the number is open at the top.
  for (const name of ['Studio 7', 'Backups 1', 'Receipts 20+', 'Old flat 3']) {
    await page.getByRole('button', { name, exact: true }).waitFor()
  }
  expect(await faults()).toEqual([])

  await page.getByRole('button', { name: 'Earlier runs of “Back up the photos”' }).press('Enter')
  // The latest run and 5 earlier ones; the remaining 6 of the 12 come with the next press.
  expect(await folder('Backups').getByRole('link').count()).toBe(6)
  await folder('Backups').getByRole('button', { name: '6 more' }).click()
  expect(await folder('Backups').getByRole('link').count()).toBe(12)
  expect(await faults()).toEqual([])

  const receipts = folder('Receipts')
  // The first press shows the 20 rows that are already loaded, the second fetches the other 5. The
  // comma in the name below keeps week 1 apart from weeks 10 to 19.
  await receipts.getByRole('button', { name: 'More' }).click()
  expect(await receipts.getByRole('link').count()).toBe(20)
  await receipts.getByRole('button', { name: 'More' }).click()
  await link('Receipts of week 1, ').waitFor()
  await page.getByRole('button', { name: 'Receipts 25', exact: true }).waitFor()
  await receipts.getByRole('button', { name: 'Collapse' }).click()
  expect(await receipts.getByRole('link').count()).toBe(5)
})

test('a folder that was moved is marked, and the user says where it is now', async () => {
  await openSidebar('?list=moved')
  const house = folder('Old house')
  await house.getByText('It isn’t where it was.').waitFor()
  expect(await faults()).toEqual([])
  // No dialog opens here: the scripted shell answers the choice of a folder with a fixed path, and
  // relocating then removes the mark.
  await house.getByRole('button', { name: 'Find folder…' }).click()
  await house.getByText('It isn’t where it was.').waitFor({ state: 'detached' })
  await link('Floor plan').waitFor()
})

test('a menu keeps the column open that the pointer has opened', async () => {
  page = await gallery.open('?rail', { reducedMotion: 'reduce' })
  const column = page.locator('[data-transient-expanded]')
  // The pointer at the left edge opens the column, and at 700 it has left it again. In between a
  // menu is opened, which has to hold the column.
  await page.mouse.move(30, 500)
  await link('Permit letter').hover()
  await page.getByRole('button', { name: 'Session actions' }).nth(2).click()
  await page.mouse.move(700, 500)
  // Longer than the column stays open without a menu.
  await page.waitForTimeout(500)
  expect(await column.isVisible()).toBe(true)
  // Pressing outside closes the menu, and with it goes the reason for the column to stay.
  await page.mouse.down()
  await column.waitFor({ state: 'detached' })
  expect(await page.getByRole('menu').count()).toBe(0)
})

test('what happens elsewhere shows at once, the latest on top', async () => {
  await openSidebar()
  // Number 7 is "Chimney", the last row of the first folder and hidden while the folder shows 5.
  // The change must bring it into view and to the top.
  await change(7, { root: 1 })
  await link('Chimney, Running').waitFor()
  expect((await titles())[0]).toBe('Chimney')
})

/** As if something had just happened in that conversation, in which that many answers are being written now. */
function change(number: number, { root }: { root: number }) {
  // The function runs in the browser and can't see this module, so the id is computed here and
  // passed in. The update has to be created over there, as functions can't be passed along.
  return page.evaluate(
    ([id, running]) => {
      const { shell } = window as unknown as {
        shell: { change(id: string, update: (row: ConversationCatalogRow) => ConversationCatalogRow): void }
      }
      // Samples without a day have their milliseconds set close to 999 and may lie slightly ahead
      // of the clock. A second more makes this row the latest for certain.
      shell.change(id, (row) => ({
        ...row,
        last_user_visible_activity_at: new Date(Date.now() + 1000).toISOString(),
        execution: { ...row.execution, root: { ...row.execution.root, running } },
      }))
    },
    [idOf(number), root] as const,
  )
}
