import type { ArtifactKind, ArtifactLifecycle } from './artifacts.ts'
import type { InteractionKind, ProductConversation } from './conversations.ts'
import type { OutputChannel } from './ledger-records.ts'
import type { PresentationTemplateRef } from './presentation-template-ref.ts'
import type { ContentRef, ProductRecord } from './product-record.ts'
import type { ProjectTaskTarget } from './project-task-target.ts'
import type { ProjectedActivity, ProjectedRun } from './run-records.ts'

/** The visible state of a conversation up to a sequence of its ledger, or the newest part of it. */
export interface ProductProjection extends ProductRecord {
  projection_schema_version: 'quillstead.conversation-projection-snapshot.v3'
  snapshot_id: string
  tenant_id: string
  conversation_id: string
  home_epoch: string
  through_conversation_seq: string
  /** The position behind that sequence. */
  snapshot_cursor: string
  messages: ProjectedMessage[]
  tool_timeline: ProjectedToolInvocation[]
  context_compactions: ProjectedContextCompaction[]
  pending_interactions: ProjectedInteraction[]
  activities: ProjectedActivity[]
  runs: ProjectedRun[]
  /** Those of `runs` that have not ended. */
  active_runs: ProjectedRun[]
  artifacts: ProjectedArtifact[]
  stream_outputs: ProjectedStreamOutput[]
  content_manifest: ContentRef[]
  checksum: string
  created_at: string
}

export interface ProductProjectionWindow extends ProductRecord {
  projection: ProductProjection
  authority_snapshot_id: string
  head_cursor: string
  /** Asks for the history in front of this window; there is one exactly when `has_older` is true. */
  older_cursor?: string
  has_older: boolean
}

/** All that a page needs to open a conversation. */
export interface ProductReadBootstrap extends ProductProjectionWindow {
  conversation: ProductConversation
  /** The end of the ledger, which may be ahead of the projection. */
  observed_head_cursor: string
  /** What the projection refers to, reference by reference, when it was asked for. */
  hydrated_content?: HydratedContent[]
}

export interface HydratedContent {
  reference: ContentRef
  bytes: Uint8Array
}

/** How far the projection has followed an output that streams. */
export interface OutputCheckpoint {
  output_id: string
  next_frame_index: string
  next_byte_offset: string
  completed: boolean
}

export interface ProjectedMessage {
  message_id: string
  participant_id?: string
  role: 'user' | 'assistant' | 'system_notice'
  content_ref: ContentRef
  reasoning_summaries: { checkpoint: OutputCheckpoint; content_ref: ContentRef }[]
  status: 'streaming' | 'committed' | 'partial'
  source_run_id?: string
  committed_at: string
  attachment_refs: AttachmentRef[]
  requested_skill_refs: string[]
  project_task_target?: ProjectTaskTarget
  presentation_template?: PresentationTemplateRef
  imported_projection_ref?: ContentRef
  assistant_output?: OutputCheckpoint
  partial_reason?: 'cancelled' | 'interrupted' | 'provider_failure' | 'tool_failure'
}

export interface AttachmentRef {
  content_ref: ContentRef
  display_name: string
}

export interface ProjectedToolInvocation {
  invocation_id: string
  message_id?: string
  run_id: string
  tool_call_id: string
  tool_ref: string
  status: 'requested' | 'running' | 'waiting' | 'completed' | 'failed' | 'cancelled' | 'result_unknown'
  request_ref: ContentRef
  result_ref?: ContentRef
  requested_conversation_seq: string
  requested_at: string
  started_at?: string
  finished_at?: string
  output_artifact_ids: string[]
}

export interface ProjectedContextCompaction {
  invocation_id: string
  run_id: string
  loop_iteration: number
  status: ContextCompactionStatus
  model_route_ref: string
  input_tokens_before: string
  input_tokens_after?: string
  summarized_record_count: string
  retained_record_count: string
  source_seq_from: string
  source_seq_to: string
  started_conversation_seq: string
  started_at: string
  finished_at?: string
  error_code?: string
}

export type ContextCompactionStatus =
  | 'running'
  | 'succeeded'
  | 'failed_continued'
  | 'failed_stopped'
  | 'indeterminate'
  | 'interrupted'
  | 'retry_scheduled'

/** An interaction that waits for the user's answer. */
export interface ProjectedInteraction {
  interaction_id: string
  run_id: string
  kind: InteractionKind
  prompt_ref: ContentRef
  response_schema_ref: string
  requested_at: string
  expires_at?: string
}

export interface ProjectedArtifact {
  artifact_id: string
  activity_id?: string
  created_by_run_id?: string
  updated_by_run_id?: string
  presentation_run_id?: string
  kind: ArtifactKind
  lifecycle: ArtifactLifecycle
  current_version: string
  title: string
  current_content_ref: ContentRef
  current_dependency_refs: ContentRef[]
  updated_at: string
}

/** An output that still streams. */
export interface ProjectedStreamOutput {
  checkpoint: OutputCheckpoint
  message_id?: string
  run_id: string
  channel: OutputChannel
  content_ref: ContentRef
  first_conversation_seq: string
  occurred_at: string
}
