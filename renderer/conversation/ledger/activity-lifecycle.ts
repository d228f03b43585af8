/*
 * Projects the records of activities and runs onto shared state: the maps of activities and runs,
 * and the messages shown for them. An activity, its origin and its runs may arrive in different
 * orders, so origins wait in two pending maps until the activity starts, and the check of a run
 * against its activity is made by whichever of the two comes second. Finishing an activity or
 * updating a run needs its earlier record and throws without it. The end of a run closes its
 * answer, whether told by a live record or read from a stored projection, through the same final
 * step.
 */
import { activityKindFromEvent } from '@quillstead/agent-runtime-product-client/event-readers'
import {
  type RuntimeFailureDisplay,
  runtimeFailureDisplay,
} from '@quillstead/agent-runtime-product-client/failure-display'
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import { textOrEmpty } from '@quillstead/types/untested-values'
import { ChatMessageStatus } from '../../agent-runtime/messages/chat-message.ts'
import type { LedgerMessage } from './ledger-message.ts'
import { ensureAssistantMessage, ensureSystemMessage, type IndexedMessages } from './message-index.ts'
import type {
  CoordinationOrigin,
  DelegationOrigin,
  EventData,
  LedgerProjectionChange,
  LedgerProjectionHost,
  ProjectedActivity,
  ProjectedRun,
} from './projection-types.ts'
import { reconcileRunToolCalls } from './run-lifecycle.ts'
import { messageAt } from './stream-items.ts'
import { finalizeReconcilingTools } from './tool-calls.ts'
import { attemptNumberOf, contentRefOf, identifierOf } from './wire-readers.ts'

/** What the agent works on, and the runs that carry it out. */

export interface WorkState extends IndexedMessages, LedgerProjectionHost {
  /** Why activities were begun that haven't started yet. */
  readonly pendingDelegationOrigins: Map<string, DelegationOrigin>
  /**
   * Keyed by activity id, like the map above. projectCoordinationOrigin fills it when the activity
   * isn't known yet, and startActivity empties the entry once it has taken it over.
   */
  readonly pendingCoordinationOrigins: Map<string, CoordinationOrigin>
}

/**
 * Throws on incomplete identity before it writes anything, so a bad record leaves the maps as they
 * were.
 */
export function startActivity(state: WorkState, record: ProductLedgerRecord, data: EventData): void {
  const activity_id = record.activity_id ?? fail('ActivityStarted record has no activity identity')
  const root_activity_id = identifierOf(data.root_activity_id)
  const policy_snapshot_ref = textOrEmpty(data.policy_snapshot_ref)
  // An empty policy reference counts as missing, just as an absent one does.
  if (!root_activity_id || !policy_snapshot_ref) fail('ActivityStarted record has incomplete Activity identity')
  const activity = withoutAbsent<ProjectedActivity>({
    activity_id,
    kind: activityKindFromEvent(data),
    status: 'active',
    requested_by_participant_id: record.participant_id,
    parent_activity_id: identifierOf(data.parent_activity_id),
    root_activity_id,
    policy_snapshot_ref,
    started_at: record.occurred_at,
    delegation_origin: state.pendingDelegationOrigins.get(activity_id),
    coordination_origin: state.pendingCoordinationOrigins.get(activity_id),
  })
  // Runs admitted before this activity couldn't be checked by admitRun, so they are checked here.
  // This comes before the activity is stored: a run that doesn't fit its kind throws and the
  // activity isn't added.
  for (const run of state.runs.values()) if (run.activity_id === activity_id) checkDelegation(run, activity)
  state.activities.set(activity_id, activity)
  // The origins now live in the activity itself. They are dropped after it is stored, so a start
  // that throws above leaves them waiting.
  state.pendingDelegationOrigins.delete(activity_id)
  state.pendingCoordinationOrigins.delete(activity_id)
}

/**
 * Replaces the stored activity by a copy with its end status and time. The activity must have been
 * started: an unknown id throws instead of making a half-filled entry.
 */
export function finishActivity(
  { activities }: WorkState,
  { activity_id, occurred_at }: ProductLedgerRecord,
  status: 'completed' | 'failed' | 'cancelled',
): void {
  if (!activity_id) fail('Activity terminal record has no activity identity')
  const activity = activities.get(activity_id) ?? fail('Activity terminal record has no admitted Activity')
  activities.set(activity_id, { ...activity, status, finished_at: occurred_at })
}

