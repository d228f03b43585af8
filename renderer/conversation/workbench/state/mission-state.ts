import type { ConversationEntry } from '../../domain/entry.ts'
import type { ConversationSnapshot } from '../../domain/snapshot.ts'
import { oncePer } from '../../domain/stable-results.ts'
import {
  isTerminalActivityStatus,
  type MissionGraphApproval,
  projectMissionGraph,
} from '../../projections/mission-graph.ts'
import { type MissionGraphSummary, summarizeMissionGraph } from '../../projections/mission-summary.ts'

/** The newest plan that waits for the user. */
export const pendingMissionApproval = oncePer((conversation: ConversationSnapshot): MissionGraphApproval | undefined =>
  hasMission(conversation)
    ? projectMissionGraph(conversation)
        .approvals.filter(({ kind, status }) => kind === 'mission_plan' && status === 'pending')
        .reduce<MissionGraphApproval | undefined>(newer, undefined)
    : undefined,
)

/** The mission whose plan waits, else the last one that the conversation tells of, else the newest under way. */
export function currentMissionGraph(
  conversation: ConversationSnapshot,
  entries: readonly ConversationEntry[],
): MissionGraphSummary | undefined {
  if (!hasMission(conversation)) return undefined
  const rootId =
    pendingMissionApproval(conversation)?.frameId ??
    entries.findLast(({ activityId, activityKind }) => activityId && activityKind === 'mission')?.activityId ??
    [...conversation.activities.values()]
      .filter(({ kind, status }) => kind === 'mission' && !isTerminalActivityStatus(status))
      .reduce<Dated | undefined>(newer, undefined)?.id
  return rootId ? summarizeMissionGraph(conversation, rootId) : undefined
}

export function isMissionRunning(graph: MissionGraphSummary | undefined): boolean {
  return graph !== undefined && ['running', 'waiting', 'cancelling'].includes(graph.status)
}

interface Dated {
  readonly id: string
  readonly updatedAt: number
}

function newer<Item extends Dated>(one: Item | undefined, other: Item): Item {
  return one && one.updatedAt >= other.updatedAt ? one : other
}

/** Most conversations have none, and change many times a second. */
function hasMission({ activities }: ConversationSnapshot): boolean {
  for (const { kind } of activities.values()) if (kind === 'mission') return true
  return false
}
