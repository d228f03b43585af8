import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { beforeAll, expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { temporaryFolder } from '../shell/running-application.ts'
import { faultsOf, hears, openChat, reload, say, type Window } from './chat-window.ts'

beforeAll(prepareBuild)

it('a terminal in the conversation’s folder runs on while the page is loaded anew', async () => {
  const { user } = await openChat(await temporaryFolder())
  const folder = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  await writeFile(path.join(folder.path, 'Roof plan.txt'), 'Slate')
  await say(user, 'Good morning')
  await hears(user, 'Done.')

  await user.press('Open terminal')
  await types(user, 'ls\r')
  await prints(user, 'Roof plan.txt')
  expect(await faultsOf(user)).toEqual([])
  // Asks the emulator where the cursor is, which answers as if somebody typed.
  await types(user, String.raw`printf '\033[6n'; read -sd R; echo "asked $((40 + 2))"; cat` + '\r')
  await prints(user, 'asked 42')

  await reload(user)
  await prints(user, 'asked 42')
  await types(user, 'still here\r')
  await prints(user, 'still here\nstill here')
  await user.press('Terminate terminal session')
  await vi.waitFor(async () => expect(await screen(user)).toBe(''))
  await user.quit()
})

/** Types where the terminal that is shown listens. */
async function types({ page }: Window, text: string): Promise<void> {
  await vi.waitFor(async () => {
    const isThere = await page.evaluate(`(() => {
      const input = document.querySelector('textarea[aria-label="Terminal"]')
      return input?.dispatchEvent(new InputEvent('input', { data: ${JSON.stringify(text)}, inputType: 'insertText' }))
    })()`)
    expect(isThere).toBe(true)
  })
}

async function prints(user: Window, text: string): Promise<void> {
  await vi.waitFor(async () => expect(await screen(user)).toContain(text))
}

function screen({ page }: Window): Promise<string> {
  return page.evaluate(`[...document.querySelectorAll('.xterm-rows > div')].map((row) => row.textContent).join('\\n')`)
}
