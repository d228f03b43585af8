/*
 * Publishes drafts of several members to one test home and checks which versions, conflicts and
 * refusals come of it. Most tests take their drafts first and publish afterwards, so that the
 * second publication starts from a version that is no longer the newest. Some go through a
 * member's publisher, which keeps conflicts for later; others send requests by hand to repeat,
 * delay or falsify them. Refusals are told apart by their numeric code.
 */
import 'fake-indexeddb/auto'
import { randomUUID } from 'node:crypto'
import type { WorkspacePublicationProposal } from '@quillstead/agent-protocol/hosted_workspace_publication'
import { IDBFactory } from 'fake-indexeddb'
import { expect, test } from 'vitest'
import {
  MEMBER,
  openTestHome,
  OWNER,
  READER,
  type TestHome,
} from '../../platform/agent-device/src/projects/home/home.fixture.ts'
import { OriginalFilePublisher } from '../../renderer/features/shared-projects/drafts/original-file-publisher.ts'
import type { FileDraft } from '../../renderer/features/shared-projects/hosted/drafts/file-draft.ts'
import { digestOf, sourceOf } from '../../renderer/features/shared-projects/hosted/files/workspace.fixture.ts'
import { connectMember, roadTo } from './member-connection.ts'
import { newestDraft, put, textsOf } from './published-files.ts'

/**
 * Each editor has a connection and a journal of its own, so conflicts of one are not found by
 * another. A draft is taken from the head at the moment of the call, not when the editor is made.
 */
async function editor(shared: TestHome, principalId: string) {
  const { files } = await connectMember(roadTo(shared.home, principalId), shared.binding)
  const port = { binding: shared.binding, files }
  const publisher = await OriginalFilePublisher.open(port, principalId, 'https://cloud.example', new IDBFactory())
  return { files, publisher, draft: () => newestDraft(files) }
}

async function openShared(texts: Record<string, string>) {
  const shared = openTestHome()
  // These texts become version 1, so the first publication in a test makes version 2.
  await shared.addFiles(texts)
  shared.begin()
  return { shared, ada: await editor(shared, OWNER), ben: await editor(shared, MEMBER) }
}

test('two people change different files, and the next version has both changes', async () => {
  const { ada, ben } = await openShared({ 'one.txt': '1', 'two.txt': '2', 'old.txt': 'old' })
  // Both drafts are taken before anything is published, so both are based on version 1.
  const [first, second] = [await ada.draft(), await ben.draft()]
  // 18 characters repeated 50,000 times make 900,000, far more than the other texts here.
  const long = 'Once upon a time. '.repeat(50_000)
  await put(first, { 'one.txt': long, 'new/ada.txt': 'A' })
  first.remove('old.txt')
  // An empty text is a change like any other, and the file must remain with no content instead of
  // vanishing.
  await put(second, { 'two.txt': '', 'new/ben.txt': 'B' })
  expect((await ada.publisher.publish(first)).receipt.current?.headRevision).toBe(2n)
  expect((await ben.publisher.publish(second)).receipt.current?.headRevision).toBe(3n)
  expect(await textsOf(ben.files)).toEqual({ 'one.txt': long, 'two.txt': '', 'new/ada.txt': 'A', 'new/ben.txt': 'B' })
  // Asks for what came after version 1, which leaves that version itself out.
  const versions = await ben.files.versions(1n)
  expect(versions.map(({ snapshot }) => snapshot?.headRevision)).toEqual([2n, 3n])
})

test('whoever changes the same file second gets their draft back, and sets it over the newer version', async () => {
  const { ada, ben } = await openShared({ 'notes.txt': '1', other: '' })
  const [first, second] = [await ada.draft(), await ben.draft()]
  await put(first, { 'notes.txt': 'Ada' })
  await put(second, { 'notes.txt': 'Ben' })
  await ada.publisher.publish(first)
  // Does not throw for the conflict. The version stays as Ada made it, and Ben's draft goes to his
  // own journal.
  await ben.publisher.publish(second)
  expect(await textsOf(ada.files)).toMatchObject({ 'notes.txt': 'Ada' })

  const [conflict] = await ben.publisher.conflicts()
  const { draft } = await ben.publisher.recover(conflict!)
  const newest = await ben.files.openSnapshot(await ben.files.head())
  // Naming the file lets Ben's text win over Ada's. The result is based on the newest version and
  // can be published without a conflict.
  const above = draft.rebase(newest.snapshot, await ben.files.manifest(newest), ['notes.txt'])
  await ben.publisher.publish(above)
  expect(await textsOf(ada.files)).toMatchObject({ 'notes.txt': 'Ben' })
  // Nobody else learns what Ben had written.
  await expect(ada.files.receipt(MEMBER, conflict!.commandId)).rejects.toMatchObject({ code: 2 })
})

