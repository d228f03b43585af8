import type { ContentRef } from './product-record.ts'

/** Why a run waits. */
export type RunWaitReason =
  | 'approval'
  | 'input'
  | 'device'
  | 'retry_backoff'
  | 'delegation'
  | 'external_operation'
  | 'delegation_group'
  | 'recovery_required'
  | 'execution_recovery'

export type RunStatus =
  | 'queued'
  | 'running'
  | 'waiting'
  | 'cancelling'
  | 'completed'
  | 'failed'
  | 'cancelled'
  | 'interrupted'

export type ActivityKind = 'chat' | 'coordination' | 'automation' | 'delegation' | 'maintenance' | 'evaluation'

export type ActivityStatus = 'planned' | 'active' | 'waiting' | 'completed' | 'failed' | 'cancelled'

/** A piece of the agent's work, which runs carry out. */
export interface ProjectedActivity {
  activity_id: string
  kind: ActivityKind
  status: ActivityStatus
  requested_by_participant_id?: string
  parent_activity_id?: string
  /** Its own identifier when no other activity led to it. */
  root_activity_id: string
  policy_snapshot_ref: string
  started_at: string
  finished_at?: string
  delegation_origin?: {
    delegation_id: string
    parent_invocation_id: string
    objective_ref?: ContentRef
  }
  coordination_origin?: {
    mailbox_message_id: string
    source_conversation_id: string
    payload_ref?: ContentRef
    occurred_at?: string
  }
}

export interface ProjectedRun {
  run_id: string
  activity_id: string
  executor_participant_id?: string
  parent_run_id?: string
  delegation_id?: string
  retry_source_message_id?: string
  retry_source_attempt_number?: number
  status: RunStatus
  /** A run that waits for its budget has none. */
  wait_reason?: RunWaitReason
  /** Only while the run waits for its recovery. */
  recovery_error_code?: string
  wait_interaction_id?: string
  wait_invocation_id?: string
  wait_child_activity_id?: string
  wait_delegation_group_id?: string
  attempt_number?: number
  next_attempt_number?: number
  retry_not_before?: string
  admitted_at: string
  started_at?: string
  finished_at?: string
  terminal_failure?: RunFailure
  retry_failure?: RunFailure
}

/** A failure and the ledger record that tells of it. */
export interface RunFailure {
  error: RuntimeFailureInfo
  ledger_record_id: string
  correlation_id: string
  conversation_sequence: string
}

export interface RuntimeFailureInfo {
  /** A word of the closed list of failures, such as "policy_denied". */
  code: string
  category: string
  /** May be shown to the user. */
  safe_message: string
  retryable: boolean
  dependency_ref?: string
  diagnostic_ref?: string
}
