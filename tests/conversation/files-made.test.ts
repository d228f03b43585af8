/*
 * Lets a scripted model call its tools and then opens what they made beside the conversation:
 * pictures, letters, workbooks, presentations, notes and skills. Turns are queued with
 * `model.play` before the message that starts them; the checks then read the page, the project
 * folder or the requests that reached the model. One test also changes a text and a table in place
 * and compares the files on the disk. Helpers such as `open` and `focus` run a script in the page
 * again and again until the element they need is there.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { deck, textBox, timing } from '@quillstead/office-engine/deck/deck.fixture'
import { openEditableDeck } from '@quillstead/office-engine/writing/editable-deck'
import { withoutLayouts } from '@quillstead/office-engine/writing/foreign-template'
import { call } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { strFromU8, unzipSync } from 'fflate'
import { expect, it, vi } from 'vitest'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import { skillText } from '../market/device-skills.ts'
import { keyboardOf } from '../page/keyboard.ts'
import { beginTask, click, findNewModels, hears, openChatForAll, rowsOf, say, type Window } from './chat-window.ts'
import { coloursOf, widthOf } from './drawn-pictures.ts'

const chat = openChatForAll({ pictures: 'whole' })

const LETTER = `Dear Mr Nordlund,

this is the house, seen from the hill:

![The house](hill.png)
`

/**
 * The headings name the sheets, and each header takes row 1, which puts the amounts into C2 and C3
 * of `Costs`. On the second sheet `B2` is their sum and the cell below builds on it, a formula on
 * a formula.
 */
const COSTS = `# Costs

| Room | Paid on | Amount |
|---|---|---|
| Roof | 2026-01-31 | 1200.50 |
| Hall | 2026-02-14 | 300 |

# Sums

| What | Amount |
|---|---|
| All rooms | =SUM(Costs!C2:C3) |
| With taxes | =B2*1.2 |
`

it('a picture, a letter that shows it and a workbook that calculates open with one click each', async () => {
  const { user, model } = await chat()
  // A width of 0 means that the picture isn't there or hasn't loaded, so waiting for 120 covers
  // both.
  const showsHill = (selector: string) =>
    vi.waitFor(async () => expect(await widthOf(user, selector), selector).toBe(120))
  await findNewModels(user)
  model.play(
    [call('image_generation_tool', { prompt: 'A hill', name: 'hill.png' })],
    [
      call('write_file', { path: 'Letter.docx', content: LETTER }),
      call('write_file', { path: 'Costs.xlsx', content: COSTS }),
    ],
    ['All is there.'],
  )
  await say(user, 'A letter with a picture, and the costs')
  await hears(user, 'All is there.')
  await showsHill('.timeline-entry img[alt="hill.png"]')

  await user.press('hill.png · Preview')
  await showsHill('.conversation-image-preview-panel img')
  await click(user, 'Letter.docx')
  await user.sees('Dear Mr Nordlund,')
  await showsHill('.word-view__page img[alt="The house"]')

  await click(user, 'Costs.xlsx')
  await user.sees('1200.5')
  await click(user, 'Sums')
  // 1200.5 + 300 = 1500.5, and 1500.5 × 1.2 = 1800.6.
  await user.sees('1500.5')
  await user.sees('1800.6')
})

const author = (operation: string, parameters: object = {}) => call('presentation_author', { operation, parameters })
const SLIDES = [
  { layout: 'cover', title: 'Harbour Street: one year on', text: 'For the partners' },
  { layout: 'metrics', title: 'The year paid for the oven', items: ['€ 412 k\nrevenue', '61 %\nof it before eleven'] },
  { layout: 'narrative', title: 'Why mornings carry us', text: '- The station opens at six\n- Offices order by phone' },
]

/** A colour that only this template has. */
const CLAY = 'B4472E'

/** One of ours with the slides and layouts that are needed: all others would be drawn, too. */
async function templateOfFirm(): Promise<Buffer> {
  const deck = openEditableDeck(await readFile(path.join(ROOT, 'resources/presentations/clay.pptx')))
  // Works as a checklist: a page stays if its layout is still on it and crosses it off, so of two
  // pages with the same layout the second goes. Names are compared in lower case, as `SLIDES`
  // writes them.
  const missing = new Set(SLIDES.map(({ layout }) => layout))
  for (const { id, layout = '' } of deck.pages()) if (!missing.delete(layout.toLowerCase())) deck.remove(id)
  // Must follow the removal of pages, since a layout counts as used if a page that is left has it.
  const used = new Set(deck.pages().map(({ layout }) => layout))
  const others = deck.layouts().flatMap(({ layout }) => (used.has(layout) ? [] : [layout]))
  return Buffer.from(withoutLayouts(deck.save(), others))
}

