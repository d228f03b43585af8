import path from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { findEngine } from '../../platform/window-host/engine-location.mjs'
import { JOURNALED_DRAFTS } from '../conversation/journaled-drafts.ts'
import { accessibilityFaults } from '../kit-gallery/accessibility-faults.ts'
import { startGallery, type Gallery } from '../kit-gallery/open-gallery.ts'
import { temporaryFolder } from '../shell/running-application.ts'

let gallery: Gallery
let page: Page

beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
})
afterEach(() => page.close())
afterAll(() => gallery.close())

async function open(query = '') {
  page = await gallery.open(query, { reducedMotion: 'reduce' })
}

const field = () => page.getByRole('textbox', { name: 'Task request' })
const text = () => field().inputValue()
const said = () => page.locator('output').innerText()

async function expectAccessible() {
  expect(await accessibilityFaults(page, { except: ['region'] })).toEqual([])
}

test.each([
  ['lang=en', 'This goal has changed in the meantime'],
  ['lang=zh', '这个目标在此期间有了变化，请再试一次'],
])('every state of the composer is open to everybody: %s', async (query, refusal) => {
  await open(`?still&${query}`)
  await expect.poll(() => page.locator('.conversation-composer').count()).toBe(13)
  await page.getByText(refusal).waitFor()
  await expectAccessible()
})

test('a message is written, sent and stopped by keyboard alone, while the next one is written', async () => {
  await open()
  await field().focus()
  await page.keyboard.press('Enter')
  await page.keyboard.type('Count the slates')
  await page.keyboard.press('Shift+Enter')
  await page.keyboard.type('twice')
  await page.keyboard.press('Enter')
  expect(await text()).toBe('')
  await page.keyboard.press('Enter')
  await page.keyboard.type('Then')
  await page.keyboard.press('Enter')
  expect(await said()).toBe('blocked: empty\nsent: Count the slates\ntwice\nblocked: active_run')
  await page.keyboard.press('Control+.')
  await page.getByRole('button', { name: 'Send', exact: true }).waitFor()
  expect(await text()).toBe('Then')
})

test('a mention becomes a choice, and its name leaves the text so that it can come back', async () => {
  await open()
  await field().focus()
  await page.keyboard.type('Slides please @')
  const menu = page.getByRole('listbox')
  await expect
    .poll(() => menu.getByRole('option').locator('strong').allInnerTexts())
    .toEqual(['Find tasks', 'Goal mode', 'Ledger', 'Presentations', 'Note authoring'])
  await expectAccessible()
  await page.keyboard.press('ArrowUp')
  const marked = await field().getAttribute('aria-activedescendant')
  expect(await page.locator(`[id="${marked}"]`).innerText()).toContain('Note authoring')
  await page.keyboard.type('ppt')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Remove skill Presentations' }).waitFor()
  expect(await text()).toBe('Slides please ')
  await menu.waitFor({ state: 'detached' })
  await page.keyboard.press('Control+z')
  expect(await text()).toContain('@')
  await page.keyboard.press('Control+a')
  await page.keyboard.type('Now @tar')
  await page.keyboard.press('Escape')
  expect(await text()).toBe('Now ')
  await page.keyboard.type('@tar')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Exit goal mode' }).waitFor()
  await page.keyboard.type('finish it')
  expect(await text()).toBe('Now finish it')
})

test('files are pasted and dropped, and the text keeps the caret', async () => {
  await open()
  await field().fill('See ')
  await field().evaluate((element) => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File(['x'], 'quote.pdf', { type: 'application/pdf' }))
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
  await page.getByText('quote.pdf').waitFor()
  const drag = await page.evaluateHandle(() => {
    const data = new DataTransfer()
    data.items.add(new File(['x'], 'plan.txt', { type: 'text/plain' }))
    return data
  })
  const composer = page.locator('.conversation-composer-group')
  for (const [target, event] of [
    [composer, 'dragenter'],
    [field(), 'dragenter'],
    [composer, 'dragleave'],
  ] as const) {
    await target.dispatchEvent(event, { dataTransfer: drag })
  }
  await page.getByText('Drop to add attachments').waitFor()
  await field().dispatchEvent('drop', { dataTransfer: drag })
  await page.getByText('plan.txt').waitFor()
  expect(await page.getByText('Drop to add attachments').count()).toBe(0)
  await page.keyboard.type('both')
  expect(await text()).toBe('See both')
  await page.getByRole('button', { name: 'Clear' }).press('Enter')
  await expect.poll(() => page.getByText('plan.txt').count()).toBe(0)
})

