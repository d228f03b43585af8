/*
 * Turns untyped replies of the device into the records the renderer works with, and refuses those
 * that contradict themselves. A decoder has requireMembers vouch for an object, then reads it
 * member by member through the scalar helpers, with a label that names the member in the error.
 * decodeInspection is the way in for a whole inspection and passes its lists to the decoders of
 * single items. Dreams, graph nodes and evidence are checked once more after decoding, because
 * values that are valid alone may not fit together. No state is shared between calls.
 */
import type * as device from '@quillstead/agent-protocol/evolution_services'
import type { DreamScheduleInspection } from '@quillstead/growth/dream-schedule'
import type {
  AgentEvolutionInspection,
  AgentInstinct,
  AgentMemory,
  DreamRecord,
  EvolutionProposal,
  ExperienceClaim,
  ExperienceEvidence,
  GrowthActivityBucket,
  LearningGraphNode,
} from './evolution-records.ts'
import {
  contentRefIn,
  countIn,
  filledTextIn,
  flagIn,
  identifierIn,
  identifiersIn,
  largeCountIn,
  listOf,
  orNull,
  requireMembers,
  refuse,
  textIn,
  timeIn,
  wordIn,
} from './evolution-scalars.ts'

export function decodeInspection(value: unknown): AgentEvolutionInspection {
  // The type argument is gone at run time and proves nothing about the members, which is why each
  // one that is kept goes through a helper below.
  const inspection = requireMembers<device.AgentEvolutionInspection>(value, 'inspection')
  const summary = requireMembers<device.GrowthSummary>(inspection.growthSummary, 'growthSummary')
  return {
    agentId: identifierIn(inspection.agentId, 'agentId'),
    observedAt: timeIn(inspection.observedAt, 'observedAt'),
    proposals: listOf(inspection.proposals, 'proposals', decodeProposal),
    learningGraph: listOf(inspection.learningGraph, 'learningGraph', decodeLearningGraphNode),
    activeMemories: listOf(inspection.activeMemories, 'activeMemories', decodeMemory),
    dreamRecords: listOf(inspection.dreamRecords, 'dreamRecords', decodeDreamRecord),
    dreamRecordsNextCursor: orNull(inspection.dreamRecordsNextCursor, (cursor) => {
      // Time and job id together mark the place in the list. The result has the shape that
      // inspectAgentEvolution takes as dreamCursor, so it can be handed back to read on.
      const { createdAt, dreamJobId } = requireMembers<device.DreamCursor>(cursor, 'dreamRecordsNextCursor')
      return {
        createdAt: timeIn(createdAt, 'dreamCursor.createdAt'),
        dreamJobId: identifierIn(dreamJobId, 'dreamCursor.dreamJobId'),
      }
    }),
    dreamSchedule: decodeSchedule(inspection.dreamSchedule),
    growthSummary: {
      published: largeCountIn(summary.published, 'growthSummary.published'),
      successes: largeCountIn(summary.successes, 'growthSummary.successes'),
    },
    metrics: {
      verified: largeCountIn(
        requireMembers<device.EvolutionMetrics>(inspection.metrics, 'metrics').verified,
        'metrics.verified',
      ),
    },
    growthActivity: listOf(inspection.growthActivity, 'growthActivity', decodeActivity),
  }
}

export function decodeDreamRecord(value: unknown): DreamRecord {
  const dream = requireMembers<device.DreamRecord>(value, 'Dream record')
  // Decoded in full before the checks below, because they compare words and nulls rather than the
  // device's numbers and absent members.
  const record: DreamRecord = {
    dreamJobId: identifierIn(dream.dreamJobId, 'dream.dreamJobId'),
    state: wordIn('dreamState', dream.state, 'Dream record state'),
    health: wordIn('dreamHealth', dream.health, 'Dream record health'),
    retryCount: countIn(dream.retryCount, 'dream.retryCount'),
    sourceRunIds: identifiersIn(dream.sourceRunIds, 'dream.sourceRunIds'),
    proposalIds: identifiersIn(dream.proposalIds, 'dream.proposalIds'),
    createdAt: timeIn(dream.createdAt, 'dream.createdAt'),
    completedAt: orNull(dream.completedAt, (time) => timeIn(time, 'dream.completedAt')),
    nextActionAt: orNull(dream.nextActionAt, (time) => timeIn(time, 'dream.nextActionAt')),
    manualRequestGeneration: countIn(dream.manualRequestGeneration, 'dream.manualRequestGeneration'),
  }
  const { state, retryCount, completedAt, nextActionAt } = record
  // Comparing two booleans with !== catches both directions: a completed dream without a time, and
  // a time on a dream that isn't completed. A failed dream must therefore have no completedAt.
  if ((state === 'completed') !== (completedAt !== null)) refuse('Dream record completion state is inconsistent')
  // Only a pending dream has a next action, and it must have one. A dream already under way with a
  // nextActionAt is refused.
  if ((state === 'pending') !== (nextActionAt !== null)) refuse('Dream record next action state is inconsistent')
  // Health is worked out again from state and retries instead of being taken as given. A pending
  // dream with 2 retries must say 'recovering', and with none 'healthy'.
  if (record.health !== healthOf(state, retryCount)) refuse('Dream record health is inconsistent')
  return record
}

