/*
 * Condenses one activity and its descendants into a small record, and builds a mission graph back
 * from such a record. On the way there, the members are gathered by following parent links from
 * the root, and nodes, edges and approvals are limited to them. On the way back, hierarchy edges
 * become parent ids, dependency edges stay edges, and what the record doesn't hold is filled in
 * with derived or empty values. Both ways use the edge and status helpers of the mission graph, so
 * edge ids agree between them.
 */
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import type { ActivityId } from '../domain/identifiers.ts'
import type {
  ActivityKind,
  ActivityStatus,
  ApprovalStatus,
  ConversationActivity,
  ConversationSnapshot,
} from '../domain/snapshot.ts'
import { compareIds } from '../domain/timeline-merge.ts'
import { type ActivityDetail, projectActivityDetail } from './activity-detail.ts'
import {
  activityCreatedAt,
  activityMissionId,
  activityParentId,
  depthBelow,
  type MissionNodeKind,
  ownerNameOf,
  readDependencyActivityIds,
} from './mission-activities.ts'
import {
  dependencyEdge,
  isTerminalActivityStatus,
  isUnderWay,
  type MissionGraph,
  type MissionGraphEdge,
  type MissionGraphNode,
  uniqueEdges,
} from './mission-graph.ts'

/** One activity with all below it, in few words. */
export interface MissionGraphSummary {
  readonly rootId: string
  readonly missionId: string
  readonly startedAt: number
  readonly title: string
  readonly status: ActivityStatus
  readonly nodes: readonly MissionSummaryNode[]
  /**
   * Holds both kinds. The hierarchy edges are the only trace of who is whose parent, since the
   * nodes here don't name theirs.
   */
  readonly edges: readonly MissionGraphEdge[]
  readonly approvals: readonly MissionSummaryApproval[]
}

export interface MissionSummaryNode {
  readonly id: string
  readonly kind: ActivityKind
  readonly title: string
  readonly status: ActivityStatus
  readonly ownerName: string
  /** Of a text that is shown in place of the name. */
  readonly ownerNameKey?: string
  readonly summary: string
  /**
   * Counted from the root of the summary, not from the mission that the root may be part of.
   */
  readonly depth: number
  readonly progress: number
  readonly pendingApprovals: number
  readonly runCount: number
  readonly updatedAt: number
}

export interface MissionSummaryApproval {
  readonly id: string
  readonly status: ApprovalStatus
  readonly prompt: string
  readonly choices: readonly string[]
  readonly requestedByName: string
  readonly expiresAt?: number
  readonly updatedAt: number
}

export function summarizeMissionGraph(snapshot: ConversationSnapshot, rootId: string): MissionGraphSummary | undefined {
  // The root has to be given by its activity id. Unlike the focus of projectMissionGraph, a name
  // that stands for a mission isn't looked up.
  const root = snapshot.activities.get(rootId as ActivityId)
  if (!root) return undefined
  const members = listDescendants(root, snapshot)
  return {
    rootId: root.id,
    missionId: activityMissionId(root),
    startedAt: activityCreatedAt(root),
    title: root.title,
    status: root.status,
    nodes: members
      .map((activity) => summarizeNode(activity, rootId, snapshot))
      .sort((a, b) => a.depth - b.depth || a.updatedAt - b.updatedAt || compareIds(a.id, b.id)),
    edges: listEdges(members),
    approvals: listApprovals(members, snapshot),
  }
}

/** Makes a graph of a single mission, for where the conversation itself isn't at hand. */
export function missionGraphFromSummary(summary: MissionGraphSummary, conversationId = 'preview'): MissionGraph {
  const { rootId, missionId, title, status, startedAt, nodes, approvals } = summary
  // The hierarchy isn't lost: nodeFromSummary reads it from the whole summary and turns it into
  // parent ids.
  const edges = summary.edges.filter(({ kind }) => kind === 'dependency')
  // The start is among the values so that a summary without nodes still gives a proper time; the
  // maximum of nothing would be -Infinity.
  const updatedAt = Math.max(startedAt, ...nodes.map((node) => node.updatedAt))
  const isEnded = isTerminalActivityStatus(status)
  return {
    conversationId,
    title,
    focusFrameId: rootId,
    frames: [
      withoutAbsent({
        id: rootId,
        missionId,
        rootNodeId: rootId,
        title,
        objective: title,
        status,
        nodeIds: nodes.map(({ id }) => id),
        createdAt: startedAt,
        updatedAt,
        endedAt: isEnded ? updatedAt : undefined,
        cancellable: !isEnded,
      }),
    ],
    nodes: nodes.map((node) => nodeFromSummary(node, summary)),
    edges,
    approvals: approvals.map(({ id, status: answer, prompt, requestedByName, updatedAt: askedAt }) => ({
      id,
      kind: 'mission_plan',
      activityId: rootId as ActivityId,
      frameId: rootId as ActivityId,
      missionId,
      status: answer,
      prompt,
      requestedByName,
      updatedAt: askedAt,
    })),
  }
}

/** The root and whatever lies below it, in the order of the snapshot. */
function listDescendants(root: ConversationActivity, { activities }: ConversationSnapshot): ConversationActivity[] {
  // Grouping once by parent spares a search through all activities for every member.
  const children = Map.groupBy(activities.values(), activityParentId)
  // An id enters the set only once, so the walk ends even if parents form a circle.
  const scope = new Set<string>([root.id])
  // A set also visits what is added on the way.
  for (const parent of scope) for (const { id } of children.get(parent) ?? []) scope.add(id)
  return [...activities.values()].filter(({ id }) => scope.has(id))
}

