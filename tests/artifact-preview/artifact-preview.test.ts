/*
 * Drives the preview in a browser and checks both what it shows and what reaches the files of the
 * sample disk. All tests share one page: each opens a file by address first, then acts through the
 * page's controls or directly on its disk. Saving happens some time after typing, so results are
 * polled for and not read once. Where nothing may have changed, the file is compared with its text
 * from before.
 */
import path from 'node:path'
import { crc32, deflateSync } from 'node:zlib'
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { accessibilityFaults } from '../kit-gallery/accessibility-faults.ts'
import { showNext, startGallery, type Gallery } from '../kit-gallery/open-gallery.ts'
import { OFFICE_SAMPLES } from './page/office-samples.ts'
import type { SamplePage } from './page/sample-disk.ts'

let gallery: Gallery
let page: Page

beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
  page = await gallery.open('', { reducedMotion: 'reduce' })
})
afterAll(() => gallery.close())

/**
 * Names contain spaces and so are encoded; a further query has to bring its own leading ampersand.
 */
const open = (file: string, query = '') => showNext(page, `?file=${encodeURIComponent(file)}${query}`)

const onDisk = (name: string) => page.evaluate((name) => (window as unknown as SamplePage).disk.read(name), name)
/**
 * Sends the action as source text and calls it with the page's window. It can therefore use
 * nothing from the test around it, and what it needs must pass as an argument that survives JSON.
 * Without an argument the text reads "undefined", which is what the action then gets.
 */
const act = <Argument>(action: (page: SamplePage, argument: Argument) => void, argument?: Argument) =>
  page.evaluate(`(${String(action)})(window, ${JSON.stringify(argument)})`)

/** Writes at the very end of the text. */
async function write(text: string) {
  // A file opens in one of two editors, so whichever is there is taken.
  const editor = page.locator('.cm-content, .ProseMirror').first()
  await editor.waitFor()
  await editor.press('Control+End')
  await page.keyboard.type(text)
}

test('what is written is saved a moment later, in the form that the file had', async () => {
  await open('notes.txt')
  await write('Send it.')
  // The line ends are still CRLF although the words were typed in an editor, so saving has to
  // restore the form that was read.
  await expect.poll(() => onDisk('notes.txt')).toBe('Call Nordlund about the slate.\r\nAsk for the colour.\r\nSend it.')
  await expect.poll(() => page.getByRole('status').last().textContent()).toMatch(/Saved \d{1,2}:\d\d/)

  // The text stays when its file goes.
  await act((sample) => {
    // Removing alone tells the preview nothing; the reload makes it look at the disk, where the
    // file is now missing.
    sample.disk.remove('notes.txt')
    sample.reload()
  })
  await expect.poll(() => page.getByRole('status').last().textContent()).toContain('Not saved')
  expect(await page.locator('.cm-content').textContent()).toContain('Send it.')
})

test('the last words reach their file when another one is opened, and looking changes nothing', async () => {
  await open('letter.md')
  // Kept to prove that going through both editors and back writes nothing, not even the same
  // letter in another Markdown style.
  const before = await onDisk('letter.md')
  await page.getByRole('img', { name: 'Costs by room' }).waitFor()
  await page.getByRole('tab', { name: 'Source' }).click()
  await page.getByRole('tab', { name: 'Preview' }).click()
  await page.locator('.ProseMirror').waitFor()
  expect(await onDisk('letter.md')).toBe(before)

  await write(' and Tom')
  // Follows the typing at once, without waiting for a save, so the pending words have to be
  // written on leaving the file.
  await act((sample) => void sample.show('notes.txt'))
  // The words belong after the last letter and before the final line break, of which exactly one
  // remains.
  await expect.poll(() => onDisk('letter.md')).toBe(`${String(before).trimEnd()} and Tom\n`)
})

