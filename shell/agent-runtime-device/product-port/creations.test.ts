/*
 * Drives the creation and reconciliation of conversations through a port over an in-memory device.
 * `setUp` builds that port and hands back the commands the device took along with spies on the
 * control plane and on the commit callback. A direct conversation goes to the device without the
 * control plane and is reported through the callback, while an automation is acknowledged to the
 * control plane. Reconciliation sends the creation again as a recovery and turns what the device
 * says into either an acknowledged receipt or `not_desktop_owned`.
 */
import type { DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { DeviceFailure, type FailureCode } from '@quillstead/agent-device/src/failure'
import { commandId } from '@quillstead/agent-protocol/command-id'
import type { CreateConversationCommand } from '@quillstead/agent-protocol/runtime'
import { id, uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { expect, test, vi } from 'vitest'
import {
  ACK,
  CONVERSATION,
  conversationReply,
  createTestPort,
  DEVICE,
  TENANT,
  testControlPlane,
} from './port.fixture.ts'

/**
 * The empty title is deliberate: a reconciliation asks with an empty title too, so this same
 * object serves as its expected request.
 */
const request = {
  schema_version: 'quillstead.product.agent.v1',
  kind: 'direct',
  title: '',
  conversation_id: CONVERSATION,
}
/**
 * A direct conversation is accepted only under a key that ends in its own id. The table of
 * refusals below tries a key without the prefix and one with another id.
 */
const KEY = `desktop-rust-create:${CONVERSATION}`

/**
 * Handlers given here are spread after the two default ones, so a test can replace the recovery or
 * add an answer to `getConversation`.
 */
function setUp(handlers: DeviceHandlers = {}) {
  const commands: CreateConversationCommand[] = []
  // `push` returns the new length, which the comma drops, so the device always answers `ACK`.
  // Creation and recovery share this function, and `commands` therefore holds both in the order
  // they arrived.
  const take = (command: CreateConversationCommand) => (commands.push(command), ACK)
  // One spy serves both acknowledgements, so a single check that it wasn't called rules out either
  // of them.
  const acknowledged = vi.fn(async () => {})
  const committed = vi.fn()
  const controlPlane = {
    ...testControlPlane(),
    prepareCreateConversation: vi.fn(testControlPlane().prepareCreateConversation),
    acknowledgeCreateConversation: acknowledged,
    acknowledgeRecoveredConversationCreation: acknowledged,
  }
  const port = createTestPort(
    { createConversation: take, recoverConversationCreation: take, ...handlers },
    { controlPlane, onPrivateConversationCommitted: committed },
  )
  return { port, commands, controlPlane, acknowledged, committed }
}

test('a private conversation is created on the device alone, and reported at once', async () => {
  const { port, commands, controlPlane, acknowledged, committed } = setUp()
  // Taken before the call, so that the issue time in the command can't be earlier unless it came
  // from somewhere other than the present clock.
  const before = Date.now()
  const receipt = await port.createConversation({ ...request, workspace_id: uuid(20) }, KEY)
  expect(receipt).toMatchObject({ disposition: 'committed' })
  expect(committed).toHaveBeenCalledExactlyOnceWith(CONVERSATION)
  expect(controlPlane.prepareCreateConversation).not.toHaveBeenCalled()
  expect(acknowledged).not.toHaveBeenCalled()

  // The metadata is split off because its id, times and trace are checked on their own below.
  const [{ metadata, ...command }] = commands as [CreateConversationCommand]
  expect(command).toMatchObject({
    conversationId: { value: CONVERSATION },
    kind: 1,
    title: '',
    controlHome: { home: { case: 'device', value: { deviceId: { value: DEVICE } } } },
    workspaceId: id(20),
  })
  // The non-null assertion only satisfies the type. If the metadata were absent, this
  // destructuring would throw and fail the test.
  const { issuedAt, deadline, conversationGuard, traceContext } = metadata!
  expect(metadata).toMatchObject({
    schemaVersion: 'quillstead.runtime.command.v2',
    commandId: { value: commandId(TENANT, 'create_conversation', KEY) },
    idempotencyKey: KEY,
  })
  // The guard pins the home epoch to 1 but leaves the sequence open, which the next line checks
  // separately.
  expect(conversationGuard).toMatchObject({ conversationId: { value: CONVERSATION }, expectedHomeEpoch: 1n })
  expect(conversationGuard?.expectedConversationSeq).toBeUndefined()
  // In the W3C form, `00` is the version, then come 32 hex digits of trace id and 16 of parent id,
  // and `01` marks the trace as sampled.
  expect(traceContext?.traceparent).toMatch(/^00-[0-9a-f]{32}-[0-9a-f]{16}-01$/)
  // Joins both parts into milliseconds: 5 seconds and 250,000,000 nanoseconds give 5000 + 250 =
  // 5250.
  const issued = Number(issuedAt!.seconds) * 1000 + issuedAt!.nanos / 1_000_000
  expect(issued).toBeGreaterThanOrEqual(before)
  // The command expires exactly 30 seconds after its issue, with the nanoseconds carried over
  // unchanged.
  expect(deadline).toMatchObject({ seconds: issuedAt!.seconds + 30n, nanos: issuedAt!.nanos })
})

// The key `key` is refused here only because the request is direct; the automation below is
// created with it. A trailing space, 201 characters or no key at all fail for either kind by
// another code.
test.each([
  ['INVALID_PRIVATE_CONVERSATION_IDENTITY', request, 'key'],
  ['INVALID_PRIVATE_CONVERSATION_IDENTITY', request, `desktop-rust-create:${uuid(9)}`],
  ['INVALID_IDEMPOTENCY_KEY', request, `${KEY} `],
  ['INVALID_IDEMPOTENCY_KEY', request, 'x'.repeat(201)],
  ['INVALID_IDEMPOTENCY_KEY', request, undefined],
  ['INVALID_CREATE_CONVERSATION_REQUEST', { ...request, kind: 'team' }, KEY],
])('%s: nothing is created', async (code, asked, key) => {
  const { port, commands } = setUp()
  await expect(port.createConversation(asked, key)).rejects.toMatchObject({ code })
  // An empty list shows that the refusal came before the device was asked.
  expect(commands).toEqual([])
})

test('the cloud hears of the conversation of an automation before the creation ends', async () => {
  const { port, acknowledged, committed } = setUp()
  const automation = { ...request, kind: 'automation', title: 'Daily' }
  const receipt = await port.createConversation(automation, 'key')
  // The acknowledgement carries the same receipt that the caller gets, so it can only be made once
  // the device has answered.
  const acknowledgement = { deviceId: DEVICE, request: automation, receipt, idempotencyKey: 'key' }
  expect(acknowledged).toHaveBeenCalledExactlyOnceWith(acknowledgement)
  expect(committed).not.toHaveBeenCalled()
})

// The creation uses the title `Plans`, yet the recovery is acknowledged with an empty one. The
// command ids still agree, because the id is made from tenant, operation and key, not from the
// title.
test('a reconciliation repeats the very creation, and passes on what the device confirms', async () => {
  const { port, commands, acknowledged } = setUp()
  await port.createConversation({ ...request, title: 'Plans' }, KEY)
  const result = await port.reconcileDesktopConversationProvisioning(CONVERSATION)
  // `uuid(7)` is the command id in `ACK`, so the receipt is shown to come from the device's
  // answer.
  const receipt = { command_id: uuid(7) }
  expect(result).toMatchObject({ status: 'acknowledged', conversationId: CONVERSATION, receipt })
  const [created, recovered] = commands
  expect(recovered?.metadata?.commandId).toEqual(created?.metadata?.commandId)
  expect(acknowledged).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ request: { ...request }, idempotencyKey: KEY }),
  )
})

