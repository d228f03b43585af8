/*
 * Translates rows of the ledger and learned experiences into protocol messages, without changing
 * either. One experience can appear as a proposal, a graph node, a memory or an instinct; these
 * share the same claim details and evidence, looked up anew for each message. Ids that have no row
 * of their own are derived from the experience's id, so that messages can refer to each other.
 * Dreams and their schedule are translated here too, with missing times left unset.
 */
import type { MessageInitShape } from '@bufbuild/protobuf'
import {
  type AgentInstinctSchema,
  type AgentMemorySchema,
  DataClassification,
  DreamHealth,
  type DreamRecordSchema,
  type DreamScheduleSchema,
  DreamState,
  EvolutionProposalStatus,
  type EvolutionProposalSchema,
  EvolutionPublicationReadiness,
  ExperienceBranchState,
  type ExperienceClaimSchema,
  ExperienceClaimState,
  type ExperienceEvidenceSchema,
  ExperienceKind,
  ExperienceOrigin,
  ExperienceOutcome,
  ExperienceTerminal,
  InstinctLifecycle,
  LearningGraphNodeKind,
  type LearningGraphNodeSchema,
  LearningGraphNodeState,
} from '@quillstead/agent-protocol/evolution_services'
import { RunStatus } from '@quillstead/agent-protocol/runtime'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import type { DreamScheduleInspection } from '@quillstead/growth/dream-schedule'
import { DEFAULT_AGENT_ID } from '@quillstead/types/default-agent'
import type { ContentStore } from '../content/content-store.ts'
import type { Ledger } from '../ledger/ledger.ts'
import { SHOWN_RUNS } from '../ledger/shown-runs.ts'
import type { DreamRow } from '../ledger/tables/learning.ts'
import { sourcesOf } from './dream-store.ts'
import { isFact } from './experiences.ts'
import { type Experience, type LearningStore, memoryIdOf, relatedId } from './learning-store.ts'

/**
 * On whose behalf an instinct is told. The experience itself doesn't carry this, so the caller has
 * to supply it.
 */
export interface Actor {
  tenantId: string
  principalId: string
}

