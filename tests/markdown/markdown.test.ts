/*
 * The tests drive a real browser page through Playwright and check what it draws, asks for and
 * reports. They reach the page by its global `window.markdown`: `show` writes the props there and
 * waits for the drawing, and `takeEvents` empties the list of what was reported meanwhile. The
 * helpers all act on the variable `page`, so a test that wants a page of its own must assign it
 * before calling them. Before each test the variable goes back to the shared page, which is then
 * shown empty.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { accessibilityFaults } from '../kit-gallery/accessibility-faults.ts'
import { showNext, startGallery, type Gallery } from '../kit-gallery/open-gallery.ts'
import { ATTACKS } from './attacks.ts'
import type { MarkdownPageControls } from './page-controls.ts'

type Props = MarkdownPageControls['props']

let gallery: Gallery
let page: Page
/** Most tests share its document. Who changes its size, or looks at what it asks for, opens a page of its own. */
let usualPage: Page

beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
  usualPage = await gallery.open('?empty')
})
// `page` must be set back before `begin`, which acts on it: after a test with a page of its own it
// still names a closed one.
beforeEach(async () => {
  page = usualPage
  await begin('?empty')
})
// Closes only a page that the test opened for itself. The shared one has to outlive the test,
// since the next `beforeEach` shows its content in it.
afterEach(async () => {
  if (page !== usualPage) await page.close()
})
afterAll(() => gallery.close())

/**
 * Reduced motion is asked for unless the caller passes null, which ends that emulation, as several
 * editor tests do. It is set before the content is shown, so the content finds it from its first
 * frame on.
 */
async function begin(query: string, reducedMotion: 'reduce' | null = 'reduce') {
  await page.emulateMedia({ reducedMotion })
  await showNext(page, query)
}

// Each round has a page of its own, because the listeners below stay on it. Of the three words
// only the middle one leads to `showInert`; the other two replace `props.content`, and "edited"
// does so on a page that was opened with the editor.
test.each(['read', 'read as a stranger’s', 'edited'])('attacks do nothing when they are %s', async (how) => {
  page = await gallery.open(how === 'edited' ? '?editor&empty' : '?empty', { reducedMotion: 'reduce' })
  if (how === 'edited') await page.locator('.ProseMirror').waitFor()
  const { origin } = new URL(page.url())
  const happened: string[] = []
  // With a listener for dialogs Playwright no longer closes them itself, and an open dialog would
  // hold up the page and so every later `evaluate`.
  page.on('dialog', (dialog) => void dialog.dismiss().then(() => happened.push('a dialog')))
  page.on('request', (request) => {
    // Counts only http and https addresses of another origin. What the page loads from its own
    // server passes, and so do `data:` and `blob:` addresses.
    if (/^https?:/.test(request.url()) && new URL(request.url()).origin !== origin) happened.push(request.url())
  })
  page.on('framenavigated', (frame) => happened.push(`went to ${frame.url()}`))
  page.context().on('page', () => happened.push('a window'))

  // All texts go through the same page in turn, and neither `happened` nor a global `hacked` is
  // reset between them. Something that takes effect late would therefore be reported under the
  // name of a later text.
  for (const [name, text] of Object.entries(ATTACKS)) {
    await page.evaluate(
      ([content, inert]) => {
        if (inert) window.markdown.showInert(content)
        else window.markdown.props.content = content
      },
      [text, how !== 'read' && how !== 'edited'] as const,
    )
    await settled()
    // Nobody presses here by hand, so every visible part gets a mouseover and then a click. They
    // bubble, to reach handlers further up, and can be cancelled, so that a handler may stop a
    // link from being followed.
    const outcome = await page.evaluate(async () => {
      for (const part of document.querySelectorAll('#app :is(a, code, img, span, p, svg *)')) {
        if (!part.checkVisibility()) continue
        for (const type of ['mouseover', 'click']) {
          part.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true }))
        }
      }
      // Gives handlers that act a little later the time to leave a trace before the outcome is
      // read.
      await new Promise((resolve) => setTimeout(resolve, 30))
      // `in` finds the global whatever was assigned to it. `splice` empties the record, so the
      // events of one text aren't held against the next. An opened address is forgiven if the user
      // can read it on the page; a local path comes as an object, whose string form isn't the
      // path, and so it counts as opened.
      return {
        hacked: 'hacked' in window,
        isWhole: document.querySelector('#app .markdown-page') !== null,
        // Addresses that the user can read may open.
        opened: window.markdown.events
          .splice(0)
          .filter(([name, target]) => name.startsWith('open') && !document.body.textContent.includes(String(target))),
      }
    })
    expect({ ...outcome, happened }, name).toEqual({ hacked: false, isWhole: true, opened: [], happened: [] })
  }
})