test('a text outlasts the page that could not save it', async () => {
  await open('notes.txt')
  await act((sample) => {
    // Lives in the page's memory like the disk itself. The reload below takes away both the
    // failure and the old files, so the words can only come back from the draft, and can then be
    // saved.
    sample.disk.failures.save = new Error('ENOSPC: no space left on device')
  })
  await write('Kept')
  await expect.poll(() => page.getByRole('status').last().textContent()).toContain('Kept as a draft')
  await page.reload()
  await expect.poll(() => page.locator('.cm-content').textContent()).toContain('Kept')
  await expect.poll(() => onDisk('notes.txt')).toContain('Kept')
})

test('of two texts the user chooses, and until then both exist', async () => {
  await open('letter.md')
  await page.locator('.ProseMirror').waitFor()
  // Before the user's text, which a busy machine could let be saved first.
  await act((sample) => sample.disk.write('letter.md', '# The roof\n\nNordlund starts on 20 April.\n'))
  await write(', with the neighbours')
  await page.getByRole('heading', { name: 'This file changed while you were writing' }).waitFor()
  // Neither text has won yet: the disk still holds the other program's, and the user's is in the
  // box on the page.
  expect(await onDisk('letter.md')).toBe('# The roof\n\nNordlund starts on 20 April.\n')
  expect(await faults()).toEqual([])

  // One can go on writing.
  const mine = page.getByRole('textbox', { name: 'Your text' })
  await mine.press('Control+End')
  await page.keyboard.type('PS')
  await page.getByRole('button', { name: 'Save my text' }).click()
  // The s flag lets the dot cross line breaks, as the letter has many lines between its heading
  // and its end.
  await expect.poll(() => onDisk('letter.md')).toMatch(/^# New slate .*, with the neighbours\s*PS/s)
  // And goes on in the text.
  await page.locator('.ProseMirror:focus').waitFor()
  await page.keyboard.type('!')
  await expect.poll(() => onDisk('letter.md')).toMatch(/PS!\s*$/)
})

test('a web page without a file lives, and reaches nothing of the application', async () => {
  await open('seeds.html')
  // The page sits two frames deep, and its script writes the outcome of three attempts into one
  // element.
  const result = page.frameLocator('.html-view').frameLocator('iframe').locator('#result')
  await expect.poll(() => result.textContent()).toBe('SecurityError, SecurityError, SecurityError')
})

test.each(['theme=mist&lang=en', 'theme=night&lang=zh'])(
  'a site fills the panel, and one line says what it lacks: %s',
  async (query) => {
    await open('Summer in the yard.html', `&${query}`)
    await page.frameLocator('.html-view').getByRole('heading', { name: 'Nine' }).waitFor()
    expect(await faults()).toEqual([])
    await act((sample) => void sample.show('Last summer.html'))
    // Leaves out a document marked as former, so that the text is looked for only in the one now
    // open.
    const refused = page.locator('.artifact-document:not(.is-former)').getByText('pictures.example')
    await refused.waitFor()
    const load = page.getByRole('button', { name: /^(Load|加载)$/ })
    expect(await areInView(refused, load)).toEqual([true, true])
    expect(await faults()).toEqual([])
    await act((sample) => void sample.show('Next summer.html'))
    await page.getByRole('button', { name: 'Next summer.html' }).waitFor()
    expect(await faults()).toEqual([])
  },
)

test('a table is filled in by keyboard, and only what has changed changes in its file', async () => {
  await open('Guest list.csv')
  // The header is row 1, so C7 is the empty answer of Greta Lund. Enter then moves down to C8,
  // where Leo Berg's "no" is selected and overwritten.
  await page.getByLabel('C7', { exact: true }).fill('yes')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Control+A')
  await page.keyboard.type('yes, now')
  const before = String(OFFICE_SAMPLES.find(({ name }) => name === 'Guest list.csv')?.content)
  // Everything else must stay byte for byte. The second value contains a comma and so has to be
  // quoted, while the first stays bare.
  const changed = before
    .replace('lund.example,,', 'lund.example,yes,')
    .replace('berg.example,no', 'berg.example,"yes, now"')
  await expect.poll(() => onDisk('Guest list.csv')).toBe(changed)

  await page.getByRole('button', { name: 'Add row' }).click()
  await page.keyboard.type('Tom Hale')
  // Typing starts in the first cell of the new row. The table has five columns, so the four empty
  // ones leave four commas.
  await expect.poll(() => onDisk('Guest list.csv')).toBe(`${changed}Tom Hale,,,,\n`)
})

test('a letter is formatted by the bar of tools, and one way leads back through both of its editors', async () => {
  await open('letter.md')
  const before = await onDisk('letter.md')
  await page.getByRole('heading', { name: 'What changes' }).selectText()
  await page.getByRole('button', { name: 'Heading 2' }).click()
  await page.getByRole('menuitemradio', { name: 'Paragraph' }).click()
  await page.getByRole('button', { name: /Italic/ }).click()
  // One line tells of both steps: the hashes are gone because the heading became a paragraph, and
  // the asterisks are the italics.
  const formatted = String(before).replace('## What changes', '*What changes*')
  await expect.poll(() => onDisk('letter.md')).toBe(formatted)

  await page.getByRole('tab', { name: 'Source' }).click()
  await page.locator('.cm-content').press('Control+Home')
  await page.keyboard.type('Draft\n')
  await expect.poll(() => onDisk('letter.md')).toBe(`Draft\n${formatted}`)
  // Each poll presses undo once more and then reads the text, as the number of steps isn't fixed.
  // The steps have to lead from the source back past the changes made in the other editor, until
  // the heading has its hashes again.
  await expect
    .poll(async () => (await page.keyboard.press('Control+Z'), page.locator('.cm-content').textContent()))
    .toContain('## What')
  await expect.poll(() => onDisk('letter.md')).toBe(before)
})

test('a workbook shows the sheet that is chosen, and a written document its text', async () => {
  await open('Renovation costs.xlsx')
  await page.getByRole('cell', { name: 'Survey before buying' }).waitFor()
  // The arrow key moves from the tab of the first sheet to the next one, so the tabs are tested by
  // keyboard too.
  await page.getByRole('tab', { name: 'Payments' }).press('ArrowRight')
  await page.getByRole('cell', { name: 'Slate' }).waitFor()
  await page.evaluate(() => (window as unknown as SamplePage).show('Permit.docx'))
  await page.getByRole('heading', { name: 'What is enclosed' }).waitFor()
})

/**
 * Matches whatever a document can end up as, including the error and the unsupported view, because
 * the damaged samples have to be accessible as well.
 */
const SHOWN =
  '[role=table], .slide-preview, article, .markdown-view__page, .quillstead-error-state, .ProseMirror, ' +
  '.cm-content, figure img[src], audio, .unsupported-view'
const OTHER_KINDS = ['notes.txt', 'server.log', 'letter.md', 'seeds.md', 'costs.svg', 'tone.wav', 'plan.dwg']

test.each(['lang=en', 'lang=zh'])('documents are open to everybody: %s', async (query) => {
  await open(OFFICE_SAMPLES[0]!.name, `&${query}`)
  const found: string[] = []
  for (const name of [...OFFICE_SAMPLES.map((sample) => sample.name), ...OTHER_KINDS]) {
    await page.evaluate((name) => (window as unknown as SamplePage).show(name), name)
    await page.locator(`.artifact-document:not(.is-former) :is(${SHOWN})`).first().waitFor()
    // Faults are gathered with the file's name and compared once at the end, so one run reports
    // them for all documents.
    found.push(...(await faults()).map((fault) => `${name}: ${fault}`))
  }
  expect(found).toEqual([])
})

test('a picture that nothing could hold is refused, and the window goes on drawing', async () => {
  await open('notes.txt')
  // 1,600 million pixels, which would take 6.4 GB at four bytes each. The file goes over as
  // base64, since bytes wouldn't survive the JSON in act.
  const picture = blankPicture(40_000, 40_000).toString('base64')
  await act((sample, base64) => {
    sample.disk.add({ name: 'huge.png', mimeType: 'image/png', content: Uint8Array.fromBase64(base64!) })
    sample.show('huge.png')
  }, picture)
  await page.getByRole('heading', { name: "The picture can't be shown" }).waitFor()
  await act((sample) => void sample.show('costs.svg'))
  await page.getByRole('img', { name: 'costs.svg' }).waitFor()
})

test.each([
  ['night', 'black', true],
  ['night', 'white', false],
  ['paper', 'black', false],
  ['paper', 'white', true],
])('in the theme %s a picture with %s writing and no ground of its own can be read', async (theme, ink, hasGround) => {
  await open('notes.txt', `&theme=${theme}`)
  // An empty path paints nothing and leaves the picture clear; the other one covers all of its 400
  // by 90 units.
  const write = (ground: string) => `<svg xmlns="http://www.w3.org/2000/svg" width="400" height="90">
    <path d="${ground}" fill="#888"/><text x="9" y="70" font-size="60" fill="${ink}">Costs</text></svg>`
  // The filled picture brings its own ground and gets none in any theme. The clear one gets a
  // ground only where its ink is close to the theme's colour: black at night, white on paper.
  for (const [name, content, isOnGround] of [
    ['clear.svg', write(''), hasGround],
    ['filled.svg', write('M0 0h400v90H0z'), false],
  ] as const) {
    const sample = { name, mimeType: 'image/svg+xml', text: content }
    // The text is encoded only inside the page, for the same reason. The Markdown file shows the
    // picture under its own name, so one locator finds it in both views.
    await act(({ disk, show }, { text, ...file }) => {
      disk.add({ ...file, content: new TextEncoder().encode(text) })
      disk.add({ name: 'Costs.md', mimeType: 'text/markdown', content: `![${file.name}](${file.name})` })
      show(file.name)
    }, sample)
    const grounds = () =>
      page.getByRole('img', { name }).evaluateAll((pictures) => pictures.map((one) => getComputedStyle(one).background))
    // A computed background starts with rgb( when its colour is opaque and with rgba(0, 0, 0, 0)
    // when there is none. The comparison with a list of one also requires that exactly one picture
    // has the name.
    const expected = isOnGround ? expect.stringMatching(/^rgb\(/) : expect.stringMatching(/^rgba\(0, 0, 0, 0\)/)
    await expect.poll(grounds).toEqual([expected])
    await act((sample) => sample.show('Costs.md'))
    await expect.poll(grounds).toEqual([expected])
  }
})

/** Whether all of each can be read, and none lies beyond the panel's edge. */
function areInView(...parts: Locator[]): Promise<boolean[]> {
  return Promise.all(
    parts.map((part) =>
      part.evaluate((element) => {
        const { right } = element.closest('aside')!.getBoundingClientRect()
        // Text that is cut off is wider inside than its box, and a part pushed out of the panel
        // ends to the right of the panel's edge.
        return element.scrollWidth <= element.clientWidth && element.getBoundingClientRect().right <= right
      }),
    ),
  )
}

/** A PNG of a few kilobytes, whatever its size on the screen. */
function blankPicture(width: number, height: number): Buffer {
  // The header of a PNG: width, height, then five single bytes. Only the bit depth is set, to 1;
  // the zeros that remain mean greyscale with the standard compression and filter, and no
  // interlacing.
  const head = Buffer.alloc(13)
  head.writeUInt32BE(width, 0)
  head.writeUInt32BE(height, 4)
  head[8] = 1
  // Each row is one filter byte and an eighth of the width, so the width must be a multiple of 8.
  // For 40,000 by 40,000 that is 5,001 bytes times 40,000 rows, all zero, which deflate shrinks
  // very far.
  const rows = deflateSync(Buffer.alloc((width / 8 + 1) * height))
  const parts = [chunk('IHDR', head), chunk('IDAT', rows), chunk('IEND', Buffer.alloc(0))]
  return Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), ...parts])
}

/**
 * The length in front counts the content alone, while the checksum covers the type as well. An
 * empty chunk such as IEND therefore still takes 12 bytes.
 */
function chunk(type: string, content: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type), content])
  const frame = Buffer.alloc(4)
  frame.writeUInt32BE(content.length)
  const digest = Buffer.alloc(4)
  digest.writeUInt32BE(crc32(body))
  return Buffer.concat([frame, body, digest])
}

const faults = () => accessibilityFaults(page, { except: ['region'] })
