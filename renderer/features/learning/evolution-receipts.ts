/*
 * Turns the runtime's replies to four commands (approve, reject, revoke a memory, change an
 * instinct's lifecycle) into checked, plain receipts. Each decoder first requires the reply and
 * its nested receipt to be records, then converts the members one at a time, and last compares the
 * result with what the caller asked for. The first failure throws through refuse, so a caller gets
 * either a complete, matching receipt or an error, never a partial one. The decoders keep no state
 * between calls, so the expected values have to come from the command that was sent.
 */
import type * as device from '@quillstead/agent-protocol/evolution_services'
import type { Untested } from '@quillstead/types/json-object'
import type { Word } from './evolution-records.ts'
import {
  filledTextIn,
  identifierIn,
  largeCountIn,
  requireMembers,
  refuse,
  timeIn,
  wordIn,
} from './evolution-scalars.ts'

export type Disposition = Word<'disposition'>

/** What an approved proposal has become. */
export type EvolutionPublicationTarget =
  | { kind: 'memory'; memoryId: string; memoryVersionId: string; promotionId: string }
  | { kind: 'instinct'; instinctId: string; promotionId: string }
  | {
      /**
       * The protocol spells this case "studioRevisionDraft"; targetIn renames it to the dashed
       * form used here.
       */
      kind: 'studio-revision-draft'
      studioRevisionDraftId: string
      promotionId: string
      artifactKind: Word<'studioArtifact'>
    }

/**
 * What approvals and rejections have in common. The one who decided is left out, since each kind
 * names that member differently; requireBoundary takes it as a separate argument.
 */
interface DecisionReceipt {
  tenantId: string
  agentId: string
  proposalId: string
  evaluationId: string
  idempotencyKey: string
}

export interface EvolutionPublicationReceipt extends DecisionReceipt {
  approvedBy: string
  approvalInteractionId: string
  approvedAt: string
  target: EvolutionPublicationTarget
}

export interface EvolutionRejectionReceipt extends DecisionReceipt {
  rejectedBy: string
  reasonCode: string
  rejectedAt: string
}

/**
 * Holds the disposition itself, unlike the two decision receipts, whose decoders return it beside
 * the receipt.
 */
export interface MemoryRevocationReceipt {
  disposition: Disposition
  tenantId: string
  revokedBy: string
  agentId: string
  memoryId: string
  memoryVersionId: string
  reasonCode: string
  idempotencyKey: string
  revokedAt: string
}

export interface InstinctLifecycleReceipt {
  disposition: Disposition
  tenantId: string
  targetAgentId: string
  instinctId: string
  previousRevision: bigint
  revision: bigint
  lifecycle: Word<'lifecycle'>
  actorPrincipalId: string
  reasonCode: string
  idempotencyKey: string
  changedAt: string
}

/** What a decision was about. Its receipt has to name the same. */
export interface DecisionBoundary {
  agentId: string
  proposalId: string
  idempotencyKey: string
  /**
   * This and the two below are compared only when given. The three above are required, so a
   * receipt can't pass without naming the same agent, proposal and key.
   */
  tenantId?: string
  principalId?: string
  evaluationId?: string
}

/**
 * The receipt is decoded in full before it is compared, so a malformed member is reported as such
 * and not as a crossed boundary.
 */
export function decodeApproval(value: unknown, expected: DecisionBoundary) {
  const response = requireMembers<device.EvolutionApproveProposalResponse>(
    value,
    'Evolution proposal approval response',
  )
  const given = requireMembers<device.EvolutionPublicationReceipt>(response.receipt, 'Evolution publication receipt')
  const receipt: EvolutionPublicationReceipt = {
    ...decisionReceipt(given),
    approvedBy: identifierIn(given.approvedBy, 'approvedBy'),
    approvalInteractionId: identifierIn(given.approvalInteractionId, 'approvalInteractionId'),
    approvedAt: timeIn(given.approvedAt, 'approvedAt'),
    target: targetIn(given.target),
  }
  // The decider goes in apart because the receipt has approvedBy where the boundary says
  // principalId.
  requireBoundary(receipt, receipt.approvedBy, expected)
  // The disposition belongs to the response, not to its receipt. It is read last, so an unknown
  // one is reported only once the receipt has matched.
  return { disposition: dispositionIn(response.disposition), receipt }
}

