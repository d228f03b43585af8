/*
 * Opens the file list and a view of changes beside a conversation and reloads the page after each
 * to see them come back. The list is closed in between, and the agent's scripted edit then gives
 * the changes to show.
 */
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { call } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { beforeAll, expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { temporaryFolder } from '../shell/running-application.ts'
import { hears, openChat, reload, say, type Window } from './chat-window.ts'

beforeAll(prepareBuild)

it('files and changes open beside their conversation, and are there again after a reload', async () => {
  const { user, model } = await openChat(await temporaryFolder())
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
  // Closing the panel must also empty the query of the page's address.
  await vi.waitFor(async () => expect(await user.page.evaluate('location.search')).toBe(''))

  model.play([call('edit_file', { path: 'Roof plan.txt', old_text: 'Slate', new_text: 'Larch' })], ['Changed.'])
  await say(user, 'Rather larch')
  await hears(user, 'Changed.')
  await user.press('Roof plan.txt')
  await vi.waitFor(async () => expect(await changedLines(user)).toEqual(['Slate', 'Larch']))
  await reload(user)
  await vi.waitFor(async () => expect(await changedLines(user)).toEqual(['Slate', 'Larch']))
  await user.quit()
})

function changedLines({ page }: Window): Promise<string[]> {
  // The last word of a row is taken, so whatever stands before it in the row doesn't matter: a row
  // split into `1`, an empty string and `Slate` gives `Slate`. The backslash is doubled to reach
  // the page as `\s`.
  return page.evaluate(`[...document.querySelectorAll('.diff-surface [data-line-kind=removed], .diff-surface [data-line-kind=added]')]
    .map((line) => line.innerText.split(/\\s/).findLast(Boolean))`)
}
