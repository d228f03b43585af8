/*
 * Types into files that are open beside a conversation and interrupts right afterwards, then reads
 * the folder to see that the text arrived. The interruptions range from opening another file to
 * killing processes, a competing write and a rename. Other tests follow files that were renamed or
 * moved after the agent had named them in an answer. The helper `type` inserts text and runs a
 * second action in one script, which leaves the page no time to save in between; `open` and
 * `shows` wait until a file is reachable and its text is in the editor.
 */
import { execFileSync } from 'node:child_process'
import { readFile, rename as move, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { call } from '@quillstead/test-model-provider/turns'
import type { AgentRuntimeDeviceStatus } from '@quillstead/types/agent-runtime-device'
import type { WorkspaceRecord, WorkspaceTextSaved } from '@quillstead/types/workspace-files'
import { expect, it, vi } from 'vitest'
import { beginInHouse } from '../shared-projects/shared-windows.ts'
import { click, hears, openChatForAll, reload, say, type Window } from './chat-window.ts'
import { widthOf } from './drawn-pictures.ts'

const chat = openChatForAll()

it('keeps every word that is written into a file, whatever happens right after it', async () => {
  const { user, folder: root } = await chat()
  const { path: folder } = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  const write = (name: string, text: string) => writeFile(path.join(folder, name), text)
  // Compares the file on the disk, not the page, character by character with its line ends.
  const holds = (name: string, text: string) =>
    vi.waitFor(async () => expect(await readFile(path.join(folder, name), 'utf8')).toBe(text))
  // The Windows line end has to survive editing, and leaves an empty last line where the typed
  // text goes.
  await write('Roof.txt', 'Slate\r\n')
  await write('Walls.txt', 'Brick')
  await write('Garden.md', 'Roses')
  await say(user, 'Good morning')
  await hears(user, 'Done.')
  await user.press('Files')
  await user.press('Project files')
  await open(user, 'Walls.txt')
  await shows(user, 'Brick')
  await user.press('Files')
  await open(user, 'Roof.txt')
  await shows(user, 'Slate')

  // Another file is opened.
  await type(user, 'and moss', `document.querySelector('.open-file-tabs [role=tab]').click()`)
  // The first tab, `Walls.txt`, was clicked in the same script that typed, so the words for
  // `Roof.txt` could not be saved before its editor was left.
  await shows(user, 'Brick')
  await holds('Roof.txt', 'Slate\r\nand moss')

  // The agent is gone.
  const { process: device } = await user.call<AgentRuntimeDeviceStatus>('agent_runtime_device_status', {})
  // `SIGKILL` leaves the agent's process no chance to finish anything, and what is typed next must
  // be saved all the same.
  process.kill(device.pid!, 'SIGKILL')
  await type(user, ' and lime')
  await holds('Walls.txt', 'Brick and lime')

  // The page is gone.
  await user.sees('Saved')
  // The reload is asked for in the script that types; having waited for `Saved` before makes sure
  // that this text alone is at stake.
  await type(user, ' and straw', 'location.reload()')
  await user.press('Project files')
  await open(user, 'Walls.txt')
  await shows(user, 'Brick and lime and straw')
  await holds('Walls.txt', 'Brick and lime and straw')

  // The process that draws the page is gone, which gets no further turn.
  await user.sees('Saved')
  await type(user, ' and sand')
  process.kill(pageProcessOf(root), 'SIGKILL')
  await user.press('Project files')
  await open(user, 'Walls.txt')
  await holds('Walls.txt', 'Brick and lime and straw and sand')

  // Another window writes the file, in the same turn: a busy machine could let the text be saved before.
  await shows(user, 'Brick and lime and straw and sand')
  await user.sees('Saved')
  const place = { file_path: path.join(folder, 'Walls.txt'), workspace_root: folder }
  const { fileIdentity, contentSha256 } = await user.call<WorkspaceTextSaved>('workspace_read_local_file', place)
  // The identity and hash just read go along as what the writer expects to find. This write must
  // succeed, so that the editor's own text is the one in conflict.
  const save = { ...place, text: 'Concrete', expectedFileIdentity: fileIdentity, expectedContentSha256: contentSha256 }
  const saveElsewhere = `invoke('workspace_write_local_text_file', ${JSON.stringify(save)})`
  await type(user, ' and clay', `window.elsewhere = __QUILLSTEAD_DESKTOP__.${saveElsewhere}`)
  // The answer of the other write was kept on `window`, since the script in `type` hands nothing
  // back.
  expect(await user.page.evaluate('elsewhere')).not.toHaveProperty('error')
  await user.sees('Save my text')

  // The file is gone, and comes back.
  await rm(path.join(folder, 'Walls.txt'))
  await user.sees('Copy my text')
  await write('Walls.txt', 'Glass')
  await user.press('Files')
  await open(user, 'Walls.txt')
  await user.press('Save my text')
  // The user's text replaces both `Concrete` and `Glass`, and contains the clay that was typed
  // just before the conflict.
  await holds('Walls.txt', 'Brick and lime and straw and sand and clay')

  // An image comes into a document, and lies beside it.
  await user.press('Files')
  await open(user, 'Garden.md')
  await pasteImage(user, 'roses.svg')
  const garden = await vi.waitFor(async () => {
    const text = await readFile(path.join(folder, 'Garden.md'), 'utf8')
    // The stored name has something added after `roses-`, so it is read from the document. While
    // the link isn't there, `exec` gives null, the access throws and `vi.waitFor` tries again.
    return /!\[roses\]\((images\/roses-\w+\.svg)\)/.exec(text)![1]!
  })
  expect(await readFile(path.join(folder, garden), 'utf8')).toBe(IMAGE)
})

it('what is being written goes along when the file gets another name', async () => {
  const { user } = await chat()
  const { path: folder } = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  await writeFile(path.join(folder, 'Attic.txt'), 'Slate')
  await say(user, 'Good morning')
  await hears(user, 'Done.')
  await user.press('Files')
  await user.press('Project files')
  await open(user, 'Attic.txt')
  await shows(user, 'Slate')
  await user.press('Files')
  await vi.waitFor(async () => {
    const menu = `[...document.querySelectorAll('[role=listitem]')].find((row) => row.innerText.startsWith('Attic.txt'))
      ?.querySelector('button[aria-label="More actions"]')`
    // `click()` gives undefined, so `??` goes on to ask whether the button exists: true after a
    // click, false while the row is missing.
    expect(await user.page.evaluate(`${menu}?.click() ?? Boolean(${menu})`)).toBe(true)
  })
  await user.press('Rename')
  await user.fill('Name', 'Loft.txt')
  // The form is sent in the script that types, so the words are still unsaved when the file is to
  // get its new name.
  await type(
    user,
    ' and lime',
    `document.querySelector('dialog[open] button[type=submit], [role=dialog] button[type=submit]').click()`,
  )
  await vi.waitFor(async () => expect(await readFile(path.join(folder, 'Loft.txt'), 'utf8')).toBe('Slate and lime'))
  await shows(user, 'Slate and lime')
  await type(user, ' and clay')
  await vi.waitFor(async () => {
    expect(await readFile(path.join(folder, 'Loft.txt'), 'utf8')).toBe('Slate and lime and clay')
  })
})

it('files and changes open beside their conversation, and are there again after a reload', async () => {
  const { user, model } = await chat()
  const folder = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  await writeFile(path.join(folder.path, 'Roof plan.txt'), 'Slate')
  await say(user, 'Good morning')
  await hears(user, 'Done.')

  await user.press('Files')
  await user.press('Project files')
  await user.sees('Roof plan.txt')
  await reload(user)
  await user.press('Project files')
  await user.sees('Roof plan.txt')
  await user.press('Close')
  await vi.waitFor(async () => expect(await user.page.evaluate('location.search')).toBe(''))

  model.play([call('edit_file', { path: 'Roof plan.txt', old_text: 'Slate', new_text: 'Larch' })], ['Changed.'])
  await say(user, 'Rather larch')
  await hears(user, 'Changed.')
  await user.press('Roof plan.txt')
  await vi.waitFor(async () => expect(await changedLines(user)).toEqual(['Slate', 'Larch']))
  await reload(user)
  await vi.waitFor(async () => expect(await changedLines(user)).toEqual(['Slate', 'Larch']))
})

const CHART = '<svg xmlns="http://www.w3.org/2000/svg" width="300" height="100"><rect width="200" height="80"/></svg>'

it('answers go on leading to files that the user has renamed', async () => {
  const { user, model } = await chat()
  const { path: workspaceRoot } = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  // Goes through the application's command, unlike the bare `rm` below, so that the application
  // learns of the new name.
  const rename = (filePath: string, newName: string) =>
    user.call('workspace_rename_local_file', { filePath, newName, workspaceRoot })
  model.play(
    [
      call('write_file', { path: 'report.md', content: 'The roof comes first.' }),
      call('write_file', { path: 'costs.svg', content: CHART }),
    ],
    ['Read [my report](report.md). ![Roof](roof.svg)'],
  )
  // Not made by the agent but shown in its answer, so it must lie there before the answer comes.
  await writeFile(path.join(workspaceRoot, 'roof.svg'), CHART)
  await say(user, 'A report, please')
  await hears(user, 'my report')
  await user.sees('Document')

  await rename('report.md', 'Roof report.md')
  await rename('costs.svg', 'All costs.svg')
  await rename('roof.svg', 'My roof.svg')
  await user.sees('Roof report.md')
  await reload(user)
  await click(user, 'Roof report.md')
  await user.sees('The roof comes first.')
  await user.press('Files')
  // The link was written for `report.md`, a name that the folder no longer has.
  await click(user, 'my report')
  await user.sees('The roof comes first.')
  // The made picture is labelled with its new file name, while the one in the answer keeps the
  // label written there.
  for (const picture of ['All costs.svg', 'Roof']) {
    await vi.waitFor(async () => expect(await widthOf(user, `.timeline-entry img[alt="${picture}"]`)).toBe(300))
  }

  await user.press('Conversation files')
  const listed = `[...document.querySelectorAll('[role=list][aria-label="Conversation files"] [role=listitem]')]
    .map((row) => row.innerText.split('\\n')[0])`
  // `My roof.svg` doesn't belong in the list: the answer shows it, but the agent didn't write it.
  await vi.waitFor(async () => {
    expect((await user.page.evaluate<string[]>(listed)).sort()).toEqual(['All costs.svg', 'Roof report.md'])
  })

  await rm(path.join(workspaceRoot, 'Roof report.md'))
  await user.sees('File deleted')
})

it('a file on the screen says that its folder was moved, and is there again once that is found', async () => {
  const { user, model, folder } = await chat()
  const [house, villa] = ['House', 'Villa'].map((name) => path.join(folder, name)) as [string, string]
  await beginInHouse(user, house, { 'rooms.txt': 'Kitchen' })
  model.play([call('write_file', { path: 'report.md', content: '# Report' })], ['See [report](report.md).'])
  await say(user, 'Write a report')
  await hears(user, 'See')
  await user.sees('Document')

  // Moved behind the application's back, whose record keeps the old path; that is how the record
  // is found below.
  await move(house, villa)
  await reload(user)
  await user.sees('The folder no longer exists')
  const workspaces = await user.call<WorkspaceRecord[]>('quillstead_workspace_list', {})
  const { id: workspaceId } = workspaces.find(({ path: place }) => place === house)!
  await user.call('quillstead_workspace_relocate', { workspaceId, path: villa })
  await user.sees('Document')
})

const IMAGE = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'

/** Waits until the page shows it, from where it was stored. */
async function pasteImage({ page }: Window, name: string): Promise<void> {
  const holds = (fact: string) => vi.waitFor(async () => expect(await page.evaluate(fact)).toBe(true))
  const editor = `document.querySelector('.md-content[contenteditable=true]')`
  await holds(`Boolean(${editor})`)
  // The event bubbles and can be cancelled like a real one, as a listener may sit further up and
  // take over the paste.
  await page.evaluate(`(() => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([${JSON.stringify(IMAGE)}], '${name}', { type: 'image/svg+xml' }))
    ${editor}.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })()`)
  // 9 is the width of `IMAGE`; an image that hasn't loaded has 0.
  await holds(`[...${editor}.querySelectorAll('img')].some((image) => image.naturalWidth === 9)`)
}

function pageProcessOf(folder: string): number {
  // The pid stands first in each line, and `parseInt` stops at the space behind it: `4242 /opt/app
  // --type=renderer` gives 4242. `-ww` keeps long command lines whole, otherwise the folder could
  // be cut off. Without a match the result is NaN.
  const lines = execFileSync('ps', ['-A', '-ww', '-o', 'pid=,args='], { encoding: 'utf8' }).split('\n')
  const ofPage = lines.find((line) => line.includes(`--user-data-dir=${folder}`) && line.includes('--type=renderer'))
  return parseInt(ofPage!, 10)
}

function open({ page }: Window, name: string): Promise<void> {
  return vi.waitFor(async () => {
    // The name is put between single quotes as it is, so it mustn't contain one. It need only
    // begin the row's text.
    const row = `[...document.querySelectorAll('[data-row-button]')].find((row) => row.innerText.startsWith('${name}'))`
    expect(await page.evaluate(`${row}?.click() ?? Boolean(${row})`)).toBe(true)
  })
}

function shows({ page }: Window, text: string): Promise<void> {
  // Trimming hides an empty last line, so a file with `Slate` and a line end counts as `Slate`
  // here.
  const shown = 'document.querySelector(".cm-content[contenteditable=true]")?.innerText.trim()'
  return vi.waitFor(async () => expect(await page.evaluate(shown)).toBe(text))
}

/** Writes at the end of the open file, and does something else at once. */
function type({ page }: Window, text: string, then = ''): Promise<unknown> {
  // `text` is quoted, but `then` is put in as code. `insertText` makes the browser report input as
  // if it were typed, which setting the content wouldn't.
  return page.evaluate(`(() => {
    const editor = document.querySelector('.cm-content')
    editor.focus()
    getSelection().selectAllChildren(editor)
    getSelection().collapseToEnd()
    document.execCommand('insertText', false, ${JSON.stringify(text)})
    ${then}
  })()`)
}

function changedLines({ page }: Window): Promise<string[]> {
  return page.evaluate(`[...document.querySelectorAll('.diff-surface [data-line-kind=removed], .diff-surface [data-line-kind=added]')]
    .map((line) => line.innerText.split(/\\s/).findLast(Boolean))`)
}
