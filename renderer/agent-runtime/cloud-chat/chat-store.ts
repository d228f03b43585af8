/*
 * Holds the messages of one chat view and decides when changes to them become visible. Most
 * operations write into a message in place and note its index in the update queue; with the next
 * frame `flushMessageUpdates` puts copies of the changed messages into a new list. Appending,
 * replacing, deleting and compacting assign a new list at once, without the queue. The tracker of
 * tool results is the second source of changes: its marks are read and cleared in the same flush.
 * `createStore` joins these operations with the conversation, paging, token and UI state, and
 * `useChatStore` registers the result with Pinia.
 */
import { defineStore } from 'pinia'
import { onScopeDispose } from 'vue'
import { getLogger, type Logger } from '../../shell/diagnostics/logger.ts'
import { type ChatMessage, ChatMessageType, type ChatToolCall, type ChatToolResult } from '../messages/chat-message.ts'
import {
  type ChatConversationDependencies,
  type ConversationReader,
  createChatConversations,
} from './chat-conversations.ts'
import { chatRepository } from './chat-repository.ts'
import { onAuthExpiry } from './chat-reset.ts'
import {
  createConversationState,
  createMessagesState,
  createPaginationState,
  createTokensState,
  createUiState,
  type MessageKinds,
} from './chat-state.ts'
import { createMessageUpdateQueue } from './message-update-queue.ts'
import { compactStreamItems, interruptMessage } from './stream-items.ts'
import { type ToolResultDirtyTracker, toolResultDirtyTracker } from './tool-result-dirty-tracker.ts'

export { resetChatStateForAuthExpiry } from './chat-reset.ts'

export interface ChatStoreOptions extends MessageKinds {
  repository: ChatConversationDependencies['repository']
  logger: Pick<Logger, 'info' | 'warn' | 'error'>
  toolResultsManager: ToolResultDirtyTracker
  /**
   * Without it, `setTimeout` does the waiting.
   */
  scheduleTask?(task: () => void, delayMs: number): void
  runtimeMetadataReader?: ConversationReader
}

/** How long a view shows that it is busy after that is over. */
const BUSY_AFTERGLOW_MS = 100
/** Shorter lists of parts stay the same list when their message is shown again. */
const MIN_COPIED_STREAM_ITEMS = 50

/**
 * What one chat view shows. A message that streams is changed in place many times a second, and shown again with the
 * next frame: then only the messages that have changed are other objects than before.
 */
