/*
 * Turns activity and run messages into plain records with snake_case keys, and checks that a set
 * of such records fits together. The projections work on one message at a time: they convert ids,
 * times and enum values, drop absent fields and throw with the name of a field at the first one
 * that is wrong. The graph check works on their results and looks only at what spans several
 * records: unique names, references, finish times and the list of active runs. It therefore relies
 * on its input having been projected already.
 */
import { toJson } from '@bufbuild/protobuf'
import { ErrorInfoSchema, type ErrorInfo } from '@quillstead/agent-protocol/common'
import { ActivityKind } from '@quillstead/agent-protocol/conversation_records'
import { RunWaitReason } from '@quillstead/agent-protocol/run_records'
import {
  ActivityStatus,
  RunStatus,
  type CoordinationOrigin,
  type DelegationOrigin,
  type ProjectedActivity as ActivityMessage,
  type ProjectedRun as RunMessage,
  type RunFailure as RunFailureMessage,
} from '@quillstead/agent-protocol/runtime'
import type { JsonObject } from '@quillstead/types/json-object'
import type {
  ProjectedActivity,
  ProjectedRun,
  RunFailure,
  RuntimeFailureInfo,
  RunWaitReason as WaitReason,
} from '@quillstead/types/run-records'
import { enumWords, ifSet, withoutAbsent } from './product-record.ts'
import { normalizeRuntimeFailureInfo, projectRecoveryErrorCode } from './runtime-failure.ts'
import {
  contentRef,
  id,
  invalid,
  nonEmpty,
  optionalId,
  optionalTimestamp,
  positive,
  required,
  timestamp,
} from './scalars.ts'

/**
 * Each of these is a function from an enum value to its word, which refuses a value without one
 * under the name given here.
 */
export const activityKind = enumWords(ActivityKind, 'projected activity kind')
export const activityStatus = enumWords(ActivityStatus, 'projected activity status')

/**
 * Members are evaluated from top to bottom, so the first bad one decides which error the caller
 * sees. Optional fields come out as undefined, and `withoutAbsent` then removes their keys.
 */
export function projectedActivity(activity: ActivityMessage): ProjectedActivity {
  return withoutAbsent<ProjectedActivity>({
    activity_id: id(activity.activityId, 'activity_id'),
    kind: activityKind(activity.kind),
    status: activityStatus(activity.status),
    requested_by_participant_id: optionalId(activity.requestedByParticipantId),
    parent_activity_id: optionalId(activity.parentActivityId),
    root_activity_id: id(activity.rootActivityId, 'activity root_activity_id'),
    policy_snapshot_ref: nonEmpty(activity.policySnapshotRef, 'activity policy_snapshot_ref'),
    started_at: timestamp(activity.startedAt, 'activity started_at'),
    finished_at: optionalTimestamp(activity.finishedAt),
    delegation_origin: ifSet(activity.delegationOrigin, delegationOrigin),
    coordination_origin: ifSet(activity.coordinationOrigin, coordinationOrigin),
  })
}

export const runStatus = enumWords(RunStatus, 'projected run status')

/** Two values share a word, and a wait for the budget has none. */
const WAIT_REASONS = new Map<RunWaitReason, WaitReason | undefined>([
  [RunWaitReason.UNSPECIFIED, undefined],
  [RunWaitReason.APPROVAL, 'approval'],
  [RunWaitReason.INPUT, 'input'],
  [RunWaitReason.DEVICE, 'device'],
  [RunWaitReason.RETRY_BACKOFF, 'retry_backoff'],
  [RunWaitReason.BUDGET, undefined],
  [RunWaitReason.DELEGATION, 'delegation'],
  [RunWaitReason.EXTERNAL_OPERATION, 'external_operation'],
  [RunWaitReason.DELEGATION_GROUP, 'delegation_group'],
  [RunWaitReason.DELEGATION_COMPLETIONS, 'delegation'],
  [RunWaitReason.RECOVERY_REQUIRED, 'recovery_required'],
  [RunWaitReason.EXECUTION_RECOVERY, 'execution_recovery'],
])

/**
 * A lookup with `get` alone gives undefined both for a known reason without a word and for an
 * unknown number. Asking `has` first keeps them apart: BUDGET gives undefined, while a value
 * outside the map is refused. A new enum value needs an entry in the map before runs with it are
 * accepted.
 */