/**
 * One target of each kind. The table below shows how they are read: `docs/My%20plan.md` is opened
 * as `docs/My plan.md`, and the `:3` behind `/tmp/a.ts` is not part of the path that is reported.
 */
const content =
  '[web](https://a.example) [file](docs/My%20plan.md) `/tmp/a.ts:3` https://b.example [part](#x) [other](mailto:a@b.example)'

// A row holds the end of the test's name, the props, and for each visible text the event that a
// press on it must cause. An empty array means that nothing may happen. The workspace goes along
// with the relative path only; the absolute one does without.
test.each<[string, Props, Record<string, unknown[]>]>([
  [
    'by the caller, who gave no actions',
    {},
    {
      web: ['open-external-url', 'https://a.example'],
      file: ['open-local-path', { path: 'docs/My plan.md', workspaceRoot: '/work' }],
      '/tmp/a.ts:3': ['open-local-path', { path: '/tmp/a.ts' }],
      'https://b.example': ['open-external-url', 'https://b.example'],
    },
  ],
  [
    'by the system',
    { platformActions: {} as never },
    {
      web: ['openExternalUrl', 'https://a.example'],
      file: ['openLocalPathInSystem', 'docs/My plan.md', { workspaceRoot: '/work' }],
      '/tmp/a.ts:3': ['openLocalPathInSystem', '/tmp/a.ts', undefined],
    },
  ],
  [
    'in the file manager and the caller’s browser',
    {
      platformActions: {} as never,
      localPathOpenMode: 'reveal',
      externalUrlOpenMode: 'custom',
    },
    {
      web: ['open-external-url', 'https://a.example'],
      file: ['revealLocalFileInManager', 'docs/My plan.md', { workspaceRoot: '/work' }],
    },
  ],
  [
    'not at all, if they are files and the surface is for reading',
    { interactive: false },
    {
      web: ['open-external-url', 'https://a.example'],
      file: [],
      '/tmp/a.ts:3': [],
    },
  ],
])('links open %s', async (_how, props, expected) => {
  await show({ content, workspaceRoot: '/work', ...props })
  // `part` and `other` join every row with an empty array: a link within the page and a mail
  // address are reported in none of the modes.
  for (const [text, event] of Object.entries({ ...expected, part: [], other: [] })) {
    for (const button of ['left', 'middle', 'right'] as const) {
      await page.getByText(text, { exact: true }).click({ button })
      // The left and the middle button must cause the event of the row, the right one nothing. For
      // `file: []` all three expect an empty list.
      const opened = event.length > 0 && button !== 'right' ? [event] : []
      await expect.poll(() => takeEvents(), { message: text }).toEqual(opened)
    }
  }
  // After all presses the page is still at its own address and no second tab has come, so the
  // links were reported and not followed by the browser.
  expect(new URL(page.url()).pathname).toBe('/')
  expect(page.context().pages()).toHaveLength(1)
})

test('inline code that opens something answers the keyboard', async () => {
  await show({ content: '`/tmp/a.ts` and `a + b`' })
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  expect(await takeEvents()).toEqual([['open-local-path', { path: '/tmp/a.ts' }]])
  // Only the path can be reached with Tab. `a + b` opens nothing and must not become a stop for
  // the keyboard.
  expect(await page.locator('code[tabindex]').count()).toBe(1)
})

test('paths begin in the first workspace that the surface got, and in none without one', async () => {
  const text = '[plan](docs/plan.md) and ./notes.md'
  await show({ content: text })
  await page.getByText('plan', { exact: true }).click()
  expect(await takeEvents()).toEqual([])
  expect(await page.locator('[data-local-path]').count()).toBe(0)

  await show({ workspaceRoot: '/first' })
  // The text changes together with the root, so that there is something new to draw under
  // `/second`. The path must still be resolved in `/first`.
  await show({ workspaceRoot: '/second', content: `${text} again` })
  await page.getByText('./notes.md').click()
  expect(await takeEvents()).toEqual([['open-local-path', { path: './notes.md', workspaceRoot: '/first' }]])
})

test('what can’t be opened is told to the user', async () => {
  await show({ content: '[web](https://a.example)', platformActions: {} as never })
  // Has to come after `show`, which puts its own recorders in place of the actions and would
  // overwrite this one. The function is made inside the page, since functions can't be passed to
  // `evaluate`.
  await page.evaluate(() => {
    window.markdown.props.platformActions!.openExternalUrl = () => Promise.reject(new Error('No browser here'))
  })
  await page.getByText('web').click()
  await page.getByText('No browser here').waitFor()
})

