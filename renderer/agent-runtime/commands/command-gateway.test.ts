/*
 * Drives the gateway with mocked owners and a clock that moves by hand, so deadlines pass without
 * waiting. The tests cover repeated and conflicting commands, the limit of what is remembered,
 * timeouts and cancellation, failures of an owner, and the closing of subscriptions. They also
 * look at what is left behind: timers still pending, late results and late rejections.
 */
import { expect, test, vi } from 'vitest'
import { ConversationId } from '../../conversation/domain/identifiers.ts'
import { createEmptyConversationSnapshot } from '../../conversation/domain/snapshot.ts'
import { CancellationToken } from '../../shell/support/cancellation-token.ts'
import { ConversationCommandGateway } from './command-gateway.ts'
import { aFactory, aTurn, ScriptedScheduler } from './commands.fixture.ts'
import type {
  CommandExecutionContext,
  ConversationCommand,
  ConversationCommandAck,
  ConversationSubscription,
} from './conversation-command.ts'

const conversationId = ConversationId('conversation')
const ackOf = ({ commandId }: ConversationCommand): ConversationCommandAck => ({
  commandId,
  status: 'accepted',
  owner: 'owner',
  ownerCommandId: 'run',
  acceptedAt: 1,
})

/**
 * Gives a fresh gateway with empty memory for each test, along with the mocks, so that a test can
 * change what an owner answers after the gateway has been made.
 */
function setUp() {
  const scheduler = new ScriptedScheduler()
  const commands = {
    execute: vi.fn(async (command: ConversationCommand, _: CommandExecutionContext) => ackOf(command)),
  }
  const snapshot = createEmptyConversationSnapshot(conversationId)
  const reads = {
    load: vi.fn(async () => ({ snapshot, events: [], cursor: 0, hasMore: false })),
    subscribe: vi.fn(async (): Promise<ConversationSubscription> => ({ close: () => {} })),
  }
  return { scheduler, commands, reads, gateway: new ConversationCommandGateway({ commands, reads, scheduler }) }
}

test('carries out a command once, however often it comes', async () => {
  const { gateway, commands, scheduler } = setUp()
  const command = aFactory().sendMessage(aTurn())
  // The second call passes a copy, so the two must be matched by id and content and not by object.
  // Both get the very same ack, because they wait for one outcome. A call after completion gets a
  // copy marked as a duplicate.
  const [first, second] = await Promise.all([gateway.execute(command), gateway.execute({ ...command })])
  expect(first).toBe(second)
  expect(first.status).toBe('accepted')
  expect(await gateway.execute(command)).toEqual({ ...first, status: 'duplicate' })
  expect(commands.execute).toHaveBeenCalledOnce()
  expect(scheduler.pending).toBe(0)
})

test('refuses another command by a known id, also while the first is under way', async () => {
  const { gateway } = setUp()
  const command = aFactory().sendMessage(aTurn())
  const other = { ...command, text: 'Bye' }
  // Not awaited yet, so the first conflict is found among the commands in flight and the second
  // one, further down, among the completed.
  const running = gateway.execute(command)
  const conflict = {
    code: 'command_conflict',
    message: 'Command id-1 was reused with a different payload',
    retryable: false,
  }
  await expect(gateway.execute(other)).rejects.toMatchObject(conflict)
  await running
  await expect(gateway.execute(other)).rejects.toMatchObject(conflict)
})

test('remembers the last 256 commands', async () => {
  const { gateway, commands } = setUp()
  const factory = aFactory()
  const first = factory.sendMessage(aTurn())
  await gateway.execute(first)
  // The first command and these 255 fill the memory exactly, so the first is still known. One more
  // pushes it out, although it was asked for just before: a duplicate doesn't renew its place. The
  // owner thus runs 1 + 255 + 1 + 1 = 258 times.
  for (let count = 0; count < 255; count++) await gateway.execute(factory.sendMessage(aTurn()))
  expect((await gateway.execute(first)).status).toBe('duplicate')
  await gateway.execute(factory.sendMessage(aTurn()))
  expect((await gateway.execute(first)).status).toBe('accepted')
  expect(commands.execute).toHaveBeenCalledTimes(258)
})

