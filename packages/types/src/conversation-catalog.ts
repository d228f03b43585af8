import type { ConversationHead } from './conversations.ts'
import type { ProductRecord } from './product-record.ts'

/** One page of the user's conversations, all of them as they were at `snapshot_position`. */
export interface ProductConversationCatalogPageV2 extends ProductRecord {
  snapshot_position: string
  conversations: ProductConversationCatalogSummaryV2[]
  /** Asks for the next page, unchanged. */
  next_cursor?: ConversationCatalogCursorV2
}

export interface ConversationCatalogCursorV2 {
  snapshot_position: string
  after_activity_at: string
  after_conversation_id: string
}

/** What the user sees at a glance of a conversation. */
export interface ProductConversationCatalogSummaryV2 extends ConversationHead {
  control_home: { kind: 'cloud' } | { kind: 'device'; device_id: string }
  home_epoch: string
  catalog_revision: string
  last_activity_position: string
  last_user_visible_activity_at: string
  metadata_updated_at: string
  execution: {
    root: CatalogRunCounts
    child: CatalogRunCounts
    pursuit: CatalogRunCounts
    wait_reasons: CatalogWaitReason[]
  }
  action_required: {
    count: number
    highest_priority?: CatalogActionKind
    kinds: CatalogActionKind[]
  }
  standing_goal_status?: 'draft' | 'active' | 'paused' | 'achieved' | 'failed' | 'cancelled'
  pursuit_status?: 'pending' | 'running' | 'waiting' | 'paused' | 'achieved' | 'failed' | 'cancelled'
  latest_outcome?: CatalogExecutionOutcome
  unread: {
    count: number
    seen_through: string
    latest_visible_revision: string
    latest_unread_kind?: CatalogAttentionKind
    latest_unread_outcome?: CatalogExecutionOutcome
  }
  /** It goes on in a project that is shared now. */
  is_shared?: true
}

export interface CatalogRunCounts {
  queued: number
  running: number
  waiting: number
  cancelling: number
}

/** Not the reasons that runs themselves carry: the catalog tells more of them apart. */
export type CatalogWaitReason =
  | 'approval'
  | 'user_input'
  | 'confirmation'
  | 'selection'
  | 'credential'
  | 'oauth'
  | 'budget'
  | 'device'
  | 'resource'
  | 'dependency'
  | 'external_operation'
  | 'retry_backoff'
  | 'delegation'
  | 'delegation_group'
  | 'completions'

/** What the user is asked to do. */
export type CatalogActionKind =
  | 'approval'
  | 'confirmation'
  | 'user_input'
  | 'selection'
  | 'credential'
  | 'oauth'
  | 'budget'
  | 'resource'
  | 'dependency'

export type CatalogAttentionKind =
  | 'conversation_created'
  | 'user_message'
  | 'progress'
  | 'output'
  | 'execution_outcome'
  | 'child_report'
  | 'goal_evaluation'
  | 'goal_decision'
  | 'action_required'
  | 'inbound_message'
  | 'artifact_outcome'
  | 'system_notice'

export interface CatalogExecutionOutcome {
  kind: 'succeeded' | 'failed' | 'cancelled' | 'interrupted'
  /** Empty when nothing failed. */
  error_class: string
  recoverability?: 'retryable' | 'user_action' | 'non_recoverable' | 'unknown'
}

export type ProductConversationCatalogChangeV2 = ProductRecord & { latest_position: string } & (
    | { kind: 'upsert'; conversation: ProductConversationCatalogSummaryV2 }
    | { kind: 'remove'; conversation_id: string }
    /** Changes were lost: the catalog must be listed again. */
    | { kind: 'resync_required' }
  )

/** Tells how far the user has seen a conversation. */
export interface ProductConversationReadReceiptAck extends ProductRecord {
  principal_id: string
  conversation_id: string
  seen_through: string
  /** False when the user had seen as much before. */
  changed: boolean
}
