/*
 * Runs the shared project commands against a scripted home, which answers from a function and
 * records what it was asked. The tests cover three stages: commands refused before a request goes
 * out, receipts that must match their command, and uploads that have to be cleaned up. The
 * commands share ids, metadata and revision 7n, so a test can change one field and know that this
 * field caused the refusal.
 */
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import {
  HostedCommandAdmissionState,
  SharedExecutionEnvelopeSchema,
} from '@quillstead/agent-protocol/hosted_product_command'
import { RunControlKind } from '@quillstead/agent-protocol/run_records'
import {
  CancelRunCommandSchema,
  EnqueueRunControlCommandSchema,
  ForkConversationContextCommandSchema,
  RespondInteractionCommandSchema,
  SetConversationTitleCommandSchema,
} from '@quillstead/agent-protocol/runtime'
import { digest, id } from '@quillstead/project-codec/records.fixture'
import { expect, test } from 'vitest'
import { scriptedHome, type ScriptedAnswer } from '../lanes/product-requests.fixture.ts'
import { createSharedProjectCommands, type SharedProjectCommands } from './shared-project-commands.ts'

const [COMMAND, CONVERSATION, RUN, INTERACTION] = [id(1), id(2), id(3), id(4)]
const metadata = { commandId: COMMAND, conversationGuard: { conversationId: CONVERSATION, expectedHomeEpoch: 1n } }

const cancelRun = create(CancelRunCommandSchema, { metadata, runId: RUN })
const respond = create(RespondInteractionCommandSchema, { metadata, interactionId: INTERACTION })
const fork = create(ForkConversationContextCommandSchema, { metadata, branchId: id(5) })
const rename = (title: string) => create(SetConversationTitleCommandSchema, { metadata, title, origin: 1 })
/**
 * Valid as it stands. The changes are spread last, so they can replace a default such as the text
 * content.
 */
const steer = (changes: MessageInitShape<typeof EnqueueRunControlCommandSchema> = {}) =>
  create(EnqueueRunControlCommandSchema, {
    metadata,
    runId: RUN,
    messageId: id(6),
    participantId: id(7),
    kind: 1,
    content: { case: 'text', value: 'and faster' },
    ...(changes as object),
  })

type Call = (commands: SharedProjectCommands) => Promise<unknown>
type Receipt = Extract<ScriptedAnswer, { value: object }>

const ack = { commandId: COMMAND }
/**
 * What the three kinds of receipt have in common. The revision equals the 7n with which the
 * commands are called.
 */
const named = { commandId: COMMAND, contextRevision: 7n, ack }
const runControl = (changes = {}): Receipt => ({ case: 'runControl', value: { ...named, runId: RUN, ...changes } })
const conversationControl = (changes = {}): Receipt => ({
  case: 'conversationControl',
  value: { ...named, conversationId: CONVERSATION, ...changes },
})
const interactionControl = (changes = {}): Receipt => ({
  case: 'interactionControl',
  value: { ...named, runId: RUN, interactionId: INTERACTION, ...changes },
})

// Each row pairs a command with the receipt kind that it expects. The title of 512 one-byte
// letters sits exactly on the byte limit and must still pass.
test.each<[string, Call, (changes?: object) => Receipt]>([
  ['cancelRun', (to) => to.cancelRun(cancelRun, 7n), runControl],
  ['enqueueRunControl', (to) => to.enqueueRunControl(steer(), 7n), runControl],
  [
    'respondInteraction',
    (to) => to.respondInteraction({ command: respond, runId: RUN, jsonResponse: '{}' }, 7n),
    interactionControl,
  ],
  ['setConversationTitle', (to) => to.setConversationTitle(rename('x'.repeat(512)), 7n), conversationControl],
  ['forkContext', (to) => to.context.fork(fork, 7n), conversationControl],
])('%s counts only with a receipt of its own', async (kind, call, receipt) => {
  const answerWith = async (answer: Receipt) => {
    const { requests, kinds } = scriptedHome(() => answer)
    await call(createSharedProjectCommands(requests))
    return kinds()
  }
  expect(await answerWith(receipt())).toEqual([kind])
  // Each entry breaks one condition of sendCommand: no acknowledgement, one for another command, a
  // receipt for another command, and revision 8 in place of 7.
  const others = [{ ack: undefined }, { ack: { commandId: id(9) } }, { commandId: id(9) }, { contextRevision: 8n }]
  for (const changes of others) {
    await expect(answerWith(receipt(changes))).rejects.toMatchObject({ name: 'SharedProjectError', code: 1 })
  }
  // A reply of another case altogether must fail too, even though it holds no field that could
  // contradict the command.
  await expect(answerWith({ case: 'closed', value: {} })).rejects.toThrow('identity')
})