it('the agent makes a presentation in the look of a firm, and later changes one slide of it', async () => {
  const { user, model } = await chat()
  const { path: folder } = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  const decksIn = async () => (await readdir(folder)).filter((name) => name.endsWith('.pptx')).sort()
  const partsOf = async (name: string) => unzipSync(await readFile(path.join(folder, name)))

  await user.fill('Task request', '@pres')
  await user.sees('Create and edit native')
  await keyboardOf(user.page).press('Enter')
  await importTemplate(user, 'Nordlund.pptx', await templateOfFirm())
  await user.press('View Nordlund')
  for (const page of [1, 2, 3]) {
    await user.press(`${page} · Ready`)
    await vi.waitFor(async () => expect(await widthOf(user, `.template-preview__canvas img`)).toBeGreaterThan(500))
  }
  await user.press('Use this template')
  model.play(
    [author('begin', { title: 'One year on', operations: SLIDES.map((page) => ({ page })) })],
    [author('publish')],
    ['Mornings pay for everything.'],
  )
  await say(user, 'Slides for the partners')
  await hears(user, 'Mornings pay for everything.')
  await vi.waitFor(async () => expect(await picturesIn(user)).toEqual([800, 800, 800]))
  await vi.waitFor(async () => expect(await decksIn()).toEqual(['One year on.pptx']))
  await click(user, 'One year on')
  await vi.waitFor(async () => expect(await widthOf(user, '.slide-stage__slide')).toBeGreaterThan(1000))
  await user.press('Play')
  await vi.waitFor(async () => expect(await coloursOf(user, 'canvas')).toBeGreaterThan(1))
  await keyboardOf(user.page).press('Escape')

  // The edit sets the text of page 3 alone, to the old text without its second point.
  model.play(
    [author('open')],
    [author('edit', { operations: [{ action: 'set', page_id: '3', page: { text: '- The station opens at six' } }] })],
    [author('publish')],
    ['It is shorter.'],
  )
  await say(user, 'Make slide 3 shorter')
  await hears(user, 'It is shorter.')
  await vi.waitFor(async () => expect(await decksIn()).toEqual(['One year on (v2).pptx', 'One year on.pptx']))
  // `One year on (v2).pptx` sorts before `One year on.pptx`, as a space comes before a dot.
  const [second, first] = await Promise.all((await decksIn()).map(partsOf))
  expect(strFromU8(second!['ppt/theme/theme1.xml']!)).toContain(CLAY)
  // The names of both decks are joined, so a part that was added or lost is noticed as well as one
  // whose bytes differ.
  const names = Object.keys({ ...first, ...second })
  // Equal bytes give 0, which filters the name out; a lost part is compared with an empty buffer.
  const changed = names.filter((name) => !first![name] || Buffer.compare(first![name], second![name] ?? Buffer.of()))
  expect(changed.sort()).toEqual(['docProps/custom.xml', expect.stringMatching(/^ppt\/slides\/slide\d+\.xml$/)])
})

const CHART = '<svg xmlns="http://www.w3.org/2000/svg" width="300" height="100"><rect width="200" height="80"/></svg>'