// Each row adds a piece to the text and names the links that must exist after it. `/tmp/ab.md` is
// complete after the third piece but becomes a link only with the fourth, whose space shows that
// no more letters follow. The web address likewise waits for the blank line.
test('a target that is written in pieces becomes one link, once it is whole', async () => {
  await show({ streaming: true })
  for (const [piece, links] of [
    ['**Saved** to /tmp/a', []],
    ['b.', []],
    ['md', []],
    [' and https://a.', ['/tmp/ab.md']],
    ['ex', ['/tmp/ab.md']],
    ['ample/b', ['/tmp/ab.md']],
    ['\n\n- `x`', ['/tmp/ab.md', 'https://a.example/b']],
  ] as const) {
    await page.evaluate((text) => void (window.markdown.props.content += text), piece)
    await settled()
    expect(await page.locator('.md-content a').allTextContents(), piece).toEqual(links)
  }
  // With streaming over, the end of the text ends the address too, so it is a link without
  // anything behind it.
  await show({ streaming: false, content: 'See https://a.example' })
  expect(await page.locator('.md-content a').allTextContents()).toEqual(['https://a.example'])
})

// While only `- [x]` has come, the brackets may be drawn as plain letters. Once `done` follows
// they are a mark, and the item's text must hold nothing of them any more.
test('the mark of a task takes the place of the letters that it came as', async () => {
  await show({ streaming: true, content: '- [x]' })
  await show({ content: '- [x] done' })
  expect(await page.locator('.md-content li').textContent()).toBe('done')
})

test('code is shown whatever its language is called', async () => {
  // Some of these resemble names that every plain object inherits. A lookup such as
  // `table[language]` would find something under `__proto__` though nobody put it there.
  const languages = ['table', 'd2', 'Constructor', '__proto__']
  await show({ content: languages.map((language) => `~~~${language}\n${language}\n~~~\n`).join('') })
  expect(await page.locator('.quillstead-code code').allTextContents()).toEqual(languages)
})

test('nobody can see where a long text is cut: formulas count on, and headings keep their distance', async () => {
  page = await gallery.open('?empty', { reducedMotion: 'reduce' })
  const formula = '$$\\begin{equation}x\\end{equation}$$\n\n'
  await page.setViewportSize({ width: 1440, height: 8000 })
  // The section comes three times, each with two headings, two numbered formulas and a paragraph
  // of 5,000 characters. That makes six formulas, and the text is expected to be drawn in three
  // parts.
  await show({ content: `## a\n\n${formula}## b\n\n${formula}${'word '.repeat(1000)}\n\n`.repeat(3) })
  await expect.poll(() => page.locator('.eqn-num').count()).toBe(6)
  await settled()
  expect(await page.locator('.md-content > *').count()).toBe(3)
  // Each number stands once to be seen and once to be read aloud.
  expect((await generatedTexts()).join('')).toBe('(1)(1)(2)(2)(3)(3)(4)(4)(5)(5)(6)(6)')

  const distances = await page.locator('.node-slot').evaluateAll((blocks) =>
    blocks.flatMap((block, index) => {
      // The first block has none above it, so `above` is undefined and its heading yields an empty
      // array, which `flatMap` drops. Of six headings five distances remain, some across a cut and
      // some within a part, and all must equal the first.
      const above = blocks[index - 1]?.getBoundingClientRect().bottom
      return above && block.querySelector('h2') ? Math.round(block.getBoundingClientRect().top - above) : []
    }),
  )
  expect(distances).toEqual(Array(5).fill(distances[0]))
})

test('a footnote shows the name by which the text refers to it', async () => {
  await show({ content: 'Slate[^7] or tiles[^price]\n\n[^7]: Grey\n[^price]: Lower' })
  // The names are written by the styles and are missing from `textContent`, hence the snapshot.
  // The footnotes must show `7` and `price`, not their positions 1 and 2.
  expect(await generatedTexts()).toEqual(expect.arrayContaining(['7', 'price']))
})

test('what is copied of a text has no buttons in it', async () => {
  await show({ content: 'Before\n\n```js\nlet roof\n```' })
  await page.locator('pre').waitFor()
  const copied = await page.evaluate(() => {
    getSelection()!.selectAllChildren(document.querySelector('.md-content')!)
    return getSelection()!.toString()
  })
  // Splitting at runs of line breaks leaves open how many blank lines are copied. Any label of a
  // button would show up as a further entry.
  expect(copied.trim().split(/\n+/)).toEqual(['Before', 'let roof'])
})

