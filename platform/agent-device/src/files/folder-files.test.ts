import { createHash } from 'node:crypto'
import { appendFile, rm, symlink } from 'node:fs/promises'
import path from 'node:path'
import type { FileEntry } from '@quillstead/types/file-reference'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openTestFiles, type TestFiles } from './files.fixture.ts'

let files: TestFiles
beforeEach(async () => void (files = await openTestFiles()))
afterEach(() => files.close())

const PROJECT = { scope: 'project' } as const

async function openText(entry: FileEntry): Promise<string> {
  const { primary } = await files.port.openFile(files.workspace, entry.file_ref)
  return Buffer.from(await files.port.readFileContent(files.workspace, entry.file_ref, primary)).toString()
}

test('a folder is listed as people count, without links and hidden files, from the conversation too', async () => {
  await files.write({ 'file10.txt': '', 'file2.txt': '', 'Notes/a.md': '', '.secret': '', 'odd\nname': '' })
  await symlink('/', path.join(files.folder, 'out'))
  expect(await files.names(files.workspace, PROJECT)).toEqual(['Notes', 'file2.txt', 'file10.txt'])
  const conversation = { conversation_id: files.chat.id }
  const notes = await files.entry(conversation, PROJECT, 'Notes')
  expect(notes).toMatchObject({ is_directory: true, native_workspace_id: files.workspace.workspace_id })
  expect(await files.names(conversation, { ...PROJECT, parent: notes.file_ref })).toEqual(['a.md'])
})

test('a long list is read page by page, as long as nothing of it changes', async () => {
  await files.write(Object.fromEntries(Array.from({ length: 230 }, (_, index) => [`${index}.txt`, ''])))
  expect(await files.names(files.workspace, PROJECT)).toHaveLength(230)
  const { next_cursor: cursor } = await files.port.listFiles(files.workspace, PROJECT)
  await files.write({ 'new.txt': '' })
  const changed = { code: 'file_query_changed' }
  await expect(files.port.listFiles(files.workspace, { ...PROJECT, cursor })).rejects.toMatchObject(changed)
})

test('a search looks into folders, and leaves out what Git ignores', async () => {
  await files.write({ 'a/b/Plan.md': '', 'plan.txt': '', 'out/plan.js': '', '.gitignore': 'out', 'a/other.md': '' })
  expect(await files.names(files.workspace, { ...PROJECT, name_query: 'plan' })).toEqual(['Plan.md', 'plan.txt'])
})

test('a file gives exactly the bytes that were promised, or says that it has changed', async () => {
  const text = 'Grüße 👋'.repeat(100_000)
  await files.write({ 'long.txt': text })
  const entry = await files.entry(files.workspace, PROJECT, 'long.txt')
  const { primary } = await files.port.openFile(files.workspace, entry.file_ref)
  expect(primary.sha256).toBe(createHash('sha256').update(text).digest('hex'))
  expect(await openText(entry)).toBe(text)

  await appendFile(path.join(files.folder, 'long.txt'), '!')
  const read = files.port.readFileContent(files.workspace, entry.file_ref, primary)
  await expect(read).rejects.toMatchObject({ code: 'file_query_changed' })
  await expect(files.port.inspectFile(files.workspace, entry.file_ref)).rejects.toMatchObject({
    code: 'file_query_changed',
  })
  const newer = await files.port.inspectFile(files.workspace, entry.file_ref, { refreshReference: true })
  expect(await openText(newer)).toBe(`${text}!`)
  await rm(path.join(files.folder, 'long.txt'))
  await expect(files.port.inspectFile(files.workspace, newer.file_ref)).rejects.toMatchObject({
    code: 'file_query_not_found',
  })
})

test.each([
  ['a.md', 'Tea', 'text/markdown'],
  ['a.md', Uint8Array.of(0xff, 0xfe), 'application/octet-stream'],
  ['a.py', 'print()', 'text/plain'],
  ['a.js', 'let a', 'text/javascript'],
  ['a.bin', Uint8Array.of(0, 1), 'application/octet-stream'],
  ['a.png', 'not yet', 'image/png'],
  ['a', '', 'text/plain'],
])('%s with %j is %s', async (name, content, mediaType) => {
  await files.write({ [name]: content })
  const { file_ref } = await files.entry(files.workspace, PROJECT, name)
  expect((await files.port.openFile(files.workspace, file_ref)).primary.media_type).toBe(mediaType)
})

test('no link and no path leads out of a folder', async () => {
  await symlink(path.join(files.folder, '..'), path.join(files.folder, 'up'))
  const inspect = (filePath: string) =>
    files.port.inspectFile(files.workspace, { scope: 'project', source: { kind: 'native', path: filePath } })
  for (const outside of ['up', 'up/own', 'up/other']) {
    await expect(inspect(outside)).rejects.toMatchObject({ code: 'file_query_denied' })
  }
  // It isn't the user's home here, but a name.
  await expect(inspect('~')).rejects.toMatchObject({ code: 'file_query_not_found' })
})

test('a text is read in windows that never halve a character', async () => {
  const text = 'aé👋'.repeat(20)
  await files.write({ 'a.txt': text, 'a.bin': Uint8Array.of(0, 1, 2) })
  const { file_ref } = await files.entry(files.workspace, PROJECT, 'a.txt')
  let read = ''
  for (let offset: number | null = 0; offset !== null;) {
    const view = await files.port.readFile(files.workspace, { file_ref, offset, limit: 9 })
    expect(view.resolved_start).toBe(offset)
    read += view.text
    offset = view.next_offset
  }
  expect(read).toBe(text)
  const late = await files.port.readFile(files.workspace, { file_ref, offset: 2, limit: 9 })
  expect(late).toMatchObject({ text: '👋aé', resolved_start: 3 })

  const binary = await files.entry(files.workspace, PROJECT, 'a.bin')
  const { representation } = await files.port.readFile(files.workspace, { file_ref: binary.file_ref })
  expect(representation).toBe('unsupported')
})
