/*
 * Runs the attachment commands with the real store and picker on a temporary folder, while
 * dialogs, the shell and external programs come from a memory host. The folder holds the files to
 * pick and is also the user data root, so stored copies land in its `attachments` subfolder. Most
 * tests set the dialog's answer with `pick`, select files, and then use the returned selection ids
 * to store or release them.
 */
import { mkdtemp, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { runInNewContext } from 'node:vm'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { guessMime } from '@quillstead/desktop-host-storage/media-types'
import { createMemoryHost } from '../../platform/memory-host/memory-host.ts'
import { createLocalFilePicker } from '../attachments/local-file-picker.ts'
import * as attachments from '../attachments/local-attachment-store.ts'
import { createCommandRegistry } from '../registry/command-registry.ts'
import { registerLocalAttachmentCommands } from './local-attachments.ts'

/**
 * Says that the selection is no longer valid and has to be made again. Used-up and outdated
 * selections share this text.
 */
const EXPIRED = '附件选择已失效，请重新选择'

let folder = ''
/**
 * Reads `folder` when called, so it follows the new folder of each test.
 */
const at = (...names: string[]) => path.join(folder, ...names)

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'attachment-commands-'))
  await writeFile(at('cat.png'), 'cat')
  await writeFile(at('notes.md'), 'notes')
  await writeFile(at('empty.md'), '')
})

afterEach(async () => {
  // Restores the clock here and not in the test, so that a failed test can't leave a false one to
  // the next.
  vi.useRealTimers()
  await rm(folder, { recursive: true })
})

interface Answer {
  canceled: boolean
  items: { selectionId: string; fileName: string }[]
}

/**
 * The platform decides how files are picked: through the host's dialogs by default, through a
 * system script on `darwin`.
 */
function createCommands(platform: NodeJS.Platform = 'linux') {
  const host = createMemoryHost()
  const registry = createCommandRegistry()
  const picker = createLocalFilePicker({
    platform,
    dialogs: host.dialogs,
    getMainWindow: () => null,
    runProgram: host.processes.run,
    screen: host.screen,
    logger: { info: () => {} },
  })
  registerLocalAttachmentCommands(registry, {
    ...attachments,
    ...picker,
    guessMime,
    runtimeEnv: { userDataRoot: folder },
    shell: host.system,
    skillArchiveDownloader: { downloadSkillArchiveToTemp: async (payload) => payload as never },
  })
  // The cast is only for convenience: commands that store, release or open something answer in
  // other shapes.
  const call = async (command: string, payload?: object) => (await registry.dispatch(command, payload)) as Answer
  // The choice stays in force for later dialogs until it is replaced. Before the first call, the
  // dialog counts as canceled.
  return { host, call, pick: (...paths: string[]) => (host.answers.open = () => paths) }
}

test('picked files are shown at once and stored later, and pages never see their paths', async () => {
  const { call, pick } = createCommands()
  pick(at('cat.png'), at('notes.md'))
  const { canceled, items } = await call('local_attachment_select_files')
  expect(canceled).toBe(false)
  // `toEqual` refuses extra fields, so an item that carried its path would fail here. The sizes
  // are the byte lengths of `cat` and `notes`.
  expect(items).toEqual([
    { selectionId: expect.any(String), fileName: 'cat.png', mimeType: 'image/png', size: 3 },
    { selectionId: expect.any(String), fileName: 'notes.md', mimeType: 'text/markdown', size: 5 },
  ])
  const [selectionId, other] = items.map((item) => item.selectionId)
  // The id still matches with blanks around it.
  expect(await call('local_attachment_store_selection', { selectionId: ` ${selectionId} ` })).toMatchObject({
    fileName: 'cat.png',
    size: 3,
  })
  // Storing uses the selection up, so the same id can't be stored twice.
  await expect(call('local_attachment_store_selection', { selectionId })).rejects.toThrow(EXPIRED)
  expect(await call('local_attachment_release_selection', { selection_id: other })).toEqual({ released: true })
  // Releasing again is no error; the answer just says that nothing was left to release.
  expect(await call('local_attachment_release_selection', { selection_id: other })).toEqual({ released: false })
})

