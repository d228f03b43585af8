import { execFileSync } from 'node:child_process'
import { symlink } from 'node:fs/promises'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createWorkspaceRoom, keepSwappingFolder } from './workspace-files.fixture.ts'

const OUTSIDE = '路径必须位于已授权工作区内'
const names = (nodes: { name: string }[] = []) => nodes.map(({ name }) => name)

test('a folder is listed as people count, without what is hidden or leads elsewhere', async () => {
  const { at, write, call } = await createWorkspaceRoom()
  await write({ B: '', a: '', '.env': '', '.DS_Store': '', file10: '', file2: 'ab', 'zeta/x': '' })
  await symlink('zeta', at('link'))
  const { directory, children, pageInfo } = await call('workspace_list_directory')
  expect(names(children)).toEqual(['zeta', 'a', 'B', 'file2', 'file10'])
  expect([pageInfo.total, directory.childCount, directory.id]).toEqual([5, 5, '.'])
  expect(children[0]).toMatchObject({ mimeType: 'inode/directory', size: 0, children: [], childrenLoaded: false })
  expect(children[0]).not.toHaveProperty('childCount')
  const fileIdentity = expect.stringMatching(/^\d+:\d+$/)
  expect(children[3]).toMatchObject({ path: at('file2'), relativePath: 'file2', size: 2, fileIdentity })

  const { children: all } = await call('workspace_list_directory', { include_hidden: true })
  expect(names(all)).toEqual(['zeta', '.env', 'a', 'B', 'file2', 'file10'])
  expect((await call('workspace_list_directory', { path: 'zeta' })).children[0]?.relativePath).toBe('zeta/x')
  await expect(call('workspace_list_directory', { path: 'a' })).rejects.toThrow('路径不是目录')
  await expect(call('workspace_list_directory', { path: 'missing' })).rejects.toThrow('ENOENT')
})

test('a tree ends at its depth and at its number of entries', async () => {
  const { write, at, call } = await createWorkspaceRoom()
  await write({ 'docs/deep/er/a.md': '', 'docs/b.md': 'b', 'z.md': '' })
  await symlink('docs', at('link'))
  execFileSync('mkfifo', [at('pipe')])
  const whole = await call('workspace_list_file_tree')
  expect(whole.stats).toEqual({ total: 7, truncated: false, maxDepth: 6, limit: 1200 })
  expect(names(whole.root.children)).toEqual(['docs', 'z.md'])
  expect(names(whole.root.children?.[0]?.children)).toEqual(['deep', 'b.md'])
  const [docs] = (await call('workspace_list_file_tree', { max_depth: 1 })).root.children ?? []
  expect(docs).toMatchObject({ kind: 'directory', mimeType: '', truncated: true, children: [] })

  await write(Object.fromEntries(Array.from({ length: 51 }, (_, index) => [`many/${index}.md`, ''])))
  const cut = await call('workspace_list_file_tree', { limit: 7 })
  expect(cut.stats).toMatchObject({ total: 50, truncated: true, limit: 50 })
  expect(cut.root.children?.[1]).toMatchObject({ name: 'many', truncated: true })
  expect(cut.root.children?.[1]?.children).toHaveLength(44)
})

test('a search finds names and paths, whatever their case, the nearest first', async () => {
  const { at, write, call } = await createWorkspaceRoom()
  await write({ 'docs/README.md': '', 'readme-assets/x.png': '', '.git/readme': '', 'other/a/readme2': '' })
  await symlink(at(), at('docs/circle'))
  const found = async (query: string) =>
    (await call('workspace_search_files', { query })).results.map((node: { relativePath: string }) => node.relativePath)
  expect(await found(' ReadMe ')).toEqual(['readme-assets', 'docs/README.md', 'readme-assets/x.png', 'other/a/readme2'])
  expect(await found('docs/r')).toEqual(['docs/README.md'])
  expect((await call('workspace_search_files', { query: ' ' })).pageInfo).toEqual({ total: 0, scanned: 0 })
})

test('a single entry is told from a missing one and from one outside', async () => {
  const { folder, at, write, call } = await createWorkspaceRoom()
  await write({ 'docs/a.md': 'text' })
  await symlink('docs/a.md', at('link'))
  await symlink(folder, at('out'))
  const node = async (filePath: string) => {
    const answer = await call('workspace_get_file_node', { path: filePath })
    return answer.node ?? answer
  }
  expect(await node('docs')).toMatchObject({ id: 'docs', childCount: 0, children: [] })
  expect(await node('link')).toMatchObject({ relativePath: 'link', size: 4 })
  expect(await node('new/b.md')).toEqual({
    id: 'new/b.md',
    name: 'b.md',
    path: at('new/b.md'),
    relativePath: 'new/b.md',
    kind: 'file',
    mimeType: 'text/markdown',
    size: 0,
    modifiedMs: 0,
    childrenLoaded: false,
    missing: true,
    availability: 'missing',
  })
  for (const outside of ['out', 'out/new.md', '../ws2', '/etc']) expect(await node(outside), outside).toBe(OUTSIDE)
})

test('a link swapped in while a folder is read shows nothing of what lies outside', async () => {
  const { folder, at, write, call } = await createWorkspaceRoom()
  await write({ 'swapped/harmless': '', '../outside/secret': '' })
  const stopSwapping = keepSwappingFolder(at('swapped'), path.join(folder, 'outside'))
  const seen = new Set<string>()
  const see = async (...[command, payload]: Parameters<typeof call>) => {
    const answer = await call(command, payload).catch(() => 'absent')
    for (const word of JSON.stringify(answer).match(/harmless|secret/g) ?? []) seen.add(word)
  }
  for (let attempt = 0; attempt < 400 || !seen.has('harmless'); attempt += 1) {
    await see('workspace_list_directory', { path: 'swapped' })
    await see('workspace_list_file_tree', {})
    await see('workspace_search_files', { query: 's' })
  }
  await stopSwapping()
  expect([...seen]).toEqual(['harmless'])
})