test('a status may say that the command is still under way', async () => {
  // The same missing acknowledgement is refused for cancelRun in the table above. Here it passes
  // because the operation's name ends in "Status".
  const { requests, kinds } = scriptedHome(() => runControl({ ack: undefined }))
  await createSharedProjectCommands(requests).cancelRunStatus(cancelRun, 7n)
  expect(kinds()).toEqual(['cancelRunStatus'])
})

// These must fail in the page's own checks. The long title shows that bytes count and not
// characters: 257 times "é" is 514 bytes, over the limit of 512.
test.each<[string, Call]>([
  ['a title of spaces', (to) => to.setConversationTitle(rename('  '), 7n)],
  ['a title that is too long', (to) => to.setConversationTitle(rename('é'.repeat(257)), 7n)],
  ['a control of another kind', (to) => to.enqueueRunControl(steer({ kind: RunControlKind.UNSPECIFIED }), 7n)],
  ['a control that says nothing', (to) => to.enqueueRunControl(steer({ content: { case: 'text', value: '' } }), 7n)],
  ['a control with a file', (to) => to.enqueueRunControl(steer({ attachmentRefs: [{ name: 'a' } as object] }), 7n)],
  ['an empty answer', (to) => to.respondInteraction({ command: respond, runId: RUN, jsonResponse: '' }, 7n)],
  ['a private summary', (to) => to.context.fork({ ...fork, branchSummaryRef: { sha256: digest(1) } as never }, 7n)],
  ['a command without a name', (to) => to.cancelRun(create(CancelRunCommandSchema, { runId: RUN }), 7n)],
])('%s never leaves the page', async (_name, call) => {
  const { requests, asked } = scriptedHome(() => runControl())
  await expect(call(createSharedProjectCommands(requests))).rejects.toMatchObject({ code: 1 })
  // An empty record is the real proof, since a rejection alone could also come from a receipt that
  // didn't match.
  expect(asked).toEqual([])
})

test('a context that was asked for without a message has no message', async () => {
  const view = (anchor?: object) => {
    const head = { conversationId: CONVERSATION, homeEpoch: 1n }
    const { requests } = scriptedHome(() => ({ case: 'contextView', value: { head, contextRevision: 7n, anchor } }))
    return createSharedProjectCommands(requests).context.view(CONVERSATION.value, 7n)
  }
  // No message was asked for and none is named, so undefined equals undefined and the reply
  // counts. An anchor with an id breaks that equality.
  await view()
  await expect(view({ messageId: id(9) })).rejects.toThrow('Shared Context source changed identity')
})

const startRun = (text: string) => ({ submission: { metadata, content: { case: 'text' as const, value: text } } })
/**
 * Bytes written by toBinary are the form that executionCommandId compares against, so envelopes
 * made here pass the canonical check unless altered afterwards.
 */
const envelope = (fields: MessageInitShape<typeof SharedExecutionEnvelopeSchema>) =>
  toBinary(SharedExecutionEnvelopeSchema, create(SharedExecutionEnvelopeSchema, fields))

/**
 * A home that keeps the pieces it gets and confirms how many bytes have arrived. Through
 * `confirmed` a test can make it report another count than the true one.
 */
