/*
 * Turns the projected records of runs and activities into the domain's snapshot objects. The runs
 * come first, since projectRuntimeActivities groups them by activity to find status and worker;
 * addOptimisticActivities then fills the gaps in that same map of activities. Described records go
 * through two module-wide StableResults, so unchanged ones keep their object from one projection
 * to the next, while entries made up for what has no record yet are built anew each time.
 */
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import type { ProductConversation } from '@quillstead/types/conversations'
import type { RunFailure as ProjectedFailure } from '@quillstead/types/run-records'
import { ActivityId, ConversationId, ParticipantId, RunId } from '../domain/identifiers.ts'
import type {
  ActivityKind,
  ActivityStatus,
  ConversationActivity,
  ConversationParticipant,
  ConversationRun,
  JsonValue,
  RunFailure,
  RunStatus,
  RunWait,
} from '../domain/snapshot.ts'
import { StableResults } from '../domain/stable-results.ts'
import { isTerminalRunStatus } from '../domain/status-tests.ts'
import type { LedgerMessage } from './ledger-message.ts'
import { timeOf } from './message-artifacts.ts'
import type { ProjectedActivity, ProjectedRun } from './projection-types.ts'

/** What runs and activities are made of. Evaluations are the runtime's own business: nothing of them is in it. */
export interface RunProjectionInput {
  view: ProductConversation
  participants: ReadonlyMap<ParticipantId, ConversationParticipant>
  agent: ConversationParticipant
  projectedRuns: ReadonlyMap<string, ProjectedRun>
  projectedActivities: ReadonlyMap<string, ProjectedActivity>
  activeRunIds: ReadonlySet<string>
  /** The messages that runs work on. */
  sources: ReadonlyMap<string, string>
  /** Of the last change to the conversation. */
  updatedAt: number
}

type Runs = ReadonlyMap<RunId, ConversationRun>
/**
 * Writable, because addOptimisticActivities adds to the map it is given.
 */
type Activities = Map<ActivityId, ConversationActivity>

export function projectRuntimeRuns(input: RunProjectionInput): Map<RunId, ConversationRun> {
  const { view, agent, projectedRuns, activeRunIds, sources, updatedAt } = input
  const runs = new Map<RunId, ConversationRun>()
  for (const [id, run] of projectedRuns) {
    // A run whose activity isn't projected counts as chat. Only one that is known to belong to an
    // evaluation is left out.
    const kind = activityKindOf(input, run)
    if (!kind) continue
    const participantId = knownParticipant(input, run.executor_participant_id)
    // The parts name each input of describeRun besides the run itself. An input added there has to
    // be added here too, or a kept result could outlive a change of it.
    const parts = [kind, participantId, sources.get(id), view.conversation_id]
    runs.set(
      RunId(id),
      stableRuns.of(run, parts, () => describeRun(run, kind, participantId, sources.get(id), view.conversation_id)),
    )
  }
  for (const id of activeRunIds) {
    // This asks the projected runs and not the result: the run of an evaluation was skipped above
    // and would come back here as a chat.
    if (projectedRuns.has(id)) continue
    // The runtime has taken a command, but its records aren't there yet.
    runs.set(RunId(id), {
      id: RunId(id),
      context: {
        conversationId: ConversationId(view.conversation_id),
        participantId: agent.id,
        activityId: fallbackActivityId(view),
        activityKind: 'chat',
        executionScopeKey: scopeKeyOf(view.conversation_id),
      },
      status: 'running',
      attempt: 1,
      updatedAt,
    })
  }
  return runs
}

export function projectRuntimeActivities(input: RunProjectionInput, runs: Runs): Activities {
  const { view, projectedActivities } = input
  const runsOf = groupByActivity(runs)
  const activities: Activities = new Map()
  for (const [id, activity] of projectedActivities) {
    const { kind } = activity
    if (kind === 'evaluation') continue
    const own = runsOf.get(ActivityId(id)) ?? []
    // The first run, in the order of the map, whose participant is listed gives the worker. Its
    // name later becomes the title of a delegation.
    const worker = own.map(({ context }) => input.participants.get(context.participantId)).find(Boolean)
    const ownerId = knownParticipant(input, activity.requested_by_participant_id)
    const status = activityStatusOf(activity, own)
    // The kind needs no part of its own, as it is read from the activity record. Of the view, only
    // the title and the home epoch are used, so other changes to the conversation don't touch the
    // result.
    const parts = [status, ownerId, worker, view.title, view.home_epoch]
    const describe = () => describeActivity(activity, kind, status, ownerId, worker, view)
    activities.set(ActivityId(id), stableActivities.of(activity, parts, describe))
  }
  return activities
}

