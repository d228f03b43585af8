/*
 * Checks both ways of bringing work onto a newer version: addBeside, which keeps both sides and
 * gives second names, and setOver, which answers null when the two get in each other's way. Trees
 * are written as short strings, encoded by treeOf with the real codec, and turned back into such
 * strings by filesOf. Results are compared as sorted lists, so the order in the tables doesn't
 * matter. Folders don't show up in them.
 */
import { createHash } from 'node:crypto'
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { WorkspaceTreeEntrySchema } from '@quillstead/agent-protocol/hosted_workspace'
import {
  type WorkspacePublicationRead,
  WorkspacePublicationReadSchema,
} from '@quillstead/agent-protocol/hosted_workspace_publication'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { expect, test } from 'vitest'
import { addBeside, setOver } from './tree-changes.ts'

const digestOf = (text: string) => createHash('sha256').update(text).digest()

/** Of files as in "folder/name=text, other=text", with the folders that they need. */
function treeOf(files: string): Uint8Array {
  const nodes = new Map<string, MessageInitShape<typeof WorkspaceTreeEntrySchema>['node']>()
  // An empty string splits into one empty part, which has to go so that '' makes a tree without
  // entries.
  for (const file of files.split(', ').filter(Boolean)) {
    const [path = '', text = ''] = file.split('=')
    // Adds each folder on the way: "d/e/f" gives "d" and then "d/e". Shared folders are set again
    // under the same key, so they are there once.
    for (let end = path.indexOf('/'); end > 0; end = path.indexOf('/', end + 1)) {
      nodes.set(path.slice(0, end), { case: 'directory', value: {} })
    }
    const value = { contentDigest: { value: digestOf(text) }, byteLength: BigInt(text.length) }
    nodes.set(path, { case: 'file', value })
  }
  // A folder's path is the beginning of those within it, so this order puts it before them, as in
  // joinEntries.
  const paths = [...nodes.keys()].sort((one, other) => (one < other ? -1 : 1))
  const entries = paths.map((relativePath) =>
    create(WorkspaceTreeEntrySchema, { relativePath, node: nodes.get(relativePath) }),
  )
  return codec.joinWorkspaceTree(entries.map(codec.encodeWorkspaceTreeEntry))
}

/** "d/" stands for the folder with all that lies in it. */
function readOf(path: string): WorkspacePublicationRead {
  // The slash is cut off because paths in a tree have none at the end; whether it was there
  // decides about the subtree.
  const relativePath = path.replace(/\/$/, '')
  return create(WorkspacePublicationReadSchema, { relativePath, subtree: relativePath !== path })
}

function filesOf(tree: Uint8Array): string[] {
  // Digests can't be turned back into text, so only these four can be recognized. Any other text
  // in a case would come out as "undefined".
  const texts = new Map(['1', '2', '3', '4'].map((text) => [digestOf(text).toString('hex'), text]))
  return codec
    .readWorkspaceTree(tree)
    .flatMap(({ entry: { relativePath, node } }) =>
      node.case === 'file'
        ? [`${relativePath}=${texts.get(Buffer.from(node.value.contentDigest!.value).toString('hex'))}`]
        : [],
    )
}

// After the name come base, newest, the agent's own tree and the result. In the last case "n" is
// taken by members, so the agent's 3 goes to "n (agent)". Its own file of that name comes next,
// finds the place used in this run, and becomes "n (agent) (agent)".
test.each([
  ['what both have made alike is there once', 'a=1', 'a=2', 'a=2', 'a=2'],
  ['what members have left alone is changed, and goes', 'a=1, b=1', 'a=1, b=1, c=1', 'a=2', 'a=2, c=1'],
  ['a changed file', 'n.md=1', 'n.md=2', 'n.md=3', 'n.md=2, n (agent).md=3'],
  ['a removed folder', 'd/n=1', '', 'd/n=2', 'd/n (agent)=2'],
  ['a removed file that members have changed', 'a=1', 'a=2', '', 'a=2'],
  ['a removed folder into which members have put something', 'd/a=1', 'd/a=1, d/b=1', '', 'd/b=1'],
  ['a file in place of a folder', 'd/a=1', 'd/a=1', 'd=2', 'd=2'],
  ['a folder in place of a file', 'd=1', 'd=1', 'd/a=2', 'd/a=2'],
  ['a file in place of a folder that members use', 'd/a=1', 'd/a=1, d/b=1', 'd=2', 'd/b=1, d (agent)=2'],
  ['a folder where members have a file now', 'a=1', 'a=1, d=1', 'a=1, d/e/f=2', 'a=1, d=1, d (agent)/e/f=2'],
  ['a second name that is taken', 'n=1', 'n=2, n (agent)=3', 'n=4', 'n=2, n (agent)=3, n (agent 2)=4'],
  ['a second name that the agent has given', 'n=1', 'n=2', 'n=3, n (agent)=4', 'n=2, n (agent)=3, n (agent) (agent)=4'],
])('beside members, the agent keeps its own: %s', async (_, base, newest, own, expected) => {
  const tree = await addBeside(treeOf(newest), treeOf(base), treeOf(own))
  expect(filesOf(tree!).toSorted()).toEqual(expected.split(', ').toSorted())
})

// Here the reads come before the result, and null means that nothing may be published. With 'd/' a
// change anywhere below the folder counts, with 'd' only one to the folder's own entry, so the
// changed "d/b" does no harm in the last case.
test.each([
  ['what members have done elsewhere stays', 'a=1, b=1, c=1', 'a=1, b=2, c=1, d=2', 'a=3, b=1', [], 'a=3, b=2, d=2'],
  ['both have put files into the same new folder', '', 'd/a=1', 'd/b=2', [], 'd/a=1, d/b=2'],
  ['both have changed a file', 'a=1, b=1', 'a=2, b=1', 'a=3, b=1', [], null],
  ['both have added a file', '', 'a=1', 'a=2', [], null],
  ['a file that is gone was changed', 'a=1, b=1', 'b=1', 'a=2, b=1', [], null],
  ['a file that was changed is removed', 'a=1, b=1', 'a=2, b=1', 'b=1', [], null],
  ['what it depends on was changed', 'a=1, b=1', 'a=1, b=2', 'a=2, b=1', ['b'], null],
  [
    'something was added to a folder that it depends on',
    'a=1, d/b=1',
    'a=1, d/b=1, d/e/c=1',
    'a=2, d/b=1',
    ['d/'],
    null,
  ],
  ['a folder itself is all that it depends on', 'a=1, d/b=1', 'a=1, d/b=2', 'a=2, d/b=1', ['d'], 'a=2, d/b=2'],
])('over a newer version, a member changes nothing of others: %s', async (_, base, newest, own, reads, expected) => {
  const work = { base: treeOf(base), candidate: treeOf(own), reads: reads.map(readOf) }
  const tree = await setOver(treeOf(newest), work)
  expect(tree && filesOf(tree).toSorted()).toEqual(expected && expected.split(', ').toSorted())
})

test('a change that would leave a file without its folder is none', async () => {
  const [base, newest, candidate] = [treeOf('d/a=1'), treeOf('d/a=1, d/b=1'), treeOf('d=2')]
  // Whoever names fewer reads than there are gets no broken tree.
  expect(await setOver(newest, { base, candidate, reads: [] })).toBeNull()
})
