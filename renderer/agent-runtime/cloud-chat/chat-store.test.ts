/*
 * Tests the chat store through its public side, along with the tracker for tool results and the
 * store for the outputs of other agents. Time is faked, so the tests decide when a frame has
 * passed and what has been shown by then. `aStore` records the successive message lists, and many
 * checks compare identity: an unchanged object must stay the same one, a changed one must be new.
 * For loading, the shared `chatRepository` is spied on, and its pages are held back until a test
 * sends them.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ChatMessageFactory } from '../messages/chat-message-factory.ts'
import type { ChatMessage, StreamItem } from '../messages/chat-message.ts'
import { chatRepository, type ChatMessagePage } from './chat-repository.ts'
import { resetChatStateForAuthExpiry, useChatStore } from './chat-store.ts'
import { TaskAgentOutputsStore } from './task-agent-outputs.ts'
import { toolResultDirtyTracker } from './tool-result-dirty-tracker.ts'

// The clock must be faked before a test creates its store, so that timers set by the store run on
// it. The new Pinia gives each test a store of its own.
beforeEach(() => {
  vi.useFakeTimers()
  setActivePinia(createPinia())
})

afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
  // The tracker is shared by the whole module, so marks left by one test would reach the next.
  toolResultDirtyTracker.reset()
})

const answer = (part: Partial<ChatMessage> = {}) => ChatMessageFactory.createAIMessage('', part as object)
const item = (type: string, part: Partial<StreamItem> = {}): StreamItem => ({ type, timestamp: 't', order: 0, ...part })

/** A store with these messages, and what its view has been told since. */
function aStore(...messages: ChatMessage[]) {
  const store = useChatStore()
  store.replaceMessages(messages)
  const shown = [store.messages]
  // With a synchronous flush the list is noted at the moment it is replaced. Changes to other
  // state also call this, hence the comparison with the list noted last.
  store.$subscribe(() => void (shown.at(-1) !== store.messages && shown.push(store.messages)), { flush: 'sync' })
  return { store, shown }
}

const FRAME_MS = 20

test('a stream is shown once a frame, and not more often than the eye needs', async () => {
  const { store, shown } = aStore(answer({ streaming: false }), answer())
  // Ten updates in a row, each with the whole new text: nothing is shown at once, and a frame
  // later one new list holds the last of them.
  for (const text of 'abcdefghij') store.updateMessageContent(1, text)
  expect(shown).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(FRAME_MS)
  // The first list reads "j" as well, because the text is written into the existing message before
  // the copy for the view is made. The two checks below tell them apart by identity: the untouched
  // message is the same object, the streamed one is new.
  expect(shown.map((list) => list[1]!.content)).toEqual(['j', 'j'])
  expect(shown[1]![0]).toBe(shown[0]![0])
  expect(shown[1]![1]).not.toBe(shown[0]![1])

  // The second change comes right after the first was shown. It is still hidden after 20 ms and
  // visible after 52 ms, so the wait is longer than a single frame.
  store.updateMessageContent(1, 'k')
  await vi.advanceTimersByTimeAsync(FRAME_MS)
  expect(shown).toHaveLength(2)
  await vi.advanceTimersByTimeAsync(32)
  expect(shown.at(-1)![1]!.content).toBe('k')
})

test('the last change of a stream shows, too', async () => {
  const { store, shown } = aStore(answer(), answer({ streaming: false }))
  store.updateMessageContent(0, 'end')
  store.updateMessageStatus(0, 'completed', false)
  // There is no message 7; the update must neither throw nor cause another list.
  store.updateMessageContent(7, 'nowhere')
  await vi.advanceTimersByTimeAsync(FRAME_MS)
  // The text and the status arrive together in one new list.
  expect(shown).toHaveLength(2)
  expect(shown[1]![0]).not.toBe(shown[0]![0])
  expect(shown[1]![0]).toMatchObject({ content: 'end', status: 'completed', streaming: false })
})

test('a result of a tool shows without the others being copied', async () => {
  const results = { a: { result: 1 }, b: { result: 2, task_agent_outputs: [] } }
  const { store, shown } = aStore(answer({ streaming: false, tool_results: results }))
  store.addToolResult(0, 'c', { result: 3 })
  // Writes into the results that the store holds, past the store's own methods; the tracker's mark
  // is what brings the change to the view.
  toolResultDirtyTracker.addTaskAgentOutput(0, store.messages[0]!.tool_results!, 'b', { type: 'text', content: 'x' })
  await vi.advanceTimersByTimeAsync(FRAME_MS)
  const after = shown.at(-1)![0]!.tool_results!
  expect(after).toMatchObject({ b: { task_agent_outputs: [{ content: 'x' }] }, c: { result: 3 } })
  // `a` is untouched and stays the same object, while `b` got an output and is a copy. The mark is
  // gone once the change has been shown.
  expect([after.a === results.a, after.b === results.b]).toEqual([true, false])
  expect(toolResultDirtyTracker.hasDirtyData(0)).toBe(false)
})