export function decodeRejection(value: unknown, expected: DecisionBoundary) {
  const response = requireMembers<device.EvolutionRejectProposalResponse>(
    value,
    'Evolution proposal rejection response',
  )
  const given = requireMembers<device.EvolutionRejectionReceipt>(response.receipt, 'Evolution rejection receipt')
  const receipt: EvolutionRejectionReceipt = {
    ...decisionReceipt(given),
    rejectedBy: identifierIn(given.rejectedBy, 'rejectedBy'),
    reasonCode: filledTextIn(given.reasonCode, 'reasonCode'),
    rejectedAt: timeIn(given.rejectedAt, 'rejectedAt'),
  }
  requireBoundary(receipt, receipt.rejectedBy, expected)
  // One reason code is accepted here. A receipt with any other fails even if all its ids match, so
  // a new reason for rejecting has to be admitted on this line as well.
  if (receipt.reasonCode !== 'user.not_adopted') refuse('Evolution rejection has an unexpected reason')
  return { disposition: dispositionIn(response.disposition), receipt }
}

/**
 * All four expected members are required by the type and compared. The tenant, the one who revoked
 * and the reason are checked for form only and handed back as received.
 */
export function decodeRevocation(
  value: unknown,
  expected: Pick<MemoryRevocationReceipt, 'agentId' | 'memoryId' | 'memoryVersionId' | 'idempotencyKey'>,
): MemoryRevocationReceipt {
  const response = requireMembers<device.EvolutionRevokeAgentMemoryResponse>(value, 'revocation response')
  const given = requireMembers<device.MemoryRevocationReceipt>(response.receipt, 'revocation receipt')
  const receipt: MemoryRevocationReceipt = {
    disposition: dispositionIn(response.disposition),
    tenantId: identifierIn(given.tenantId, 'tenantId'),
    revokedBy: identifierIn(given.revokedBy, 'revokedBy'),
    agentId: identifierIn(given.agentId, 'agentId'),
    memoryId: identifierIn(given.memoryId, 'memoryId'),
    memoryVersionId: identifierIn(given.memoryVersionId, 'memoryVersionId'),
    reasonCode: filledTextIn(given.reasonCode, 'reasonCode'),
    idempotencyKey: filledTextIn(given.idempotencyKey, 'idempotencyKey'),
    revokedAt: timeIn(given.revokedAt, 'revokedAt'),
  }
  // Since refuse returns never, the whole expression keeps the receipt's type.
  return matches(receipt, expected)
    ? receipt
    : refuse('Memory revocation receipt does not match the requested lifecycle command')
}

/**
 * The caller states both the revision it started from and the one it expects to reach. If it asked
 * for 3n to 4n, a receipt for 4n to 5n is refused although the instinct is the same. The lifecycle
 * is compared in its dashed form, after wordIn has translated it.
 */
export function decodeLifecycleChange(
  value: unknown,
  expected: Pick<
    InstinctLifecycleReceipt,
    'targetAgentId' | 'instinctId' | 'previousRevision' | 'revision' | 'lifecycle' | 'idempotencyKey'
  >,
): InstinctLifecycleReceipt {
  const response = requireMembers<device.EvolutionSetAgentInstinctLifecycleResponse>(
    value,
    'Instinct lifecycle response',
  )
  const given = requireMembers<device.InstinctLifecycleReceipt>(response.receipt, 'Instinct lifecycle receipt')
  const receipt: InstinctLifecycleReceipt = {
    disposition: dispositionIn(response.disposition),
    tenantId: identifierIn(given.tenantId, 'tenantId'),
    targetAgentId: identifierIn(given.targetAgentId, 'targetAgentId'),
    instinctId: identifierIn(given.instinctId, 'instinctId'),
    previousRevision: largeCountIn(given.previousRevision, 'previousRevision'),
    revision: largeCountIn(given.revision, 'revision'),
    lifecycle: wordIn('lifecycle', given.lifecycle, 'Instinct lifecycle'),
    actorPrincipalId: identifierIn(given.actorPrincipalId, 'actorPrincipalId'),
    reasonCode: filledTextIn(given.reasonCode, 'reasonCode'),
    idempotencyKey: filledTextIn(given.idempotencyKey, 'idempotencyKey'),
    changedAt: timeIn(given.changedAt, 'changedAt'),
  }
  return matches(receipt, expected)
    ? receipt
    : refuse('Instinct lifecycle receipt does not match the requested mutation')
}

