/*
 * Turns a conversation snapshot into flat lists of frames, nodes, edges and approvals that refer
 * to one another by id. projectMissionGraph first settles which frame an activity belongs to, then
 * collects the approvals, because a node carries the ids of its own, and at last reads frames and
 * edges from the finished nodes. An activity without a frame gets no node, and an interaction that
 * asks about it is dropped as well. Nothing is kept between calls: the helpers work on the
 * snapshot and on the lookups handed to them.
 */
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import type { ActivityId } from '../domain/identifiers.ts'
import type { ActivityKind, ActivityStatus, ConversationActivity, ConversationSnapshot } from '../domain/snapshot.ts'
import { compareIds } from '../domain/timeline-merge.ts'
import { type ActivityDetail, projectActivityDetail } from './activity-detail.ts'
import {
  activityCreatedAt,
  activityMissionId,
  activityObjective,
  activityParentId,
  depthBelow,
  listMissions,
  mapMissionKeys,
  missionFrameOf,
  type MissionGraphApproval,
  missionNodeKind,
  type MissionNodeKind,
  ownerNameOf,
  projectMissionPlanApprovals,
  readDependencyActivityIds,
} from './mission-activities.ts'

export type { MissionGraphApproval, MissionNodeKind }
export { missionFrameOf, readDependencyActivityIds }

/** All missions of a conversation: a frame for each, with its activities and what they wait for. */
export interface MissionGraph {
  readonly conversationId: string
  readonly title: string
  /** The frame to show first. */
  readonly focusFrameId?: string
  readonly frames: readonly MissionGraphFrame[]
  readonly nodes: readonly MissionGraphNode[]
  readonly edges: readonly MissionGraphEdge[]
  readonly approvals: readonly MissionGraphApproval[]
}

export interface MissionGraphFrame {
  readonly id: string
  readonly missionId: string
  /**
   * The same as `id`: a frame is named after the activity of its mission, and that activity is its
   * root node.
   */
  readonly rootNodeId: string
  readonly title: string
  readonly objective: string
  readonly status: ActivityStatus
  readonly nodeIds: readonly string[]
  readonly createdAt: number
  readonly updatedAt: number
  readonly endedAt?: number
  readonly cancellable: boolean
}

export interface MissionGraphNode {
  readonly id: string
  readonly frameId: string
  readonly parentId?: string
  /**
   * May name activities that have no node here. Edges are made only for those that do.
   */
  readonly dependencyIds: readonly string[]
  readonly kind: MissionNodeKind
  readonly activityKind: ActivityKind
  readonly title: string
  readonly objective: string
  readonly status: ActivityStatus
  readonly ownerName: string
  readonly ownerAvatar?: string
  readonly depth: number
  readonly createdAt: number
  readonly updatedAt: number
  readonly detail: ActivityDetail
  readonly approvalIds: readonly string[]
  readonly expandable: boolean
}

export interface MissionGraphEdge {
  readonly id: string
  readonly source: string
  readonly target: string
  readonly kind: 'dependency' | 'hierarchy'
}

/** The focus names a mission by its activity or by its producer's name; without one the newest is shown first. */
export function projectMissionGraph(snapshot: ConversationSnapshot, focus = ''): MissionGraph {
  const { activities } = snapshot
  const missions = listMissions(activities)
  const missionKeys = mapMissionKeys(missions)
  // The id of an existing activity wins over a mission key of the same spelling. What is neither
  // comes back unchanged, so whoever calls this must still check that the result has a frame or a
  // node.
  const resolve = (id: string) => (activities.has(id as ActivityId) ? id : (missionKeys.get(id) ?? id))
  const frameOf = new Map<string, ActivityId>()
  for (const activity of activities.values()) {
    const frameId = missionFrameOf(activity, activities, missionKeys)
    if (frameId) frameOf.set(activity.id, frameId)
  }
  const approvals = [
    ...projectInteractionApprovals(snapshot, resolve, frameOf),
    ...projectMissionPlanApprovals(snapshot),
  ]
  const approvalsOf = Map.groupBy(approvals, ({ activityId }) => activityId)
  // Parents and children made in the same moment are told apart by depth: of two nodes created at
  // 5, the one of depth 0 comes before the one of depth 1. The id settles what is left, so the
  // order doesn't hang on that of the snapshot.
  const nodes = [...activities.values()]
    .filter(({ id }) => frameOf.has(id))
    .map((activity) =>
      describeNode(snapshot, activity, frameOf.get(activity.id)!, resolve, approvalsOf.get(activity.id) ?? []),
    )
    .sort((a, b) => a.createdAt - b.createdAt || a.depth - b.depth || compareIds(a.id, b.id))
  const frames = missions.map((mission) =>
    describeFrame(
      mission,
      nodes.filter(({ frameId }) => frameId === mission.id),
    ),
  )
  // A focus that names no mission leaves the focus frame undefined instead of falling back to the
  // newest. One of blanks only counts as none.
  return withoutAbsent<MissionGraph>({
    conversationId: snapshot.id,
    title: snapshot.title,
    focusFrameId: focus.trim() ? missionKeys.get(focus.trim()) : missions.at(-1)?.id,
    frames,
    nodes,
    edges: listDependencyEdges(nodes),
    approvals,
  })
}

