/*
 * Tests the tree functions through the codec object, with the general protobuf encoder as the
 * measure. Random flat trees must give the same bytes both ways, a table of malformed trees must
 * be refused, and the last test covers nested paths, a wrong digest and a caller that reuses its
 * buffer. The small builders at the top make the entries for all of them.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { WorkspaceTreeEntrySchema, WorkspaceTreeSchema } from '@quillstead/agent-protocol/hosted_workspace'
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { hostedProjectCodec as codec } from './codec.ts'

/**
 * Not zeros, because a digest of zeros counts as missing.
 */
const digest = { value: new Uint8Array(32).fill(7) }
const file = (relativePath: string, byteLength = 3n, executable = false) =>
  entry(relativePath, { case: 'file', value: { contentDigest: digest, byteLength, executable } })
const directory = (relativePath: string) => entry(relativePath, { case: 'directory', value: {} })
const link = (relativePath: string, targetPath: string) => entry(relativePath, { case: 'link', value: { targetPath } })

type Node = NonNullable<Parameters<typeof create<typeof WorkspaceTreeEntrySchema>>[1]>['node']
const entry = (relativePath: string, node: Node) => create(WorkspaceTreeEntrySchema, { relativePath, node })
/**
 * Checks neither order nor paths, so it can also build the trees that the codec must refuse.
 */
const encode = (entries: ReturnType<typeof entry>[], schemaVersion = 1) =>
  toBinary(WorkspaceTreeSchema, create(WorkspaceTreeSchema, { schemaVersion, entries }))

test('trees have the encoding that every other reader of the protocol expects', () => {
  // Names hold no slash, so each entry lies at the root and needs no directory. Graphemes bring in
  // text beyond ASCII, which takes the slower way through the text encoder.
  const name = fc
    .string({ unit: 'grapheme', minLength: 1, maxLength: 200 })
    .filter((text) => !/[/\\\0]|^\.{1,2}$/.test(text))
  // Paths are made unique and sorted with `<`, the comparison that `walkTree` uses; a locale's
  // order could differ and be refused.
  const entries = fc
    .uniqueArray(
      fc.oneof(
        fc.tuple(name, fc.bigInt(0n, 2n ** 36n), fc.boolean()).map((parts) => file(...parts)),
        name.map(directory),
        fc.tuple(name, name).map((parts) => link(...parts)),
      ),
      { selector: ({ relativePath }) => relativePath },
    )
    .map((list) => list.sort((one, other) => (one.relativePath < other.relativePath ? -1 : 1)))
  const check = fc.property(entries, (list) => {
    const tree = encode(list)
    const read = codec.readWorkspaceTree(tree)
    expect(codec.joinWorkspaceTree(list.map(codec.encodeWorkspaceTreeEntry))).toEqual(tree)
    // These entries lie side by side in one buffer, so they are joined as merged pieces, unlike
    // the separately encoded ones above.
    expect(codec.joinWorkspaceTree(read.map(({ bytes }) => bytes))).toEqual(tree)
    expect(encode(read.map((one) => one.entry))).toEqual(tree)
    expect(read.map((one) => one.entry)).toEqual(list)
    codec.validateWorkspaceTree(tree, codec.workspaceTreeDigest(tree))
  })
  void fc.assert(check, { numRuns: 50 })
})

// The last case is a directory `a` whose entry length 5 is written as 0x85 0; apart from that its
// bytes are valid, so the overlong number alone causes the refusal.
test.each([
  ['another order', encode([file('b'), file('a')])],
  ['a path twice', encode([file('a'), file('a')])],
  ['a file in no directory', encode([file('a/b')])],
  ['a file below a file', encode([file('a'), file('a/b')])],
  ['a path to elsewhere', encode([directory('..'), file('../a')])],
  ['an absolute path', encode([file('/a')])],
  ['a path that is none on other systems', encode([file('..\\a')])],
  ['a path that is too long', encode([file('a'.repeat(4097))])],
  ['a link to elsewhere', encode([link('a', '../a')])],
  ['an entry of no kind', encode([create(WorkspaceTreeEntrySchema, { relativePath: 'a' })])],
  ['a file without a digest', encode([entry('a', { case: 'file', value: { byteLength: 1n } })])],
  ['a file that is too large', encode([file('a', 2n ** 36n + 1n)])],
  ['another version', encode([file('a')], 2)],
  ['something behind it', Uint8Array.of(...encode([file('a')]), 0)],
  ['a cut end', encode([file('a')]).slice(0, -1)],
  ['a longer number than needed', Uint8Array.of(8, 1, 0x12, 0x85, 0, 0x0a, 1, 97, 0x1a, 0)],
])('a tree with %s is refused', (_, tree) => {
  expect(() => codec.workspaceTreeDigest(tree)).toThrow()
})

test('a tree may lie deep, and its own bytes may be overwritten', () => {
  // `a-b` stands between `a` and `a/b` because `-` sorts ahead of `/`. The file of 0 bytes has its
  // length left out of the encoding.
  const tree = encode([directory('a'), file('a-b'), directory('a/b'), file('a/b/c', 0n, true), link('z', 'a/b')])
  const read = codec.readWorkspaceTree(tree)
  const copy = tree.slice()
  // Clearing the input shows that the entries read before don't share its memory.
  tree.fill(0)
  expect(codec.joinWorkspaceTree(read.map(({ bytes }) => bytes))).toEqual(copy)
  expect(() => codec.validateWorkspaceTree(copy, digest.value)).toThrow('another digest')
})
