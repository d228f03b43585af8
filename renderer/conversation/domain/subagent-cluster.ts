/*
 * Gathers the sub-agents that one message set to work into a single summary, with a row for each
 * task and counts of the finished and the expected ones. A timeline item leads by its tool call to
 * a delegation; the other calls of its message are then looked up, and the summary goes to the
 * first of them. Each member joins an activity to its last run, its participant and its call, and
 * its row is written from those four. The snapshot is only read.
 */
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { asPercentage, firstMetadataNumber, firstMetadataText } from './activity-metadata.ts'
import type { SubagentCluster, SubagentClusterTask } from './entry.ts'
import type { ActivityId } from './identifiers.ts'
import type {
  ActivityStatus,
  ConversationActivity,
  ConversationParticipant,
  ConversationRun,
  ConversationSnapshot,
  ConversationTimelineItem,
} from './snapshot.ts'
import { oncePer, StableResults } from './stable-results.ts'
import type { RunStatus } from './status-tests.ts'

/**
 * Everything that sub-agents were given to do by one message, told at the first of the tool calls that gave it to them.
 * The others have none.
 */
export function buildSubagentCluster(
  snapshot: ConversationSnapshot,
  item: ConversationTimelineItem,
): SubagentCluster | undefined {
  const dispatched = dispatchedDelegation(snapshot, item)
  if (!dispatched) return undefined
  // A call without a message stands alone. Otherwise only the first delegation call passes the
  // next check: of two calls with the orders 4 and 6, the one at 6 gets undefined, so the same
  // cluster isn't told twice.
  const dispatches = item.messageId === undefined ? [item] : dispatchesOfMessage(snapshot, item.messageId)
  if (dispatches[0]?.id !== item.id) return undefined
  const members = membersOf(snapshot, dispatched, dispatches)
  // These are all the records that describeCluster reads. If it comes to read another, that
  // belongs in this list too, or a change of it may go unnoticed.
  const parts = members.flatMap(({ activity, run, participant, dispatch }) => [activity, run, participant, dispatch])
  return clusters.of(item, [dispatched, ...parts], () => describeCluster(item, dispatched, members))
}

const clusters = new StableResults<ConversationTimelineItem, SubagentCluster>()

interface Member {
  activity: ConversationActivity
  run: ConversationRun | undefined
  participant: ConversationParticipant | undefined
  /** The tool call that began the activity. */
  dispatch: ConversationTimelineItem | undefined
}

function dispatchedDelegation(
  { activities }: ConversationSnapshot,
  { tool }: ConversationTimelineItem,
): ConversationActivity | undefined {
  const activity = tool?.dispatchActivityId && activities.get(tool.dispatchActivityId as ActivityId)
  // An id that leads to no activity, or to one of another kind, counts as no delegation.
  return activity && activity.kind === 'delegation' ? activity : undefined
}

function dispatchesOfMessage(snapshot: ConversationSnapshot, messageId: string): ConversationTimelineItem[] {
  const dispatches = listDispatches(snapshot.timeline).get(messageId) ?? []
  // Because of this filter membersOf may take it for granted that each call has a delegation.
  return dispatches.filter((item) => dispatchedDelegation(snapshot, item))
}

/** The tool calls that began an activity, by message. */
export const listDispatches = oncePer((timeline: ConversationSnapshot['timeline']) => {
  const dispatches = [...timeline.values()].filter(({ tool, messageId }) => tool?.dispatchActivityId && messageId)
  // The sort touches only the fresh array. Grouping keeps its order, so each list begins with the
  // message's lowest `order`, and buildSubagentCluster relies on that to find the first call.
  return Map.groupBy(
    dispatches.sort((a, b) => a.order - b.order),
    ({ messageId }) => messageId!,
  )
})

/** What the message's calls have begun; of a single call, what came of that in turn. */
function membersOf(
  snapshot: ConversationSnapshot,
  dispatched: ConversationActivity,
  dispatches: readonly ConversationTimelineItem[],
): Member[] {
  // The keys are the activity objects, so two calls that began the same activity make one member,
  // with the later call as its dispatch.
  const byActivity = new Map(dispatches.map((item) => [dispatchedDelegation(snapshot, item)!, item]))
  const children = () =>
    [...snapshot.activities.values()].filter(
      ({ kind, parentActivityId }) => kind === 'delegation' && parentActivityId === dispatched.id,
    )
  let activities = [...byActivity.keys()]
  // A single delegation with three child delegations gives those three as members, without a
  // dispatch, since the map knows only their parent. With two or more delegations the children are
  // left out. A single one without children stands for itself.
  if (activities.length < 2) activities = children()
  if (activities.length === 0) activities = [dispatched]
  const runs = listLastRuns(snapshot.runs)
  return activities.map((activity) => {
    const run = runs.get(activity.id)
    return {
      activity,
      run,
      participant: run && snapshot.participants.get(run.context.participantId),
      dispatch: byActivity.get(activity),
    }
  })
}

