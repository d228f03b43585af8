/*
 * Follows a presentation through the whole application, from importing a template to a second
 * version with one slide changed. The model's turns are scripted before each message, and the
 * result is checked twice: as pictures on the screen and as files in the workspace folder. The
 * second half needs the deck that the first half published, because it compares the parts of both
 * files.
 */
import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { call } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { strFromU8, unzipSync } from 'fflate'
import { beforeAll, expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import { keyboardOf } from '../page/keyboard.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { click, hears, openChat, say, type Window } from './chat-window.ts'
import { coloursOf, widthOf } from './drawn-pictures.ts'

beforeAll(prepareBuild)

const author = (operation: string, parameters: object = {}) => call('presentation_author', { operation, parameters })
const SLIDES = [
  { layout: 'cover', title: 'Harbour Street: one year on', text: 'For the partners' },
  { layout: 'metrics', title: 'The year paid for the oven', items: ['€ 412 k\nrevenue', '61 %\nof it before eleven'] },
  { layout: 'narrative', title: 'Why mornings carry us', text: '- The station opens at six\n- Offices order by phone' },
]

/** A colour that only this template has. */
const CLAY = 'B4472E'

it('the agent makes a presentation in the look of a firm, and later changes one slide of it', async () => {
  const { user, model } = await openChat(await temporaryFolder())
  const { path: folder } = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  // Sorting makes the order independent of the file system; the comparison of the two versions
  // relies on it.
  const decksIn = async () => (await readdir(folder)).filter((name) => name.endsWith('.pptx')).sort()
  const partsOf = async (name: string) => unzipSync(await readFile(path.join(folder, name)))

  await user.fill('Task request', '@pres')
  // Enter should choose this suggestion, so it has to be on the screen before the key is pressed.
  await user.sees('Create and edit native')
  await keyboardOf(user.page).press('Enter')
  await importTemplate(user, 'Nordlund.pptx', await readFile(path.join(ROOT, 'resources/presentations/clay.pptx')))
  await user.press('View Nordlund')
  for (const page of [1, 2, 3]) {
    await user.press(`${page} · Ready`)
    // An image that has not loaded has no natural width to speak of, so a minimum width shows that
    // this page was really drawn.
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
  await vi.waitFor(async () => expect(await widthOf(user, '.slide-preview img')).toBeGreaterThan(1000))
  await user.press('Play')
  // An empty canvas has a single colour, so more than one means that a slide has been painted.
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
  // "One year on (v2).pptx" sorts before "One year on.pptx", because a space comes before a dot.
  // The newer deck is therefore the first of the two.
  const [second, first] = await Promise.all((await decksIn()).map(partsOf))
  expect(strFromU8(second!['ppt/theme/theme1.xml']!)).toContain(CLAY)
  // Names from both decks are joined, so a part that was added or dropped is noticed as well as
  // one that was altered.
  const names = Object.keys({ ...first, ...second })
  // Buffer.compare gives 0 for equal bytes, which the filter drops. A part missing from the first
  // deck counts as changed, and one missing from the second is compared with an empty buffer.
  const changed = names.filter((name) => !first![name] || Buffer.compare(first![name], second![name] ?? Buffer.of()))
  // One slide and the custom properties may differ, and nothing else: a new theme, layout or
  // second slide would make the list longer.
  expect(changed.sort()).toEqual(['docProps/custom.xml', expect.stringMatching(/^ppt\/slides\/slide\d+\.xml$/)])
  await user.quit()
})

/** How wide the pictures of slides in the steps are. */
function picturesIn({ page }: Window): Promise<number[]> {
  // naturalWidth is 0 until an image has loaded, so the expected widths also prove that all three
  // pictures arrived.
  return page.evaluate(`[...document.querySelectorAll('.slide-picture img')]
    .map(({ naturalWidth }) => naturalWidth)`)
}

/** Without a display nobody can choose a file, so it is put where the chooser puts it. */
function importTemplate({ page }: Window, name: string, file: Buffer): Promise<void> {
  // Repeats until the file input exists. The script returns false before it touches anything, so
  // the file is handed over once, on the try that succeeds.
  return vi.waitFor(async () => {
    // The script travels as text, so the bytes go in as base64 and both strings through
    // JSON.stringify. A DataTransfer supplies the FileList, which has no constructor, and the
    // change event is sent by hand because assigning files fires none.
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
