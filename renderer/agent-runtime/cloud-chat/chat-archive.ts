/*
 * Sends the requests of the cloud chat under `/v1/chat`: one service for conversations, another
 * for their messages, both resting on the client and the path helpers of `BaseApiService`. Answers
 * are cast to their type and not checked, so a caller has to look at `status` and `data` and
 * expect absent fields. What the client throws isn't caught here and reaches the caller. The two
 * instances at the end are shared by whoever imports them.
 */
import { BaseApiService } from '../../shell/http/api-service.ts'
import type { BackendChatMessage } from '../messages/message-transformer.ts'

/** What the cloud service answers: the data count only with the status 200. */
export interface ChatReply<Data> {
  status?: number
  data?: Data
}

/** A conversation as the cloud service sends it. */
export interface BackendConversation {
  /**
   * Apart from `id` a field may be absent, so whoever needs a title, a mode or a time has to
   * supply a default.
   */
  id: string
  title?: string
  mode?: string
  agent_id?: string
  project_id?: string
  workspace_id?: string
  created_at?: string
  updated_at?: string
  message_count?: number
  last_message?: unknown
  preview?: string
  status?: string
  /** "rust_agent_v1" for a conversation that the agent runtime holds. */
  runtime_owner?: string
  write_policy?: string
  can_continue?: boolean
  read_only_reason?: string
}

/** The first page holds the newest messages. */
export interface BackendMessagePage {
  messages?: BackendChatMessage[]
  total?: number
  page?: number
  page_size?: number
  has_next?: boolean
}

/** The conversations that the cloud service keeps. */
export class ChatConversationApiService extends BaseApiService {
  constructor() {
    super('/v1/chat')
  }

  async getChatConversations(query: object): Promise<ChatReply<{ conversations?: BackendConversation[] }>> {
    // When the query comes out empty, the path ends without a question mark.
    const text = this.buildQuery(query)
    return (await this.client.get(this.buildPath(`/conversation-archive${text && `?${text}`}`))) as ChatReply<object>
  }

  async getConversation(
    id: string,
    options?: { signal?: AbortSignal; timeout?: number },
  ): Promise<ChatReply<BackendConversation>> {
    // `options` carry the caller's signal and timeout to the client, which makes this the one read
    // here that can be ended early.
    return (await this.client.get(this.buildPath(`/conversations/${id}`), options)) as ChatReply<BackendConversation>
  }

  async updateConversationTitle(id: string, title: string): Promise<ChatReply<unknown>> {
    // The title travels in the query; the PUT has no body.
    const path = this.buildPath(`/conversations/${id}/title?${this.buildQuery({ title })}`)
    return (await this.client.put(path)) as ChatReply<unknown>
  }

  async deleteConversation(id: string): Promise<ChatReply<unknown>> {
    return (await this.client.delete(this.buildPath(`/conversations/${id}`))) as ChatReply<unknown>
  }
}

export class ChatMessageApiService extends BaseApiService {
  constructor() {
    super('/v1/chat')
  }

  async getConversationMessages(
    id: string,
    query: { page: number; page_size: number },
  ): Promise<ChatReply<BackendMessagePage>> {
    const path = this.buildPath(`/conversations/${id}/messages?${this.buildQuery(query)}`)
    return (await this.client.get(path)) as ChatReply<BackendMessagePage>
  }

  interruptMessage(id: string, reason = '用户主动中断'): Promise<unknown> {
    return this.client.post(this.buildPath(`/interrupt/${id}`), { reason })
  }

  /** Taking a message back needs both steps. */
  prepareRecall(id: string): Promise<unknown> {
    return this.client.post(this.buildPath(`/messages/${id}/recall-prepare`))
  }

  /**
   * Comes after `prepareRecall` for the same message id; the body is passed on as given.
   */
  commitRecall(id: string, body: object): Promise<unknown> {
    return this.client.post(this.buildPath(`/messages/${id}/recall-commit`), body)
  }
}

export const chatConversationApiService = new ChatConversationApiService()
export const chatMessageApiService = new ChatMessageApiService()
