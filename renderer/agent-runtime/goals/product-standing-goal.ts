/*
 * Translates between the goals of the device and the snake_case records that agent runtimes share.
 * Calls that name an existing goal first read it afresh and compare it with what the caller has
 * seen; only then is the change sent, with the goal just read. That goal carries the revisions
 * which the operations pass on as expected, so the check here and the one in the request speak of
 * the same state. Each answer is turned into the shared form again, except for a deletion, which
 * has none.
 */
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import type { StandingGoalPort } from '@quillstead/types/product-port'
import type {
  ProductStandingGoal,
  ProductStandingGoalDefinition,
  ProductStandingGoalPursuit,
} from '@quillstead/types/standing-goals'
import { PRODUCT_AGENT_SCHEMA_VERSION } from '../port/product-constants.ts'
import type { StandingGoalEdit, StandingGoalOperations } from './standing-goal-client.ts'
import type { StandingGoal, StandingGoalEvaluation, StandingGoalPursuit } from './standing-goal.ts'

/** The goals of the device in the form that all agent runtimes share. */
export function createStandingGoalPort(operations: StandingGoalOperations): StandingGoalPort {
  /** Reads the goal and makes sure that its caller knows how it is. */
  async function requireKnown(conversationId: string, goalId: string, seen: Seen = {}): Promise<StandingGoal> {
    // Reads anew for each call, since a remembered goal could hide the very change that the
    // comparison is looking for.
    const goal = await operations.standingGoalGet(goalId)
    // A goal is found by its id alone, so its conversation has to be compared separately.
    if (goal.conversationId !== conversationId) {
      throw new Error('Standing Goal does not belong to the requested conversation')
    }
    const { revision, pursuit } = goal
    // A value that wasn't given is replaced by the goal's own and so equals itself. With the goal
    // at revision 4, seeing 4 or nothing passes and seeing 3 fails. A pursuit revision of 2 fails
    // as well if the goal has no pursuit, because 2 isn't undefined.
    const isCurrent =
      (seen.revision ?? revision) === revision &&
      (seen.pursuitRevision ?? pursuit?.revision) === pursuit?.revision &&
      (seen.pursuitId ?? pursuit?.id) === pursuit?.id
    if (!isCurrent) throw new Error('Standing Goal state changed concurrently')
    return goal
  }

  return {
    async listStandingGoals(conversationId) {
      const goals = await operations.standingGoalList(conversationId)
      return { schema_version: PRODUCT_AGENT_SCHEMA_VERSION, goals: goals.map(productStandingGoal) }
    },

    // Says nothing about what it has seen, so only the conversation is checked.
    getStandingGoal: async (conversationId, goalId) => productStandingGoal(await requireKnown(conversationId, goalId)),

    // Without a goal_id each call makes up a new one, and a repetition can't be recognized: it
    // meets the unfinished goal of the first call under another id and is refused. Callers who may
    // repeat a request should send the id.
    async createStandingGoal(conversationId, { goal_id: goalId = crypto.randomUUID(), definition }) {
      const targetAgentId = definition.target_agent_id
      // The agent is set once more because a draft must have one, while in the edit it is
      // optional.
      const draft = { ...editFrom(definition), goalId, conversationId, targetAgentId }
      return productStandingGoal(await operations.standingGoalEnsureDraft(draft))
    },

    async replaceStandingGoal(conversationId, goalId, { expected_revision: revision, definition }) {
      const goal = await requireKnown(conversationId, goalId, { revision })
      // The goal just read supplies both the revision and the values that the edit leaves open.
      return productStandingGoal(await operations.standingGoalReplace(goal, editFrom(definition)))
    },

    async changeStandingGoalStatus(conversationId, goalId, request) {
      // Either revision may be left out by the caller and is then not compared.
      const goal = await requireKnown(conversationId, goalId, {
        revision: request.expected_goal_revision,
        pursuitRevision: request.expected_pursuit_revision,
      })
      const { new_pursuit_id: newPursuitId, initial_run_id, initial_message_id } = request
      // The ids of the first run and message count only together with a new pursuit. Without
      // new_pursuit_id they are left aside and just the status changes.
      const pursuit = newPursuitId
        ? { newPursuitId, initialRunId: initial_run_id, initialMessageId: initial_message_id }
        : undefined
      return productStandingGoal(await operations.standingGoalChangeStatus(goal, request.status, pursuit))
    },

    async confirmStandingGoalCompletion(conversationId, goalId, request) {
      // The operation takes the pursuit's id from the goal read here, not from the request.
      // Without comparing it, a confirmation meant for an earlier pursuit could fall on the one
      // that runs now.
      const goal = await requireKnown(conversationId, goalId, {
        revision: request.expected_goal_revision,
        pursuitRevision: request.expected_pursuit_revision,
        pursuitId: request.pursuit_id,
      })
      return productStandingGoal(await operations.standingGoalConfirmCompletion(goal))
    },

    async resumeStandingGoalWait(conversationId, goalId, { pursuit_id, correlation_key }) {
      const goal = await requireKnown(conversationId, goalId)
      // A goal without a pursuit fails the first comparison, so the second can rely on there being
      // one. If the wait is over, its key is undefined and doesn't match either, which keeps a
      // late answer from resuming a different wait.
      if (goal.pursuit?.id !== pursuit_id || goal.pursuit.wait?.correlationKey !== correlation_key) {
        throw new Error('Standing Goal wait barrier changed concurrently')
      }
      // Resuming is a plain change to "active" that names no new pursuit, so the present one is
      // the one to go on.
      return productStandingGoal(await operations.standingGoalChangeStatus(goal, 'active'))
    },

    async deleteStandingGoal(conversationId, goalId, { expected_revision: revision }) {
      // The goal is read even though it is about to go, as its conversation and revision must be
      // right first.
      await operations.standingGoalDelete(await requireKnown(conversationId, goalId, { revision }))
    },
  }
}

