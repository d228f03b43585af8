/*
 * Checks what a device says about lending one of its things and turns it into plain values that
 * callers can rely on. A sent review is decoded, then its facts, operations, limits and lifetime
 * are held to fixed bounds. A grant goes through the same review check and adds its revision and
 * times. Pause states are checked on their own, against the grant that was asked about. Nothing is
 * corrected on the way: whatever breaks a rule ends in a failed check, so no half-read result
 * comes back.
 */
import {
  DeviceResourceDisclosure,
  DeviceResourceKind,
  DeviceResourceOperation,
  type HostedDeviceResourceFacts,
  type HostedDeviceResourceLimits,
} from '@quillstead/agent-protocol/hosted_device_resource'
import {
  DeviceInteractionPhase,
  type LocalDeviceInteractionStatus,
  type LocalDeviceResourceGrantStatus,
  type LocalDeviceResourceReview,
  LocalDeviceResourceReviewSchema,
} from '@quillstead/agent-protocol/local_device_resource'
import { utf8Length } from '@quillstead/types/utf8'
import {
  ensureGrant,
  readSentReview,
  requireDigest,
  requireIdentifiers,
  requireMilliseconds,
  type SentReview,
} from '../copies/grant-checks.ts'
import { requireIdentifier } from '../require-identifier.ts'

/** What the device tells of the things that its member lends to projects. */

/** What a member reads before they lend anything. */
export interface DeviceResourceReview {
  /**
   * The decoded message is kept whole, because confirming encodes it again and compares the bytes
   * with the device's answer.
   */
  readonly review: LocalDeviceResourceReview
  readonly facts: HostedDeviceResourceFacts
  readonly digest: Uint8Array
  readonly grantId: string
  readonly kind: DeviceResourceKind
  readonly validUntilMs: number
}

export interface DeviceResourceGrant extends DeviceResourceReview {
  readonly revision: bigint
  readonly confirmedAtMs: number
  /** Only of what was taken back. */
  readonly revokedAtMs?: number
}

/**
 * The largest signed 64-bit integer. Revisions are bigint, as a number is exact only up to 2 ** 53
 * - 1.
 */
export const MAX_PAUSE_REVISION = 2n ** 63n - 1n
/**
 * 86,400,000 milliseconds, which is one day. It bounds both what may be asked for and what a
 * review may carry.
 */
export const MAX_GRANT_MS = 24 * 3_600_000
const MAX_NAME_BYTES = 256

/** What may be done with a thing that is lent to be looked at, and what more with one that may be changed. */
export function operationsOf(kind: DeviceResourceKind, allowChanges: boolean): DeviceResourceOperation[] {
  // A kind outside the table would throw a TypeError here, so callers check the kind first.
  const { looking, changing } = OPERATIONS[kind]!
  // Without changes the table's own array is returned, not a copy, so callers must not alter it.
  return allowChanges ? [...looking, changing] : looking
}

/**
 * The name is measured in UTF-8 bytes, not characters: 128 letters of two bytes each just fit into
 * 256, and 129 do not. Empty names, outer blanks and control characters are refused rather than
 * trimmed, so what the member reads is what was sent.
 */
export function readResourceReview(sent: SentReview): DeviceResourceReview {
  const { review, digest } = readSentReview(LocalDeviceResourceReviewSchema, sent)
  const { facts, resourceDisplayName: name } = review
  ensureGrant(review.schemaVersion === 1 && facts)
  requireDigest(review.controlOriginDigest)
  requireIdentifiers(review.loginSessionId, review.clientSessionId)
  const isNamed = name !== '' && name === name.trim() && !/\p{Cc}/u.test(name)
  ensureGrant(isNamed && utf8Length(name) <= MAX_NAME_BYTES)
  const { kind, validUntilMs } = checkFacts(facts)
  return { review, facts, digest, grantId: requireIdentifier(facts.grantId?.value), kind, validUntilMs }
}

/**
 * A grant has two states only: revision 1 without a revocation time, or revision 2 with one. The
 * confirmation must fall within the review's span, its end excluded: reviewed at 1000 and valid
 * until 5000 allows 1000 to 4999.
 */
export function readResourceGrant(sent: LocalDeviceResourceGrantStatus): DeviceResourceGrant {
  const { revision, revokedAt } = sent
  ensureGrant((revision === 1n && !revokedAt) || (revision === 2n && revokedAt))
  const reviewed = readResourceReview(sent)
  const confirmedAtMs = requireMilliseconds(sent.confirmedAt)
  ensureGrant(confirmedAtMs >= requireMilliseconds(reviewed.facts.reviewedAt) && confirmedAtMs < reviewed.validUntilMs)
  // With no revocation the spread adds nothing, so `revokedAtMs` is absent from the result.
  return { ...reviewed, revision, confirmedAtMs, ...(revokedAt && { revokedAtMs: requireMilliseconds(revokedAt) }) }
}

