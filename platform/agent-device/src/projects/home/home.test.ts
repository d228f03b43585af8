/*
 * Exercises a project's home through the lanes of its members and checks what an owner, a member
 * and a reader can see, change and hear of. Tests usually prepare conversations on the device,
 * call begin to share the workspace, and then compare the answers on the lanes with what the
 * ledger and journal hold. The helpers at the end act as a member's program. One carries a message
 * over in a transfer, another opens a snapshot and verifies it, and the rest read contents through
 * the transfer of that snapshot. Refusals are compared by code, so the wording of a message can
 * change freely.
 */
import { createHash, randomUUID } from 'node:crypto'
import { create, fromBinary, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import type { ContentRef } from '@quillstead/agent-protocol/common'
import { ConversationKind } from '@quillstead/agent-protocol/conversation_records'
import {
  HostedCommandAdmissionState as State,
  SharedExecutionEnvelopeSchema,
} from '@quillstead/agent-protocol/hosted_product_command'
import type { HostedProductRequestSchema } from '@quillstead/agent-protocol/hosted_product_transfer'
import { OutputChannel } from '@quillstead/agent-protocol/records'
import {
  type ConversationProjectionSnapshot,
  ConversationProjectionSnapshotSchema,
  GetConversationProjectionResponseSchema,
  SubmitMessageCommandSchema,
} from '@quillstead/agent-protocol/runtime'
import { ApprovalDecision, InteractionKind } from '@quillstead/agent-protocol/tool_records'
import { decodeProjectionWithChecksum } from '@quillstead/agent-runtime-product-client/page'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { expect, test } from 'vitest'
import { requestTool, startConversation } from '../../conversations.fixture.ts'
import { goalsOf } from '../../goals/goals.fixture.ts'
import { REFUSAL } from '../contract.ts'
import { MEMBER, openTestHome, OWNER, READER, type TestMember } from './home.fixture.ts'

type Operation = NonNullable<MessageInitShape<typeof HostedProductRequestSchema>['operation']>
/**
 * Leaves out the finished message type, so that the literals below can be spread and completed by
 * submit.
 */
type Submission = Exclude<MessageInitShape<typeof SubmitMessageCommandSchema>, { $typeName: string }>

const id = () => ({ value: randomUUID() })
/**
 * Holds the code alone. With toMatchObject the other fields of a failure are ignored.
 */
const refused = (code: number) => ({ case: 'failure', value: { code } })
const expectedContextRevision = 1n

test('members see what was chosen, and can neither read nor touch anything else', async () => {
  const shared = openTestHome()
  const chosen = await shared.conversation(true, 'Shall we write a novel?')
  const secret = await shared.conversation(false, 'The surprise for Ben')
  // The secret conversation spoke last, so the last run handed out is its run. The slice leaves
  // the list as it is.
  const [hidden] = shared.device.given.slice(-1)
  shared.begin()
  const ben = shared.member(MEMBER)

  const catalog = await ben.ask({ case: 'catalog', value: { limit: 32 } })
  // Arrays have to match in length too, so this one entry also proves that the secret conversation
  // isn't listed.
  const known = { conversations: [{ conversationId: { value: chosen }, title: 'Shall we write a novel?' }] }
  expect(catalog).toMatchObject({ case: 'catalog', value: known })
  const { snapshot, transferId } = await snapshotOf(ben, chosen)
  expect(await textsOf(ben, snapshot, transferId)).toEqual(['Shall we write a novel?'])

  // This is the owner's snapshot of the chosen conversation, taken to see that asking for it by id
  // gives exactly that one.
  const { snapshot: ofSecret } = await snapshotOf(shared.member(OWNER), chosen)
  // A real reference to the secret text. Knowing it must not be enough to read it.
  const secretText = shared.device.contents.store('The surprise for Ben', 'text/plain')
  // Some commands name their conversation only in this guard, such as a new title or archiving, so
  // the home has to look here as well.
  const guard = { conversationGuard: { conversationId: { value: secret } } }
  const metadata = { commandId: id(), ...guard }
  const attempts: Operation[] = [
    { case: 'enterConversation', value: { conversationId: { value: secret }, expectedContextRevision } },
    {
      case: 'createConversation',
      value: { command: { metadata, conversationId: { value: secret } }, expectedContextRevision },
    },
    { case: 'cancelRun', value: { command: { metadata, runId: { value: hidden! } }, expectedContextRevision } },
    { case: 'setConversationTitle', value: { command: { metadata, title: 'Mine' }, expectedContextRevision } },
    { case: 'archiveConversation', value: { command: { metadata }, expectedContextRevision } },
    {
      case: 'acknowledgeSeen',
      value: { contextRevision: 1n, renderedThrough: { conversationId: { value: secret }, homeEpoch: 1n } },
    },
  ]
  // The name of the attempt is part of the comparison, so a failing test shows which operation got
  // through.
  for (const attempt of attempts)
    expect([attempt.case, await ben.ask(attempt)]).toEqual([attempt.case, expect.objectContaining({ case: 'failure' })])
  expect(await submit(ben, secret, { content: { case: 'text', value: 'Tell me' } })).toMatchObject(
    refused(REFUSAL.notAllowed),
  )

  const open = { conversationId: { value: secret }, transferId: id() }
  expect(await ben.read({ case: 'openSnapshot', value: open })).toMatchObject(refused(REFUSAL.notAllowed))
  // The snapshot belongs to a conversation that Ben may read, but the content isn't part of it. A
  // content can be opened only through a snapshot that includes it.
  const content = { snapshotTransferId: { value: transferId }, transferId: id(), content: secretText }
  expect(await ben.read({ case: 'openContent', value: content })).toMatchObject(refused(REFUSAL.notAllowed))
  expect(ofSecret.conversationId?.value).toBe(chosen)
  // One target exists and is hidden, the other is made up. Both get the same message, so the
  // answer doesn't reveal whether something exists.
  for (const target of [{ conversationId: { value: secret } }, { workspaceId: id() }]) {
    const answer = await ben.files(randomUUID(), { case: 'list', value: { ...target, scope: 1, limit: 10 } })
    expect(answer).toMatchObject({ case: 'failure', value: { message: 'This is not a part of the project' } })
  }
  // One attempt tried to create a conversation under the secret id, and that must not have pulled
  // it into the project.
  expect(shared.store.hasConversation(secret)).toBe(false)
})

test('whoever writes is who the lane belongs to, and the home chooses how the agent works', async () => {
  const shared = openTestHome()
  const chat = await shared.conversation(true, 'Hello')
  shared.begin()
  const ben = shared.member(MEMBER)
  const { user_participant } = shared.device.ledger.conversation(chat)!
  // Everything here that Ben could claim is false: the participant is the owner's, and the model
  // is his own choice. The cast lets a selection through that the types would reject.
  const command: Submission = {
    messageId: id(),
    participantId: { value: user_participant },
    content: { case: 'text', value: 'I am Ada' },
    requestedModelClass: 'the.dearest',
    modelSelection: { modelId: 'spy', baseUrl: 'https://example.org', credentialRef: 'stolen' } as never,
  }
  // The actor claims to be the owner as well, so identity is forged in both the command and its
  // metadata.
  const metadata = { actor: { principalId: { value: OWNER } }, idempotencyKey: 'another' }
  const first = await submit(ben, chat, command, metadata)
  expect(first).toMatchObject({ case: 'commandStatus', value: { state: State.ACCEPTED, residentActive: true } })

  const { snapshot } = await snapshotOf(ben, chat)
  // The first message keeps the owner's participant. The second carries Ben's id, though his
  // command named the owner's.
  expect(snapshot.messages.map(({ participantId }) => participantId?.value)).toEqual([user_participant, MEMBER])
  // The newest run is the last in the snapshot. Its stored request shows what the home made of the
  // command before the agent got it.
  const run = shared.device.ledger.run(snapshot.runs.at(-1)!.runId!.value)!
  const request = fromBinary(SubmitMessageCommandSchema, run.request)
  expect(request).toMatchObject({ requestedModelClass: 'chat.balanced', participantId: { value: MEMBER } })
  expect(request.modelSelection).toBeUndefined()
  const sheet = shared.device.journal.read(run.id)
  expect(sheet).toMatchObject({ isShared: true, message: { speaker: { member: 'Ben' } } })

  // What belongs to the owner can't be attached by its name.
  const secret = shared.device.contents.store('The surprise', 'text/plain')
  // Three ways to slip in something of the owner's: as the message itself, as an attachment and as
  // a skill. The text is empty where the reference alone should be judged.
  for (const part of [
    { content: { case: 'contentRef', value: secret } },
    { content: { case: 'text', value: '' }, attachmentRefs: [{ contentRef: secret, displayName: 'a' }] },
    { content: { case: 'text', value: '' }, admissionSelection: { requestedSkillRefs: ['a'] } },
  ] satisfies Submission[]) {
    expect(await submit(ben, chat, { messageId: id(), ...part })).toMatchObject(refused(REFUSAL.notAvailable))
  }
})

test('a message that is sent again counts once, and what was refused stays refused', async () => {
  const shared = openTestHome()
  const chat = await shared.conversation(true, 'Hello')
  shared.begin()
  const ben = shared.member(MEMBER)
  // The message id stays the same in both sendings, as it does when a program repeats itself after
  // a lost answer.
  const message = { messageId: id(), content: { case: 'text', value: 'Go on' } } satisfies Submission
  const commandId = id()
  const statusOf = async () => (await ben.ask({ case: 'commandStatus', value: { commandId } })).value
  // Asking for a command the home has never received is no failure; it has a state of its own.
  expect(await statusOf()).toMatchObject({ state: State.UNSEEN })
  await submit(ben, chat, message, { commandId })
  // The head is noted after the first sending. If it is unchanged after the second, nothing was
  // added to the conversation.
  const { head } = shared.device.ledger.conversation(chat)!
  expect(await submit(ben, chat, message, { commandId })).toMatchObject({ value: { state: State.ACCEPTED } })
  expect(await statusOf()).toMatchObject({ state: State.ACCEPTED })
  expect(shared.device.ledger.conversation(chat)!.head).toBe(head)

  // The guard expects the conversation to be at 1000, far beyond where it is, so the command can't
  // be accepted.
  const late = { commandId: id(), conversationGuard: { expectedConversationSeq: 1000n } }
  const other = { ...message, messageId: id() }
  expect(await submit(ben, chat, other, late)).toMatchObject({ value: { state: State.NOT_ACCEPTED } })
  // Sent again without the impossible expectation, the message could pass. It is still refused,
  // because the outcome is kept under the command id.
  expect(await submit(ben, chat, other, { commandId: late.commandId })).toMatchObject({
    value: { state: State.NOT_ACCEPTED },
  })
})

test('only who has started the work stops it, or the owner', async () => {
  const shared = openTestHome()
  const chat = await shared.conversation(true, 'Hello')
  shared.begin()
  // All three get the rights of the member, so only who they are can make a difference. They have
  // to be in the map before their lanes are opened, since the home turns strangers away.
  const [ada, ben, eve] = [OWNER, MEMBER, randomUUID()].map((principalId) => {
    shared.members.set(principalId, { ...shared.members.get(MEMBER)!, principalId })
    return shared.member(principalId)
  })
  const start = async (who: TestMember) => {
    await submit(who, chat, { messageId: id(), content: { case: 'text', value: 'Work' } })
    // Read right after the message was sent, so the last run is the one it started.
    return (await snapshotOf(who, chat)).snapshot.runs.at(-1)!.runId!
  }
  // The default is evaluated at each call, so every stop is a new command unless the test passes
  // an id to ask about later.
  const stop = (who: TestMember, runId: { value: string }, commandId = id()) => {
    const command = { runId, metadata: { commandId } }
    return who.ask({ case: 'cancelRun', value: { command, expectedContextRevision } })
  }
  const run = await start(ben!)
  expect(await stop(eve!, run)).toMatchObject(refused(REFUSAL.notAllowed))
  const commandId = id()
  const receipt = { commandId, runId: run, ack: { commandId } }
  expect(await stop(ben!, run, commandId)).toMatchObject({ case: 'runControl', value: receipt })
  // The status is found by the id of Ben's command. Eve may not stop the run, but she may learn
  // that it was stopped.
  const status = { command: { runId: run, metadata: { commandId } }, expectedContextRevision }
  expect(await eve!.ask({ case: 'cancelRunStatus', value: status })).toMatchObject({ value: receipt })
  // The owner stops work that Ben started; the other way round is refused, though both have the
  // same rights in the map.
  expect(await stop(ada!, await start(ben!))).toMatchObject({ case: 'runControl' })
  expect(await stop(ben!, await start(ada!))).toMatchObject(refused(REFUSAL.notAllowed))
})

test('questions are answered by whoever has started the work, and leave for the device is given by its owner', async () => {
  const shared = openTestHome()
  const chat = await shared.conversation(true)
  shared.begin()
  const [ada, ben] = [shared.member(OWNER), shared.member(MEMBER)]
  await submit(ben, chat, { messageId: id(), content: { case: 'text', value: 'Work' } })
  const { journal, given } = shared.device
  // Takes the run and empties the list at once, so runs of earlier steps can't be mistaken for
  // later ones.
  const runId = { value: given.splice(0)[0]! }
  const ask = async (kind: InteractionKind) => {
    // The run is begun again for each question, which lets one run ask twice in this test.
    journal.begin(runId.value)
    const prompt = journal.store('{}', 'application/json')
    journal.ask(runId.value, { kind, invocationId: requestTool(journal, runId.value), prompt, responseSchema: 'a' })
    given.splice(0)
    // Taking the first one relies on no earlier question being open, so a question has to be
    // answered before the next is asked.
    return (await snapshotOf(ben, chat)).snapshot.pendingInteractions[0]!.interactionId!
  }
  const answer = (who: TestMember, interactionId: { value: string }, part: object) => {
    // The part is put into the command and beside it, because an answer may be a field of either
    // one. Callers then needn't know the level.
    const command = { metadata: { commandId: id() }, interactionId, ...part }
    const value = { command, runId, expectedContextRevision, ...part }
    return who.ask({ case: 'respondInteraction', value })
  }
  const selection = await ask(InteractionKind.SELECTION)
  const secret = shared.device.contents.store('The surprise', 'text/plain')
  // Ben may answer this question, so the refusal is about the form: an answer can't point to a
  // content by reference.
  const byReference = { response: { response: { case: 'content', value: secret } } }
  expect(await answer(ben, selection, byReference)).toMatchObject(refused(REFUSAL.invalid))
  const answered = await answer(ben, selection, { jsonResponse: '"a"' })
  expect(answered).toMatchObject({ case: 'interactionControl', value: { interactionId: selection, runId } })

  // Ben started the work and still can't approve, while the owner can without having started it.
  // His refused attempt leaves the question open, or her answer would find nothing.
  const approval = await ask(InteractionKind.APPROVAL)
  const yes = { response: { response: { case: 'approval', value: ApprovalDecision.APPROVE } } }
  expect(await answer(ben, approval, yes)).toMatchObject(refused(REFUSAL.notAllowed))
  expect(await answer(ada, approval, yes)).toMatchObject({ case: 'interactionControl' })
})

test('whoever may only read changes nothing, and whoever is removed reads nothing', async () => {
  const shared = openTestHome()
  const chat = await shared.conversation(true, 'Hello')
  shared.begin()
  const reader = shared.member(READER)
  const { head } = shared.device.ledger.conversation(chat)!
  // The guard names a conversation that the reader can see, so these refusals come from missing
  // rights and not from a hidden conversation.
  const metadata = { commandId: id(), conversationGuard: { conversationId: { value: chat } } }
  const conversationId = id()
  const attempts: Operation[] = [
    { case: 'enterConversation', value: { conversationId: { value: chat }, expectedContextRevision } },
    { case: 'createConversation', value: { command: { metadata, conversationId }, expectedContextRevision } },
    { case: 'setConversationTitle', value: { command: { metadata, title: 'Mine' }, expectedContextRevision } },
    { case: 'archiveConversation', value: { command: { metadata }, expectedContextRevision } },
  ]
  for (const attempt of attempts) expect(await reader.ask(attempt)).toMatchObject(refused(REFUSAL.notAllowed))
  // The command is empty, and still the answer is that it isn't allowed.
  expect(await submit(reader, chat, {})).toMatchObject(refused(REFUSAL.notAllowed))
  // The same head as before the attempts shows that none of them left a trace in the conversation.
  expect(shared.device.ledger.conversation(chat)!.head).toBe(head)

  // The snapshot is opened while the reader still belongs to the project. After the removal even
  // this open transfer gives nothing more, so membership counts at each request and not just at
  // the opening.
  const { transferId } = await snapshotOf(reader, chat)
  shared.members.delete(READER)
  expect(await reader.ask({ case: 'catalog', value: { limit: 1 } })).toMatchObject(refused(REFUSAL.notAllowed))
  const read = { transferId: { value: transferId }, offset: 0n }
  expect(await reader.read({ case: 'read', value: read })).toMatchObject(refused(REFUSAL.notAllowed))
  // Lanes that were open answer with a refusal, but new ones can't be opened at all.
  expect(() => shared.member(READER)).toThrow()
})

test('a member creates a conversation, names it, and the owner has it among their own', async () => {
  const shared = openTestHome()
  shared.begin()
  const ben = shared.member(MEMBER)
  const conversationId = id()
  const metadata = { commandId: id(), conversationGuard: { conversationId } }
  // The kind and the workspace are wrong on purpose. The conversation must come out as a direct
  // one in the project's own workspace.
  const command = { metadata, conversationId, kind: ConversationKind.AUTOMATION, workspaceId: id() }
  const creation = { command, expectedContextRevision }
  const participant = { conversationId, contextRevision: 1n, participantId: { value: MEMBER } }
  // The same command is sent twice and has to get the same answer, instead of an error because the
  // conversation exists.
  for (const attempt of [1, 2]) {
    const answer = await ben.ask({ case: 'createConversation', value: creation })
    expect([attempt, answer]).toMatchObject([attempt, { case: 'conversationParticipant', value: participant }])
  }
  // Naming needs a command id of its own, since the spread metadata would bring the id of the
  // creation. The spaces around the title are there to be trimmed.
  const naming = { command: { metadata: { ...metadata, commandId: id() }, title: ' Plan ' }, expectedContextRevision }
  expect(await ben.ask({ case: 'setConversationTitle', value: naming })).toMatchObject({ case: 'conversationControl' })
  // The principal is the owner, although Ben created the conversation.
  const expected = { principal: OWNER, workspace: shared.workspaceId, kind: ConversationKind.DIRECT, title: 'Plan' }
  expect(shared.device.ledger.conversation(conversationId.value)).toMatchObject(expected)
})

test('an answer is seen growing, by what has changed, and leaves nothing behind', async () => {
  const shared = openTestHome()
  const chat = await shared.conversation(true, 'Hello')
  const { journal, store } = shared.device
  const [run] = shared.device.given
  journal.begin(run!)
  const output = { channel: OutputChannel.ASSISTANT_TEXT, messageId: randomUUID(), outputId: randomUUID() }
  const writer = journal.openOutput(run!, output)
  // Part of the answer is written before the project is shared, so the first snapshot catches it
  // half grown.
  writer.write('Once ')
  shared.begin()
  const ben = shared.member(MEMBER)
  // The watch starts before the second write, so that change can't slip by unnoticed.
  const next = await ben.watch()
  const before = await snapshotOf(ben, chat)
  expect(await textsOf(ben, before.snapshot, before.transferId)).toEqual(['Hello', 'Once '])

  // Counts the rows directly in the database, as no request of a member would show what was stored
  // on the side.
  const countContents = () => store.first<{ count: number }>('SELECT count(*) AS count FROM content')!.count
  const contents = countContents()
  writer.write('upon a time')
  expect(await next()).toBe(chat)
  // The earlier snapshot serves as the base, so the home can send just the difference.
  const after = await snapshotOf(ben, chat, before)
  expect(after.isDelta).toBe(true)
  expect(await textsOf(ben, after.snapshot, after.transferId)).toEqual(['Hello', 'Once upon a time'])
  // Counted after the first snapshot and again at the end: the growing text and the second
  // snapshot have added no stored content.
  expect(countContents()).toBe(contents)
})

test('members hear of new versions of the files', async () => {
  const shared = openTestHome()
  shared.begin()
  // Watching comes before the files are added. It also shows that reading rights are enough to be
  // told.
  const next = await shared.member(READER).watch()
  await shared.addFiles({ 'plan.txt': 'Write' })
  expect(await next()).toBe('')
})

test('each member has unread marks of their own, and telling the same again changes nothing', async () => {
  const shared = openTestHome()
  const chat = await shared.conversation(true, 'Hello')
  const [run] = shared.device.given
  shared.device.journal.begin(run!)
  // The finished run is what makes the conversation count as unread, once for each member.
  shared.device.journal.end(run!, { outcome: 'completed' })
  shared.begin()
  const [ben, reader] = [shared.member(MEMBER), shared.member(READER)]
  const unreadOf = async (who: TestMember) => {
    const { value } = await who.ask({ case: 'catalog', value: { limit: 1 } })
    return value as { conversations: { head: object; activity: { unread: { count: number } } }[] }
  }
  const [conversation] = (await unreadOf(ben)).conversations
  expect(conversation).toMatchObject({ activity: { unread: { count: 1 } } })
  // Ben reports having seen everything up to the head that the catalog gave him.
  const seen = { contextRevision: 1n, renderedThrough: conversation!.head }
  const acknowledge = async () => (await ben.ask({ case: 'acknowledgeSeen', value: seen })).value
  expect(await acknowledge()).toMatchObject({ receipt: { conversationId: { value: chat }, changed: true } })
  // The same position again is accepted, but reports that nothing has changed.
  expect(await acknowledge()).toMatchObject({ receipt: { changed: false } })
  expect(await unreadOf(ben)).toMatchObject({ conversations: [{ activity: { unread: { count: 0 } } }] })
  expect(await unreadOf(reader)).toMatchObject({ conversations: [{ activity: { unread: { count: 1 } } }] })
  // The owner's own list on the device still counts one unread, so reading by a member doesn't
  // clear it there either.
  const own = await shared.device.port.listConversationCatalogV2({
    workspace_id: shared.workspaceId,
    lifecycle: 'active',
  })
  expect(own).toMatchObject({ conversations: [{ unread: { count: 1 } }] })
})

test('nothing but shared work begins in a shared workspace, and goals there say why they rest', async () => {
  const shared = openTestHome()
  const { port, journal, given } = shared.device
  // Started through the device's port and never added to the project: it is the owner's private
  // conversation in the workspace.
  const chat = await startConversation(port, { workspace_id: shared.workspaceId })
  const goals = goalsOf(shared.device, chat.id)
  const run = await chat.say('Write a book')
  // The goal is started while the workspace is still private. The run ends only after sharing has
  // begun, and that is when the goal has to rest.
  await goals.start(run)
  shared.begin()
  journal.begin(run)
  journal.end(run, { outcome: 'completed' })
  // One matcher serves both the resting goal and the refused message, so both have to name the
  // project that is in the way.
  const reason = expect.stringContaining('shared as “Novel”')
  expect(await goals.current()).toMatchObject({ pursuit: { waitBarrier: { reason } } })
  await expect(chat.say('Do this')).rejects.toMatchObject({ code: 'WORKSPACE_SHARED', message: reason })
  // Only the first run was ever handed out. Neither the goal nor the refused message has started
  // another.
  expect(given).toEqual([run])
})

test('records that no program of ours sends end the lane', async () => {
  const shared = openTestHome()
  const ben = shared.member(MEMBER)
  // Sent past the client's helpers, which could only build proper requests.
  ben.control.send(Uint8Array.of(1, 2, 3))
  await expect(ben.control.receive()).rejects.toThrow('closed')
  // Once the lane has ended, sending throws. It doesn't answer false, as a full lane would.
  expect(() => ben.control.send(Uint8Array.of(1))).toThrow()
})

/** Sends a message as programs of members do. Whatever the member leaves out is left out. */
async function submit(
  who: TestMember,
  conversationId: string,
  command: Submission,
  metadata: Submission['metadata'] = {},
) {
  // The guard is taken apart from the rest so that both can be merged with defaults. A test that
  // passes only expectedConversationSeq keeps the conversation id, and one that passes a command
  // id replaces the random one.
  const { conversationGuard, ...rest } = metadata as { conversationGuard?: object }
  const guard = { conversationId: { value: conversationId }, ...conversationGuard }
  const submission = { ...command, metadata: { commandId: id(), ...rest, conversationGuard: guard } }
  const envelope = create(SharedExecutionEnvelopeSchema, { startRun: { submission } })
  const bytes = toBinary(SharedExecutionEnvelopeSchema, envelope)
  // New for each call even if the command id repeats, so sending again is a second transfer of the
  // same command.
  const transferId = id()
  // The digest covers the whole encoded envelope and is announced together with the length before
  // any bytes follow.
  const digest = { value: createHash('sha256').update(bytes).digest() }
  const announcement = { transferId, byteLength: BigInt(bytes.length), encodedDigest: digest }
  const begun = await who.ask({ case: 'beginCommand', value: announcement })
  // A refusal at this point ends the matter: no transfer has begun, so there is nothing to write
  // or discard.
  if (begun.case === 'failure') return begun
  await who.ask({ case: 'writeCommand', value: { transferId, content: bytes } })
  const answer = await who.ask({ case: 'finishCommand', value: { transferId } })
  // The transfer is discarded whether the command was accepted or not. The answer was taken
  // before, so it outlives the transfer.
  await who.ask({ case: 'discardCommand', value: { transferId } })
  return answer
}

/**
 * The image holds the complete bytes even if they came as a difference, so each result can be the
 * base of the next snapshot.
 */
interface Opened {
  transferId: string
  image: Uint8Array
  snapshot: ConversationProjectionSnapshot
  isDelta: boolean
}

/** Checks what pages check. */
async function snapshotOf(who: TestMember, conversationId: string, base?: Opened): Promise<Opened> {
  const transferId = id()
  const baseTransferId = base && { value: base.transferId }
  const request = { conversationId: { value: conversationId }, transferId, baseTransferId }
  const answer = await who.read({ case: 'openSnapshot', value: request })
  if (answer.case !== 'snapshot') throw new Error(`The home answers ${JSON.stringify(answer)}`)
  const { byteLength, delta, encodedDigest, cursor } = answer.value
  // With a difference the transfer holds only that, so its length counts and not that of the full
  // snapshot.
  const read = await readAll(who, transferId.value, Number(delta?.byteLength ?? byteLength))
  const image = delta ? codec.applyHostedProductDelta(base!.image, read) : read
  // The digest belongs to the full image, so it also proves that a difference was applied to the
  // right base.
  expect(createHash('sha256').update(image).digest()).toEqual(Buffer.from(encodedDigest!.value))
  const snapshot = fromBinary(ConversationProjectionSnapshotSchema, image)
  const response = create(GetConversationProjectionResponseSchema, { snapshot, snapshotCursor: cursor })
  // Called for its checks alone: it rejects if the snapshot and its checksum don't agree, and the
  // result isn't used.
  await decodeProjectionWithChecksum(toBinary(GetConversationProjectionResponseSchema, response))
  return { transferId: transferId.value, image, snapshot, isDelta: delta !== undefined }
}

async function textsOf(who: TestMember, { messages }: ConversationProjectionSnapshot, snapshot: string) {
  const texts: string[] = []
  // Read one after another, because the content lane takes the next record as the answer to the
  // last request.
  for (const { contentRef } of messages) texts.push(await contentOf(who, snapshot, contentRef!))
  return texts
}

async function contentOf(who: TestMember, snapshot: string, content: ContentRef): Promise<string> {
  const transferId = id()
  const request = { snapshotTransferId: { value: snapshot }, transferId, content }
  expect(await who.read({ case: 'openContent', value: request })).toMatchObject({ case: 'content' })
  // The pieces are joined before they become text, so a character split between two pieces comes
  // out whole.
  return Buffer.from(await readAll(who, transferId.value, Number(content.byteLength))).toString()
}

async function readAll(who: TestMember, transferId: string, length: number): Promise<Uint8Array> {
  const pieces: Uint8Array[] = []
  // Moves on by the size of the piece that came, as the home decides how much it sends. Ten bytes
  // in pieces of 4, 4 and 2 are read at 0, 4 and 8; a length of zero sends no request.
  for (let offset = 0; offset < length; offset += pieces.at(-1)!.length) {
    const read = { transferId: { value: transferId }, offset: BigInt(offset) }
    const { value } = await who.read({ case: 'read', value: read })
    pieces.push((value as { content: Uint8Array }).content)
  }
  return Buffer.concat(pieces)
}
