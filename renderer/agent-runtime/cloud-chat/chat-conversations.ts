/*
 * Keeps the list of conversations, the open one and the loaded part of its messages in step with
 * the repository. A load first reads the metadata and puts it into the list; then it takes a page
 * of messages or, for a conversation that the agent runtime holds, opens it with the messages
 * reset. Results are written to state that the caller passes in and shares with the rest of the
 * store. Answers may arrive after the user has moved on, so refreshing and loading older pages
 * compare the open id with the one they asked for before they write.
 */
import { isAbortError } from '../../shell/diagnostics/thrown-values.ts'
import type { Logger } from '../../shell/diagnostics/logger.ts'
import { translate } from '../../shell/text/translate.ts'
import { ChatAgentKind } from '../messages/chat-message.ts'
import type { ChatConversation, ChatMessagePage, ChatRepository, ConversationRead } from './chat-repository.ts'
import type {
  createConversationState,
  createMessagesState,
  createPaginationState,
  createTokensState,
  createUiState,
} from './chat-state.ts'

export type ConversationReader = Pick<ChatRepository, 'getConversation'>

export interface MetadataRead extends ConversationRead {
  /** Asked once the conversation is here: by then the view may want another one. */
  shouldCommit?(): boolean
  /** Every failure is the caller's. Otherwise only its own end of the read is. */
  throwOnError?: boolean
}

export interface NewConversation {
  title?: string
  mode?: string
  projectId?: string
  agentId?: string
}

/**
 * State and side effects come from outside: `later` puts off a task, and `resetMessages` is called
 * wherever a conversation opens without messages from the cloud.
 */
export interface ChatConversationDependencies {
  repository: Pick<
    ChatRepository,
    'getConversation' | 'getConversations' | 'getMessages' | 'updateConversation' | 'deleteConversation'
  >
  /** For conversations that others keep. */
  runtimeMetadataReader?: ConversationReader
  logger: Pick<Logger, 'warn' | 'error'>
  later(task: () => void): void
  resetMessages(): void
  state: ReturnType<typeof createMessagesState> &
    ReturnType<typeof createConversationState> &
    ReturnType<typeof createPaginationState> &
    Pick<ReturnType<typeof createTokensState>, 'restoreTokens'> &
    Pick<ReturnType<typeof createUiState>, 'setWorkspaceContext'>
}

