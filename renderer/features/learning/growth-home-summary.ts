/*
 * Turns one inspection of the default agent into the figures and the short text shown where a new
 * conversation starts. loadGrowthHomeSummary fetches the inspection and passes its daily buckets
 * to summarizeGrowthActivity, which checks them and splits them into two halves of seven days.
 * Without buckets, this week's count falls back to the inspection's own total and the trend is
 * marked as unavailable. A failed request or malformed buckets reject the load, so a caller that
 * wants zeros then has to take them from createEmptyGrowthHomeSummary.
 */
import { DEFAULT_AGENT_ID, type GrowthActivityBucket } from './evolution-records.ts'
import type { GrowthPort } from './growth-port.ts'
import { currentWeekStart, daysAgo, DREAM_HISTORY_DAYS, timeOf } from './growth-times.ts'
import { required } from './load-steps.ts'

/** What the start of a new conversation tells about the agent's growth. */
export interface GrowthHomeSummary {
  learnedThisWeek: number
  pending: number
  helpedTasks: number
  helpedPrevious7Days: number
  /** The last seven days. */
  helpedTrend: GrowthActivityBucket[]
  /**
   * False means that no daily buckets came, so a zero in helpedPrevious7Days is then unknown
   * rather than counted.
   */
  helpedTrendAvailable: boolean
  recentDreamFindings: number
  recentDreamTasks: number
  recentDreamAt: string | null
  recentLearning: string
}

/** Where the growth page opens. */
export type GrowthDestination = 'overview' | 'dreams' | 'pending'

/**
 * Has to stay even, as the buckets are cut at DAYS / 2.
 */
const DAYS = 14
const DAY_MS = 24 * 60 * 60 * 1000

/** Before anything is known, and when it can't be had. */
export function createEmptyGrowthHomeSummary(): GrowthHomeSummary {
  return {
    learnedThisWeek: 0,
    pending: 0,
    helpedTasks: 0,
    helpedPrevious7Days: 0,
    helpedTrend: [],
    helpedTrendAvailable: false,
    recentDreamFindings: 0,
    recentDreamTasks: 0,
    recentDreamAt: null,
    recentLearning: '',
  }
}

/** Whether the agent has helped of late, found something, or wants to know something. Nobody needs to read of zeros. */
export function hasGrown(summary: GrowthHomeSummary): boolean {
  // What was learned is left out on purpose of the sum: learnedThisWeek 1 with zeros in these four
  // gives false.
  const { pending, helpedTasks, helpedPrevious7Days, recentDreamFindings } = summary
  return pending + helpedTasks + helpedPrevious7Days + recentDreamFindings > 0
}

export async function loadGrowthHomeSummary(
  port: Pick<GrowthPort, 'inspectAgentEvolution'>,
): Promise<GrowthHomeSummary> {
  // One proposal, memory and dream are enough, since only totals and the first dream are read. The
  // graph needs more, because the first active node has to be found in it.
  const inspection = await required('growth-home.load', 'agent-evolution-inspection', () =>
    port.inspectAgentEvolution(DEFAULT_AGENT_ID, {
      proposalLimit: 1,
      memoryLimit: 1,
      graphLimit: 100,
      growthSince: currentWeekStart(),
      dreamLimit: 1,
      dreamSince: daysAgo(DREAM_HISTORY_DAYS),
    }),
  )
  // Only the first active node counts: if its claim isn't ready, recentLearning stays empty even
  // when a later node has one.
  const claim = inspection.learningGraph.find(({ state }) => state === 'active')?.claimDetail
  const [dream] = inspection.dreamRecords
  const activity = summarizeGrowthActivity(inspection.growthActivity)
  return {
    learnedThisWeek: Number(inspection.growthSummary.published),
    pending: Number(inspection.metrics.verified),
    helpedTasks: activity?.current ?? Number(inspection.growthSummary.successes),
    helpedPrevious7Days: activity?.previous ?? 0,
    helpedTrend: activity?.trend ?? [],
    helpedTrendAvailable: activity !== null,
    recentDreamFindings: dream?.proposalIds.length ?? 0,
    recentDreamTasks: dream?.sourceRunIds.length ?? 0,
    recentDreamAt: dream?.createdAt ?? null,
    recentLearning: claim?.state === 'ready' ? claim.claim : '',
  }
}

/** This week beside the last one. */
export function summarizeGrowthActivity(
  buckets: readonly GrowthActivityBucket[],
): { previous: number; current: number; trend: GrowthActivityBucket[] } | null {
  // Null keeps "no data" apart from fourteen days of zeros, which give real sums of 0.
  if (buckets.length === 0) return null
  if (buckets.length !== DAYS) throw new Error('Growth activity must contain 14 rolling days')
  buckets.forEach(({ windowStartedAt, windowEndedAt }, index) => {
    const start = timeOf(windowStartedAt, 'Growth activity windowStartedAt')
    const end = timeOf(windowEndedAt, 'Growth activity windowEndedAt')
    if (end - start !== DAY_MS) throw new Error('Growth activity bucket must span 24 hours')
    const before = buckets[index - 1]
    // Times are compared as instants, so two spellings of the same moment match. The first bucket
    // has none before it and is checked for its length alone.
    if (before && timeOf(before.windowEndedAt, 'Growth activity previous windowEndedAt') !== start) {
      throw new Error('Growth activity buckets must be contiguous')
    }
  })
  const sum = (days: readonly GrowthActivityBucket[]) => days.reduce((total, day) => total + day.successfulUses, 0)
  // Contiguous buckets run from old to new, so the second half is the current week. Seven days of
  // 1 followed by seven of 2 give previous 7 and current 14.
  const trend = buckets.slice(DAYS / 2)
  return { previous: sum(buckets.slice(0, DAYS / 2)), current: sum(trend), trend }
}
