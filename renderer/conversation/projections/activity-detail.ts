/*
 * Gathers what the panel of one activity shows from a conversation snapshot, which it only reads.
 * It first finds the calls made together with the one that began the activity, then the scope,
 * which is a set of activity ids, and then the runs in that scope. Approvals, artifacts, messages
 * and events are picked by the same scope, so it must be complete before anything is counted.
 * Messages and rows are grouped by activity along with their places in the conversation, and
 * inOrder merges the groups of a scope by these places.
 */
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import type { ConversationEntry } from '../domain/entry.ts'
import type { ActivityId } from '../domain/identifiers.ts'
import type {
  ActivityStatus,
  ConversationActivity,
  ConversationArtifact,
  ConversationSnapshot,
  ConversationTimelineItem,
  TimelineToolCall,
} from '../domain/snapshot.ts'
import { oncePer } from '../domain/stable-results.ts'
import { isTerminalRunStatus } from '../domain/status-tests.ts'
import { listDispatches } from '../domain/subagent-cluster.ts'
import { compareIds } from '../domain/timeline-merge.ts'
import {
  type ActivityRunRow,
  assignmentOf,
  describeRun,
  dispatchedBy,
  type Member,
  membersIn,
} from './activity-runs.ts'
import { activityProgress, activityResultData, type ActivityResultRow, metadataText } from './activity-values.ts'
import { coordinationEntryAsMessage } from './chat-entries.ts'
import { projectConversationEntries } from './conversation-entries.ts'

/** One activity with all that belongs to it, also by way of activities below it. */
export interface ActivityDetail extends Pick<ConversationActivity, 'id' | 'kind' | 'title' | 'status' | 'updatedAt'> {
  /**
   * What the producer wrote down, or else the status.
   */
  readonly stage: string
  /** From 0 to 100, as all progress here. */
  readonly progress: number
  /** Those that have ended, however. */
  readonly completedRuns: number
  readonly totalRuns: number
  /**
   * Failed or interrupted. These runs have ended, so they are among the completed ones as well.
   */
  readonly failedRuns: number
  readonly pendingApprovals: number
  readonly summary: string
  /**
   * Empty as long as there is neither a written summary nor, for a completed delegation, a last
   * message.
   */
  readonly resultSummary: string
  readonly resultData: readonly ActivityResultRow[]
  /**
   * Depends on the status of the activity alone, whatever its runs do.
   */
  readonly cancellable: boolean
  readonly runs: readonly ActivityRunRow[]
  readonly artifacts: readonly ActivityArtifact[]
  /**
   * Assignments and messages by time, while the events are the single rows in the order of the
   * conversation.
   */
  readonly timelineEntries: readonly ConversationEntry[]
  readonly events: readonly ActivityEvent[]
}

export type ActivityArtifact = Pick<ConversationArtifact, 'id' | 'name' | 'mediaType' | 'availability' | 'updatedAt'>

export interface ActivityEvent extends Pick<
  ConversationTimelineItem,
  'id' | 'kind' | 'status' | 'text' | 'runId' | 'occurredAt'
> {
  readonly participantName: string
  /** Of a text that is shown in place of the name. */
  readonly participantNameKey?: string
  readonly artifactIds: readonly string[]
  readonly tool?: TimelineToolCall
}

/**
 * Gives nothing for an id that the snapshot doesn't have. Title, status, summaries and result data
 * are those of the activity itself, while runs, counts, artifacts and messages cover the whole
 * scope.
 */
