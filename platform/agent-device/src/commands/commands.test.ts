/*
 * Exercises the conversation commands through the device's port, with a fresh device and one
 * started conversation for each test. The tests play both sides: chat and the port act for the
 * user, device.journal acts for the agent, and device.given lists the runs handed to the agent in
 * order. Where a restart matters, afterKill yields a second device that carries on from the first
 * one's state, and the test closes that one itself.
 */
import { randomUUID } from 'node:crypto'
import { ErrorCategory, ErrorCode } from '@quillstead/agent-protocol/common'
import { InteractionKind } from '@quillstead/agent-protocol/tool_records'
import { uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { afterEach, beforeEach, expect, test } from 'vitest'
import {
  openTestDevice,
  projectionOf,
  requestTool,
  startConversation,
  type TestDevice,
  userOf,
} from '../conversations.fixture.ts'
import { titleFrom } from '../ledger/conversation-title.ts'

const DAY_MS = 24 * 60 * 60 * 1000

/**
 * The device reads this variable through a closure, so assigning to it in a test moves the
 * device's time.
 */
let clock: number
let device: TestDevice
let chat: ReturnType<typeof userOf>
beforeEach(async () => {
  clock = Date.now()
  device = openTestDevice({ now: () => clock })
  chat = await startConversation(device.port)
})
afterEach(() => device.close())

/** The agent asks whether it may do something, and lets go of the run. */
function ask(run: string, kind = InteractionKind.APPROVAL): void {
  const { journal } = device
  const invocationId = requestTool(journal, run)
  const prompt = journal.store('{}', 'application/json')
  // Takes the earlier handover off the list, so that a test can see whether the answer hands the
  // run over again. The asking run must therefore be the first in the list.
  device.given.shift()
  journal.ask(run, { kind, invocationId, prompt, responseSchema: 'any' })
}

/**
 * Expects a pending question and takes the first one; with none the access throws.
 */
async function openQuestion(): Promise<string> {
  const { projection } = await device.port.getConversationReadBootstrap(chat.id)
  return projection.pending_interactions[0]!.interaction_id
}

test('the same command sent twice is one command, also after a crash', async () => {
  const features = { requested_model_class: 'chat.balanced', reasoning_summary: true, permission_mode: 'trusted' }
  // Fetches the head anew for each sending while message id and key stay fixed, as a real resend
  // would. The identity keeps only the conversation id from the guard, so a newer head doesn't
  // make it another command.
  const say = async (port: TestDevice['port'], text: string, choice: object = {}) => {
    const message = { message_id: uuid(1), content: { kind: 'text', text }, attachment_refs: [], ...choice }
    return port.submitMessage(chat.id, { ...(await userOf(port, chat.id).head()), ...features, ...message }, 'key')
  }
  const first = await say(device.port, 'Hello')
  expect(first.disposition).toBe('committed')

  const restarted = device.afterKill()
  expect(await say(restarted.port, 'Hello')).toEqual({ ...first, disposition: 'duplicate' })
  // Another model class and permission mode still give a duplicate, so these choices must stay
  // outside what is compared. The text is inside it, which is why 'Bye' under the same key is a
  // conflict below.
  const otherChoice = { requested_model_class: 'chat.fast', permission_mode: 'request_approval' }
  expect(await say(restarted.port, 'Hello', otherChoice)).toEqual({ ...first, disposition: 'duplicate' })
  const { projection } = await restarted.port.getConversationReadBootstrap(chat.id)
  expect(projection.messages).toHaveLength(1)
  await expect(say(restarted.port, 'Bye')).rejects.toMatchObject({ code: 'IDEMPOTENCY_CONFLICT' })
  restarted.close()
})

test('a key stands for a command in one conversation', async () => {
  const other = await startConversation(device.port)
  const rename = async ({ id, head }: typeof chat) =>
    device.port.setConversationTitle(id, { ...(await head()), title: 'Rome' }, 'key')
  await rename(chat)
  // Kept replies are looked up by tenant, operation and key, without the conversation. The second
  // rename therefore finds the first one's row, and only the conversation id within the identity
  // tells them apart.
  await expect(rename(other)).rejects.toMatchObject({ code: 'IDEMPOTENCY_CONFLICT' })
})

test('whoever registers a conversation later gets the reply to its creation', async () => {
  const { id } = await startConversation(device.port, { title: 'Plans' })
  const { latest_cursor: last_cursor } = await device.port.getConversation(id)
  // Only the id is passed here, not the title 'Plans'. It still matches the creation because the
  // title is blanked before the two are compared.
  expect(await device.port.reconcileDesktopConversationProvisioning(id)).toMatchObject({
    status: 'acknowledged',
    receipt: { disposition: 'duplicate', last_cursor, resources: [{ kind: 'conversation', id }] },
  })
})

test('whoever is a little behind may still speak, approve and cancel, but not past an archiving', async () => {
  // Taken before anything is said, and used for each command down to the late rename. It stays
  // acceptable as long as its sequence is not below the conversation's binding_seq.
  const old = await chat.head()
  const run = await chat.say('Hello')
  device.journal.begin(run)
  ask(run)
  const approval = { ...old, response: { kind: 'approval', decision: 'approve' } }
  await device.port.respondInteraction(await openQuestion(), approval, 'approve')
  await device.port.cancelRun(run, { ...old, reason: 'user_requested' }, 'cancel')
  await device.port.archiveConversation(chat.id, { ...old, active_run_policy: 'cancel_then_archive' }, 'archive')

  // The same head that was good enough for three commands is now too old, so archiving must have
  // raised binding_seq above it. The failure is retryable because a fresh head can cure it.
  const late = device.port.setConversationTitle(chat.id, { ...old, title: 'Late' }, 'title')
  await expect(late).rejects.toMatchObject({ code: 'CONVERSATION_SEQ_CONFLICT', retryable: true })
  await expect(chat.say('More')).rejects.toMatchObject({ code: 'CONVERSATION_ARCHIVED' })
})

test('messages wait for their turn, and those called off meanwhile are passed over', async () => {
  const [first, second, third] = [await chat.say('One'), await chat.say('Two'), await chat.say('Three')]
  // Only the first of the three runs is handed over; the other two wait until it ends.
  expect(device.given).toEqual([first])
  await chat.cancel(second)
  expect(device.journal.read(second).status).toBe('cancelled')
  device.journal.begin(first)
  // The first run has begun and the third still waits, so the reject policy refuses to archive.
  await expect(
    device.port.archiveConversation(chat.id, { ...(await chat.head()), active_run_policy: 'reject' }, 'archive'),
  ).rejects.toMatchObject({ code: 'RUN_TRANSITION_INVALID' })
  device.journal.end(first, { outcome: 'completed' })
  // Ending the first run hands over the third at once, with the cancelled second one skipped.
  expect(device.given).toEqual([first, third])
  await expect(chat.cancel(first)).rejects.toMatchObject({ code: 'RUN_TERMINAL' })
})

// The last column is the status of the tool call after the decision. Denying an approval cancels
// the call, but a no to a confirmation is itself an answer, so that call stays requested.
test.each([
  ['approved', 'approve', InteractionKind.APPROVAL, 'requested'],
  ['denied', 'deny', InteractionKind.APPROVAL, 'cancelled'],
  ['answered with no', 'deny', InteractionKind.CONFIRMATION, 'requested'],
] as const)('a question that is %s gives the run back to the agent', async (_, decision, kind, callStatus) => {
  const run = await chat.say('Tidy up')
  device.journal.begin(run)
  ask(run, kind)
  // Empty because ask removed the first handover. The single entry after the decision is thus a
  // new one.
  expect(device.given).toEqual([])
  const question = await openQuestion()
  expect(await device.port.getInteraction(question)).toMatchObject({ status: 'pending' })
  await chat.decide(question, decision)
  expect(device.given).toEqual([run])
  expect(device.journal.read(run).toolCalls).toMatchObject([{ status: callStatus }])
  expect(await device.port.getInteraction(question)).toMatchObject({ status: 'responded' })
  await expect(chat.decide(question, 'approve')).rejects.toMatchObject({ code: 'INTERACTION_NOT_PENDING' })
})

test('a question expires while the device is off, as if it had been denied', async () => {
  const run = await chat.say('Tidy up')
  device.journal.begin(run)
  ask(run)
  const question = await openQuestion()
  // The time jumps before the restart, so the question runs out with nobody answering. The new
  // device hands the run over by itself, and a later decision is told that the question expired,
  // not merely that it is no longer pending.
  clock += 31 * DAY_MS
  const restarted = device.afterKill()
  expect(restarted.given).toEqual([run])
  expect(restarted.journal.read(run).toolCalls).toMatchObject([{ status: 'cancelled' }])
  const late = userOf(restarted.port, chat.id).decide(question, 'approve')
  await expect(late).rejects.toMatchObject({ code: 'INTERACTION_EXPIRED' })
  restarted.close()
})

test('a pause ends in its time, even if the clock was set back', async () => {
  const run = await chat.say('Tidy up')
  device.journal.begin(run)
  const busy = { code: ErrorCode.DEPENDENCY_UNAVAILABLE, category: ErrorCategory.GENERAL, safeMessage: 'Busy' }
  device.journal.retryLater(run, { ...busy, retryable: true }, new Date(clock + 5000))
  // By the clock alone the pause would now last a day and five seconds. The restarted device must
  // hand the run over right away instead.
  clock -= DAY_MS
  const restarted = device.afterKill()
  expect(restarted.given).toEqual([run])
  restarted.close()
})

test('a repeated run is about the same message, and takes the way to the model that was used last', async () => {
  const route = (base_url: string) => ({
    model_selection: {
      route_kind: 'device_direct',
      connection_id: 'mine',
      model_id: 'large',
      provider: { base_url, api_format: 'openai' },
      credential_ref: 'quillstead-secure://model-credentials/mine',
      vision: false,
    },
  })
  const message = randomUUID()
  const run = await chat.say('Hello', message, route('https://old.example'))
  device.journal.begin(run)
  device.journal.end(run, { outcome: 'completed' })
  // This run counts as the last use of a route although it is cancelled, so the repeat below goes
  // to new.example and not to the old.example of the run it repeats.
  const next = await chat.say('Hello again', randomUUID(), route('https://new.example'))
  await chat.cancel(next)
  device.journal.end(next, { outcome: 'cancelled' })

  const repeated = await chat.retry(run, 1, message)
  expect(device.journal.read(repeated)).toMatchObject({
    message: { messageId: message },
    route: { provider: { baseUrl: 'https://new.example' } },
  })
  // The history of the repeat leaves out the run that it replaces, or the agent would see the same
  // message twice.
  expect([...device.journal.earlier(repeated)].map(({ runId }) => runId)).toEqual([next])

  device.journal.begin(repeated)
  device.journal.end(repeated, { outcome: 'completed' })
  // A route given with the repeat itself takes precedence over the one used last.
  const elsewhere = await chat.retry(repeated, 1, message, route('https://other.example'))
  expect(device.journal.read(elsewhere)).toMatchObject({ route: { provider: { baseUrl: 'https://other.example' } } })
})

test('what a message asks for and nobody can do is refused by name, and nothing of it stays', async () => {
  const before = await chat.head()
  const wishes = { requested_skill_refs: ['pptx@3', 'memo@1'] }
  // The refs are sent as pptx, memo and named as memo, pptx, so the message must not depend on the
  // order of sending.
  await expect(chat.say('Make slides', uuid(1), wishes)).rejects.toMatchObject({
    code: 'CAPABILITY_UNAVAILABLE',
    message: expect.stringContaining('memo@1, pptx@3 can’t be used'),
  })
  expect(await chat.head()).toEqual(before)
  // The message id of the refused attempt can be used again, which shows that it was not kept.
  await chat.say('Make slides', uuid(1))
})

// The first row shows that only the first line with text counts and that its gaps shrink to single
// spaces. Long titles end at 60 characters with the ellipsis included, and a space before the
// ellipsis is dropped. The family emoji consists of several code points, so the cut has to count
// what a reader sees as one character: 59 of the 70 remain.
test.each([
  ['\n  Plan   the\ttrip \nto Rome', 'Plan the trip'],
  ['Twelve words '.repeat(9), 'Twelve words Twelve words Twelve words Twelve words Twelve…'],
  ['👩‍👩‍👧'.repeat(70), `${'👩‍👩‍👧'.repeat(59)}…`],
  [' \n ', ''],
])('%j names a conversation %j', (text, title) => expect(titleFrom(text)).toBe(title))

test('a message of attachments alone has a text that everybody can read, and names its conversation', async () => {
  const picture = { schema_version: 'quillstead.product.agent.v1', media_type: 'image/png', base64: 'iVBORw0KGgo=' }
  const { content_ref } = await device.port.putContent(picture, 'picture')
  // The second attachment has no name, so the title has to come from the one that does.
  const attachment_refs = ['photo.png', ''].map((display_name) => ({ content_ref, display_name }))
  await chat.say('', uuid(1), { content: { kind: 'content_ref', content_ref }, attachment_refs })
  const { messages } = await projectionOf(device.port, chat.id)
  const text = await device.port.readContent(messages[0]!.content_ref)
  // The message's content is no longer the picture but a text of white space. Such a text yields
  // an empty title, which leaves the naming to the attachment.
  expect(Buffer.from(text).toString()).toMatch(/^\s+$/)
  expect(await device.port.getConversation(chat.id)).toMatchObject({ title: 'photo.png' })

  // Without attachments the picture would have to serve as the text itself, and that is refused.
  const picked = chat.say('', uuid(2), { content: { kind: 'content_ref', content_ref } })
  await expect(picked).rejects.toMatchObject({ code: 'INVALID_COMMAND' })
})

test('a conversation is named by its first message, unless the user has named it', async () => {
  await chat.say('Plan the trip')
  await chat.say('Where to?')
  expect(await device.port.getConversation(chat.id)).toMatchObject({ title: 'Plan the trip' })
  const named = await startConversation(device.port)
  await device.port.setConversationTitle(named.id, { ...(await named.head()), title: 'Rome' }, 'title')
  await named.say('Plan the trip')
  expect(await device.port.getConversation(named.id)).toMatchObject({ title: 'Rome' })
})
