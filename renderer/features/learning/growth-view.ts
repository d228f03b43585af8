/*
 * Loads what the growth page shows and makes the next view from the current one. loadGrowthView
 * reads everything at the start; after that loadDreamStatus with applyDreamStatus brings in the
 * latest dream, loadMoreDreamHistory adds an older page, and two functions work in a requested
 * dream or a changed profile without asking the agent. Dream entries are merged from records and
 * manual requests. The schedule is derived from the time, its inspection, the records and the
 * profile, so a view keeps these inputs for the next derivation.
 */
import {
  deriveDreamSchedule,
  type DreamScheduleInspection,
  type DreamScheduleView,
} from '@quillstead/growth/dream-schedule'
import type { GrowthProfile, ManualDreamRequest } from '@quillstead/growth/growth-profile'
import { addRequest, type DreamEntry, mergeDreams, mergeEntries } from './dream-entries.ts'
import {
  type AgentEvolutionInspection,
  DEFAULT_AGENT_ID,
  type DreamCursor,
  type DreamRecord,
  isPendingDecisionProposal,
} from './evolution-records.ts'
import { type ExperienceCard, learnedCard, pendingCard } from './experience-cards.ts'
import type { GrowthPort } from './growth-port.ts'
import { currentWeekStart, daysAgo, DREAM_HISTORY_DAYS, DREAM_HISTORY_PAGE_SIZE } from './growth-times.ts'
import { type GrowthOperation, optional, required } from './load-steps.ts'

/** All that the growth page shows. It never changes: whatever happens makes another one. */
export interface GrowthView {
  readonly agentId: string
  /**
   * Also the time from which the schedule is derived. After a manual request it is the time of
   * that request.
   */
  readonly observedAt: string
  readonly metrics: { learnedThisWeek: number; pending: number; helpedTasks: number }
  readonly pendingExperiences: readonly ExperienceCard[]
  readonly masteredExperiences: readonly ExperienceCard[]
  /** Newest first. */
  readonly dreams: readonly DreamEntry[]
  /**
   * The records that the schedule was derived from, and not the whole history: a status load asks
   * for one dream and replaces them with that. The list to show is dreams.
   */
  readonly dreamRecordInspections: readonly DreamRecord[]
  readonly dreamSchedule: DreamScheduleView
  readonly dreamScheduleInspection: DreamScheduleInspection
  /**
   * Null when the profile couldn't be loaded; the rest of the view is there all the same.
   */
  readonly growthProfile: GrowthProfile | null
  /**
   * Fixed at the first load, so that later pages ask for the same period.
   */
  readonly dreamHistorySince: string
  /**
   * Null when there is nothing older to fetch.
   */
  readonly dreamHistoryNextCursor: DreamCursor | null
  readonly recentLearning: string
}

/** The part that changes while the agent dreams. */
export interface DreamStatus {
  readonly agentId: string
  readonly observedAt: string
  readonly dreams: readonly DreamEntry[]
  readonly dreamRecordInspections: readonly DreamRecord[]
  readonly scheduleInspection: DreamScheduleInspection
}

/** As many as can be asked for: without its memory an experience can't be stopped. */
const MOST_EXPERIENCES = 500

export async function loadGrowthView(port: GrowthPort): Promise<GrowthView> {
  // Taken once, for both the request and the view, so that the two hold exactly the same moment.
  const dreamHistorySince = daysAgo(DREAM_HISTORY_DAYS)
  const operation = 'growth-view.load'
  // Started before the group below because two of its members need it: one waits for the whole
  // inspection, the other just for the agent's id in it.
  const inspecting = required(operation, 'agent-evolution-inspection', () =>
    port.inspectAgentEvolution(DEFAULT_AGENT_ID, {
      proposalLimit: 100,
      memoryLimit: MOST_EXPERIENCES,
      graphLimit: MOST_EXPERIENCES,
      growthSince: currentWeekStart(),
      dreamLimit: DREAM_HISTORY_PAGE_SIZE,
      dreamSince: dreamHistorySince,
    }),
  )
  // Only the inspection can fail the load. The others fall back to an empty list or null, and the
  // instincts and the profile don't wait for it.
  const [inspection, instincts, growthProfile, requests] = await Promise.all([
    inspecting,
    optional(
      operation,
      'agent-instincts',
      () => port.listAgentInstincts({ includeDisabled: false, limit: MOST_EXPERIENCES }),
      [],
    ),
    optional(operation, 'growth-profile', () => port.loadGrowthProfile(DEFAULT_AGENT_ID), null),
    inspecting.then(({ agentId }) => loadRequests(port, operation, agentId)),
  ])
  const { agentId, observedAt, dreamRecords } = inspection
  // A missing profile passes; one of another agent must not end up in this view.
  if (growthProfile && growthProfile.target_agent_id !== agentId) {
    throw new Error('Growth Profile crossed its Agent boundary')
  }

  // This list is cut by the limit and filtered, so its length can differ from metrics.pending,
  // which is the inspection's own count.
  const proposals = inspection.proposals.filter(isPendingDecisionProposal)
  const nodes = inspection.learningGraph.filter(({ state }) => state === 'active')
  const memories = new Map(inspection.activeMemories.map((memory) => [memory.memoryVersionId, memory]))
  const instinctsById = new Map(instincts.map((instinct) => [instinct.instinctId, instinct]))
  // A node whose memory or instinct wasn't loaded still gets a card, with null in its place. The
  // order of the nodes is kept, and the first card's title becomes recentLearning.
  const masteredExperiences = nodes.map((node) =>
    learnedCard(
      node,
      memories.get(node.memoryVersionId ?? '') ?? null,
      instinctsById.get(node.instinctId ?? '') ?? null,
    ),
  )
  return {
    agentId,
    observedAt,
    metrics: {
      learnedThisWeek: Number(inspection.growthSummary.published),
      pending: Number(inspection.metrics.verified),
      helpedTasks: Number(inspection.growthSummary.successes),
    },
    pendingExperiences: proposals.map(pendingCard),
    masteredExperiences,
    dreams: mergeDreams(dreamRecords, requests, observedAt, inspection.dreamSchedule),
    dreamRecordInspections: dreamRecords,
    dreamSchedule: deriveDreamSchedule(observedAt, inspection.dreamSchedule, dreamRecords, growthProfile),
    dreamScheduleInspection: inspection.dreamSchedule,
    growthProfile,
    dreamHistorySince,
    dreamHistoryNextCursor: inspection.dreamRecordsNextCursor,
    recentLearning: masteredExperiences[0]?.title ?? '',
  }
}