test('how the agent works is chosen by keyboard, and Escape closes one thing at a time', async () => {
  await open()
  await page.getByRole('button', { name: 'More send options' }).press('Enter')
  const full = page.getByRole('radio', { name: 'Full access' })
  await page.getByRole('radio', { name: 'Smart approval' }).focus()
  await page.keyboard.press('ArrowDown')
  await expect.poll(() => full.isChecked()).toBe(true)
  await expectAccessible()
  await page.keyboard.press('Escape')
  await full.waitFor({ state: 'detached' })

  await page.close()
  await open('?landing')
  const permission = page.getByRole('button', { name: 'Permission' })
  await permission.press('Enter')
  await page.getByRole('menuitemradio', { name: 'Request approval' }).press('Enter')
  await expect.poll(() => permission.innerText()).toContain('Request approval')
})

test('the field grows with its text, up to a limit', async () => {
  await open()
  const height = () => field().evaluate((element) => element.clientHeight)
  expect(await height()).toBe(42)
  await field().fill('one\ntwo')
  expect(await height()).toBe(64)
  await field().fill('line\n'.repeat(40))
  expect(await height()).toBe(220)
  await expect
    .poll(() => page.locator('.conversation-composer-group').getAttribute('style'))
    .toContain('--conversation-composer-growth: 1')
})

test('what an input method composes is neither sent nor lost when a question takes the place of the composer', async () => {
  await open()
  await field().fill('Count ')
  const inputMethod = await page.context().newCDPSession(page)
  await inputMethod.send('Input.imeSetComposition', { text: 'かわら', selectionStart: 3, selectionEnd: 3 })
  expect(await text()).toBe('Count かわら')
  await field().dispatchEvent('keydown', { key: 'Enter', isComposing: true })
  expect(await said()).toBe('')
  await page.locator('#ask').dispatchEvent('click')
  await field().waitFor({ state: 'detached' })
  await page.locator('#ask').dispatchEvent('click')
  expect(await text()).toBe('Count かわら')
})

test('without room for drafts the user hears so, and goes on writing', async () => {
  await open('?full')
  await field().focus()
  await page.keyboard.type('Still here')
  await page.getByText('There is no room left to save drafts.').waitFor()
  expect(await text()).toBe('Still here')
})

test('what was written a second before the page engine was killed is there again', async () => {
  await open()
  const address = page.url()
  const profile = await temporaryFolder()
  const start = async () => {
    const options = { executablePath: findEngine()!, chromiumSandbox: process.getuid?.() !== 0 }
    const context = await chromium.launchPersistentContext(profile, options)
    context.setDefaultTimeout(120_000)
    return context
  }
  const killed = await start()
  const [first] = killed.pages()
  await first!.goto(address)
  const written = first!.getByRole('textbox')
  await written.pressSequentially('Never lose a word')
  await first!.evaluate(() => new Promise((resolve) => setTimeout(resolve, 1000)))
  // The disk of a busy machine may need longer for what has been written by then.
  expect(await first!.evaluate(JOURNALED_DRAFTS)).toContain('Never lose a word')
  const devtools = await killed.newCDPSession(first!)
  const hasEnded = new Promise((resolve) => killed.once('close', resolve))
  devtools.send('Browser.crash').catch(() => {})
  await hasEnded

  const later = await start()
  const [second] = later.pages()
  await second!.goto(address)
  await expect.poll(() => second!.getByRole('textbox').inputValue()).toBe('Never lose a word')
  await later.close()
})
