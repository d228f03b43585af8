/*
 * Drives the file panel in a browser and checks focus, keyboard use, accessibility and the long
 * list, which draws only the rows near the view. The tests share one gallery and one page;
 * `openPanel` sets the size and shows the panel anew with a query that chooses its content. The
 * long-list tests rest on rows 30 pixels high, so a scroll position can be turned into a row. The
 * last test connects the page to a device running in Node instead of the page's own sample files.
 */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { requestTool } from '@quillstead/agent-device/src/conversations.fixture'
import { openTestFiles } from '@quillstead/agent-device/src/files/files.fixture'
import { ArtifactKind } from '@quillstead/agent-protocol/resource_records'
import type { FileEntry } from '@quillstead/types/file-reference'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { projectFile } from '../../renderer/workspace-files/file-port.fixture.ts'
import type { FileQueryContext } from '../../renderer/workspace-files/file-query-context.ts'
import { accessibilityFaults } from '../kit-gallery/accessibility-faults.ts'
import { showNext, startGallery, type Gallery } from '../kit-gallery/open-gallery.ts'

let gallery: Gallery
let page: Page

beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
  // With reduced motion the tests needn't wait for long transitions.
  page = await gallery.open('', { reducedMotion: 'reduce' })
})
afterAll(() => gallery.close())

async function openPanel(query = '?', height = 640) {
  await page.setViewportSize({ width: 900, height })
  await showNext(page, query)
}

/** The text of whatever has the focus, or else its label. */
function focused(): Promise<string> {
  // A label wins over a title and a title over the text, so a button with an icon is known by its
  // label and a file's row by what it says.
  return page.evaluate(() => {
    const { textContent, ariaLabel, title } = document.activeElement as HTMLElement
    return ariaLabel || title || textContent?.trim() || ''
  })
}

async function press(...keys: string[]) {
  for (const key of keys) {
    await page.keyboard.press(key)
    // The timeout set within a frame runs after that frame, so the page has had the chance to
    // react and draw before the next key.
    await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))))
  }
}

const faults = () => accessibilityFaults(page, { except: ['region'] })

// Looks for faults in three states: the list as it opens, with a folder and a menu open, and with
// a file and the dialog open. Labels differ between the languages, so controls are found by
// attributes and only the file by its name.
test.each(['lang=en', 'lang=zh'])('the panel is open to everybody: %s', async (query) => {
  await openPanel(`?${query}`)
  expect(await faults()).toEqual([])
  await page.locator('[data-scope=project]').click()
  await page.locator('[data-row-button][aria-expanded]').first().click()
  await page.locator('[aria-haspopup=menu]').nth(1).click()
  expect(await faults()).toEqual([])
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'notes.md' }).click()
  await page.locator('[aria-haspopup=dialog]').click()
  expect(await faults()).toEqual([])
})

test('files are found, opened and left again by keyboard alone', async () => {
  await openPanel()
  // Tab enters the row of tabs, and the arrow key moves on within it.
  await press('Tab', 'ArrowRight')
  expect(await focused()).toBe('Project files')
  await press('Tab', 'Tab', 'Tab')
  expect(await focused()).toContain('Quotes')
  // Enter opens the folder, and the next stop is the menu button of the same row.
  await press('Enter', 'Tab')
  expect(await focused()).toBe('More actions')
  await press('Enter', 'ArrowDown')
  expect(await focused()).toBe('Show in folder')
  // Closing the menu must give the focus back to its button; otherwise the next Tab would start
  // from somewhere else.
  await press('Escape')
  expect(await focused()).toBe('More actions')

  // The stop after the folder's button is the first file inside the folder.
  await press('Tab', 'Enter')
  expect(await page.getByRole('heading', { level: 2 }).textContent()).toBe('Nordlund.pdf')
  await page.getByRole('button', { name: 'Back' }).press('Enter')
  await press()
  // Going back must put the focus on the file that was left, not at the top of the list.
  await expect.poll(focused).toContain('Nordlund.pdf')
})

test('the file browser takes the focus, and gives it back to its button', async () => {
  await openPanel()
  await page.locator('[data-row-button]').first().click()
  // Names match in part by default, so without `exact` other buttons with "files" in their name
  // would fit too.
  const trigger = page.getByRole('button', { name: 'Files', exact: true })
  await trigger.press('Enter')
  await expect.poll(focused).toBe('File browser')
  await press('Tab')
  expect(await focused()).toBe('Conversation files')
  // Escape closes the browser from any depth of it, here from one of its tabs, and the focus
  // returns to the button.
  await press('Escape')
  expect(await focused()).toBe('Files')
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)

  await trigger.press('Enter')
  await expect.poll(focused).toBe('File browser')
  await page.getByRole('button', { name: /Spring plan/ }).click()
  // The browser has tabs of its own until it has faded.
  const tabs = () => page.getByRole('tab').allTextContents()
  await expect.poll(tabs).toEqual(['Roof quotes compared.xlsx', 'Spring plan.pptx'])
  // Home goes to the first tab and also selects it, as the heading shows.
  await page.getByRole('tab', { name: 'Spring plan.pptx' }).press('Home')
  expect(await page.getByRole('heading', { level: 2 }).textContent()).toBe('Roof quotes compared.xlsx')
})

