/*
 * Checks which former names still lead to a file after chains of renames, removals and reused
 * names. Files are real, while the memory is a Map that lives as long as one test. Renames and
 * removals run inside remember and forget, so the notes change together with the disk.
 */
import { mkdtemp, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { WorkspaceFileRenamed } from '@quillstead/types/workspace-files'
import { expect, onTestFinished, test } from 'vitest'
import { createRenamedFiles } from './renamed-files.ts'
import type { AuthorizedPayload } from './workspace-paths.ts'

async function openFolder() {
  const root = await mkdtemp(path.join(tmpdir(), 'renamed-files-'))
  onTestFinished(() => rm(root, { recursive: true, force: true }))
  const memory = new Map<string, unknown>()
  const files = createRenamedFiles({
    resolveScopedWorkspacePath: (payload) => String(payload['path']),
    renamedFileMemory: { read: async (key) => memory.get(key), write: async (key, value) => memory.set(key, value) },
    logger: console,
  })
  const at = (name: string) => path.join(root, name)
  const payload = (name: string) =>
    ({ workspace_id: 'w', workspace_root: root, path: at(name) }) as unknown as AuthorizedPayload
  return {
    write: (name: string) => writeFile(at(name), name),
    // The plain rename of Node replaces an existing target, which the second test makes use of.
    rename: (from: string, to: string) =>
      files.remember(payload(from), async () => {
        await rename(at(from), at(to))
        return { oldPath: at(from), newPath: at(to) } as WorkspaceFileRenamed
      }),
    remove: (name: string) => files.forget(payload(name), () => rm(at(name))),
    // Answers the asked name itself when no way leads to an existing file.
    follow: async (name: string) => path.relative(root, String((await files.follow(payload(name)))['path'])),
  }
}

test('a name that another file bears by now leads to none of its former ones', async () => {
  const folder = await openFolder()
  await folder.write('draft.md')
  await folder.rename('draft.md', 'report.md')
  await folder.rename('report.md', 'final.md')
  expect(await folder.follow('draft.md')).toBe('final.md')
  // Drops the step from report.md to final.md. The one from draft.md to report.md stays, but ends
  // at a name that no longer exists.
  await folder.remove('final.md')
  await folder.write('v2.md')
  await folder.rename('v2.md', 'final.md')
  expect(await Promise.all(['draft.md', 'report.md', 'v2.md'].map(folder.follow))).toEqual([
    'draft.md',
    'report.md',
    'final.md',
  ])
  await folder.remove('final.md')
  await folder.write('final.md')
  expect(await folder.follow('v2.md')).toBe('v2.md')
})

test('a file that somebody else has removed gives its name away, too, and one that gets its name back keeps all', async () => {
  const folder = await openFolder()
  await folder.write('a')
  await folder.rename('a', 'b')
  await folder.rename('b', 'c')
  // The file gets an earlier name back, so a to b is kept, b to c is deleted and c to b is added.
  await folder.rename('c', 'b')
  expect(await Promise.all(['a', 'c'].map(folder.follow))).toEqual(['b', 'b'])
  await folder.write('other')
  // Replaces b without a call to forget. As b did not come from "other", the ways from a and c are
  // dropped before the new one is noted.
  await folder.rename('other', 'b')
  expect(await Promise.all(['a', 'c', 'other'].map(folder.follow))).toEqual(['a', 'c', 'b'])
})
