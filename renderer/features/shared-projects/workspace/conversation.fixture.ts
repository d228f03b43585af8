/*
 * Keeps conversations and their contents in memory, for code that opens, refreshes, reads and
 * acknowledges shared conversations. `say` stores a text as content and adds a message that refers
 * to it; opening then builds a snapshot from those messages. A read stays in `open` until it is
 * closed, and contents can be had only through a read that is still there.
 */
import type { ContentRef } from '@quillstead/types/product-record'
import type { ProductProjection, ProjectedMessage } from '@quillstead/types/projection'
import type { SharedConversationRead } from '../hosted/files/shared-project-history.ts'

/** Conversations of a shared project in memory, whose contents are the texts of their messages. */
export class SampleConversations {
  /** By conversation. */
  readonly messages = new Map<string, Partial<ProjectedMessage>[]>()
  readonly contents = new Map<string, Uint8Array>()
  readonly open = new Set<SharedConversationRead>()
  readonly seen: string[] = []
  /** Of contents. */
  reads = 0
  /**
   * Spread last into a new snapshot, so its fields replace the defaults, even `messages`.
   */
  extra: Partial<ProductProjection> = {}

  content(text: string | Uint8Array, mediaType = 'text/plain'): ContentRef {
    const bytes = typeof text === 'string' ? new TextEncoder().encode(text) : text
    // The id counts up with the stored contents, so the same text said twice gets `content-0` and
    // then `content-1`.
    const content_id = `content-${this.contents.size}`
    this.contents.set(content_id, bytes)
    return { content_id, media_type: mediaType, byte_length: String(bytes.length), sha256: content_id }
  }

  say(conversationId: string, text: string, fields: Partial<ProjectedMessage> = {}): void {
    const messages = this.messages.get(conversationId) ?? []
    const message_id = `${conversationId}-${messages.length}`
    messages.push({ message_id, role: 'user', status: 'committed', content_ref: this.content(text), ...fields })
    this.messages.set(conversationId, messages)
  }

  readonly openConversation = async (conversationId: string): Promise<SharedConversationRead> => {
    const snapshot = {
      conversation_id: conversationId,
      home_epoch: '1',
      through_conversation_seq: '7',
      messages: (this.messages.get(conversationId) ?? []).map((message) => ({ attachment_refs: [], ...message })),
      runs: [],
      active_runs: [],
      activities: [],
      artifacts: [],
      tool_timeline: [],
      pending_interactions: [],
      ...this.extra,
    } as unknown as ProductProjection
    const read = { snapshot, close: () => void this.open.delete(read) }
    this.open.add(read)
    return read
  }

  /**
   * The new read is added beside the old one, which stays open until its own `close` is called.
   */
  readonly refreshConversation = ({ snapshot }: SharedConversationRead) =>
    this.openConversation(snapshot.conversation_id)

  readonly readContent = async (read: SharedConversationRead, { content_id }: ContentRef): Promise<Uint8Array> => {
    if (!this.open.has(read)) throw new Error('Shared snapshot is closed')
    this.reads++
    // A copy is handed out, because `readText` overwrites the bytes it gets with zeros, and a
    // second read would find them wiped.
    return this.contents.get(content_id)!.slice()
  }

  readonly acknowledgeSeen = async ({ snapshot }: SharedConversationRead) => {
    this.seen.push(snapshot.conversation_id)
    return undefined as never
  }
}
