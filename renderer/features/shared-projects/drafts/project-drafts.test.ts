/*
 * Runs project drafts against a simulated IndexedDB, with the shelf and codec the program itself
 * uses. Each call of `openWindow` builds drafts of its own, while the database and the set of
 * claimed ids are common to them all, which is how two windows on one device meet. The tests put a
 * draft into a state, wait until it is saved, close the window and look at what another one finds.
 * That order matters, since closing gives the claims back but saves nothing.
 */
import 'fake-indexeddb/auto'
import { IDBFactory } from 'fake-indexeddb'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { sampleBinding } from '@quillstead/project-codec/records.fixture'
import { beforeEach, expect, test, vi } from 'vitest'
import { FileDraft } from '../hosted/drafts/file-draft.ts'
import { sampleVersion, sourceOf } from '../hosted/files/workspace.fixture.ts'
import { createDraftShelf } from './draft-shelf.ts'
import { leftFilesOf } from './left-draft.ts'
import { createProjectDrafts } from './project-drafts.ts'

/** The simulated page's own can't be stored. */
const { process } = globalThis as unknown as {
  process: { getBuiltinModule(name: 'node:buffer'): { Blob: typeof Blob } }
}
const { Blob: StorableBlob } = process.getBuiltinModule('node:buffer')

beforeEach(() => {
  // With a new factory before each test, no draft reaches the next one.
  vi.stubGlobal('indexedDB', new IDBFactory())
  vi.stubGlobal('Blob', StorableBlob)
})

/**
 * Ids of the drafts that open windows hold. A second claim on an id fails until the holder is
 * closed, so a test has to close one window before another can take up its draft.
 */
const claimed = new Set<string>()

/** A window of whoever has that account. */
function openWindow(account = 'ada') {
  const own = new Set<string>()
  const shelf = createDraftShelf()
  const drafts = createProjectDrafts({
    accountId: () => account,
    shelf,
    loadCodec: async () => codec,
    async claim(id) {
      if (claimed.has(id)) return false
      claimed.add(id)
      own.add(id)
      return true
    },
  })
  return {
    ...drafts,
    shelf,
    // Saving goes on after `retainFiles` has returned, so this asks again and again until no
    // keeper is behind.
    saved: () => vi.waitFor(() => expect(drafts.isBehind()).toBe(false)),
    close: () => own.forEach((id) => claimed.delete(id)),
  }
}

function newDraft() {
  const { snapshot, tree } = sampleVersion({ 'notes.md': 'notes', 'old.md': 'old', 'plan.md': 'plan' })
  return FileDraft.create(codec, sampleBinding(), snapshot, tree)
}

async function textsOf(draft: FileDraft) {
  const files = leftFilesOf({ draft }).map(async ({ path, source }) => {
    const bytes = await source.read(0n, Number(source.byteLength))
    return [path, new TextDecoder().decode(bytes)] as const
  })
  return Object.fromEntries(await Promise.all(files))
}

test('a draft outlives its window, word for word, and is published from where it stood', async () => {
  const before = openWindow()
  const state = await before.open('novel')
  before.know({ projectId: 'novel', name: 'Novel', ownerName: 'Ben' })
  const draft = newDraft()
  await draft.put([{ path: 'notes.md', source: sourceOf('My notes') }])
  draft.rename('plan.md', 'plans/first.md')
  draft.remove('old.md')
  state.retainFiles({ draft, edit: { path: 'new.md', before: '', text: 'half a sen' } })
  // Asked without an `await` after `retainFiles`, before a save can have finished.
  expect(before.isBehind()).toBe(true)
  await before.saved()
  const proposed = draft.capture('01982f80-0000-7000-8000-000000000006')
  before.close()

  const after = openWindow()
  expect(await after.left()).toMatchObject([{ projectId: 'novel', name: 'Novel', ownerName: 'Ben' }])
  const kept = (await after.open('novel')).unpublishedFiles!
  expect(kept.edit?.text).toBe('half a sen')
  // Just the file with new bytes is listed. The renaming and the removal are covered by the digest
  // and `basePath` below.
  expect(await textsOf(kept.draft)).toEqual({ 'notes.md': 'My notes' })
  // The id is the one used before closing, so that both captures can be compared directly.
  const again = kept.draft.capture('01982f80-0000-7000-8000-000000000006')
  expect(again.digest).toEqual(proposed.digest)
  expect(again.request.reads).toEqual(proposed.request.reads)
  expect(kept.draft.file('plans/first.md')).toMatchObject({ basePath: 'plan.md' })
  expect(await openWindow('ben').left()).toEqual([])
  after.close()
})

