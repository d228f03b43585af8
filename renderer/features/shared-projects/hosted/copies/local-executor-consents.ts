/*
 * Lists, revokes, prepares and confirms the consents by which this device takes part in shared
 * projects, and checks each answer before passing it on. A consent starts with `prepare`, which
 * returns a review for the member to read; `confirm` then sends back that review's digest and
 * accepts only a status for the same consent and digest. Listing and revoking need no project, so
 * they stand in the base class. Every status goes through `readStatus`, which checks its review
 * the same way as a fresh one.
 */
import { sameBytes } from '@quillstead/agent-protocol/codec'
import { type HostedExecutionPolicy, HostedExecutionPolicySchema } from '@quillstead/agent-protocol/hosted_execution'
import {
  HostedExecutorConsentReceiptSchema,
  type LocalExecutorConsentReview,
  LocalExecutorConsentReviewSchema,
  type LocalExecutorConsentStatus,
} from '@quillstead/agent-protocol/local_executor_consent'
import {
  ensureGrant,
  type GrantedProject,
  readCanonical,
  readSentReview,
  requireDigest,
  requireIdentifiers,
  requireMilliseconds,
  type SentReview,
} from './grant-checks.ts'
import type { ExecuteHostedAction } from '../session/local-hosted-bridge.ts'
import { requireIdentifier } from '../require-identifier.ts'

/** What a member reads before this device takes part in a project. */
export interface ExecutorConsentReview {
  readonly review: LocalExecutorConsentReview
  readonly policy: HostedExecutionPolicy
  /**
   * The digest sent along with the review. `confirm` names the reviewed text by it, so it must be
   * passed on unchanged.
   */
  readonly digest: Uint8Array
}

export interface ExecutorConsentStatus extends ExecutorConsentReview {
  readonly revision: bigint
  readonly confirmedAtMs: number
  /**
   * Derived from whether a receipt is there, and not a flag that the device sends.
   */
  readonly grantRecorded: boolean
  readonly revocationRequested: boolean
  readonly revocationRecorded: boolean
}

export interface ExecutorConsentHistory {
  readonly entries: readonly ExecutorConsentStatus[]
  /** Where the next page begins. */
  readonly nextAfter?: string
}

const MAX_HISTORY_ENTRIES = 16
/**
 * 30 × 86,400,000 ms, which is 2,592,000,000 ms or thirty days; exactly that much is still
 * allowed.
 */
const MAX_VALID_MS = 30 * 86_400_000

/** By which consents of the member this device takes part in shared projects. */
export class LocalExecutorConsents {
  protected readonly execute: ExecuteHostedAction

  constructor(execute: ExecuteHostedAction) {
    this.execute = execute
  }

  /**
   * Gives one page of at most 16 entries. Without `after` no starting point is sent; `nextAfter`
   * of one page is the `after` of the next, and its absence means that no further page was named.
   */
  async history(after?: string): Promise<ExecutorConsentHistory> {
    const value = after === undefined ? {} : { after: { value: requireIdentifier(after) } }
    const { consentResult } = await this.execute({ case: 'listExecutorConsents', value })
    ensureGrant(consentResult.case === 'executorConsentHistory')
    const { entries: sent, nextAfter } = consentResult.value
    ensureGrant(sent.length <= MAX_HISTORY_ENTRIES)
    const entries = sent.map(readStatus)
    // A consent listed twice on a page shrinks the set, so 3 entries with 2 different identities
    // are refused as a whole.
    ensureGrant(new Set(entries.map(consentIdOf)).size === entries.length)
    return { entries, ...(nextAfter && { nextAfter: requireIdentifier(nextAfter.value) }) }
  }

  async revoke(consentId: string): Promise<ExecutorConsentStatus> {
    const value = { value: requireIdentifier(consentId) }
    const { consentResult } = await this.execute({ case: 'revokeExecutorConsent', value })
    ensureGrant(consentResult.case === 'executorConsentStatus')
    const status = readStatus(consentResult.value)
    // A status without the receipt of the revocation isn't enough: a revocation that is merely
    // requested makes this throw.
    ensureGrant(status.revocationRecorded && consentIdOf(status) === consentId)
    return status
  }
}