/**
 * Goes with a conversation at epoch 2, so that the reply agrees with itself and differs only from
 * the expected epoch 1.
 */
const moved = { conversationId: { value: CONVERSATION }, homeEpoch: 2n }
/**
 * Fails the recovery alone; `getConversation` keeps its default answer, so the reconciliation gets
 * as far as the recovery.
 */
const refusing = (code: FailureCode): DeviceHandlers => ({
  recoverConversationCreation() {
    throw new DeviceFailure(code, 'No')
  },
})

// The first two cases are decided by what `getConversation` returns, the last two by the code with
// which the recovery fails. All four end in an ordinary result, not an exception.
test.each<[string, DeviceHandlers]>([
  ['belongs to an automation', { getConversation: () => conversationReply({ kind: 3 }) }],
  ['has moved', { getConversation: () => conversationReply({ homeEpoch: 2n }, { latestCursor: moved }) }],
  ['was created otherwise', refusing('IDEMPOTENCY_CONFLICT')],
  ['is of another account', refusing('POLICY_DENIED')],
])('a conversation that %s is none of this device', async (_, handlers) => {
  const { port, acknowledged } = setUp(handlers)
  const result = await port.reconcileDesktopConversationProvisioning(CONVERSATION)
  expect(result).toEqual({ status: 'not_desktop_owned', conversationId: CONVERSATION })
  expect(acknowledged).not.toHaveBeenCalled()
})

// Being unavailable says nothing about who owns the conversation, so it must reject and not become
// `not_desktop_owned`.
test('any other failure of the device passes the port as it is', async () => {
  const { port } = setUp(refusing('DEPENDENCY_UNAVAILABLE'))
  await expect(port.reconcileDesktopConversationProvisioning(CONVERSATION)).rejects.toMatchObject({
    name: 'RuntimeServiceClientError',
    code: 'DEPENDENCY_UNAVAILABLE',
  })
})
