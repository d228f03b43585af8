/*
 * Builds new chat messages for the user, the AI and the system from defaults, and copies existing
 * ones. Options are spread over the defaults, so a caller's field wins over the generated one. For
 * a user message, extra_data is put together after that, so attachments join what the caller gave.
 * No state is kept between calls.
 */
import { type ChatFile, imagesOf, messageAttachments } from './chat-attachments.ts'
import { type ChatMessage, ChatMessageStatus, ChatMessageType, type ContentPart } from './chat-message.ts'

/** What a new message has besides its text. Any field may take the place of the one that it would get. */
export type ChatMessageOptions = Partial<Omit<ChatMessage, 'files'>> & { files?: ChatFile[] }

/** Makes messages as chat views hold them. */
export const ChatMessageFactory = {
  generateId,

  createUserMessage(content: string | readonly ContentPart[], options: ChatMessageOptions = {}): ChatMessage {
    // Files without a usable url can't become attachments, though the message's own files field
    // still holds the caller's full list through the options.
    const files = (options.files ?? []).filter(({ url }) => typeof url === 'string' && url)
    const attachments = [...imagesOf(content), ...messageAttachments(files)]
    return {
      id: generateId(),
      type: ChatMessageType.USER,
      content: typeof content === 'string' ? content : textOf(content),
      status: ChatMessageStatus.SENT,
      timestamp: Date.now(),
      ...options,
      extra_data: { ...options.extra_data, ...(attachments.length > 0 && { file_attachments: attachments }) },
    }
  },

  /** An answer that begins to arrive. */
  createAIMessage(content = '', options: ChatMessageOptions = {}): ChatMessage {
    return {
      id: generateId(),
      type: ChatMessageType.AI,
      content,
      status: ChatMessageStatus.STREAMING,
      streaming: true,
      timestamp: Date.now(),
      tool_calls: [],
      tool_results: {},
      ...options,
    }
  },

  createSystemMessage(content: string, options: ChatMessageOptions = {}): ChatMessage {
    return {
      id: generateId(),
      type: ChatMessageType.SYSTEM,
      content,
      status: ChatMessageStatus.SENT,
      timestamp: Date.now(),
      ...options,
    }
  },

  /** The copy's lists can change without the original. */
  clone(message: ChatMessage): ChatMessage {
    // The copy is one level deep: the elements of these lists, and the other objects in the
    // message, are shared with the original.
    const { content, tool_calls, files } = message
    return {
      ...message,
      content: Array.isArray(content) ? [...content] : content,
      ...(tool_calls && { tool_calls: [...tool_calls] }),
      ...(files && { files: [...files] }),
    }
  },
}

function generateId(): string {
  return `msg_${Date.now()}_${Math.random().toString(36).slice(2, 11)}`
}

function textOf(parts: readonly ContentPart[]): string {
  // The first text part alone gives the text. If it is absent or empty, a fixed phrase stands in,
  // so the message isn't blank.
  return parts.find(({ type }) => type === 'text')?.text || '发送了图片'
}
