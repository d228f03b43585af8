/*
 * Damages the stored files of a finished conversation in several ways and checks that the
 * application still opens it and names what was lost. One conversation is made for the whole file
 * and its data are copied, so that restore can undo the damage before the next start. Files are
 * changed only while nobody uses them, which is why end waits for the processes and one test signs
 * out first. The moved folder comes last, since used() still names the old place.
 */
import { cp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { describe, expect, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { click, hears, openChat, rowsOf, say, type Window } from '../conversation/chat-window.ts'
import { openWindow, signInByCode, signOut } from '../page/open-window.ts'
import { forAllTests } from './end-of-use.ts'
import { processesOf, temporaryFolder } from './running-application.ts'

const halved = (bytes: Buffer) => bytes.subarray(0, bytes.length / 2)
const emptied = () => Buffer.alloc(0)
/**
 * Pages count from 0 here, so page 1 is bytes 4096 to 8191, and page 0 with the header of the
 * database stays whole. The file must reach to the end of that page. The bytes given are copied,
 * not changed.
 */
const overwritten = (page: number) => (bytes: Buffer) => Buffer.from(bytes).fill(0xee, 4096 * page, 4096 * (page + 1))

/** A folder with a short conversation in it, and its data as they were left. */
const used = forAllTests(async () => {
  await prepareBuild()
  const folder = await temporaryFolder()
  const { user } = await openChat(folder, { turns: () => ['Larch.'] })
  await say(user, 'What for the roof?')
  await hears(user, 'Larch.')
  // The page stores with a delay, and the copy below would otherwise lack its latest state.
  await user.hasStored()
  await end(user, folder)
  const data = path.join(folder, 'data')
  const whole = await temporaryFolder()
  await cp(data, whole, { recursive: true })
  // The name of the device's folder is made at run time, so it is looked up. The path made from it
  // is relative to the data and holds after a move too.
  const [device = ''] = await readdir(path.join(data, 'runtime/agent-runtime-device/devices'))
  return {
    folder,
    device: `runtime/agent-runtime-device/devices/${device}/state/state`,
    // Call it only when no window is open on the folder, as it deletes the data first.
    async restore() {
      await rm(data, { recursive: true })
      await cp(whole, data, { recursive: true })
    },
  }
})

test('whatever a disk damages, the conversations open, and the window says what is missing', async () => {
  const { folder, device, restore } = used()
  // Titles stand in sorted order, because they are compared with a sorted list. In the first case
  // half the ledger is gone, and the question with it, so "[…]" takes its place. In the second the
  // ledger is damaged as well, yet both rows survive and no notice about conversations may appear.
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
    // Otherwise the damage of one start would add to that of the next.
    await restore()
    for (const [file, how] of damages) await damage(path.join(folder, 'data', file), how)
    const again = await openWindow(folder)
    // Each attempt notes the title of the notice on show and clicks it away, so that the next can
    // appear. A set, as one notice may be met twice.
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
    // The conversation can be opened only after signing in again.
    if (titles.includes('Your sign-in was damaged')) await signInByCode(again)
    await click(again, 'What for the roof?')
    await vi.waitFor(async () => expect(await rowsOf(again)).toEqual(rows))
    await end(again, folder)
  }
})

describe('data and files that were moved', () => {
  const moved = forAllTests(async () => {
    const { folder, restore } = used()
    await restore()
    const place = path.join(await temporaryFolder(), 'moved')
    // From here on the folder and restore() of used() point to a place that is gone.
    await rename(folder, place)
    return { place, user: await openWindow(place) }
  })

  test('work from their new place', async () => {
    const { place, user } = moved()
    await click(user, 'What for the roof?')
    await vi.waitFor(async () => expect(await rowsOf(user)).toEqual(['What for the roof?', 'Larch.']))
    const workspace = await user.call<{ path: string }>('quillstead_workspace_default', {})
    // The default workspace lies beside the data and has to be found at the new path, not at one
    // stored before the move.
    expect(workspace.path).toBe(path.join(place, 'default'))
    await say(user, 'And the walls?')
    // Two questions and two answers. The next test builds on these four rows.
    await vi.waitFor(async () => expect(await rowsOf(user)).toHaveLength(4))
  })

  test('lose only the words on a bad page that shows in use, which is dealt with at once', async () => {
    const { place, user } = moved()
    // Nobody has the file open then.
    await signOut(user)
    const file = path.join(place, 'data', used().device, 'ledger.db')
    const database = new DatabaseSync(file, { readOnly: true })
    const { page } = database.prepare("SELECT rootpage AS page FROM sqlite_schema WHERE name = 'content'").get()!
    database.close()
    // SQLite counts pages from 1 and overwritten counts from 0: root page 5 would be bytes 16384
    // to 20479.
    await damage(file, overwritten(Number(page) - 1))

    await signInByCode(user)
    await click(user, 'What for the roof?')
    await user.sees('Some conversations were damaged')
    await user.press('Continue')
    // What the agent has said also stands in the frames by which it came.
    await vi.waitFor(async () => expect(await rowsOf(user)).toEqual(['[…]', 'Larch.', '[…]', 'Larch.']))
    await say(user, 'And now?')
    // Skips the four earlier rows. What is said after the repair has to be kept whole.
    await vi.waitFor(async () => expect((await rowsOf(user)).slice(4)).toEqual(['And now?', 'Larch.']))
    await end(user, place)
  })
})

async function damage(file: string, how: (bytes: Buffer) => Buffer): Promise<void> {
  await writeFile(file, how(await readFile(file)))
}

/**
 * The processes may outlast quit for a moment, and whoever calls this goes on to copy, delete or
 * replace their files.
 */
async function end(user: Window, folder: string): Promise<void> {
  await user.quit()
  await vi.waitFor(() => expect(processesOf(folder)).toEqual([]))
}