export function decodeLearningGraphNode(value: unknown): LearningGraphNode {
  const node = requireMembers<device.LearningGraphNode>(value, 'Learning Graph node')
  // An absent id becomes null, which isConsistent relies on when it counts them. An id that is
  // there must still decode, under a label such as node.skillId.
  const idOrNull = (name: keyof typeof node) => orNull(node[name], (id) => identifierIn(id, `node.${name}`))
  // An undefined claimDetail stays null here, meaning the node came without one. Proposals differ:
  // there decodeClaim turns the absence into a claim whose content is unavailable.
  const decoded: LearningGraphNode = {
    nodeId: filledTextIn(node.nodeId, 'node.nodeId'),
    kind: wordIn('nodeKind', node.kind, 'Learning Graph node kind'),
    state: wordIn('nodeState', node.state, 'Learning Graph node state'),
    payloadRef: contentRefIn(node.payloadRef, 'node.payloadRef'),
    proposalId: idOrNull('proposalId'),
    memoryId: idOrNull('memoryId'),
    memoryVersionId: idOrNull('memoryVersionId'),
    skillId: idOrNull('skillId'),
    instinctId: idOrNull('instinctId'),
    studioRevisionDraftId: idOrNull('studioRevisionDraftId'),
    uses: largeCountIn(node.uses, 'node.uses'),
    successes: largeCountIn(node.successes, 'node.successes'),
    failures: largeCountIn(node.failures, 'node.failures'),
    lastUsedAt: orNull(node.lastUsedAt, (time) => timeIn(time, 'node.lastUsedAt')),
    learnedAt: timeIn(node.learnedAt, 'node.learnedAt'),
    claimDetail: node.claimDetail === undefined ? null : decodeClaim(node.claimDetail),
  }
  return isConsistent(decoded) ? decoded : refuse('Learning Graph node is internally inconsistent')
}

export function decodeClaim(value: unknown): ExperienceClaim {
  // Absence is an ordinary state and not an error, so a proposal without its claim can still be
  // decoded.
  if (value === undefined || value === null) return unavailableClaim('content-unavailable')
  const claim = requireMembers<device.ExperienceClaim>(value, 'Experience Claim detail')
  const state = wordIn('claimState', claim.state, 'Experience Claim detail state')
  // The other members are neither decoded nor passed on unless the state is 'ready'. Text that
  // came along with another state is dropped, and malformed evidence in it can't make the decoding
  // fail.
  if (state !== 'ready') return unavailableClaim(state)
  return {
    state,
    origin: wordIn('claimOrigin', claim.origin, 'Experience Claim origin'),
    claim: textIn(claim.claim, 'Experience Claim'),
    outcome: textIn(claim.outcome, 'Experience Claim outcome'),
    conditions: listOf(claim.conditions, 'Experience Claim conditions', (item) => {
      const condition = requireMembers<device.ExperienceCondition>(item, 'Experience Claim condition')
      return {
        key: textIn(condition.key, 'Experience Claim condition'),
        value: textIn(condition.value, 'Experience Claim condition'),
      }
    }),
    evidence: listOf(claim.evidence, 'Experience evidence', decodeEvidence),
  }
}

/**
 * Texts and lists are empty rather than null, so a reader can loop over them without a check; the
 * state has to be consulted to tell this from a claim that is really blank.
 */
export function unavailableClaim(state: ExperienceClaim['state']): ExperienceClaim {
  return { state, origin: null, claim: '', outcome: '', conditions: [], evidence: [] }
}