/**
 * Stores the run as queued. The run may come before its activity.
 */
export function admitRun({ runs, activities }: WorkState, record: ProductLedgerRecord, data: EventData): void {
  const { run_id, activity_id, participant_id, occurred_at } = record
  if (!run_id || !activity_id) fail('RunAdmitted record has no Run/Activity identity')
  const run = withoutAbsent<ProjectedRun>({
    run_id,
    activity_id,
    executor_participant_id: participant_id,
    parent_run_id: identifierOf(data.parent_run_id),
    delegation_id: identifierOf(data.delegation_id),
    retry_source_message_id: identifierOf(data.retry_source_message_id),
    retry_source_attempt_number: attemptNumberOf(data.retry_source_attempt_number),
    status: 'queued',
    admitted_at: occurred_at,
  })
  // With no activity yet there is no kind to compare with, and startActivity makes the check
  // later. With one, a mismatch throws before the run is stored.
  const activity = activities.get(activity_id)
  if (activity) checkDelegation(run, activity)
  runs.set(run_id, run)
}

/**
 * Lays the given fields over the admitted run. A field given explicitly as undefined overwrites
 * the old value, while one left out keeps it.
 */
export function updateRun(state: WorkState, runId: string, fields: Partial<ProjectedRun>): void {
  const run = state.runs.get(runId) ?? fail('Run lifecycle record has no admitted Run')
  const updated = { ...run, ...fields }
  state.runs.set(runId, updated)
  // Takes the merged run, not the one read above, so that the tool calls are matched against the
  // new state.
  reconcileRunToolCalls(state.invocationToolCalls, state.invocationRunIds, updated)
}

/**
 * Closes the answer of a run and tells the caller which message changed. The given status goes to
 * the message; this function doesn't itself write the run's entry in state.runs, which is the work
 * of updateRun.
 */
export function finishRun(
  state: WorkState,
  { run_id, occurred_at }: ProductLedgerRecord,
  status: ChatMessageStatus,
  failure?: RuntimeFailureDisplay,
): LedgerProjectionChange {
  if (!run_id) return {}
  // Done before the test for private runs, because those too must stop counting as active although
  // they change no message here.
  state.activeRunIds.delete(run_id)
  if (state.isPrivateModelRun(run_id)) return {}
  finalizeReconcilingTools(state, run_id, occurred_at)
  state.contextCompactions.finishRun(run_id, occurred_at)
  const messageIndex = ensureAssistantMessage(state, undefined, run_id, occurred_at)
  endAnswer(messageAt(state.messages, messageIndex), status, occurred_at, failure)
  return { messageIndex, terminalRunId: run_id, runActive: false }
}

/** Of a stored projection, which only tells of the run that it has ended. */
export function endAnswerOfRun(message: LedgerMessage, run: ProjectedRun): void {
  // A run without an end time is still going on, and its message stays untouched.
  if (!run.finished_at) return
  const { run_id, status, terminal_failure: failure } = run
  // Stays undefined for a run without a failure. Otherwise the stored names are mapped back to
  // those of a ledger record, such as conversation_sequence to conversation_seq, so that the same
  // display function serves both.
  const display =
    failure &&
    runtimeFailureDisplay(
      {
        run_id,
        record_id: failure.ledger_record_id,
        correlation_id: failure.correlation_id,
        conversation_seq: failure.conversation_sequence,
      },
      { error: failure.error },
    )
  // Two outcomes remain here: 'failed' gives FAILED, and whatever other status an ended run has
  // gives COMPLETED.
  const messageStatus = status === 'failed' ? ChatMessageStatus.FAILED : ChatMessageStatus.COMPLETED
  endAnswer(message, messageStatus, run.finished_at, display)
}

/**
 * Changes the message in place, for finishRun and endAnswerOfRun alike.
 */
function endAnswer(
  message: LedgerMessage,
  status: ChatMessageStatus,
  time: string,
  failure: RuntimeFailureDisplay | undefined,
): void {
  message.status = status
  message.streaming = false
  // Both times become milliseconds since the epoch: '1970-01-01T00:00:01Z' gives 1000. A text that
  // isn't a date would give NaN.
  message.timestamp = message.updatedAt = Date.parse(time)
  // Without a failure, error and extra_data keep what they held before.
  if (!failure) return
  message.error = failure.displayMessage
  message.extra_data = { ...message.extra_data, runtime_error: failure.details }
}