it('whatever the agent makes opens with one click, and texts and tables are changed right there', async () => {
  const { user, model } = await chat()
  const keys = keyboardOf(user.page)
  const { path: folder } = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  const holds = (name: string, text: string) =>
    vi.waitFor(async () => expect(await readFile(path.join(folder, name), 'utf8')).toBe(text))
  const title = textBox({ id: 2, x: 100, y: 100, width: 600, height: 100 }, 'Six packets')
  // The title of the first slide enters on a click, so until then the slide is empty. The colours
  // counted in the canvas at the end rely on this.
  const appears = timing([[{ shape: 2, kind: 'entr', preset: 1, start: 'clickEffect' }]])
  const presentation = Buffer.from(deck([{ shapes: title, timing: appears }, { shapes: title }]))
  await mkdir(path.join(folder, 'drafts'))
  await writeFile(path.join(folder, 'drafts/Seeds.pptx'), presentation)
  await writeFile(path.join(folder, 'drafts/My roof.svg'), CHART)
  // `Report.md` is both written and published but must get one card; `costs.svg` gets none, since
  // it appears as a picture. The space in `My roof.svg` is written `%20`, because a bare one isn't
  // allowed in a Markdown link.
  model.play(
    [
      call('write_file', { path: 'costs.svg', content: CHART }),
      call('write_file', { path: 'Report.md', content: '# Report\n\n![Costs](costs.svg)\n\nThe roof comes first.\n' }),
      call('write_file', { path: 'Costs.csv', content: 'Room,Paid\nRoof,640\n' }),
      call('artifact_note_create', { title: 'Colours', content: '# Colours\n\nSlate is grey.' }),
      call('publish_workspace_file', { path: 'drafts/Seeds.pptx' }),
      call('publish_workspace_file', { path: 'Report.md' }),
    ],
    ['All is there. ![Roof](drafts/My%20roof.svg)'],
  )
  await say(user, 'A report, please')
  await hears(user, 'All is there.')
  for (const picture of ['Roof', 'costs.svg']) {
    await vi.waitFor(async () => expect(await widthOf(user, `.timeline-entry img[alt="${picture}"]`)).toBe(300))
  }
  const cards = '[...document.querySelectorAll(".timeline-entry__artifact-card")].map(({ ariaLabel }) => ariaLabel)'
  expect((await user.page.evaluate<string[]>(cards)).sort()).toEqual([
    'Colours',
    'Costs.csv',
    'Report.md',
    'Seeds.pptx',
  ])
  // For the user's own office program.
  await vi.waitFor(async () => expect(await readFile(path.join(folder, 'Seeds.pptx'))).toEqual(presentation))

  // Notes don't lie in the folder.
  await click(user, 'Colours')
  await user.sees('QUILLSTEAD ARTIFACT')
  await user.sees('Slate is grey.')
  await user.press('Close')

  await click(user, 'Report.md')
  await vi.waitFor(async () => expect(await widthOf(user, '.ProseMirror img[alt=Costs]')).toBe(300))
  // The caret goes behind the last paragraph, so the typed words must be added there and leave the
  // rest of the Markdown as it was, the picture's link included.
  await focus(user, '.ProseMirror')
  await keys.type(' Then the hall.')
  await holds('Report.md', '# Report\n\n![Costs](costs.svg)\n\nThe roof comes first. Then the hall.\n')
  // With the heading selected, the message quotes it below the file's name and ends with an empty
  // line for the user to go on.
  await user.page.evaluate(`getSelection().selectAllChildren(document.querySelector('.ProseMirror > h1'))`)
  await user.press('Ask AI to rewrite the selection')
  const message = 'document.querySelector("textarea[aria-label=\\"Task request\\"]").value'
  await vi.waitFor(async () => expect(await user.page.evaluate(message)).toBe('Report.md\n> Report\n\n'))

  await user.press('Files')
  await open(user, 'Costs.csv')
  // Row 1 is the header, so B2 holds 640, and a 5 typed behind it makes 6405.
  await focus(user, 'textarea[aria-label=B2]')
  await keys.type('5')
  await holds('Costs.csv', 'Room,Paid\nRoof,6405\n')

  await user.press('Files')
  await user.press('Conversation files')
  await open(user, 'Colours')
  await user.sees('Slate is grey.')
  await user.press('Files')
  await open(user, 'Seeds')
  await vi.waitFor(async () => expect(await widthOf(user, '.slide-stage__slide')).toBeGreaterThan(1000))
  await user.press('Play')
  // Nothing but the background is drawn while the title waits for its click.
  await vi.waitFor(async () => expect(await coloursOf(user, 'canvas')).toBe(1))
  await user.press('Next animation')
  await vi.waitFor(async () => expect(await coloursOf(user, 'canvas')).toBeGreaterThan(1))
})

it('answers and documents lead to the files that they name, beside the conversation', async () => {
  const { user, model } = await chat()
  const write = (path: string, content: string) => call('write_file', { path, content })

  const report = '# Report\n\nThe numbers are in [the comparison](data/comparison.csv).'
  const { path: folder } = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  await mkdir(path.join(folder, 'data'))
  // As older programs save it.
  await writeFile(path.join(folder, 'data/comparison.csv'), 'roof;Größe\nslate;Müller', 'latin1')
  await writeFile(path.join(folder, 'server.log'), 'The roof leaks.')
  // Links are followed from two places: the answer leads to the log and the report, and the report
  // itself to the table in `data`.
  model.play([write('report.md', report)], ['Written. Read [my report](report.md), or [what was said](server.log).'])
  await say(user, 'Compare the offers')
  await hears(user, 'Written.')
  await click(user, 'what was said')
  await user.sees('The roof leaks.')
  await click(user, 'my report')
  await click(user, 'the comparison')
  // Two columns come out only if the semicolon is taken as the separator, and the header counts as
  // a row.
  await user.sees('2 rows × 2 columns')
  const cell = 'document.querySelector("textarea[aria-label=B2]")?.value'
  // In Latin-1 `ü` is a single byte that isn't valid UTF-8 here, so the name comes out right only
  // if the encoding is recognised.
  await vi.waitFor(async () => expect(await user.page.evaluate(cell)).toBe('Müller'))
  await hears(user, 'Written.')
})