export function decodeInstinct(value: unknown): AgentInstinct {
  const instinct = requireMembers<device.AgentInstinct>(value, 'Instinct')
  // One name picks the member and forms the label, so the two can't disagree, and keyof rejects a
  // misspelt one at compile time.
  const id = (name: keyof typeof instinct) => identifierIn(instinct[name], `instinct.${name}`)
  // The revision stays a bigint. setAgentInstinctLifecycle sends it back as the expected revision
  // and adds 1n to it for the receipt.
  return {
    instinctId: id('instinctId'),
    tenantId: id('tenantId'),
    targetAgentId: id('targetAgentId'),
    proposalId: id('proposalId'),
    evaluationId: id('evaluationId'),
    approvalInteractionId: id('approvalInteractionId'),
    promotionId: id('promotionId'),
    payloadRef: contentRefIn(instinct.payloadRef, 'instinct.payloadRef'),
    evidenceRunIds: identifiersIn(instinct.evidenceRunIds, 'instinct.evidenceRunIds'),
    evidenceRecordIds: identifiersIn(instinct.evidenceRecordIds, 'instinct.evidenceRecordIds'),
    lifecycle: wordIn('lifecycle', instinct.lifecycle, 'Instinct lifecycle'),
    revision: largeCountIn(instinct.revision, 'instinct.revision'),
    createdBy: id('createdBy'),
    createdAt: timeIn(instinct.createdAt, 'createdAt'),
    updatedAt: timeIn(instinct.updatedAt, 'updatedAt'),
  }
}

function decodeProposal(value: unknown): EvolutionProposal {
  const proposal = requireMembers<device.EvolutionProposal>(value, 'Evolution proposal')
  // claimDetail is never null in a proposal, so its state is what tells whether there is anything
  // to show. The evaluation and the approval interaction may be null.
  return {
    proposalId: identifierIn(proposal.proposalId, 'proposal.proposalId'),
    kind: wordIn('kind', proposal.kind, 'Evolution proposal kind'),
    status: wordIn('proposalStatus', proposal.status, 'Evolution proposal status'),
    evaluation: orNull(proposal.evaluation, (given) => {
      // A missing evaluation is fine, but one that is present needs both its id and its verdict;
      // half an evaluation is refused.
      const { evaluationId, passed } = requireMembers<device.EvolutionEvaluation>(given, 'Evolution evaluation')
      return {
        evaluationId: identifierIn(evaluationId, 'evaluation.evaluationId'),
        passed: flagIn(passed, 'evaluation.passed'),
      }
    }),
    approvalInteractionId: orNull(proposal.approvalInteractionId, (id) =>
      identifierIn(id, 'proposal.approvalInteractionId'),
    ),
    claimDetail: decodeClaim(proposal.claimDetail),
    proposedAt: timeIn(proposal.proposedAt, 'proposal.proposedAt'),
    sourceRunIds: identifiersIn(proposal.sourceRunIds, 'proposal.sourceRunIds'),
    publicationReadiness: wordIn('readiness', proposal.publicationReadiness, 'Evolution publication readiness'),
  }
}

function decodeMemory(value: unknown): AgentMemory {
  const memory = requireMembers<device.AgentMemory>(value, 'memory')
  // confidenceBps may go up to 10_000, and 10_001 is refused. The source is read with the same
  // word list as the origin of a claim, so a change to that list affects both.
  return {
    memoryId: identifierIn(memory.memoryId, 'memory.memoryId'),
    memoryKey: filledTextIn(memory.memoryKey, 'memory.memoryKey'),
    kind: wordIn('kind', memory.kind, 'memory kind'),
    memoryVersionId: identifierIn(memory.memoryVersionId, 'memory.memoryVersionId'),
    version: largeCountIn(memory.version, 'memory.version'),
    source: wordIn('claimOrigin', memory.source, 'memory source'),
    contentRef: contentRefIn(memory.contentRef, 'memory.contentRef'),
    confidenceBps: countIn(memory.confidenceBps, 'memory.confidenceBps', 10_000),
    dataClassification: wordIn('classification', memory.dataClassification, 'memory data classification'),
    sourceRunIds: identifiersIn(memory.sourceRunIds, 'memory.sourceRunIds'),
    evidenceRecordIds: identifiersIn(memory.evidenceRecordIds, 'memory.evidenceRecordIds'),
    createdAt: timeIn(memory.createdAt, 'memory.createdAt'),
    updatedAt: timeIn(memory.updatedAt, 'memory.updatedAt'),
    validUntil: orNull(memory.validUntil, (time) => timeIn(time, 'validUntil')),
  }
}

function decodeEvidence(value: unknown): ExperienceEvidence {
  const given = requireMembers<device.ExperienceEvidence>(value, 'Experience evidence')
  const evidence: ExperienceEvidence = {
    conversationId: identifierIn(given.conversationId, 'evidence.conversationId'),
    runId: identifierIn(given.runId, 'evidence.runId'),
    branchId: orNull(given.branchId, (id) => identifierIn(id, 'evidence.branchId')),
    branchState: wordIn('branchState', given.branchState, 'Experience evidence branch state'),
    cursorFrom: largeCountIn(given.cursorFrom, 'evidence.cursorFrom'),
    cursorTo: largeCountIn(given.cursorTo, 'evidence.cursorTo'),
    recordCount: countIn(given.recordCount, 'evidence.recordCount'),
    terminal: wordIn('terminal', given.terminal, 'Experience evidence terminal'),
    outcome: wordIn('outcome', given.outcome, 'Experience evidence outcome'),
  }
  // The range must not be empty: from 5 to 5 is refused, and so is a recordCount of 0. The count
  // isn't compared with the width, so 3 records between 10 and 20 pass.
  const isRange = evidence.cursorFrom < evidence.cursorTo && evidence.recordCount > 0
  return isRange ? evidence : refuse('Experience evidence range is invalid')
}