/**
 * Elapsed time, tokens and tool calls leave as decimal text, so 3600000 becomes "3600000", while
 * runs and failures stay numbers. limitFrom reads such limits back, and the two must agree on
 * which fields are text.
 */
export function productStandingGoal(goal: StandingGoal): ProductStandingGoal {
  const { completion, budget, progress, pursuit, latestEvaluation } = goal
  // Optional parts such as pursuit and latest_evaluation come out undefined when the goal has
  // none, and are meant to be absent from the record.
  return withoutAbsent<ProductStandingGoal>({
    schema_version: PRODUCT_AGENT_SCHEMA_VERSION,
    goal_id: goal.id,
    revision: goal.revision,
    owner_principal_id: goal.ownerPrincipalId,
    origin: goal.origin,
    creator_agent_id: goal.creatorAgentId,
    conversation_id: goal.conversationId,
    definition: {
      target_agent_id: goal.targetAgentId,
      title: goal.title,
      objective: goal.objective,
      constraints: goal.constraints,
      completion: {
        risk_class: completion.riskClass,
        success_criteria: completion.successCriteria,
        evidence_requirements: completion.evidenceRequirements,
        failure_conditions: completion.failureConditions,
        minimum_evidence_items: completion.minimumEvidenceItems,
      },
      budget: {
        max_runs: budget.maxRuns,
        max_elapsed_millis: String(budget.maxElapsedMillis),
        max_model_tokens: String(budget.maxModelTokens),
        max_tool_invocations: String(budget.maxToolInvocations),
        max_consecutive_failures: budget.maxConsecutiveFailures,
      },
    },
    status: goal.status,
    pursuit: pursuit && productPursuit(pursuit),
    latest_evaluation: latestEvaluation && productEvaluation(latestEvaluation),
    progress: {
      phase: progress.phase,
      run_number: progress.runNumber,
      phase_started_at: isoTime(progress.phaseStartedAtMs),
    },
    created_at: isoTime(goal.createdAtMs),
    updated_at: isoTime(goal.updatedAtMs),
  })
}

/** What a caller thinks of the goal. Only what is given is compared. */
interface Seen {
  revision?: number
  pursuitRevision?: number
  pursuitId?: string
}

