/*
 * Runs `SharedWorkspaceFiles` against a sample home from a fixture. Each test connects a home of
 * its own, works through the client and compares the outcome with file texts, receipts or the
 * request kinds listed in `home.asked`. Faults come from replacing answers through `home.tamper`
 * or from changing the home's versions directly. Two kinds of failure are told apart: a local one
 * or a transfer given up, after which `head` still answers, and a wrong answer from the home,
 * which ends the connection.
 */
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { id, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { expect, test, vi } from 'vitest'
import type { ByteSink } from '../ports.ts'
import { SharedWorkspaceFiles } from './shared-workspace-files.ts'
import { proposalOf } from './workspace-receipts.ts'
import { bytesOf, digestOf, sourceOf } from './workspace.fixture.ts'
import { changed, failure, SampleHome } from './workspace-home.fixture.ts'

/**
 * 15 characters times 30,000 make 450,000, which takes more than one piece. The text is ASCII, so
 * `length` is also the number of bytes.
 */
const LONG = 'a line of text\n'.repeat(30_000)
const MEMBER = id(6).value

function connect(home = new SampleHome({ 'notes.md': 'notes', 'long.txt': LONG, empty: '' })) {
  return { home, files: new SharedWorkspaceFiles(home.connect(), codec, sampleBinding()) }
}

async function openDraft(files: SharedWorkspaceFiles) {
  const handle = await files.openSnapshot(await files.head())
  return { handle, draft: files.draft(handle.snapshot, await files.manifest(handle)) }
}

class MemorySink implements ByteSink {
  text = ''
  end: 'commit' | 'abort' | undefined

  write(offset: bigint, bytes: Uint8Array): Promise<void> {
    // Counting characters works because the texts are ASCII. A gap, a repeat or a swapped piece
    // fails the download.
    if (Number(offset) !== this.text.length) throw new Error('Out of order')
    this.text += new TextDecoder().decode(bytes)
    return Promise.resolve()
  }

  async commit() {
    this.end = 'commit'
  }

  async abort() {
    this.end = 'abort'
  }
}

test('files of the baseline and of the draft are read in their order, and a wrong one ends nowhere', async () => {
  const { home, files } = connect()
  const { draft, handle } = await openDraft(files)
  // `mine` exists in the draft alone and is read from its local source, while the other two come
  // from the opened baseline.
  await draft.put([{ path: 'mine', source: sourceOf(LONG + LONG) }])
  for (const [path, text] of Object.entries({ 'long.txt': LONG, mine: LONG + LONG, empty: '' })) {
    const sink = new MemorySink()
    await files.downloadDraftFile(draft, handle, path, sink)
    expect(sink).toEqual({ text, end: 'commit' })
  }

  const sink = new MemorySink()
  // `other` is five bytes long like `notes`, so the length fits and only the digest at the end
  // shows the difference.
  const wrong = files.downloadFile(handle, 'notes.md', digestOf('other'), 5n, sink)
  await expect(wrong).rejects.toThrow('Workspace file failed integrity validation')
  expect(sink.end).toBe('abort')
  await files.stopped
  // After the defect nothing more is asked, not even to close the transfer.
  expect(home.asked.at(-1)).toBe('read')
})

test('a file that was moved can be read over a newer version too, which has changed it', async () => {
  const { home, files } = connect()
  const { draft } = await openDraft(files)
  draft.rename('notes.md', 'moved.md')
  home.publishFiles({ 'notes.md': 'newer' })
  const newer = await files.openSnapshot(await files.head())
  // The newer version has another `notes.md`, so `moved.md` must keep pointing at the version it
  // was renamed in. The first draft is closed before the download, which the fork has to survive.
  const rebased = draft.rebase(newer.snapshot, await files.manifest(newer), ['notes.md', 'moved.md']).fork()
  draft.close()
  const sink = new MemorySink()
  await files.downloadDraftFile(rebased, newer, 'moved.md', sink)
  expect(sink).toEqual({ text: 'notes', end: 'commit' })
  // The older version was opened for this one download and is given back after it.
  expect(home.asked.at(-1)).toBe('close')
})

test('a draft becomes the next version, and comes back from a conflict', async () => {
  const { home, files } = connect()
  // Split in two so that both drafts start from the same version before either is published. The
  // returned function does the rest in order: contents, tree, proposal.
  const publish = async (text: string) => {
    const { draft } = await openDraft(files)
    return async () => {
      await draft.put([{ path: 'notes.md', source: sourceOf(text) }])
      const { request, uploads, tree, digest } = draft.capture(MEMBER)
      for (const one of uploads) await files.uploadFile(one.source, one.digest)
      await files.uploadTree(tree, digest)
      return files.publish(request)
    }
  }
  const first = await publish(LONG + 'first')
  const second = await publish('second')
  expect((await first()).receipt).toMatchObject({ outcome: 1, current: { headRevision: 2n } })
  // The head has moved to 2 since this draft was opened, so it meets a conflict, and the head
  // stays at 2.
  const conflict = await second()
  expect(conflict.receipt).toMatchObject({ outcome: 2, current: { headRevision: 2n } })
  expect((await files.versions(0n)).map(({ snapshot }) => snapshot)).toEqual(home.versions)

  const candidate = await files.openCandidate(conflict)
  const tree = await files.manifest(candidate)
  expect(tree.entries.map(({ relativePath }) => relativePath)).toEqual(['empty', 'long.txt', 'notes.md'])
  // `second` has 6 bytes: 4 from offset 2 end exactly there, while 5 would end at 7.
  const source = files.candidateFileSource(candidate, 'notes.md', 6n)
  expect(await source.read(2n, 4)).toEqual(bytesOf('cond'))
  await expect(source.read(2n, 5)).rejects.toThrow('Candidate source range is invalid')

  const commandId = proposalOf(conflict).commandId!.value
  expect(await files.receipt(MEMBER, commandId)).toEqual(conflict)
  const digest = conflict.receipt.requestDigest!.value
  // A known command gives its receipt, an unknown one was not accepted, and a known one with
  // another request digest is an error.
  expect(await files.resolvePublication(MEMBER, commandId, digest)).toEqual({ kind: 'receipt', result: conflict })
  expect(await files.resolvePublication(MEMBER, id(99).value, digest)).toEqual({ kind: 'not_accepted' })
  await expect(files.resolvePublication(MEMBER, commandId, new Uint8Array(32))).rejects.toThrow('Invalid original')
})

test('an upload goes on where the home has got to, and sends nothing that is known', async () => {
  const { home, files } = connect()
  const read = vi.fn(sourceOf(LONG + LONG).read)
  const source = { byteLength: BigInt(LONG.length * 2), read }
  const transferId = id(50).value
  let writes = 0
  // Only the fourth write fails. The counter runs on, so the second attempt is left alone.
  home.tamper = (result, { case: kind }) => (kind === 'write' && ++writes === 4 ? failure(4) : result)
  await expect(files.uploadFile(source, digestOf(LONG + LONG), { transferId })).rejects.toMatchObject({ code: 4 })
  read.mockClear()
  await files.uploadFile(source, digestOf(LONG + LONG), { transferId })
  // An upload that started over would read at 0 first.
  expect(read.mock.calls[0]![0]).toBeGreaterThan(0n)

  home.asked.length = 0
  await files.uploadFile(sourceOf('notes'), digestOf('notes'))
  expect(home.asked).toEqual(['beginUpload'])
  // Promises 9 bytes and gives 8. The fault is local, so `head` has to work afterwards.
  const short = { byteLength: 9n, read: () => Promise.resolve(new Uint8Array(8)) }
  await expect(files.uploadFile(short, digestOf('changed'))).rejects.toThrow('Local candidate changed during upload')
  await files.head()
})

test.each([
  [3, 1],
  [4, undefined],
])('a publication that was overtaken %i times ends with outcome %s', async (times, outcome) => {
  const { home, files } = connect()
  const { draft } = await openDraft(files)
  draft.remove('notes.md')
  const { request, tree, digest } = draft.capture(MEMBER)
  await files.uploadTree(tree, digest)
  let overtaken = 0
  // Replaces the answers to the first `times` publish requests. With 3, the fourth comes through
  // and the outcome is 1. With 4 the call fails, which shows that there is no fifth attempt.
  home.tamper = (result, { case: kind }) => (kind === 'publish' && overtaken++ < times ? failure(7) : result)
  const published = await files.publish(request).then(
    ({ receipt }) => receipt.outcome,
    () => undefined,
  )
  expect(published).toBe(outcome)
})

test('giving up ends that transfer alone', async () => {
  const { home, files } = connect()
  const handle = await files.openSnapshot(await files.head())
  const abort = new AbortController()
  const sink = new MemorySink()
  // Gives up at the first progress report, with the download already under way.
  const progress = () => abort.abort(new Error('enough'))
  const download = files.downloadFile(handle, 'long.txt', digestOf(LONG), BigInt(LONG.length), sink, {
    signal: abort.signal,
    progress,
  })
  await expect(download).rejects.toThrow('enough')
  expect(sink.end).toBe('abort')
  expect(await files.head()).toEqual(home.versions[0])
})

test.each<[string, string, (files: SharedWorkspaceFiles, home: SampleHome) => Promise<unknown>]>([
  [
    'a version left out',
    'Workspace version cursor has a gap',
    (files, home) => {
      home.publishFiles({})
      home.publishFiles({})
      // Leaves revisions 1 and 3. Counting from 0, the second event should be 2.
      home.versions.splice(1, 1)
      return files.versions(0n)
    },
  ],
  [
    'a version of another project',
    'Workspace snapshot belongs to another project',
    (files, home) => {
      home.versions[0]!.workspaceId!.value = id(44).value
      return files.head()
    },
  ],
  [
    'another tree than announced',
    'Workspace manifest digest changed',
    async (files, home) => {
      const snapshot = await files.head()
      home.tamper = (result) =>
        result.case === 'opened' ? changed(result, { digest: { value: digestOf('') } }) : result
      return files.openSnapshot(snapshot)
    },
  ],
  [
    'a piece that is too short',
    'Workspace chunk does not match the requested range',
    async (files, home) => {
      const handle = await files.openSnapshot(await files.head())
      // Set once the snapshot is open, so the chunk that is cut short belongs to the manifest.
      home.tamper = (result) => (result.case === 'chunk' ? changed(result, { content: new Uint8Array(3) }) : result)
      return files.manifest(handle)
    },
  ],
])('%s ends the connection', async (_name, message, act) => {
  const { home, files } = connect()
  await expect(act(files, home)).rejects.toThrow(message)
  // `stopped` resolves after a defect too, and later calls fail with the same message.
  await files.stopped
  await expect(files.head()).rejects.toThrow(message)
})