/** Adds what runs, activities and messages name, but nobody has told of yet. */
export function addOptimisticActivities(
  input: RunProjectionInput,
  runs: Runs,
  activities: Activities,
  messages: readonly LedgerMessage[],
): void {
  const { view, agent, updatedAt } = input
  // The first to name an activity wins, and a recorded one is left alone. So the order below
  // matters: runs know kind and status, whereas a parent or a message brings no runs and gives a
  // pending activity.
  const add = (id: ActivityId, kind: ActivityKind, own: readonly ConversationRun[] = []): void => {
    if (activities.has(id)) return
    activities.set(id, {
      id,
      kind,
      status: aggregateRunStatus(own.map(({ status }) => status)),
      title: view.title,
      ownerParticipantId: agent.id,
      metadata: { ...RUNTIME_METADATA, optimistic: true, home_epoch: view.home_epoch },
      updatedAt: Math.max(updatedAt, ...own.map((run) => run.updatedAt)),
    })
  }
  // Groups are made with their first run in them, so own[0] is there. Its kind stands for the
  // whole group.
  for (const [id, own] of groupByActivity(runs)) add(id, own[0]!.context.activityKind, own)
  // A Map's iteration also visits entries added on the way. That ends here, because added parents
  // name no parent themselves. A parent takes the kind of the child that named it first.
  for (const { parentActivityId, kind } of activities.values()) if (parentActivityId) add(parentActivityId, kind)
  for (const { extra_data } of messages) {
    const target = extra_data?.coordination_ingress?.target_activity_id
    if (target) add(ActivityId(target), 'coordination')
  }
  // Only when nothing else has given an activity do the messages get one. It bears the same id as
  // the one for active runs without records, so once such a run appears, it lands in the same
  // activity.
  if (activities.size === 0 && messages.length > 0) add(fallbackActivityId(view), 'chat')
}

/**
 * Gives the status of the liveliest run, and among ended runs the worst outcome. ['failed',
 * 'waiting'] gives 'waiting', ['completed', 'failed'] gives 'failed', and 'completed' needs all
 * runs to be completed. No runs at all give 'pending'.
 */
export function aggregateRunStatus(statuses: readonly RunStatus[]): ActivityStatus {
  // A queued run already makes the activity running, even beside one that waits for approval.
  if (statuses.includes('queued')) return 'running'
  const order = ['running', 'waiting_approval', 'waiting', 'cancelling', 'failed', 'cancelled', 'interrupted'] as const
  return order.find((status) => statuses.includes(status)) ?? (statuses.length > 0 ? 'completed' : 'pending')
}

/**
 * Flattens the error into the failure. It serves runs that have failed as well as those that wait
 * for another try.
 */
export function toRunFailure(failure: ProjectedFailure): RunFailure {
  const { error, ledger_record_id, correlation_id, conversation_sequence } = failure
  return withoutAbsent<RunFailure>({
    code: error.code,
    category: error.category,
    safeMessage: error.safe_message,
    retryable: error.retryable,
    dependencyRef: error.dependency_ref,
    diagnosticRef: error.diagnostic_ref,
    ledgerRecordId: ledger_record_id,
    correlationId: correlation_id,
    conversationSequence: conversation_sequence,
  })
}

/**
 * Depends on the conversation alone, so its runs share one key, whatever activity or participant
 * they belong to.
 */
export function scopeKeyOf(conversationId: string): string {
  return `rust-runtime:${conversationId}`
}

/**
 * Derived from the conversation instead of drawn at random: projectRuntimeRuns and
 * addOptimisticActivities have to arrive at the same id independently.
 */
function fallbackActivityId({ conversation_id }: ProductConversation): ActivityId {
  return ActivityId(`rust-chat:${conversation_id}`)
}

const RUNTIME_METADATA = { runtime_owner: 'rust_agent_v1', runtime_home: 'rust_runtime_product_v1' } as const

/** Both stay the same objects for as long as their records do. */
const stableRuns = new StableResults<ProjectedRun, ConversationRun>()
const stableActivities = new StableResults<ProjectedActivity, ConversationActivity>()

/** Nothing for an evaluation. */
function activityKindOf(
  { projectedActivities }: RunProjectionInput,
  { activity_id }: ProjectedRun,
): ActivityKind | undefined {
  const kind = projectedActivities.get(activity_id)?.kind ?? 'chat'
  return kind === 'evaluation' ? undefined : kind
}

/**
 * An id that is absent or not among the participants falls back to the agent, so runs and
 * activities always have somebody to belong to.
 */
function knownParticipant({ participants, agent }: RunProjectionInput, id: string | undefined): ParticipantId {
  return id && participants.has(ParticipantId(id)) ? ParticipantId(id) : agent.id
}