/**
 * Takes usage and wait out of the pursuit because they have shapes of their own to convert. The
 * wait goes through withoutAbsent separately, as its two times are optional too.
 */
function productPursuit({ usage, wait, ...pursuit }: StandingGoalPursuit): ProductStandingGoalPursuit {
  return withoutAbsent<ProductStandingGoalPursuit>({
    pursuit_id: pursuit.id,
    revision: pursuit.revision,
    status: pursuit.status,
    active_run_id: pursuit.activeRunId,
    wait:
      wait &&
      withoutAbsent<NonNullable<ProductStandingGoalPursuit['wait']>>({
        kind: wait.kind,
        correlation_key: wait.correlationKey,
        reason: wait.reason,
        resume_not_before: isoTimeIfSet(wait.resumeNotBeforeMs),
        expires_at: isoTimeIfSet(wait.expiresAtMs),
      }),
    usage: {
      runs: usage.runs,
      elapsed_millis: String(usage.elapsedMillis),
      model_tokens: String(usage.modelTokens),
      tool_invocations: String(usage.toolInvocations),
      consecutive_failures: usage.consecutiveFailures,
    },
    continuation_due_at: isoTimeIfSet(pursuit.continuationDueAtMs),
    started_at: isoTime(pursuit.startedAtMs),
    updated_at: isoTime(pursuit.updatedAtMs),
    completed_at: isoTimeIfSet(pursuit.completedAtMs),
  })
}

function productEvaluation(evaluation: StandingGoalEvaluation): NonNullable<ProductStandingGoal['latest_evaluation']> {
  return withoutAbsent<NonNullable<ProductStandingGoal['latest_evaluation']>>({
    evaluation_id: evaluation.id,
    run_id: evaluation.runId,
    verdict: evaluation.verdict,
    evidence_count: evaluation.evidenceCount,
    summary: evaluation.summary,
    deterministic: evaluation.deterministic,
    occurred_at: isoTime(evaluation.occurredAtMs),
  })
}

/**
 * Lifts the completion rules to the top level, where an edit has them, but leaves the budget
 * nested. It fills in every part of the definition, so a replacement made from it keeps no old
 * constraints or limits by accident.
 */
function editFrom({ completion, budget, ...definition }: ProductStandingGoalDefinition): StandingGoalEdit {
  return {
    targetAgentId: definition.target_agent_id,
    title: definition.title,
    objective: definition.objective,
    constraints: definition.constraints,
    riskClass: completion.risk_class,
    successCriteria: completion.success_criteria,
    evidenceRequirements: completion.evidence_requirements,
    failureConditions: completion.failure_conditions,
    minimumEvidenceItems: completion.minimum_evidence_items,
    budget: {
      maxRuns: budget.max_runs,
      maxElapsedMillis: limitFrom(budget, 'max_elapsed_millis'),
      maxModelTokens: limitFrom(budget, 'max_model_tokens'),
      maxToolInvocations: limitFrom(budget, 'max_tool_invocations'),
      maxConsecutiveFailures: budget.max_consecutive_failures,
    },
  }
}

function limitFrom(
  budget: ProductStandingGoalDefinition['budget'],
  field: 'max_elapsed_millis' | 'max_model_tokens' | 'max_tool_invocations',
): number {
  // Only digits match, so "-5", "1.5" and an empty text are refused. Larger values are cut to
  // 9007199254740991, the last integer that a number holds exactly. This also tames a text so long
  // that Number makes it Infinity, from which no BigInt could be made later.
  if (/^\d+$/.test(budget[field])) return Math.min(Number(budget[field]), Number.MAX_SAFE_INTEGER)
  throw new Error(`Standing Goal ${field} exceeds the Device product integer range`)
}

function isoTimeIfSet(milliseconds: number | undefined): string | undefined {
  // Compares with undefined because 0 is a valid time, namely 1970-01-01T00:00:00.000Z.
  return milliseconds === undefined ? undefined : isoTime(milliseconds)
}

function isoTime(milliseconds: number): string {
  // In UTC with milliseconds. A number that is no valid date, such as NaN, makes toISOString
  // throw.
  return new Date(milliseconds).toISOString()
}
