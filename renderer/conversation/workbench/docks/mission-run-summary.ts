/*
 * Reduces a mission's nodes and the conversation's entries to two numbers. Entries are gone
 * through twice: first to learn which runs touch a node, then to measure time over those runs as
 * well.
 */
import type { ConversationEntry } from '../../domain/entry.ts'
import type { MissionGraphSummary } from '../../projections/mission-summary.ts'

/** How many are at work on a mission, and for how long it has been told of. Questions to the user don't count. */
export function summarizeMissionRun(
  entries: readonly ConversationEntry[],
  { nodes }: Pick<MissionGraphSummary, 'nodes'>,
): { runningMembers: number; elapsedSeconds: number } {
  const running = nodes.filter(({ status }) => status === 'running')
  const parts = new Set(nodes.map(({ id }) => id))
  const isPart = ({ activityId }: ConversationEntry) => activityId !== undefined && parts.has(activityId)
  // An entry without an activity still counts if its run appears here, even when it comes before
  // the entry that ties the run to the mission.
  const runs = new Set(entries.filter(isPart).flatMap(({ runId }) => runId ?? []))

  // With no matching entry, end stays below start and the time is 0.
  let [start, end] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY]
  for (const entry of entries) {
    const isOfMission = isPart(entry) || (entry.runId !== undefined && runs.has(entry.runId))
    if (!isOfMission || (entry.kind === 'approval' && entry.participantKind !== 'system')) continue
    start = Math.min(start, entry.occurredAt)
    end = Math.max(end, entry.updatedAt)
  }
  return {
    runningMembers: new Set(running.map(({ id, ownerName }) => ownerName || id)).size,
    elapsedSeconds: end > start ? Math.round((end - start) / 1000) : 0,
  }
}
