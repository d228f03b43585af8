/*
 * Runs the whole file panel against a sample home, with the real files and publisher classes and
 * an IndexedDB in memory. Members open panels, write, publish, lose answers and come back. What
 * has to survive between two panels lies in the `Member`: its view state and its database.
 * `home.tamper` swaps single answers for failures, so a test can choose the step at which a
 * publication breaks off.
 */
import 'fake-indexeddb/auto'
import { IDBFactory } from 'fake-indexeddb'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { id, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { expect, test, vi } from 'vitest'
import { createApp, defineComponent } from 'vue'
import { SharedProjectViewState } from '../connection/shared-project-view-state.ts'
import { SharedWorkspaceFiles } from '../hosted/files/shared-workspace-files.ts'
import { SampleHome } from '../hosted/files/workspace-home.fixture.ts'
import { OriginalFilePublisher } from './original-file-publisher.ts'
import { type FileDraftPanel, useFileDraftPanel } from './use-file-draft-panel.ts'

const ORIGIN = 'https://cloud.example'

/** A member, who keeps the same browser and view while connections come and go. */
class Member {
  readonly #home: SampleHome
  /**
   * Shared by all panels of this member, so a later publisher finds the records that an earlier
   * one has stored.
   */
  readonly #factory = new IDBFactory()
  readonly viewState = new SharedProjectViewState()
  readonly onChanged = vi.fn<() => void>()
  isCutOff = false

  constructor(home: SampleHome) {
    this.#home = home
  }

  /**
   * Mounts a component for its setup scope alone; it renders nothing. Comes back when the panel is
   * no longer busy, so tests start from a loaded draft. `leave` unmounts the panel but keeps the
   * member's state.
   */
  async open(): Promise<FileDraftPanel & { leave: () => void }> {
    const binding = sampleBinding()
    const files = new SharedWorkspaceFiles(this.#home.connect(), codec, binding)
    const isCutOff = () => this.isCutOff
    let panel: FileDraftPanel | undefined
    const app = createApp(
      defineComponent(() => {
        panel = useFileDraftPanel({
          port: {
            files,
            subscribe: () => () => {},
            // A getter, so that a test can cut off a panel that is already open.
            get closedReason() {
              return isCutOff() ? new Error('closed') : undefined
            },
          },
          viewState: this.viewState,
          openPublisher: () => OriginalFilePublisher.open({ files, binding }, id(6).value, ORIGIN, this.#factory),
          projectName: 'Novel',
          mayEdit: true,
          isShown: () => true,
          pickExport: () => undefined,
          onChanged: this.onChanged,
        })
        return () => null
      }),
    )
    app.mount(document.createElement('div'))
    await vi.waitUntil(() => !panel!.isBusy.value)
    return { ...panel!, leave: () => app.unmount() }
  }
}

/**
 * Puts a text into the draft as a member would: open, edit, save. Nothing is published by it, and
 * the path has to be among the entries already.
 */
async function write(panel: FileDraftPanel, path: string, text: string) {
  await panel.preview.open(panel.entries.value.find(({ relativePath }) => relativePath === path)!)
  panel.preview.edited.value = text
  await panel.saveText()
}

const changesOf = ({ sources }: FileDraftPanel) => sources.changes.value.map(({ path, kind }) => `${kind} ${path}`)

test('who publishes second sets their draft over the newer version, and no text is lost', async () => {
  const home = new SampleHome({ 'notes.md': 'notes', other: 'other' })
  const [ada, ben] = [new Member(home), new Member(home)]
  const [first, second] = [await ada.open(), await ben.open()]
  await write(first, 'notes.md', 'Ada')
  await write(second, 'notes.md', 'Ben')
  await second.addFile('new/ben.txt')
  // Makes version 2, while Ben's draft is still based on version 1.
  await first.publish()
  expect(ada.onChanged).toHaveBeenCalledOnce()
  expect(changesOf(first)).toEqual([])

  await second.publish()
  expect(second.error.value).toBe('')
  // A conflict doesn't reject and isn't an error on the screen, but nothing has been published
  // either.
  expect(ben.onChanged).not.toHaveBeenCalled()
  const { published } = second.sources
  expect(published.value?.read.snapshot.headRevision).toBe(2n)
  expect(second.publishing.conflicts.value).toHaveLength(1)
  await write(second, 'notes.md', 'Ada and Ben')
  // `new` is listed as well, because adding `new/ben.txt` has made the folder a change of its own.
  await second.rebase(['notes.md', 'new', 'new/ben.txt'])
  expect(second.newerRevision.value).toBeUndefined()
  await second.publish()
  // The first version, Ada's, and Ben's after the rebase. The attempt that met the conflict has
  // added none.
  expect(home.versions).toHaveLength(3)

  await first.reviewLatest()
  await first.preview.open(first.entries.value.find(({ relativePath }) => relativePath === 'notes.md')!)
  expect(first.preview.shown.value?.text).toBe('Ada and Ben')
  // The record still stands for the draft as it was at the conflict, so the text is `Ben` again
  // and not the later `Ada and Ben`.
  await second.restore(second.publishing.conflicts.value[0]!)
  expect(changesOf(second)).toEqual(['modified notes.md', 'added new', 'added new/ben.txt'])
  await second.preview.open(second.entries.value.find(({ relativePath }) => relativePath === 'notes.md')!)
  expect(second.preview.shown.value?.text).toBe('Ben')
})

test('a draft and the text that is being written outlast the connection', async () => {
  const home = new SampleHome({ 'notes.md': 'notes', 'plan.md': 'plan' })
  const member = new Member(home)
  const before = await member.open()
  await write(before, 'notes.md', 'mine')
  await before.preview.open(before.entries.value.find(({ relativePath }) => relativePath === 'plan.md')!)
  // Not saved on purpose: this text is in the editor and not yet in the draft.
  before.preview.edited.value = 'half a sen'
  // Nothing takes its place before it is saved.
  expect(await before.preview.open(before.entries.value[0]!)).toBe(false)
  expect(member.viewState.hasUnpublishedFiles).toBe(true)
  before.leave()
  // Leaving must not lose the work, so the view state still reports it with no panel mounted.
  expect(member.viewState.hasUnpublishedFiles).toBe(true)

  // Moves the home on to version 2 in the meantime. The draft comes back over version 1 and merely
  // hears of the newer one.
  home.publishFiles({ 'notes.md': 'theirs' })
  const after = await member.open()
  expect(after.error.value).toBe('')
  expect(after.newerRevision.value).toBe(2n)
  expect(after.preview.shown.value?.path).toBe('plan.md')
  expect(after.preview.edited.value).toBe('half a sen')
  // The text taken over can be saved like any other, and joins the change that was in the draft
  // before.
  await after.saveText()
  expect(changesOf(after)).toEqual(['modified notes.md', 'modified plan.md'])
  await after.preview.open(after.entries.value[0]!)
  expect(after.preview.shown.value?.text).toBe('mine')
})

test('after a lost answer nothing is published until its outcome is known', async () => {
  const home = new SampleHome({ 'notes.md': 'notes' })
  const member = new Member(home)
  const before = await member.open()
  await write(before, 'notes.md', 'mine')
  // Swaps the answer to `publish` alone, so the steps before it succeed and the page can't know
  // the outcome.
  home.tamper = (result, { case: kind }) => (kind === 'publish' ? { case: 'failure', value: { code: 1 } } : result)
  await before.publish()
  expect(before.error.value).not.toBe('')
  before.leave()
  // The home answers truthfully again, so the next panel can ask what became of the command.
  home.tamper = (result) => result

  const after = await member.open()
  const [pending] = after.publishing.pending.value
  expect(pending).toBeDefined()
  await after.resolve(pending!)
  expect(after.publishing.pending.value).toEqual([])
})

// The second column names the request whose answer gets lost. At `publish` the home already has
// the files, so the draft has no changes left. At `beginUpload` it hasn't got that far, and the
// change stays in the draft.
test.each([
  ['has arrived', 'publish', 'sharedProject.filePublished', []],
  ['has not arrived', 'beginUpload', 'sharedProject.filePublicationStopped', ['modified notes.md']],
])('whoever is cut off while they publish hears afterwards that it %s', async (_name, lost, outcome, changes) => {
  const home = new SampleHome({ 'notes.md': 'notes' })
  const member = new Member(home)
  const before = await member.open()
  await write(before, 'notes.md', 'mine')
  home.tamper = (result, { case: kind }) => (kind === lost ? { case: 'failure', value: { code: 1 } } : result)
  // Without this the failed publication would be cleared from the view state, and the next panel
  // would have nothing to report.
  member.isCutOff = true
  await before.publish()
  before.leave()
  home.tamper = (result) => result

  member.isCutOff = false
  const after = await member.open()
  expect(after.sources.notice.value).toBe(outcome)
  // The same text in both cases, once from the new version and once from the draft that was kept.
  expect(after.preview.shown.value).toMatchObject({ path: 'notes.md', text: 'mine' })
  expect(changesOf(after)).toEqual(changes)
  expect(after.publishing.pending.value).toEqual([])
})

test('what is written after a publication is kept, also when the new version couldn’t be read', async () => {
  const home = new SampleHome({ 'notes.md': 'notes' })
  const member = new Member(home)
  const { viewState } = member
  const panel = await member.open()
  await write(panel, 'notes.md', 'mine')
  // Publishing itself goes through, but the version that came of it can't be opened for the next
  // draft.
  home.tamper = (result, { case: kind }) => (kind === 'openRead' ? { case: 'failure', value: { code: 1 } } : result)
  await panel.publish()
  home.tamper = (result) => result
  expect(panel.error.value).not.toBe('')
  expect(home.versions).toHaveLength(2)
  // The old draft is still on the screen, yet it counts as published and needs no keeping.
  expect(viewState.hasUnpublishedFiles).toBe(false)

  panel.preview.edited.value = 'mine, and more'
  // Typing alone makes it unpublished work again, before anything is saved.
  expect(viewState.hasUnpublishedFiles).toBe(true)
  await panel.saveText()
  expect(viewState.hasUnpublishedFiles).toBe(true)
})

test('files of any kind are shown as far as possible', async () => {
  // `large.txt` is one byte over 1 MiB, and `null` stands for a folder.
  const home = new SampleHome({ 'binary.bin': '\u0000', folder: null, 'large.txt': 'x'.repeat(1024 * 1024 + 1) })
  const panel = await new Member(home).open()
  // These bytes are not valid UTF-8, so there is no text to show.
  await panel.importFiles([new File([new Uint8Array([0xff, 0xfe, 0xfd])], 'photo.png')])
  await panel.setLink('shortcut', 'photo.png')
  const shown = async (path: string) => {
    await panel.preview.open(panel.entries.value.find(({ relativePath }) => relativePath === path)!)
    return panel.preview.shown.value
  }
  expect(await shown('photo.png')).toMatchObject({ message: 'sharedProject.binaryContent' })
  expect(await shown('large.txt')).toMatchObject({ message: 'sharedProject.previewLimit' })
  expect(await shown('shortcut')).toMatchObject({ linkTarget: 'photo.png' })
  // The name is taken by the folder, and the refusal arrives as a message instead of a rejection.
  await panel.addFile('folder')
  expect(panel.error.value).toBe('sharedProject.filePathOccupied')
  await panel.rename('photo.png', 'folder/photo.png')
  // The link was shown last, so renaming has to bring the renamed file to the screen.
  expect(panel.preview.shown.value?.path).toBe('folder/photo.png')
})
