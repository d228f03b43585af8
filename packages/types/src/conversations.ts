import type { ContentRef, ProductRecord } from './product-record.ts'
import type { RunWaitReason } from './run-records.ts'

export type ConversationKind = 'direct' | 'team' | 'automation' | 'system'

export type ConversationLifecycle = 'active' | 'archived'

/** What every record of a conversation says. */
export interface ConversationHead extends ProductRecord {
  tenant_id: string
  conversation_id: string
  workspace_id?: string
  kind: ConversationKind
  /** Empty as long as the conversation has none. */
  title: string
  lifecycle: ConversationLifecycle
}

export interface ProductConversation extends ConversationHead {
  home_epoch: string
  /** The end of the conversation's ledger. */
  latest_cursor: string
  active_activity_ids: string[]
  active_run_ids: string[]
  execution_owner_participant_id: string
  participants: ProductParticipant[]
  active_context_branch_id?: string
  context_branches: ProductContextBranch[]
  /** Absent where there are none. */
  other_ways?: ProductOtherWay[]
  created_at: string
  updated_at: string
  archived_at?: string
}

export interface ProductParticipant {
  participant_id: string
  kind: 'user' | 'agent' | 'service'
  principal_id?: string
  agent_id?: string
  service_ref?: string
  display_name: string
  avatar_ref?: ContentRef
  joined_at: string
  left_at?: string
}

/** Where a conversation has also gone on, on a branch that isn't shown. */
export interface ProductOtherWay {
  branch_id: string
  /** The last message of the user's that both ways have. */
  after_message_id: string
  /** How the next one begins there. */
  text: string
  /** With those of the agent. */
  message_count: number
}

/** What the agent remembers of a conversation can go on from an earlier record, next to the branch that was left. */
export interface ProductContextBranch {
  branch_id: string
  parent_branch_id?: string
  fork_from_record_id: string
  fork_from_sequence: string
  branch_summary_ref?: ContentRef
  /** An edited message leaves two: one keeps what followed the old text, the other goes on from the new one. */
  origin: 'fork' | 'edit_preserved' | 'edit_replacement'
  edit_group_id?: string
  edit_target_message_id?: string
  created_by: string
  created_sequence: string
  created_at: string
}

export interface ProductConversationPage extends ProductRecord {
  conversations: ProductConversationSummary[]
  next_cursor?: { updated_at: string; conversation_id: string }
}

export interface ProductConversationSummary extends ConversationHead {
  latest_cursor: string
  has_active_run: boolean
  operational: ConversationOperationalSummary
  created_at: string
  updated_at: string
}

export interface ConversationOperationalSummary {
  active_run_count: number
  queued_run_count: number
  running_run_count: number
  waiting_run_count: number
  cancelling_run_count: number
  /** One reason can stand here more than once. */
  wait_reasons: RunWaitReason[]
  pending_interaction_count: number
  pending_interaction_kinds: InteractionKind[]
}

export type InteractionKind = 'approval' | 'clarification' | 'confirmation' | 'selection' | 'credential' | 'oauth'

/** A question that a run puts to the user. */
export interface ProductInteraction extends ProductRecord {
  interaction_id: string
  run_id: string
  kind: InteractionKind
  status: 'pending' | 'responded' | 'expired' | 'cancelled'
  prompt_ref: ContentRef
  response_schema_ref: string
  requested_at: string
  expires_at: string
  responded_at?: string
}

/** The receipt of a command. */
export interface ProductCommandAck extends ProductRecord {
  command_id: string
  /** "duplicate" when the same command was committed before. */
  disposition: 'committed' | 'duplicate'
  committed_at: string
  /** The positions behind the first and the last record that the command wrote. */
  first_cursor?: string
  last_cursor?: string
  resources: CommandResource[]
}

/** Something that a command created or changed. */
export interface CommandResource {
  kind: 'conversation' | 'message' | 'activity' | 'run' | 'interaction' | 'artifact' | 'content' | 'context_snapshot'
  id: string
}