function decodeSchedule(value: unknown): DreamScheduleInspection {
  const schedule = requireMembers<device.DreamSchedule>(value, 'dreamSchedule')
  // Times that may be missing become null instead of failing, while a time that is present but
  // malformed is still refused under its own name.
  const timeOrNull = (name: keyof typeof schedule) =>
    orNull(schedule[name], (time) => timeIn(time, `dreamSchedule.${name}`))
  // Two members steer the waiting rows of the dream history: pendingSourceRunCount stays a bigint
  // because it is compared with 0n there, and a null lastDreamJobCreatedAt means there is no
  // spacing to wait for.
  return {
    automaticQuotaConsumedAt: listOf(schedule.automaticQuotaConsumedAt, 'dreamSchedule quota', (time) =>
      timeIn(time, 'dreamSchedule.automaticQuotaConsumedAt'),
    ),
    pendingSignalCount: largeCountIn(schedule.pendingSignalCount, 'dreamSchedule.pendingSignalCount'),
    pendingSourceRunCount: largeCountIn(schedule.pendingSourceRunCount, 'dreamSchedule.pendingSourceRunCount'),
    activeOrdinaryRun: flagIn(schedule.activeOrdinaryRun, 'dreamSchedule.activeOrdinaryRun'),
    activeDreamJob: orNull(schedule.activeDreamJob, (id) => identifierIn(id, 'dreamSchedule.activeDreamJob')),
    oldestPendingSignalAt: timeOrNull('oldestPendingSignalAt'),
    newestPendingSignalAt: timeOrNull('newestPendingSignalAt'),
    lastDreamJobCreatedAt: timeOrNull('lastDreamJobCreatedAt'),
  }
}

function decodeActivity(value: unknown): GrowthActivityBucket {
  const bucket = requireMembers<device.GrowthActivity>(value, 'growthActivity')
  // successfulUses becomes a plain number, unlike the other large counts, which stay bigint. A
  // number is exact up to 2 ** 53 - 1.
  return {
    windowStartedAt: timeIn(bucket.windowStartedAt, 'growthActivity.windowStartedAt'),
    windowEndedAt: timeIn(bucket.windowEndedAt, 'growthActivity.windowEndedAt'),
    successfulUses: Number(largeCountIn(bucket.successfulUses, 'growthActivity.successfulUses')),
  }
}

/**
 * The order matters: a failed or cancelled dream needs attention however often it was retried. A
 * completed one is healthy even after 3 retries, and any other state is recovering from the first
 * retry on. This has to agree with the device's own rule, or decodeDreamRecord refuses its
 * records.
 */
function healthOf(state: DreamRecord['state'], retryCount: number): DreamRecord['health'] {
  if (state === 'failed' || state === 'cancelled') return 'needs-attention'
  return state !== 'completed' && retryCount > 0 ? 'recovering' : 'healthy'
}

/** Exactly one member says what a node is, and its kind agrees. */
function isConsistent(node: LearningGraphNode): boolean {
  const { kind, memoryId, memoryVersionId, skillId, instinctId, studioRevisionDraftId } = node
  // memoryId is left out on purpose. It comes together with memoryVersionId, so counting both
  // would give every experience two subjects and have it refused.
  const subjects = [memoryVersionId, skillId, instinctId, studioRevisionDraftId].filter((id) => id !== null)
  // The last branch covers every kind other than experience and instinct, and accepts either a
  // skill or a draft; the count of subjects keeps it from being both.
  const isOfKind =
    kind === 'experience'
      ? memoryVersionId !== null
      : kind === 'instinct'
        ? instinctId !== null
        : skillId !== null || studioRevisionDraftId !== null
  const isMemory = memoryId !== null
  // Both times are ISO strings in UTC, which sort as text in the order of time for four-digit
  // years. Use at the very moment of learning is allowed.
  const isUsedLater = node.lastUsedAt === null || node.lastUsedAt >= node.learnedAt
  // Uses may outnumber the known results: 5 uses with 3 successes and 1 failure pass, but 4 uses
  // with 3 and 2 don't. memoryId must be there for an experience and absent for anything else.
  return (
    subjects.length === 1 &&
    isOfKind &&
    isMemory === (kind === 'experience') &&
    node.successes + node.failures <= node.uses &&
    isUsedLater
  )
}