test('a selection lasts half an hour, and outlives a store that fails', async () => {
  // Only `Date` is faked. Real timers go on running, so file operations can't get stuck.
  vi.useFakeTimers({ toFake: ['Date'] })
  const { call, pick } = createCommands()
  pick(at('cat.png'), at('notes.md'))
  const { items } = await call('local_attachment_select_files')
  const [cat, notes] = items.map(({ selectionId }) => ({ selectionId }))

  await rm(at('cat.png'))
  // The file is missing at this moment, but the id must survive the failure, as the retry below
  // shows.
  await expect(call('local_attachment_store_selection', cat)).rejects.toThrow('ENOENT')
  await writeFile(at('cat.png'), 'cat')
  // Exactly 1,800,000 ms after the choice the selection still holds; one millisecond more ends it.
  vi.advanceTimersByTime(30 * 60 * 1000)
  expect(await call('local_attachment_store_selection', cat)).toMatchObject({ fileName: 'cat.png' })
  vi.advanceTimersByTime(1)
  await expect(call('local_attachment_store_selection', notes)).rejects.toThrow(EXPIRED)
})

test('one unusable file fails the whole choice', async () => {
  const { call, pick } = createCommands()
  expect(await call('local_attachment_pick_files')).toEqual({ canceled: true, items: [] })
  pick(at('cat.png'), at('empty.md'))
  // The picture comes first and is fine, yet the empty file behind it rejects the whole choice.
  await expect(call('local_attachment_pick_files')).rejects.toThrow('附件内容为空，无法保存')
  pick(at('cat.png'), folder)
  await expect(call('local_attachment_select_files')).rejects.toThrow('附件路径不是文件')
  // Shows that the good file of the failed choice was not left behind in the store.
  expect((await call('local_attachment_list')).items).toEqual([])
  // The reversed order shows that items come back as picked, not sorted by name.
  pick(at('notes.md'), at('cat.png'))
  expect(await call('local_attachment_pick_files')).toMatchObject({
    canceled: false,
    items: [{ fileName: 'notes.md' }, { fileName: 'cat.png' }],
  })
})

test('the folder of the attachments is made before it is opened', async () => {
  const { host, call } = createCommands()
  const root = at('attachments')
  expect(await call('local_attachment_open_root')).toEqual({ path: root })
  // The mask strips the file type from the mode, leaving 0o700: only the owner may enter the
  // folder.
  expect([(await stat(root)).mode & 0o777, host.record.openedPaths]).toEqual([0o700, [root]])
  // The host reports a failed opening as a returned text, which the command has to turn into a
  // rejection.
  host.answers.openPath = () => 'no file manager'
  await expect(call('local_attachment_open_root')).rejects.toThrow('no file manager')
  const bytes = new Uint8Array([1, 2])
  // A plain array of numbers is not taken for bytes. The refusal comes as an `error` field and not
  // as a rejection, and the count below shows that nothing was written for it.
  expect(await call('local_attachment_store_file', { bytes: [1, 2] })).toHaveProperty('error')
  expect(await call('local_attachment_store_file', { bytes, file_name: 'a.bin' })).toMatchObject({ fileName: 'a.bin' })
  expect(await readdir(root)).toHaveLength(1)
})

test('on macOS the chooser of the system prints what was picked', async () => {
  const { host, call } = createCommands('darwin')
  // One entry is a plain path and the other a file URL with its scheme in capitals; both have to
  // end up as file names.
  let chooseFile = (): unknown => [at('cat.png'), `FILE://${at('notes.md')}`]
  // The script is the fourth argument, so the three before it are skipped.
  host.answers.run = async (file, [, , , script = '']) => {
    expect(file).toBe('/usr/bin/osascript')
    const Application = { currentApplication: () => ({ chooseFile: () => chooseFile() }) }
    return { stdout: `${runInNewContext(script, { Application })}\n`, stderr: '' }
  }
  const { items } = await call('local_attachment_select_files')
  expect(items.map(({ fileName }) => fileName)).toEqual(['cat.png', 'notes.md'])

  // Builds a chooser that throws with an error number, since the number and not the message alone
  // separates the two cases below.
  const failWith = (message: string, errorNumber: number) => () => {
    throw Object.assign(new Error(message), { errorNumber })
  }
  // Canceling is an ordinary answer with no items, whereas another error number has to reach the
  // page as a failure.
  chooseFile = failWith('User canceled.', -128)
  expect(await call('local_attachment_select_files')).toEqual({ canceled: true, items: [] })
  chooseFile = failWith('Not allowed.', -1743)
  await expect(call('local_attachment_select_files')).rejects.toThrow('Not allowed.')
})