/**
 * A direct pause implies `paused`, and a revision other than 0 needs a direct pause. `paused`
 * alone with revision 0 is valid, so callers must not take it for a pause that can be resumed.
 */
export function checkInteraction(status: LocalDeviceInteractionStatus, grantId: string): LocalDeviceInteractionStatus {
  const { pauseRevision, paused, directlyPaused, phase, resumeAvailable } = status
  ensureGrant(status.grantId?.value === grantId && pauseRevision <= MAX_PAUSE_REVISION)
  ensureGrant(phase >= DeviceInteractionPhase.IDLE && phase <= DeviceInteractionPhase.FENCED)
  ensureGrant((paused || !directlyPaused) && (directlyPaused || pauseRevision === 0n))
  // The check runs one way: resuming may be offered only in this state, but the device may also
  // withhold it here.
  const canResume = directlyPaused && pauseRevision > 0n && phase === DeviceInteractionPhase.IDLE
  ensureGrant(canResume || !resumeAvailable)
  return status
}

/**
 * Keep each list, with `changing` at its end, in rising enum order. Facts must list their
 * operations that way, and `prepare` compares them with this order, so a list out of order would
 * make it refuse valid reviews.
 */
const OPERATIONS: Partial<
  Record<DeviceResourceKind, { looking: DeviceResourceOperation[]; changing: DeviceResourceOperation }>
> = {
  [DeviceResourceKind.FILE]: {
    looking: [DeviceResourceOperation.READ],
    changing: DeviceResourceOperation.WRITE,
  },
  [DeviceResourceKind.DIRECTORY]: {
    looking: [DeviceResourceOperation.READ, DeviceResourceOperation.LIST],
    changing: DeviceResourceOperation.WRITE,
  },
  [DeviceResourceKind.BROWSER_PROFILE]: {
    looking: [DeviceResourceOperation.OBSERVE_BROWSER],
    changing: DeviceResourceOperation.CONTROL_BROWSER,
  },
  [DeviceResourceKind.DESKTOP]: {
    looking: [DeviceResourceOperation.OBSERVE_DESKTOP],
    changing: DeviceResourceOperation.CONTROL_DESKTOP,
  },
}

function checkFacts(facts: HostedDeviceResourceFacts): { kind: DeviceResourceKind; validUntilMs: number } {
  const { resource, beneficiary, operations, limits } = facts
  ensureGrant(facts.schemaVersion === 1 && facts.disclosure === DeviceResourceDisclosure.PROJECT_MEMBERS)
  ensureGrant(resource && resource.kind in OPERATIONS && resource.resourceRevision > 0n)
  const { kind } = resource
  requireIdentifiers(resource.resourceId, resource.deviceId, resource.ownerPrincipalId)
  requireDigest(resource.bindingDigest)

  const home = beneficiary?.home
  ensureGrant(beneficiary && home && home.homeEpoch > 0n)
  requireIdentifiers(beneficiary.projectId, beneficiary.workspaceId, beneficiary.resourceTenantId)
  requireIdentifiers(beneficiary.ownerPrincipalId, home.bindingId, home.deviceId)

  const known = operationsOf(kind, true)
  // Strictly rising also rules out duplicates: 1, 3 passes, while 1, 1 and 3, 1 fail.
  const areRising = operations.every((operation, index) => index === 0 || operation > operations[index - 1]!)
  // A subset of the known operations is enough here. Whether they match what the member asked for
  // is settled in `prepare`.
  ensureGrant(operations.length > 0 && areRising && operations.every((operation) => known.includes(operation)))
  checkLimits(limits, kind)

  const validUntilMs = requireMilliseconds(facts.validUntil)
  const lifetime = validUntilMs - requireMilliseconds(facts.reviewedAt)
  // Equal times give a lifetime of 0 and are refused, while exactly 24 hours still pass.
  ensureGrant(lifetime > 0 && lifetime <= MAX_GRANT_MS)
  return { kind, validUntilMs }
}

/**
 * Every limit must be at least 1, so a missing or zero one is refused. Files and directories may
 * have up to 32 operations at once, a browser profile or a desktop just one.
 */
function checkLimits(limits: HostedDeviceResourceLimits | undefined, kind: DeviceResourceKind): void {
  ensureGrant(limits)
  const isFiles = kind === DeviceResourceKind.FILE || kind === DeviceResourceKind.DIRECTORY
  const isWithin = (value: number, max: number) => value >= 1 && value <= max
  ensureGrant(isWithin(limits.maxRequestBytes, 1024 * 1024) && isWithin(limits.maxResponseBytes, 4 * 1024 * 1024))
  ensureGrant(isWithin(limits.maxOperationMs, 120_000) && isWithin(limits.maxConcurrency, isFiles ? 32 : 1))
}