export async function loadDreamStatus(port: GrowthPort, agentId: string): Promise<DreamStatus> {
  // The latest dream is enough, since applyDreamStatus merges it into the entries that the view
  // already has.
  const page = { dreamLimit: 1, dreamSince: daysAgo(DREAM_HISTORY_DAYS) }
  const { inspection, requests } = await inspectDreams(port, agentId, page)
  // The answer names its agent itself, so it is compared before its dreams are passed on under the
  // requested id.
  if (inspection.agentId !== agentId) throw new Error('Dream status returned a different Agent')
  const { observedAt, dreamRecords, dreamSchedule } = inspection
  return {
    agentId,
    observedAt,
    dreams: mergeDreams(dreamRecords, requests, observedAt, dreamSchedule),
    dreamRecordInspections: dreamRecords,
    scheduleInspection: dreamSchedule,
  }
}

export function applyDreamStatus(view: GrowthView, status: DreamStatus): GrowthView {
  if (status.agentId !== view.agentId) throw new Error('Dream status belongs to another Agent')
  const { observedAt, dreams, dreamRecordInspections, scheduleInspection } = status
  // The history cursor stays as it was, so polling doesn't disturb where the next older page
  // begins.
  return {
    ...view,
    observedAt,
    dreams: mergeEntries(view.dreams, dreams),
    dreamRecordInspections,
    dreamSchedule: deriveDreamSchedule(observedAt, scheduleInspection, dreamRecordInspections, view.growthProfile),
    dreamScheduleInspection: scheduleInspection,
  }
}

export async function loadMoreDreamHistory(port: GrowthPort, view: GrowthView): Promise<GrowthView> {
  const { agentId, dreamHistoryNextCursor: dreamCursor, dreamHistorySince: dreamSince } = view
  // With no cursor the same object comes back and no request is made.
  if (!dreamCursor) return view
  // The start comes from the view and isn't worked out again: a cursor goes with the period in
  // which it was given.
  const page = { dreamLimit: DREAM_HISTORY_PAGE_SIZE, dreamSince, dreamCursor }
  const { inspection, requests } = await inspectDreams(port, agentId, page)
  if (inspection.agentId !== agentId) throw new Error('Dream history returned a different Agent')
  const { observedAt, dreamRecords, dreamSchedule } = inspection
  // dreamRecordInspections is carried over untouched, for later derivations need the latest
  // records too.
  return {
    ...view,
    observedAt,
    dreams: mergeEntries(view.dreams, mergeDreams(dreamRecords, requests, observedAt, dreamSchedule)),
    // The latest dreams tell how it goes on, and not those of this page.
    dreamSchedule: deriveDreamSchedule(observedAt, dreamSchedule, view.dreamRecordInspections, view.growthProfile),
    dreamScheduleInspection: dreamSchedule,
    dreamHistoryNextCursor: inspection.dreamRecordsNextCursor,
  }
}

export function addManualDreamRequest(view: GrowthView, request: ManualDreamRequest): GrowthView {
  // The entry is placed with the last known schedule inspection; the derived schedule stays until
  // the next load or change of profile.
  return {
    ...view,
    observedAt: request.requestedAt,
    dreams: addRequest(view.dreams, request, view.dreamScheduleInspection),
  }
}

export function applyGrowthProfile(view: GrowthView, growthProfile: GrowthProfile): GrowthView {
  // Nothing was observed anew, so the time stays and only the profile differs in the derivation.
  const { observedAt, dreamScheduleInspection, dreamRecordInspections } = view
  const dreamSchedule = deriveDreamSchedule(observedAt, dreamScheduleInspection, dreamRecordInspections, growthProfile)
  return { ...view, growthProfile, dreamSchedule }
}

/** No more than the dreams. */
async function inspectDreams(
  port: GrowthPort,
  agentId: string,
  page: { dreamLimit: number; dreamSince: string; dreamCursor?: DreamCursor },
): Promise<{ inspection: AgentEvolutionInspection; requests: ManualDreamRequest[] }> {
  // Older pages are logged under this name as well, as both loads come through here.
  const operation = 'dream-status.load'
  const limits = { proposalLimit: 1, memoryLimit: 1, graphLimit: 1, growthSince: currentWeekStart() }
  // The id is known beforehand, so neither request has to wait for the other, unlike in
  // loadGrowthView.
  const [inspection, requests] = await Promise.all([
    required(operation, 'agent-evolution-inspection', () =>
      port.inspectAgentEvolution(agentId, { ...limits, ...page }),
    ),
    loadRequests(port, operation, agentId),
  ])
  return { inspection, requests }
}

/**
 * A failure gives an empty list after a warning, so dreams are then shown from their records
 * alone.
 */
function loadRequests(port: GrowthPort, operation: GrowthOperation, agentId: string): Promise<ManualDreamRequest[]> {
  return optional(operation, 'manual-dream-requests', () => port.listManualDreamRequests(agentId, 100), [])
}
