/*
 * Checks renaming and removal through the same commands that pages call, on real files in a
 * temporary workspace. The renaming tests look at the disk afterwards as well as at the answer,
 * since a refused rename must leave both files as they were. Former names are followed through
 * several renames in a row. For removal the device is a mock, so these tests cover what is sent to
 * it and how its answers are read, not the removal itself.
 */
import { link, readFile, readdir, rm, symlink } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { sha256, versionOf } from './file-version.fixture.ts'
import { createWorkspaceRoom } from './workspace-files.fixture.ts'

const OUTSIDE = '路径必须位于已授权工作区内'

// The second column is the new place, or the failure. "twin.md" is a hard link to the same inode,
// yet it is listed beside a.md and so counts as taken. "../docs/A.md" differs in case alone, which
// must work on disks that ignore case. "out/b.md" lies inside by its spelling, but the link leads
// above the workspace.
test.each([
  ['b.md', 'docs/b.md'],
  ['sub/../sub/b.md', 'docs/sub/b.md'],
  ['../b.md', 'b.md'],
  ['../docs/A.md', 'docs/A.md'],
  ['a.md', 'docs/a.md'],
  ['taken.md', 'EEXIST'],
  ['sub', 'EEXIST'],
  ['twin.md', 'EEXIST'],
  ['missing/b.md', 'ENOENT'],
  ['../../b.md', OUTSIDE],
  ['out/b.md', OUTSIDE],
])('a.md renamed to %s: %s', async (newName, expected) => {
  const { folder, at, write, call } = await createWorkspaceRoom()
  await write({ 'docs/a.md': 'a', 'docs/taken.md': 'taken', 'docs/sub/x': '' })
  await link(at('docs/a.md'), at('docs/twin.md'))
  await symlink(folder, at('docs/out'))
  // Taken before the rename, to show that the entry was moved and not copied: the identity must be
  // the same afterwards.
  const { expected_file_identity } = await versionOf(at('docs/a.md'))
  const answer = await call('workspace_rename_local_file', { path: 'docs/a.md', new_name: newName }).catch(
    (error) => error.code,
  )
  // A refused payload comes back as its message and other failures are reduced to their code, so a
  // string means that nothing was renamed.
  if (typeof answer === 'string') {
    expect(answer).toBe(expected)
    expect(await readFile(at('docs/a.md'), 'utf8')).toBe('a')
  } else {
    const renamed = { oldPath: at('docs/a.md'), newPath: at(expected), fileIdentity: expected_file_identity, size: 1 }
    expect(answer).toMatchObject(renamed)
    expect(await readFile(at(expected), 'utf8')).toBe('a')
    // The listing is searched because a disk that ignores case would still open "a.md" after it
    // became "A.md".
    expect((await readdir(at('docs'))).includes('a.md')).toBe(newName === 'a.md')
  }
  expect(await readFile(at('docs/taken.md'), 'utf8')).toBe('taken')
})

test('folders are renamed too, and a rename waits for a save of the file', async () => {
  const { at, write, call } = await createWorkspaceRoom()
  await write({ 'docs/a.md': 'old' })
  await call('workspace_rename_local_file', { path: 'docs', new_name: 'notes' })
  // Not awaited, so that the rename below arrives while the save is under way.
  const saving = call('workspace_write_local_text_file', {
    path: 'notes/a.md',
    text: 'new',
    ...(await versionOf(at('notes/a.md'))),
  })
  await call('workspace_rename_local_file', { path: 'notes/a.md', new_name: 'b.md' })
  expect((await saving).contentSha256).toBe(sha256('new'))
  // Had the rename not waited, the save could have brought a.md back beside b.md.
  expect(await readdir(at('notes'))).toEqual(['b.md'])
  expect(await readFile(at('notes/b.md'), 'utf8')).toBe('new')
})