export function projectActivityDetail(snapshot: ConversationSnapshot, id: string): ActivityDetail | undefined {
  const activity = snapshot.activities.get(id as ActivityId)
  if (!activity) return undefined
  const { kind, title, status, updatedAt, metadata } = activity
  // For other kinds the scope is just the activity and what lies below it.
  const dispatches = kind === 'delegation' ? dispatchesBeside(snapshot, activity.id) : []
  const scope = scopeOf(snapshot, activity, dispatches)
  const members = membersIn(scope, snapshot, dispatches)
  // Runs can share an index, since one without any gets 0. Among those the run updated last comes
  // first.
  const runs = members
    .map((member) => describeRun(member, title))
    .sort((a, b) => a.taskIndex - b.taskIndex || b.updatedAt - a.updatedAt)
  const completedRuns = runs.filter((run) => isTerminalRunStatus(run.status)).length
  // The progress falls back by ??, so that a progress of 0 written by the producer holds. The
  // texts fall back by ||, so that an empty one gives way to the next source.
  return {
    id: activity.id,
    kind,
    title,
    status,
    updatedAt,
    stage: metadataText(metadata, 'stage', 'phase', 'current_stage') || status,
    progress: activityProgress(metadata) ?? progressOfRuns(status, completedRuns, runs.length),
    completedRuns,
    totalRuns: runs.length,
    failedRuns: runs.filter((run) => run.status === 'failed' || run.status === 'interrupted').length,
    pendingApprovals: countPendingApprovals(snapshot, scope),
    summary: metadataText(metadata, 'prompt_summary', 'promptSummary', 'objective', 'description'),
    resultSummary:
      metadataText(metadata, 'result_summary', 'resultSummary', 'summary') ||
      (kind === 'delegation' && status === 'completed' ? lastWordsIn(snapshot, activity.id) : ''),
    resultData: activityResultData(metadata),
    cancellable: CANCELLABLE.has(status),
    runs,
    artifacts: artifactsOf(snapshot, scope, new Set(runs.map((run) => run.id))),
    timelineEntries: timelineEntriesOf(snapshot, scope, members),
    events: eventsOf(snapshot, scope),
  }
}

const CANCELLABLE: ReadonlySet<ActivityStatus> = new Set([
  'pending',
  'planning',
  'running',
  'partial',
  'waiting_approval',
])

/** The calls of the message that began the activity. */
function dispatchesBeside({ timeline }: ConversationSnapshot, id: ActivityId): readonly ConversationTimelineItem[] {
  // The first group with a call for this activity is taken whole and in its own order, because
  // membersIn counts places in it. If no call began the activity, the list is empty.
  return (
    listDispatches(timeline)
      .values()
      .find((calls) => calls.some((call) => dispatchedBy(call) === id)) ?? []
  )
}

/** The activity, what was begun beside it, and whatever lies below. */
function scopeOf(
  { activities }: ConversationSnapshot,
  { id }: ConversationActivity,
  dispatches: readonly ConversationTimelineItem[],
): Set<ActivityId> {
  // A set holds each id once. So an activity that was called and is also a child is visited once,
  // and the walk ends even if parents form a circle.
  const scope = new Set([id])
  for (const call of dispatches) {
    // A call can name an activity that the snapshot doesn't have; it adds nothing to the scope.
    const begun = activities.get(dispatchedBy(call)!)
    if (begun?.kind === 'delegation') scope.add(begun.id)
  }
  // A set also visits what is added on the way.
  for (const parent of scope) for (const child of listChildren(activities).get(parent) ?? []) scope.add(child.id)
  // With calls for a, b and c in one message and d below c, the scope of a is a, b, c, d, and so
  // is that of b, though in another order.
  return scope
}

/**
 * Activities without a parent are grouped under undefined. The scope holds only ids, so they are
 * not taken for children.
 */
const listChildren = oncePer((activities: ConversationSnapshot['activities']) =>
  Map.groupBy(activities.values(), ({ parentActivityId }) => parentActivityId),
)

/**
 * An approval must name its activity. One that names only a run isn't counted, even if the run is
 * in the scope.
 */
function countPendingApprovals({ approvals }: ConversationSnapshot, scope: ReadonlySet<ActivityId>): number {
  const pending = [...approvals.values()].filter(({ status }) => status === 'pending')
  return pending.filter(({ activityId }) => activityId && scope.has(activityId)).length
}

/**
 * Either link is enough here, the activity or the run, so an artifact that names only its run is
 * found too.
 */
function artifactsOf(
  { artifacts }: ConversationSnapshot,
  scope: ReadonlySet<ActivityId>,
  runs: ReadonlySet<string>,
): ActivityArtifact[] {
  return [...artifacts.values()]
    .filter(({ activityId, runId }) => (activityId && scope.has(activityId)) || (runId && runs.has(runId)))
    .sort((a, b) => b.updatedAt - a.updatedAt)
    .map(({ id, name, mediaType, availability, updatedAt }) => ({ id, name, mediaType, availability, updatedAt }))
}

/**
 * What was said in these activities, behind the work that was given to each run. What came at the same time stays in the
 * order of the conversation.
 */
