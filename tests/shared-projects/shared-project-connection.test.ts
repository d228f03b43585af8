/*
 * Connects a member to a test home and checks what passes over that connection: conversations,
 * commands, files, and the way it ends. A test fills the home, calls `begin` and then connects as
 * MEMBER through a road. A read of a conversation is a snapshot: `openConversation` gives the
 * first, `refreshConversation` makes a newer one from it, and contents are fetched by the
 * references it holds. The last two tests count the open lanes, which must be back at zero once a
 * connection has ended or failed.
 */
import { createHash, randomUUID } from 'node:crypto'
import { create, toBinary } from '@bufbuild/protobuf'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import {
  HostedCommandAdmissionState,
  SharedExecutionEnvelopeSchema,
} from '@quillstead/agent-protocol/hosted_product_command'
import { WorkspaceHomeBindingSchema } from '@quillstead/agent-protocol/hosted_project'
import { WorkspaceTreeEntrySchema } from '@quillstead/agent-protocol/hosted_workspace'
import { OutputChannel } from '@quillstead/agent-protocol/records'
import {
  CancelRunCommandSchema,
  CreateConversationCommandSchema,
  SetConversationTitleCommandSchema,
} from '@quillstead/agent-protocol/runtime'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { sampleBinding } from '@quillstead/project-codec/records.fixture'
import { expect, test, vi } from 'vitest'
import { MEMBER, openTestHome, OWNER } from '../../platform/agent-device/src/projects/home/home.fixture.ts'
import type { SharedConversationRead } from '../../renderer/features/shared-projects/hosted/files/shared-project-history.ts'
import type { SharedProjectConnection } from '../../renderer/features/shared-projects/hosted/session/shared-project-connection.ts'
import { connectMember, roadTo } from './member-connection.ts'

const id = () => ({ value: randomUUID() })

async function textsOf(connection: SharedProjectConnection, read: SharedConversationRead): Promise<string[]> {
  const contents = read.snapshot.messages.map(({ content_ref }) => connection.readContent(read, content_ref))
  return (await Promise.all(contents)).map((bytes) => Buffer.from(bytes).toString())
}

/**
 * Each call draws a new command id. A command that is asked about later therefore has to be kept
 * and passed again, as `stop` is below.
 */
const commandFor = (conversationId: string) => ({
  commandId: id(),
  conversationGuard: { conversationId: { value: conversationId } },
})

test('a member speaks, watches the answer grow, and stops the work', async () => {
  const shared = openTestHome()
  const chat = await shared.conversation(true, 'Shall we write a novel?')
  shared.begin()
  const ben = await connectMember(roadTo(shared.home, MEMBER), shared.binding)
  const changes = vi.fn<(conversationId?: string) => void>()
  ben.subscribe(changes)
  const { conversations } = await ben.catalog()
  expect(conversations.map(({ title }) => title)).toEqual(['Shall we write a novel?'])
  const first = await ben.openConversation(chat)
  const [message] = first.snapshot.messages
  // A hundred reads of one reference are under way at once. The results are compared as strings,
  // so a set of size 1 means that all of them got the same content.
  const reads = Array.from({ length: 100 }, () => ben.readContent(first, message!.content_ref))
  expect(new Set((await Promise.all(reads)).map(String)).size).toBe(1)

  await ben.enterConversation(chat)
  const submission = { metadata: commandFor(chat), messageId: id(), content: { case: 'text' as const, value: 'Yes!' } }
  const envelope = create(SharedExecutionEnvelopeSchema, { startRun: { submission } })
  await ben.commands.submitExecution(toBinary(SharedExecutionEnvelopeSchema, envelope))
  // The result of submitting isn't looked at: whether the home takes the command is learnt by
  // waiting for its admission under the same command id.
  const { state } = await ben.commands.waitForAdmission(submission.metadata.commandId.value)
  expect(state).toBe(HostedCommandAdmissionState.ACCEPTED)
  await vi.waitFor(() => expect(changes).toHaveBeenCalledWith(chat))

  const second = await ben.refreshConversation(first)
  expect(await textsOf(ben, second)).toEqual(['Shall we write a novel?', 'Yes!'])
  const runId = second.snapshot.runs.at(-1)!.run_id
  // The test plays the agent: it begins the last run in the journal and writes the output itself,
  // so it decides when the answer grows.
  shared.device.journal.begin(runId)
  const output = { channel: OutputChannel.ASSISTANT_TEXT, messageId: randomUUID(), outputId: randomUUID() }
  const writer = shared.device.journal.openOutput(runId, output)
  let shown = second
  const seesAnswer = (text: string) =>
    vi.waitFor(async () => {
      // The older read is closed only after the newer one is there. If a refresh fails, `shown` is
      // still an open read from which the next attempt can start.
      const last = shown
      shown = await ben.refreshConversation(last)
      last.close()
      expect((await textsOf(ben, shown)).at(-1)).toBe(text)
    })
  writer.write('Once ')
  await seesAnswer('Once ')
  // Both pieces go to one output, so they must show as one message, 'Once upon a time', and not as
  // two.
  writer.write('upon a time')
  await seesAnswer('Once upon a time')

  const stop = create(CancelRunCommandSchema, { metadata: commandFor(chat), runId: { value: runId } })
  expect((await ben.cancelRun(stop)).ack).toBeDefined()
  expect((await ben.cancelRunStatus(stop)).ack).toBeDefined()
  expect((await ben.acknowledgeSeen(shown)).conversationId?.value).toBe(chat)
  const { scope } = decodeReply(WorkspaceHomeBindingSchema, ben.binding)
  // The proof is the SHA-256 digest of the binding's bytes, and the scope is decoded from those
  // same bytes, so the two belong together.
  const accessProof = createHash('sha256').update(ben.binding).digest()
  const [activity] = await ben.homeActivity([{ scope, accessProof }])
  // The owner's first message still waits for its answer.
  expect(activity!.summary).toMatchObject({ workspace_id: ben.workspaceId, active_executions: '1' })
})

