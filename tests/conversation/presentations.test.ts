import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { call } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { unzipSync } from 'fflate'
import { beforeAll, expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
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

it('the agent makes a presentation that can be shown at once, and later changes one slide of it', async () => {
  const { user, model } = await openChat(await temporaryFolder())
  const { path: folder } = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  const decksIn = async () => (await readdir(folder)).filter((name) => name.endsWith('.pptx')).sort()
  const partsOf = async (name: string) => unzipSync(await readFile(path.join(folder, name)))

  await user.fill('Task request', '@pres')
  await user.sees('Create and edit native')
  await keyboardOf(user.page).press('Enter')
  await user.sees('Import PPT')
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
  const [second, first] = await Promise.all((await decksIn()).map(partsOf))
  const names = Object.keys({ ...first, ...second })
  const changed = names.filter((name) => !first![name] || Buffer.compare(first![name], second![name] ?? Buffer.of()))
  expect(changed.sort()).toEqual(['docProps/custom.xml', expect.stringMatching(/^ppt\/slides\/slide\d+\.xml$/)])
  await user.quit()
})

/** How wide the pictures of slides in the steps are. */
function picturesIn({ page }: Window): Promise<number[]> {
  return page.evaluate(`[...document.querySelectorAll('.slide-picture img')]
    .map(({ naturalWidth }) => naturalWidth)`)
}
