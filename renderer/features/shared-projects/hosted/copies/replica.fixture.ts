/*
 * Builds the encoded binding of a sample copy, which the tests put into the device's answers.
 */
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import type { HostedProjectExecuteResponseSchema } from '@quillstead/agent-protocol/local_hosted_client'
import { LocalReplicaBindingSchema } from '@quillstead/agent-protocol/local_hosted_replica_storage'
import { digest, id, SAMPLE_SCOPE } from '@quillstead/project-codec/records.fixture'

/** A copy of the sample project on this device, for tests. */

export const SAMPLE_CONSENT = id(13).value

/**
 * The consent is fixed, so checking the result against any other consent fails, as the test that
 * lists with id(1) expects. Only the replica id can be chosen.
 */
export function sampleReplicaBinding(replicaId = id(11)): Uint8Array {
  const binding = create(LocalReplicaBindingSchema, {
    schemaVersion: 1,
    placement: 1,
    replicaId,
    principalId: id(6),
    deviceId: id(12),
    consentId: { value: SAMPLE_CONSENT },
    scope: SAMPLE_SCOPE,
    sharingRevision: 1n,
    contextRevision: 1n,
    disclosureManifestDigest: digest(1),
  })
  return toBinary(LocalReplicaBindingSchema, binding)
}

export type DeviceAnswer = MessageInitShape<typeof HostedProjectExecuteResponseSchema>
