/*
 * Checks the records that the device keeps of replicas and edits, and throws one fixed error for
 * each kind when a rule of its own is broken. A replica binding is decoded from canonical bytes,
 * and the home binding that follows from it is built and validated by the codec; comparing those
 * home bytes shows whether a replica belongs to a given home. An edit is checked against its
 * replica, which the caller's `replicaOf` supplies, and then candidate by candidate.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { decodeStrict, sameBytes } from '@quillstead/agent-protocol/codec'
import type { Sha256 } from '@quillstead/agent-protocol/common'
import { WorkspaceHomeBindingSchema } from '@quillstead/agent-protocol/hosted_project'
import {
  type LocalReplicaBinding,
  LocalReplicaBindingSchema,
} from '@quillstead/agent-protocol/local_hosted_replica_storage'
import {
  type LocalWorkspaceCandidate,
  type LocalWorkspaceEdit,
  LocalWorkspaceEditSchema,
} from '@quillstead/agent-protocol/local_hosted_workspace_edit'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import { MAX_PROJECT_CONTENT_BYTES, MAX_TREE_ENTRIES } from '@quillstead/types/shared-project-limits'
import { requireIdentifier } from '../require-identifier.ts'

/** What this device tells of its copies of shared projects. The page checks it before it trusts it. */

const MAX_BINDING_BYTES = 4096
const MAX_CANDIDATES = 16
/** The edit is being discarded, or is gone. */
const DISCARDING = 4
/**
 * Phases count from 1, so 0, the value of an unset field, is refused.
 */
const LAST_EDIT_PHASE = 5
const FROZEN = 2
const LAST_CANDIDATE_PHASE = 3

export type BindingCheck = Pick<HostedProjectCodec, 'validateWorkspaceHomeBinding'>

export interface DecodedReplicaBinding {
  replica: LocalReplicaBinding
  /** The encoded `WorkspaceHomeBinding` that follows from it. */
  home: Uint8Array
}

/**
 * The home takes over scope, revisions and disclosure digest, but not the replica, principal,
 * device or consent. Replicas that differ only in those four therefore give the same home bytes.
 */
export function decodeLocalReplicaBinding(bytes: Uint8Array, codec: BindingCheck): DecodedReplicaBinding {
  const replica = readReplicaBinding(bytes)
  for (const id of [replica.replicaId, replica.principalId, replica.deviceId, replica.consentId]) {
    requireIdentifier(id?.value)
  }
  const { scope, sharingRevision, contextRevision, disclosureManifestDigest } = replica
  const home = toBinary(
    WorkspaceHomeBindingSchema,
    create(WorkspaceHomeBindingSchema, {
      schemaVersion: 1,
      scope,
      sharingRevision,
      contextRevision,
      disclosureManifestDigest,
    }),
  )
  codec.validateWorkspaceHomeBinding(home)
  return { replica, home }
}

/** Gives the replica when it belongs to that consent and that home. */
export function checkLocalReplicaBinding(
  bytes: Uint8Array,
  consentId: string,
  home: Uint8Array,
  codec: BindingCheck,
): LocalReplicaBinding {
  requireIdentifier(consentId)
  const decoded = decodeLocalReplicaBinding(bytes, codec)
  // Homes are compared as bytes, so `home` has to be encoded the way it is here.
  if (decoded.replica.consentId?.value !== consentId || !sameBytes(decoded.home, home)) throw invalidBinding()
  return decoded.replica
}

/** `replicaOf` throws when the edit belongs to a replica that isn't acceptable. */
export function validateLocalWorkspaceEdit(
  record: LocalWorkspaceEdit,
  replicaOf: (canonicalReplicaBinding: Uint8Array) => LocalReplicaBinding,
): LocalWorkspaceEdit {
  // Encoding and strictly decoding again puts a record that is already an object through the same
  // decoder as raw bytes. The checks and the caller then use this new object, not the one passed
  // in.
  const edit = decodeStrict(LocalWorkspaceEditSchema, toBinary(LocalWorkspaceEditSchema, record))
  requireIdentifier(edit.editId?.value)
  const { phase, baseline, candidates } = edit
  ensureEdit(isWithin(phase, LAST_EDIT_PHASE))
  // From phase 4 on no candidate may be left; before that, 16 pass and 17 don't.
  ensureEdit(candidates.length <= (phase >= DISCARDING ? 0 : MAX_CANDIDATES))
  ensureEdit(baseline && baseline.headRevision > 0n && isDigest(baseline.treeDigest))
  const workspaceId = replicaOf(edit.canonicalReplicaBinding).scope?.workspaceId?.value
  // Without the first condition, a replica and a baseline that both lack a workspace would count
  // as equal.
  ensureEdit(workspaceId !== undefined && baseline.workspaceId?.value === workspaceId)
  // Two equal identities leave a set of 1 against a length of 2. Two missing ones count as equal
  // too, and a single missing one fails in `ensureCandidate`.
  ensureEdit(new Set(candidates.map(({ candidateId }) => candidateId?.value)).size === candidates.length)
  for (const candidate of candidates) ensureCandidate(candidate)
  return edit
}

/**
 * The size is checked before decoding. A decoder error is replaced, so callers see the same error
 * for unreadable bytes as for a wrong version or placement.
 */
function readReplicaBinding(bytes: Uint8Array): LocalReplicaBinding {
  if (bytes.length === 0 || bytes.length > MAX_BINDING_BYTES) throw invalidBinding()
  let replica: LocalReplicaBinding
  try {
    replica = decodeStrict(LocalReplicaBindingSchema, bytes)
  } catch {
    throw invalidBinding()
  }
  // Bytes that decode but would be written differently are refused, so one binding has only one
  // accepted form.
  const isCanonical = sameBytes(toBinary(LocalReplicaBindingSchema, replica), bytes)
  if (!isCanonical || replica.schemaVersion !== 1 || !isWithin(replica.placement, 2)) throw invalidBinding()
  return replica
}

function ensureCandidate({ candidateId, phase, treeDigest, contentBytes, entryCount }: LocalWorkspaceCandidate): void {
  requireIdentifier(candidateId?.value)
  ensureEdit(isWithin(phase, LAST_CANDIDATE_PHASE))
  ensureEdit(contentBytes <= MAX_PROJECT_CONTENT_BYTES && entryCount <= MAX_TREE_ENTRIES)
  // A frozen candidate must have a digest. In the other phases digest, size and count must all be
  // unset, so one with `contentBytes` 1 in phase 1 is refused.
  if (phase === FROZEN) ensureEdit(isDigest(treeDigest))
  else ensureEdit(!treeDigest && contentBytes === 0n && entryCount === 0n)
}

/** Throws when the device has answered something else than it was asked. */
export function ensureEdit(condition: unknown): asserts condition {
  if (!condition) throw new Error('INVALID_LOCAL_WORKSPACE_EDIT')
}

function isWithin(value: number, last: number): boolean {
  return value >= 1 && value <= last
}

/**
 * 32 bytes that are all zero don't count as a digest.
 */
function isDigest(digest: Sha256 | undefined): boolean {
  return digest?.value.length === 32 && digest.value.some((byte) => byte !== 0)
}

function invalidBinding(): Error {
  return new Error('INVALID_LOCAL_REPLICA_BINDING')
}
