/*
 * Opens the sample panels in a browser and checks them as a user would meet them: readable in both
 * languages and themes, kept after a reload, and unharmed by strangers' content. The tests share
 * one page, so each begins by choosing its own panels and window size. Checks that depend on the
 * page's own work poll or wait, and the rest read the page once it has settled.
 */
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import './page-controls.ts'
import { accessibilityFaults } from '../kit-gallery/accessibility-faults.ts'
import { type Gallery, showNext, startGallery } from '../kit-gallery/open-gallery.ts'

let gallery: Gallery
let page: Page

beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
  // Asks for reduced motion, so that positions and looks aren't read in the middle of an
  // animation.
  page = await gallery.open('?panel=image', { reducedMotion: 'reduce' })
})
afterAll(() => gallery.close())

/**
 * The default width leaves room for all ten panels in a row: their widths add up to 5,621, or
 * 5,815 with an open step in the graph.
 */
async function openPanels(query: string, width = 5900) {
  await page.setViewportSize({ width, height: 960 })
  await showNext(page, `?${query}`)
}

/** What comes last. */
const CONTENTS = [
  'article h2',
  'figure img',
  '.computer-surface img',
  '.timeline-entry table',
  '.mission-node-detail table',
  '.xterm-rows:has-text("404")',
  '[role=progressbar]',
  '.read-only-rich-text',
  '.skill-package .markdown-view__page h1',
]

test.each(['theme=mist&lang=en', 'theme=night&lang=zh'])('all panels are open to everybody: %s', async (query) => {
  await openPanels(`state=node&${query}`)
  // Texts and accessibility are read only once each panel has its last content; before that, a
  // panel still loading would pass unseen.
  for (const content of CONTENTS) await page.locator(content).first().waitFor()
  // The terminal is left out because its output has a Chinese path in either language.
  const texts = await page.locator('.panel:not(:has(.xterm))').allInnerTexts()
  // Works in both directions: the Chinese page must have Chinese characters, and the English one
  // none, so a forgotten translation shows up.
  expect(/\p{Script=Han}/u.test(texts.join())).toBe(query.endsWith('zh'))
  expect(await accessibilityFaults(page)).toEqual([])
})

test.each(['empty', 'failed'])('so are panels in the state "%s"', async (state) => {
  await openPanels(`state=${state}&lang=zh`)
  // With ten panels the count must be above eight, so one may lack the element.
  const panels = await page.locator('.panel').count()
  // A terminal without tabs only has a button.
  await expect.poll(() => page.locator('.quillstead-state').count()).toBeGreaterThan(panels - 2)
  expect(await accessibilityFaults(page)).toEqual([])
})

test('what the user has chosen and arranged in a panel is there again after a reload', async () => {
  await openPanels('panel=diff', 1440)
  await page.getByRole('button', { name: 'index.html' }).click()
  const review = page.getByRole('region', { name: 'Unified Diff' })
  const isAtFile = () =>
    page.evaluate(() => {
      const file = document.getElementById(`diff-file-${encodeURIComponent('site/portfolio/lisbon/index.html')}`)!
      const frame = file.parentElement!
      // The last files may be too short to reach the top of the frame, so being scrolled to the
      // end counts as well. One pixel is allowed there for rounding.
      const isAtEnd = frame.scrollTop + frame.clientHeight >= frame.scrollHeight - 1
      return isAtEnd || Math.abs(file.getBoundingClientRect().top - frame.getBoundingClientRect().top) < 2
    })
  await expect.poll(isAtFile).toBe(true)
  await page.reload()
  await expect.poll(() => page.getByRole('button', { name: 'index.html' }).getAttribute('aria-pressed')).toBe('true')
  await expect.poll(isAtFile).toBe(true)
  // Ten lines are added to the captions, one for the languages, one for the title and eight for
  // the photos, and two to the page.
  expect(await review.locator('li[data-line-kind=added]').count()).toBe(12)
  await page.getByRole('button', { name: 'Request revert' }).click()
  const actions = await page.evaluate(() => window.panels.actions)
  const files = ['captions.yml', 'index.html', 'lisbon-08.jpg'].map((name) => `site/portfolio/lisbon/${name}`)
  // The request names all three files, including the picture, which has no lines to show.
  expect(actions).toEqual([{ type: 'diff.revert.request', changeSetId: 'sample', files }])

  // Replaces the first "diff" in the address, which has to be the one in the query.
  await page.goto(page.url().replace('diff', 'mission-graph'))
  const node = page.getByRole('article', { name: 'Plan the day' })
  await node.waitFor()
  const before = (await node.boundingBox())!
  // Drags the card by 30 pixels to the right and 60 down, in several moves as a hand would.
  // Zooming out comes later, so the distance isn't measured at the smaller scale.
  await page.mouse.move(before.x + 20, before.y + 100)
  await page.mouse.down()
  await page.mouse.move(before.x + 50, before.y + 160, { steps: 3 })
  await page.mouse.up()
  await page.getByRole('button', { name: 'Zoom out' }).click()
  await page.getByRole('article', { name: 'Cards and poster' }).getByRole('button').click()
  await page.getByRole('article', { name: 'Cards and poster' }).getByText('Rope Walk 14').waitFor()
  // Taken before the reload as the measure for afterwards. The 88% further down shows that the
  // zoom was kept too.
  const arranged = await places()
  expect(arranged[0]).toContain('translate(72px, 190px)')
  await page.reload()
  await page.getByText('88%').waitFor()
  await expect.poll(() => places()).toEqual(arranged)
  await page.getByRole('button', { name: 'Reset layout' }).click()
  // It leads to the newest task.
  await page.locator('.conversation-mission-node.is-selected', { hasText: 'Ask who comes' }).waitFor()
  expect(await page.getByText('100%').count()).toBe(1)
})