function summarizeNode(
  activity: ConversationActivity,
  rootId: string,
  snapshot: ConversationSnapshot,
): MissionSummaryNode {
  const { id, kind, title, status, updatedAt } = activity
  const detail = projectActivityDetail(snapshot, id)!
  // An empty name brings in the key of a text instead, so a node has either a name or a key.
  const ownerName = ownerNameOf(activity, snapshot)
  return withoutAbsent<MissionSummaryNode>({
    id,
    kind,
    title,
    status,
    ownerName,
    ownerNameKey: ownerName ? undefined : 'desktop.vnext.conversation.unassigned',
    summary: detail.summary || detail.resultSummary,
    depth: depthBelow(rootId, activity, snapshot.activities),
    progress: detail.progress,
    pendingApprovals: detail.pendingApprovals,
    runCount: detail.totalRuns,
    updatedAt,
  })
}

function listEdges(members: readonly ConversationActivity[]): MissionGraphEdge[] {
  // The parent of the root is normally no member, so the root gets no hierarchy edge. A member b
  // that lies below a and also depends on it gets two edges, `hierarchy:a:b` and `dependency:a:b`,
  // since the kind is part of the id.
  const ids = new Set<string>(members.map(({ id }) => id))
  return uniqueEdges(
    members.flatMap((activity): MissionGraphEdge[] => {
      const { id: target } = activity
      const source = activityParentId(activity)
      const dependencies = readDependencyActivityIds(activity).filter((id) => id !== target && ids.has(id))
      return [
        ...(ids.has(source)
          ? [{ id: `hierarchy:${source}:${target}`, source, target, kind: 'hierarchy' as const }]
          : []),
        ...dependencies.map((id) => dependencyEdge(id, target)),
      ]
    }),
  )
}

/** What waits for the user comes first, then the newest. */
function listApprovals(
  members: readonly ConversationActivity[],
  { approvals, runs, participants }: ConversationSnapshot,
): MissionSummaryApproval[] {
  const ids = new Set(members.map(({ id }) => id))
  // An approval that names no activity is judged by that of its run, and one for which neither is
  // known is left out.
  const isMember = (id: ActivityId | undefined) => id !== undefined && ids.has(id)
  // The first comparison gives -1 if only `a` is pending, 1 if only `b` is, and 0 otherwise, when
  // the later update decides. Pending ones of 10 and 20 and a settled one of 50 come out as 20,
  // 10, 50.
  return [...approvals.values()]
    .filter(({ activityId, runId }) => isMember(activityId ?? runs.get(runId)?.context.activityId))
    .sort((a, b) => Number(b.status === 'pending') - Number(a.status === 'pending') || b.updatedAt - a.updatedAt)
    .map(({ id, status, prompt, choices, requestedBy, expiresAt, updatedAt }) =>
      withoutAbsent<MissionSummaryApproval>({
        id,
        status,
        prompt,
        choices,
        requestedByName: participants.get(requestedBy)?.displayName || requestedBy,
        expiresAt: expiresAt || undefined,
        updatedAt,
      }),
    )
}

/**
 * Creation times are made up, because a summary knows only the start of its root: depth is added
 * to it, so with a start of 1000 a node of depth 2 gets 1002 and sorts behind its ancestors.
 * Approvals go to the root, as the summary doesn't say which activity asked. The detail has no
 * runs or events to show, so whether the node can be expanded is judged by the summary text, the
 * counts and the status.
 */
function nodeFromSummary(node: MissionSummaryNode, summary: MissionGraphSummary): MissionGraphNode {
  const { id, kind, title, status, depth, updatedAt, runCount, pendingApprovals } = node
  const { rootId, startedAt, edges, approvals } = summary
  const sources = (edgeKind: MissionGraphEdge['kind']) =>
    edges.filter((edge) => edge.kind === edgeKind && edge.target === id).map(({ source }) => source)
  return withoutAbsent<MissionGraphNode>({
    id,
    frameId: rootId,
    parentId: sources('hierarchy').at(-1),
    dependencyIds: sources('dependency'),
    kind: id === rootId || depth === 0 ? 'root' : summaryNodeKind(kind),
    activityKind: kind,
    title,
    objective: node.summary || title,
    status,
    ownerName: node.ownerName,
    depth,
    createdAt: startedAt + depth,
    updatedAt,
    detail: detailFromSummary(node),
    approvalIds: id === rootId ? approvals.map((approval) => approval.id) : [],
    expandable: node.summary !== '' || runCount > 0 || pendingApprovals > 0 || isUnderWay(status),
  })
}

/**
 * The order of the tests decides when several match: a kind such as `approval_verifier` gives a
 * verifier. Lower case comes first because the tests heed case, and whatever matches none is a
 * worker.
 */
function summaryNodeKind(kind: string): MissionNodeKind {
  const name = kind.toLowerCase()
  if (name.includes('verif')) return 'verifier'
  if (name.includes('approval')) return 'approval'
  return /summary|synth|delivery/.test(name) ? 'synthesis' : 'worker'
}

/**
 * Run counts are estimates from the status, for only the total is known. With 3 runs, a running
 * activity has 0 completed and 0 failed, a completed one 3 and 0, and a failed one 3 and 3.
 */
function detailFromSummary(node: MissionSummaryNode): ActivityDetail {
  const { id, kind, title, status, updatedAt, progress, pendingApprovals, summary, runCount } = node
  const isEnded = isTerminalActivityStatus(status)
  return {
    id: id as ActivityId,
    kind,
    title,
    status,
    updatedAt,
    stage: '',
    progress,
    completedRuns: isEnded ? runCount : 0,
    totalRuns: runCount,
    failedRuns: status === 'failed' ? runCount : 0,
    pendingApprovals,
    summary,
    resultSummary: '',
    resultData: [],
    cancellable: !isEnded,
    runs: [],
    artifacts: [],
    timelineEntries: [],
    events: [],
  }
}
