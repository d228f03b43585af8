/*
 * Runs the command that stores a document's image against a real workspace folder, and checks the
 * returned source, the files on disk and the refusals. A refused call yields its message as the
 * result, so both outcomes are compared as plain values.
 */
import { readFile, readdir, symlink } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { createWorkspaceRoom } from './workspace-files.fixture.ts'

const STORE = 'workspace_store_document_image'
const image = { bytes: Buffer.from('roof'), fileName: 'Dach (neu) 屋顶.png', mimeType: 'image/png' }

test('an image lies in a folder beside its document, once, and never replaces another', async () => {
  const { at, write, call } = await createWorkspaceRoom()
  await write({ 'trips/paris.md': '# Paris' })
  const document = { path: 'trips/paris.md' }
  const { source } = await call(STORE, { ...document, ...image })
  expect(source).toMatch(/^images\/Dach-neu-屋顶-[\da-f]{12}\.png$/)
  expect(await readFile(at('trips', source), 'utf8')).toBe('roof')
  // The same bytes under the same name give the same source, so no second file appears.
  expect(await call(STORE, { ...document, ...image })).toEqual({ source })
  // The name is the same but the bytes differ, so this must become a file of its own.
  const other = await call(STORE, { ...document, ...image, bytes: Buffer.from('wall') })
  expect(await readFile(at('trips', other.source), 'utf8')).toBe('wall')
  expect(await readdir(at('trips/images'))).toHaveLength(2)
})

test('no image gets out of the workspace, and nothing else passes for one', async () => {
  const { at, folder, write, call } = await createWorkspaceRoom()
  await write({ 'a.md': '', 'linked/b.md': '' })
  // The images folder is a link to the workspace's parent, so storing there would write outside.
  await symlink(folder, at('linked/images'))
  const refused = [
    [{ path: '../a.md' }, '路径必须位于已授权工作区内'],
    [{ path: 'linked/b.md' }, '路径必须位于已授权工作区内'],
    [{ path: 'a.md', mimeType: 'text/html' }, 'mimeType must name a kind of image'],
    [{ path: 'a.md', bytes: new Uint8Array() }, 'bytes must hold 1 to 10485760 bytes'],
  ] as const
  for (const [payload, refusal] of refused) expect(await call(STORE, { ...image, ...payload })).toBe(refusal)
  // Nothing of this name is usable, so the stored file is called `image` plus the twelve hex
  // digits.
  const named = await call(STORE, { ...image, path: 'a.md', fileName: '../../..' })
  expect(named.source).toMatch(/^images\/image-[\da-f]{12}\.png$/)
  expect(await readdir(folder)).toEqual(['ws'])
})
