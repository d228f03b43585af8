/*
 * Turns the device's messages into frozen records, or throws one and the same error if a message
 * contradicts itself or the question. The readers build on each other: an exit status contains a
 * usage, which contains a copy, and a draft's disk contains the draft. Those that are given an
 * identifier compare it with the one in the message, so an answer about something else can't slip
 * through. Enumerations become words, and limits and links between fields are checked before a
 * record exists.
 */
import type { WorkspaceSnapshot } from '@quillstead/agent-protocol/hosted_project'
import type { LocalWorkspaceEdit } from '@quillstead/agent-protocol/local_hosted_workspace_edit'
import type {
  LocalDraft as DraftMessage,
  LocalDraftStatus as DraftStatusMessage,
  LocalReplica as ReplicaMessage,
  LocalReplicaExitStatus as ExitStatusMessage,
  LocalReplicaUsage as UsageMessage,
} from '@quillstead/agent-protocol/local_replica_maintenance'
import { MAX_PROJECT_CONTENT_BYTES } from '@quillstead/types/shared-project-limits'
import {
  type BindingCheck,
  decodeLocalReplicaBinding,
  validateLocalWorkspaceEdit,
} from '../hosted/copies/local-replica-records.ts'
import { REPLICA_LIMITS } from '../hosted/copies/local-replica-storage.ts'
import { requireIdentifier } from '../hosted/require-identifier.ts'

/** What this device tells of its copies of shared projects, for whoever cleans them up. All of it is checked. */

/** A copy of a project's files. */
export interface LocalReplica {
  readonly replicaId: string
  readonly projectId: string
  readonly workspaceId: string
  readonly generation: bigint
  readonly lifecycle: 'active' | 'retired' | 'discarded'
  /** The version that is there as a whole. */
  readonly availableRevision?: bigint
}

/**
 * What is stored and what is reserved share a single limit, `MAX_CACHE_BYTES`.
 */
export interface ReplicaStorageUsage {
  readonly replica: LocalReplica
  readonly storedBytes: bigint
  readonly reservedBytes: bigint
  readonly objects: number
  readonly trees: number
  readonly activeUploads: number
}

/** What one execution of the agent has left. */
export interface LocalDraft {
  readonly assignmentId: string
  readonly runId: string
  readonly attemptId: string
  readonly epoch: bigint
  readonly workspaceId: string
  readonly baseRevision: bigint
  readonly disposition: 'retained' | 'discarded'
}

export interface DraftDiskStatus {
  readonly replicaId: string
  readonly draft: LocalDraft
  readonly physical: (typeof DISK_STATES)[number]
  readonly reservedBytes: bigint
}

/** What is still in the way of removing a copy. */
export interface ReplicaExitStatus {
  readonly storage: ReplicaStorageUsage
  readonly casPresent: boolean
  /** Missing while nobody can look at the disks of executions. */
  readonly native?: ExecutionDisks
  readonly retainedDrafts: bigint
  readonly externalEdits: number
  readonly localApprovalWithdrawn: boolean
  readonly remoteRevocationConfirmed: boolean
  readonly complete: boolean
}

/**
 * A number and its bytes are both zero or both not, for volumes as for images.
 */
export interface ExecutionDisks {
  readonly draftVolumes: number
  readonly draftBytes: bigint
  readonly baseImages: number
  readonly baseImageBytes: bigint
  readonly baseImagePins: number
  readonly baseImageReferences: number
}

export type { LocalWorkspaceEdit }

const GIB = 1024n ** 3n
export const MAX_CACHE_BYTES = MAX_PROJECT_CONTENT_BYTES
export const MAX_WORK_DISK_BYTES = 64n * GIB
/**
 * 16 TiB, for all disks of one kind together.
 */
export const MAX_DISKS_BYTES = 16n * 1024n * GIB
export const MAX_EXTERNAL_EDITS = 16
/**
 * The largest unsigned number of 64 bits.
 */
const MAX_EPOCH = 2n ** 64n - 1n
const MAX_DRAFTS = 2n ** 63n - 1n

/**
 * In the order of the protocol's numbers. Moving a word in one of these three lists would change
 * what an answer means.
 */
