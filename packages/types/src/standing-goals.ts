/*
 * Describes a standing goal as pages receive it, and the requests with which they create, change,
 * confirm, resume or delete one. A goal holds its definition, with criteria and budget, and may
 * hold a pursuit, which is one attempt with a status, a wait and usage of its own. Goal and
 * pursuit count their revisions separately, so a request that concerns both names both.
 */
import type { ProductRecord } from './product-record.ts'

/** What the agent pursues for a conversation over as many runs as it takes. */
export interface ProductStandingGoal extends ProductRecord {
  goal_id: string
  revision: number
  owner_principal_id: string
  origin: 'user' | 'agent'
  creator_agent_id?: string
  conversation_id: string
  definition: ProductStandingGoalDefinition
  /**
   * Differs from the status of a pursuit: only a goal can be `draft` or `active`, only a pursuit
   * `pending`, `running` or `waiting`.
   */
  status: 'draft' | 'active' | 'paused' | 'achieved' | 'failed' | 'cancelled'
  pursuit?: ProductStandingGoalPursuit
  latest_evaluation?: {
    evaluation_id: string
    run_id?: string
    verdict: 'continue' | 'waiting' | 'achieved' | 'failed'
    evidence_count: number
    summary: string
    deterministic: boolean
    occurred_at: string
  }
  progress: { phase: string; run_number: number; phase_started_at: string }
  created_at: string
  updated_at: string
}

export interface ProductStandingGoalDefinition {
  target_agent_id: string
  title: string
  objective: string
  constraints: readonly string[]
  completion: {
    risk_class: 'standard' | 'high_risk'
    success_criteria: readonly string[]
    evidence_requirements: readonly string[]
    failure_conditions: readonly string[]
    minimum_evidence_items: number
  }
  /** What may be used to reach the goal. The texts are numbers in decimal digits. */
  budget: {
    max_runs: number
    /**
     * Convert before comparing: as texts, "9" is greater than "10".
     */
    max_elapsed_millis: string
    max_model_tokens: string
    max_tool_invocations: string
    max_consecutive_failures: number
  }
}

export interface ProductStandingGoalPursuit {
  pursuit_id: string
  revision: number
  status: 'pending' | 'running' | 'waiting' | 'paused' | 'achieved' | 'failed' | 'cancelled'
  active_run_id?: string
  /**
   * The type doesn't tie this to the status `waiting`, so check that it is there before reading
   * it.
   */
  wait?: {
    kind: 'user_input' | 'approval' | 'external_dependency' | 'retry_backoff' | 'completion_confirmation'
    correlation_key: string
    reason: string
    resume_not_before?: string
    expires_at?: string
  }
  /**
   * Has one counter for each limit in the definition's `budget`, with the same split into numbers
   * and texts.
   */
  usage: {
    runs: number
    elapsed_millis: string
    model_tokens: string
    tool_invocations: string
    consecutive_failures: number
  }
  continuation_due_at?: string
  started_at: string
  updated_at: string
  completed_at?: string
}

export interface ProductStandingGoalList extends ProductRecord {
  goals: ProductStandingGoal[]
}

/** What pages ask for. Who changes a goal names the revisions that they have seen. */
export interface CreateStandingGoalRequest {
  goal_id?: string
  definition: ProductStandingGoalDefinition
}

export interface ReplaceStandingGoalRequest {
  expected_revision: number
  definition: ProductStandingGoalDefinition
}

export interface ChangeStandingGoalStatusRequest {
  expected_goal_revision: number
  /**
   * Optional, as a goal may have no pursuit yet.
   */
  expected_pursuit_revision?: number
  /**
   * Pages can't ask for `draft`, `achieved` or `failed` here.
   */
  status: 'active' | 'paused' | 'cancelled'
  /** Begins another attempt, which may start with a run that goes on already. */
  new_pursuit_id?: string
  initial_run_id?: string
  initial_message_id?: string
}

export interface ConfirmStandingGoalCompletionRequest {
  expected_goal_revision: number
  expected_pursuit_revision: number
  pursuit_id: string
}

/**
 * Names no revision: the pursuit and the `correlation_key` of its `wait` say which wait is meant.
 */
export interface ResumeStandingGoalWaitRequest {
  pursuit_id: string
  correlation_key: string
}

export interface DeleteStandingGoalRequest {
  expected_revision: number
}
