/*
 * Runs edits and storage requests against a sample device that answers in memory. The device
 * records which operations it was asked for and which chunks it gave out, and a test may replace
 * `tamper` to alter an answer on its way. The home holds the earlier files and the device the
 * later ones, so a draft is the difference between the two. The tests check the results, the order
 * of requests, and that failures still close what was opened.
 */
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { HostedProjectExecuteResponseSchema } from '@quillstead/agent-protocol/local_hosted_client'
import {
  type LocalWorkspaceEditResult_Chunk,
  LocalWorkspaceEditResultSchema,
  LocalWorkspaceEditSchema,
} from '@quillstead/agent-protocol/local_hosted_workspace_edit'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { id, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { afterEach, expect, test, vi } from 'vitest'
import type { HostedAction } from '../session/local-hosted-bridge.ts'
import { LocalReplicaStorage } from './local-replica-storage.ts'
import { LocalWorkspaceEdits } from './local-workspace-edits.ts'
import { SAMPLE_CONSENT, sampleReplicaBinding } from './replica.fixture.ts'
import { SharedWorkspaceFiles } from '../files/shared-workspace-files.ts'
import { bytesOf, type SampleFiles, sampleVersion } from '../files/workspace.fixture.ts'
import { SampleHome } from '../files/workspace-home.fixture.ts'

type Result = NonNullable<MessageInitShape<typeof LocalWorkspaceEditResultSchema>['result']>
type Command = Extract<HostedAction, { case: 'workspaceEdit' }>['value']['operation'] & object

/**
 * Against the later files, `old` is gone and `notes.md` is unchanged, which is why it must appear
 * neither among the changes nor among the reads.
 */
const BEFORE: SampleFiles = { 'notes.md': 'notes', old: 'old' }
/**
 * Null makes a directory and an arrow a link. The long file has 5 × 20,000 = 100,000 bytes.
 */
const AFTER: SampleFiles = { new: null, 'new/long': 'long '.repeat(20_000), 'notes.md': 'notes', start: '-> notes.md' }
const EDIT = id(20)
const CANDIDATE = id(21)

/**
 * Wires a home, a device and the edits together. `draft` uses a signal that never aborts unless a
 * test passes its own.
 */
function open(project = { requireCurrent: () => {} }) {
  const home = new SampleHome(BEFORE)
  const files = new SharedWorkspaceFiles(home.connect(), codec, sampleBinding())
  const device = new SampleDevice(home)
  const edits = new LocalWorkspaceEdits({
    execute: device.execute,
    project: { projectHandle: id(50).value, binding: sampleBinding(), ...project },
    codec,
    reveal: vi.fn(),
  })
  const draft = (signal = new AbortController().signal) => {
    const session = device.edit()
    return edits.draft({ consentId: SAMPLE_CONSENT, session, candidate: session.candidates[0]! }, files, signal)
  }
  return { home, device, edits, draft }
}

/** Has one edit, whose directory holds the later files. */
class SampleDevice {
  readonly asked: unknown[] = []
  readonly chunks: LocalWorkspaceEditResult_Chunk[] = []
  /**
   * Passes answers through unchanged until a test replaces it, and is looked up on each request,
   * so it can be replaced after `open`.
   */
  tamper = (result: Result): Result => result
  readonly #home: SampleHome
  readonly #tree = sampleVersion(AFTER)

  constructor(home: SampleHome) {
    this.#home = home
  }

  /**
   * The changes are spread last, so they override the defaults. Without any, each call gives an
   * equal record, which lets tests compare it with what `list` returns.
   */
  edit(changes: object = {}) {
    const { treeDigest } = this.#tree.snapshot
    return create(LocalWorkspaceEditSchema, {
      editId: EDIT,
      phase: 2,
      canonicalReplicaBinding: sampleReplicaBinding(),
      baseline: this.#home.versions[0],
      candidates: [{ candidateId: CANDIDATE, phase: 2, treeDigest, contentBytes: 9n, entryCount: 4n }],
      ...changes,
    })
  }

  /**
   * An arrow function, because it is handed over as a bare `device.execute` and still needs its
   * `this`. The operation is recorded before it is answered, so `asked` also holds requests whose
   * answers are refused later.
   */
  readonly execute = async (action: HostedAction) => {
    const { operation } = (action as Extract<HostedAction, { case: 'workspaceEdit' }>).value
    this.asked.push(operation!.case)
    const result = create(LocalWorkspaceEditResultSchema, { result: this.tamper(this.#answer(operation as Command)) })
    if (result.result.case === 'chunk') this.chunks.push(result.result.value)
    return create(HostedProjectExecuteResponseSchema, { workspaceEditResult: result })
  }

  #answer({ case: kind, value }: Command): Result {
    if (kind === 'list') return { case: 'history', value: { sessions: [this.edit()] } }
    if (kind === 'closeRead') return { case: 'closedRead', value: value as string }
    // Phase 4 satisfies the check in `discard`, whereas the phase 3 that a test puts in below does
    // not.
    if (kind === 'discard') return { case: 'state', value: this.edit({ phase: 4, candidates: [] }) }
    const tree = codec.joinWorkspaceTree(this.#tree.tree.entries.map((entry) => codec.encodeWorkspaceTreeEntry(entry)))
    if (kind === 'openCandidate') {
      // The count already includes this request, so an opening that comes second after a reset
      // gets id(62). A reopened candidate can thus be told from the one before.
      const readHandle = id(60 + this.asked.length).value
      const session = this.edit()
      const manifestBytes = BigInt(tree.length)
      return { case: 'candidate', value: { session, candidate: session.candidates[0], readHandle, manifestBytes } }
    }
    // What remains is `open` and `capture`, which get the same edit whatever ids they sent. The
    // tests rely on that to ask for one thing and be told of another.
    if (kind !== 'read') return { case: 'state', value: this.edit() }
    const { readHandle, relativePath, offset, length } = value as Required<Exclude<typeof value, { $typeName: string }>>
    // An empty path asks for the encoded tree, any other for the contents of that file.
    const content = relativePath ? bytesOf(AFTER[relativePath]!) : tree
    const piece = content.slice(Number(offset), Number(offset) + length)
    return { case: 'chunk', value: { readHandle, relativePath, offset, content: piece } }
  }
}

afterEach(() => vi.useRealTimers())

test('what became of an edit is a draft, read from the device for as long as it takes', async () => {
  // Only the performance clock is faked, so the 240 seconds below pass at once while promises and
  // other timers run as usual.
  vi.useFakeTimers({ toFake: ['performance'] })
  const { draft: makeDraft, device } = open()
  const abort = new AbortController()
  const { draft, baseline, release } = await makeDraft(abort.signal)
  expect(draft.changes().map(({ path, kind }) => `${kind} ${path}`)).toEqual([
    'deleted old',
    'added new',
    'added new/long',
    'added start',
  ])
  expect(baseline.snapshot.headRevision).toBe(1n)
  // The recorded chunks are the ones that were handed out, so zeros show that the reader wiped
  // them after use.
  expect(device.chunks.every(({ content }) => content.every((byte) => byte === 0))).toBe(true)
  // What the home has too isn't read, however much it is.
  expect(new Set(device.chunks.map(({ relativePath }) => relativePath))).toEqual(new Set(['', 'new/long']))

  // The signal covers only the making of the draft. Aborting it afterwards must not stop later
  // reads.
  abort.abort()
  vi.advanceTimersByTime(240_000)
  // Forgets the requests made so far, so that the list below holds just those that the two reads
  // cause.
  device.asked.length = 0
  const { source } = draft.file('new/long')
  const pieces = await Promise.all([source!.read(0n, 4), source!.read(5n, 4)])
  expect(pieces).toEqual([bytesOf('long'), bytesOf('long')])
  // After the long pause the old handle is closed and the candidate opened again, once for both
  // reads even though they start together.
  expect(device.asked).toEqual(['closeRead', 'openCandidate', 'read', 'read'])
  release()
  await expect(source!.read(0n, 4)).rejects.toThrow('released')
})

// Each case spoils one kind of answer: a piece shorter than was asked for, a candidate of an edit
// with another id, and a tree of no bytes.
test.each<[string, (result: Result) => Result]>([
  ['a short piece', (result) => changed(result, 'chunk', { content: Uint8Array.of(1) })],
  ['another edit', (result) => changed(result, 'candidate', { session: edit({ editId: id(1) }) })],
  ['an empty tree', (result) => changed(result, 'candidate', { manifestBytes: 0n })],
])('a draft of %s fails, and leaves nothing open', async (_name, tamper) => {
  const { draft, device } = open()
  device.tamper = tamper
  await expect(draft()).rejects.toThrow('INVALID_LOCAL_WORKSPACE_EDIT')
  // Even when the answer to the opening is itself refused, its read handle has to be given back.
  expect(device.asked.at(-1)).toBe('closeRead')
})

test('a file that is another one than was taken down closes the version too', async () => {
  const { draft, device, home } = open()
  // The zeros have the right length, so only the content gives the file away. Chunks of the tree
  // have an empty path and pass unchanged, which lets the draft get as far as the files.
  device.tamper = (result) => {
    const isFile = result.case === 'chunk' && result.value.relativePath
    return isFile ? changed(result, 'chunk', { content: new Uint8Array(result.value.content!.length) }) : result
  }
  await expect(draft()).rejects.toThrow('INVALID_LOCAL_WORKSPACE_EDIT')
  expect(home.asked.at(-1)).toBe('close')
})

test('the device answers for the edit that it was asked about', async () => {
  const { edits, device, home } = open()
  const baseline = home.versions[0]!
  const invalid = 'INVALID_LOCAL_WORKSPACE_EDIT'
  expect(await edits.list(SAMPLE_CONSENT)).toEqual([device.edit()])
  await edits.open(SAMPLE_CONSENT, baseline, EDIT.value)
  await edits.capture(SAMPLE_CONSENT, EDIT.value, CANDIDATE.value)
  await edits.discard(SAMPLE_CONSENT, EDIT.value)
  await expect(edits.open(SAMPLE_CONSENT, baseline, id(1).value)).rejects.toThrow(invalid)
  // A newly published version is asked for, but the device still answers with the first one as its
  // baseline.
  await expect(edits.open(SAMPLE_CONSENT, home.publishFiles({}).snapshot, EDIT.value)).rejects.toThrow(invalid)
  await expect(edits.capture(SAMPLE_CONSENT, EDIT.value, id(1).value)).rejects.toThrow(invalid)
  device.tamper = () => ({ case: 'state', value: device.edit({ phase: 3 }) })
  await expect(edits.discard(SAMPLE_CONSENT, EDIT.value)).rejects.toThrow(invalid)
  // The same edit twice is within the allowed number, but repeats an id.
  device.tamper = () => ({ case: 'history', value: { sessions: [device.edit(), device.edit()] } })
  await expect(edits.list(SAMPLE_CONSENT)).rejects.toThrow(invalid)
  // The repeated answer is still in place, yet the error is another one: `list` checks each edit's
  // binding before it looks for repeats.
  await expect(edits.list(id(1).value)).rejects.toThrow('INVALID_LOCAL_REPLICA_BINDING')
})

const GIB = 1024n ** 3n

// The first case sits exactly on several limits at once, with 40 + 24 = 64 GiB in all. The second
// comes to 70 GiB, and the third is one upload over.
test.each<[string, object, boolean]>([
  ['all that is allowed', { storedBytes: 40n * GIB, reservedBytes: 24n * GIB, trees: 8192, collectionPhase: 3 }, true],
  ['too much in all', { storedBytes: 40n * GIB, reservedBytes: 30n * GIB }, false],
  ['too many uploads', { activeUploads: 17 }, false],
])('a copy of a project with %s', async (_name, sizes, isValid) => {
  const replicaStorageResult = { canonicalReplicaBinding: sampleReplicaBinding(), ...sizes }
  const execute = async () => create(HostedProjectExecuteResponseSchema, { replicaStorageResult })
  const project = { projectHandle: id(50).value, binding: sampleBinding(), requireCurrent: () => {} }
  const storage = new LocalReplicaStorage(execute, project, codec)
  // `status` and `collect` share their checks, so valid sizes are tried through one and invalid
  // ones through the other.
  if (isValid) expect(await storage.status(SAMPLE_CONSENT)).toMatchObject(sizes)
  else await expect(storage.collect(SAMPLE_CONSENT)).rejects.toThrow('INVALID_LOCAL_REPLICA_STORAGE')
})

function edit(changes: object) {
  return new SampleDevice(new SampleHome(BEFORE)).edit(changes)
}

/**
 * Changes a copy of an answer of the given kind and lets the others through, so a test spoils one
 * step and the steps before it succeed.
 */
function changed(result: Result, kind: string, fields: object): Result {
  return result.case === kind ? ({ ...result, value: { ...(result.value as object), ...fields } } as Result) : result
}