// The first 150 parts alternate between 75 texts and 75 tool calls, and the last 100 are tool
// calls. What remains is one text with 75 letters, the last 20 of the older calls (111 to 149, odd
// numbers) and the 100 newest parts: 1 + 20 + 100 = 121.
test('old parts of a long answer become few', () => {
  const items = Array.from({ length: 250 }, (_, index) =>
    index < 150 && index % 2 === 0 ? item('text', { content: 'a' }) : item('tool_call', { segmentId: String(index) }),
  )
  const { store } = aStore(answer({ streamItems: items }), answer({ streamItems: items.slice(50) }))
  store.compactStreamItemsForMessage(0)
  const compact = store.messages[0]!.streamItems!
  expect(compact).toHaveLength(121)
  expect(compact[0]).toMatchObject({ type: 'text', content: 'a'.repeat(75), order: 0 })
  expect([compact[1], compact[20], compact[21]].map((part) => part!.segmentId)).toEqual(['111', '149', '150'])
  // The parts are numbered anew by their place, so part 150 gets the order 21.
  expect([compact[21]!.order, compact[120]!.order]).toEqual([21, 120])
  const before = store.messages
  // The second message has 200 parts, which isn't enough to be compacted, so even the list stays
  // the same object.
  store.compactStreamItemsForMessage(1)
  expect(store.messages).toBe(before)
})

test('whoever is signed out sees no answer go on', async () => {
  // The status doubles as the id, which keeps the two calls apart.
  const call = (status: string) => ({ tool_call_id: status, status })
  const { store } = aStore(
    answer({
      tool_calls: [call('completed'), call('running')],
      streamItems: [item('reasoning'), item('note', { noteData: { status: 'writing' } }), item('text')],
    }),
  )
  store.setGenerating(true)
  // Called without the store, as on an expired sign-in. What was finished must stay so: the
  // completed call keeps its status, while the running call and the note being written become
  // interrupted.
  resetChatStateForAuthExpiry()
  await vi.advanceTimersByTimeAsync(FRAME_MS)
  expect(store.isGenerating).toBe(false)
  expect(store.messages[0]).toMatchObject({
    streaming: false,
    tool_calls: [{ status: 'completed' }, { status: 'interrupted' }],
    streamItems: [
      { finished: true },
      { noteData: { status: 'interrupted', interrupt_reason: '用户主动中断' } },
      { type: 'text' },
    ],
  })
})

const conversation = (id: string, part: object = {}) => ({
  id,
  title: id,
  mode: 'general',
  message_count: 0,
  created_at: 0,
  updated_at: 0,
  ...part,
})

/** A service whose conversations are there; pages come when the test says so. */
function installRepository() {
  // Requests for pages that wait for an answer, the oldest first.
  const pages: PromiseWithResolvers<ChatMessagePage>[] = []
  vi.spyOn(chatRepository, 'getConversation').mockImplementation(async (id) =>
    conversation(id, id === 'device' ? { runtime_owner: 'rust_agent_v1' } : {}),
  )
  const getMessages = vi.spyOn(chatRepository, 'getMessages').mockImplementation(() => {
    const page = Promise.withResolvers<ChatMessagePage>()
    pages.push(page)
    return page.promise
  })
  const send = async (id: string, part: Partial<ChatMessagePage> & { tokens?: number } = {}) => {
    const { tokens, ...page } = part
    // A load reads the metadata before it asks for messages, so the request may not be there yet
    // when a test wants to answer it.
    await vi.waitFor(() => expect(pages).not.toHaveLength(0))
    const message = answer({ id, streaming: false, extra_data: { tokens_used: tokens } })
    // Answers the oldest request. By default there are 20 messages in all and more to come; a test
    // overrides what matters to it.
    pages.shift()!.resolve({ messages: [message], total: 20, page: 1, pageSize: 10, hasMore: true, ...page })
  }
  return { send, getMessages }
}

const idsOf = ({ messages }: { messages: ChatMessage[] }) => messages.map(({ id }) => id)

