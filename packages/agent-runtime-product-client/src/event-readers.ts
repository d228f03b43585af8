/**
 * What pages read of the events in ledger records. Those are in the JSON form of the protocol: enumerations come as names,
 * such as "RUN_WAIT_REASON_APPROVAL", and identifiers as texts or as records around them.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { parseProjectTaskTarget, type ProjectTaskTarget } from '@quillstead/types/project-task-target'
import type { ActivityKind, ProjectedRun, RunWaitReason } from '@quillstead/types/run-records'
import { textOrEmpty } from '@quillstead/types/untested-values'
import { projectRecoveryErrorCode } from './runtime-failure.ts'

const ACTIVITY_KINDS = new Map<string, ActivityKind>([
  ['_CHAT', 'chat'],
  ['_COORDINATION', 'coordination'],
  ['_AUTOMATION', 'automation'],
  ['_DELEGATION', 'delegation'],
  ['_MAINTENANCE', 'maintenance'],
  ['_EVALUATION', 'evaluation'],
])

/** Two names share a word, and a wait for the budget has none. */
const WAIT_REASONS = new Map<string, RunWaitReason | undefined>([
  ['_APPROVAL', 'approval'],
  ['_INPUT', 'input'],
  ['_DEVICE', 'device'],
  ['_RETRY_BACKOFF', 'retry_backoff'],
  ['_BUDGET', undefined],
  ['_DELEGATION', 'delegation'],
  ['_EXTERNAL_OPERATION', 'external_operation'],
  ['_DELEGATION_GROUP', 'delegation_group'],
  ['_DELEGATION_COMPLETIONS', 'delegation'],
  ['_RECOVERY_REQUIRED', 'recovery_required'],
  ['_EXECUTION_RECOVERY', 'execution_recovery'],
])

/** Of "activity_started". */
export function activityKindFromEvent(data: JsonObject): ActivityKind {
  const kind = ACTIVITY_KINDS.get(endingOf(data.kind, ACTIVITY_KINDS))
  if (!kind) throw new Error('ActivityStarted record has an unknown Activity kind')
  return kind
}

/** What a run waits for. Has all of its members, so that they take the place of an earlier wait's. */
export type RunWait = { [Member in WaitMember]: ProjectedRun[Member] }

type WaitMember =
  | 'wait_reason'
  | 'recovery_error_code'
  | 'wait_interaction_id'
  | 'wait_invocation_id'
  | 'wait_child_activity_id'
  | 'wait_delegation_group_id'

/** Of "run_waiting". */
export function runWaitFromEvent(data: JsonObject): RunWait {
  const ending = endingOf(data.wait_reason, WAIT_REASONS)
  if (!ending) throw new Error('RunWaiting record has an unknown wait reason')
  const wait_reason = WAIT_REASONS.get(ending)
  return {
    wait_reason,
    recovery_error_code: projectRecoveryErrorCode(data.recovery_error_code, wait_reason),
    wait_interaction_id: identifier(data.wait_interaction_id),
    wait_invocation_id: identifier(data.wait_invocation_id),
    wait_child_activity_id: identifier(data.wait_child_activity_id),
    wait_delegation_group_id: identifier(data.wait_delegation_group_id),
  }
}

/** The target that an event names. */
export function projectTaskTargetFromEvent(value: unknown): ProjectTaskTarget | undefined {
  if (value === undefined) return undefined
  if (!isJsonObject(value)) throw new Error('Invalid task event target')
  return parseProjectTaskTarget({
    ...value,
    project_id: unwrapped(value.project_id),
    controller_conversation_id: unwrapped(value.controller_conversation_id),
  })
}

/** What a name ends with, out of those that are known. Empty for any other value. */
function endingOf(name: unknown, endings: ReadonlyMap<string, unknown>): string {
  return [...endings.keys()].find((ending) => textOrEmpty(name).endsWith(ending)) ?? ''
}

function identifier(value: unknown): string | undefined {
  return textOrEmpty(unwrapped(value)).trim() || undefined
}

function unwrapped(value: unknown): unknown {
  return isJsonObject(value) && 'value' in value ? value.value : value
}
