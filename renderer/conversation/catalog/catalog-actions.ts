/*
 * Renames and archives conversations on behalf of a list. Both changes first read the conversation
 * for its latest cursor, send that cursor back as the expected one together with the caller's
 * idempotency key, and refresh the lists once the port has accepted. If reading or changing fails,
 * the call rejects and no list is refreshed.
 */
import { decodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import type { ConversationPort } from '@quillstead/types/product-port'
import { utf8Length } from '@quillstead/types/utf8'
import { PRODUCT_AGENT_SCHEMA_VERSION } from '../../agent-runtime/port/product-constants.ts'
import type { ConversationCatalogStore } from './catalog-store.ts'

/** In UTF-8, without the blanks around it. */
export const MAX_TITLE_BYTES = 512

type Catalog = Pick<ConversationCatalogStore, 'refresh'>

/** Changes conversations from their list. A key that comes again doesn't change them twice. */
export class ConversationCatalogActions {
  readonly #port: Pick<ConversationPort, 'getConversation' | 'setConversationTitle' | 'archiveConversation'>
  readonly #active: Catalog
  readonly #archived: Catalog | undefined

  constructor(
    port: Pick<ConversationPort, 'getConversation' | 'setConversationTitle' | 'archiveConversation'>,
    active: Catalog,
    archived?: Catalog,
  ) {
    this.#port = port
    this.#active = active
    this.#archived = archived
  }

  async rename(conversationId: string, title: string, idempotencyKey: string): Promise<void> {
    const trimmed = title.trim()
    if (!trimmed) throw new Error('Conversation title is required')
    // Measured after trimming, so blanks at the ends don't count towards the limit.
    if (exceedsTitleLimit(trimmed)) throw new Error('Conversation title exceeds 512 UTF-8 bytes')
    const { latest_cursor } = await this.#port.getConversation(conversationId)
    const request = {
      schema_version: PRODUCT_AGENT_SCHEMA_VERSION,
      expected_cursor: decodeAgentLedgerCursor(latest_cursor),
      title: trimmed,
    } as const
    await this.#port.setConversationTitle(conversationId, request, idempotencyKey)
    await this.refreshBoth()
  }

  async archive(conversationId: string, idempotencyKey: string): Promise<void> {
    const { latest_cursor, active_run_ids, active_activity_ids } = await this.#port.getConversation(conversationId)
    // Work of either kind ends the call here, before a request to archive is sent.
    if (active_run_ids.length > 0 || active_activity_ids.length > 0) {
      throw new ActiveConversationError()
    }
    // Work may begin after the read above, so the request itself also carries the policy to reject
    // active runs.
    const request = {
      schema_version: PRODUCT_AGENT_SCHEMA_VERSION,
      expected_cursor: decodeAgentLedgerCursor(latest_cursor),
      active_run_policy: 'reject',
    } as const
    await this.#port.archiveConversation(conversationId, request, idempotencyKey)
    await this.refreshBoth()
  }

  async refreshBoth(): Promise<void> {
    // One after the other: the archived list is asked once the active one has been refreshed, and
    // left out where none was given.
    await this.#active.refresh()
    await this.#archived?.refresh()
  }
}

/** Somebody still works there. */
export class ActiveConversationError extends Error {
  override readonly name = 'ActiveConversationError'

  constructor() {
    super('Conversation has active execution and cannot be archived')
  }
}

/**
 * Counts what it is given, so the caller has to trim first. Exactly 512 bytes still pass.
 */
export function exceedsTitleLimit(trimmedTitle: string): boolean {
  return utf8Length(trimmedTitle) > MAX_TITLE_BYTES
}
