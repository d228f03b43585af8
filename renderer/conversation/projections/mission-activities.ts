import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { firstMetadataText } from '../domain/activity-metadata.ts'
import type { ActivityId } from '../domain/identifiers.ts'
import type { ApprovalStatus, ConversationActivity, ConversationSnapshot, JsonValue } from '../domain/snapshot.ts'
import { compareIds } from '../domain/timeline-merge.ts'

/** What the activities of a mission tell of their place in it, and the plans that wait for the user. */

export interface MissionGraphApproval {
  readonly id: string
  /** An interaction is any question of a run, a mission plan a step that is a question itself. */
  readonly kind: 'interaction' | 'mission_plan'
  readonly activityId: ActivityId
  readonly frameId: ActivityId
  readonly missionId: string
  readonly taskId?: string
  readonly status: ApprovalStatus
  readonly prompt: string
  readonly requestedByName: string
  readonly updatedAt: number
}

export type MissionNodeKind = 'root' | 'worker' | 'verifier' | 'approval' | 'synthesis'

type Activities = ConversationSnapshot['activities']

/** Steps of missions that wait until the user has approved their plan. */
export function projectMissionPlanApprovals(snapshot: ConversationSnapshot): MissionGraphApproval[] {
  const { activities } = snapshot
  const waiting = [...activities.values()].filter(
    (activity) => activity.status === 'waiting_approval' && missionNodeKind(activity) === 'approval',
  )
  if (waiting.length === 0) return []
  const missionKeys = mapMissionKeys(listMissions(activities))
  return waiting.flatMap((activity): MissionGraphApproval[] => {
    const { id, title, updatedAt } = activity
    const frame = activities.get(missionFrameOf(activity, activities, missionKeys) as ActivityId)
    if (!frame) return []
    return [
      withoutAbsent<MissionGraphApproval>({
        id: `mission-plan:${id}`,
        kind: 'mission_plan',
        activityId: id,
        frameId: frame.id,
        missionId: activityMissionId(frame),
        taskId: missionText(activity, 'task_id', 'taskId') || undefined,
        status: 'pending',
        prompt: activityObjective(activity) || title,
        requestedByName: ownerNameOf(activity, snapshot),
        updatedAt,
      }),
    ]
  })
}

/** The oldest comes first. */
export function listMissions(activities: Activities): ConversationActivity[] {
  return [...activities.values()]
    .filter(({ kind }) => kind === 'mission')
    .sort((a, b) => activityCreatedAt(a) - activityCreatedAt(b) || compareIds(a.id, b.id))
}

/** Missions by their activity's id and by the name that their producer gave them. The last one has a name. */
export function mapMissionKeys(missions: readonly ConversationActivity[]): Map<string, ActivityId> {
  return new Map(
    missions.flatMap((mission) => [mission.id, activityMissionId(mission)].map((key) => [key, mission.id])),
  )
}

/** The mission that an activity belongs to; an empty text for none. */
export function missionFrameOf(
  activity: ConversationActivity,
  activities: Activities,
  missionKeys: ReadonlyMap<string, ActivityId>,
): ActivityId | '' {
  if (activity.kind === 'mission') return activity.id
  const named = missionKeys.get(missionText(activity, 'mission_id', 'missionId', 'root_activity_id', 'rootActivityId'))
  if (named) return named
  const visited = new Set<string>([activity.id])
  for (let parentId = activityParentId(activity); parentId && !visited.has(parentId);) {
    visited.add(parentId)
    const parent = activities.get(parentId as ActivityId)
    if (!parent) return missionKeys.get(parentId) ?? ''
    if (parent.kind === 'mission') return parent.id
    parentId = activityParentId(parent)
  }
  return ''
}

/** How many steps an activity stands below another one; one at least, also when no way leads there. */
export function depthBelow(rootId: string, activity: ConversationActivity, activities: Activities): number {
  if (activity.id === rootId) return 0
  const visited = new Set<string>([rootId, activity.id])
  let parent = activities.get(activityParentId(activity) as ActivityId)
  while (parent && !visited.has(parent.id)) {
    visited.add(parent.id)
    parent = activities.get(activityParentId(parent) as ActivityId)
  }
  return visited.size - 1
}

export function activityParentId(activity: ConversationActivity): string {
  return activity.parentActivityId ?? missionText(activity, 'parent_activity_id', 'parentActivityId', 'parent_node_id')
}

/** The name that the producer gave to the activity's mission; without one the activity's own. */
export function activityMissionId(activity: ConversationActivity): string {
  return missionText(activity, 'mission_id', 'missionId') || activity.id
}

export function activityObjective(activity: ConversationActivity): string {
  return missionText(activity, 'objective', 'prompt_summary', 'promptSummary', 'description', 'summary')
}

export function activityCreatedAt({ metadata, updatedAt }: ConversationActivity): number {
  const times = ['created_at', 'createdAt', 'started_at', 'startedAt'].map((key) => readTime(metadata[key]))
  return times.find((time) => time !== undefined) ?? updatedAt
}

export function missionNodeKind(activity: ConversationActivity): MissionNodeKind {
  const kind = missionText(activity, 'node_kind', 'nodeKind', 'role').toLowerCase()
  if (activity.kind === 'mission' || kind === 'root') return 'root'
  if (kind.includes('verif')) return 'verifier'
  if (kind.includes('approval')) return 'approval'
  return kind.includes('synth') || kind.includes('summary') ? 'synthesis' : 'worker'
}

/** The activities that must have ended before this one begins. */
export function readDependencyActivityIds({ metadata }: ConversationActivity): string[] {
  const value =
    metadata.dependency_activity_ids ??
    metadata.dependencyActivityIds ??
    metadata.depends_on ??
    metadata.dependsOn ??
    metadata.dependencies
  const ids = Array.isArray(value) ? value.map(toText) : toText(value).split(',')
  return [...new Set(ids.map((id) => id.trim()))].filter((id) => id !== '')
}

function missionText({ metadata }: ConversationActivity, ...keys: string[]): string {
  return firstMetadataText(metadata, keys, toText)
}

function toText(value: JsonValue | undefined): string {
  return typeof value === 'object' || value === undefined ? '' : String(value)
}

export function ownerNameOf(
  { ownerParticipantId: id }: ConversationActivity,
  { participants }: ConversationSnapshot,
): string {
  return id ? participants.get(id)?.displayName || id : ''
}

/** Producers count seconds or milliseconds, or write a date. */
function readTime(value: JsonValue | undefined): number | undefined {
  if (typeof value === 'number' && value > 0) return value < 1e10 ? value * 1000 : value
  const time = typeof value === 'string' && /^\d{4}-\d\d/.test(value.trim()) ? Date.parse(value) : Number.NaN
  return Number.isNaN(time) ? undefined : time
}
