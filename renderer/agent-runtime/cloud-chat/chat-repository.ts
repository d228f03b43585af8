/*
 * Stands between the chat's state and the cloud services: it turns their loosely filled answers
 * into complete records and most failures into null, `false` or an empty list. Conversations get a
 * title, a mode and times in milliseconds; messages go through `MessageTransformer`. Sending takes
 * the other direction: files are filtered and the request is handed to `chatApiService`, whose
 * stream of records is returned as it is. Callers therefore can't tell an empty result from a
 * failed read, except for an aborted `getConversation`, which throws.
 */
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { isAbortError } from '../../shell/diagnostics/thrown-values.ts'
import { translate } from '../../shell/text/translate.ts'
import type { ChatFile } from '../messages/chat-attachments.ts'
import { ChatAgentKind, type ChatMessage } from '../messages/chat-message.ts'
import { MessageTransformer } from '../messages/message-transformer.ts'
import { chatApiService, type ChatStreamRecord } from './chat-api-service.ts'
import { type BackendConversation, chatConversationApiService, chatMessageApiService } from './chat-archive.ts'
import type { ChatStreamRequest } from './chat-request-builder.ts'

/** A conversation of the cloud service, or one that is to become one. */
export interface ChatConversation extends Omit<BackendConversation, 'created_at' | 'updated_at'> {
  title: string
  mode: string
  message_count: number
  /** In milliseconds, like `updated_at`. */
  created_at: number
  updated_at: number
  /** `local` as long as the service doesn't know of it. */
  metadata?: { local: boolean }
}

export interface ChatMessagePage {
  messages: ChatMessage[]
  total: number
  page: number
  pageSize: number
  hasMore: boolean
}

export interface ConversationRead {
  signal?: AbortSignal
  timeoutMs?: number
}

/**
 * Like the service's request, but with the text under `content` and with whole file records, which
 * `sendMessageStream` reduces before sending.
 */
export interface ChatSendRequest extends Omit<ChatStreamRequest, 'message' | 'files'> {
  content: ChatStreamRequest['message']
  files?: readonly ChatFile[]
}

/** The cloud chat for its views. What can't be read or changed is told by an empty answer and in the log. */
export class ChatRepository {
  async getConversations(projectId?: string | null): Promise<ChatConversation[]> {
    try {
      const { status, data } = await chatConversationApiService.getChatConversations({ project_id: projectId })
      // Any other status counts as no conversations, even if data came with it.
      return status === 200 ? (data?.conversations ?? []).map(toConversation) : []
    } catch (error) {
      logger().error('Failed to get conversations', error)
      return []
    }
  }

  /** Only its own end of a read is a failure to the caller. */
  async getConversation(id: string, { signal, timeoutMs }: ConversationRead = {}): Promise<ChatConversation | null> {
    try {
      const { status, data } = await chatConversationApiService.getConversation(id, { signal, timeout: timeoutMs })
      return status === 200 && data ? toConversation(data) : null
    } catch (error) {
      if (isAbortError(error)) throw error
      logger().error('Failed to get conversation', error, { id })
      return null
    }
  }

  async updateConversation(id: string, { title }: { title?: string }): Promise<boolean> {
    // An empty title is refused before a request is made.
    if (!title) {
      logger().warn('Title is required for conversation update')
      return false
    }
    return succeeds('Failed to update conversation', chatConversationApiService.updateConversationTitle(id, title))
  }

  async deleteConversation(id: string): Promise<boolean> {
    return succeeds('Failed to delete conversation', chatConversationApiService.deleteConversation(id))
  }

  async getMessages(id: string, page = 1, pageSize = 10): Promise<ChatMessagePage> {
    const empty = { messages: [], total: 0, page: 1, pageSize, hasMore: false }
    try {
      const { data } = await chatMessageApiService.getConversationMessages(id, { page, page_size: pageSize })
      // Judged by whether a list came, not by the status.
      if (!Array.isArray(data?.messages)) return empty
      // What the answer leaves out is taken from the question, so that the sum for `hasMore` below
      // works. If `has_next` is given, it decides, even when `false`. Otherwise page 1 of 10 with
      // a total of 20 gives 10 < 20, so there is more; page 2 gives 20 < 20, so there isn't.
      const { total = 0, page: answered = page, page_size = pageSize, has_next } = data
      return {
        messages: MessageTransformer.transformBatch(data.messages),
        total,
        page: answered,
        pageSize: page_size,
        hasMore: has_next ?? answered * page_size < total,
      }
    } catch (error) {
      logger().error('Failed to load conversation messages', error, { id })
      return empty
    }
  }

  /** Leaves out files that the service doesn't have. */
  convertFilesToApiFormat(files: readonly ChatFile[]): ChatFile[] {
    // Builds new records with just these fields, so that anything else on a chat file stays out of
    // the request.
    return files.flatMap(({ id, name, url = '', size, type, file_id }) => {
      if (file_id && this.isValidUUID(file_id)) return [{ id, name, url, size, type, file_id }]
      logger().warn('跳过无效文件（缺少有效file_id）', { name })
      return []
    })
  }

  isValidUUID(text: string): boolean {
    // Accepts the versions 1 to 5 with the variant digit 8, 9, a or b, in either case. An id with
    // a 7 as its version digit is refused, and its file would be left out.
    return /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i.test(text)
  }

  sendMessageStream({ content, files, ...request }: ChatSendRequest): AsyncIterable<ChatStreamRecord> {
    // Without files this stays undefined; if all of them are filtered out, it is an empty list and
    // the message is sent all the same.
    const known = files && this.convertFilesToApiFormat(files)
    return chatApiService.chat({ ...request, message: content, files: known })
  }
}

export const chatRepository = new ChatRepository()

const logger = () => getLogger('ChatRepository')

/**
 * Takes a request that is already under way. A status other than 200 gives `false` without a log
 * entry; a rejection is logged under `failure`.
 */
async function succeeds(failure: string, reply: Promise<{ status?: number }>): Promise<boolean> {
  try {
    return (await reply).status === 200
  } catch (error) {
    logger().error(failure, error)
    return false
  }
}

/**
 * The fields taken out here are those that need a default or another form; the rest is carried
 * over unchanged.
 */
function toConversation({ title, mode, created_at, updated_at, message_count, ...rest }: BackendConversation) {
  return {
    ...rest,
    title: title || translate('desktop.vnext.conversation.cloudChat.title', {}, '未命名会话'),
    mode: mode || ChatAgentKind.GENERAL,
    created_at: timeOf(created_at),
    updated_at: timeOf(updated_at),
    message_count: message_count ?? 0,
  }
}

function timeOf(text: string | undefined): number {
  // A missing or unreadable date becomes the present moment, since `Date.parse` gives NaN for it.
  // So does the exact start of 1970, which parses to 0.
  return (text && Date.parse(text)) || Date.now()
}
