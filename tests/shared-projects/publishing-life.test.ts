/*
 * Lets two members and an agent work on one project at the same time, by generated steps, and then
 * looks for what they published. Each editor keeps a draft, publishes it over a connection that
 * may be cut after some records, and notes the texts whose publication got a receipt. At the end
 * the versions are read one by one, and whatever is not in them has to turn up in the conflicts of
 * the editor who published it. This works because the texts are numbered and no two of them are
 * alike.
 */
import 'fake-indexeddb/auto'
import { call, type Turn } from '@quillstead/test-model-provider/turns'
import * as fc from 'fast-check'
import { IDBFactory } from 'fake-indexeddb'
import { expect, test, vi } from 'vitest'
import {
  MEMBER,
  openTestHome,
  OWNER,
  type TestHome,
} from '../../platform/agent-device/src/projects/home/home.fixture.ts'
import { addAgent } from '../../platform/agent-device/src/projects/agent/shared-agent.fixture.ts'
import { OriginalFilePublisher } from '../../renderer/features/shared-projects/drafts/original-file-publisher.ts'
import type { FileDraft } from '../../renderer/features/shared-projects/hosted/drafts/file-draft.ts'
import type { ReceiptResult } from '../../renderer/features/shared-projects/hosted/files/shared-workspace-files.ts'
import type { SharedProjectConnection } from '../../renderer/features/shared-projects/hosted/session/shared-project-connection.ts'
import { say } from './agent-runs.ts'
import { connectMember, type MemberRoad, roadTo } from './member-connection.ts'
import { newestDraft, put } from './published-files.ts'

/**
 * So few paths make it likely that members and agent meet in the same file. The first two exist
 * from the start; the others appear when somebody writes them.
 */
const PATHS = ['plan.txt', 'notes.txt', 'a/one.txt', 'a/two.txt']
const CONFLICT = 2

/** How many records still get through, and whether the last one arrives before its answer is lost. */
type Loss = { records: number; arrives: boolean }

const path = fc.constantFrom(...PATHS)
/**
 * With records 3, two records pass and the third is the one at which the connection breaks. With
 * 1, the very next record is.
 */
const loss = fc.record({ records: fc.integer({ min: 1, max: 14 }), arrives: fc.boolean() })
/**
 * The weights add up to 11, so writing and publishing come up in 4 of 11 steps each, and the rest
 * in 1 of 11 each.
 */
const step = fc.oneof(
  { weight: 4, arbitrary: fc.record({ kind: fc.constant('write' as const), path }) },
  { weight: 1, arbitrary: fc.record({ kind: fc.constant('remove' as const), path }) },
  { weight: 1, arbitrary: fc.record({ kind: fc.constant('rename' as const), path }) },
  { weight: 4, arbitrary: fc.record({ kind: fc.constant('publish' as const), loss: fc.option(loss) }) },
  { weight: 1, arbitrary: fc.record({ kind: fc.constant('catch up' as const) }) },
)
type Step = typeof step extends fc.Arbitrary<infer Kind> ? Kind : never

test('whatever members and agent publish stands in a version, or in a conflict that can be restored', async () => {
  const steps = fc.array(step, { minLength: 5, maxLength: 14 })
  const life = fc.property(steps, steps, fc.array(path, { maxLength: 2 }), live)
  await fc.assert(life, { numRuns: 12, endOnFailure: true })
}, 240_000)

async function live(adasSteps: Step[], bensSteps: Step[], agentsPaths: string[]): Promise<void> {
  const shared = openTestHome()
  const chat = await shared.conversation(true)
  await shared.addFiles({ 'notes.txt': 'notes', 'plan.txt': 'plan' })
  shared.begin()
  // Numbered by position and not by path, since the same path may be drawn twice.
  const agentsTexts = agentsPaths.map((_, index) => `agent ${index}`)
  // A run takes two turns: one that reads and writes the file, and one that ends with a word. Two
  // paths therefore give four turns.
  const turns = agentsPaths.flatMap((file, index): Turn[] => [
    [call('read_file', { path: file }), call('write_file', { path: file, content: agentsTexts[index]! })],
    ['Done.'],
  ])
  await addAgent(shared, turns)
  const [ada, ben] = [new Editor(shared, OWNER), new Editor(shared, MEMBER)]
  await Promise.all([ada.live(adasSteps), ben.live(bensSteps), letAgentWork(shared, chat, agentsPaths.length)])

  const versions = await readVersions(ada)
  // The agent has no journal of conflicts to look into here, so its texts must stand in a version.
  const agents = agentsTexts.filter((text) => !versions.has(text))
  const members = await Promise.all([ada, ben].map((editor) => editor.lostTexts(versions)))
  expect([...agents, ...members.flat()]).toEqual([])
}

