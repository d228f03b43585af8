import { cp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { click, hears, openChat, rowsOf, say, type Window } from '../conversation/chat-window.ts'
import { openWindow, signInByCode } from '../page/open-window.ts'
import { forAllTests } from './end-of-use.ts'
import { processesOf, temporaryFolder } from './running-application.ts'

const halved = (bytes: Buffer) => bytes.subarray(0, bytes.length / 2)
const emptied = () => Buffer.alloc(0)
const overwritten = (page: number) => (bytes: Buffer) => Buffer.from(bytes).fill(0xee, 4096 * page, 4096 * (page + 1))

/** A folder with a short conversation in it, and its data as they were left. */
const used = forAllTests(async () => {
  await prepareBuild()
  const folder = await temporaryFolder()
  const { user } = await openChat(folder, { turns: () => ['Larch.'] })
  await say(user, 'What for the roof?')
  await hears(user, 'Larch.')
  await user.hasStored()
  await end(user, folder)
  const data = path.join(folder, 'data')
  const whole = await temporaryFolder()
  await cp(data, whole, { recursive: true })
  const [device = ''] = await readdir(path.join(data, 'runtime/agent-runtime-device/devices'))
  return {
    folder,
    device: `runtime/agent-runtime-device/devices/${device}/state/state`,
    async restore() {
      await rm(data, { recursive: true })
      await cp(whole, data, { recursive: true })
    },
    async damage(file: string, damage: (bytes: Buffer) => Buffer) {
      await writeFile(path.join(data, file), damage(await readFile(path.join(data, file))))
    },
  }
})

test('whatever a disk damages, the conversations open, and the window says what is missing', async () => {
  const { folder, device, restore, damage } = used()
  const starts: [damages: [file: string, damage: (bytes: Buffer) => Buffer][], titles: string[], answer: string[]][] = [
    [
      [
        [`${device}/ledger.db`, halved],
        [`${device}/vault.key`, emptied],
        ['quillstead-state.db', emptied],
        ['model-connections.json', emptied],
      ],
      [
        'Some conversations were damaged',
        'Your model connections were damaged',
        'Your settings were damaged',
        'Your stored keys were damaged',
      ],
      ['[…]', 'Larch.'],
    ],
    [
      [
        [`${device}/ledger.db`, overwritten(1)],
        ['quillstead-state.db', overwritten(1)],
        ['cloud/cloud.db', emptied],
      ],
      ['Your settings were damaged', 'Your sign-in was damaged'],
      ['What for the roof?', 'Larch.'],
    ],
  ]
  for (const [damages, titles, rows] of starts) {
    await restore()
    for (const [file, how] of damages) await damage(file, how)
    const again = await openWindow(folder)
    const told = new Set<string>()
    await vi.waitFor(async () => {
      const title = await again.page.evaluate<string | null>(`(() => {
        const notice = document.querySelector('.recovery-notice')
        notice?.querySelector('[data-autofocus]').click()
        return notice?.querySelector('h2').innerText
      })()`)
      if (title) told.add(title)
      expect([...told].toSorted()).toEqual(titles)
    })
    if (titles.includes('Your sign-in was damaged')) await signInByCode(again)
    await click(again, 'What for the roof?')
    await vi.waitFor(async () => expect(await rowsOf(again)).toEqual(rows))
    await end(again, folder)
  }
})

test('damage that shows in use is dealt with at once, and only the words on the bad page are lost', async () => {
  const { folder, device, restore, damage } = used()
  await restore()
  const database = new DatabaseSync(path.join(folder, 'data', device, 'ledger.db'), { readOnly: true })
  const { page } = database.prepare("SELECT rootpage AS page FROM sqlite_schema WHERE name = 'content'").get()!
  database.close()
  await damage(`${device}/ledger.db`, overwritten(Number(page) - 1))

  const again = await openWindow(folder)
  await click(again, 'What for the roof?')
  await again.sees('Some conversations were damaged')
  await again.press('Continue')
  // What the agent has said also stands in the frames by which it came.
  await vi.waitFor(async () => expect(await rowsOf(again)).toEqual(['[…]', 'Larch.']))
  await say(again, 'And now?')
  await hears(again, 'Larch.')
  await end(again, folder)
})

test('data and files that were moved work from their new place', async () => {
  const { folder, restore } = used()
  await restore()
  const moved = path.join(await temporaryFolder(), 'moved')
  await rename(folder, moved)
  const again = await openWindow(moved)
  await click(again, 'What for the roof?')
  await vi.waitFor(async () => expect(await rowsOf(again)).toEqual(['What for the roof?', 'Larch.']))
  const workspace = await again.call<{ path: string }>('quillstead_workspace_default', {})
  expect(workspace.path).toBe(path.join(moved, 'default'))
  await say(again, 'And the walls?')
  await vi.waitFor(async () => expect(await rowsOf(again)).toHaveLength(4))
  await end(again, moved)
})

async function end(user: Window, folder: string): Promise<void> {
  await user.quit()
  await vi.waitFor(() => expect(processesOf(folder)).toEqual([]))
}
