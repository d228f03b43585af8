/*
 * Exercises `FileDraft` with the real codec over a small sample project. The tests follow a draft
 * through edits, imports, rebasing, forking and restoring, and check what it then lists, which
 * changes and reads it reports, and how far its revision has counted. Refused or cancelled
 * operations must leave all of these as they were. Each test opens its own draft, so none depends
 * on another.
 */
import { create } from '@bufbuild/protobuf'
import { WorkspaceSnapshotSchema } from '@quillstead/agent-protocol/hosted_project'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { id, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { expect, test, vi } from 'vitest'
import { FileDraft } from './file-draft.ts'
import { bytesOf, digestOf, type SampleFiles, sampleTree, sampleVersion, sourceOf } from '../files/workspace.fixture.ts'

/**
 * Null stands for a directory and `-> ` begins a link. The keys are written in path order, which
 * the comparison with `Object.keys(FILES)` further down needs.
 */
const FILES: SampleFiles = {
  'notes.md': 'notes',
  src: null,
  'src/a.ts': 'a',
  'src/lib': null,
  'src/lib/b.ts': 'b',
  start: '-> src/lib/b.ts',
}

function open(files = FILES): FileDraft {
  const { snapshot, tree } = sampleVersion(files)
  return FileDraft.create(codec, sampleBinding(), snapshot, tree)
}

const pathsOf = (draft: FileDraft) => draft.list().map(({ relativePath }) => relativePath)
const changesOf = (draft: FileDraft) => draft.changes().map(({ path, kind }) => `${kind} ${path}`)
const readsOf = (draft: FileDraft) =>
  draft.capture(id(6).value).request.reads.map(({ relativePath, subtree }) => relativePath + (subtree ? '/*' : ''))

test('a renamed folder takes its files and the links to them along, which are read where they were', () => {
  const draft = open()
  draft.rename('src', 'code/main')
  expect(draft.list()).toEqual(
    sampleTree({
      'notes.md': 'notes',
      code: null,
      'code/main': null,
      'code/main/a.ts': 'a',
      'code/main/lib': null,
      'code/main/lib/b.ts': 'b',
      start: '-> code/main/lib/b.ts',
    }).entries,
  )
  expect(draft.file('code/main/a.ts')).toMatchObject({ basePath: 'src/a.ts' })
  // Both ends of the move count with all beneath them. `start` was not moved itself, but its link
  // was rewritten, so it is read as well.
  expect(readsOf(draft)).toEqual(['code/main/*', 'src/*', 'start'])
  // Additions are listed after deletions and modifications.
  expect(changesOf(draft).at(-1)).toBe('added code/main/lib/b.ts')
  expect(changesOf(draft)).toContain('modified start')
  draft.reset()
  // The rename made revision 1 and the reset revision 2: going back is counted as a change.
  expect([draft.changes(), readsOf(draft), draft.revision]).toEqual([[], [], 2])
})

test('whoever has changed all below a path goes on to depend on all of it', () => {
  const draft = open()
  draft.remove('src')
  draft.directory('src')
  // The directory is there already, so this returns before any commit, and the revision stays at
  // 2.
  draft.directory('src')
  expect(draft.revision).toBe(2)
  // The removal marked `src` with all beneath it. Creating the directory marks it without, which
  // must not weaken the first mark.
  expect(readsOf(draft)).toEqual(['src/*'])
  // `src` itself is missing here, because the new directory entry has the same bytes as the one in
  // the baseline.
  expect(changesOf(draft)).toEqual(['deleted src/a.ts', 'deleted src/lib', 'deleted src/lib/b.ts'])
})

test.each<[string, (draft: FileDraft) => void, string]>([
  ['moving a folder into itself', (draft) => draft.rename('src', 'src/lib/src'), 'occupied or inside'],
  ['moving onto a file', (draft) => draft.rename('src/a.ts', 'notes.md'), 'occupied or inside'],
  ['moving into a file', (draft) => draft.rename('src', 'notes.md/src'), 'cannot hold'],
  ['removing what is gone', (draft) => draft.remove('gone'), 'does not exist'],
  ['a directory over a file', (draft) => draft.directory('notes.md'), 'occupied'],
  ['a link over a directory', (draft) => draft.link('src', 'notes.md'), 'implicitly'],
  ['a link to elsewhere', (draft) => draft.link('out', '../secret'), 'out of the project'],
  ['a path to elsewhere', (draft) => draft.rename('notes.md', '../notes.md'), 'out of the project'],
  ['an executable folder', (draft) => draft.executable('src', true), 'does not exist'],
])('%s is refused and changes nothing', (_name, change, message) => {
  const draft = open()
  expect(() => change(draft)).toThrow(message)
  // Moving into a file fails only after the old entries were deleted and the move had begun. The
  // draft is still whole, because the change was made to a copy that is never committed.
  expect([draft.revision, draft.changes(), readsOf(draft)]).toEqual([0, [], []])
})

test('imported files are read from where they come, once for each content', async () => {
  const draft = open()
  // Set beforehand to show that an import which says nothing of the flag keeps it for an existing
  // file.
  draft.executable('notes.md', true)
  const long = 'x'.repeat(100_000)
  const progress = vi.fn()
  await draft.put(
    [
      { path: 'notes.md', source: sourceOf(long) },
      { path: 'new/copy.md', source: sourceOf(long) },
      { path: 'empty', source: { byteLength: 0n, read: () => Promise.reject(new Error('nothing to read')) } },
    ],
    { progress },
  )
  expect(progress.mock.calls).toEqual([1, 2, 3].map((done) => [done, 3]))
  expect(draft.file('notes.md').entry.node.value).toMatchObject({ executable: true, byteLength: 100_000n })
  expect(draft.file('new/copy.md').entry.node.value).toMatchObject({ executable: false })
  const { uploads, request } = draft.capture(id(6).value)
  // Three files give two uploads: `notes.md` and `new/copy.md` share one content under one key.
  // The empty file has its own, though its source rejects every read.
  expect(uploads.map(({ digest }) => digest)).toEqual([digestOf(long), digestOf('')])
  expect(request).toMatchObject({ sourceKind: 1, editorReads: true })

  draft.remove('notes.md')
  draft.remove('new')
  // With both long files gone no entry uses their content, and only the empty one remains.
  expect(draft.capture(id(6).value).uploads).toHaveLength(1)
})

test('an import can replace everything, and tells of no reads', async () => {
  const draft = open()
  await expect(draft.put([], { replace: true })).rejects.toThrow('original import mode')
  await expect(draft.put([])).rejects.toThrow('empty, repeated')
  await draft.put([{ path: 'a/b', source: sourceOf('b'), executable: true }], {
    import: true,
    replace: true,
    structure: [
      { path: 'a', kind: 'directory' },
      { path: 'c', kind: 'link', target: 'a/b' },
    ],
  })
  expect(pathsOf(draft)).toEqual(['a', 'a/b', 'c'])
  expect(draft.capture(id(6).value).request).toMatchObject({ sourceKind: 2, editorReads: false, reads: [] })
  // An empty import is refused above, but together with `replace` it is valid and leaves no files.
  await draft.put([], { import: true, replace: true })
  expect(pathsOf(draft)).toEqual([])
})

test('while an import reads, the draft shows what it had and takes nothing else', async () => {
  const draft = open()
  const piece = Promise.withResolvers<Uint8Array>()
  const abort = new AbortController()
  const slow = { path: 'slow', source: { byteLength: 1n, read: () => piece.promise } }
  const cancelled = draft.put([slow], { signal: abort.signal })
  expect(() => draft.remove('src')).toThrow('still running')
  // The import fills a copy of the state, so the list still shows the old paths.
  expect(pathsOf(draft)).toEqual(Object.keys(FILES))
  // The abort comes before the piece arrives, so the import must fail although its content could
  // be read in full.
  abort.abort(new Error('enough'))
  piece.resolve(Uint8Array.of(1))
  await expect(cancelled).rejects.toThrow('enough')
  // The source now claims 2 bytes, but the piece holds 1.
  await expect(draft.put([{ ...slow, source: { ...slow.source, byteLength: 2n } }])).rejects.toThrow('File changed')
  expect([draft.revision, draft.changes()]).toEqual([0, []])

  const closed = draft.put([{ path: 'slow', source: sourceOf('slow') }])
  // Closing is allowed during an import, which then fails instead of committing to a closed draft.
  draft.close()
  await expect(closed).rejects.toThrow('File draft is closed')
  expect(() => draft.list()).toThrow('File draft is closed')
})

test('chosen changes go over to a newer version, and nothing of that is lost', async () => {
  const draft = open()
  await draft.put([{ path: 'src/a.ts', source: sourceOf('mine') }])
  draft.remove('src/lib')
  draft.directory('other')
  // This version has neither `src/a.ts` nor `src/lib/b.ts`, but a file `src/lib/c.ts` that the
  // draft has never seen. `src/lib` therefore survives its removal below.
  const newer = sampleVersion({ 'notes.md': 'newer', src: null, 'src/lib': null, 'src/lib/c.ts': 'c' }, 2n)
  const rebased = draft.rebase(newer.snapshot, newer.tree, ['src/a.ts', 'src/lib', 'src/lib/b.ts'])
  expect(rebased.list()).toEqual(
    sampleTree({ 'notes.md': 'newer', src: null, 'src/a.ts': 'mine', 'src/lib': null, 'src/lib/c.ts': 'c' }).entries,
  )
  expect(await rebased.file('src/a.ts').source?.read(0n, 4)).toEqual(bytesOf('mine'))
  // `other` was not chosen and is not in the tree, yet its read is carried over with the rest of
  // the state. `src/lib` counts with all beneath it, as it was removed as a directory.
  expect(readsOf(rebased)).toEqual(['other', 'src/a.ts', 'src/lib/*', 'src/lib/b.ts'])
  // `notes.md` exists but was never changed in the draft, so there is nothing to take over.
  expect(() => draft.rebase(newer.snapshot, newer.tree, ['notes.md'])).toThrow('not part of the reviewed draft')
  expect(rebased.baseline.headRevision).toBe(2n)

  const fork = draft.fork()
  draft.close()
  // The fork begins at 0 and commits the copied state once, which gives 1, whatever the first
  // draft had counted.
  expect([changesOf(fork), fork.revision]).toEqual([
    ['modified src/a.ts', 'deleted src/lib', 'deleted src/lib/b.ts', 'added other'],
    1,
  ])
})

test('a draft comes back from its publication, and reads on over another connection', async () => {
  const draft = open()
  await draft.put([{ path: 'src/a.ts', source: sourceOf('mine') }])
  draft.remove('notes.md')
  const { request } = draft.capture(id(6).value)
  const candidate = { ...sampleTree({}), entries: draft.list() }
  const restored = open()
  // The length fits the 4 bytes of `mine`, and restoring looks at nothing else, so a source that
  // can't be read is accepted.
  const gone = { byteLength: 4n, read: () => Promise.reject(new Error('gone')) }
  restored.restoreCandidate(request, candidate, ({ relativePath }) =>
    relativePath === 'src/a.ts' ? gone : sourceOf('b'),
  )
  expect(changesOf(restored)).toEqual(changesOf(draft))
  expect(readsOf(restored)).toEqual(readsOf(draft))

  // Takes the readable source from the first draft: it lies under the same digest and has the same
  // length.
  restored.refreshContentSources(draft)
  expect(await restored.file('src/a.ts').source?.read(0n, 1)).toEqual(bytesOf('m'))
  expect(() => restored.restoreCandidate(request, candidate, () => sourceOf('too long'))).toThrow('length changed')
  const other = sampleVersion({ ...FILES, more: 'more' }, 2n)
  const later = FileDraft.create(codec, sampleBinding(), other.snapshot, other.tree)
  // The other version is noticed before any source is asked for.
  expect(() => later.restoreCandidate(request, candidate, () => gone)).toThrow('different original baseline')
})

test('a draft begins over a version of its own project only', () => {
  const { snapshot, tree } = sampleVersion(FILES)
  const { workspaceId, headRevision, treeDigest } = snapshot
  const begin = (changes: object) => () => {
    const changed = create(WorkspaceSnapshotSchema, { workspaceId, headRevision, treeDigest, ...changes })
    return FileDraft.create(codec, sampleBinding(), changed, tree)
  }
  expect(begin({ workspaceId: id(9) })).toThrow('differs from its Home')
  expect(begin({ headRevision: 0n })).toThrow('differs from its Home')
  // The tree is the right one, but the snapshot names the digest of something else.
  expect(begin({ treeDigest: { value: digestOf('other') } })).toThrow('another digest')
})