export function waitReason(value: RunWaitReason): WaitReason | undefined {
  return WAIT_REASONS.has(value) ? WAIT_REASONS.get(value) : invalid('run wait reason')
}

/**
 * The recovery code is judged against the projected word of the wait reason, not the enum value. A
 * budget wait has no word, so a recovery code on it is refused like one on a run that does not
 * wait.
 */
export function projectedRun(run: RunMessage): ProjectedRun {
  return withoutAbsent<ProjectedRun>({
    run_id: id(run.runId, 'run_id'),
    activity_id: id(run.activityId, 'run activity_id'),
    executor_participant_id: optionalId(run.executorParticipantId),
    parent_run_id: optionalId(run.parentRunId),
    delegation_id: optionalId(run.delegationId),
    retry_source_message_id: optionalId(run.retrySourceMessageId),
    retry_source_attempt_number: optionalPositiveNumber(run.retrySourceAttemptNumber),
    status: runStatus(run.status),
    wait_reason: waitReason(run.waitReason),
    recovery_error_code: projectRecoveryErrorCode(run.recoveryErrorCode, waitReason(run.waitReason)),
    wait_interaction_id: optionalId(run.waitInteractionId),
    wait_invocation_id: optionalId(run.waitInvocationId),
    wait_child_activity_id: optionalId(run.waitChildActivityId),
    wait_delegation_group_id: optionalId(run.waitDelegationGroupId),
    attempt_number: optionalPositiveNumber(run.attemptNumber),
    next_attempt_number: optionalPositiveNumber(run.nextAttemptNumber),
    retry_not_before: optionalTimestamp(run.retryNotBefore),
    admitted_at: timestamp(run.admittedAt, 'run admitted_at'),
    started_at: optionalTimestamp(run.startedAt),
    finished_at: optionalTimestamp(run.finishedAt),
    ...projectedRunFailure(run),
  })
}

/** Why a run has failed, or why its next attempt waits. */
export function projectedRunFailure(run: RunMessage): Pick<ProjectedRun, 'terminal_failure' | 'retry_failure'> {
  const { terminalFailure, retryFailure, status } = run
  // This holds in one direction only: a failure requires the status FAILED, but a failed run
  // without a failure passes.
  if (terminalFailure && status !== RunStatus.FAILED) invalid('run terminal_failure state')
  // The status and the reason must both match, so a retry failure on a run that waits for approval
  // is refused.
  const waitsForRetry = status === RunStatus.WAITING && run.waitReason === RunWaitReason.RETRY_BACKOFF
  if (retryFailure && !waitsForRetry) invalid('run retry_failure state')
  // Spreading undefined adds nothing, so a run without failures gets neither key.
  return {
    ...(terminalFailure && { terminal_failure: runFailure(terminalFailure) }),
    ...(retryFailure && { retry_failure: runFailure(retryFailure) }),
  }
}

/** Attempts count from 1; 0 stands for none. */
export function optionalPositiveNumber(value: number): number | undefined {
  // Negative numbers, fractions and NaN also count as none and are not refused: 2 stays 2, while
  // 0, -1 and 1.5 give undefined.
  return Number.isSafeInteger(value) && value > 0 ? value : undefined
}

/** Checks that activities and runs refer only to one another, and that `activeRuns` are the runs that go on. */
export function validateActivityRunGraph(
  activities: readonly ProjectedActivity[],
  runs: readonly ProjectedRun[],
  activeRuns: readonly ProjectedRun[],
): void {
  const activityIds = new Set(activities.map((activity) => activity.activity_id))
  const runIds = new Set(runs.map((run) => run.run_id))
  // A set drops duplicates, so it is smaller than its list exactly when a name occurs twice: two
  // activities of one id give a size of 1 against a length of 2. The checks below depend on unique
  // names for their lookups.
  if (activityIds.size < activities.length || runIds.size < runs.length) invalid('projection activity/run identity')

  for (const activity of activities) {
    const { root_activity_id, parent_activity_id } = activity
    // A root activity passes by naming itself, because the set was filled from the whole list
    // beforehand. That also lets a child stand before its parent.
    const hasRelatives =
      activityIds.has(root_activity_id) && (parent_activity_id === undefined || activityIds.has(parent_activity_id))
    // The finish time and an ended status must come together, so the comparison catches both a
    // completed activity without a time and an active one with a time.
    if (!hasRelatives || isFinished(activity) !== ENDED_ACTIVITY.has(activity.status)) {
      invalid('projection activity graph')
    }
  }

  for (const run of runs) {
    const { activity_id, parent_run_id, delegation_id } = run
    // A run without a parent must not name a delegation. A run with a parent may leave the
    // delegation out, but its parent must be in the list.
    const hasParent = parent_run_id === undefined ? delegation_id === undefined : runIds.has(parent_run_id)
    if (!activityIds.has(activity_id) || !hasParent || isFinished(run) !== ENDED_RUN.has(run.status)) {
      invalid('projection run graph')
    }
  }

  // The filter keeps the order of `runs`, and the comparison goes index by index, so `activeRuns`
  // must have the same order as well as the same contents.
  const active = runs.filter((run) => !ENDED_RUN.has(run.status))
  if (!sameValue(active, activeRuns)) invalid('projection active run index')
}

