/** What pages ask of the agent runtime. The shell tests every member; an absent one is left out, never null. */
import type { ConversationCatalogCursorV2 } from './conversation-catalog.ts'
import type { ConversationLifecycle } from './conversations.ts'
import type { PresentationTemplateRef } from './presentation-template-ref.ts'
import type { ContentRef, LedgerPosition, ProductRecord } from './product-record.ts'
import type { ProjectTaskTarget } from './project-task-target.ts'
import type { AttachmentRef } from './projection.ts'

/** What entitles to read a piece of content: a record that names it, or a stored projection. */
export type ContentAuthority =
  | { kind: 'ledger_record'; record_id: string; conversation_seq: string; home_epoch: string }
  | { kind: 'projection_snapshot'; snapshot_id: string }

/** How much the agent may do without being asked. */
export type PermissionModeWord =
  | 'request_approval'
  | 'approve_for_me'
  | 'full_access'
  | 'supervised'
  | 'trusted'
  | 'deny'

export interface CatalogListOptions {
  lifecycle: ConversationLifecycle
  page_size?: number
  conversation_id?: string
  workspace_id?: string
  after?: ConversationCatalogCursorV2
}

/** How far the user has seen a conversation, and when that was on the screen. */
export interface ReadReceiptRequest {
  expected_home_epoch: string
  seen_through: string
  rendered_at: string
}

/** Writes name the end of the ledger that their sender knows: whoever has missed something can't command. */
export interface GuardedRequest extends ProductRecord {
  expected_cursor: LedgerPosition
}

export interface CreateConversationRequest extends ProductRecord {
  kind: 'direct' | 'automation'
  title: string
  conversation_id: string
  workspace_id?: string
  /** The model that the user has chosen for it, if that is one of their own. Each message names its own. */
  model_selection?: DeviceModelRoute
}

/** What a run may use, and how it thinks. */
export interface ModelDemands {
  requested_model_class: string
  reasoning_summary: boolean
  reasoning_effort?: string
  permission_mode: PermissionModeWord
  model_selection?: DeviceModelRoute
  /** The device works on its own files, whatever it says. */
  execution_scope: ExecutionScope
}

export type ExecutionScope = { kind: 'workspace'; workspace_id: string } | { kind: 'tenant' }

/** The model that the device is to call itself. Without a key, `credential_ref` is empty. */
export interface DeviceModelRoute extends DeviceModelAddress {
  route_kind: 'device_direct'
  vision: boolean
  /** Describes images for a model that can't see. */
  vision_aux?: DeviceModelAddress
  /** Makes pictures when the agent wants some. */
  picture_maker?: DeviceModelAddress
}

export interface DeviceModelAddress {
  connection_id: string
  model_id: string
  provider: { base_url: string; api_format: string }
  credential_ref: string
}

export type MessageContent = { kind: 'text'; text: string } | { kind: 'content_ref'; content_ref: ContentRef }

export interface SubmitMessageRequest extends GuardedRequest, ModelDemands {
  message_id: string
  content: MessageContent
  attachment_refs: readonly AttachmentRef[]
  requested_skill_refs?: readonly string[]
  presentation_template?: PresentationTemplateRef
  project_task_target?: ProjectTaskTarget
}

export interface EditAndResubmitMessageRequest extends SubmitMessageRequest {
  preserved_branch_id: string
  replacement_branch_id: string
}

export interface RetryRunRequest extends GuardedRequest, ModelDemands {
  source_message_id: string
  expected_attempt_number: number
}

export interface ForkConversationContextRequest extends GuardedRequest {
  branch_id: string
  fork_from_record_id: string
  parent_branch_id?: string
  branch_summary_ref?: ContentRef
}

export interface RetractMessageRequest extends GuardedRequest {
  reason: string
}

export interface SetConversationTitleRequest extends GuardedRequest {
  title: string
}

export interface ArchiveConversationRequest extends GuardedRequest {
  active_run_policy: 'reject' | 'cancel_then_archive'
}

export interface RespondInteractionRequest extends GuardedRequest {
  conversation_id: string
  response:
    | { kind: 'approval'; decision: 'approve' | 'approve_session' | 'deny' }
    | { kind: 'content'; content_ref: ContentRef }
}

/** How somebody answers who doesn't sit at the device. */
export interface RespondWebInteractionRequest extends GuardedRequest {
  conversation_id: string
  response: { kind: 'confirmation'; confirmed: boolean } | { kind: 'content'; content_ref: ContentRef }
}

/** For runs and for interactions. */
export interface CancelRequest extends GuardedRequest {
  conversation_id: string
  reason: 'user_requested'
}

export interface ResumeRunRequest extends GuardedRequest {
  conversation_id: string
  expected_attempt_number: number
  action: 'retry_dependency'
}

export interface EnqueueRunControlRequest extends GuardedRequest {
  conversation_id: string
  message_id: string
  kind: 'steering' | 'follow_up'
  content: MessageContent
  attachment_refs: readonly AttachmentRef[]
}
