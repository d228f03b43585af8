/*
 * Runs the output commands against real folders on the disk: listing, export, removal of one file
 * and clearing. The first test follows one set of files through these steps in order, so each
 * expectation builds on what the earlier commands left. The second points links out of the
 * workspace and checks that the folder behind them stays as it was.
 */
import { readFile, readdir, rm, symlink } from 'node:fs/promises'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createWorkspaceRoom } from './workspace-files.fixture.ts'

test('results are listed by kind, exported beside what is there, and removed', async () => {
  const { folder, at, write, call } = await createWorkspaceRoom()
  // Before the folder exists, the list is empty rather than an error.
  expect((await call('list_workspace_outputs')).files).toEqual([])
  // The sizes are 3, 2 and 0 bytes, which makes the total of 5 below.
  await write({ 'output/a.png': 'png', 'output/b.md': 'md', 'output/c.zip': '', 'output/sub/x': '' })
  // Lies beside the workspace and takes the name "a.png" before the export.
  await write({ '../to/a.png': 'mine' })
  await symlink(at('output/b.md'), at('output/link'))
  const { files, stats } = await call('list_workspace_outputs')
  expect(Object.fromEntries(files.map(({ name, media_type }) => [name, media_type]))).toEqual({
    'a.png': 'image',
    'b.md': 'document',
    'c.zip': 'other',
  })
  expect(stats).toEqual({
    total_files: 3,
    total_size: 5,
    by_type: { image: { count: 1, size: 3 }, document: { count: 1, size: 2 }, other: { count: 1, size: 0 } },
  })

  const target_path = path.join(folder, 'to')
  // The first round finds "a.png" taken and writes "a (2).png", the second "a (3).png"; "b.md" is
  // free at first and gets its "(2)" only in the second.
  for (let time = 0; time < 2; time += 1) expect(await call('export_outputs', { target_path })).toBe(true)
  expect((await readdir(target_path)).toSorted()).toEqual(
    ['a.png', 'a (2).png', 'a (3).png', 'b.md', 'b (2).md', 'c.zip', 'c (2).zip'].toSorted(),
  )
  expect(await readFile(path.join(target_path, 'a.png'), 'utf8')).toBe('mine')
  // Exporting the folder into itself copies nothing: three files, the link and "sub" remain.
  await call('export_outputs', { targetPath: at('output') })
  expect(await readdir(at('output'))).toHaveLength(5)

  for (const filename of ['x/y.txt', '..', '.']) {
    await expect(call('delete_workspace_output', { filename }), filename).rejects.toThrow('输出文件名无效')
  }
  // Unlinking a folder fails, and that failure reaches the caller.
  await expect(call('delete_workspace_output', { filename: 'sub' })).rejects.toThrow()
  for (const filename of ['a.png', 'missing']) expect(await call('delete_workspace_output', { filename })).toBe(true)
  expect((await readdir(at('output'))).toSorted()).toEqual(['b.md', 'c.zip', 'link', 'sub'])

  // The second round finds no folder and still succeeds.
  for (let time = 0; time < 2; time += 1) expect(await call('clear_workspace_outputs')).toBe(true)
  expect(await readdir(at())).toEqual([])
  // A missing workspace is an error, unlike a missing output folder.
  await rm(at(), { recursive: true })
  await expect(call('list_workspace_outputs')).rejects.toMatchObject({ code: 'ENOENT' })
})

test('nothing outside is listed, exported or removed', async () => {
  const { folder, at, write, call } = await createWorkspaceRoom()
  await write({ '../outside/secret': 'secret' })
  const outside = path.join(folder, 'outside')
  // Here the output folder itself is the link, so each command is refused.
  await symlink(outside, at('output'))
  const refused = '路径必须位于已授权工作区内'
  expect(await call('list_workspace_outputs')).toBe(refused)
  expect(await call('export_outputs', { target_path: path.join(folder, 'to') })).toBe(refused)
  expect(await call('clear_workspace_outputs')).toBe(refused)
  expect(await call('delete_workspace_output', { filename: 'secret' })).toBe(refused)

  await rm(at('output'))
  await write({ 'output/sub/x': '' })
  // Clearing removes this link itself and doesn't enter the folder behind it.
  await symlink(outside, at('output/sub/link'))
  expect(await call('clear_workspace_outputs')).toBe(true)
  expect(await readdir(outside)).toEqual(['secret'])
})
