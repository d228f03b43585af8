/*
 * Checks what travels on the content lane, and the bundles that carry an execution environment. A
 * lane record is an envelope: version, direction and body size are settled first, and then file
 * queries, device resource messages and the answers to both are decoded once more by a check of
 * their own. A bundle is compared part by part with the digests its specification names, and the
 * digest of that specification comes back. No state is kept between calls, and a refusal is a
 * throw.
 */
import { sha256 } from '@noble/hashes/sha2.js'
import { sameBytes } from '@quillstead/agent-protocol/codec'
import type { Sha256 } from '@quillstead/agent-protocol/common'
import { HostedContentRecordSchema } from '@quillstead/agent-protocol/hosted_content'
import {
  HostedDeviceResourceReplySchema,
  HostedDeviceResourceRequestSchema,
} from '@quillstead/agent-protocol/hosted_device_resource_transfer'
import { HostedExecutionEnvironmentBundleSchema } from '@quillstead/agent-protocol/hosted_environment_bundle'
import { HostedEnvironmentSpecificationSchema } from '@quillstead/agent-protocol/hosted_execution_environment'
import { HostedFileQueryReplySchema, HostedFileQueryRequestSchema } from '@quillstead/agent-protocol/hosted_file_query'
import {
  MAX_ENVIRONMENT_BUNDLE_BYTES,
  MAX_LANE_RECORD_BYTES,
  MAX_REQUEST_BYTES,
} from '@quillstead/types/shared-project-limits'
import { ensure, ensureIds, readRecord } from './records.ts'

/** Transfers and requests about conversations are looked at by those who understand them, everything else here. */
export function checkContentRecord(bytes: Uint8Array, isRequest: boolean): void {
  const { schemaVersion, body } = readRecord(HostedContentRecordSchema, bytes, MAX_LANE_RECORD_BYTES)
  ensure(schemaVersion === 1, 'another version of the content lane')
  // The direction is read from the name of the case: with `isRequest` true, 'fileQueryRequest'
  // passes and 'fileQueryReply' is refused. A body that is not set has no case and fails here as
  // well, which is why `body.value!` may follow.
  ensure(body.case?.endsWith(isRequest ? 'Request' : 'Reply'), 'a record goes the wrong way')
  const inner = body.value!
  ensure(inner.length > 0 && inner.length <= MAX_REQUEST_BYTES, 'a record has another size')
  if (body.case === 'fileQueryRequest') checkFileQuery(inner)
  if (body.case === 'fileQueryReply') checkFileAnswer(inner)
  if (body.case === 'deviceResourceRequest') checkResourceRequest(inner)
  if (body.case === 'deviceResourceReply') checkResourceReply(inner)
}

/**
 * The specification lies in the bundle as bytes and so is decoded separately. Only those bytes are
 * digested at the end, yet the digest stands for the other parts too, because the specification
 * names the digest of each.
 */
export function environmentDigest(bytes: Uint8Array): Uint8Array {
  const bundle = readRecord(HostedExecutionEnvironmentBundleSchema, bytes, MAX_ENVIRONMENT_BUNDLE_BYTES)
  const { environment, imageManifest, dependencyLocks, networkPolicy, brokerProfiles } = bundle
  const named = readRecord(HostedEnvironmentSpecificationSchema, environment, MAX_ENVIRONMENT_BUNDLE_BYTES)
  ensure(bundle.schemaVersion === 1 && named.schemaVersion === 1, 'another version of the environment')
  // Single parts are wrapped in arrays so that one comparison serves all four. Locks and profiles
  // must agree in number and in order.
  ensureParts([imageManifest], [named.imageManifestDigest])
  ensureParts(dependencyLocks, named.dependencyLockDigests)
  ensureParts([networkPolicy], [named.networkPolicyDigest])
  ensureParts(brokerProfiles, named.brokerProfileDigests)
  return sha256(environment)
}

function ensureParts(parts: readonly Uint8Array[], digests: readonly (Sha256 | undefined)[]): void {
  // Lengths are compared first, since `every` walks the parts alone and would not notice a digest
  // too many. An absent digest counts as no bytes, which the 32 bytes of a SHA-256 cannot equal.
  const areSame =
    parts.length === digests.length &&
    parts.every((part, index) => sameBytes(sha256(part), digests[index]?.value ?? new Uint8Array()))
  ensure(areSame, 'an environment comes with other parts than it names')
}

function checkFileQuery(bytes: Uint8Array): void {
  const query = readRecord(HostedFileQueryRequestSchema, bytes, MAX_REQUEST_BYTES)
  ensure(query.schemaVersion === 1 && query.operation.case, 'a file query asks for nothing')
  ensureIds('a file query', query.requestId, query.transferId)
}

function checkFileAnswer(bytes: Uint8Array): void {
  const reply = readRecord(HostedFileQueryReplySchema, bytes, MAX_REQUEST_BYTES)
  ensure(reply.schemaVersion === 1 && reply.result.case, 'an answer about files says nothing')
  ensureIds('an answer about files', reply.requestId)
}

function checkResourceRequest(bytes: Uint8Array): void {
  const { schemaVersion, requestId, operation } = readRecord(
    HostedDeviceResourceRequestSchema,
    bytes,
    MAX_REQUEST_BYTES,
  )
  ensure(schemaVersion === 1 && operation.case, 'a request for a resource asks for nothing')
  ensureIds('a request for a resource', requestId)
  // Only a call carries a request of its own within it, so the other operations are done here.
  if (operation.case !== 'call') return
  const { request } = operation.value
  ensure(request?.schemaVersion === 1 && request.operation.case, 'a call asks for nothing')
  // The same identifier stands outside and inside, and both must agree: a call inside request 9
  // that names request 8 is refused. `ensureIds` has already dealt with an absent outer one.
  ensure(request.requestId?.value === requestId!.value, 'a call belongs to another request')
}

function checkResourceReply(bytes: Uint8Array): void {
  const { requestId, result } = readRecord(HostedDeviceResourceReplySchema, bytes, MAX_REQUEST_BYTES)
  ensureIds('a reply about a resource', requestId)
  // A 'response' wraps a further result, which must be set too. For other cases it is enough that
  // there is one.
  ensure(
    result.case && (result.case !== 'response' || result.value.result.case),
    'a reply about a resource says nothing',
  )
}