const LIFECYCLES = ['active', 'retired', 'discarded'] as const
const DISPOSITIONS = ['retained', 'discarded'] as const
const DISK_STATES = ['absent', 'retained', 'busy', 'fenced', 'discarding'] as const

/** Throws unless the answer is as it must be. */
export function ensureAnswer(condition: unknown): asserts condition {
  if (!condition) throw new Error('INVALID_LOCAL_REPLICA_MAINTENANCE')
}

export function readReplica(message: ReplicaMessage | undefined, codec: BindingCheck): LocalReplica {
  ensureAnswer(message)
  const { generation, available } = message
  // The identifiers come from the decoded binding, as the message has none beside it.
  const { replica } = decodeLocalReplicaBinding(message.canonicalReplicaBinding, codec)
  const lifecycle = wordOf(LIFECYCLES, message.lifecycle)
  const workspaceId = requireIdentifier(replica.scope?.workspaceId?.value)
  // Generation 0 is possible only while the copy is active.
  ensureAnswer(generation > 0n || lifecycle === 'active')
  // A copy may have no version at all, but a discarded one must not, and a version has to belong
  // to the copy's own workspace.
  ensureAnswer(!available || (lifecycle !== 'discarded' && isVersion(available, workspaceId)))
  return Object.freeze({
    replicaId: requireIdentifier(replica.replicaId?.value),
    projectId: requireIdentifier(replica.scope?.projectId?.value),
    workspaceId,
    generation,
    lifecycle,
    availableRevision: available?.headRevision,
  })
}

export function readUsage(
  message: UsageMessage | undefined,
  replicaId: string,
  codec: BindingCheck,
): ReplicaStorageUsage {
  ensureAnswer(message)
  const { storedBytes, reservedBytes, objects, trees, activeUploads } = message
  const replica = readReplica(message.replica, codec)
  ensureAnswer(replica.replicaId === replicaId)
  ensureAnswer(storedBytes + reservedBytes <= MAX_CACHE_BYTES)
  ensureAnswer(objects <= REPLICA_LIMITS.objects && trees <= REPLICA_LIMITS.trees)
  ensureAnswer(activeUploads <= REPLICA_LIMITS.activeUploads)
  return Object.freeze({ replica, storedBytes, reservedBytes, objects, trees, activeUploads })
}

export function readDraft(message: DraftMessage | undefined): LocalDraft {
  const base = message?.base
  // There is no other workspace to compare with here, so the base is held against its own and only
  // its revision and digest are really tested. The client's `drafts` compares the workspace with
  // that of the copy.
  ensureAnswer(base && isVersion(base, base.workspaceId?.value))
  ensureAnswer(message.runAttemptEpoch >= 1n && message.runAttemptEpoch <= MAX_EPOCH)
  return Object.freeze({
    assignmentId: requireIdentifier(message.assignmentId?.value),
    runId: requireIdentifier(message.runId?.value),
    attemptId: requireIdentifier(message.attemptId?.value),
    epoch: message.runAttemptEpoch,
    workspaceId: requireIdentifier(base.workspaceId?.value),
    baseRevision: base.headRevision,
    disposition: wordOf(DISPOSITIONS, message.disposition),
  })
}

export function readDraftStatus(
  message: DraftStatusMessage | undefined,
  replicaId: string,
  assignmentId: string,
): DraftDiskStatus {
  ensureAnswer(message?.replicaId?.value === replicaId)
  const { reservedBytes } = message
  const draft = readDraft(message.draft)
  const physical = wordOf(DISK_STATES, message.physical)
  ensureAnswer(draft.assignmentId === assignmentId && reservedBytes <= MAX_WORK_DISK_BYTES)
  // Works both ways: an absent disk that reserves 512 MiB is refused, and so is a busy one that
  // reserves nothing.
  ensureAnswer((physical === 'absent') === (reservedBytes === 0n))
  return Object.freeze({ replicaId, draft, physical, reservedBytes })
}

