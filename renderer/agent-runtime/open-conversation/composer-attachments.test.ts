/*
 * Tests the composer's two ways to files, the dialog and dropping, against a mocked desktop shell.
 * One mock answers every command, and `sent` lists which ones went out, so the tests can tell
 * whether a selection was stored, released or left alone.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { setInterfaceLocale } from '../../shell/text/i18n.ts'
import { importAttachments, pickAttachments } from './composer-attachments.ts'

const invoke = vi.fn<(command: string, payload?: unknown) => Promise<unknown>>()
vi.stubGlobal('__QUILLSTEAD_DESKTOP__', { invokeResult: invoke })
const sent = () => invoke.mock.calls.map(([command]) => command.replace('local_attachment_', ''))

/**
 * `kept` is the shell's record of a file, `ready` what the composer makes of it: `localUri`
 * becomes `previewUrl`.
 */
function kept(id: string, fileName = 'plan.txt') {
  return { id, fileName, mimeType: 'text/plain', size: 5, localUri: `uri:${id}` }
}
function ready(id: string, name = 'plan.txt') {
  return { id, name, mediaType: 'text/plain', size: 5, previewUrl: `uri:${id}`, status: 'ready' }
}

beforeEach(() => {
  // Commands other than the two named fall through to the last lines, which answer as if bytes
  // were stored. A release gets that answer too, and `cancel` ignores it.
  invoke.mockReset().mockImplementation(async (command, payload) => {
    const items = [{ selectionId: 's', fileName: 'plan.txt', mimeType: 'text/plain', size: 5 }]
    if (command === 'local_attachment_select_files') return { canceled: false, items }
    if (command === 'local_attachment_store_selection') return kept('a')
    const { fileName } = payload as { fileName: string }
    return kept(`of ${fileName}`, fileName)
  })
})

test('keeps a chosen file once, and then lets go of nothing', async () => {
  const [file] = await pickAttachments()
  expect(file!.attachment).toMatchObject({ id: 's', name: 'plan.txt', status: 'uploading' })
  // Both calls share the one promise in `storing`, so the shell is told to store once. Cancelling
  // afterwards sends nothing.
  expect(await Promise.all([file!.prepare(), file!.prepare()])).toEqual([ready('a'), ready('a')])
  await file!.cancel()
  expect(sent()).toEqual(['select_files', 'store_selection'])
})

test('lets go of a file that the user doesn’t want after all, and doesn’t mind when it has gone', async () => {
  const [file] = await pickAttachments()
  // Meets the next command, which is the release. Its failure is logged, and `cancel` still
  // resolves.
  invoke.mockRejectedValueOnce(new Error('Gone'))
  await file!.cancel()
  expect(sent()).toEqual(['select_files', 'release_selection'])
  invoke.mockResolvedValueOnce({ canceled: true, items: [] })
  expect(await pickAttachments()).toEqual([])
})

test('keeps dropped files in their order, all or none', async () => {
  // 'b' before 'a' shows that the results keep the order given and aren't sorted.
  const files = ['b', 'a'].map((name) => new File(['Hello'], name, { type: 'text/plain' }))
  expect(await importAttachments(files)).toEqual([ready('of b', 'b'), ready('of a', 'a')])
  // Only one of the two files fails, and that is enough to reject the whole import.
  invoke.mockRejectedValueOnce(new Error('Full'))
  await expect(importAttachments(files)).rejects.toThrow('Full')
})

test('says in the user’s language why a file can’t be attached', async () => {
  await setInterfaceLocale('en-US')
  // The shell reports this failure in an answer that resolves. Its code, not its message, selects
  // the text for the user.
  const empty = { error: { code: 'ATTACHMENT_EMPTY', message: '附件内容为空，无法保存' } }
  // Stands for a folder: its bytes can't be read, so the import fails before the shell is asked.
  const folder = Object.assign(new File([], 'plans'), { arrayBuffer: () => Promise.reject(new Error('NotFoundError')) })
  await expect(importAttachments([folder])).rejects.toThrow("It couldn't be read. Folders can't be attached.")
  invoke.mockResolvedValueOnce(empty)
  await expect(importAttachments([new File([], 'empty.md')])).rejects.toThrow("Empty files can't be attached")
  invoke.mockResolvedValueOnce(empty)
  await expect(pickAttachments()).rejects.toThrow("Empty files can't be attached")

  const film = { selectionId: 's', fileName: 'film.mp4', mimeType: 'video/mp4', size: 16 * 1024 * 1024 + 1 }
  // `mockClear` forgets earlier calls but keeps the default answers, which the release needs.
  invoke.mockClear().mockResolvedValueOnce({ canceled: false, items: [film] })
  await expect(pickAttachments()).rejects.toThrow("Files above 16 MB can't be attached")
  // Gives the file a size one byte above the limit without filling the memory.
  const dropped = Object.defineProperty(new File([], 'film.mp4'), 'size', { value: film.size })
  await expect(importAttachments([dropped])).rejects.toThrow("Files above 16 MB can't be attached")
  // The chosen film is released, while the dropped one never reaches the shell.
  expect(sent()).toEqual(['select_files', 'release_selection'])
})