test('gives up at the deadline or when told, tells the owner, and lets the command come again', async () => {
  const { gateway, commands, scheduler } = setUp()
  const command = aFactory().sendMessage(aTurn())
  const owner = Promise.withResolvers<ConversationCommandAck>()
  commands.execute.mockImplementation(() => owner.promise)

  // The expectation is attached before time passes, so the rejection finds a handler. The owner
  // has been called by the time execute returns its promise, which is why the next line can read
  // the call at once.
  const timedOut = expect(gateway.execute(command)).rejects.toMatchObject({ code: 'timeout', retryable: true })
  const [, { deadlineAt, cancellation }] = commands.execute.mock.lastCall!
  expect(deadlineAt).toBe(30_000)
  // One millisecond before the deadline the owner's token is still untouched; the next one cancels
  // it.
  scheduler.pass(29_999)
  expect(cancellation.cancelled).toBe(false)
  scheduler.pass(1)
  expect(cancellation.cancelled).toBe(true)
  await timedOut

  const token = new CancellationToken()
  const cancelled = { code: 'cancelled', message: 'Operation was cancelled', retryable: false }
  const stopped = expect(gateway.execute(command, token)).rejects.toMatchObject(cancelled)
  token.cancel()
  await stopped
  expect(scheduler.pending).toBe(0)
  // The token is cancelled already, so the call fails without reaching the owner, and the count
  // stays at two.
  await expect(gateway.execute(command, token)).rejects.toMatchObject(cancelled)
  expect(commands.execute).toHaveBeenCalledTimes(2)

  // Nobody waits for this any more, and nobody reports it.
  owner.reject(new Error('late'))
  // The failed attempts weren't remembered, so the same command is carried out anew and is
  // accepted, not a duplicate.
  commands.execute.mockImplementation(async (again) => ackOf(again))
  expect((await gateway.execute(command)).status).toBe('accepted')
})

// The first answer is merged into an otherwise valid ack; the other two are thrown. The plain
// object shows that a runtime category decides the code even when what was thrown is no Error. The
// text 'broken' doesn't reach the caller, who gets the fallback message.
test.for([
  [{ ownerCommandId: ' ' }, 'owner_rejected', 'Owner returned an invalid command ack'],
  [new Error('broken'), 'owner_unavailable', 'Owner failed to execute message.send'],
  [{ code: 'DEVICE_X', runtimeCategory: 'NOT_FOUND' }, 'not_found', 'Owner failed to execute message.send'],
] as const)('an owner that answers %j has failed as %s', async ([answer, code, message]) => {
  const { gateway, commands } = setUp()
  commands.execute.mockImplementation(async (command) => {
    if ('ownerCommandId' in answer) return { ...ackOf(command), ...answer }
    throw answer as Error
  })
  await expect(gateway.execute(aFactory().sendMessage(aTurn()))).rejects.toMatchObject({ code, message })
})

test('a subscription closes once, with its caller, and also when it comes too late', async () => {
  const { gateway, reads, scheduler } = setUp()
  const query = { conversationId, afterCursor: 0, timeoutMs: 10 }
  const observer = { next: () => {}, error: () => {} }
  const close = vi.fn<() => void>()
  reads.subscribe.mockImplementation(async () => ({ close }))

  const token = new CancellationToken()
  const subscription = await gateway.subscribe(query, observer, token)
  expect(close).not.toHaveBeenCalled()
  // Cancelling closes the subscription, and the explicit close after it must do nothing more.
  token.cancel()
  subscription.close()
  expect(close).toHaveBeenCalledOnce()

  const owner = Promise.withResolvers<ConversationSubscription>()
  reads.subscribe.mockImplementation(() => owner.promise)
  const late = expect(gateway.subscribe(query, observer)).rejects.toMatchObject({ code: 'timeout' })
  // The time runs out while the owner is still opening the subscription. When it arrives later, it
  // has to be closed, since the caller never got hold of it.
  scheduler.pass(10)
  await late
  owner.resolve({ close })
  // Polls because the late subscription is closed in a later microtask, not during resolve. The
  // count of 2 includes the close from the first half.
  await expect.poll(() => close.mock.calls.length).toBe(2)
})