/** Where the steps of the graph lie on its canvas. */
function places(): Promise<string[]> {
  return page
    .locator('.conversation-mission-node')
    .evaluateAll((nodes) => nodes.map((node) => node.getAttribute('style') ?? ''))
}

test('a large picture is shown from a file, and strangers’ texts are only texts', async () => {
  await openPanels('panel=image', 1440)
  const shown = page.getByRole('figure').getByRole('img')
  const asked: string[] = []
  // Answers for the web address without a network and notes each request. That the list is still
  // empty before the button is pressed is the point of the check.
  await page.context().route('https://photos.example/**', (route) => {
    asked.push(route.request().url())
    return route.fulfill({ contentType: 'image/svg+xml', body: '<svg xmlns="http://www.w3.org/2000/svg"/>' })
  })
  // Going back from the first picture leads round to the sixth, the one from the web. The next
  // step back reaches the fifth, whose file doesn't exist.
  await page.getByRole('button', { name: 'Previous image' }).click()
  await page.getByText('Not loaded from photos.example').waitFor()
  expect(asked).toEqual([])
  await page.getByRole('button', { name: 'Load pictures' }).click()
  await expect.poll(() => asked).toContain('https://photos.example/harbour.png')
  await page.getByRole('button', { name: 'Previous image' }).click()
  await page.getByText('There is no such file').waitFor()
  await page.getByRole('option', { name: 'Preview image 4' }).click()
  await expect.poll(() => shown.getAttribute('src')).toContain('data:image/svg+xml;base64,')
  const download = page.waitForEvent('download')
  await page.getByRole('button', { name: 'Download image' }).click()
  // The name is made of the title and the type of the picture, not of the path it was read from.
  expect((await download).suggestedFilename()).toBe('Map.svg')

  await page.goto(page.url().replace('image', 'tool-result'))
  // Compares the whole markup: attributes, link, image and script are gone, while the text of the
  // link stays.
  expect(await page.locator('.read-only-rich-text').innerHTML()).toBe(
    '<p>Fine details, <b>light wear</b> on the hair.</p><ul><li>26.8 g</li><li>39 mm</li></ul>',
  )
})

test('whatever tools answer, their steps can be read, and the page goes on', async () => {
  await openPanels('panel=subagent&state=hostile', 1440)
  // Collects dialogs, such as an alert from a tool's text, together with uncaught errors. The
  // listeners are set before any step is opened.
  const errors: string[] = []
  page.on('dialog', (dialog) => errors.push(dialog.message()))
  page.on('pageerror', ({ message }) => errors.push(message))
  await page.getByText('They harmed nobody.').waitFor()
  const sequences = page.locator('.conversation-tool-sequence__count[aria-expanded=false]')
  // Clicks all in one go, because a group no longer matches the locator once it is open.
  await sequences.evaluateAll((buttons) => buttons.map((button) => (button as HTMLElement).click()))
  const looks = await page.evaluate(lookInside)
  expect(looks.length).toBeGreaterThan(12)
  // Seeing the tag in the visible text proves that it was shown as text.
  expect(looks.map(({ text }) => text).join()).toContain('<script>alert(1)</script>')
  // Whatever can hold the page up does so for much longer.
  expect(Math.max(...looks.map(({ ms }) => ms))).toBeLessThan(5000)
  expect(errors).toEqual([])
})

/** Opens each step and closes it again. Answers what it says, and for how long the page was busy with it. */
async function lookInside(): Promise<{ text: string; ms: number }[]> {
  const looks = []
  // querySelectorAll returns a fixed list, so opening and closing steps doesn't disturb the loop.
  for (const button of document.querySelectorAll<HTMLElement>('.qs-tool-item button[aria-expanded=false]')) {
    await new Promise(requestAnimationFrame)
    const start = performance.now()
    button.click()
    // A timer and then a frame let the step finish its work before the clock is read.
    await new Promise((resolve) => setTimeout(resolve))
    await new Promise(requestAnimationFrame)
    // The text is read before the time, so laying out the step for innerText counts too, and
    // before the second click closes it.
    looks.push({ text: button.closest<HTMLElement>('.qs-tool-item')!.innerText, ms: performance.now() - start })
    button.click()
  }
  return looks
}