/** The last run of each activity. */
const listLastRuns = oncePer((runs: ConversationSnapshot['runs']) => {
  const last = new Map<ActivityId, ConversationRun>()
  // A later run replaces an earlier one, so the last is meant by the order of the map, not by a
  // time.
  for (const run of runs.values()) if (run.context.activityId) last.set(run.context.activityId, run)
  return last
})

function describeCluster(
  item: ConversationTimelineItem,
  dispatched: ConversationActivity,
  members: readonly Member[],
): SubagentCluster {
  const taskCount = firstMetadataNumber(dispatched.metadata, ['task_count', 'taskCount']) ?? members.length
  const objective = firstMetadataText(dispatched.metadata, GOAL_KEYS) || firstToolArgumentText(item, ARGUMENT_KEYS)
  // The objective goes only to the row of the dispatched activity itself. Children get an empty
  // text, so without a goal of their own they show their title.
  const tasks = members
    .map((member, index) => describeTask(member, index, taskCount, member.activity === dispatched ? objective : ''))
    .sort((a, b) => a.taskIndex - b.taskIndex)
  // If the delegation tells a count of 5 and there are 3 members, the total is 5; if it tells 2,
  // the total is 3. So completedCount never exceeds it.
  return {
    activityId: dispatched.id,
    tasks,
    completedCount: tasks.filter(({ status }) => status === 'completed').length,
    totalCount: Math.max(taskCount, tasks.length),
  }
}

const GOAL_KEYS = ['objective', 'goal', 'task', 'instruction', 'description']
const ARGUMENT_KEYS = ['goal', 'objective', 'task', 'instruction', 'description']

function describeTask(
  { activity, run, participant, dispatch }: Member,
  index: number,
  taskCount: number,
  objective: string,
): SubagentClusterTask {
  const { id, kind, title, metadata, updatedAt } = activity
  const text = (...keys: string[]) => firstMetadataText(metadata, keys)
  const status = run?.status ?? activityStatusAsRunStatus(activity.status)
  const progress = firstMetadataNumber(metadata, ['progress_percent', 'progressPercent', 'progress'])
  // An empty text gives way to the next source, while a number gives way only when it is absent,
  // so a task index of 0 is kept. Untold progress follows the status: 'queued' isn't in PROGRESS
  // and gives 0.
  return withoutAbsent<SubagentClusterTask>({
    activityId: id,
    runId: run?.id,
    participantId: participant?.id,
    subagentId: text('subagent_id', 'subagentId') || undefined,
    name:
      participant?.displayName ||
      text('display_name', 'displayName', 'agent_profile_name', 'name') ||
      (kind === 'delegation' ? 'Quillstead' : title),
    avatar: participant?.avatar || text('avatar', 'agent_profile_avatar') || undefined,
    goal:
      firstMetadataText(metadata, GOAL_KEYS) ||
      (dispatch && firstToolArgumentText(dispatch, ARGUMENT_KEYS)) ||
      objective ||
      title,
    model: text('model', 'model_name', 'modelName') || undefined,
    status,
    progress: progress === undefined ? (PROGRESS[status] ?? 0) : asPercentage(progress),
    taskIndex: firstMetadataNumber(metadata, ['task_index', 'taskIndex']) ?? index,
    taskCount: firstMetadataNumber(metadata, ['task_count', 'taskCount']) ?? taskCount,
    updatedAt: Math.max(updatedAt, run?.updatedAt ?? 0),
  })
}

/** Where nobody has told how far a task has come. */
const PROGRESS: Partial<Record<RunStatus, number>> = { completed: 100, running: 50 }

export function firstToolArgumentText({ tool }: ConversationTimelineItem, keys: readonly string[]): string {
  return firstMetadataText(tool?.arguments, keys)
}

function activityStatusAsRunStatus(status: ActivityStatus): RunStatus {
  switch (status) {
    case 'completed':
    case 'failed':
    case 'cancelled':
    case 'interrupted':
    case 'waiting_approval':
    case 'cancelling':
      return status
    case 'pending':
    case 'planning':
      return 'queued'
    // Whatever isn't named above counts as running, also a status added to the type later; without
    // told progress its task then shows 50.
    default:
      return 'running'
  }
}
