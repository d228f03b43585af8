/** Messages as the ledger's projection holds them. Numbers that may be large are decimal texts. */
import type { RuntimeFailureDisplay } from '@quillstead/agent-runtime-product-client/page'
import type { ContentRef } from '@quillstead/types/product-record'
import type { AttachmentRef, ContextCompactionStatus } from '@quillstead/types/projection'
import type {
  ChatMessage,
  ChatMessageData,
  ChatToolCall,
  StreamItem,
} from '../../agent-runtime/messages/chat-message.ts'
import type { MessageExtras } from '../domain/message-extras.ts'
import type { AskedLeave } from '../domain/snapshot.ts'

/**
 * Its artifacts are entries of the two forms below. Only messages of the time before the ledger may hold others, and tool
 * calls without an invocation.
 */
export interface LedgerMessage extends ChatMessage {
  streamItems?: ChatStreamItem[]
  extra_data?: LedgerMessageData
}

export interface LedgerMessageData extends ChatMessageData, Partial<MessageExtras> {
  /** Other identifiers of the same message. */
  message_aliases?: string[]
  participant_id?: string
  run_id?: string
  activity_id?: string
  runtime_owner?: string
  ledger_record_id?: string
  ledger_conversation_seq?: string
  attachment_refs?: AttachmentRef[]
  /** The messenger through which the user has written. */
  channel_provider?: string
  /** The name that they have there. */
  channel_sender?: string
  /** Why the answer is incomplete. */
  partial_reason?: string
  runtime_error?: RuntimeFailureDisplay['details']
  /** Another conversation has sent this. */
  coordination_ingress?: { mailbox_message_id: string; source_conversation_id: string; target_activity_id: string }
  content_ref?: ContentRef
  model?: string
  model_route_ref?: string
  model_invocations?: ModelInvocationRef[]
  token_usage?: TokenUsage
  migration_provenance?: { producer: 'importer'; legacy_message_id: string; source_sequence?: string }
}

/** One call of a model. */
export interface ModelInvocationRef {
  invocation_id: string
  model_route_ref?: string
  requested_model_key?: string
  response_model_key?: string
  credential_grant_ref?: string
}

/** What all model calls of an answer have used. */
export interface TokenUsage {
  input_tokens: string
  output_tokens: string
  reasoning_tokens: string
  total_tokens: string
  cache_read_tokens: string
  cache_write_tokens: string
  cache_write_1h_tokens: string
  /** One of the calls was cancelled. */
  cancelled?: true
  pricing_version_ref?: string
}

/** A part of the agent's message. Its type says which members it has. */
export interface ChatStreamItem extends StreamItem {
  type: 'text' | 'reasoning' | 'tool_call' | 'compression' | 'interaction'
  tool_call?: ProjectedToolCall
  compressionData?: ContextCompactionData
  interaction?: ChatInteraction
}

/** A tool call of the agent runtime. The same object stands in the message's calls and in its parts. */
export interface ProjectedToolCall extends ChatToolCall {
  invocation_id: string
  output_artifact_ids: string[]
  status: 'pending' | 'executing' | 'completed' | 'failed' | 'cancelled'
  runtime_status?: 'awaiting' | 'reconciling' | 'result_unknown'
  error_code?: string
}

/** The runtime sums up what has been said so far, to make room. */
export interface ContextCompactionData extends Record<string, unknown> {
  /** The model call that does it. */
  compression_id: string
  run_id: string
  status: 'streaming' | 'completed' | 'skipped' | 'interrupted' | 'error'
  outcome: ContextCompactionStatus
  content: ''
  loop_iteration: number
  model_route_ref?: string
  input_tokens_before?: string
  input_tokens_after?: string
  summarized_record_count?: string
  retained_record_count?: string
  start_time: string
  end_time?: string
  error?: string
  error_code?: string
}

/** A question to the user. A type and no interface, so that it is an open record too. */
export type ChatInteraction = {
  interaction_id: string
  interaction_type: 'approval' | 'authorize' | 'confirm' | 'single_select' | 'multi_select' | 'text_input'
  title: string
  description?: string
  approval_operation?: { tool?: string; detail: string; detail_mode: 'code' | 'text'; purpose?: string }
  approval_session_reusable?: true
  approval_leave?: AskedLeave
  options: { id: string; value: string; label: string; description?: string }[]
  timeout: number
  remaining_time: number
  allow_skip: boolean
  allow_cancel: boolean
  allow_other: boolean
  min_selections?: number
  max_selections?: number
  status: 'pending' | 'submitted' | 'timeout' | 'cancelled'
  selectedOptions: string[]
  userInput?: string
  text_input_config?: {
    placeholder?: string
    max_length: number
    min_length: number
    multiline: boolean
    rows: number
    required: boolean
  }
  context: { prompt_ref: ContentRef; response_schema?: string; expires_at?: string; runtime_owner: string }
}

/** What an answer has produced. The same object stands in the message and in the projector's map of artifacts. */
export interface ChatArtifactEntry extends Record<string, unknown> {
  artifact_id: string
  kind: string
  title: string
  /** Absent until the runtime has told of the artifact. */
  status?: string
  version?: string
  content_ref?: ContentRef
  dependency_refs?: ContentRef[]
  content?: unknown
  /** Read once somebody wants to see it. */
  lazy_content_ref?: ContentRef
  source_run_id?: string
  source_invocation_id?: string
  committed_at?: string
  updated_at?: string
  failed_at?: string
  error?: string
  authoring?: NoteAuthoringState
  /** Made by a preview, before the runtime has told of the artifact. */
  preview_placeholder?: boolean
  runtime_owner: string
}

/** What a tool streams into an artifact, when nobody knows more of it. */
export interface ArtifactOutput extends Record<string, unknown> {
  output_id: string
  content: string
  final: boolean
}

/** A note that is being written. What begins with "preview" comes from the tool call that writes it. */
export interface NoteAuthoringState extends Record<string, unknown> {
  session_id?: string
  status: 'generating' | 'ready' | 'failed' | 'cancelled' | 'recoverable'
  base_revision?: string
  segment_count?: number
  character_count?: number
  utf8_byte_count?: number
  content?: string
  last_segment_ref?: ContentRef
  revision?: string
  updated_at: string
  preview_output_id?: string
  preview_tool_invocation_id?: string
  preview_model_invocation_id?: string
  preview_final?: boolean
  preview_patch?: { kind: 'patch'; content: string }
}

/** What happens to a note, for whoever shows it beside the conversation. */
export interface NoteArtifactPresentation {
  kind: 'note'
  phase: 'started' | 'generating' | 'committed' | 'failed' | 'reverted'
  artifactId: string
  title: string
  content?: string
  agentPreview?: { kind: 'patch'; content: string }
  category?: string
  tags?: string[]
  revision?: number
  occurredAt: string
  error?: string
}