export function composeChatStore(options: ChatStoreOptions) {
  const { repository, logger, toolResultsManager: tracker, runtimeMetadataReader } = options
  const { scheduleTask = (task, delayMs) => void setTimeout(task, delayMs) } = options
  const messageState = createMessagesState(options)
  const { messages } = messageState
  const queue = createMessageUpdateQueue(flushMessageUpdates)

  // Pending indices and tool marks together decide what is copied. When a flush is deferred, both
  // stay as they are and the queue tries again: shown at 1000 ms and asked again at 1010 ms, a
  // streaming answer waits for a 32 ms timer and then for a frame.
  function flushMessageUpdates(): void {
    const list = messages.value
    const last = list.at(-1)
    if (!last || (last.streaming && queue.deferStreamingFlushIfNeeded(Date.now()))) return
    const changed = new Set(queue.collectPendingIndices(list.length))
    // The streaming message is renewed even if nobody has queued it, so parts written straight
    // into it are shown too.
    if (last.streaming) changed.add(list.length - 1)
    // A mark may lie past the end of a list that has become shorter. Without the bound, `renewed`
    // would take fields from undefined and throw.
    for (const index of tracker.getDirtyMessageIndices()) if (index < list.length) changed.add(index)
    if (changed.size) {
      const shown = [...list]
      for (const index of changed) shown[index] = renewed(list[index]!, index)
      messages.value = shown
    }
    queue.clearPending()
  }

  // The copy is shallow: from here on the list holds another object, so a writer has to look the
  // message up by its index again instead of keeping the old one.
  function renewed(message: ChatMessage, index: number): ChatMessage {
    const { streamItems } = message
    // Copying reads the marks, so they may be cleared only afterwards.
    const tool_results = tracker.deepCopyToolResults(index, message.tool_results)
    tracker.clearDirtyState(index)
    return {
      ...message,
      tool_results,
      streamItems: streamItems && streamItems.length >= MIN_COPIED_STREAM_ITEMS ? [...streamItems] : streamItems,
    }
  }

  /** Changes a message that is there, and has it shown again. */
  function change(index: number, apply: (message: ChatMessage) => void): void {
    const message = messages.value[index]
    if (!message) return
    apply(message)
    message.updatedAt = Date.now()
    queue.queueUpdate(index)
  }

  // Pending indices and marks name places in the list. Left behind, they would apply to whatever
  // messages come to stand there next.
  function resetMessages(): void {
    queue.clearPending()
    queue.resetSchedule()
    tracker.clearAllDirtyState()
    messages.value = []
  }

  function forceResetStreaming(index = -1, reason?: string): void {
    // Negative indices count from the end: with three messages, -1 becomes 2. In an empty list it
    // stays -1, finds nothing and ends at the check below.
    const place = index < 0 ? messages.value.length + index : index
    const message = messages.value[place]
    if (!message?.streaming) return
    // This also sets `streaming` to false, so the flush queued next isn't deferred on account of
    // this message.
    interruptMessage(message, reason)
    queue.queueUpdate(place)
    logger.info('The answer has been ended', { index: place, streamItems: message.streamItems?.length ?? 0 })
  }

  const messageOperations = {
    addMessage: (message: ChatMessage) => void (messages.value = [...messages.value, message]),
    updateMessageContent: (index: number, content: ChatMessage['content']) =>
      change(index, (message) => void (message.content = content)),
    // `streaming` is left alone when omitted, while an explicit false ends it; hence the
    // comparison with undefined.
    updateMessageStatus: (index: number, status: ChatMessage['status'], streaming?: boolean) =>
      change(index, (message) => Object.assign(message, { status }, streaming !== undefined && { streaming })),
    updateMessageReasoning: (index: number, reasoning: string) =>
      change(index, (message) => void (message.reasoning = reasoning)),
    // An error ends streaming in any case, but changes the status only if one is given.
    updateMessageError: (index: number, error: ChatMessage['error'], status?: ChatMessage['status']) =>
      change(index, (message) => Object.assign(message, { error, streaming: false }, status && { status })),
    updateMessageExtraData: (index: number, fields: ChatMessage['extra_data']) =>
      change(index, (message) => void (message.extra_data = { ...message.extra_data, ...fields })),
    addToolCall: (index: number, toolCall: ChatToolCall) =>
      change(index, (message) => void (message.tool_calls ??= []).push(toolCall)),
    addToolResult: (index: number, toolCallId: string, result: ChatToolResult) =>
      change(index, (message) => {
        // The mark makes the next flush copy this result as well, not just the record around it.
        message.tool_results = { ...message.tool_results, [toolCallId]: result }
        tracker.markFullDirty(index, toolCallId)
      }),
    replaceMessages: (list: ChatMessage[]) => void (messages.value = list),
    deleteMessage: (index: number) => void (messages.value = messages.value.toSpliced(index, 1)),
    // For callers that have changed the message in place themselves.
    markMessageDirty: (index: number) => queue.queueUpdate(index),
    flushMessageUpdatesSync: flushMessageUpdates,
    // Without an index this ends the last message. The reason is written into notes that aren't
    // completed.
    forceResetMessageStreaming: (index?: number) => forceResetStreaming(index, '用户主动中断'),

    compactStreamItemsForMessage(index: number): void {
      const message = messages.value[index]
      const items = message?.streamItems ?? []
      const compact = compactStreamItems(items)
      // Getting the same list back means that nothing was gained. Of 300 parts at most 121 remain:
      // one joined text, 20 older steps and the 100 latest parts.
      if (!message || compact === items) return
      messages.value = messages.value.with(index, { ...message, streamItems: compact })
      logger.info('The parts of an answer have been compacted', { from: items.length, to: compact.length })
    },
  }

  // Needs an active effect scope, which a Pinia setup function has, because the queue's frame and
  // timer are cancelled when that scope ends. Messages and queue belong to the surrounding call,
  // so stores made from the same composition share them.
  function createStore() {
    const conversationState = createConversationState()
    const pagination = createPaginationState()
    const tokens = createTokensState(logger)
    const ui = createUiState(logger)
    const { resetPagination, ...conversations } = createChatConversations({
      repository,
      runtimeMetadataReader,
      logger,
      later: (task) => scheduleTask(task, BUSY_AFTERGLOW_MS),
      resetMessages: clearMessages,
      state: { ...messageState, ...conversationState, ...pagination, ...tokens, ...ui },
    })
    onScopeDispose(queue.resetSchedule)

    // Handed over above before `resetPagination` has a value. That works as long as nobody calls
    // it until `createChatConversations` has returned.
    function clearMessages(): void {
      resetMessages()
      resetPagination()
    }

    // Pinia has no built-in `$reset` for stores written as a setup function, so each piece of
    // state is put back here.
    function $reset(): void {
      clearMessages()
      conversationState.conversations.value = []
      conversationState.currentConversationId.value = null
      conversationState.currentProjectId.value = null
      tokens.resetTokens()
      ui.setGenerating(false)
      ui.setWorkspaceContext(null)
      ui.clearGlobalError()
    }

    // `restoreTokens` goes to the conversations through their state, but stays out of the store's
    // public face.
    const { restoreTokens: _, ...tokenOperations } = tokens
    return {
      ...messageState,
      ...conversationState,
      ...pagination,
      ...tokenOperations,
      ...ui,
      ...messageOperations,
      ...conversations,
      clearMessages,
      $reset,

      // Keeps what comes before `index`: of five messages, 2 leaves the first two. The flag is
      // raised before the list shrinks, so whoever reacts to the shorter list already finds it
      // set.
      deleteMessagesFrom(index: number): void {
        pagination.isRecalling.value = true
        messages.value = messages.value.slice(0, index)
        scheduleTask(() => void (pagination.isRecalling.value = false), BUSY_AFTERGLOW_MS)
      },
      resetForNewConversation(workspaceId: string | null): void {
        $reset()
        // Has to follow the reset, which sets the workspace context to null.
        ui.setWorkspaceContext(workspaceId)
      },
      setCurrentConversationId: (id: string | null) => void (conversationState.currentConversationId.value = id),
      setCurrentProjectId: (id: string | null) => void (conversationState.currentProjectId.value = id),
    }
  }

  // `flushImmediate` drops a waiting frame and flushes now, yet a streaming answer shown less than
  // 32 ms ago is still deferred.
  return {
    createStore,
    scheduleMessageFlush: queue.scheduleFlush,
    flushMessageUpdatesImmediate: queue.flushImmediate,
  }
}

/** The chat view of this page. */
export const useChatStore = defineStore('chat', () => {
  const logger = getLogger('ChatStore')
  const store = composeChatStore({
    repository: chatRepository,
    logger,
    toolResultsManager: toolResultDirtyTracker,
    isUserMessage: ({ type }) => type === ChatMessageType.USER,
    isAiMessage: ({ type }) => type === ChatMessageType.AI,
  }).createStore()

  // The messages stay; only the generating state and a streaming last answer are ended. An error
  // is logged here and doesn't reach whoever announces the expiry.
  onAuthExpiry(() => {
    try {
      store.setGenerating(false)
      store.forceResetMessageStreaming()
      logger.info('已重置聊天状态')
    } catch (error) {
      logger.warn('重置聊天状态失败', { error })
    }
  })
  return store
})
