/*
 * Runs the publisher against a sample home and an IndexedDB in memory, through success, conflict,
 * a lost answer, a request that never arrives and cancellation. Each test makes a draft from the
 * home's current head, publishes it, and then looks at two things: which versions the home has,
 * and which records the journal still holds. Opening a second publisher on the same factory stands
 * for coming back later with the journal intact.
 */
import 'fake-indexeddb/auto'
import { IDBFactory } from 'fake-indexeddb'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { id, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { expect, test, vi } from 'vitest'
import type { FileDraft } from '../hosted/drafts/file-draft.ts'
import { SharedWorkspaceFiles } from '../hosted/files/shared-workspace-files.ts'
import { bytesOf, sourceOf } from '../hosted/files/workspace.fixture.ts'
import { SampleHome } from '../hosted/files/workspace-home.fixture.ts'
import { OriginalFilePublisher } from './original-file-publisher.ts'

const ORIGIN = 'https://cloud.example'
const home = () => new SampleHome({ 'notes.md': 'notes', old: 'old' })

async function open(at: SampleHome, factory = new IDBFactory(), binding = sampleBinding()) {
  const files = new SharedWorkspaceFiles(at.connect(), codec, binding)
  return {
    files,
    factory,
    publisher: await OriginalFilePublisher.open({ binding, files }, id(6).value, ORIGIN, factory),
  }
}

async function edit(files: SharedWorkspaceFiles, text: string): Promise<FileDraft> {
  const read = await files.openSnapshot(await files.head())
  const draft = files.draft(read.snapshot, await files.manifest(read))
  await draft.put([{ path: 'notes.md', source: sourceOf(text) }])
  return draft
}

test('a publication leaves no trace, and a conflict stays until somebody has looked at it', async () => {
  const at = home()
  const { files, publisher } = await open(at)
  // Both drafts start from the same head, so publishing the first leaves the second with an
  // outdated base.
  const [first, second] = [await edit(files, 'first'), await edit(files, 'second')]
  second.remove('old')
  const progress = vi.fn()
  const published = await publisher.publish(first, { progress })
  expect(published.receipt.current).toEqual(at.versions[1])
  expect(progress.mock.calls).toEqual([[1, 1]])
  expect(await publisher.records()).toEqual([])

  await publisher.publish(second)
  // A conflict is a known outcome: its record stays, but it no longer counts as pending.
  expect(await publisher.pending()).toEqual([])
  const [conflict] = await publisher.conflicts()
  const { draft, baseline } = await publisher.recover(conflict!)
  expect(draft.changes().map(({ path, kind }) => `${kind} ${path}`)).toEqual(['modified notes.md', 'deleted old'])
  expect(await draft.file('notes.md').source!.read(0n, 6)).toEqual(bytesOf('second'))
  expect(baseline.snapshot).toEqual(at.versions[0])

  // An open conflict doesn't block further publications; only a pending record does.
  await publisher.publish(await edit(files, 'third'))
  await publisher.forgetConflict(conflict!)
  expect(await publisher.records()).toEqual([])
})

test('when the answer is lost, nothing else is published until the outcome is known', async () => {
  const at = home()
  const { files, publisher, factory } = await open(at)
  const draft = await edit(files, 'mine')
  // The home has handled the publication by now, but the connection closes before its answer gets
  // through.
  at.tamper = (result, { case: kind }) => {
    if (kind !== 'publish') return result
    files.close()
    return undefined
  }
  await expect(publisher.publish(draft)).rejects.toThrow('Shared connection closed')

  const again = await open(at, factory)
  // Cleared, so that the check below sees only what the second publisher asks for.
  at.asked.length = 0
  const next = await edit(again.files, 'next')
  // The pending record is found before anything is uploaded.
  await expect(again.publisher.publish(next)).rejects.toThrow('Check the previous original file publication')
  expect(at.asked).not.toContain('beginUpload')
  const [pending] = await again.publisher.pending()
  const resolution = await again.publisher.resolve(pending!)
  expect(resolution).toMatchObject({ kind: 'receipt', result: { receipt: { outcome: 1 } } })
  expect(await again.publisher.records()).toEqual([])
})

test('a publication that never arrived is stopped for good', async () => {
  const at = home()
  const { files, publisher, factory } = await open(at)
  const draft = await edit(files, 'mine')
  // The request never reaches the home, yet the publisher counts it as sent and therefore keeps
  // the record.
  const publish = vi.spyOn(files, 'publish').mockRejectedValue(new Error('gone'))
  await expect(publisher.publish(draft)).rejects.toThrow('gone')
  const [pending] = await publisher.pending()
  // Same database, other context revision: the record is refused before the home is asked, and
  // isn't listed there either.
  const other = await open(at, factory, sampleBinding({ contextRevision: 2n }))
  await expect(other.publisher.resolve(pending!)).rejects.toThrow('Original file publication identity changed')
  expect(await other.publisher.records()).toEqual([])

  expect(await publisher.resolve(pending!)).toEqual({ kind: 'not_accepted' })
  expect(await publisher.records()).toEqual([])
  // The very proposal that was held back is now really sent. Since resolve has settled the
  // command, the home refuses it and stays at one version.
  const late = publish.mock.calls[0]![0]
  publish.mockRestore()
  await expect(files.publish(late)).rejects.toMatchObject({ code: 2 })
  expect(at.versions).toHaveLength(1)
})

test('whoever gives up before it is sent has published nothing', async () => {
  const at = home()
  const { files, publisher } = await open(at)
  const draft = await edit(files, 'mine')
  // Cancels once during the uploads and once as they finish, both before the proposal is sent.
  for (const last of ['beginUpload', 'finish']) {
    const abort = new AbortController()
    at.tamper = (result, { case: kind }) => {
      if (kind === last) abort.abort(new Error('enough'))
      return result
    }
    const publication = publisher.publish(draft, { signal: abort.signal })
    // The first call is still running, and a publisher takes one at a time.
    await expect(publisher.publish(draft)).rejects.toThrow('already being processed')
    await expect(publication).rejects.toThrow('enough')
    // Nothing was sent, so the record is dropped and the same draft can be published again below.
    expect(await publisher.records()).toEqual([])
  }
  expect(at.asked).not.toContain('publish')
  await publisher.publish(draft)
  expect(at.versions).toHaveLength(2)
})