/** What the agent has learned and dreamt, as the protocol tells it. */
export function createEvolutionMessages(
  { store, run: findRun }: Ledger,
  contents: ContentStore,
  learning: LearningStore,
) {
  // The range starts just before the first record: a run with first_seq 41 whose last record is 57
  // gets the cursors 40 and 57, so reading after 40 yields all of it. A status without an entry in
  // ENDS, such as that of a run still going on, is told as interrupted.
  function evidenceOf(runId: string): MessageInitShape<typeof ExperienceEvidenceSchema> {
    const run = findRun(runId)!
    const { conversation, branch, first_seq } = run
    // Frames don't count for the end of the range. The run needs at least one other record: max
    // over none is null, which BigInt refuses.
    const last = 'SELECT max(seq) AS seq FROM record WHERE run = ? AND conversation = ? AND is_frame = 0'
    // The condition is appended to SHOWN_RUNS, so that text has to end where an AND can follow. ?2
    // is the second value, the run's id. A run that is no longer among the shown ones keeps its
    // place as evidence, but its branch is told as preserved.
    const isShown = store.first(`${SHOWN_RUNS} AND id = ?2`, conversation, runId) !== undefined
    return {
      conversationId: { value: conversation },
      runId: { value: runId },
      branchId: { value: branch },
      branchState: isShown ? ExperienceBranchState.ACTIVE : ExperienceBranchState.PRESERVED,
      cursorFrom: BigInt(first_seq - 1),
      cursorTo: BigInt(store.first<{ seq: number }>(last, runId, conversation)!.seq),
      recordCount: run.records,
      ...(ENDS[run.status] ?? ENDS[RunStatus.INTERRUPTED]!),
    }
  }

  // Shared by proposal and node, so both show the same words and evidence for an experience. Every
  // run of the evidence must still be in the ledger, as evidenceOf doesn't expect a missing one.
  function claimOf(experience: Experience): MessageInitShape<typeof ExperienceClaimSchema> {
    return {
      state: ExperienceClaimState.READY,
      origin: originOf(experience),
      ...experience.words,
      evidence: learning.evidence(experience).map(evidenceOf),
    }
  }

  // The same runs as in claimOf, in the same order, but just their ids in the wrapping that the
  // protocol wants.
  const runIdsOf = (experience: Experience) => learning.evidence(experience).map((value) => ({ value }))

  return {
    // Verified, passed and eligible are fixed, because a dream hands over nothing but findings
    // that stood its second model call. The evaluation's id is derived with the same arguments as
    // in instinct below; change both together, or they no longer name the same evaluation.
    proposal: (experience: Experience): MessageInitShape<typeof EvolutionProposalSchema> => ({
      proposalId: { value: experience.id },
      kind: experience.kind,
      status: EvolutionProposalStatus.VERIFIED,
      evaluation: { evaluationId: { value: relatedId(experience.id, 'evaluation') }, passed: true },
      claimDetail: claimOf(experience),
      proposedAt: timestampFromMs(experience.created_at),
      sourceRunIds: runIdsOf(experience),
      publicationReadiness: EvolutionPublicationReadiness.ELIGIBLE,
    }),

    // An instinct is known by its own id. Anything else is a version of a memory: memoryId names
    // the memory, and the experience's id names this version. Facts get no proposalId, since no
    // dream proposed them. The state is fixed to active and learned_at is taken for granted, so
    // this is meant for experiences that have been learned and are in force.
    node(experience: Experience): MessageInitShape<typeof LearningGraphNodeSchema> {
      const { id, kind, uses, successes, failures, last_used_at } = experience
      const isInstinct = kind === ExperienceKind.INSTINCT
      return {
        nodeId: id,
        kind: isInstinct ? LearningGraphNodeKind.INSTINCT : LearningGraphNodeKind.EXPERIENCE,
        state: LearningGraphNodeState.ACTIVE,
        payloadRef: contents.byId(experience.claim),
        proposalId: isFact(experience) ? undefined : { value: id },
        ...(isInstinct
          ? { instinctId: { value: id } }
          : { memoryId: { value: memoryIdOf(experience) }, memoryVersionId: { value: id } }),
        uses: BigInt(uses),
        successes: BigInt(successes),
        failures: BigInt(failures),
        lastUsedAt: last_used_at === null ? undefined : timestampFromMs(last_used_at),
        learnedAt: timestampFromMs(experience.learned_at!),
        claimDetail: claimOf(experience),
      }
    },

    // A fact goes by its own key, anything else by the experience's id. The confidence is in
    // hundredths of a percent, so 10,000 stands for 100%.
    memory: (experience: Experience): MessageInitShape<typeof AgentMemorySchema> => ({
      memoryId: { value: memoryIdOf(experience) },
      memoryKey: experience.fact_key ?? experience.id,
      kind: experience.kind,
      memoryVersionId: { value: experience.id },
      version: BigInt(experience.version),
      source: originOf(experience),
      contentRef: contents.byId(experience.claim),
      // The user has agreed to each of them.
      confidenceBps: 10_000,
      dataClassification: DataClassification.PERSONAL,
      sourceRunIds: runIdsOf(experience),
      createdAt: timestampFromMs(experience.created_at),
      updatedAt: timestampFromMs(experience.changed_at),
    }),

    // Evaluation, approval and promotion have no rows here; their ids follow from the experience's
    // id and a word for each. Any state other than active is told as disabled. The version number
    // serves as the revision.
    instinct: (experience: Experience, actor: Actor): MessageInitShape<typeof AgentInstinctSchema> => ({
      instinctId: { value: experience.id },
      tenantId: { value: actor.tenantId },
      targetAgentId: { value: DEFAULT_AGENT_ID },
      proposalId: { value: experience.id },
      evaluationId: { value: relatedId(experience.id, 'evaluation') },
      approvalInteractionId: { value: relatedId(experience.id, 'approval') },
      promotionId: { value: relatedId(experience.id, 'promotion') },
      payloadRef: contents.byId(experience.claim),
      evidenceRunIds: runIdsOf(experience),
      lifecycle:
        experience.state === LearningGraphNodeState.ACTIVE ? InstinctLifecycle.ENABLED : InstinctLifecycle.DISABLED,
      revision: BigInt(experience.version),
      createdBy: { value: actor.principalId },
      createdAt: timestampFromMs(experience.created_at),
      updatedAt: timestampFromMs(experience.changed_at),
    }),

    /** Pages refuse a dream whose health doesn't follow from its state and retries. */
    dream: (dream: DreamRow): MessageInitShape<typeof DreamRecordSchema> => ({
      dreamJobId: { value: dream.id },
      state: dream.state,
      health: healthOf(dream),
      retryCount: dream.retries,
      sourceRunIds: sourcesOf(dream).map((value) => ({ value })),
      proposalIds: learning.ofDream(dream.id).map((value) => ({ value })),
      createdAt: timestampFromMs(dream.created_at),
      completedAt: dream.completed_at === null ? undefined : timestampFromMs(dream.completed_at),
      nextActionAt: dream.next_action_at === null ? undefined : timestampFromMs(dream.next_action_at),
      manualRequestGeneration: dream.generation,
    }),
  }
}