/** A member with one draft at a time, whose connection may break at any moment. */
class Editor {
  connection!: SharedProjectConnection
  readonly #shared: TestHome
  readonly #principalId: string
  /**
   * Outlives the connections: each new publisher opens on the same journal, and so finds what an
   * earlier one left pending.
   */
  readonly #journal = new IDBFactory()
  /**
   * Holds texts that got a receipt, even one that tells of a conflict. Texts that were overwritten
   * in the draft before publishing never come in here.
   */
  readonly #published = new Set<string>()
  #publisher!: OriginalFilePublisher
  #draft!: FileDraft
  #loss: Loss | undefined
  /**
   * Counts writes and renames together, so that neither a text nor a new name comes twice from the
   * same editor.
   */
  #texts = 0

  constructor(shared: TestHome, principalId: string) {
    this.#shared = shared
    this.#principalId = principalId
  }

  async live(steps: readonly Step[]): Promise<void> {
    await this.#connect()
    this.#draft = await newestDraft(this.connection.files)
    for (const each of steps) await this.#take(each)
    // A last publication without loss brings in what the steps have left in the draft.
    await this.#publish()
  }

  /** Those that were published, and are nowhere. */
  async lostTexts(versions: ReadonlySet<string>): Promise<string[]> {
    // Copied, because both editors are given the same set of versions and must not see each
    // other's recovered texts.
    const found = new Set(versions)
    for (const conflict of await this.#publisher.conflicts()) {
      const { draft } = await this.#publisher.recover(conflict)
      for (const text of await textsIn(draft)) found.add(text)
    }
    return [...this.#published].filter((text) => !found.has(text))
  }

  async #take(each: Step): Promise<void> {
    const draft = this.#draft
    // Taken before the step, because a file drawn for removal or renaming may not be in the draft.
    // Such a step then does nothing.
    const paths = draft.list().map(({ relativePath }) => relativePath)
    if (each.kind === 'write') return put(draft, { [each.path]: `${this.#principalId} ${this.#texts++}` })
    if (each.kind === 'publish') return this.#publish(each.loss ?? undefined)
    if (each.kind === 'catch up') return this.#catchUp()
    if (!paths.includes(each.path)) return
    if (each.kind === 'remove') draft.remove(each.path)
    else draft.rename(each.path, `${this.#principalId}/${this.#texts++}.txt`)
  }

  async #publish(withLoss?: Loss): Promise<void> {
    // Read before publishing, as the draft may be closed and replaced further down. Unchanged
    // files are left out, since this editor does not bring their texts.
    const texts = await textsIn(this.#draft, true)
    // A copy, because the counter is run down in place while the generated step has to keep its
    // numbers.
    this.#loss = withLoss && { ...withLoss }
    let result: ReceiptResult | undefined
    try {
      result = await this.#publisher.publish(this.#draft)
    } catch (error) {
      // An error is expected when the connection was to break. The receipt, if there is one, is
      // then asked for over the new connection.
      if (!withLoss) throw error
    }
    if (withLoss) {
      // It may also have broken right after the answer.
      this.connection.close()
      await this.#connect()
    }
    // Settles what the journal still holds as unanswered. A receipt found here counts like a
    // direct answer, and anything else leaves result as it was.
    for (const pending of await this.#publisher.pending()) {
      const resolution = await this.#publisher.resolve(pending)
      if (resolution.kind === 'receipt') result = resolution.result
    }
    // Whatever has not arrived is still in the draft.
    if (!result) return
    for (const text of texts) this.#published.add(text)
    // After a conflict the changes are set over the newest version, so the next publication sends
    // them again. The draft is replaced there, not here.
    if (result.receipt.outcome === CONFLICT) return this.#catchUp()
    this.#draft.close()
    this.#draft = await newestDraft(this.connection.files)
  }

