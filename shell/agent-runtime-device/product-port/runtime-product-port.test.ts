/*
 * Tests what the port checks around a call: the parts it needs before it exists, the caller's
 * place in the conversation, and the command that the control plane hands back. Each case builds a
 * fresh port from fixture handlers that play the device, with a control plane whose retryRun
 * preparation is replaced where needed. retryRun serves as the sample write throughout.
 */
import { fromBinary } from '@bufbuild/protobuf'
import { ContextTransportNamespaceHintSchema } from '@quillstead/agent-protocol/context_transport'
import { ParticipantKind } from '@quillstead/agent-protocol/conversation_records'
import { expect, test, vi } from 'vitest'
import { id, TIME } from '@quillstead/agent-runtime-product-client/messages.fixture'
import {
  ACK,
  CONVERSATION,
  conversationReply,
  createTestPort,
  CURSOR,
  PRINCIPAL,
  testControlPlane,
} from './port.fixture.ts'
import { createRuntimeProductPort } from './runtime-product-port.ts'

test('a port is made only when nothing is missing', () => {
  const refused = (code: string) => expect.objectContaining({ code })
  // Several parts are missing here, yet the error carries one code, that of the first blocker.
  expect(() => createRuntimeProductPort({})).toThrow(refused('RUNTIME_SERVICE_CLIENT_UNAVAILABLE'))
  expect(() => createTestPort({}, { controlPlane: null })).toThrow(
    refused('BACKEND_DEVICE_COMMAND_CONTROL_PLANE_UNAVAILABLE'),
  )
  // An empty mapping is still a given one, so it's refused while the port is made and not at the
  // first operation.
  expect(() => createTestPort({}, { productProtocol: {} as never })).toThrow(refused('INVALID_PRODUCT_PROTOCOL'))
})

const retry = {
  schema_version: 'quillstead.product.agent.v1',
  expected_cursor: CURSOR,
  requested_model_class: 'chat.balanced',
  reasoning_summary: false,
  permission_mode: 'trusted',
  source_message_id: CONVERSATION,
  expected_attempt_number: 1,
}

test('the control plane learns of the active branch, at the epoch that the sender saw', async () => {
  // Wraps the fixture's own preparation, so the retry can run on to its ACK while the arguments
  // are recorded. Both calls of hintFor share this spy, hence lastCall below.
  const prepareRetryRun = vi.fn(testControlPlane().prepareRetryRun)
  const hintFor = async (reply: object) => {
    const handlers = { retryRun: () => ACK, getConversation: () => reply }
    const port = createTestPort(handlers, { controlPlane: { ...testControlPlane(), prepareRetryRun } })
    // Epoch 7 is set in the request alone. Finding 7n in the hint shows that the value comes from
    // the sender's cursor.
    const request = { ...retry, expected_cursor: { ...CURSOR, home_epoch: '7' } }
    await port.retryRun(CONVERSATION, CONVERSATION, request, 'key')
    const text = prepareRetryRun.mock.lastCall![0].transportNamespace as string
    return fromBinary(ContextTransportNamespaceHintSchema, Buffer.from(text, 'base64'))
  }
  expect(await hintFor(conversationReply({}, { activeContextBranchId: id(8) }))).toMatchObject({
    conversationId: { value: CONVERSATION },
    ownershipEpoch: 7n,
    activeContextBranchId: id(8),
  })
  // Without an active branch the field must stay unset.
  expect((await hintFor(conversationReply())).activeContextBranchId).toBeUndefined()
})

const user = { participantId: id(5), kind: ParticipantKind.USER, principalRef: { value: PRINCIPAL }, joinedAt: TIME }

// Each row breaks one condition: the sender must match exactly one participant, who is a user,
// hasn't left and bears the actor's principal id.
test.each([
  ['takes part twice', [user, { ...user, participantId: id(6) }]],
  ['has left', [{ ...user, leftAt: TIME }]],
  ['is another one', [{ ...user, principalRef: id(99) }]],
  ['is an agent', [{ ...user, kind: ParticipantKind.AGENT }]],
])('nothing is prepared for a user who %s', async (_, participants) => {
  const prepareRetryRun = vi.fn()
  const port = createTestPort(
    { getConversation: () => conversationReply({ participants }) },
    { controlPlane: { ...testControlPlane(), prepareRetryRun } },
  )
  await expect(port.retryRun(CONVERSATION, CONVERSATION, retry, 'key')).rejects.toMatchObject({
    code: 'AUTHENTICATED_PARTICIPANT_UNAVAILABLE',
  })
  // The order matters: the participant is checked first, so the control plane isn't asked to sign
  // anything for an outsider.
  expect(prepareRetryRun).not.toHaveBeenCalled()
})

// Each row replaces one field of an otherwise unchanged command. 'CgB=' differs from 'CgA=' only
// in bits that the padding leaves over, which a lenient base64 decoder would drop silently. The
// last row is one byte above the limit, counted before encoding.
test.each([
  ['another method', { method: 'submitMessage' }],
  ['no bytes', { commandBase64: '' }],
  ['a line break', { commandBase64: 'CgA=\n' }],
  ['stray bits', { commandBase64: 'CgB=' }],
  ['the other alphabet', { commandBase64: '-_-_' }],
  ['no message', { commandBase64: '////' }],
  ['more than 4 MiB', { commandBase64: Buffer.alloc(4 * 1024 * 1024 + 1).toString('base64') }],
])('a prepared command with %s is refused', async (_, change) => {
  const prepareRetryRun = async () => ({ method: 'retryRun', commandBase64: 'CgA=', ...change })
  const port = createTestPort({}, { controlPlane: { ...testControlPlane(), prepareRetryRun } })
  await expect(port.retryRun(CONVERSATION, CONVERSATION, retry, 'key')).rejects.toMatchObject({
    code: 'INVALID_PREPARED_DEVICE_COMMAND',
  })
})
