/*
 * Runs a table of attempts, each against a test home of its own, and checks that the home refuses
 * or survives them. Some go through a member's connection, which join opens once the home has been
 * set up; others call the store, the lanes, the record queue or the tree code directly. Those
 * about speed compare processor time with the silence that clients put up with.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { create, toBinary } from '@bufbuild/protobuf'
import {
  HostedCommandAdmissionState as State,
  SharedExecutionEnvelopeSchema,
} from '@quillstead/agent-protocol/hosted_product_command'
import { WorkspaceTreeEntrySchema } from '@quillstead/agent-protocol/hosted_workspace'
import { LocalHostedLanePurpose as Purpose } from '@quillstead/agent-protocol/local_hosted_client'
import { OutputChannel } from '@quillstead/agent-protocol/records'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { SAMPLE_SCOPE } from '@quillstead/project-codec/records.fixture'
import { hold } from '@quillstead/test-model-provider/turns'
import { expect, test, vi } from 'vitest'
import { REFUSAL } from '../../platform/agent-device/src/projects/contract.ts'
import { MEMBER, openTestHome, type TestHome } from '../../platform/agent-device/src/projects/home/home.fixture.ts'
import { createHomes } from '../../platform/agent-device/src/projects/home/homes.ts'
import { createLenders } from '../../platform/agent-device/src/projects/lending/lenders.ts'
import { createSharedProjects } from '../../platform/agent-device/src/projects/shared-projects.ts'
import { addAgent } from '../../platform/agent-device/src/projects/agent/shared-agent.fixture.ts'
import { setOver } from '../../platform/agent-device/src/projects/versions/tree-changes.ts'
import { createWaitingRecords } from '../../platform/agent-device/src/projects/relay/waiting-records.ts'
import { walk } from '../../platform/agent-device/src/files/walk.ts'
import { commandFor, say } from './agent-runs.ts'
import { connectMember, roadTo } from './member-connection.ts'
import { newestDraft, put, textsOf } from './published-files.ts'

/** Then the clients of a device take it for dead. */
const MAX_SILENCE_MS = 4000

/** In milliseconds of this process's own: others may keep the machine busy meanwhile. */
function workSince(before: NodeJS.CpuUsage): number {
  // cpuUsage gives the difference to the earlier reading in microseconds: 1,500,000 of user and
  // 250,000 of system time come to 1750 ms.
  const { user, system } = process.cpuUsage(before)
  return (user + system) / 1000
}

