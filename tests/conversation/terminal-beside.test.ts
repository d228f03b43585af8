/*
 * Follows a single terminal through a command, a page reload, the end of the application and a new
 * window on the same home, and checks that its text is still there each time. `types` feeds the
 * emulator's input field, `screen` reads the drawn rows, and `prints` polls them. Every stage
 * builds on the output of the one before.
 */
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { beforeAll, expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { openWindow } from '../page/open-window.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { click, faultsOf, hears, openChat, reload, say, type Window } from './chat-window.ts'

beforeAll(prepareBuild)

it('a terminal in the conversation’s folder runs on while the application is away', async () => {
  vi.stubEnv('QUILLSTEAD_AGENT_DEVICE_LINGER_MS', '100')
  const home = await temporaryFolder()
  const { user } = await openChat(home)
  const folder = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  await writeFile(path.join(folder.path, 'Roof plan.txt'), 'Slate')
  await say(user, 'Good morning')
  await hears(user, 'Done.')

  await user.press('Open terminal')
  await types(user, 'ls\r')
  await prints(user, 'Roof plan.txt')
  expect(await faultsOf(user)).toEqual([])
  // The device ends with its last terminal, so this one ends by itself.
  // Asks the emulator where the cursor is, which answers as if somebody typed.
  await types(user, String.raw`printf '\033[6n'; read -sd R; echo "asked $((40 + 2))"; exec timeout 60 cat` + '\r')
  await prints(user, 'asked 42')

  await reload(user)
  await prints(user, 'asked 42')
  await types(user, 'still here\r')
  // Once as the terminal's echo, once as `cat`'s copy.
  await prints(user, 'still here\nstill here')
  await user.quit()

  const later = await openWindow(home)
  await click(later, 'Good morning')
  await later.press('Open terminal')
  await prints(later, 'still here\nstill here')
  await types(later, 'and here\r')
  await prints(later, 'and here\nand here')
  // If replaying the old output made the emulator answer the cursor question again, the reply,
  // such as `5;1R`, would be typed into `cat` and show up here.
  expect(await screen(later)).not.toMatch(/\d+R/)
  await later.press('Terminate terminal session')
  await vi.waitFor(async () => expect(await screen(later)).toBe(''))
  await later.quit()
})

/** Types where the terminal that is shown listens. */
async function types({ page }: Window, text: string): Promise<void> {
  // `dispatchEvent` gives true; without the field the result isn't true, and the wait tries again.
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