// The first change is published before the second, and the last value tells whether the second
// still becomes a version. In the first case nothing is left of the folder; in the last one a/2
// keeps it alive, so a new file beside it fits. The import conflicts although the two paths
// differ.
test.each<[string, (draft: FileDraft) => Promise<void> | void, (draft: FileDraft) => Promise<void> | void, boolean]>([
  ['a file in a folder that has gone', (one) => one.remove('a'), (other) => put(other, { 'a/new': 'x' }), false],
  [
    'a folder renamed that has got a file',
    (one) => put(one, { 'a/new': 'x' }),
    (other) => other.rename('a', 'b'),
    false,
  ],
  [
    'an import',
    (one) => put(one, { c: 'x' }),
    (other) => other.put([{ path: 'd', source: sourceOf('x') }], { import: true }),
    false,
  ],
  ['a file beside one that has gone', (one) => one.remove('a/1'), (other) => put(other, { 'a/new': 'x' }), true],
])('over a newer version: %s', async (_, change, other, isPublished) => {
  const { ada, ben } = await openShared({ z: 'z' })
  const start = await ada.draft()
  // Makes version 2 with the folder that the cases need. The drafts under test are taken after it.
  await put(start, { 'a/1': '1', 'a/2': '2' })
  await ada.publisher.publish(start)
  const [first, second] = [await ada.draft(), await ben.draft()]
  await change(first)
  await other(second)
  await ada.publisher.publish(first)
  await ben.publisher.publish(second)
  expect(await ben.publisher.conflicts()).toHaveLength(isPublished ? 0 : 1)
})

test('what is sent twice has happened once, and what was given up never happens', async () => {
  const { ben } = await openShared({ a: '1' })
  const draft = await ben.draft()
  await put(draft, { a: '2' })
  // Brings the files and the tree to the home but does not publish. The request is returned so
  // that the test can send it as often and as late as it likes.
  const send = async () => {
    const { request, uploads, tree, digest } = draft.capture(MEMBER)
    for (const upload of uploads) await ben.files.uploadFile(upload.source, upload.digest)
    await ben.files.uploadTree(tree, digest)
    return request
  }
  const request = await send()
  const [once, twice] = [await ben.files.publish(request), await ben.files.publish(request)]
  // The repeated request is answered with the very same receipt, byte for byte, and the head stays
  // at 2.
  expect(twice.canonicalBytes).toEqual(once.canonicalBytes)
  expect((await ben.files.head()).headRevision).toBe(2n)
  const digest = ben.files.publicationDigest(request)
  expect(await ben.files.resolvePublication(MEMBER, request.commandId!.value, digest)).toMatchObject({
    kind: 'receipt',
  })

  // The same content under a new command id is a different publication, of which the home has not
  // heard yet.
  const late = { ...request, commandId: { ...request.commandId!, value: randomUUID() } }
  const given = { kind: 'not_accepted' }
  const lateDigest = ben.files.publicationDigest(late)
  // Asking settles it: once the answer is that it was not accepted, the request is refused even if
  // it arrives afterwards.
  expect(await ben.files.resolvePublication(MEMBER, late.commandId.value, lateDigest)).toEqual(given)
  await expect(ben.files.publish(late)).rejects.toMatchObject({ code: 2 })
  expect(await ben.files.resolvePublication(MEMBER, late.commandId.value, lateDigest)).toEqual(given)
  expect((await ben.files.head()).headRevision).toBe(2n)
})

test('nobody publishes as somebody else, from a version that never was, or what has not arrived', async () => {
  const { shared, ben } = await openShared({ a: '1' })
  const draft = await ben.draft()
  await put(draft, { a: 'never brought' })
  const { request, tree, digest } = draft.capture(MEMBER)
  // Every attempt gets a new command id, so that it is judged by itself and not as a repetition of
  // the one before.
  const propose = (changes: Partial<WorkspacePublicationProposal>) => {
    const commandId = { ...request.commandId!, value: randomUUID() }
    return ben.files.publish({ ...request, commandId, ...changes })
  }
  // Nothing has been uploaded yet. After the tree has arrived the refusal is the same, as the
  // content of the file is still missing.
  await expect(propose({})).rejects.toMatchObject({ code: 5 })
  await ben.files.uploadTree(tree, digest)
  await expect(propose({})).rejects.toMatchObject({ code: 5 })
  await expect(propose({ principalId: { ...request.principalId!, value: OWNER } })).rejects.toMatchObject({ code: 2 })
  // Keeps the rest of the base but claims the tree of the candidate, which was not the tree of
  // version 1.
  const other = { ...request.base!, treeDigest: request.candidateTreeDigest }
  await expect(propose({ base: other })).rejects.toMatchObject({ code: 1 })

  const reader = await editor(shared, READER)
  await expect(reader.files.uploadFile(sourceOf('x'), digestOf('x'))).rejects.toMatchObject({ code: 2 })
  // A reader may ask about a publication, but the question must leave no entry in the store.
  const asked = randomUUID()
  await reader.files.resolvePublication(READER, asked, digestOf('x'))
  expect(shared.store.publication(READER, asked)).toBeUndefined()
  expect((await reader.files.head()).headRevision).toBe(1n)
})

test('an upload goes on where it was, and what arrives otherwise than announced is nothing', async () => {
  const { ben } = await openShared({ a: '1' })
  const text = 'x'.repeat(100_000)
  const transferId = randomUUID()
  const source = sourceOf(text)
  // Reads that start beyond 40,000 fail, so the upload breaks partway through its 100,000 bytes.
  const broken = {
    ...source,
    read: (at: bigint, length: number) => (at > 40_000n ? Promise.reject(new Error('gone')) : source.read(at, length)),
  }
  await expect(ben.files.uploadFile(broken, digestOf(text), { transferId })).rejects.toThrow('gone')
  // The same transfer id ties this attempt to the broken one, now with a source that can be read
  // to its end.
  await ben.files.uploadFile(source, digestOf(text), { transferId })
  // Both words have five letters, so the length fits and the digest alone gives the difference
  // away.
  await expect(ben.files.uploadFile(sourceOf('other'), digestOf('otter'))).rejects.toMatchObject({ code: 1 })
})
