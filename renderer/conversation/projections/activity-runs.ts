/*
 * Finds the runs that belong to a set of activities and turns each into what the panel shows.
 * membersIn joins a run with its activity, its participant, whoever assigned it and the call that
 * began it. From such a member, describeRun makes the row and assignmentOf the message that opens
 * the run's work. Both read the producer's metadata first and fall back to the call, the run or a
 * fixed value.
 */
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { translate } from '../../shell/text/translate.ts'
import type { ConversationEntry } from '../domain/entry.ts'
import type { ActivityId } from '../domain/identifiers.ts'
import type {
  ConversationActivity,
  ConversationParticipant,
  ConversationRun,
  ConversationSnapshot,
  ConversationTimelineItem,
  RunFailure,
} from '../domain/snapshot.ts'
import { StableResults } from '../domain/stable-results.ts'
import type { RunStatus } from '../domain/status-tests.ts'
import { activityProgress, metadataText } from './activity-values.ts'

/** One run in the panel of an activity. */
export interface ActivityRunRow {
  readonly id: string
  readonly activityId: string
  readonly participantId: string
  readonly participantName: string
  readonly avatar?: string
  readonly goal: string
  readonly model?: string
  /**
   * The metadata is the activity's, so if it tells a progress, all runs of that activity show the
   * same one.
   */
  readonly progress: number
  readonly taskIndex: number
  readonly status: RunStatus
  readonly attempt: number
  readonly errorCode?: string
  readonly failure?: RunFailure
  readonly updatedAt: number
}

/** A run with what tells of it. */
export interface Member {
  run: ConversationRun
  activity: ConversationActivity
  participant: ConversationParticipant | undefined
  /** Who gave the run its work. */
  assignedBy: ConversationParticipant | undefined
  /** The first call that began the activity. */
  dispatch: ConversationTimelineItem | undefined
  /** The place of the last one. */
  dispatchIndex: number
}

/**
 * The runs keep the order of the snapshot; sorting is left to the caller. A run is passed over if
 * its activity is out of scope or not in the snapshot.
 */
export function membersIn(
  scope: ReadonlySet<ActivityId>,
  { runs, activities, participants }: ConversationSnapshot,
  dispatches: readonly ConversationTimelineItem[],
): Member[] {
  const members: Member[] = []
  for (const run of runs.values()) {
    const { activityId, participantId, parentRunId } = run.context
    // For an activity that none of the calls began, such as one further below, the dispatch is
    // undefined and its index -1.
    const activity = activityId && scope.has(activityId) && activities.get(activityId)
    if (!activity) continue
    const parent = parentRunId && runs.get(parentRunId)
    // Work comes from the participant of the parent run. If there is no such run in the snapshot,
    // the owner of the activity counts as the one who gave it.
    const assignerId = parent ? parent.context.participantId : activity.ownerParticipantId
    members.push({
      run,
      activity,
      participant: participants.get(participantId),
      assignedBy: assignerId && participants.get(assignerId),
      dispatch: dispatches.find((call) => dispatchedBy(call) === activityId),
      dispatchIndex: dispatches.findLastIndex((call) => dispatchedBy(call) === activityId),
    })
  }
  return members
}

export function describeRun({ run, activity, participant, dispatchIndex }: Member, title: string): ActivityRunRow {
  const { metadata } = activity
  // Text such as "3" counts as a number, and what isn't a finite number ends as 0 below. Math.max
  // turns the -1 of a missing call into 0, so such a run sorts among the first.
  const taskIndex = Number(metadata.task_index ?? metadata.taskIndex ?? Math.max(0, dispatchIndex))
  // Empty texts give way to the next source, down to the title of the activity that the panel is
  // about. Without a progress in the metadata, a completed run shows 100, a running one 50 and any
  // other 0.
  return withoutAbsent<ActivityRunRow>({
    id: run.id,
    activityId: activity.id,
    participantId: run.context.participantId,
    participantName:
      participant?.displayName || metadataText(metadata, 'display_name', 'displayName') || unknownCollaborator(),
    avatar: participant?.avatar || undefined,
    goal: metadataText(metadata, 'goal', 'task', 'instruction', 'description') || activity.title || title,
    model: metadataText(metadata, 'model', 'model_name', 'modelName') || undefined,
    progress: activityProgress(metadata) ?? (run.status === 'completed' ? 100 : run.status === 'running' ? 50 : 0),
    taskIndex: Number.isFinite(taskIndex) ? taskIndex : 0,
    status: run.status,
    attempt: run.attempt,
    errorCode: run.errorCode,
    failure: run.failure,
    updatedAt: run.updatedAt,
  })
}

function unknownCollaborator(): string {
  return translate('desktop.vnext.conversation.activity.temporaryCollaborator', {}, '临时协作者')
}

/**
 * Undefined is a result as well, for runs without an objective.
 */
const assignments = new StableResults<ConversationRun, ConversationEntry | undefined>()

/** The message by which a run got its work. */
export function assignmentOf({ run, activity, assignedBy, dispatch }: Member): ConversationEntry | undefined {
  // The function reads the run and the three values in the list, and nothing else that changes.
  // Whatever else it is made to read belongs in that list, too.
  return assignments.of(run, [activity, assignedBy, dispatch], () => {
    const objective =
      metadataText(activity.metadata, 'objective', 'goal', 'task', 'instruction') ||
      (dispatch && metadataText(dispatch.tool?.arguments, 'objective', 'goal', 'task', 'instruction', 'description'))
    // The caller filters these out, so the run still has its row but no opening message.
    if (!objective) return undefined
    // Made from the run and not from the call, so that two runs of one activity have two messages.
    const id = `delegation-assignment:${run.id}`
    // The time of the call puts the assignment where the work was given. A run that started at 3
    // after a call at 20 is still placed at 20.
    const time = dispatch?.occurredAt ?? run.startedAt ?? run.updatedAt
    return withoutAbsent<ConversationEntry>({
      id,
      messageId: id,
      kind: 'message',
      status: 'completed',
      text: objective,
      participantId: assignedBy?.id,
      participantName: assignedBy?.displayName ?? 'Quillstead',
      participantAvatar: assignedBy?.avatar,
      participantKind: 'user',
      runId: run.id,
      runStatus: run.status,
      runAttempt: run.attempt,
      approvalChoices: [],
      artifacts: [],
      activityId: activity.id,
      activityKind: 'delegation',
      occurredAt: time,
      updatedAt: time,
    })
  })
}

/**
 * The id is not checked against the snapshot, so callers must expect that no activity has it.
 */
export function dispatchedBy({ tool }: ConversationTimelineItem): ActivityId | undefined {
  return tool?.dispatchActivityId as ActivityId | undefined
}
