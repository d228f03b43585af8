import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { beforeAll, expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { temporaryFolder } from '../shell/running-application.ts'
import { hears, openChat, reload, say } from './chat-window.ts'

beforeAll(prepareBuild)

it('the files of a conversation’s folder open beside it, and are there again after a reload', async () => {
  const { user } = await openChat(await temporaryFolder())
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
  await user.quit()
})