/** Which conversations there are, which one is open, and which part of its messages is here. */
export function createChatConversations(dependencies: ChatConversationDependencies) {
  const { repository, runtimeMetadataReader, logger, later, resetMessages, state } = dependencies
  const { conversations, currentConversationId, messages } = state

  /** In the place of the one with the same id, else first. */
  function putConversation(conversation: ChatConversation): void {
    // Both branches make a new array, since the list is a shallow ref and a change inside the old
    // array would go unnoticed.
    const index = conversations.value.findIndex(({ id }) => id === conversation.id)
    conversations.value =
      index < 0 ? [conversation, ...conversations.value] : conversations.value.with(index, conversation)
  }

  // Gives the conversation after putting it into the list, or null if there is none, if the caller
  // no longer wants it, or if the read failed and was logged. `throwOnError` concerns thrown
  // errors; an empty answer gives null either way.
  async function loadMetadata(
    id: string,
    read: MetadataRead = {},
    reader: ConversationReader = repository,
  ): Promise<ChatConversation | null> {
    const { signal, timeoutMs, shouldCommit, throwOnError } = read
    try {
      const conversation = await reader.getConversation(id, { signal, timeoutMs })
      // A reader may still answer after the signal has fired. Throwing here keeps that answer out
      // of the list and makes it look like any other aborted read.
      if (signal?.aborted) {
        throw signal.reason ?? new DOMException('Conversation read was aborted', 'AbortError')
      }
      if (!conversation) {
        logger.error('加载会话详情失败', new Error('Conversation metadata not found'), { id })
        return null
      }
      // Only a plain `false` stops the commit; without the callback the result is undefined and
      // the conversation is put in.
      if (shouldCommit?.() === false) return null
      putConversation(conversation)
      return conversation
    } catch (error) {
      // An abort is passed on even without `throwOnError`, so that the caller can tell its own
      // cancelling from a conversation that couldn't be read.
      if (throwOnError || signal?.aborted || isAbortError(error)) throw error
      logger.error('加载会话详情失败', error, { id })
      return null
    }
  }

  function resetPagination(): void {
    state.currentPage.value = 1
    state.totalMessages.value = 0
    state.hasMoreMessages.value = false
  }

  // Call it after `messages` has been replaced: the tokens are restored from the list as it stands
  // at that moment.
  function notePage({ total, hasMore }: ChatMessagePage): void {
    state.totalMessages.value = total
    state.hasMoreMessages.value = hasMore
    state.restoreTokens(messages.value)
  }

  async function loadMessages(id: string, isFresh: boolean): Promise<boolean> {
    // A fresh load empties the view before it asks, so the old messages aren't seen under the new
    // conversation. The reset also sets the page to 1, which the request below reads.
    if (isFresh) {
      resetPagination()
      messages.value = []
    }
    const page = await repository.getMessages(id, state.currentPage.value, state.pageSize.value)
    // A load that isn't fresh puts its page in front, because the list runs from the oldest to the
    // newest and further pages hold older messages.
    messages.value = isFresh ? page.messages : [...page.messages, ...messages.value]
    // The id changes once the page is here, so until then `currentConversationId` names the
    // conversation that was open before.
    currentConversationId.value = id
    notePage(page)
    return true
  }

  /** A load that fails changes nothing more. */
  async function attempt(load: () => Promise<boolean>): Promise<boolean> {
    try {
      return await load()
    } catch (error) {
      // Aborts go on to the caller; other errors are logged and become `false`.
      if (isAbortError(error)) throw error
      logger.error('The conversation could not be loaded', error)
      return false
    }
  }

  return {
    resetPagination,

    // Messages are asked for once the metadata has been found. Without it the result is `false`,
    // and neither messages nor the open id are touched.
    loadConversation: (id: string, isFresh = true) =>
      attempt(async () => ((await loadMetadata(id)) ? loadMessages(id, isFresh) : false)),

    /** What the agent runtime holds is read from there. */
    loadOwnedConversation: (id: string, isFresh = true) =>
      attempt(async () => {
        const conversation = await loadMetadata(id)
        if (conversation?.runtime_owner !== 'rust_agent_v1') return conversation ? loadMessages(id, isFresh) : false
        // No page is requested from the cloud here: the messages are cleared and the conversation
        // opens empty.
        resetMessages()
        currentConversationId.value = id
        return true
      }),

    async loadRuntimeConversation(id: string, read: MetadataRead = {}): Promise<boolean> {
      if (!runtimeMetadataReader) throw new Error('Runtime conversation metadata reader is not configured')
      // `throwOnError` is set last and wins over what the caller passed, so a failed read rejects
      // instead of turning into `false`.
      const conversation = await loadMetadata(id, { ...read, throwOnError: true }, runtimeMetadataReader)
      // The view is asked a second time before its messages go. By now the conversation is in the
      // list already, so a `false` here merely leaves the open one as it was.
      if (!conversation || read.shouldCommit?.() === false) return false
      resetMessages()
      state.setWorkspaceContext(conversation.workspace_id ?? null)
      currentConversationId.value = id
      return true
    },

    async refreshCurrentConversation(): Promise<boolean> {
      const id = currentConversationId.value
      if (!id) {
        logger.warn('无当前会话ID，跳过刷新')
        return false
      }
      state.isRefreshing.value = true
      return attempt(async () => {
        const page = await repository.getMessages(id, 1, state.pageSize.value)
        // If another conversation was opened during the read, its messages must not be replaced by
        // these.
        if (currentConversationId.value !== id) return false
        state.currentPage.value = 1
        messages.value = page.messages
        notePage(page)
        // The flag goes down through `later`, whether the read succeeded, failed or was dropped.
        return true
      }).finally(() => later(() => void (state.isRefreshing.value = false)))
    },

    async loadMoreMessages(): Promise<boolean> {
      const id = currentConversationId.value
      // `isLoadingMore` lets one load run at a time; a second call would ask for the same page and
      // put its messages in twice.
      if (!id || !state.hasMoreMessages.value || state.isLoadingMore.value) return false
      // With page 2 loaded this is 3, and the answer counts only if the page is still 2 when it
      // comes. A refresh in between sets it to 1, and page 3 is dropped.
      const next = state.currentPage.value + 1
      state.isLoadingMore.value = true
      return attempt(async () => {
        const page = await repository.getMessages(id, next, state.pageSize.value)
        // Another conversation may be open by now, or this one anew.
        if (currentConversationId.value !== id || state.currentPage.value !== next - 1) return false
        state.currentPage.value = next
        messages.value = [...page.messages, ...messages.value]
        // `notePage` isn't used: the total and the tokens stay, as older messages tell nothing
        // newer about them.
        state.hasMoreMessages.value = page.hasMore
        return true
      }).finally(() => void (state.isLoadingMore.value = false))
    },

    loadConversations: (projectId?: string | null) =>
      attempt(async () => {
        conversations.value = await repository.getConversations(projectId)
        return true
      }),

    /** The service hears of it with its first message. */
    createConversation({ title, mode, projectId, agentId }: NewConversation = {}): ChatConversation {
      // Clears the messages of the conversation that was open before the new one takes its place.
      resetMessages()
      const now = Date.now()
      const conversation: ChatConversation = {
        id: `local_${now}_${Math.random().toString(36).slice(2, 9)}`,
        title: title || translate('desktop.vnext.conversation.cloudChat.newTitle', {}, '新对话'),
        mode: mode || ChatAgentKind.GENERAL,
        project_id: projectId,
        agent_id: agentId,
        message_count: 0,
        created_at: now,
        updated_at: now,
        metadata: { local: true },
      }
      conversations.value = [conversation, ...conversations.value]
      currentConversationId.value = conversation.id
      // Without a project the current one stays as it is.
      if (projectId) state.currentProjectId.value = projectId
      return conversation
    },

    // Opens the conversation without touching the messages; a caller that wants them cleared has
    // to do so itself.
    installRuntimeConversation(conversation: ChatConversation): void {
      putConversation(conversation)
      currentConversationId.value = conversation.id
    },

    // Exchanges the id in place, so the conversation keeps its position and title. Empty or equal
    // ids change nothing.
    replaceConversationId(localId: string, targetId: string): void {
      if (!localId || !targetId || localId === targetId) return
      conversations.value = conversations.value.map((conversation) =>
        conversation.id === localId
          ? { ...conversation, id: targetId, updated_at: Date.now(), metadata: { local: false } }
          : conversation,
      )
      // The open id has to follow, or `currentConversation` would look for an id that is no longer
      // in the list.
      if (currentConversationId.value === localId) currentConversationId.value = targetId
    },

    async updateConversationTitle(id: string, title: string): Promise<boolean> {
      // The list changes after the service has agreed, so a refused or failed change leaves the
      // old title showing.
      if (!(await repository.updateConversation(id, { title }))) return false
      conversations.value = conversations.value.map((conversation) =>
        conversation.id === id ? { ...conversation, title } : conversation,
      )
      return true
    },

    async deleteConversation(id: string): Promise<boolean> {
      if (!(await repository.deleteConversation(id))) return false
      conversations.value = conversations.value.filter((conversation) => conversation.id !== id)
      // Deleting another conversation leaves the open one and its messages alone.
      if (currentConversationId.value === id) {
        currentConversationId.value = null
        messages.value = []
      }
      return true
    },
  }
}
