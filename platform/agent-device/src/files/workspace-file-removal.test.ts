/*
 * Runs removals against real folders under the system's temporary directory. Each test starts with
 * a fresh workspace that holds notes/a.md with 'text', and requestFor gives a path the revision it
 * has at that moment, so a request made before a write is stale after it. The first test goes
 * through the device program, the others call removeWorkspaceFile directly.
 */
import { lstat, mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { invokeNativeWorkspaceFileRemoval } from '@quillstead/native-device-client/workspace-file-removal'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { DEVICE_PROGRAM } from '../device-program.fixture.ts'
import { fileRevision } from './file-revision.ts'
import { removeWorkspaceFile } from './workspace-file-removal.ts'

let root = ''

beforeEach(async () => {
  root = await mkdtemp(path.join(tmpdir(), 'workspace-'))
  await mkdir(path.join(root, 'notes'))
  await writeFile(path.join(root, 'notes/a.md'), 'text')
})

afterEach(() => rm(root, { recursive: true }))

async function requestFor(file: string) {
  // The folders on the way are followed, so 'link/mine' yields the revision of the real file
  // outside, and its refusal comes from its place alone.
  const expected_revision = fileRevision(await lstat(path.join(root, file), { bigint: true }))
  return { schema: 'quillstead.native-file-removal.v1', workspace_root: root, path: file, expected_revision } as const
}

test('a removed file is kept in its workspace, by the program too', async () => {
  const answer = await invokeNativeWorkspaceFileRemoval(DEVICE_PROGRAM, await requestFor('notes/a.md'))
  expect(answer).toEqual({
    status: 'removed',
    recovery_path: expect.stringMatching(/^\.quillstead\/removed-files\/[0-9a-f-]{36}\/content$/),
  })
  const { recovery_path } = answer as { recovery_path: string }
  expect(await readFile(path.join(root, recovery_path), 'utf8')).toBe('text')
  await expect(lstat(path.join(root, 'notes/a.md'))).rejects.toThrow()
})

test('another version, a missing file and a folder stay as they are', async () => {
  // Taken before the write, so it still names the version that held 'text'.
  const request = await requestFor('notes/a.md')
  await writeFile(path.join(root, 'notes/a.md'), 'newer')
  const changed = { status: 'rejected', code: 'WORKSPACE_FILE_CHANGED' }
  expect(await removeWorkspaceFile(request)).toEqual(changed)
  // requestFor would throw on a missing file, so this borrows the revision of a.md.
  expect(await removeWorkspaceFile({ ...request, path: 'notes/b.md' })).toEqual(changed)
  // The revision is current here; the folder is rejected because it is no regular file.
  expect(await removeWorkspaceFile(await requestFor('notes'))).toEqual(changed)
  expect(await readFile(path.join(root, 'notes/a.md'), 'utf8')).toBe('newer')
})

test('nothing outside the workspace is touched, by whatever way', async () => {
  const outside = await mkdtemp(path.join(tmpdir(), 'outside-'))
  try {
    await writeFile(path.join(outside, 'mine'), '')
    await symlink(outside, path.join(root, 'link'))
    for (const file of ['link/mine', path.relative(root, path.join(outside, 'mine'))]) {
      await expect(removeWorkspaceFile(await requestFor(file))).rejects.toThrow('outside')
    }
    // Now the file itself is fine, but the place to keep it leads out. That is noticed at the
    // first folder, before the rename, so a.md stays and no removed-files appears outside.
    await symlink(outside, path.join(root, '.quillstead'))
    await expect(removeWorkspaceFile(await requestFor('notes/a.md'))).rejects.toThrow('outside')
    expect(await readFile(path.join(root, 'notes/a.md'), 'utf8')).toBe('text')
    expect(await readdir(outside)).toEqual(['mine'])
  } finally {
    await rm(outside, { recursive: true })
  }
})
