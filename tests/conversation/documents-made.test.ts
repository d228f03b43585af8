/*
 * Drives the running application through a chat window while the model's turns are scripted, and
 * looks at the files that its tool calls leave behind. One test opens a picture, a letter and a
 * workbook from the conversation; the other makes a deck from an imported template, edits it and
 * compares both saved versions part by part. Turns are queued with `model.play` before the message
 * that sets them off. Page and folder change in their own time, so most checks poll with
 * `vi.waitFor`.
 */
import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { openEditableDeck } from '@quillstead/office-engine/writing/editable-deck'
import { call } from '@quillstead/test-model-provider/turns'
import type { ModelProviderRow } from '@quillstead/types/model-connections'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { strFromU8, unzipSync } from 'fflate'
import { expect, it, vi } from 'vitest'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import { keyboardOf } from '../page/keyboard.ts'
import { click, hears, openChatForAll, reload, say, type Window } from './chat-window.ts'
import { coloursOf, widthOf } from './drawn-pictures.ts'

const chat = openChatForAll({ pictures: 'whole' })

const LETTER = `Dear Mr Nordlund,

this is the house, seen from the hill:

![The house](hill.png)
`

/**
 * Each heading becomes a sheet with its table's header in row 1, so Roof is row 2 and Hall row 3,
 * and the formula on the second sheet reaches them as `Costs!C2:C3`.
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
  // The generated picture is 120 pixels wide, and the same width must turn up in the timeline, the
  // preview and the letter. The selector goes along as the message, so a failure tells which place
  // lacked it.
  const showsHill = (selector: string) =>
    vi.waitFor(async () => expect(await widthOf(user, selector), selector).toBe(120))
  await findNewModels(user)
  // Each list is one turn. The letter refers to `hill.png`, so the picture is made a turn earlier
  // than the two files.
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
  // 1200.5 + 300 gives 1500.5, and that times 1.2 gives 1800.6. Neither number is in the written
  // text, so both must have been calculated.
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

/** One of ours with the first slide of each layout that is needed: all others would be drawn, too. */
async function templateOfFirm(): Promise<Buffer> {
  const deck = openEditableDeck(await readFile(path.join(ROOT, 'resources/presentations/clay.pptx')))
  const missing = new Set(SLIDES.map(({ layout }) => layout))
  // `delete` tells whether the layout was still missing: the first page of each needed layout
  // answers true and stays, while a second one of the same layout, or a page without any, answers
  // false and is removed.
  for (const { id, layout = '' } of deck.pages()) if (!missing.delete(layout.toLowerCase())) deck.remove(id)
  return Buffer.from(deck.save())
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

  model.play(
    [author('open')],
    [author('edit', { operations: [{ action: 'set', page_id: '3', page: { text: '- The station opens at six' } }] })],
    [author('publish')],
    ['It is shorter.'],
  )
  await say(user, 'Make slide 3 shorter')
  await hears(user, 'It is shorter.')
  await vi.waitFor(async () => expect(await decksIn()).toEqual(['One year on (v2).pptx', 'One year on.pptx']))
  // A space sorts before a dot, so `(v2)` comes first and the newer deck is taken before the older
  // one.
  const [second, first] = await Promise.all((await decksIn()).map(partsOf))
  expect(strFromU8(second!['ppt/theme/theme1.xml']!)).toContain(CLAY)
  const names = Object.keys({ ...first, ...second })
  // A part counts as changed when the first deck lacks it or when its bytes differ; one that the
  // second deck has lost is compared with an empty buffer. `Buffer.compare` gives 0 for equal
  // bytes, which drops the name.
  const changed = names.filter((name) => !first![name] || Buffer.compare(first![name], second![name] ?? Buffer.of()))
  // Editing one slide may touch that slide and the custom properties, nothing else.
  expect(changed.sort()).toEqual(['docProps/custom.xml', expect.stringMatching(/^ppt\/slides\/slide\d+\.xml$/)])
})

/** The provider has learned to make pictures since Ann has connected it. */
async function findNewModels(user: Window): Promise<void> {
  const { providers } = await user.call<{ providers: ModelProviderRow[] }>('model_connection_list', {})
  const { connection_id } = providers.find(({ connection_revision: revision }) => revision > 0)!
  await user.call('model_connection_validate', { connection_id })
  await reload(user)
  await user.sees('New task')
}

/** How wide the pictures of slides in the steps are. */
function picturesIn({ page }: Window): Promise<number[]> {
  return page.evaluate(`[...document.querySelectorAll('.slide-picture img')]
    .map(({ naturalWidth }) => naturalWidth)`)
}

/** Without a display nobody can choose a file, so it is put where the chooser puts it. */
function importTemplate({ page }: Window, name: string, file: Buffer): Promise<void> {
  // A script can't construct a file list directly, hence the `DataTransfer`, and setting `files`
  // fires no event, hence the `change` by hand. The bytes travel as base64 inside the script's
  // text. Until the toolbar is there the script returns false and is run again.
  return vi.waitFor(async () => {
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