/** What a member tries who speaks by a program of their own, and what the home makes of it. */
const ATTEMPTS: Record<string, (shared: TestHome) => Promise<void>> = {
  async 'to speak under the id of what the agent is saying'(shared) {
    const chat = await shared.conversation(true, 'Hello')
    const { journal, given } = shared.device
    // The run is begun by hand, without an agent, and its output is never closed. So the agent is
    // still speaking under this id when the member uses it.
    journal.begin(given[0]!)
    const messageId = randomUUID()
    const output = { channel: OutputChannel.ASSISTANT_TEXT, messageId, outputId: randomUUID() }
    journal.openOutput(given[0]!, output).write('The truth')
    const ben = await join(shared)
    const submission = {
      metadata: commandFor(chat),
      messageId: { value: messageId },
      content: { case: 'text', value: 'A lie' },
    } as const
    const envelope = create(SharedExecutionEnvelopeSchema, { startRun: { submission } })
    const answer = ben.commands.submitExecution(toBinary(SharedExecutionEnvelopeSchema, envelope))
    await expect(answer).resolves.toMatchObject({ state: State.NOT_ACCEPTED })
    // The two are the greeting and what the agent is saying. A third would mean that the lie was
    // taken in.
    expect((await ben.openConversation(chat)).snapshot.messages).toHaveLength(2)
  },

  async 'to have Git run a program where others open the files'(shared) {
    await shared.addFiles({ a: '1' })
    const ben = await join(shared)
    const draft = await newestDraft(ben.files)
    // Besides the plain spelling there is one in capitals, which is the same folder on file
    // systems that ignore case, and git~1, a short name that Windows can give to .git. An ordinary
    // .gitignore has to get through.
    await put(draft, {
      b: '2',
      '.git/config': 'x',
      'c/.GIT/hooks/post-checkout': 'x',
      'c/git~1': 'x',
      '.gitignore': 'b',
    })
    const { request, uploads, tree, digest } = draft.capture(MEMBER)
    for (const upload of uploads) await ben.files.uploadFile(upload.source, upload.digest)
    await ben.files.uploadTree(tree, digest)
    await ben.files.publish(request)
    expect(await textsOf(ben.files)).toEqual({ a: '1', b: '2', '.gitignore': 'b' })
  },

  async 'to have the agent go on after they were removed'(shared) {
    const chats = [await shared.conversation(true), await shared.conversation(true)] as const
    await shared.addFiles({ a: '1' })
    // The first run stays held in its request until release is called. The second turn is there to
    // be asked for only if the waiting run should start after all.
    const provider = await addAgent(shared, [[hold(), 'Done.'], ['Never said.']])
    const ben = await join(shared)
    await say(shared, ben, chats[0], 'First')
    // The first run must have reached the model before the second message is sent, so that the
    // second has something to wait for.
    await vi.waitFor(() => expect(provider.requests).toHaveLength(1))
    const waiting = await say(shared, ben, chats[1], 'Second')
    // Both changes to the members come before the release, so the first run can only end when
    // nobody is left who may have the second one done.
    shared.store.setMembers([shared.members.get(MEMBER)!])
    shared.store.setMembers([])
    provider.release()
    const { journal } = shared.device
    await vi.waitFor(() => expect(journal.read(waiting).status).toBe('failed'))
    // Still the one request of the first run: the waiting run failed without ever asking the
    // model.
    expect(provider.requests).toHaveLength(1)
  },

  async 'to open any number of lanes'(shared) {
    shared.begin()
    const projects = createSharedProjects(shared.device.store, path.join(shared.root, 'projects'))
    const homes = createHomes({ conversations: shared.device, projects, lenders: createLenders() })
    const projectId = SAMPLE_SCOPE.projectId.value
    const eve = { ...shared.members.get(MEMBER)!, principalId: randomUUID() }
    homes.setMembers(projectId, [shared.members.get(MEMBER)!, eve])
    const open = (principalId: string) => homes.open(projectId, Purpose.CONTENT, principalId)
    // 32 lanes of one member are allowed at a time, and the 33rd is refused. The limit counts for
    // each member, so Eve still gets a lane, and closing one of the 32 makes room for exactly that
    // member's next.
    const lanes = Array.from({ length: 32 }, () => open(MEMBER))
    expect(() => open(MEMBER)).toThrow(expect.objectContaining({ code: REFUSAL.tooMuch }))
    open(eve.principalId)
    lanes[0]!.close()
    open(MEMBER)
    homes.closeAll()
  },

  async 'to leave any number of empty records'() {
    const records = createWaitingRecords(10_000)
    // If only content counted, a thousand empty records would add up to 0 and add would never
    // return false. An empty record therefore has to cost something too.
    const taken = Array.from({ length: 1000 }, () => records.add(new Uint8Array()))
    expect(taken).toContain(false)
  },

  async 'to fill the disk'({ store }) {
    // Nothing is written here: the refusal has to follow from the announced size alone, before any
    // content arrives.
    await expect(store.contents.receive(new Uint8Array(32), 2 ** 50)).rejects.toMatchObject({ code: 'QUOTA_EXCEEDED' })
  },

  async 'to hold the device up with what Git is to ignore'({ folder }) {
    const deepest = path.join(folder, 'a/'.repeat(60))
    mkdirSync(deepest, { recursive: true })
    writeFileSync(path.join(deepest, 'b'), '')
    // Six times "any folders, then a", ending in a c that doesn't exist. A matcher that tries
    // every way to choose 6 of the 60 nested folders would go through some 50 million before it
    // gives up.
    writeFileSync(path.join(folder, '.gitignore'), `${'**/a/'.repeat(6)}c`)
    const before = process.cpuUsage()
    // The rule matches nothing, so both files must be found; the time only counts if the walk went
    // all the way down.
    const found = await Array.fromAsync(walk(folder, { folder, ownFolder: '', commandPath: '' }))
    expect(found.map(({ relative }) => path.basename(relative))).toEqual(['.gitignore', 'b'])
    expect(workSince(before)).toBeLessThan(MAX_SILENCE_MS)
  },

  async 'to hold the device up with folders in folders'() {
    const empty = codec.joinWorkspaceTree([])
    const newest = codec.joinWorkspaceTree(['a', 'b', 'c'].flatMap(nestedFolders))
    const before = process.cpuUsage()
    // Base and candidate are the same, so there is no change to carry over. What is measured is
    // the work on the newest tree with its 3 × 2047 = 6141 folders.
    await setOver(newest, { base: empty, candidate: empty, reads: [] })
    expect(workSince(before)).toBeLessThan(MAX_SILENCE_MS)
  },
}

test.each(Object.keys(ATTEMPTS))('a member tries %s', async (name) => {
  await ATTEMPTS[name]!(openTestHome())
})

function join(shared: TestHome) {
  // The home has to have begun before a lane is opened. Attempts prepare their files,
  // conversations and agent first and join afterwards.
  shared.begin()
  return connectMember(roadTo(shared.home, MEMBER), shared.binding)
}

/** As deep as paths may be. */
function nestedFolders(name: string): Uint8Array[] {
  // Depth 0 gives "a", depth 2 gives "a/a/a", and the last, 2046, a path of 2 × 2046 + 1 = 4093
  // characters. Each parent comes before its child.
  return Array.from({ length: 2047 }, (_, depth) => {
    const relativePath = `${name}/`.repeat(depth) + name
    const node = { case: 'directory', value: {} } as const
    return codec.encodeWorkspaceTreeEntry(create(WorkspaceTreeEntrySchema, { relativePath, node }))
  })
}
