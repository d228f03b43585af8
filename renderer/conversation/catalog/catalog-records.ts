import type {
  ConversationCatalogCursorV2,
  ProductConversationCatalogChangeV2,
  ProductConversationCatalogPageV2,
  ProductConversationCatalogSummaryV2,
  ProductConversationReadReceiptAck,
} from '@quillstead/types/conversation-catalog'
import type { ConversationLifecycle } from '@quillstead/types/conversations'
import type { CatalogListOptions, ReadReceiptRequest } from '@quillstead/types/product-requests'
import type { NormalizedUiError } from '../../shell/diagnostics/ui-error.ts'

export type ConversationCatalogRow = ProductConversationCatalogSummaryV2
export type ConversationCatalogChange = ProductConversationCatalogChangeV2
export type ConversationCatalogPage = ProductConversationCatalogPageV2
export type ConversationCatalogCursor = ConversationCatalogCursorV2

/** An unsigned 64-bit number in decimal digits. All positions of an account lie on one axis. */
export type ConversationCatalogPosition = string

/** How far the list can be trusted: it is being brought up to date, is so, lags behind, or nobody can be asked. */
export type CatalogConnection = 'stale' | 'fresh' | 'degraded' | 'offline'

export interface ConversationCatalogSnapshot {
  readonly lifecycle: ConversationLifecycle
  /** The latest activity first. The same list as before unless a row has changed. */
  readonly rows: readonly ConversationCatalogRow[]
  /** Up to there every change is in the rows. */
  readonly snapshotPosition?: ConversationCatalogPosition
  /** Present while there are more pages. */
  readonly nextCursor?: ConversationCatalogCursor
  readonly loading: boolean
  readonly loadingMore: boolean
  /** How far the conversations of workspaces were read that were asked for by themselves. */
  readonly workspaces: ReadonlyMap<string, CatalogReadState>
  readonly connection: CatalogConnection
  readonly error?: NormalizedUiError
}

/** How far a list was read that comes page by page. */
export type CatalogReadState = 'unread' | 'partly' | 'whole'

/** Narrows the list. */
export interface ConversationCatalogScope {
  readonly conversationId?: string
  readonly workspaceId?: string
  readonly tenantId?: string
  readonly controlHome?: ConversationCatalogRow['control_home']
}

/** What was on the screen, in the words of the row that it was drawn for. */
export interface ConversationRenderedAcknowledgement {
  readonly conversationId: string
  readonly catalogRevision: string
  /** The row's latest visible revision. */
  readonly seenThrough: string
  readonly expectedHomeEpoch: string
  /** The end of the conversation was drawn. */
  readonly snapshotTailComplete: boolean
  /** The user could see it. */
  readonly conversationVisible: boolean
  readonly renderCommitted: boolean
  readonly renderedAt: string
}

export interface ConversationCatalogPort {
  listConversationCatalogV2(options: CatalogListOptions): Promise<ConversationCatalogPage>
  acknowledgeConversationSeenThrough(
    conversationId: string,
    request: ReadReceiptRequest,
  ): Promise<ProductConversationReadReceiptAck>
  subscribeConversationCatalogV2(
    lifecycle: ConversationLifecycle,
    signal: AbortSignal,
  ): AsyncIterable<ConversationCatalogChange>
}