test('what the user has selected stays selected while the text goes on', async () => {
  await show({ streaming: true, content: 'First words of' })
  await page.locator('.md-content p').selectText()
  // A selection hangs on the nodes of the document. It survives only if the paragraph that grows
  // keeps its nodes and isn't replaced by a new one.
  await show({ content: 'First words of a paragraph.\n\nAnd another.' })
  expect(await page.evaluate(() => String(getSelection()))).toContain('First words of')
})

test('links are in the language of the user, and open in the way that is chosen last', async () => {
  await show({ content: 'See https://a.example and /tmp/a.md' })
  const link = page.locator('.external-url-link')
  expect(await link.getAttribute('title')).toBe('Open in browser')
  await page.evaluate(() => window.markdown.setLanguage('zh-CN'))
  // Also waits for the drawing, so the checks below see the new language and the new way of
  // opening together.
  await show({ externalUrlOpenMode: 'custom' })
  expect(await link.getAttribute('title')).toBe('在内置浏览器中打开')
  expect(await link.getAttribute('target')).toBeNull()
  expect(await page.locator('.md-content a').evaluateAll((links) => links.map((a) => a.dataset['linkLabel']))).toEqual([
    '浏览器',
    '文件夹',
  ])
})

test('a link that names another place than its own says where it leads', async () => {
  const text = '[https://bank.example]'
  // Both links show the same address. The first leads to another host and gets that host as its
  // label; the second differs only in its path, which needs no label.
  await show({ content: `${text}(https://evil.example/login) ${text}(https://bank.example/login)` })
  const labels = await page.locator('.md-content a').evaluateAll((links) => links.map((a) => a.dataset['linkLabel']))
  expect(labels).toEqual(['evil.example', undefined])
})

test('the label behind a link never begins a line without it', async () => {
  page = await gallery.open('?empty', { reducedMotion: 'reduce' })
  await show({ content: 'See https://slate.example and then /Users/mara/quotes.xlsx for more.' })
  // Tries widths from 260 to 512 pixels in steps of 9, so that the lines break at many different
  // places around both links.
  for (let width = 260; width < 520; width += 9) {
    await page.setViewportSize({ width, height: 400 })
    const isTogether = await page.locator('.md-content a').evaluateAll((links) =>
      links.map((link) => {
        // An inline element has one rectangle for each line that it covers, and the last one is
        // where it ends. If the label slipped to a new line, the link's last rectangle would begin
        // at or below the bottom of the last line of its text.
        const [whole, text] = [link, link.firstElementChild!].map((part) => [...part.getClientRects()].at(-1)!)
        return whole!.top < text!.bottom
      }),
    )
    expect(isTogether, `${width} px`).toEqual([true, true])
  }
})

test('a picture that isn’t there gives its place to its description', async () => {
  await show({ content: '![A chart](chart.png) ![](plans/roof.png) ![Gone](data:image/png;base64,AAAA)' })
  const pictures = page.locator('.md-content img')
  // Answers false for an image as long as it has a `src`, so the poll waits until all three have
  // given theirs up. The second has no description of its own and falls back on the name of its
  // file: `plans/roof.png` gives `roof.png`.
  const described = () =>
    pictures.evaluateAll((images) => images.map((image) => !image.hasAttribute('src') && image.getAttribute('alt')))
  await expect.poll(described).toEqual(['A chart', 'roof.png', 'Gone'])
})

test.each(['read', 'edited'])(
  'a picture of the web is %s only after its site was allowed, by one press',
  async (how) => {
    page = await gallery.open(how === 'edited' ? '?editor&empty' : '?empty', { reducedMotion: 'reduce' })
    const asked: string[] = []
    // Answers the requests for these pictures itself, with an empty drawing, and notes each
    // address. The test thus needs no network, and `asked` shows when something would have been
    // loaded.
    await page.context().route(/evil|roof/, (route) => {
      asked.push(route.request().url())
      return route.fulfill({ contentType: 'image/svg+xml', body: '<svg xmlns="http://www.w3.org/2000/svg"/>' })
    })
    const first = '![Slate](https://roofs.example/slate.svg)'
    const content = `# Roofs\n\n${first}\n\nAnd ![](https://roofs.example/tile.svg) or ![c](https://key-sk-98765.evil.example/c.svg)`
    await page.evaluate((text) => (window.markdown.props.content = text), content)
    const held = page.locator('.web-picture')
    await expect.poll(() => held.count()).toBe(3)
    expect(await held.first().innerText()).toContain('Not loaded from roofs.example')
    expect(await accessibilityFaults(page)).toEqual([])
    expect(asked).toEqual([])

    await held.first().getByRole('button', { name: 'Load pictures' }).click()
    // The press was on the first picture, but the permission is for its site, so the second one
    // loads as well. Sorted, since the two requests may come in either order.
    await expect
      .poll(() => asked.toSorted())
      .toEqual(['slate', 'tile'].map((name) => `https://roofs.example/${name}.svg`))
    expect(await held.allInnerTexts()).toEqual([expect.stringContaining('key-sk-98765.evil.example')])
    expect(await page.getByRole('img', { name: 'Slate' }).count()).toBe(1)
    // Allowing a site changes what is drawn only; the text that would be saved must stay as it
    // was, character for character.
    if (how === 'edited') expect(await page.evaluate(() => window.markdown.editor!.getContent())).toBe(content)
  },
)

