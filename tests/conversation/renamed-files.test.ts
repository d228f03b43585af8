/*
 * Checks that a conversation still finds its files after they were renamed, deleted, or moved
 * along with their folder. In the first test the renames go through the application; in the second
 * the folder is moved behind its back and the workspace is then pointed to the new place. Both
 * reload the window in between, so the links cannot depend on what the page still remembered.
 */
import { rename as move, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { call } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { expect, it, vi } from 'vitest'
import { beginInHouse } from '../shared-projects/shared-windows.ts'
import { widthOf } from './drawn-pictures.ts'
import { click, hears, openChatForAll, reload, say } from './chat-window.ts'

const chat = openChatForAll()

const CHART = '<svg xmlns="http://www.w3.org/2000/svg" width="300" height="100"><rect width="200" height="80"/></svg>'

it('answers go on leading to files that the user has renamed', async () => {
  const { user, model } = await chat()
  const { path: workspaceRoot } = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  const rename = (filePath: string, newName: string) =>
    user.call('workspace_rename_local_file', { filePath, newName, workspaceRoot })
  // The three files differ in how the conversation knows them: report.md is written by the agent
  // and linked, costs.svg is written but not mentioned, and roof.svg is only shown in the answer.
  model.play(
    [
      call('write_file', { path: 'report.md', content: 'The roof comes first.' }),
      call('write_file', { path: 'costs.svg', content: CHART }),
    ],
    ['Read [my report](report.md). ![Roof](roof.svg)'],
  )
  // This file comes from the test, not from a tool call, and must exist before the answer shows
  // it.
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
  // The answer was written with report.md as its target, so this link has to lead to the new name.
  await click(user, 'my report')
  await user.sees('The roof comes first.')
  // The written picture is labelled with its new file name, while the one in the answer keeps the
  // label from its text. A width of 300, as in CHART, means that the image loaded.
  for (const picture of ['All costs.svg', 'Roof']) {
    await vi.waitFor(async () => expect(await widthOf(user, `.timeline-entry img[alt="${picture}"]`)).toBe(300))
  }

  await user.press('Conversation files')
  const listed = `[...document.querySelectorAll('[role=list][aria-label="Conversation files"] [role=listitem]')]
    .map((row) => row.innerText.split('\\n')[0])`
  await vi.waitFor(async () => {
    // My roof.svg is absent, since no tool call of the agent wrote it.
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

  // Moved directly on disk, so the application is not told.
  await move(house, villa)
  await reload(user)
  await user.sees('The folder no longer exists')
  const workspaces = await user.call<WorkspaceRecord[]>('quillstead_workspace_list', {})
  // The record still holds the old path, which is how the workspace is found; its id stays valid
  // for the relocation.
  const { id: workspaceId } = workspaces.find(({ path: place }) => place === house)!
  await user.call('quillstead_workspace_relocate', { workspaceId, path: villa })
  await user.sees('Document')
})
