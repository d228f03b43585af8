/*
 * Creates the reactive pieces from which a chat store is put together: messages, conversations,
 * paging, tokens with models, and the state of the view. Each function makes fresh refs on each
 * call, and the derived values follow them through `computed`. The refs are shallow, so a change
 * inside a list or record reaches watchers only once the ref gets a new value. Some setters skip
 * or log changes; the remaining refs are written directly by whoever holds them.
 */
import { computed, shallowRef } from 'vue'
import type { ChatModel } from '../../model-connections/model-records.ts'
import type { Logger } from '../../shell/diagnostics/logger.ts'
import type { ChatMessage } from '../messages/chat-message.ts'
import type { ChatConversation } from './chat-repository.ts'

/** The parts of the chat store's state. Lists are replaced when they change, never watched in depth. */

export interface MessageKinds {
  isUserMessage(message: ChatMessage): boolean
  isAiMessage(message: ChatMessage): boolean
}

export function createMessagesState({ isUserMessage, isAiMessage }: MessageKinds) {
  /** The oldest first. */
  const messages = shallowRef<ChatMessage[]>([])
  return {
    messages,
    hasMessages: computed(() => messages.value.length > 0),
    lastMessage: computed(() => messages.value.at(-1)),
    userMessages: computed(() => messages.value.filter(isUserMessage)),
    aiMessages: computed(() => messages.value.filter(isAiMessage)),
  }
}

/**
 * `currentConversation` is looked up by id, so it is undefined while the open id isn't in the
 * list.
 */
export function createConversationState() {
  const conversations = shallowRef<ChatConversation[]>([])
  const currentConversationId = shallowRef<string | null>(null)
  return {
    conversations,
    currentConversationId,
    currentProjectId: shallowRef<string | null>(null),
    currentConversation: computed(() => conversations.value.find(({ id }) => id === currentConversationId.value)),
  }
}

/** The first page holds the newest messages. */
export function createPaginationState() {
  return {
    currentPage: shallowRef(1),
    pageSize: shallowRef(10),
    totalMessages: shallowRef(0),
    hasMoreMessages: shallowRef(false),
    isLoadingMore: shallowRef(false),
    isRefreshing: shallowRef(false),
    isRecalling: shallowRef(false),
  }
}

export interface TokenUsage {
  prompt_tokens: number
  completion_tokens: number
  total_tokens: number
}

/**
 * One shared object serves as the starting value and as the reset, so it must be replaced and
 * never written into.
 */
const NO_TOKENS: TokenUsage = { prompt_tokens: 0, completion_tokens: 0, total_tokens: 0 }
const DEFAULT_CONTEXT_WINDOW = 100_000

export function createTokensState(logger: Pick<Logger, 'info'>) {
  const currentTokens = shallowRef(NO_TOKENS)
  const currentModelId = shallowRef<string | null>(null)
  const models = shallowRef<readonly ChatModel[]>([])
  const currentModel = computed(() => models.value.find(({ id }) => id === currentModelId.value))
  // A context window of 0 falls back to the default as well, as does a model that isn't in the
  // list.
  const currentContextWindow = computed(() => currentModel.value?.context_window || DEFAULT_CONTEXT_WINDOW)

  return {
    currentTokens,
    currentModelId,
    models,
    currentModel,
    currentContextWindow,

    // Stores a copy, so that a caller who goes on counting in its own object doesn't change the
    // state unnoticed.
    updateTokens: (tokens: TokenUsage) => void (currentTokens.value = { ...tokens }),
    resetTokens: () => void (currentTokens.value = NO_TOKENS),

    /** As the newest message tells that knows it. */
    restoreTokens(messages: readonly ChatMessage[]): void {
      // The figure in `extra_data` goes first; if it is missing or 0, the message's own one is
      // used.
      const used = messages.map(({ extra_data, tokens_used }) => extra_data?.tokens_used || tokens_used)
      // The list runs from the oldest to the newest, so the search goes from the end. Figures of
      // 900, 1200, 0 and undefined give 1200, because 0 counts as unknown.
      const total_tokens = used.findLast(Boolean)
      // If no message knows a figure, the present count stays. Otherwise prompt and completion
      // become 0, as only the total is known.
      if (total_tokens) currentTokens.value = { ...NO_TOKENS, total_tokens }
    },

    setCurrentModelId(id: string | null): void {
      const before = currentModelId.value
      if (id === before) return
      currentModelId.value = id
      // Read after the id has been set, so the logged window is that of the new model.
      logger.info('The model has changed', { from: before, to: id, contextWindow: currentContextWindow.value })
    },

    /** Whoever watches the list hears of real changes only. */
    setModels(list: readonly ChatModel[]): void {
      // Equal lists keep the old array and its identity. The order counts: the same models
      // rearranged are a change.
      if (JSON.stringify(list.map(compared)) === JSON.stringify(models.value.map(compared))) return
      models.value = list
      logger.info('The models have changed', { models: list.map(({ id, name }) => ({ id, name })) })
    },
  }
}

/**
 * Lists what makes two models differ for `setModels`. A change in a property that isn't named here
 * goes unnoticed, so a new property that the views depend on must be added. Missing lists count as
 * empty ones.
 */
function compared(model: ChatModel): unknown[] {
  return [
    model.id,
    model.name,
    model.provider,
    model.api_provider,
    model.api_format,
    model.context_window,
    model.vision_enabled,
    model.tools_enabled,
    model.input_modalities ?? [],
    model.reasoning_enabled,
    model.reasoning_efforts ?? [],
    model.default_reasoning_effort,
    model.reasoning_extra_body_enabled,
    model.reasoning_format,
  ]
}

export interface ChatBanner {
  message: string
  timestamp: number
  tone: string
}

export function createUiState(logger: Pick<Logger, 'info'>) {
  const isGenerating = shallowRef(false)
  const currentWorkspaceId = shallowRef<string | null>(null)
  const globalError = shallowRef<ChatBanner | null>(null)
  return {
    isGenerating,
    currentWorkspaceId,
    globalError,

    setGenerating: (flag: boolean) => void (isGenerating.value = flag),
    setWorkspaceContext(workspaceId: string | null): void {
      // Setting the same workspace again neither logs nor notifies.
      if (workspaceId === currentWorkspaceId.value) return
      logger.info('The workspace has changed', { from: currentWorkspaceId.value, to: workspaceId })
      currentWorkspaceId.value = workspaceId
    },
    /** Without a text there is no error. */
    setGlobalError(message: string, tone = 'error'): void {
      globalError.value = message ? { message, timestamp: Date.now(), tone } : null
    },
    clearGlobalError: () => void (globalError.value = null),
  }
}