function projectInteractionApprovals(
  { approvals, runs, activities, participants }: ConversationSnapshot,
  resolve: (id: string) => string,
  frameOf: ReadonlyMap<string, ActivityId>,
): MissionGraphApproval[] {
  const found: MissionGraphApproval[] = []
  for (const { id, activityId, runId, status, prompt, requestedBy, updatedAt } of approvals.values()) {
    // An approval that names no activity itself belongs to the one that its run works for.
    const target = resolve(activityId ?? runs.get(runId)?.context.activityId ?? '') as ActivityId
    const frameId = frameOf.get(target)
    if (!frameId) continue
    found.push({
      id,
      kind: 'interaction',
      activityId: target,
      frameId,
      missionId: activityMissionId(activities.get(frameId)!),
      status,
      prompt,
      requestedByName: participants.get(requestedBy)?.displayName || requestedBy,
      updatedAt,
    })
  }
  return found
}

function describeNode(
  snapshot: ConversationSnapshot,
  activity: ConversationActivity,
  frameId: ActivityId,
  resolve: (id: string) => string,
  approvals: readonly MissionGraphApproval[],
): MissionGraphNode {
  const { id, kind, title, status, ownerParticipantId, updatedAt } = activity
  const detail = projectActivityDetail(snapshot, id)!
  // Kept apart from the texts that may stand in for it below: only an objective of the activity's
  // own makes the node expandable, not a borrowed summary.
  const objective = activityObjective(activity)
  const parentId = activityParentId(activity)
  const owner = ownerParticipantId && snapshot.participants.get(ownerParticipantId)
  return withoutAbsent<MissionGraphNode>({
    id,
    frameId,
    parentId: parentId ? resolve(parentId) : undefined,
    dependencyIds: readDependencyActivityIds(activity).map(resolve),
    kind: missionNodeKind(activity),
    activityKind: kind,
    title,
    objective: objective || detail.summary || detail.resultSummary,
    status,
    ownerName: ownerNameOf(activity, snapshot),
    ownerAvatar: owner ? owner.avatar : undefined,
    depth: depthBelow(frameId, activity, snapshot.activities),
    createdAt: activityCreatedAt(activity),
    updatedAt,
    detail,
    approvalIds: approvals.map((approval) => approval.id),
    expandable:
      detail.events.length + detail.runs.length + detail.artifacts.length > 0 || objective !== '' || isUnderWay(status),
  })
}

/** Whether something may still come of it that is worth a look. */
export function isUnderWay(status: ActivityStatus): boolean {
  return status === 'running' || status === 'waiting_approval' || status === 'partial'
}

/**
 * Not the opposite of isUnderWay: a partial activity is under way, and a status that neither of
 * the two lists is neither.
 */
export function isTerminalActivityStatus(status: ActivityStatus): boolean {
  return status === 'cancelled' || status === 'completed' || status === 'failed' || status === 'interrupted'
}

/**
 * Leaves out dependencies on the node itself and on what has no node, as such an edge would have
 * an end missing. If node c depends on a, a, c and x, and x has no node, the one edge left is
 * `dependency:a:c`.
 */
function listDependencyEdges(nodes: readonly MissionGraphNode[]): MissionGraphEdge[] {
  const ids = new Set(nodes.map(({ id }) => id))
  const edges = nodes.flatMap(({ id: target, dependencyIds }) =>
    dependencyIds
      .filter((source) => source !== target && ids.has(source))
      .map((source) => dependencyEdge(source, target)),
  )
  return uniqueEdges(edges)
}

export function dependencyEdge(source: string, target: string): MissionGraphEdge {
  return { id: `dependency:${source}:${target}`, source, target, kind: 'dependency' }
}

/**
 * Edges count as the same when their ids are equal, which is why an id is made of kind, source and
 * target. A repeated edge keeps the place of its first occurrence.
 */
export function uniqueEdges(edges: readonly MissionGraphEdge[]): MissionGraphEdge[] {
  return [...new Map(edges.map((edge) => [edge.id, edge])).values()]
}

function describeFrame(mission: ConversationActivity, nodes: readonly MissionGraphNode[]): MissionGraphFrame {
  const { id, title, status } = mission
  // Relies on the mission's own activity being among the nodes of its frame. Without it there is
  // no detail to read, and this throws.
  const detail = nodes.find((node) => node.id === id)!.detail
  // A frame is as recent as the latest of its nodes. With the mission updated at 40 and a node at
  // 55 this gives 55, which is also the end of the mission once its status is terminal.
  const updatedAt = Math.max(mission.updatedAt, ...nodes.map((node) => node.updatedAt))
  return withoutAbsent<MissionGraphFrame>({
    id,
    missionId: activityMissionId(mission),
    rootNodeId: id,
    title,
    objective: activityObjective(mission) || detail.summary || title,
    status,
    nodeIds: nodes.map((node) => node.id),
    createdAt: Math.min(activityCreatedAt(mission), ...nodes.map((node) => node.createdAt)),
    updatedAt,
    endedAt: isTerminalActivityStatus(status) ? updatedAt : undefined,
    cancellable: detail.cancellable,
  })
}