it('what the agent has found opens its file at that line', async () => {
  const { user, model } = await chat()
  const { path: folder } = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  const lines = Array.from({ length: 300 }, (_, index) => (index === 249 ? 'The slate is grey.' : `Line ${index}`))
  await writeFile(path.join(folder, 'long.md'), lines.join('\n\n'))
  model.play([call('search_files', { pattern: 'slate is grey' })], ['It is grey.'])
  await say(user, 'Which colour is the slate?')
  await hears(user, 'It is grey.')
  await click(user, '01')
  await click(user, 'long.md')
  const shown = `document.querySelector('.cm-activeLine')?.textContent`
  await vi.waitFor(async () => expect(await user.page.evaluate(shown)).toBe('The slate is grey.'))
})

it('the agent writes a skill, the user installs it beside the conversation, and the next message asks for it', async () => {
  const { user, model } = await chat()
  const files = [
    { path: 'SKILL.md', content: skillText('quotes') },
    { path: 'scripts/sum.py', content: 'print(1)' },
  ]
  model.play([call('create_skill_package_preview', { files })], ['It is ready.'])
  await say(user, 'Write a skill that compares quotes')
  await hears(user, 'It is ready.')
  expect(JSON.stringify(model.requests.at(-1)?.body)).not.toContain('quotes@1')

  // The tool's result went back to the model in its last request, and the id is picked out of
  // that. `\W+` skips the quotes, colon and backslashes between name and value, as the JSON may be
  // nested as text; a UUID is 36 characters long with its dashes.
  const [, preview_id] = /preview_id\W+([\da-f-]{36})/.exec(JSON.stringify(model.requests.at(-1)?.body)) ?? []
  model.play([call('update_skill_package_preview', { preview_id, files })], ['It is better.'])
  await say(user, 'Make it better')
  await hears(user, 'It is better.')
  await hears(user, 'Files of the skill')
  // The update must take the place of the earlier preview in the conversation, not add a second
  // row.
  expect((await rowsOf(user)).filter((row) => row.includes('Files of the skill'))).toHaveLength(1)

  await click(user, 'Files of the skill')
  await user.sees('Read everything first.')
  await user.sees('Ready to save or install')
  await user.press('Install')
  await user.sees('Installed')

  // The skill was written in the old task. In a new one its text can't come from earlier messages,
  // so finding it in the last request shows that the installed skill was used.
  await beginTask(user)
  const { press } = keyboardOf(user.page)
  await user.fill('Task request', '@quo')
  await user.sees('Knows all about quotes')
  await press('Enter')
  model.play(['Nordlund is the best value.'])
  await say(user, 'Which quote is the best value?')
  await hears(user, 'Nordlund is the best value.')
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('Read everything first.')
})

function open({ page }: Window, name: string): Promise<void> {
  return vi.waitFor(async () => {
    // The click and the answer come from one script, so the row is looked up once. `name` stands
    // unescaped between single quotes and mustn't contain one.
    const isThere = await page.evaluate(`(() => {
      const rows = [...document.querySelectorAll('[data-row-button]')]
      const row = rows.find(({ innerText }) => innerText.startsWith('${name}'))
      row?.click()
      return Boolean(row)
    })()`)
    expect(isThere, name).toBe(true)
  })
}

/** Puts the caret behind the last word there. */
function focus({ page }: Window, selector: string): Promise<void> {
  return vi.waitFor(async () => {
    // An editor may be there but not yet writable; then false is returned and it is tried again. A
    // textarea has a `value` and just gets the focus, while other elements need the selection
    // collapsed to their end.
    const isThere = await page.evaluate(`(() => {
      const field = document.querySelector(${JSON.stringify(selector)})
      if (!field || field.contentEditable === 'false') return false
      field.focus()
      if (field.value === undefined) {
        getSelection().selectAllChildren(field)
        getSelection().collapseToEnd()
      }
      return true
    })()`)
    expect(isThere, selector).toBe(true)
  })
}

/** How wide the pictures of slides in the steps are. */
function picturesIn({ page }: Window): Promise<number[]> {
  return page.evaluate(`[...document.querySelectorAll('.slide-picture img')]
    .map(({ naturalWidth }) => naturalWidth)`)
}

/** Without a display nobody can choose a file, so it is put where the chooser puts it. */
function importTemplate({ page }: Window, name: string, file: Buffer): Promise<void> {
  return vi.waitFor(async () => {
    // The file is built inside the page from base64, since the script is handed over as text. A
    // `DataTransfer` supplies the list that `files` accepts, and the change event is sent by hand
    // because a script's assignment fires none.
    const isThere = await page.evaluate(`(() => {
      const chooser = document.querySelector('.presentation-templates__toolbar input[type=file]')
      if (!chooser) return false
      const chosen = new DataTransfer()
      chosen.items.add(new File([Uint8Array.fromBase64(${JSON.stringify(file.toString('base64'))})], ${JSON.stringify(name)}))
      chooser.files = chosen.files
      chooser.dispatchEvent(new Event('change'))
      return true
    })()`)
    expect(isThere).toBe(true)
  })
}
