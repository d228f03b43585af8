/*
 * Declares the plain shapes in which the learning views hold what the runtime reports, and the
 * table of protocol enums from which their words are drawn. The table serves twice: Word derives
 * the permitted texts from it at compile time, and wordIn looks up received values in it at run
 * time, so types and checks follow the same enums. Large counters and cursors are bigints, times
 * are texts, and null marks what is absent. The one function here decides from a proposal's own
 * members whether the user still has to act on it.
 */
import type { Dashed, WordOf } from '@quillstead/agent-protocol/enum-words'
import * as device from '@quillstead/agent-protocol/evolution_services'
import type { DreamHealth, DreamScheduleInspection, DreamState } from '@quillstead/growth/dream-schedule'

export { DEFAULT_AGENT_ID } from '@quillstead/types/default-agent'

/**
 * Each key is the name to pass to Word and wordIn. An enum added here becomes usable in both at
 * once; renaming a key breaks each place that names it.
 */
export const ENUMERATIONS = {
  dreamState: device.DreamState,
  dreamHealth: device.DreamHealth,
  nodeKind: device.LearningGraphNodeKind,
  nodeState: device.LearningGraphNodeState,
  claimState: device.ExperienceClaimState,
  claimOrigin: device.ExperienceOrigin,
  branchState: device.ExperienceBranchState,
  terminal: device.ExperienceTerminal,
  outcome: device.ExperienceOutcome,
  kind: device.ExperienceKind,
  proposalStatus: device.EvolutionProposalStatus,
  readiness: device.EvolutionPublicationReadiness,
  classification: device.DataClassification,
  lifecycle: device.InstinctLifecycle,
  studioArtifact: device.StudioArtifactKind,
  disposition: device.EvolutionDisposition,
} as const

export type Enumerations = typeof ENUMERATIONS
/** As "needs-attention". */
export type Word<Name extends keyof Enumerations> = Dashed<WordOf<Enumerations[Name]>>

/** Names something immutable that the runtime keeps. */
export interface EvolutionContentRef {
  contentId: string
  mediaType: string
  /**
   * A bigint, since contentRefIn admits counts up to 2 ** 64 - 1, beyond what a number holds
   * exactly.
   */
  byteLength: bigint
  /**
   * Exactly 32 bytes; contentRefIn refuses a digest of another length.
   */
  sha256: Uint8Array
}

/** One look back on finished runs. Times are ISO texts, here and below. */
export interface DreamRecord {
  dreamJobId: string
  state: DreamState
  health: DreamHealth
  retryCount: number
  sourceRunIds: string[]
  proposalIds: string[]
  createdAt: string
  completedAt: string | null
  nextActionAt: string | null
  /** Which request of the user's it answers; 0 for none. */
  manualRequestGeneration: number
}

/** A stretch of a conversation that speaks for a claim. */
export interface ExperienceEvidence {
  conversationId: string
  runId: string
  branchId: string | null
  branchState: Word<'branchState'>
  cursorFrom: bigint
  cursorTo: bigint
  recordCount: number
  terminal: Word<'terminal'>
  outcome: Word<'outcome'>
}

/** An experience in words. One that isn't "ready" has nothing but its state. */
export interface ExperienceClaim {
  state: Word<'claimState'>
  origin: Word<'claimOrigin'> | null
  claim: string
  outcome: string
  /**
   * Cards show the values alone, joined in this order; the keys don't appear there.
   */
  conditions: { key: string; value: string }[]
  evidence: ExperienceEvidence[]
}

export interface LearningGraphNode {
  nodeId: string
  kind: Word<'nodeKind'>
  state: Word<'nodeState'>
  payloadRef: EvolutionContentRef
  proposalId: string | null
  memoryId: string | null
  memoryVersionId: string | null
  skillId: string | null
  instinctId: string | null
  studioRevisionDraftId: string | null
  /**
   * These three become numbers on a card, which is exact only up to Number.MAX_SAFE_INTEGER.
   */
  uses: bigint
  successes: bigint
  failures: bigint
  lastUsedAt: string | null
  learnedAt: string
  /**
   * When null, learnedCard puts an unavailable claim in its place, so the card still has a state
   * to explain.
   */
  claimDetail: ExperienceClaim | null
}

export interface AgentMemory {
  memoryId: string
  memoryKey: string
  kind: Word<'kind'>
  memoryVersionId: string
  version: bigint
  source: Word<'claimOrigin'>
  contentRef: EvolutionContentRef
  confidenceBps: number
  dataClassification: Word<'classification'>
  sourceRunIds: string[]
  evidenceRecordIds: string[]
  createdAt: string
  updatedAt: string
  validUntil: string | null
}

/** What the agent does by itself under a condition. */
export interface AgentInstinct {
  instinctId: string
  tenantId: string
  targetAgentId: string
  proposalId: string
  evaluationId: string
  approvalInteractionId: string
  promotionId: string
  payloadRef: EvolutionContentRef
  /**
   * Stands in for a memory's source runs when a learned card has an instinct but no memory.
   */
  evidenceRunIds: string[]
  evidenceRecordIds: string[]
  lifecycle: Word<'lifecycle'>
  /**
   * A lifecycle receipt names the revision before and after the change.
   */
  revision: bigint
  createdBy: string
  createdAt: string
  updatedAt: string
}

export interface EvolutionProposal {
  proposalId: string
  kind: Word<'kind'>
  status: Word<'proposalStatus'>
  evaluation: { evaluationId: string; passed: boolean } | null
  /**
   * Once set, the proposal no longer waits for the user, even while its status is still
   * "verified".
   */
  approvalInteractionId: string | null
  claimDetail: ExperienceClaim
  proposedAt: string
  sourceRunIds: string[]
  /**
   * Only "eligible" lets a card offer adoption; the other words become the reason why it is
   * blocked.
   */
  publicationReadiness: Word<'readiness'>
}

export interface GrowthActivityBucket {
  windowStartedAt: string
  windowEndedAt: string
  successfulUses: number
}

export interface DreamCursor {
  createdAt: string
  dreamJobId: string
}

/** All that the agent has learned and dreamt, as of one moment. */
export interface AgentEvolutionInspection {
  agentId: string
  observedAt: string
  proposals: EvolutionProposal[]
  learningGraph: LearningGraphNode[]
  activeMemories: AgentMemory[]
  /** Newest first. */
  dreamRecords: DreamRecord[]
  dreamRecordsNextCursor: DreamCursor | null
  dreamSchedule: DreamScheduleInspection
  growthSummary: { published: bigint; successes: bigint }
  metrics: { verified: bigint }
  /** Fourteen days, or none. */
  growthActivity: GrowthActivityBucket[]
}

/** Whether a proposal waits for the user. */
export function isPendingDecisionProposal(proposal: EvolutionProposal): boolean {
  const { status, evaluation, approvalInteractionId } = proposal
  // All three must hold. A missing evaluation yields undefined, which isn't true, so an
  // unevaluated proposal doesn't wait. Readiness has no say: a blocked proposal may still be
  // pending.
  return status === 'verified' && evaluation?.passed === true && approvalInteractionId === null
}