test('a long list draws only what is near, and comes back where it was left', async () => {
  await openPanel('?count=990')
  await page.getByRole('tab', { name: 'Project files' }).click()
  const last = page.getByRole('button', { name: /photo-00990/ })
  const list = page.locator('.workspace-file-browser__list')
  // More files are read when the end comes near, so one jump isn't enough: the list grows and has
  // to be scrolled again until the last photo shows.
  while (!(await last.isVisible())) await list.evaluate((element) => element.scrollTo(0, element.scrollHeight))
  // Of nearly a thousand rows, fewer than 150 may be in the document at once.
  expect(await page.locator('[data-row-button]').count()).toBeLessThan(150)

  await page.getByRole('button', { name: /photo-00980/ }).press('Enter')
  expect(await page.getByRole('heading', { level: 2 }).textContent()).toBe('photo-00980.jpg')
  await page.getByRole('button', { name: 'Back' }).press('Enter')
  await expect.poll(focused).toContain('photo-00980')
  // Its neighbours are drawn once the list has seen where it stands.
  await expect.poll(() => last.isVisible()).toBe(true)
})

test('a tall list fills up wherever the user jumps, and keeps its height with an open folder in it', async () => {
  await openPanel('?count=990', 2000)
  await page.getByRole('tab', { name: 'Project files' }).click()
  // The open folder adds rows of its own, which the reckoned height has to include.
  await page.getByRole('button', { name: /^Quotes/ }).click()
  const list = page.locator('.workspace-file-browser__list')
  const last = page.getByRole('button', { name: /photo-00990/ })
  while (!(await last.isVisible())) await list.evaluate((element) => element.scrollTo(0, element.scrollHeight))
  const height = () => list.evaluate((element) => element.scrollHeight)
  const wholeHeight = await height()

  const gaps = () =>
    list.evaluate((element) => {
      const { left, top, height } = element.getBoundingClientRect()
      // Probes the middle of each row's place: 15, 45, 75 pixels below the top and so on. A list
      // 1,900 high gets 62 probes, one fewer than fit, which leaves out the edge at the bottom.
      const places = Array.from({ length: Math.floor(height / 30) - 1 }, (_, row) => top + 15 + row * 30)
      // Keeps the places where no row is found, so an empty result means that the view is filled.
      return places.filter((y) => !document.elementFromPoint(left + 200, y)?.closest('.workspace-file-row'))
    })
  // Once to the upper part, once far down and once back to the start. The height must stay the
  // same, or the scroll bar would jump as rows are drawn.
  for (const top of [5500, 17_000, 0]) {
    await list.evaluate((element, top) => element.scrollTo(0, top), top)
    await expect.poll(gaps).toEqual([])
    expect(await height()).toBe(wholeHeight)
  }
})

/** Shows a project of 997 rows, all of them read, from `top` on. */
async function openLongList(top: number) {
  await openPanel('?count=990')
  await page.getByRole('tab', { name: 'Project files' }).click()
  const list = page.locator('.workspace-file-browser__list')
  const scrollTo = async (top: number) => {
    // The eight frames give the list time to notice its new position and draw what belongs there.
    await list.evaluate(async (element, top) => {
      element.scrollTo(0, top)
      for (let frame = 0; frame < 8; frame++) await new Promise(requestAnimationFrame)
    }, top)
  }
  // A million is far beyond the end, and the browser stops at the last possible position.
  while (!(await row('photo-00990').isVisible())) await scrollTo(1e6)
  await scrollTo(top)
  return { scrollTo, height: () => list.evaluate((element) => element.scrollHeight) }
}

function addFiles(place: number, paths: string[]) {
  return page.evaluate(
    ({ place, added }) => {
      const { files, context } = window as unknown as { files: { files: FileEntry[] }; context: FileQueryContext }
      // Puts in a new array rather than changing the old one, and then has the queries read again.
      // `place` counts files in the given order, from 0.
      files.files = files.files.toSpliced(place, 0, ...added)
      context.invalidate(() => true)
    },
    { place, added: paths.map((name) => projectFile(name)) },
  )
}

const row = (name: string) => page.locator('[data-row-button]', { hasText: name })
/**
 * Looks for the start of the title, so the beginning of a file's name is enough.
 */
const menuButton = (name: string) => page.locator(`[title^="${name}"] [aria-haspopup=menu]`)

test('the Tab key leaves no row out, however fast it comes and wherever the list is scrolled', async () => {
  const { scrollTo } = await openLongList(5400)
  await row('photo-00180').focus()
  // The focused row is now far out of sight, and the keys must still go on from there and not from
  // what is visible.
  await scrollTo(20_000)
  // Sends the presses without waiting for one to finish before the next and without letting go,
  // like a key held down.
  const hold = (count: number) => Promise.all(Array.from({ length: count }, () => page.keyboard.down('Tab')))
  await hold(120)
  // A row has two stops, itself and its menu button, so 120 presses lead 60 rows on: from 180 to
  // 240. With Shift, 200 presses lead 100 rows back to 140.
  expect(await focused()).toContain('photo-00240')
  await page.keyboard.down('Shift')
  await hold(200)
  expect(await focused()).toContain('photo-00140')
})