test('a member begins a conversation and names it', async () => {
  const shared = openTestHome()
  shared.begin()
  const ben = await connectMember(roadTo(shared.home, MEMBER), shared.binding)
  const conversationId = randomUUID()
  const command = create(CreateConversationCommandSchema, {
    metadata: commandFor(conversationId),
    conversationId: { value: conversationId },
  })
  expect((await ben.createConversation(command)).participantId?.value).toBe(MEMBER)
  const metadata = commandFor(conversationId)
  const naming = create(SetConversationTitleCommandSchema, { metadata, title: 'Plan', origin: 1 })
  await ben.commands.setConversationTitle(naming, 1n)
  expect((await ben.catalog()).conversations).toMatchObject([{ title: 'Plan' }])
  await expect(ben.commands.context.view(conversationId, 1n)).rejects.toMatchObject({ code: 6 })
})

test('the files of the newest version are listed, read and opened', async () => {
  const shared = openTestHome()
  const text = Buffer.from('Once upon a time. '.repeat(10_000))
  // The order goes from the inside out: the tree entry names the file by its digest, so the bytes
  // are stored first, then the tree that lists them, and last the version that points to the tree.
  const contentDigest = { value: await shared.store.contents.add(text) }
  const node = { case: 'file' as const, value: { contentDigest, byteLength: BigInt(text.length) } }
  const tree = codec.joinWorkspaceTree([
    codec.encodeWorkspaceTreeEntry(create(WorkspaceTreeEntrySchema, { relativePath: 'novel.txt', node })),
  ])
  shared.store.addVersion({ revision: 1, tree: await shared.store.contents.add(tree), source: 0, principal: OWNER })
  shared.begin()
  const { fileQueries, workspaceId } = await connectMember(roadTo(shared.home, MEMBER), shared.binding)
  const target = { workspace_id: workspaceId }
  const { entries } = await fileQueries.listFiles(target, { scope: 'project' })
  expect(entries.map(({ name }) => name)).toEqual(['novel.txt'])
  const file = entries[0]!.file_ref
  expect(await fileQueries.inspectFile(target, file)).toMatchObject({ byte_length: text.length })
  // The sentence has 18 characters with its closing space, so a limit of 17 ends right after the
  // full stop. The whole file has 10,000 times 18, which is 180,000 bytes.
  expect((await fileQueries.readFile(target, { file_ref: file, limit: 17 })).text).toBe('Once upon a time.')
  const { primary } = await fileQueries.openFile(target, file)
  // This signal is aborted before the read begins, and the read must fail with the signal's own
  // reason. The 40 reads after it ask for the same content at once and must each get it whole.
  const leaving = AbortSignal.abort(new Error('left'))
  await expect(fileQueries.readContent(target, file, primary, { signal: leaving })).rejects.toThrow('left')
  const copies = Array.from({ length: 40 }, () => fileQueries.readContent(target, file, primary))
  for (const copy of await Promise.all(copies)) expect(text.equals(copy)).toBe(true)
  // The connection answers for its own workspace only: another id is refused, not met with an
  // empty list.
  await expect(fileQueries.listFiles({ workspace_id: randomUUID() }, { scope: 'project' })).rejects.toMatchObject({
    code: 'file_query_denied',
  })
})

test('whoever gives up waiting takes nothing from the others, and who may no longer see the project loses it', async () => {
  const shared = openTestHome()
  const chat = await shared.conversation(true, 'Hello')
  shared.begin()
  const road = roadTo(shared.home, MEMBER)
  const ben = await connectMember(road, shared.binding)
  const leaving = new AbortController()
  // Neither call is awaited here, so both are under way when the abort comes. They must end with
  // its reason, and the same catalog asked for without a signal must still arrive.
  const left = [ben.catalog(undefined, leaving.signal), ben.openConversation(chat, leaving.signal)]
  leaving.abort(new Error('left'))
  for (const each of left) await expect(each).rejects.toThrow('left')
  expect((await ben.catalog()).conversations).toHaveLength(1)

  // From here on the road no longer has authority. The next request fails, and that failure ends
  // the whole connection, which is why `stopped` settles without a call to `close`.
  road.hasAuthority = false
  await expect(ben.catalog()).rejects.toMatchObject({ code: 2 })
  await ben.stopped
  // The first reason stays: closing once more must not put 'later' in the place of the error with
  // code 2.
  ben.close(new Error('later'))
  expect(ben.closedReason).toMatchObject({ code: 2 })
  expect(road.openLanes).toBe(0)
})

test('no lane stays open when no connection comes of it', async () => {
  const shared = openTestHome()
  const other = roadTo(shared.home, MEMBER)
  // The road leads to the home of one project while the binding names another, so connecting has
  // to fail after the home has replied.
  const ofAnother = connectMember(other, sampleBinding())
  await expect(ofAnother).rejects.toThrow('Home replied for another project')

  const slow = roadTo(shared.home, MEMBER)
  const leaving = new AbortController()
  const { openRelayLane } = slow.port
  // The abort comes just as the content lane is asked for, and the lane is opened all the same. It
  // thus reaches someone who has already left and has to be closed again. The original function
  // was taken out beforehand, or this one would call itself.
  slow.port.openRelayLane = async (purpose) => {
    if (purpose === 'content') leaving.abort(new Error('left'))
    return openRelayLane(purpose)
  }
  await expect(connectMember(slow, shared.binding, leaving.signal)).rejects.toThrow('left')
  expect([other.openLanes, slow.openLanes]).toEqual([0, 0])
})