/**
 * The schedule carries its times as text, which is parsed back into milliseconds here. What is
 * null there becomes undefined, which leaves the field unset; a time of 0 would read as 1970. The
 * counts are bigint already and pass through as they are.
 */
export function scheduleMessage(schedule: DreamScheduleInspection): MessageInitShape<typeof DreamScheduleSchema> {
  const time = (text: string | null) => (text === null ? undefined : timestampFromMs(Date.parse(text)))
  return {
    automaticQuotaConsumedAt: schedule.automaticQuotaConsumedAt.map((text) => timestampFromMs(Date.parse(text))),
    pendingSignalCount: schedule.pendingSignalCount,
    pendingSourceRunCount: schedule.pendingSourceRunCount,
    activeOrdinaryRun: schedule.activeOrdinaryRun,
    activeDreamJob: schedule.activeDreamJob === null ? undefined : { value: schedule.activeDreamJob },
    oldestPendingSignalAt: time(schedule.oldestPendingSignalAt),
    newestPendingSignalAt: time(schedule.newestPendingSignalAt),
    lastDreamJobCreatedAt: time(schedule.lastDreamJobCreatedAt),
  }
}

/**
 * The order of the checks matters: a failed dream needs attention however many retries it had.
 * After that, 2 retries mean recovering while the dream is pending or running, but healthy once it
 * is completed. A dream on its first try is healthy as well.
 */
function healthOf({ state, retries }: DreamRow): DreamHealth {
  if (state === DreamState.FAILED || state === DreamState.CANCELLED) return DreamHealth.NEEDS_ATTENTION
  return state !== DreamState.COMPLETED && retries > 0 ? DreamHealth.RECOVERING : DreamHealth.HEALTHY
}

/**
 * There are two origins here: whatever isn't a fact is taken to come from a dream.
 */
function originOf(experience: Experience): ExperienceOrigin {
  return isFact(experience) ? ExperienceOrigin.MANUAL : ExperienceOrigin.DREAM_EVIDENCE
}

/**
 * Keyed by plain numbers, so a lookup may find nothing. evidenceOf then falls back to the entry
 * for INTERRUPTED, which therefore has to stay.
 */
const ENDS: Readonly<Record<number, { terminal: ExperienceTerminal; outcome: ExperienceOutcome }>> = {
  [RunStatus.COMPLETED]: { terminal: ExperienceTerminal.COMPLETED, outcome: ExperienceOutcome.SUCCESS },
  [RunStatus.FAILED]: { terminal: ExperienceTerminal.FAILED, outcome: ExperienceOutcome.FAILURE },
  [RunStatus.CANCELLED]: { terminal: ExperienceTerminal.CANCELLED, outcome: ExperienceOutcome.CANCELLED },
  [RunStatus.INTERRUPTED]: { terminal: ExperienceTerminal.INTERRUPTED, outcome: ExperienceOutcome.INTERRUPTED },
}