  /** Goes on over the newest version with all changes. */
  async #catchUp(): Promise<void> {
    const { files } = this.connection
    const read = await files.openSnapshot(await files.head())
    // Naming the path of every change carries them all over, also where the newest version has
    // changed the same file.
    const changed = this.#draft.changes().map((change) => change.path)
    const next = this.#draft.rebase(read.snapshot, await files.manifest(read), changed)
    await files.closeTransfer(read.transferId)
    // The old draft is closed only after the new one has been made from it.
    this.#draft.close()
    this.#draft = next
  }

  async #connect(): Promise<void> {
    // Cleared before connecting, as the lanes of the new connection look at the same field and
    // would break on what is left of the old loss.
    this.#loss = undefined
    const { home, binding } = this.#shared
    const road = roadTo(home, this.#principalId)
    // The lane opener is wrapped before it is used, so that no lane of this connection escapes the
    // counter.
    this.#breakWhenTold(road)
    this.connection = await connectMember(road, binding)
    const port = { binding, files: this.connection.files }
    this.#publisher = await OriginalFilePublisher.open(port, this.#principalId, 'https://cloud.example', this.#journal)
  }

  #breakWhenTold({ port }: MemberRoad): void {
    const open = port.openRelayLane
    port.openRelayLane = async (purpose) => {
      const pipe = await open(purpose)
      const trySendRecord = (record: Uint8Array) => {
        // Without a loss records simply pass. Otherwise each is counted, across all lanes of the
        // editor, and passes while the counter stays above zero.
        if (!this.#loss || --this.#loss.records > 0) return pipe.trySendRecord(record)
        if (this.#loss.arrives) pipe.trySendRecord(record)
        this.#loss = undefined
        pipe.close()
        // Reports success even if the record was dropped, so that the sender learns of the break
        // from the closed lane and not from this call.
        return true
      }
      return { ...pipe, trySendRecord }
    }
  }
}

async function letAgentWork(shared: TestHome, chat: string, runs: number): Promise<void> {
  const member = await connectMember(roadTo(shared.home, MEMBER), shared.binding)
  // The runs go one after another, each awaited until completed, so that the scripted turns fall
  // to them in pairs.
  for (let count = 0; count < runs; count++) {
    const run = await say(shared, member, chat, 'Go on')
    const hasEnded = () => expect(shared.device.journal.read(run).status).toBe('completed')
    await vi.waitFor(hasEnded)
  }
}

/** All texts of all versions. */
async function readVersions({ connection: { files } }: Editor): Promise<Set<string>> {
  const texts = new Set<string>()
  const { headRevision } = await files.head()
  for (let revision = 0n; revision < headRevision; revision++) {
    // versions gives those after the number it gets, so the first of them is the next one. With
    // the head at 3, the numbers 0, 1 and 2 lead to versions 1, 2 and 3.
    const [version] = await files.versions(revision)
    const read = await files.openSnapshot(version!.snapshot!)
    for (const { relativePath, node } of (await files.manifest(read)).entries) {
      if (node.case !== 'file') continue
      const { contentDigest, byteLength } = node.value
      // A piece counts as a whole text. That holds because the texts here are a few characters
      // long, such as "agent 0".
      const write = async (_: bigint, piece: Uint8Array) => void texts.add(Buffer.from(piece).toString())
      const sink = { write, commit: async () => {}, abort: async () => {} }
      await files.downloadFile(read, relativePath, contentDigest!.value, byteLength, sink)
    }
    await files.closeTransfer(read.transferId)
  }
  return texts
}

/** What can be read of the contents that a draft brings itself: all of them, or those of changed files. */
async function textsIn(draft: FileDraft, isChangedOnly = false): Promise<string[]> {
  const changed = new Set(draft.changes().map((change) => change.path))
  const texts: string[] = []
  for (const { relativePath, node } of draft.list()) {
    if (node.case !== 'file' || (isChangedOnly && !changed.has(relativePath))) continue
    const { source } = draft.file(relativePath)
    // A file without a source of its own has its content from the version below the draft, so
    // there is nothing of the draft's to read.
    if (source) texts.push(Buffer.from(await source.read(0n, Number(source.byteLength))).toString())
  }
  return texts
}
