/*
 * Checks where outputs land in the tree: first one source at a time, as flat lines of relative and
 * full paths, then a mix of local and runtime outputs that shows which duplicate stays, the order
 * and the counts.
 */
import { expect, test } from 'vitest'
import {
  buildOutputFileTree,
  emptyWorkspaceFileTree,
  type OutputArtifact,
  type OutputFileNode,
} from './output-file-tree.ts'

/**
 * The slash at the end must not show up doubled in the paths below.
 */
const workspace = { id: 'ws', path: '/home/mara/harbour/' }
const local = (source: string, changes: Partial<OutputArtifact> = {}): OutputArtifact => ({
  id: source,
  name: '',
  source,
  backing: 'local',
  mediaType: 'text/plain',
  availability: 'available',
  updatedAt: 1,
  sessionId: 'c1',
  ...changes,
})

/** One line for each entry, deeper ones after their folder. */
function lines(node: OutputFileNode): string[] {
  return (node.children ?? []).flatMap((child) => [`${child.relativePath} -> ${child.path}`, ...lines(child)])
}

// An absolute path outside the workspace keeps just its file name and goes under the root. The
// root itself, a path that climbs with .., a URL and an empty source get no entry.
test.each([
  ['./docs/a.txt', ['docs -> /home/mara/harbour/docs', 'docs/a.txt -> /home/mara/harbour/docs/a.txt']],
  ['\\home\\mara\\harbour\\b.txt', ['b.txt -> /home/mara/harbour/b.txt']],
  ['/srv/elsewhere/c.txt', ['c.txt -> /home/mara/harbour/c.txt']],
  ['C:\\tmp\\d.txt', ['d.txt -> /home/mara/harbour/d.txt']],
  ['/home/mara/harbour', []],
  ['docs/../../secret', []],
  ['https://example.com/e.txt', []],
  ['', []],
])('an output of %j has its place in the workspace, or none', (source, expected) => {
  const tree = buildOutputFileTree([local(source)], workspace)
  expect(lines(tree.root)).toEqual(expected)
  // Folders don't count: docs/a.txt gives two lines but a total of 1.
  expect(tree.stats.total).toBe(expected.length > 0 ? 1 : 0)
})

test('of outputs in one place the newest stays, and folders come first', () => {
  const { root, stats } = buildOutputFileTree(
    [
      local('b/new.txt', { id: 'first', updatedAt: 5 }),
      local('./b/new.txt', { id: 'same time', updatedAt: 5 }),
      local('b/new.txt', { id: 'older', updatedAt: 4 }),
      local('a.png', { mediaType: 'IMAGE/PNG', availability: 'unknown' }),
      local('', { id: 'r 1', name: 'deck', backing: 'runtime', mediaType: '', availability: 'missing' }),
    ],
    workspace,
  )
  // Of the two outputs with time 5 the later in the list stays. Three are left of five: one file
  // in b, a.png and the runtime output.
  expect(root.children).toMatchObject([
    { id: 'output-dir:ws:b', kind: 'directory', modifiedMs: 5, childCount: 1, children: [{ artifactId: 'same time' }] },
    { name: 'a.png', kind: 'image', backing: 'local' },
    {
      name: 'deck',
      path: 'quillstead-runtime-artifact://r%201',
      mimeType: 'application/octet-stream',
      availability: 'missing',
    },
  ])
  expect(root.children?.[1]).not.toHaveProperty('availability')
  expect(stats).toEqual({ total: 3, truncated: false, maxDepth: 8, limit: 3 })
  expect(emptyWorkspaceFileTree('').root).toMatchObject({ id: 'root:empty', name: 'workspace', childCount: 0 })
})
