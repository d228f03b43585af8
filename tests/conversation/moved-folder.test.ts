/*
 * Moves the folder of a workspace away while a document from it is on the screen, and then tells
 * the application the new place. The document must give way to a notice after the reload, and come
 * back once the workspace is relocated.
 */
import { rename } from 'node:fs/promises'
import path from 'node:path'
import { call } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { beforeAll, test } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { beginInHouse } from '../shared-projects/shared-windows.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { hears, openChat, reload, say } from './chat-window.ts'

beforeAll(prepareBuild)

test('a file on the screen says that its folder was moved, and is there again once that is found', async () => {
  const folder = await temporaryFolder()
  const { user, model } = await openChat(folder)
  const [house, villa] = ['House', 'Villa'].map((name) => path.join(folder, name)) as [string, string]
  await beginInHouse(user, house, { 'rooms.txt': 'Kitchen' })
  // Two turns: the first calls the tool, the second is what the model says once it has the result.
  model.play([call('write_file', { path: 'report.md', content: '# Report' })], ['See [report](report.md).'])
  await say(user, 'Write a report')
  await hears(user, 'See')
  await user.sees('Document')

  await rename(house, villa)
  await reload(user)
  await user.sees('The folder no longer exists')
  const workspaces = await user.call<WorkspaceRecord[]>('quillstead_workspace_list', {})
  // The record still holds the old path after the move, so that is what finds it.
  const { id: workspaceId } = workspaces.find(({ path: place }) => place === house)!
  await user.call('quillstead_workspace_relocate', { workspaceId, path: villa })
  await user.sees('Document')
  await user.quit()
})