test('a press on an image tells which, and still follows the link around it', async () => {
  const source = 'data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA='
  await show({ content: `[![Roof](${source} "Slate")](https://a.example) ![Local](chart.png)` })
  // Sends the click straight to the element, without the waiting for visibility and for a free
  // spot that `click()` does.
  await page.getByAltText('Roof').dispatchEvent('click')
  await page.getByAltText('Local').dispatchEvent('click')
  // The image reports before the link around it does. The second image has neither title nor link,
  // so its event carries no `title` and nothing follows it.
  expect(await takeEvents()).toEqual([
    ['image-click', { src: source, alt: 'Roof', title: 'Slate' }],
    ['open-external-url', 'https://a.example'],
    ['image-click', { src: 'chart.png', alt: 'Local' }],
  ])
})

test('every change that is drawn is reported with its times', async () => {
  await page.evaluate(() => {
    const note = ({ target, detail }: CustomEventInit & Event) =>
      void window.markdown.events.push(['commit', (target as Element).className.split(' ', 1)[0], detail])
    // Listens in the capture phase, which an event passes on its way down to its target even if it
    // doesn't bubble.
    document.querySelector('main')!.addEventListener('quillstead:renderer-commit', note as never, true)
  })
  await show({ diagnosticId: 'message-1', content: '# a\n\nb\n\n- c' })
  const commits = (await takeEvents(['commit'])) as [string, string, Record<string, number>][]
  // Earlier changes may have been reported too; the last one belongs to the whole text. Its 11
  // characters are 3 for the heading, 2 line breaks, 1 for the paragraph, 2 line breaks and 3 for
  // the list, which makes three blocks.
  const [, surface, record] = commits.at(-1)!
  expect(surface).toBe('quillstead-markdown-surface')
  expect(record).toMatchObject({ sourceSequence: 2, streaming: false, contentLength: 11, stableBlockCount: 3 })
  // With 0 digits the two sides may differ by less than half a millisecond, which leaves room for
  // rounding.
  expect(record['totalLatencyMs']).toBeCloseTo(record['queueDelayMs']! + record['renderMs']!, 0)
})

test.each(['lang=en', 'lang=zh'])('a text is open to everybody: %s', async (query) => {
  await begin(`?${query}`)
  // The diagram is drawn some time after the text, and the check should cover it as well.
  await page.locator('.quillstead-diagram__picture svg').waitFor()
  expect(
    await accessibilityFaults(page, {
      part: '.md-content',
      // The button that resets the zoom of a diagram shows the zoom.
      except: ['label-content-name-mismatch'],
    }),
  ).toEqual([])
})

test('however narrow the text is, the name of a diagram stays one word', async () => {
  await page.evaluate(() => (window.markdown.props.content = '```mermaid\nflowchart LR\nA-->B\n```'))
  await page.locator('.quillstead-diagram__picture svg').waitFor()
  const heights = await page.locator('.quillstead-diagram').evaluate((diagram: HTMLElement) =>
    Array.from({ length: 30 }, (_, step) => {
      // Reading `offsetHeight` right after the width makes the browser lay the diagram out again,
      // so each of the 30 heights belongs to its own width, from 200 to 490 pixels. A name broken
      // into two lines would be higher than the limit below.
      diagram.style.width = `${200 + 10 * step}px`
      return diagram.querySelector<HTMLElement>('.quillstead-code__language')!.offsetHeight
    }),
  )
  expect(Math.max(...heights)).toBeLessThan(24)
})