/**
 * Reads the members that both decision receipts share. The first four arrive as wrapped
 * identifiers, while the idempotency key is plain text that merely mustn't be blank.
 */
function decisionReceipt(
  given: Untested<device.EvolutionPublicationReceipt | device.EvolutionRejectionReceipt>,
): DecisionReceipt {
  return {
    tenantId: identifierIn(given.tenantId, 'tenantId'),
    agentId: identifierIn(given.agentId, 'agentId'),
    proposalId: identifierIn(given.proposalId, 'proposalId'),
    evaluationId: identifierIn(given.evaluationId, 'evaluationId'),
    idempotencyKey: filledTextIn(given.idempotencyKey, 'idempotencyKey'),
  }
}

/**
 * The target is a tagged union: "case" tells which message lies in "value". Each branch therefore
 * reads "value" only after the case is known, and builds just the ids that belong to its kind.
 */
function targetIn(value: unknown): EvolutionPublicationTarget {
  const target = requireMembers<device.EvolutionPublicationReceipt['target']>(value, 'Evolution publication target')
  // The cast tests nothing. An absent or unfamiliar case falls through to the default branch and
  // is refused there.
  const kind = target.case as device.EvolutionPublicationReceipt['target']['case']
  switch (kind) {
    case 'memory': {
      const given = requireMembers<device.PublishedMemory>(target.value, 'Evolution publication target')
      return {
        kind,
        promotionId: identifierIn(given.promotionId, 'target.promotionId'),
        memoryVersionId: identifierIn(given.memoryVersionId, 'target.memoryVersionId'),
        memoryId: identifierIn(given.memoryId, 'target.memoryId'),
      }
    }
    case 'instinct': {
      const given = requireMembers<device.PublishedInstinct>(target.value, 'Evolution publication target')
      return {
        kind,
        promotionId: identifierIn(given.promotionId, 'target.promotionId'),
        instinctId: identifierIn(given.instinctId, 'target.instinctId'),
      }
    }
    case 'studioRevisionDraft': {
      const given = requireMembers<device.PublishedStudioRevisionDraft>(target.value, 'Evolution publication target')
      return {
        kind: 'studio-revision-draft',
        promotionId: identifierIn(given.promotionId, 'target.promotionId'),
        studioRevisionDraftId: identifierIn(given.studioRevisionDraftId, 'target.studioRevisionDraftId'),
        artifactKind: wordIn('studioArtifact', given.artifactKind, 'Studio artifact kind'),
      }
    }
    default:
      return refuse('Evolution publication target is unsupported')
  }
}

function requireBoundary(receipt: DecisionReceipt, decidedBy: string, expected: DecisionBoundary): void {
  // The principal has to be taken out first: no receipt has a member of that name, so matches
  // would compare it with undefined and fail whenever one was given.
  const { principalId, ...rest } = expected
  const isByPrincipal = principalId === undefined || principalId === decidedBy
  if (!isByPrincipal || !matches(receipt, rest)) refuse('Evolution receipt crossed its decision boundary')
}

/**
 * Compares only the members that "expected" names, and skips those that are undefined: { agentId:
 * 'a', tenantId: undefined } tests the agent alone, and an empty object matches everything. The
 * comparison is strict equality, which suits texts and bigints; an object or byte array would
 * match only if it were the same instance.
 */
function matches<Receipt extends object>(receipt: Receipt, expected: Partial<Receipt>): boolean {
  return Object.entries(expected).every(
    ([name, value]) => value === undefined || receipt[name as keyof Receipt] === value,
  )
}

function dispositionIn(value: unknown): Disposition {
  return wordIn('disposition', value, 'Evolution disposition')
}
