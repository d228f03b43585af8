import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { call } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { beforeAll, expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { temporaryFolder } from '../shell/running-application.ts'
import { faultsOf, hears, openChat, reload, rowsOf, say, type Window } from './chat-window.ts'

beforeAll(prepareBuild)

it('whoever wonders what the agent has done reads it step by step, and its changes in a panel', async () => {
  const { user, model } = await openChat(await temporaryFolder())
  const folder = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  await writeFile(path.join(folder.path, 'Roof plan.txt'), 'Battens\nSlate\nRidge\n')
  const command = String.raw`printf '\033[32m%s 木\n' "$((40 + 2))"`
  model.play(
    [call('search_files', { pattern: 'Slate' })],
    [call('read_file', { path: 'Roof plan.txt' })],
    [call('edit_file', { path: 'Roof plan.txt', old_text: 'Slate', new_text: 'Larch' })],
    [call('run_terminal_command', { command, description: 'Count' })],
    [call('read_file', { path: 'Walls.txt' })],
    ['All done.'],
  )
  await say(user, 'Rather larch')
  await user.press('Allow once')
  await hears(user, 'All done.')

  await user.press('5 tool calls, Completed with errors')
  expect((await textOf(user, '.qs-tool-item')).map((line) => line.split('\n').slice(1).join(' '))).toEqual([
    'Search files Slate · 1 match',
    'Read file Roof plan.txt · L1–3',
    'Edit file Roof plan.txt +1−1',
    `Run command ${command}`,
    'Couldn’t read file Walls.txt',
  ])
  await unfold(user)
  const shown = (await rowsOf(user)).at(-1)!.replaceAll(/\s+/g, ' ')
  for (const part of [
    '2 Slate',
    '1 Battens 2 Slate 3 Ridge',
    '2 -Slate 2 +Larch',
    ' 42 木',
    'There is no such file or folder',
  ])
    expect(shown).toContain(part)

  await user.press('Roof plan.txt')
  await showsChanges(user, '- Slate', '+ Larch')
  expect(await faultsOf(user)).toEqual([])
  await reload(user)
  await showsChanges(user, '- Slate', '+ Larch')
  model.play(['Slate again.'])
  await user.press('Request revert for this change set')
  await hears(user, 'Slate again.')
  expect(JSON.stringify(model.requests.at(-1))).toContain('Affected files: Roof plan.txt')
  await user.quit()
})

function showsChanges(user: Window, ...lines: string[]): Promise<void> {
  const changed = ['added', 'removed'].map((kind) => `.diff-surface [data-line-kind=${kind}] > code`).join()
  return vi.waitFor(async () => expect(await textOf(user, changed)).toEqual(lines))
}

function textOf({ page }: Window, selector: string): Promise<string[]> {
  return page.evaluate(`[...document.querySelectorAll(${JSON.stringify(selector)})].map(({ innerText }) => innerText)`)
}

/** Opens every step, and the steps in those. */
function unfold({ page }: Window): Promise<void> {
  return vi.waitFor(async () => {
    const left = await page.evaluate(`(() => {
      const folded = [...document.querySelectorAll(".conversation-timeline .step-line > button[aria-expanded='false']")]
      folded.forEach((step) => step.click())
      return folded.length
    })()`)
    expect(left).toBe(0)
  })
}