test('the letters of a diagram can be read in a narrow panel, unless somebody makes them smaller', async () => {
  await page.evaluate(
    () => (window.markdown.props.content = '```mermaid\nflowchart LR\nA[First]-->B[Second]-->C[Third]-->D[Last]\n```'),
  )
  await page.locator('.quillstead-diagram__picture svg').waitFor()
  await page.locator('.quillstead-diagram').evaluate((diagram: HTMLElement) => (diagram.style.width = '240px'))
  // The drawn width divided by the width of the `viewBox` is the scale of the picture. A diagram
  // shown at half its size gives 14 × 0.5 = 7.
  const letters = () =>
    page.locator('.quillstead-diagram__picture svg').evaluate((picture: SVGSVGElement) => {
      return (14 * picture.getBoundingClientRect().width) / picture.viewBox.baseVal.width
    })
  expect(await letters()).toBeCloseTo(11, 0)
  await page.getByRole('button', { name: 'Make the diagram larger' }).click()
  expect(await letters()).toBeGreaterThan(13)
  for (let press = 0; press < 2; press++) await page.getByRole('button', { name: 'Make the diagram smaller' }).click()
  expect(await letters()).toBeLessThan(9)
})

test('at night, too, one can read who speaks in a diagram', async () => {
  await begin('?empty&theme=night')
  await page.evaluate(() => (window.markdown.props.content = '```mermaid\nsequenceDiagram\nAnn->>Bea: Hello\n```'))
  const name = page.locator('.quillstead-diagram__picture text.actor').first()
  const [letters, ground] = await name.evaluate((text) =>
    [text, text.previousElementSibling!].map((element) => {
      // Painting one pixel turns a colour of any notation into plain numbers from 0 to 255. The
      // green one stands for the lightness here. With 220 for the letters and 40 for the shape
      // before them the difference is 180, which is enough.
      const context = new OffscreenCanvas(1, 1).getContext('2d')!
      context.fillStyle = getComputedStyle(element).fill
      context.fillRect(0, 0, 1, 1)
      return context.getImageData(0, 0, 1, 1).data[1]!
    }),
  )
  expect(letters! - ground!).toBeGreaterThan(120)
})