function receivingHome({ confirmed = (bytes: number) => bytes } = {}) {
  const received: Uint8Array[] = []
  const home = scriptedHome((operation) => {
    switch (operation.case) {
      case 'beginCommand':
        return { case: 'commandProgress', value: { transferId: operation.value.transferId } }
      case 'writeCommand': {
        const { transferId, offset, content } = operation.value
        // Copied because a piece may be a view of the sender's buffer, which submitExecution fills
        // with zeros at the end.
        received.push(content.slice())
        const receivedBytes = BigInt(confirmed(Number(offset) + content.length))
        return { case: 'commandProgress', value: { transferId, receivedBytes } }
      }
      case 'finishCommand':
        return { case: 'commandStatus', value: { commandId: COMMAND, state: 2, residentActive: true } }
      // The discard ends up here. Its answer doesn't matter, as submitExecution ignores it.
      default:
        return { case: 'closed', value: {} }
    }
  })
  return { ...home, received }
}

test('work is handed over in pieces, and what was sent of it is discarded at the end', async () => {
  const home = receivingHome()
  // With 40,000 letters the envelope is larger than one piece of 32,768 bytes and smaller than
  // two, hence the two writes expected below.
  const bytes = envelope({ startRun: startRun('x'.repeat(40_000)) })
  const status = await createSharedProjectCommands(home.requests).submitExecution(bytes)
  expect(status.state).toBe(HostedCommandAdmissionState.QUEUED)
  expect(home.kinds()).toEqual(['beginCommand', 'writeCommand', 'writeCommand', 'finishCommand', 'discardCommand'])
  expect(home.received.map(({ length }) => length)).toEqual([32_768, bytes.length - 32_768])
  expect(new Uint8Array(home.received.flatMap((piece) => [...piece]))).toEqual(bytes)
})

test('an upload that the home counts otherwise ends', async () => {
  const home = receivingHome({ confirmed: (bytes) => bytes - 1 })
  const submission = createSharedProjectCommands(home.requests).submitExecution(envelope({ startRun: startRun('x') }))
  await expect(submission).rejects.toThrow('Shared command upload is not contiguous')
  // The first wrong count stops the upload: finishCommand is never sent, but the discard still is.
  expect(home.kinds()).toEqual(['beginCommand', 'writeCommand', 'discardCommand'])
})

// Rows are named after the error they expect. The last one is a single byte over the limit of
// 262,144, and its size is refused before anything tries to decode it.
test.each<[string, Uint8Array]>([
  ['Multiple execution commands', envelope({ startRun: startRun('x'), action: { case: 'retryRun', value: {} } })],
  ['Missing original execution command', envelope({ action: { case: 'retryRun', value: {} } })],
  // The length of the text takes two bytes where one would do.
  ['Shared command must use its original canonical envelope', withLongLength(envelope({ startRun: startRun('x') }))],
  ['Shared command exceeds its byte limit', new Uint8Array(256 * 1024 + 1)],
])('%s', async (defect, bytes) => {
  const { requests, asked } = receivingHome()
  await expect(createSharedProjectCommands(requests).submitExecution(bytes)).rejects.toThrow(defect)
  // Not even a discard goes out, because these checks come before the transfer starts.
  expect(asked).toEqual([])
})

test('whoever waits for admission hears the last word, or that nobody works there', async () => {
  const { ACCEPTED, PREPARING } = HostedCommandAdmissionState
  const wait = async (...states: [state: number, residentActive: boolean][]) => {
    const { requests } = scriptedHome(() => {
      // One state is used up per request. A request too many would find the list empty, and taking
      // undefined apart throws, so needless polling fails the test.
      const [state, residentActive] = states.shift()!
      return { case: 'commandStatus', value: { commandId: COMMAND, state, residentActive } }
    })
    return (await createSharedProjectCommands(requests).waitForAdmission(COMMAND.value)).state
  }
  // PREPARING with an active resident means waiting on, so the second state is fetched. Without an
  // active resident the same state is returned at once.
  expect(await wait([PREPARING, true], [ACCEPTED, true])).toBe(ACCEPTED)
  expect(await wait([PREPARING, false])).toBe(PREPARING)
})

/**
 * Rewrites the length after the first tag in two bytes without changing its value. Setting the
 * high bit says that another byte follows, and that byte adds zero: 5 becomes 0x85 0x00, which
 * still reads as 5. This works only while the tag takes one byte and the length is below 128, so
 * the text in the envelope has to stay short.
 */
function withLongLength(bytes: Uint8Array): Uint8Array {
  const [tag, length] = bytes
  return new Uint8Array([tag!, length! | 0x80, 0, ...bytes.subarray(2)])
}
