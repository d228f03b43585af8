import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { beforeAll, expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { temporaryFolder } from '../shell/running-application.ts'
import { faultsOf, hears, openChat, reload, say, type Window } from './chat-window.ts'

beforeAll(prepareBuild)

it('a terminal runs in the conversation’s folder, and its output is there again after a reload', async () => {
  const { user } = await openChat(await temporaryFolder())
  const folder = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  await writeFile(path.join(folder.path, 'Roof plan.txt'), 'Slate')
  await say(user, 'Good morning')
  await hears(user, 'Done.')

  await user.press('Open terminal')
  // The second command asks the emulator where the cursor is, which answers as if somebody typed.
  await types(user, 'ls; printf "\\033[6n"; read -t 1 -s -d R; echo "asked-$((40 + 2))"\r')
  await prints(user, 'Roof plan.txt')
  await prints(user, 'asked-42')
  expect(await faultsOf(user)).toEqual([])

  await types(user, 'sleep 2; cat\r')
  await prints(user, 'sleep 2; cat')
  await reload(user)
  await prints(user, 'asked-42')
  await types(user, 'still here\r')
  await prints(user, 'still here')
  expect(await screen(user)).not.toMatch(/\^\[|;\d+R/)
  await user.press('Terminate terminal session')
  await user.sees('New terminal tab')
  await user.quit()
})

/** Types where the terminal that is shown listens. */
async function types({ page }: Window, text: string): Promise<void> {
  await vi.waitFor(async () => {
    const isThere = await page.evaluate(`(() => {
      const input = [...document.querySelectorAll('textarea')]
        .find(({ ariaLabel, parentElement }) => ariaLabel === 'Terminal' && parentElement.checkVisibility())
      input?.focus()
      const data = new DataTransfer()
      data.setData('text/plain', ${JSON.stringify(text)})
      input?.dispatchEvent(new ClipboardEvent('paste', { clipboardData: data, bubbles: true }))
      return Boolean(input)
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