/** The same, with new consents for one project. */
export class ProjectExecutorConsents extends LocalExecutorConsents {
  readonly #project: GrantedProject

  constructor(execute: ExecuteHostedAction, project: GrantedProject) {
    super(execute)
    this.#project = project
  }

  /** Nothing is allowed yet. */
  async prepare(
    placement: 1 | 2,
    allowReplicaMaterialization: boolean,
    validForMs: number,
  ): Promise<ExecutorConsentReview> {
    const { projectHandle } = this.#project
    this.#project.requireCurrent()
    ensureGrant(Number.isInteger(validForMs) && validForMs >= 1 && validForMs <= MAX_VALID_MS)
    const value = { projectHandle, placement, allowReplicaMaterialization, validForMs }
    const { consentResult } = await this.execute({ case: 'prepareExecutorConsent', value })
    // Asked a second time because access to the project may have ended while the device was
    // answering.
    this.#project.requireCurrent()
    ensureGrant(consentResult.case === 'executorConsentReview')
    return readReview(consentResult.value)
  }

  /**
   * Takes the review as `prepare` gave it. Its consent identity and digest are what the answer is
   * compared with.
   */
  async confirm(reviewed: ExecutorConsentReview): Promise<ExecutorConsentStatus> {
    this.#project.requireCurrent()
    const consentId = consentIdOf(reviewed)
    const value = { consentId: { value: consentId }, reviewDigest: { value: reviewed.digest } }
    const { consentResult } = await this.execute({ case: 'confirmExecutorConsent', value })
    ensureGrant(consentResult.case === 'executorConsentStatus')
    const status = readStatus(consentResult.value)
    // Another consent, or the same one with another reviewed text, doesn't count as confirmed.
    ensureGrant(consentIdOf(status) === consentId && sameBytes(status.digest, reviewed.digest))
    return status
  }
}

function consentIdOf({ review }: ExecutorConsentReview): string {
  return requireIdentifier(review.consentId?.value)
}

/**
 * Checks the review and the policy embedded in it. The policy has its own encoded bytes, so it is
 * decoded separately and must be in canonical form as well.
 */
function readReview(sent: SentReview): ExecutorConsentReview {
  const { review, digest } = readSentReview(LocalExecutorConsentReviewSchema, sent)
  requireIdentifiers(review.consentId, review.deviceId, review.ownerPrincipalId, review.scope?.projectId)
  // Only the first schema version and the two placements that `prepare` can ask for are
  // understood.
  ensureGrant(review.schemaVersion === 1 && [1, 2].includes(review.placement))
  ensureGrant(review.validUntil && review.reviewedAt && review.executionPolicyRevision > 0n)
  requireDigest(review.controlOriginDigest)
  requireDigest(review.executionPolicyDigest)

  const policy = readCanonical(HostedExecutionPolicySchema, review.canonicalExecutionPolicy)
  ensureGrant(policy.scope && policy.policyRef !== '')
  requireDigest(policy.environmentSpecDigest)
  return { review, policy, digest }
}

function readStatus(sent: LocalExecutorConsentStatus): ExecutorConsentStatus {
  const { revision, confirmedAt, grantReceipt, revocationRequested, revocationReceipt } = sent
  const reviewed = readReview(sent)
  // A receipt of the revocation requires that it was requested. Requested with no receipt is valid
  // and means still waiting; a receipt without a request is refused.
  ensureGrant(revision > 0n && (revocationRequested || revocationReceipt.length === 0))
  return {
    ...reviewed,
    revision,
    confirmedAtMs: requireMilliseconds(confirmedAt),
    grantRecorded: isRecorded(grantReceipt, reviewed),
    revocationRequested,
    revocationRecorded: isRecorded(revocationReceipt, reviewed),
  }
}

/** The service's receipt is empty until it has answered. */
function isRecorded(receipt: Uint8Array, { review }: ExecutorConsentReview): boolean {
  // Empty means not recorded yet and is no error. Bytes that are there must decode and name this
  // consent and this device, or the whole status is refused.
  if (receipt.length === 0) return false
  const { consentId, deviceId } = readCanonical(HostedExecutorConsentReceiptSchema, receipt)
  ensureGrant(consentId?.value === review.consentId?.value && deviceId?.value === review.deviceId?.value)
  return true
}
