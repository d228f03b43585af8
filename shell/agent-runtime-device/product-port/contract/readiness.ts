/*
 * Finds out whether the product can work on this device, and reports what stands in the way. Each
 * input is untested, so it is first reduced to a yes or no by a validator; from these come the
 * blockers, the summaries for transport and authority, and the identity. The report is built
 * afresh on each call and frozen throughout. Separately, a mapping is tested for its decoders, and
 * there a lack is refused with an error instead of being reported.
 */
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type { ProductReadiness, ReadinessBlocker } from '@quillstead/types/agent-runtime-device'
import {
  offersAll,
  validActor,
  validCommandControlPlane,
  validDeviceId,
  validExecutionGrantTrustRoot,
  validModelCredentialBinding,
} from './authority.ts'
import { isRecord, refuse } from './primitives.ts'

/** Makes product records of the device's replies. */
export type ProductMapping = typeof import('@quillstead/agent-runtime-product-client/shell')

/** Whatever is missing or malformed is a blocker, never a failure. */
export interface ReadinessInputs {
  runtimeClient?: unknown
  productContext?: unknown
  /** Examined when the product context has none. */
  actor?: unknown
  /** Stands in for what the product context lacks. */
  authority?: unknown
  controlPlane?: unknown
}

export function inspectRuntimeProductReadiness(inputs: ReadinessInputs): ProductReadiness {
  // Anything but a record becomes an empty one, so the reads below give undefined and end as
  // blockers instead of throwing.
  const context = membersOf(inputs.productContext)
  const authority = membersOf(inputs.authority)
  // The fallback steps in for undefined and null alone. An actor that is there but malformed isn't
  // replaced, and becomes a blocker.
  const actor = context.actor ?? inputs.actor
  const { deviceId } = context

  const hasClient = offersAll(inputs.runtimeClient, CLIENT_OPERATIONS)
  const hasControlPlane = validCommandControlPlane(inputs.controlPlane)
  const hasDevice = validDeviceId(deviceId)
  const hasActor = validActor(actor)
  const hasTrustRoot = validExecutionGrantTrustRoot(
    context.executionGrantTrustRoot ?? authority.executionGrantTrustRoot,
  )
  // The two sources use different names: what the context calls `osVaultModelCredentialBinding` is
  // `modelCredentialBinding` in `authority`.
  const hasModelCredentials = validModelCredentialBinding(
    context.osVaultModelCredentialBinding ?? authority.modelCredentialBinding,
  )
  // The order of these pairs is the order of the reported blockers, which the tests fix.
  const conditions: [ReadinessBlocker, boolean][] = [
    ['RUNTIME_SERVICE_CLIENT_UNAVAILABLE', hasClient],
    ['BACKEND_DEVICE_COMMAND_CONTROL_PLANE_UNAVAILABLE', hasControlPlane],
    ['DEVICE_IDENTITY_UNAVAILABLE', hasDevice],
    ['AUTHENTICATED_ACTOR_UNAVAILABLE', hasActor],
    ['EXECUTION_GRANT_TRUST_ROOT_UNAVAILABLE', hasTrustRoot],
    ['OS_VAULT_MODEL_CREDENTIAL_BINDING_UNAVAILABLE', hasModelCredentials],
  ]
  // Keeps the names whose condition fails. With a client but no control plane, for example, the
  // list has one entry, and both `ready` and `transport.ready` are false.
  const blockers = conditions.filter(([, holds]) => !holds).map(([blocker]) => blocker)

  // The actor may still be malformed at this point, hence `membersOf`. Its ids reach the report
  // only when both actor and device have passed; otherwise `identity` is null.
  const { tenantId, principalId } = membersOf(actor)
  // Freezing is shallow, so the nested objects and the list are frozen one by one.
  return Object.freeze({
    schemaVersion: 'quillstead.desktop.agent-runtime-product-readiness.v1',
    ready: blockers.length === 0,
    transport: Object.freeze({
      owner: 'RuntimeProductPort',
      service: 'RuntimeServiceClient',
      ready: hasClient && hasControlPlane,
    }),
    authority: Object.freeze({
      authenticatedActor: hasActor,
      deviceIdentity: hasDevice,
      executionGrantTrustRoot: hasTrustRoot,
      osVaultModelCredentialBinding: hasModelCredentials,
    }),
    identity:
      hasActor && hasDevice
        ? Object.freeze({ tenantId: String(tenantId), principalId: String(principalId), deviceId })
        : null,
    blockers: Object.freeze(blockers),
  })
}

/** Gives the mapping back once it has what every port needs. */
export function validateProductProtocol(mapping: ProductMapping | undefined): ProductMapping {
  // The caller gets the same object back, not a copy. An undefined mapping is refused like an
  // incomplete one.
  return mapping && offersAll(mapping, REQUIRED_DECODERS) ? mapping : refuse('INVALID_PRODUCT_PROTOCOL')
}

function membersOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {}
}

/**
 * Stands below its user, which works because it is read when the function is called, after the
 * module has loaded. The type rejects a name the client doesn't have, but doesn't notice an
 * operation that this list leaves out.
 */
const CLIENT_OPERATIONS: readonly (keyof RuntimeServiceClient)[] = [
  'createConversation',
  'recoverConversationCreation',
  'cancelRun',
  'resumeRun',
  'enqueueRunControl',
  'archiveConversation',
  'setConversationTitle',
  'submitMessage',
  'editAndResubmitMessage',
  'retryRun',
  'forkConversationContext',
  'activateConversationContextBranch',
  'retractMessage',
  'respondInteraction',
  'getInteraction',
  'getArtifact',
  'listConversationArtifacts',
  'listResourceChildren',
  'mutateResourceNode',
  'createResourceFile',
  'commitResourceChangeSet',
  'beginFileEdit',
  'resumeFileEdit',
  'applyFileEdits',
  'finalizeFileEdit',
  'abortFileEdit',
  'getConversation',
  'listConversations',
  'listCoordinationProjects',
  'getConversationProjection',
  'listConversationRecords',
  'subscribeConversationRecords',
  'subscribeConversationCatalog',
  'readContent',
  'putContent',
]

/**
 * A decoder that a port comes to rely on has to be added here by hand, or its absence won't be
 * found by `validateProductProtocol`.
 */
const REQUIRED_DECODERS: readonly (keyof ProductMapping)[] = [
  'decodeCommandAck',
  'decodeConversation',
  'decodeConversationPage',
  'decodeCoordinationProjectPage',
  'decodeInteraction',
  'decodeArtifact',
  'decodeArtifactPage',
  'decodeResourcePage',
  'decodeResourceMutationReceipt',
  'decodeResourceChangeSetReceipt',
  'decodeFileEditSession',
  'decodeEditCheckpointReceipt',
  'decodeEditTerminalReceipt',
  'decodeProjectionWithChecksum',
  'decodeProjectionWindowWithChecksum',
  'decodeRecordPage',
  'decodeRecord',
]
