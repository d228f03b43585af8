import { cp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { beforeAll, expect, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { click, hears, openChat, rowsOf, say, type Window } from '../conversation/chat-window.ts'
import { openWindow, signInByCode } from '../page/open-window.ts'
import { processesOf, temporaryFolder } from './running-application.ts'

beforeAll(prepareBuild)

const halved = (bytes: Buffer) => bytes.subarray(0, bytes.length / 2)
const emptied = () => Buffer.alloc(0)
const overwritten = (page: number) => (bytes: Buffer) => Buffer.from(bytes).fill(0xee, 4096 * page, 4096 * (page + 1))

test('whatever a disk damages, the conversations open, and the window says what is missing', async () => {
  const folder = await temporaryFolder()
  const data = path.join(folder, 'data')
  const { user } = await openChat(folder, { turns: () => ['Larch.'] })
  await say(user, 'What for the roof?')
  await hears(user, 'Larch.')
  await user.hasStored()
  await end(user, folder)
  const whole = await temporaryFolder()
  await cp(data, whole, { recursive: true })
  const [device = ''] = await readdir(path.join(data, 'runtime/agent-runtime-device/devices'))
  const state = `runtime/agent-runtime-device/devices/${device}/state/state`

  const damages: [file: string, damage: (bytes: Buffer) => Buffer, title: string, answer?: string[]][] = [
    [`${state}/ledger.db`, halved, 'Some conversations were damaged', ['[…]', 'Larch.']],
    [`${state}/ledger.db`, overwritten(1), ''],
    [`${state}/vault.key`, emptied, 'Your stored keys were damaged'],
    ['quillstead-state.db', emptied, 'Your settings were damaged'],
    ['quillstead-state.db', overwritten(1), 'Your settings were damaged'],
    ['model-connections.json', emptied, 'Your model connections were damaged'],
    ['cloud/cloud.db', emptied, 'Your sign-in was damaged'],
  ]
  for (const [file, damage, title, rows = ['What for the roof?', 'Larch.']] of damages) {
    await rm(data, { recursive: true })
    await cp(whole, data, { recursive: true })
    await writeFile(path.join(data, file), damage(await readFile(path.join(data, file))))
    const again = await openWindow(folder)
    if (title) {
      await again.sees(title)
      await again.press('Continue')
    }
    if (file === 'cloud/cloud.db') await signInByCode(again)
    await click(again, 'What for the roof?')
    await vi.waitFor(async () => expect(await rowsOf(again), file).toEqual(rows))
    await end(again, folder)
  }
})

test('damage that shows in use is dealt with at once, and only the words on the bad page are lost', async () => {
  const folder = await temporaryFolder()
  const { user } = await openChat(folder, { turns: () => ['Larch.'] })
  await say(user, 'What for the roof?')
  await hears(user, 'Larch.')
  await user.hasStored()
  await end(user, folder)
  const devices = path.join(folder, 'data/runtime/agent-runtime-device/devices')
  const [device = ''] = await readdir(devices)
  const ledger = path.join(devices, device, 'state/state/ledger.db')
  const bytes = await readFile(ledger)
  const database = new DatabaseSync(ledger, { readOnly: true })
  const { page } = database.prepare("SELECT rootpage AS page FROM sqlite_schema WHERE name = 'content'").get()!
  database.close()
  await writeFile(ledger, overwritten(Number(page) - 1)(bytes))

  const again = await openWindow(folder)
  await click(again, 'What for the roof?')
  await again.sees('Some conversations were damaged')
  await again.press('Continue')
  await vi.waitFor(async () => {
    // The device may end while the conversation is being read.
    const retry = `[...document.querySelectorAll('main button')].find(({ innerText }) => innerText === 'Retry')?.click()`
    await again.page.evaluate(`${retry}; undefined`)
    expect(await rowsOf(again)).toEqual(['[…]', '[…]'])
  })
  await say(again, 'And now?')
  await hears(again, 'Larch.')
  await end(again, folder)
})

test('data and files that were moved work from their new place', async () => {
  const folder = await temporaryFolder()
  const { user } = await openChat(folder, { turns: () => ['Larch.'] })
  await say(user, 'What for the roof?')
  await hears(user, 'Larch.')
  await user.hasStored()
  await end(user, folder)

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