export function readExitStatus(
  message: ExitStatusMessage | undefined,
  replicaId: string,
  codec: BindingCheck,
): ReplicaExitStatus {
  ensureAnswer(message)
  const { casPresent, native, retainedDrafts, externalEdits, complete } = message
  const { localApprovalWithdrawn, remoteRevocationConfirmed } = message
  const storage = readUsage(message.storage, replicaId, codec)
  const isDiscarded = storage.replica.lifecycle === 'discarded'
  // Summed in two parts, since bytes are bigints and counts are numbers, which can't be added to
  // each other.
  const isEmpty =
    storage.storedBytes + storage.reservedBytes === 0n && storage.objects + storage.trees + storage.activeUploads === 0
  ensureAnswer(externalEdits <= MAX_EXTERNAL_EDITS && retainedDrafts <= MAX_DRAFTS)
  // Without a store nothing can be stored in it. A store that is there may well be empty.
  ensureAnswer(casPresent || isEmpty)
  // Consent has to be withdrawn here before the other side can have confirmed it.
  ensureAnswer(!remoteRevocationConfirmed || localApprovalWithdrawn)
  // Drafts must be gone before a copy can be discarded. Edits may remain, but then the exit isn't
  // complete.
  ensureAnswer(!isDiscarded || (localApprovalWithdrawn && retainedDrafts === 0n))
  const disks = native && readDisks(native)
  // While `native` is missing the comparison with 0 fails, so nobody can call the exit complete
  // without having looked at the disks.
  const hasNoFiles = isEmpty && disks?.draftVolumes === 0 && disks.baseImages === 0
  const isLeft = isDiscarded && localApprovalWithdrawn && retainedDrafts === 0n && externalEdits === 0
  // The device's own word must match what its numbers say, in both directions: claiming the end
  // too early is refused, and so is denying it once everything is gone.
  ensureAnswer(complete === (isLeft && hasNoFiles))
  return Object.freeze({
    storage,
    casPresent,
    native: disks,
    retainedDrafts,
    externalEdits,
    localApprovalWithdrawn,
    remoteRevocationConfirmed,
    complete,
  })
}

export function readExternalEdit(
  message: LocalWorkspaceEdit | undefined,
  replicaId: string,
  codec: BindingCheck,
): LocalWorkspaceEdit {
  ensureAnswer(message)
  // The validator gets the binding's reader from here, and that reader refuses an edit that
  // belongs to another copy.
  return validateLocalWorkspaceEdit(message, (bytes) => {
    const { replica } = decodeLocalReplicaBinding(bytes, codec)
    ensureAnswer(replica.replicaId?.value === replicaId)
    return replica
  })
}

function readDisks(disks: ExecutionDisks): ExecutionDisks {
  // Picked one by one, so that the record holds these numbers and nothing else of the message.
  const { draftVolumes, draftBytes, baseImages, baseImageBytes, baseImagePins, baseImageReferences } = disks
  ensureAnswer(draftVolumes <= 4096 && draftBytes <= MAX_DISKS_BYTES)
  ensureAnswer(baseImages <= 256 && baseImageBytes <= MAX_DISKS_BYTES)
  ensureAnswer(baseImagePins <= 16_384 && baseImageReferences <= 64)
  ensureAnswer((draftVolumes === 0) === (draftBytes === 0n) && (baseImages === 0) === (baseImageBytes === 0n))
  // Pins and references point to images, so there can be none without an image.
  ensureAnswer(baseImages > 0 || baseImagePins + baseImageReferences === 0)
  return Object.freeze({ draftVolumes, draftBytes, baseImages, baseImageBytes, baseImagePins, baseImageReferences })
}

/** The numbers of the protocol begin with 1. */
function wordOf<Word>(words: readonly Word[], number: number): Word {
  // Lifecycle 3 gives index 2, "discarded". An unset 0 gives index -1, finds nothing and is
  // refused, like a number past the end.
  const word = words[number - 1]
  ensureAnswer(word !== undefined)
  return word
}

function isVersion({ workspaceId, headRevision, treeDigest }: WorkspaceSnapshot, expected: string | undefined) {
  // A missing digest has no length and fails here, too, as do 32 bytes that are all zero.
  const isDigest = treeDigest?.value.length === 32 && treeDigest.value.some((byte) => byte !== 0)
  return isDigest && headRevision > 0n && workspaceId?.value === expected
}