test('the focus stays with its row among new files, and so does a menu while the row is in sight', async () => {
  const { scrollTo, height } = await openLongList(9000)
  async function addOnTop(count: number) {
    const before = await height()
    await addFiles(
      0,
      Array.from({ length: count }, (_, index) => `new-${count}-${index}.txt`),
    )
    // The list has taken in the new files once it is taller. The count in their names keeps the
    // two batches apart.
    await expect.poll(height).toBeGreaterThan(before)
  }
  await menuButton('photo-00300').click()
  // One file on top moves the row by 30 pixels, which leaves it in sight, so its menu must stay.
  await addOnTop(1)
  expect(await page.getByRole('menu').count()).toBe(1)
  await scrollTo(20_000)
  // Out of sight the menu closes, but the focus remains on the button that opened it.
  await expect.poll(() => page.getByRole('menu').count()).toBe(0)
  expect(await focused()).toBe('More actions')
  // 20,000 pixels are about 667 rows, so the view really stands far from row 300.
  expect(await row('photo-00670').isVisible()).toBe(true)
  await addOnTop(25)
  expect(await focused()).toContain('photo-00300')
})

test('a long list keeps its height when it was hidden, or a folder was closed out of sight', async () => {
  const { scrollTo, height } = await openLongList(16_000)
  const wholeHeight = await height()
  // Hides the panel and shows it again. While hidden its rows have no size, and that must not be
  // taken for their height.
  for (const display of ['none', '']) {
    await page.locator('aside').evaluate((element, display) => (element.style.display = display), display)
    await scrollTo(16_000)
  }
  expect(await height()).toBe(wholeHeight)

  // Place 550 lies about 16,500 pixels down, within the view that begins at 16,000, so the folder
  // can be clicked at once.
  await addFiles(550, ['Attic/', 'Attic/beams.txt'])
  await row('Attic').click()
  await row('beams').waitFor()
  const openHeight = await height()
  await scrollTo(0)
  // The clicked folder still has the focus although it is out of sight, so Enter closes it from
  // afar.
  await press('Enter')
  await row('notes.md').focus()
  // Exactly one row fewer: beams.txt, at 30 pixels.
  expect(await height()).toBe(openHeight - 30)
})

test('the panel shows what the agent’s device has of a conversation and its folder', async () => {
  const files = await openTestFiles()
  onTestFinished(files.close)
  const { chat, port, device, workspace } = files
  await files.write({ 'report.md': '# Report', 'Letters/ada.md': 'Dear Ada', 'plan.csv': 'a,b' })
  const text = { schema_version: 'quillstead.product.agent.v1', media_type: 'text/plain', utf8: 'Milk' }
  // The content is stored first, because the message refers to it by what comes back.
  const { content_ref } = await port.putContent(text, randomUUID())
  const attachment_refs = [{ content_ref, display_name: 'list.txt' }]
  const runId = await chat.say('Write it down', randomUUID(), { attachment_refs })
  // The order matters: the run must have begun before a tool is requested in it, and the note is
  // created in the name of that request.
  device.journal.begin(runId)
  const call = { conversationId: chat.id, runId, invocationId: requestTool(device.journal, runId) }
  const content = device.journal.store('{"title":"Shopping","content":"Milk"}', 'application/json')
  device.artifacts.create(call, { kind: ArtifactKind.NOTE, title: 'Shopping', content })

  // Calls the port's method of that name in Node, with whatever arguments the page passes on.
  const ask = (method: string, ...request: unknown[]) =>
    (port as unknown as Record<string, (...request: unknown[]) => unknown>)[method]!(...request)
  const exposed = await page.exposeFunction('askAgent', ask)
  // The page outlives this test, so the function is taken off it again.
  onTestFinished(() => exposed.dispose())
  await openPanel(`?conversation=${chat.id}&workspace=${workspace.workspace_id}`)

  const names = () => page.locator('[data-row-button]').allInnerTexts()
  // The conversation shows both what the agent made and what the user attached, the note first.
  await expect.poll(names).toEqual([expect.stringContaining('Shopping'), expect.stringContaining('list.txt')])
  await page.locator('[data-scope=project]').click()
  await page.getByRole('button', { name: 'Letters' }).click()
  // An open folder comes before the files beside it, with its own file directly beneath.
  await expect
    .poll(names)
    .toEqual(['Letters', 'ada.md', 'plan.csv', 'report.md'].map((name) => expect.stringContaining(name)))
  await page.getByRole('searchbox').fill('ada')
  // The search finds the file inside the folder and shows it without the folder's row.
  await expect.poll(names).toEqual([expect.stringContaining('ada.md')])
})