test('older messages go before the others, but never into another conversation', async () => {
  const { send } = installRepository()
  const { store } = aStore()
  const first = store.loadConversation('a')
  await send('a2', { tokens: 1200 })
  expect(await first).toBe(true)
  expect(store.currentTokens.total_tokens).toBe(1200)
  const older = store.loadMoreMessages()
  // The first load is still waiting for its page, so the second one is turned away without a
  // request.
  expect(await store.loadMoreMessages()).toBe(false)
  await send('a1', { page: 2 })
  expect([await older, ...idsOf(store), store.currentPage]).toEqual([true, 'a1', 'a2', 2])

  // Asks for page 3 of "a", and then a conversation of the agent runtime is opened. That needs no
  // page, so the late answer goes to "a"; it has to be dropped, and the loading flag must still go
  // down.
  const late = store.loadMoreMessages()
  const other = store.loadOwnedConversation('device')
  expect(await other).toBe(true)
  await send('a0')
  expect([await late, ...idsOf(store), store.isLoadingMore]).toEqual([false, false])
})

test('a conversation of the agent runtime is opened without messages of the cloud', async () => {
  const { getMessages } = installRepository()
  const { store } = aStore(answer())
  expect(await store.loadOwnedConversation('device')).toBe(true)
  expect([store.currentConversation?.id, store.messages.length]).toEqual(['device', 0])
  expect(getMessages).not.toHaveBeenCalled()
  // The store has no runtime reader here, and the call rejects with that error instead of
  // answering `false`.
  await expect(store.loadRuntimeConversation('device')).rejects.toThrow('reader is not configured')
})

test('a new conversation keeps its place when the service names it', async () => {
  vi.spyOn(chatRepository, 'deleteConversation').mockResolvedValue(true)
  const { store } = aStore(answer())
  const { id } = store.createConversation({ projectId: 'p' })
  expect([store.messages.length, store.currentProjectId]).toEqual([0, 'p'])
  // The service's id takes the place of the local one, and the open conversation follows it.
  store.replaceConversationId(id, 'c')
  expect(store.currentConversation).toMatchObject({ id: 'c', metadata: { local: false } })
  store.installRuntimeConversation(conversation('d'))
  store.addMessage(answer())
  // By now "d" is open, so deleting "c" must leave its one message alone. Deleting "d" itself
  // closes it and empties the list.
  await store.deleteConversation('c')
  expect([store.currentConversationId, store.messages.length]).toEqual(['d', 1])
  await store.deleteConversation('d')
  expect([store.currentConversationId, store.messages.length]).toEqual([null, 0])
})

test('the list of models changes only when a model does', () => {
  const { store } = aStore()
  const models = [{ id: 'm', context_window: 5 }]
  store.setModels(models)
  // Equal content in a new array is no change, so the store keeps the array it had.
  store.setModels([{ id: 'm', context_window: 5 }])
  expect(store.models).toBe(models)
  // No model is chosen yet, so the default window applies; with "m" chosen its own 5 counts.
  expect(store.currentContextWindow).toBe(100_000)
  store.setCurrentModelId('m')
  expect(store.currentContextWindow).toBe(5)
  // Missing efforts count as an empty list, which differs from one with "high", so the new list is
  // taken.
  store.setModels([{ id: 'm', context_window: 5, reasoning_efforts: ['high'] }])
  expect(store.models).not.toBe(models)
})

test('what another agent does is told in order, each step once', () => {
  const outputs = new TaskAgentOutputsStore()
  // Taken before there is any output; the same ref has to show the later changes.
  const state = outputs.useMetadata('t')
  expect(state.value).toMatchObject({ isStreaming: false })
  const step = (type: string, status: object) => ({ type, tool_call_status: { tool_call_id: 's', ...status } })
  // Seven outputs become four entries: the two texts join, the second start replaces the first,
  // and the arguments are merged into the executing step that came before them. The last one,
  // without arguments, stands alone.
  outputs.addOutput('t', { type: 'text', content: 'a', agent_name: 'Ada' })
  outputs.addOutput('t', { type: 'text', content: 'b' })
  outputs.addOutput('t', step('tool_call_start', { at: 1 }))
  outputs.addOutput('t', step('tool_call_start', { at: 2 }))
  outputs.addOutput('t', step('tool_call_executing', { at: 3 }))
  outputs.addOutput('t', step('tool_call_executing', { raw_arguments: '{}' }))
  outputs.addOutput('t', step('tool_call_executing', {}))
  expect(outputs.getOutputs('t')).toMatchObject([
    { content: 'ab' },
    { tool_call_status: { at: 2 } },
    { tool_call_status: { at: 3, raw_arguments: '{}' } },
    { type: 'tool_call_executing' },
  ])
  // The name came with the first output alone and is kept, though the later ones don't carry it.
  expect(state.value).toMatchObject({ agentName: 'Ada', isStreaming: true })
  outputs.markCompleted('t')
  // Seven outputs and the completion make a version of 8, so outputs that were merged count, too.
  expect([state.value.isStreaming, outputs.getGlobalVersion()]).toEqual([false, 8])
})
