import type { AgentRuntimeProductPort } from '@quillstead/types/product-port'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ConversationDomainEvent } from '../../conversation/domain/events.ts'
import { ConversationId } from '../../conversation/domain/identifiers.ts'
import { CONVERSATION_ID } from '../../conversation/ledger/records.fixture.ts'
import { ScriptedConversation } from '../../conversation/ledger/scripted-conversation.fixture.ts'
import { CancellationToken, NEVER_CANCELLED } from '../../shell/support/cancellation-token.ts'
import type { ConversationEventObserver, ConversationLoadQuery } from '../commands/conversation-command.ts'
import { RuntimeConversationSession } from './conversation-session.ts'

const QUERY = { conversationId: ConversationId(CONVERSATION_ID), afterCursor: 0, timeoutMs: 1, limit: 40 }
const CONTEXT = { deadlineAt: Infinity, cancellation: NEVER_CANCELLED }
const onFileSourcesChanged = vi.fn()

let conversation: ScriptedConversation
let session: RuntimeConversationSession
let events: ConversationDomainEvent[]
let observer: ConversationEventObserver

beforeEach(() => {
  conversation = new ScriptedConversation()
  conversation.add('first')
  session = new RuntimeConversationSession(CONVERSATION_ID, conversation.port as never as AgentRuntimeProductPort, {
    idempotencyPrefix: 'test',
    crypto: { randomUuid: () => '', sha256: () => Promise.resolve('') },
    attachmentImporter: { import: () => Promise.resolve([]) },
    interactionResponseAuthority: 'device_user_presence',
    onFileSourcesChanged,
  })
  events = []
  observer = { next: (event) => void events.push(event), error: vi.fn() }
  onFileSourcesChanged.mockReset()
})

afterEach(() => session.close())

const load = (direction: ConversationLoadQuery['direction'], query: Partial<ConversationLoadQuery> = {}) =>
  session.load({ ...QUERY, direction, ...query }, CONTEXT)
const subscribe = (afterCursor = 0) => session.subscribe({ ...QUERY, afterCursor }, observer, CONTEXT)

test('observers hear first how the conversation is, and then of each change', async () => {
  await subscribe(1)
  expect(events).toEqual([])
  const subscription = await subscribe()
  expect(events).toMatchObject([{ delivery: 'durable', sequence: 1, type: 'conversation.snapshot.replaced' }])

  // What comes in one go is told in one go.
  for (let record = 2; record <= 500; record++) conversation.add('more')
  await vi.waitFor(() => expect(events.at(-1)).toMatchObject({ delivery: 'durable', sequence: 500 }))
  expect(events.length).toBeLessThan(100)

  conversation.subscriptions[0]!.end()
  await vi.waitFor(() => expect(events.at(-1)).toMatchObject({ delivery: 'transient', sequence: 0 }))
  expect(events.at(-1)).toMatchObject({ payload: { snapshot: { sync: { status: 'recovering' } } } })
  subscription.close()
})

test('older messages are only loaded from where the history ends', async () => {
  const { olderCursor, hasMore, cursor } = await load('initial')
  expect({ olderCursor, hasMore, cursor }).toEqual({ olderCursor: '3', hasMore: true, cursor: 1 })
  await expect(load('older', { pageCursor: '2' })).rejects.toMatchObject({ code: 'invalid_input', retryable: true })
  expect(await load('older', { pageCursor: '3' })).toMatchObject({ hasMore: false })
})

test('what has failed for good says so, and can be read again', async () => {
  await subscribe()
  conversation.ledger.event('lost')
  conversation.add('second')
  await vi.waitFor(() => expect(observer.error).toHaveBeenCalledOnce())
  expect(observer.error).toHaveBeenCalledWith(expect.objectContaining({ code: 'owner_unavailable', retryable: false }))
  await expect(subscribe()).rejects.toMatchObject({ code: 'owner_unavailable', retryable: false })
  // The ledger itself has no gap.
  conversation.records.length = 1
  expect(await load('initial')).toMatchObject({ cursor: 1 })
})

test('nobody hears less because somebody else fails', async () => {
  onFileSourcesChanged.mockImplementation(() => {
    throw new Error('files are away')
  })
  await subscribe()
  conversation.add('message_committed')
  await vi.waitFor(() => expect(events).toHaveLength(2))
  expect(onFileSourcesChanged).toHaveBeenCalledWith(CONVERSATION_ID)

  observer.next = () => {
    throw new Error('cannot draw')
  }
  conversation.add('more')
  await vi.waitFor(() => expect(observer.error).toHaveBeenCalled())
  expect(observer.error).toHaveBeenCalledWith(expect.objectContaining({ message: 'cannot draw', retryable: true }))
})

test('what is meant for another conversation, or for nobody any more, reads nothing', async () => {
  const conversationId = ConversationId('other')
  await expect(load('initial', { conversationId })).rejects.toMatchObject({ code: 'invalid_input' })
  const cancellation = new CancellationToken()
  cancellation.cancel()
  const query = { ...QUERY, direction: 'initial' } as const
  await expect(session.load(query, { ...CONTEXT, cancellation })).rejects.toMatchObject({ code: 'cancelled' })
  expect(conversation.reads).toBe(0)
})
