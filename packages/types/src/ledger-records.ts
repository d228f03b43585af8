import type { ContentRef, ProductRecord } from './product-record.ts'

/** One entry of a conversation's ledger: a fact, or a slice of an output that streams. */
export interface ProductLedgerRecord extends ProductRecord {
  record_schema_version: string
  record_id: string
  /** The position behind this record. */
  cursor: string
  tenant_id: string
  conversation_id: string
  conversation_seq: string
  home_epoch: string
  activity_id?: string
  run_id?: string
  run_seq?: string
  attempt_id?: string
  participant_id?: string
  occurred_at: string
  committed_at: string
  causation_id?: string
  correlation_id: string
  payload_hash: string
  payload: ProductDomainEvent | ProductOutputFrame
}

export interface ProductDomainEvent {
  kind: 'domain_event'
  /** Such as "tool_invocation_requested". */
  event_type: string
  /** In the JSON form of the protocol: a member that is missing has its default value. */
  data: Record<string, unknown>
}

/** Carries either `inline_utf8` or `content_ref`. */
export interface ProductOutputFrame {
  kind: 'output_frame'
  frame_id: string
  output_id: string
  message_id?: string
  channel: OutputChannel
  frame_index: string
  byte_offset_start: string
  byte_offset_end: string
  inline_utf8?: string
  content_ref?: ContentRef
  content_hash: string
  final_for_output: boolean
}

export type OutputChannel =
  | 'assistant_text'
  | 'reasoning_summary'
  | 'tool_arguments'
  | 'tool_progress'
  | 'artifact_content'

export interface ProductRecordPage extends ProductRecord {
  records: ProductLedgerRecord[]
  next_cursor: string
  has_more: boolean
  /** Records behind this position are not part of the stored projection yet. */
  projection_checkpoint: string
}
