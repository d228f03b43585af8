/*
 * Turns claims about who acts into checked values, and tells whether the parts handed to the port
 * can be used. An actor of any shape becomes a WireActor or is refused with INVALID_ACTOR, and a
 * conversation's participants are narrowed down to the principal's one open entry. The checks
 * further down answer with a boolean; validActor gets its answer by running wireActor and catching
 * the refusal, so both follow the same rules.
 */
import type { PrincipalKind } from '@quillstead/agent-protocol/common'
import type { DeviceProductControlPlane } from '@quillstead/native-device-host/control-plane/product-control-plane'
import type { ProductConversation, ProductParticipant } from '@quillstead/types/conversations'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { isRecord, isWholeNumber, refuse, type WireId, wireId } from './primitives.ts'

/** On whose behalf the port acts, in the protocol's form. */
export interface WireActor {
  tenantId: WireId
  principalId: WireId
  principalKind: PrincipalKind
}

/** Written out, so that the shell doesn't load the protocol's code at its start: users, services and the system. */
const USER: PrincipalKind = 1
const PRINCIPAL_KINDS: readonly PrincipalKind[] = [USER, 2, 3]

export function wireActor(actor: unknown): WireActor {
  if (!isRecord(actor)) return refuse('INVALID_ACTOR')
  // A kind that is absent or null counts as 1, a user. The comparison is strict, so 0, 4 and the
  // text '1' find nothing and are refused.
  const principalKind = PRINCIPAL_KINDS.find((kind) => kind === (actor.principalKind ?? USER))
  if (principalKind === undefined) return refuse('INVALID_ACTOR')
  return {
    tenantId: wireId(actor.tenantId, 'tenant id'),
    principalId: wireId(actor.principalId, 'principal id'),
    principalKind,
  }
}

/** The one participant as which the principal takes part in the conversation now. */
export function authenticatedParticipant(
  { participants }: Pick<ProductConversation, 'participants'>,
  principalId: string,
): ProductParticipant {
  // An entry with any left_at, even null, is passed over, so a user who left and came back still
  // has one entry here. Two open entries are refused instead of taking the first, since the choice
  // would be arbitrary.
  const [participant, ...others] = participants.filter(
    ({ kind, principal_id, left_at }) => kind === 'user' && principal_id === principalId && left_at === undefined,
  )
  return participant && others.length === 0 ? participant : refuse('AUTHENTICATED_PARTICIPANT_UNAVAILABLE')
}

/** These tell what the product API can work with. They take any value. */

export function validActor(actor: unknown): boolean {
  try {
    wireActor(actor)
    return true
  } catch {
    return false
  }
}

export function validDeviceId(deviceId: unknown): deviceId is string {
  return isCanonicalUuid(deviceId)
}

export function validCommandControlPlane(controlPlane: unknown): boolean {
  return offersAll(controlPlane, CONTROL_PLANE_OPERATIONS)
}

/**
 * Only true itself counts as verified, not some other truthy value such as 'yes' or 1.
 */
export function validExecutionGrantTrustRoot(trustRoot: unknown): boolean {
  return isRecord(trustRoot) && trustRoot.verified === true && isFilled(trustRoot.keyringId)
}

/** The device itself tests the expiry, whenever it calls a model. */
export function validModelCredentialBinding(binding: unknown): boolean {
  if (!isRecord(binding)) return false
  const { verified, fingerprint, expiresAtUnixMs } = binding
  return verified === true && isFilled(fingerprint) && isWholeNumber(expiresAtUnixMs, 1, Number.MAX_SAFE_INTEGER)
}

export function offersAll(owner: unknown, operations: readonly string[]): boolean {
  const isObject = typeof owner === 'object' && owner !== null
  // Reading by name also finds inherited methods, so an instance of a class passes. Nothing is
  // called here.
  return isObject && operations.every((name) => typeof (owner as Record<string, unknown>)[name] === 'function')
}

function isFilled(value: unknown): boolean {
  return typeof value === 'string' && value.trim() !== ''
}

/**
 * The element type makes a misspelt operation fail to compile, but an operation that is new in the
 * interface has to be added by hand to be required.
 */
const CONTROL_PLANE_OPERATIONS: readonly (keyof DeviceProductControlPlane)[] = [
  'prepareCreateConversation',
  'acknowledgeCreateConversation',
  'prepareRecoverConversationCreation',
  'acknowledgeRecoveredConversationCreation',
  'prepareSubmitMessage',
  'prepareEditAndResubmitMessage',
  'prepareRetryRun',
  'prepareForkConversationContext',
  'prepareActivateContextBranch',
  'prepareRetractMessage',
  'prepareCancelRun',
  'prepareResumeRun',
  'prepareEnqueueRunControl',
  'prepareRespondInteraction',
  'prepareCancelInteraction',
  'prepareArchiveConversation',
  'prepareSetConversationTitle',
  'prepareResourceCommand',
]