test('whoever looks for a file under a former name finds it, unless another one has that name by now', async () => {
  const { at, write, call, system } = await createWorkspaceRoom()
  const rename = (path: string, new_name: string) => call('workspace_rename_local_file', { path, new_name })
  const found = async (path: string) => {
    const { node } = await call('workspace_get_file_node', { path })
    return node.missing ? undefined : node.relativePath
  }
  await write({ 'docs/a.md': 'a' })
  const renaming = rename('docs/a.md', 'b.md')
  const [, foundMeanwhile] = await Promise.all([renaming, found('docs/a.md')])
  // Either answer is right, depending on whether the lookup came before or after the move. A
  // missing file would not be.
  expect(['docs/a.md', 'docs/b.md']).toContain(foundMeanwhile)
  await rename('docs/b.md', '../c.md')
  // The way has two steps, docs/a.md to docs/b.md to c.md, and is found from an absolute path as
  // well.
  expect(await found(at('docs/a.md'))).toBe('c.md')
  await call('workspace_reveal_local_file', { filePath: 'docs/b.md' })
  expect(system.showInFolder).toHaveBeenCalledExactlyOnceWith(at('c.md'))
  // Whoever writes means the very file that they have read.
  await expect(call('workspace_stat_local_file', { path: 'docs/a.md' })).rejects.toThrow()

  await write({ 'docs/a.md': 'new' })
  // A file that exists under the asked name goes before any remembered way.
  expect(await found('docs/a.md')).toBe('docs/a.md')
  // Gives the file a name back that it had before. The old step from docs/b.md to c.md has to go,
  // or the two names would lead to each other for ever.
  await rename('c.md', 'docs/b.md')
  expect(await found('c.md')).toBe('docs/b.md')
  // Removed behind the application's back: the way is still remembered, but its end is checked on
  // disk.
  await rm(at('docs/b.md'))
  expect(await found('c.md')).toBeUndefined()
})

test('a link that leads nowhere is renamed, and a failure names the entry itself', async () => {
  const { at, call } = await createWorkspaceRoom()
  await symlink('nowhere', at('link'))
  expect(await call('workspace_rename_local_file', { path: 'link', new_name: 'other' })).toMatchObject({
    newPath: at('other'),
  })
  // Longer than the 255 that common file systems allow, so the move itself fails. The quote right
  // before the name in the expected message shows that no folder precedes it.
  const name = 'x'.repeat(300)
  await expect(call('workspace_rename_local_file', { path: 'other', new_name: name })).rejects.toThrow(`'${name}'`)
})

const REVISION = 'a'.repeat(64)
const KEPT = `.quillstead/removed-files/${'0'.repeat(36)}/content`
const UNAVAILABLE = { code: 'WORKSPACE_FILE_REMOVE_UNAVAILABLE' }
const conflict = (message: string) => ({ code: 'WORKSPACE_FILE_CONFLICT', message })

// A recovery path counts only in its exact form and with a fitting status. A leading slash, a
// missing "/content" or an unknown rejection all end as unavailable, because the file's fate is
// then not certain.
test.each([
  [{ status: 'removed', recovery_path: KEPT }, { deleted: true }],
  [
    { status: 'recovery_required', recovery_path: KEPT },
    conflict('移除过程中发生了并发修改，文件已保留，请检查恢复目录'),
  ],
  [{ status: 'rejected', code: 'WORKSPACE_FILE_CHANGED' }, conflict('文件已发生变化，请重新选择后操作')],
  [{ status: 'rejected', code: 'WORKSPACE_FILE_BUSY' }, conflict('文件正在被使用，请稍后重试')],
  [{ status: 'rejected', code: 'OTHER', recovery_path: KEPT }, UNAVAILABLE],
  [{ status: 'removed', recovery_path: `/${KEPT}` }, UNAVAILABLE],
  [{ status: 'removed', recovery_path: KEPT.replace('/content', '') }, UNAVAILABLE],
  [{ status: 'removed' }, UNAVAILABLE],
  [null, UNAVAILABLE],
])('a removal that the device answers by %j', async (answer, expected) => {
  const removeNativeWorkspaceFile = vi.fn(async () => answer as never)
  const { at, write, call } = await createWorkspaceRoom({ removeNativeWorkspaceFile })
  await write({ 'docs/a.md': '' })
  const payload = { path: 'docs/a.md', expected_revision: REVISION }
  // Rejections are turned into values, so that one comparison serves both outcomes.
  expect(await call('workspace_delete_local_file', payload).catch((error) => error)).toMatchObject(expected)
  // Called once even when the device says busy: nothing is tried again. The path goes out relative
  // to the root.
  expect(removeNativeWorkspaceFile).toHaveBeenCalledExactlyOnceWith('/device', {
    schema: 'quillstead.native-file-removal.v1',
    workspace_root: at(),
    path: 'docs/a.md',
    expected_revision: REVISION,
  })
})

test('a removal names the revision exactly, and needs the device', async () => {
  const { write, call } = await createWorkspaceRoom()
  await write({ 'a.md': '' })
  const remove = (payload: object) => call('workspace_delete_local_file', { path: 'a.md', ...payload })
  // Capitals in the digest and the camel case name are both refused here, though a text save
  // accepts them.
  for (const payload of [{ expected_revision: REVISION.toUpperCase() }, { expectedRevision: REVISION }]) {
    expect(await remove(payload)).toBe('expected_revision is required for version-safe removal')
  }
  await expect(remove({ expected_revision: REVISION })).rejects.toMatchObject(UNAVAILABLE)
})
