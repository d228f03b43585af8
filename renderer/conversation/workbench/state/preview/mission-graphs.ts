import type { ActivityStatus } from '../../../domain/snapshot.ts'
import { dependencyEdge } from '../../../projections/mission-graph.ts'
import type { MissionGraphSummary, MissionSummaryNode } from '../../../projections/mission-summary.ts'

const OWNER = 'AI Assistant'

const NODES = [
  ['mission', 'mission', 0, 'Plan the new home page', OWNER],
  ['copy', 'delegation', 1, 'Write the copy', OWNER],
  ['data', 'delegation', 1, 'Collect current figures', OWNER],
  ['frontend', 'delegation', 2, 'Build the page', OWNER],
  ['validation', 'delegation', 3, 'Test on phones', 'QA'],
  ['delivery', 'delegation', 4, 'Hand over the result', OWNER],
] as const

const EDGES = [
  ['mission', 'copy'],
  ['mission', 'data'],
  ['copy', 'frontend'],
  ['data', 'frontend'],
  ['frontend', 'validation'],
  ['validation', 'delivery'],
] as const

/** A plan that waits for the user. */
export function buildMissionPreviewGraph(now = Date.now()): MissionGraphSummary {
  return graph(now, 'waiting_approval', (name) => (name === 'mission' ? 'completed' : 'pending'), {
    status: 'pending',
    requestedByName: OWNER,
    expiresAt: now + 272_000,
  })
}

/** The same plan after the user has agreed. */
export function buildMissionRunningPreviewGraph(now = Date.now()): MissionGraphSummary {
  const statuses: Partial<Record<string, ActivityStatus>> = {
    mission: 'completed',
    copy: 'completed',
    frontend: 'running',
    data: 'running',
  }
  return graph(now, 'running', (name) => statuses[name] ?? 'pending', { status: 'approved', requestedByName: '你' })
}

function graph(
  now: number,
  status: ActivityStatus,
  statusOf: (name: string) => ActivityStatus,
  approval: Pick<MissionGraphSummary['approvals'][number], 'status' | 'requestedByName' | 'expiresAt'>,
): MissionGraphSummary {
  return {
    rootId: 'preview-mission',
    missionId: 'preview-mission',
    startedAt: now - 240_000,
    title: 'A new home page',
    status,
    nodes: NODES.map(([name, kind, depth, title, ownerName]): MissionSummaryNode => {
      const own = statusOf(name)
      return {
        id: `preview-${name}`,
        kind,
        title,
        status: own,
        ownerName,
        summary: title,
        depth,
        progress: own === 'completed' ? 100 : own === 'running' ? 62 : 0,
        pendingApprovals: 0,
        runCount: own === 'pending' ? 0 : 1,
        updatedAt: now + depth,
      }
    }),
    edges: EDGES.map(([from, to]) => dependencyEdge(`preview-${from}`, `preview-${to}`)),
    approvals: [
      {
        id: 'preview-mission-plan-approval',
        prompt: 'Let the team start?',
        choices: ['once', 'deny'],
        updatedAt: now - 45_000,
        ...approval,
      },
    ],
  }
}