const ENDED_ACTIVITY = new Set<ProjectedActivity['status']>(['completed', 'failed', 'cancelled'])
/**
 * An interrupted run has ended, a status that activities do not have in their set. Cancelling is
 * in neither set, so such a record must still be without a finish time.
 */
const ENDED_RUN = new Set<ProjectedRun['status']>(['completed', 'failed', 'cancelled', 'interrupted'])

function isFinished(record: { finished_at?: string }): boolean {
  return record.finished_at !== undefined
}

/** There may be thousands of runs, so nothing is built for the comparison. */
function sameValue(left: unknown, right: unknown): boolean {
  // Primitives are compared with ===. The test for falsy values is needed because typeof null is
  // 'object', and null has no members to walk.
  if (typeof left !== 'object' || typeof right !== 'object' || !left || !right) return left === right
  const others = right as JsonObject
  // The count goes up for each key on the left and down for each on the right. Since every left
  // key has matched by then, 0 means the same keys: two against three leaves -1. A left key that
  // holds undefined and is missing on the right matches in the loop but leaves 1, so the two still
  // differ.
  let members = 0
  for (const key in left) {
    if (!sameValue((left as JsonObject)[key], others[key])) return false
    members += 1
  }
  for (const _key in others) members -= 1
  return members === 0
}

/**
 * The sequence is read before the record is built, so a bad one is reported ahead of a bad error
 * or id.
 */
function runFailure(failure: RunFailureMessage): RunFailure {
  const conversation_sequence = positive(failure.conversationSequence, 'run failure provenance')
  return {
    error: failureInfo(required(failure.error, 'run failure error')),
    ledger_record_id: id(failure.ledgerRecordId, 'run failure ledger_record_id'),
    correlation_id: id(failure.correlationId, 'run failure correlation_id'),
    conversation_sequence,
  }
}

function failureInfo(error: ErrorInfo): RuntimeFailureInfo {
  // Proto field names give the snake_case keys, and `alwaysEmitImplicit` writes fields that hold
  // their default. Without it `retryable: false` would be missing from the JSON.
  const json = toJson(ErrorInfoSchema, error, { useProtoFieldName: true, alwaysEmitImplicit: true })
  // An error that the normalizer gives no result for, such as one with code 0 or an empty message,
  // is refused as a whole and not named by its inner field.
  return required(normalizeRuntimeFailureInfo(json), 'run failure error')
}

/**
 * Both ids are needed once the origin is there at all; only the reference to the objective may be
 * absent.
 */
function delegationOrigin(origin: DelegationOrigin): ProjectedActivity['delegation_origin'] {
  return withoutAbsent({
    delegation_id: id(origin.delegationId, 'delegation origin delegation_id'),
    parent_invocation_id: id(origin.parentInvocationId, 'delegation origin parent_invocation_id'),
    objective_ref: ifSet(origin.objectiveRef, contentRef),
  })
}

function coordinationOrigin(origin: CoordinationOrigin): ProjectedActivity['coordination_origin'] {
  return withoutAbsent({
    mailbox_message_id: id(origin.mailboxMessageId, 'coordination mailbox_message_id'),
    source_conversation_id: id(origin.sourceConversationId, 'coordination source_conversation_id'),
    payload_ref: ifSet(origin.payloadRef, contentRef),
    occurred_at: optionalTimestamp(origin.occurredAt),
  })
}