test('two windows keep a draft each, and what is published is gone', async () => {
  const [one, other] = [openWindow(), openWindow()]
  for (const [index, window] of [one, other].entries()) {
    // The second window finds the first one's draft on the shelf, but can't claim it, and so
    // begins with an empty state.
    const state = await window.open('novel')
    expect(state.hasUnpublishedFiles).toBe(false)
    const draft = newDraft()
    await draft.put([{ path: 'notes.md', source: sourceOf(`Draft ${index}`) }])
    state.retainFiles({ draft })
    await window.saved()
  }
  const published = await one.open('novel')
  published.retainFiles(undefined)
  // `left` flushes the keepers before it reads, so the emptied state is dealt with before the
  // window closes.
  expect(await one.left()).toEqual([])
  one.close()
  other.close()

  const later = openWindow()
  const kept = (await later.open('novel')).unpublishedFiles!
  // `Draft 1` comes from `other`, which has index 1. `one` had `Draft 0` and gave it up.
  expect(await textsOf(kept.draft)).toEqual({ 'notes.md': 'Draft 1' })
  later.close()
})

test('what a closed window has left is found by another one, which has been open all along', async () => {
  const [one, other] = [openWindow(), openWindow()]
  // Opened before there is any draft, so that later calls find this state in the map and go
  // through `takeOver` instead of `load`.
  await other.open('novel')
  const state = await one.open('novel')
  const draft = newDraft()
  await draft.put([{ path: 'notes.md', source: sourceOf('My notes') }])
  state.retainFiles({ draft, edit: { path: 'new.md', before: '', text: 'half a sen' } })
  await one.saved()
  // `one` is still open and holds its claim, so the draft is passed over.
  expect((await other.open('novel')).hasUnpublishedFiles).toBe(false)
  one.close()

  const found = (await other.open('novel')).unpublishedFiles!
  expect(await textsOf(found.draft)).toEqual({ 'notes.md': 'My notes' })
  expect(found.edit?.text).toBe('half a sen')
  other.close()
  // `other` has saved the draft under its own id by now, and that copy is what this window takes
  // up.
  const later = openWindow()
  const kept = await later.open('novel')
  expect(await textsOf(kept.unpublishedFiles!.draft)).toEqual({ 'notes.md': 'My notes' })
  kept.retainFiles(undefined)
  expect(await later.left()).toEqual([])
  later.close()
})

test('whoever closes the window is asked as long as a draft can’t be kept', async () => {
  const window = openWindow()
  const state = await window.open('novel')
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Just the first call fails; later ones reach the real method. It works because `window.shelf`
  // is the same object that the keepers were given.
  const keep = vi.spyOn(window.shelf, 'keep').mockRejectedValueOnce(new Error('The disk is full'))
  const draft = newDraft()
  await draft.put([{ path: 'notes.md', source: sourceOf('My notes') }])
  state.retainFiles({ draft })
  await vi.waitFor(() => expect(warn).toHaveBeenCalled())
  expect(window.isBehind()).toBe(true)
  // Reports a change, which makes the keeper try again. With the failed attempt that comes to two
  // calls of `keep`.
  state.onFilesChanged!()
  await window.saved()
  expect(keep).toHaveBeenCalledTimes(2)
  window.close()
})