/** Another conversation has sent something, for which the activity was begun. */
export async function projectCoordinationOrigin(
  state: WorkState,
  { activity_id, occurred_at }: ProductLedgerRecord,
  data: EventData,
  signal: AbortSignal,
): Promise<number | undefined> {
  if (!activity_id) fail('Coordination context record has no Activity identity')
  const mailbox_message_id = identifierOf(data.mailbox_message_id)
  const source_conversation_id = identifierOf(data.source_conversation_id)
  const payload_ref = contentRefOf(data.payload_ref)
  if (!mailbox_message_id || !source_conversation_id || !payload_ref) {
    fail('Coordination context record has incomplete source identity/payload')
  }
  const origin = { mailbox_message_id, source_conversation_id, payload_ref, occurred_at }
  // The message comes first: if reading its text fails or is aborted, no origin is recorded
  // either.
  const index = await upsertCoordinationIngress(state, activity_id, origin, occurred_at, signal)
  // Looked up after the await, since the activity may have started during the read. An earlier
  // look could park the origin in the pending map after startActivity had already searched there.
  const activity = state.activities.get(activity_id)
  if (activity) state.activities.set(activity_id, { ...activity, coordination_origin: origin })
  else state.pendingCoordinationOrigins.set(activity_id, origin)
  return index
}

/**
 * Makes the system message that shows what the other conversation sent, and gives its index.
 */
export async function upsertCoordinationIngress(
  state: WorkState,
  activityId: string,
  origin: CoordinationOrigin,
  occurredAt: string,
  signal: AbortSignal,
): Promise<number | undefined> {
  const { mailbox_message_id, source_conversation_id, payload_ref } = origin
  const id = `coordination_ingress_${mailbox_message_id}`
  // The id comes from the mailbox message, so 'm1' gives 'coordination_ingress_m1' each time and a
  // repeated record finds the existing message without reading the text again. With no payload and
  // no such message the result is undefined.
  if (!payload_ref || state.messageIndexes.has(id)) return state.messageIndexes.get(id)
  // Read before the message is made, so that a failed read leaves no empty message behind.
  const text = await state.contentReader.readTextContent(payload_ref, signal)
  const index = ensureSystemMessage(state, id, occurredAt)
  const message = messageAt(state.messages, index)
  message.content = text
  message.extra_data = {
    ...message.extra_data,
    activity_id: activityId,
    content_ref: payload_ref,
    coordination_ingress: { mailbox_message_id, source_conversation_id, target_activity_id: activityId },
  }
  return index
}

/** The agent has given this work to a sub-agent. */
export async function projectDelegationOrigin(
  state: WorkState,
  { activity_id }: ProductLedgerRecord,
  data: EventData,
  signal: AbortSignal,
): Promise<void> {
  if (!activity_id) fail('Delegation context record has no Activity identity')
  const delegation_id = identifierOf(data.delegation_id)
  const parent_invocation_id = identifierOf(data.parent_invocation_id)
  const objective_ref = contentRefOf(data.objective_ref)
  if (!delegation_id || !parent_invocation_id || !objective_ref) {
    fail('Delegation context record has incomplete parent identity/objective')
  }
  // Read before the activity is looked up, for the same reason as with coordination: the activity
  // may start while the text is being fetched.
  const objective = await state.contentReader.readTextContent(objective_ref, signal)
  const origin = { delegation_id, parent_invocation_id, objective_ref, objective }
  const activity = state.activities.get(activity_id)
  if (activity) state.activities.set(activity_id, { ...activity, delegation_origin: origin })
  else state.pendingDelegationOrigins.set(activity_id, origin)
}

/** Exactly the runs of sub-agents say who has sent them. */
function checkDelegation({ parent_run_id, delegation_id }: ProjectedRun, { kind }: ProjectedActivity): void {
  // A delegation needs both the parent run and the delegation id. In other kinds just the
  // delegation id is forbidden, so a run there may still name a parent run.
  const isComplete = kind === 'delegation' ? parent_run_id && delegation_id : !delegation_id
  if (!isComplete) fail('RunAdmitted delegation identity is incomplete')
}

/**
 * The return type never lets callers write "value ?? fail(...)" or "if (!value) fail(...)" and use
 * the value as present afterwards.
 */
function fail(message: string): never {
  throw new Error(message)
}