function describeRun(
  run: ProjectedRun,
  activityKind: ActivityKind,
  participantId: ParticipantId,
  sourceMessageId: string | undefined,
  conversationId: string,
): ConversationRun {
  // The records know approval only as a reason to wait. Here it becomes a status, which
  // aggregateRunStatus ranks before other waiting.
  const status = run.status === 'waiting' && run.wait_reason === 'approval' ? 'waiting_approval' : run.status
  const { terminal_failure: failure } = run
  // A failed run without a recorded failure still gets a general error code, but no failure
  // object. The update time is the latest stage known: a run that has started but not finished
  // bears its start, one that was only admitted its admission.
  return withoutAbsent<ConversationRun>({
    id: RunId(run.run_id),
    sourceMessageId,
    // Each try to answer a question belongs to it.
    turnId: sourceMessageId,
    context: withoutAbsent<ConversationRun['context']>({
      conversationId: ConversationId(conversationId),
      participantId,
      activityId: ActivityId(run.activity_id),
      activityKind,
      executionScopeKey: scopeKeyOf(conversationId),
      parentRunId: run.parent_run_id ? RunId(run.parent_run_id) : undefined,
      delegationId: run.delegation_id,
    }),
    status,
    wait: run.wait_reason && describeWait(run, run.wait_reason),
    attempt: run.attempt_number ?? 1,
    startedAt: optionalTime(run.started_at),
    finishedAt: optionalTime(run.finished_at),
    ...(status === 'failed' && {
      errorCode: failure?.error.code ?? 'agent_runtime_run_failed',
      failure: failure && toRunFailure(failure),
    }),
    updatedAt: timeOf(run.finished_at ?? run.started_at ?? run.admitted_at, 0),
  })
}

/**
 * The caller goes by the wait reason alone and not by the status. A run that goes on must
 * therefore have lost its reason, as WITHOUT_WAIT sees to, or it would still be shown with a wait.
 */
function describeWait(run: ProjectedRun, reason: RunWait['reason']): RunWait {
  return withoutAbsent<RunWait>({
    reason,
    recoveryErrorCode: run.recovery_error_code,
    interactionId: run.wait_interaction_id,
    invocationId: run.wait_invocation_id,
    childActivityId: run.wait_child_activity_id,
    delegationGroupId: run.wait_delegation_group_id,
    resumeNotBefore: optionalTime(run.retry_not_before),
    failure: run.retry_failure && toRunFailure(run.retry_failure),
    nextAttempt: run.next_attempt_number,
  })
}

function describeActivity(
  activity: ProjectedActivity,
  kind: ActivityKind,
  status: ActivityStatus,
  ownerParticipantId: ParticipantId,
  worker: ConversationParticipant | undefined,
  { title, home_epoch }: ProductConversation,
): ConversationActivity {
  const { parent_activity_id, delegation_origin: delegation, coordination_origin: coordination } = activity
  // An objective of nothing but white space becomes empty and counts as none. The title of a
  // delegation then falls from the worker's name through the objective to the conversation's
  // title, and the metadata gets neither objective nor goal.
  const objective = delegation?.objective?.trim()
  return withoutAbsent<ConversationActivity>({
    id: ActivityId(activity.activity_id),
    kind,
    status,
    title: kind === 'delegation' ? worker?.displayName || objective || title : title,
    ownerParticipantId,
    parentActivityId: parent_activity_id ? ActivityId(parent_activity_id) : undefined,
    metadata: withoutAbsent<Record<string, JsonValue>>({
      ...RUNTIME_METADATA,
      root_activity_id: activity.root_activity_id,
      policy_snapshot_ref: activity.policy_snapshot_ref,
      home_epoch,
      ...(delegation && {
        delegation_id: delegation.delegation_id,
        parent_invocation_id: delegation.parent_invocation_id,
        ...(objective && { objective, goal: objective }),
        ...(worker?.displayName && { display_name: worker.displayName }),
        ...(worker?.avatar && { avatar: worker.avatar }),
      }),
      ...(coordination && {
        coordination_origin: {
          mailbox_message_id: coordination.mailbox_message_id,
          source_conversation_id: coordination.source_conversation_id,
        },
      }),
    }),
    updatedAt: timeOf(activity.finished_at ?? activity.started_at, 0),
  })
}

/**
 * An end that the activity's own record tells of outweighs its runs. Otherwise only unfinished
 * runs count: with one failed and one waiting the activity is waiting, not failed. When all its
 * runs have ended but its record hasn't, it stays 'running', as further runs may come.
 */
function activityStatusOf({ status }: ProjectedActivity, runs: readonly ConversationRun[]): ActivityStatus {
  if (status === 'completed' || status === 'failed' || status === 'cancelled') return status
  if (status === 'planned') return 'pending'
  const unfinished = runs.map((run) => run.status).filter((one) => !isTerminalRunStatus(one))
  return unfinished.length > 0 ? aggregateRunStatus(unfinished) : 'running'
}

/**
 * Keeps the order of the runs within each group, on which the choice of worker and of kind rests.
 * Runs without an activity are in no group.
 */
function groupByActivity(runs: Runs): Map<ActivityId, ConversationRun[]> {
  const groups = new Map<ActivityId, ConversationRun[]>()
  for (const run of runs.values()) {
    const { activityId } = run.context
    if (!activityId) continue
    const group = groups.get(activityId)
    if (group) group.push(run)
    else groups.set(activityId, [run])
  }
  return groups
}

/**
 * An absent time stays absent and doesn't become 0, which would read as a real moment.
 */
function optionalTime(time: string | undefined): number | undefined {
  return time === undefined ? undefined : timeOf(time, 0)
}