test('an exported diagram is a picture to programs that know nothing of the page', async () => {
  await begin('?theme=night')
  await page.locator('.quillstead-diagram__picture svg').waitFor()
  // Begins to wait before the press, without `await`, since a download that starts at once would
  // otherwise be missed.
  const download = page.waitForEvent('download')
  await page.getByRole('button', { name: 'Export SVG' }).click()
  const picture = await readFile(await (await download).path(), 'utf8')
  expect(picture).toContain('Read quotes')
  // Variables and classes get their meaning from the styles of the page, and not every program
  // knows the newer colour functions.
  expect(picture).not.toMatch(/var\(|oklch|light-dark|class=/)
  // As pictures they are XML, and nothing of the page reaches them.
  const colours = await page.evaluate(async (source) => {
    const image = new Image()
    image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(source)}`
    await image.decode()
    const { width, height } = image
    const drawing = Object.assign(document.createElement('canvas'), { width, height }).getContext('2d')!
    drawing.drawImage(image, 0, 0)
    const { data } = drawing.getImageData(0, 0, width, height)
    // One sum of red, green and blue for each pixel, at four bytes a pixel. Divided by 3 it lies
    // between 0 and 255. The first is the top left corner and must be dark; the highest must be
    // light, or nothing could be read on it.
    const lights = Array.from(
      { length: width * height },
      (_, at) => data[4 * at]! + data[4 * at + 1]! + data[4 * at + 2]!,
    )
    // `reduce` goes through the pixels one by one. Spreading so many values into the arguments of
    // `Math.max` could exceed the engine's limit.
    return [lights[0]! / 3, lights.reduce((highest, light) => Math.max(highest, light), 0) / 3]
  }, picture)
  expect(colours[0]).toBeLessThan(80)
  expect(colours[1]).toBeGreaterThan(200)
})

test('the visual editor reports nothing until the user changes something, and then only that', async () => {
  await begin('?editor&empty', null)
  // Written with stars, uneven blank lines and short table rules, all of which would probably
  // change if the editor wrote the whole text anew.
  const original = '# Roof\n* slate\n* labour\n\n\n| a | b |\n|--|--|\n| c | d |\n\nEnd'
  await show({ content: original })
  await page.locator('.ProseMirror').waitFor()
  await page.locator('.ProseMirror p').last().click()
  // Leaves time for a report that comes after a delay; without it the check below could pass too
  // early.
  await page.waitForTimeout(400)
  expect(await takeEvents()).toEqual([])
  expect(await page.evaluate(() => window.markdown.editor!.getContent())).toBe(original)

  await page.keyboard.press('End')
  await page.keyboard.type('ing', { delay: 50 })
  const told: unknown[] = []
  // `push` returns the new length, which is 0 until something was reported, so the poll goes on
  // until the latest event is the finished word. Everything before `End` must be as it was in the
  // original.
  await expect
    .poll(async () => told.push(...(await takeEvents())) && told.at(-1))
    .toEqual(['change', original.replace('End', 'Ending\n')])
  // Not only after a pause: until then, another text from outside would take the place of what was written.
  expect(told.length).toBeGreaterThan(1)
})

test('the text stands still while somebody clicks into it and selects a word', async () => {
  await begin('?editor&empty', null)
  await show({ content: '# Roof\n\nSlate\n' })
  const word = page.locator('.ProseMirror p')
  await word.waitFor()
  const top = () => page.evaluate(() => document.querySelector('.ProseMirror h1')!.getBoundingClientRect().top)
  await word.click()
  // The drawn caret comes and goes with the selection. Measuring only once it is there, and again
  // once it is gone, makes sure that both states are really compared.
  await page.waitForFunction(() => document.querySelector('.prosemirror-virtual-cursor') !== null)
  const withCaret = await top()
  await word.dblclick()
  await page.waitForFunction(() => document.querySelector('.prosemirror-virtual-cursor') === null)
  expect(await top()).toBe(withCaret)
})

test('whoever writes goes on in the same place when the text changes elsewhere', async () => {
  await begin('?editor&empty', null)
  await show({ content: 'Roof\n\nWalls\n' })
  await page.locator('.ProseMirror p').last().click()
  await moveToEndOfLine()
  // The first paragraph grows by 9 characters while the caret stands behind `Walls`. A caret kept
  // as a mere number would now be 9 characters too early, and ` too` would land in the wrong
  // place.
  await show({ content: 'Roof of slate\n\nWalls\n' })
  await page.keyboard.type(' too')
  const text = () => page.evaluate(() => window.markdown.editor!.getContent())
  await expect.poll(text).toBe('Roof of slate\n\nWalls too\n')
})

test('a task that is begun behind a finished one is still to do', async () => {
  await begin('?editor&empty', null)
  await show({ content: '- [x] roof\n' })
  await page.locator('.ProseMirror li p').click()
  await moveToEndOfLine()
  await page.keyboard.press('Enter')
  await page.keyboard.type('walls')
  const text = () => page.evaluate(() => window.markdown.editor!.getContent())
  // What the outside doesn't know yet would be added to its next text.
  await expect
    .poll(() => page.evaluate(() => [window.markdown.editor!.getContent(), window.markdown.props.content]))
    .toEqual(Array.from({ length: 2 }, () => '- [x] roof\n- [ ] walls\n'))

  // Also when the new one takes the place of what was selected.
  await show({ content: '- [x] roof\n' })
  await page.locator('.ProseMirror li p').click()
  await moveToEndOfLine()
  // Selects from the end of the line back to its start, so that Enter replaces the words of the
  // finished task and doesn't just add a line behind them.
  await page.keyboard.press('Shift+Home')
  await page.keyboard.press('Enter')
  await page.keyboard.type('doors')
  await expect.poll(text).toContain('- [ ] doors\n')
})

test('a text looks the same whether it is read or edited', async () => {
  const texts = ['Heading', 'Paragraph', 'link', 'code', 'bullet', 'deeper', 'done', 'number', 'cell', 'quote', 'key()']
  const content =
    '# Heading\n\nParagraph [link](https://a.example) `code`\n\n- bullet\n  - deeper\n\n- [x] done\n\n1. number\n\n' +
    '| cell |\n|---|\n| a |\n\n> quote\n\n~~~\nkey()\n~~~\n'
  // Answers, for each word, the left edge and the look of the first text node that begins with it.
  // The edge is rounded, so fractions of a pixel don't count as a difference.
  const looks = async () => {
    await settled()
    return page.evaluate((words) => {
      const nodes = document.createTreeWalker(document.querySelector('.md-content')!, NodeFilter.SHOW_TEXT)
      const found: Record<string, unknown> = {}
      while (nodes.nextNode()) {
        const node = nodes.currentNode as Text
        const word = words.find((wanted) => node.data.startsWith(wanted))
        if (!word || word in found) continue
        const range = document.createRange()
        range.selectNode(node)
        const { fontSize, fontWeight, fontFamily, color } = getComputedStyle(node.parentElement!)
        found[word] = [Math.round(range.getBoundingClientRect().left), fontSize, fontWeight, fontFamily, color]
      }
      return found
    }, texts)
  }
  await show({ content })
  const read = await looks()
  // Keys stand in the order in which they were found, so this proves that every word was there, in
  // the order of the text. Without it two empty results would count as equal.
  expect(Object.keys(read)).toEqual(texts)

  await begin('?editor&empty')
  await show({ content })
  // Polled, since the editor may still be building its content when `show` returns.
  await expect.poll(looks).toEqual(read)
})

test.each(['', 'editor'])('an English page has no Chinese word: %s', async (mode) => {
  page = await gallery.open(`?${mode}`, { reducedMotion: 'reduce', viewport: { width: 1000, height: 2400 } })
  await page
    .locator(mode ? '.preview svg' : '.quillstead-diagram__picture svg')
    .first()
    .waitFor()
  await page.locator('.md-content p').first().selectText()
  // Waits for words of the controls, so that the search for Chinese doesn't run before they are
  // drawn. `innerHTML` also holds attributes, such as titles, that aren't visible as text.
  await expect.poll(() => page.locator('#app').innerHTML()).toMatch(mode ? /Copy link/ : /Full screen/)
  expect((await page.locator('#app').innerHTML()).match(/[\u4e00-\u9fff]+/g)).toBeNull()
})

test('an image that is pasted into the visual editor is stored, and keeps its name as description', async () => {
  await begin('?editor&empty', null)
  await page.locator('.ProseMirror').click()
  // The event is made by hand, as the test has no image on a real clipboard. The bytes are no
  // valid picture; the file's type and name are what the test supplies, and `roof.gif` must become
  // the description `roof`.
  await page.evaluate(() => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File(['GIF'], 'roof.gif', { type: 'image/gif' }))
    document.querySelector('.ProseMirror')!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  })
  const written = () => page.evaluate(() => window.markdown.props.content)
  await expect.poll(written).toBe('![roof](https://files.example/roof.gif)\n')
})

/** The editor hears of the caret some time after such a key, but of what is written at once. */
async function moveToEndOfLine() {
  await page.keyboard.press('End')
  // The letter and its removal leave the text as it was, but being written they make the editor
  // take in where the caret is.
  await page.keyboard.type('x')
  await page.keyboard.press('Backspace')
}

/** In place of actions, which can't travel into the page, comes a record of what they were asked. */
async function show(props: Props) {
  await page.evaluate((changes) => {
    const { events } = window.markdown
    const note =
      (name: string) =>
      (...details: unknown[]) =>
        void events.push([name, ...details])
    // Props that `changes` doesn't name keep their value. Any object as `platformActions`, even
    // `{}`, brings the three recorders, which replace it because they are assigned later; without
    // it the last argument is undefined and `Object.assign` passes over it.
    Object.assign(
      window.markdown.props,
      changes,
      changes.platformActions && {
        platformActions: {
          openLocalPathInSystem: note('openLocalPathInSystem'),
          revealLocalFileInManager: note('revealLocalFileInManager'),
          openExternalUrl: note('openExternalUrl'),
        },
      },
    )
  }, props)
  await settled()
}

/** Until the text is drawn, with what is loaded for it. */
async function settled() {
  await page.waitForFunction(
    () => !/Drawing the diagram…|The diagram is being written…/.test(document.body.textContent),
  )
  // The first callback runs before its frame is painted, the second one in the frame after it, so
  // what was changed before has been drawn by then.
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))))
}

/** What the styles write, such as the values of counters, which no script of the page can read. */
async function generatedTexts(): Promise<string[]> {
  const session = await page.context().newCDPSession(page)
  // The snapshot stores each string once, in `strings`, and refers to it by index everywhere else.
  const { documents, strings } = await session.send('DOMSnapshot.captureSnapshot', { computedStyles: [] })
  const { nodes, layout } = documents[0]!
  // Holds the indices of the nodes that are pudo-elements such as `::before`. If the document has
  // none, the set is empty and so is the answer.
  const generated = new Set(nodes.pseudoType?.index)
  // Each entry of the layout names its node and the index of its text. An entry without text has
  // an index that finds no string, and like those of ordinary nodes it ends as an empty array,
  // which `flatMap` drops.
  return layout.text.flatMap((text, index) => (generated.has(layout.nodeIndex[index]!) && strings[text]) || [])
}

/**
 * Empties the whole list, also of events that the filter then leaves out, so those can't be asked
 * for later. Without names everything but `layout-commit` is returned.
 */
async function takeEvents(names?: string[]) {
  const events = await page.evaluate(() => window.markdown.events.splice(0))
  return events.filter(([name]) => (names ? names.includes(name) : name !== 'layout-commit'))
}
