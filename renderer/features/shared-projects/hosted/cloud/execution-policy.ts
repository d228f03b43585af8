/*
 * Turns the service's record of an execution policy into a plain object, or throws. The record
 * holds a protobuf message in base64 beside some of the same facts in clear, so the message is
 * decoded, encoded again and compared, then checked against the record and the project asked for.
 */
import { toBinary } from '@bufbuild/protobuf'
import { decodeStrict, sameBytes } from '@quillstead/agent-protocol/codec'
import { HostedExecutionPolicySchema } from '@quillstead/agent-protocol/hosted_execution'
import { bytesToHex } from '@quillstead/types/digests'
import * as v from 'valibot'
import { positive, text, uuid } from './record-fields.ts'

/** Where a project lets the agent work. */
export interface ProjectExecutionPolicy {
  policyId: string
  projectId: string
  revision: number
  policyRef: string
  /** In hexadecimal digits. */
  environmentDigest: string
  allowRequesterDevice: boolean
  allowHomeDevice: boolean
  allowReplicaMaterialization: boolean
  maxActiveAttempts: number
}

/**
 * In base64 this takes 21,848 characters, which fits the 22,000 allowed below. Those could hold
 * 16,500 bytes, so the bytes are checked as well.
 */
const MAX_POLICY_BYTES = 16_384
const MAX_ATTEMPTS = 256

const Record = v.object({
  policy_id: uuid,
  project_id: uuid,
  revision: positive,
  policy_ref: text(512),
  policy_proto_base64: text(22_000),
})

/** Fails unless the policy is this project's, and whole. */
export function readExecutionPolicy(reply: unknown, projectId: string): ProjectExecutionPolicy {
  const record = v.parse(Record, reply)
  const bytes = Uint8Array.from(atob(record.policy_proto_base64), (character) => character.charCodeAt(0))
  const policy = decodeStrict(HostedExecutionPolicySchema, bytes)
  // A missing digest becomes an empty one, which then fails the length check.
  const digest = policy.environmentSpecDigest?.value ?? new Uint8Array()
  // Encoding again catches what decoding forgives: `YR==` decodes to the same byte as `YQ==`, but
  // only the latter comes back. The last condition lets the requester's device be allowed only
  // together with replica materialization.
  const isSound =
    bytes.byteLength <= MAX_POLICY_BYTES &&
    btoa(String.fromCharCode(...bytes)) === record.policy_proto_base64 &&
    sameBytes(toBinary(HostedExecutionPolicySchema, policy), bytes) &&
    record.project_id === projectId &&
    policy.scope?.projectId?.value === projectId &&
    policy.policyRef === record.policy_ref &&
    digest.byteLength === 32 &&
    digest.some((byte) => byte !== 0) &&
    policy.maxActiveAttempts >= 1 &&
    policy.maxActiveAttempts <= MAX_ATTEMPTS &&
    (!policy.allowRequesterDevice || policy.allowReplicaMaterialization)
  if (!isSound) throw new Error('The execution policy is invalid')
  return {
    policyId: record.policy_id,
    projectId,
    revision: record.revision,
    policyRef: record.policy_ref,
    environmentDigest: bytesToHex(digest),
    allowRequesterDevice: policy.allowRequesterDevice,
    allowHomeDevice: policy.allowHomeDevice,
    allowReplicaMaterialization: policy.allowReplicaMaterialization,
    maxActiveAttempts: policy.maxActiveAttempts,
  }
}
