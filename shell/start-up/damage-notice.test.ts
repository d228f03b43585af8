/*
 * Starts a whole shell over a state database full of garbage and checks that the user hears of it
 * once the page is usable, in the page's language and with the path of the kept file.
 */
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, it } from 'vitest'
import { createShellRoom, eventually } from './shell-room.fixture.ts'

it.each([
  ['zh-CN', '设置数据已损坏'],
  ['fr', 'Your settings were damaged'],
])('keeps a damaged state database and says so in the language of the page: %s', async (lang, title) => {
  const room = await createShellRoom()
  const dataRoot = path.join(room.folder, 'app-data/com.quillstead.client.dev')
  await mkdir(dataRoot, { recursive: true })
  await writeFile(path.join(dataRoot, 'quillstead-state.db'), 'a torn page'.repeat(1000))
  await room.startUp()
  expect(room.host.record.notices).toEqual([])

  const [window] = room.host.windows.all()
  // There are no French texts, so a page in that language is expected to get the English ones.
  window?.page.messages.expose('document', { documentElement: { lang } })
  room.bridge().reportShellInteractive()
  await eventually(() => expect(room.host.record.notices).toHaveLength(1))
  const kept = (await readdir(dataRoot)).find((name) => name.includes('.damaged-'))
  expect(room.host.record.notices).toEqual([
    { title, text: expect.stringContaining(path.join(dataRoot, String(kept))) },
  ])
})