function timelineEntriesOf(
  snapshot: ConversationSnapshot,
  scope: ReadonlySet<ActivityId>,
  members: readonly Member[],
): ConversationEntry[] {
  const byActivity = listEntries(projectConversationEntries(snapshot))
  // Runs without a known objective have no assignment. The sort by id settles the order of
  // assignments with the same time, such as those of runs that share one call.
  const assignments = members
    .map(assignmentOf)
    .filter((entry) => entry !== undefined)
    .sort((a, b) => compareIds(a.id, b.id))
  const messages = inOrder(scope, byActivity).map((entry) => coordinationEntryAsMessage(snapshot, entry))
  // The sort is stable, so at equal times the order of this list holds: first the assignments by
  // id, then the messages as the conversation has them.
  return [...assignments, ...messages].sort((a, b) => a.occurredAt - b.occurredAt)
}

/** With their places in the conversation. */
const listEntries = oncePer((entries: readonly ConversationEntry[]) =>
  Map.groupBy(entries.map(placed), ({ item }) => item.activityId),
)

/**
 * Not sorted by time, unlike the timeline entries.
 */
function eventsOf(snapshot: ConversationSnapshot, scope: ReadonlySet<ActivityId>): ActivityEvent[] {
  return inOrder(scope, listItems(snapshot)).map((item) => describeEvent(item, snapshot))
}

/** The rows of each activity, with their places in the conversation. */
const listItems = oncePer(({ timeline, timelineOrder, runs }: ConversationSnapshot) => {
  // Relies on each id in timelineOrder being a key of the timeline.
  const places = timelineOrder.map((id, position) => placed(timeline.get(id)!, position))
  // The activity that a row names goes before the one of its run. Rows with neither land under
  // undefined, where no scope looks.
  return Map.groupBy(places, ({ item }) => item.activityId ?? (item.runId && runs.get(item.runId)?.context.activityId))
})

/** A helper ends with what has come of its work. */
function lastWordsIn(snapshot: ConversationSnapshot, id: ActivityId): string {
  // Looks at the activity itself and not at its scope, so the words of a helper below it are not
  // taken for its own.
  const said = listItems(snapshot)
    .get(id)
    ?.findLast(({ item: { kind, text, participantId } }) => {
      // A message without a speaker, or with one that the snapshot doesn't know, is accepted. A
      // known speaker must be an agent, so that a user's message doesn't become the result.
      const speaker = participantId && snapshot.participants.get(participantId)
      return kind === 'message' && text.trim() !== '' && (!speaker || speaker.kind === 'agent')
    })
  return said?.item.text ?? ''
}

/**
 * The position counts through the whole conversation and not within a group, which is what lets
 * groups be merged.
 */
interface Placed<Item> {
  item: Item
  position: number
}

/**
 * Also handed to map directly, which passes the index as the position.
 */
function placed<Item>(item: Item, position: number): Placed<Item> {
  return { item, position }
}

/** What belongs to any of these activities, as the conversation has it. */
function inOrder<Item>(
  scope: ReadonlySet<ActivityId>,
  byActivity: ReadonlyMap<string | undefined, readonly Placed<Item>[]>,
): Item[] {
  // Groups with the positions 0, 3 and 1, 2 come out as 0, 1, 2, 3. An activity without a group
  // adds nothing.
  return [...scope]
    .flatMap((id) => byActivity.get(id) ?? [])
    .sort((a, b) => a.position - b.position)
    .map(({ item }) => item)
}

/**
 * A participant who is unknown or has no name is shown by id. Without any participant the name is
 * empty, and the key of a text is given instead.
 */
function describeEvent(item: ConversationTimelineItem, { participants }: ConversationSnapshot): ActivityEvent {
  const { id, kind, status, text, participantId, runId, artifactIds, tool, occurredAt } = item
  return withoutAbsent<ActivityEvent>({
    id,
    kind,
    status,
    text,
    participantName: participantId ? participants.get(participantId)?.displayName || participantId : '',
    participantNameKey: participantId ? undefined : 'desktop.vnext.conversation.system',
    runId,
    artifactIds: [...artifactIds],
    tool,
    occurredAt,
  })
}

function progressOfRuns(status: ActivityStatus, completedRuns: number, totalRuns: number): number {
  // With 2 of 3 runs ended this is 67. Without runs there is nothing to divide by, and the status
  // decides.
  if (totalRuns > 0) return Math.round((completedRuns / totalRuns) * 100)
  return status === 'completed' ? 100 : 0
}
