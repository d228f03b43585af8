/*
 * Asks the device about its copies of shared projects and refuses any answer that breaks the
 * rules. A public method checks the identifiers it was given, hands the action to `#ask`, and
 * turns the result into a plain record with the readers of replica-records. `#ask` holds the state
 * all of them share: whether the client is closed and whether a question is pending. What a reader
 * can't know, such as the order of a page or what a discard must have achieved, is checked here.
 */
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { decodeStrict } from '@quillstead/agent-protocol/codec'
import {
  type LocalReplicaMaintenanceRequest,
  LocalReplicaMaintenanceRequestSchema,
  type LocalReplicaMaintenanceResponse,
  LocalReplicaMaintenanceResponseSchema,
} from '@quillstead/agent-protocol/local_replica_maintenance'
import type { BindingCheck } from '../hosted/copies/local-replica-records.ts'
import { REPLICA_LIMITS } from '../hosted/copies/local-replica-storage.ts'
import { requireIdentifier } from '../hosted/require-identifier.ts'
import {
  type DraftDiskStatus,
  ensureAnswer,
  type LocalDraft,
  type LocalReplica,
  type LocalWorkspaceEdit,
  MAX_CACHE_BYTES,
  MAX_DISKS_BYTES,
  MAX_EXTERNAL_EDITS,
  MAX_WORK_DISK_BYTES,
  readDraft,
  readDraftStatus,
  readExitStatus,
  readExternalEdit,
  readReplica,
  readUsage,
  type ReplicaExitStatus,
  type ReplicaStorageUsage,
} from './replica-records.ts'

export type MaintenanceTransport = (request: LocalReplicaMaintenanceRequest) => Promise<LocalReplicaMaintenanceResponse>

export interface ReplicaPage {
  readonly replicas: readonly LocalReplica[]
  readonly nextAfter?: string
}

export interface DraftPage {
  readonly replica: LocalReplica
  readonly drafts: readonly LocalDraft[]
  readonly nextAfter?: string
}

export interface CollectedReplica {
  readonly status: ReplicaStorageUsage
  readonly removedBytes: bigint
  readonly removedObjects: number
  readonly removedTrees: number
  readonly more: boolean
}

export interface DiscardedDraft {
  readonly status: DraftDiskStatus
  readonly releasedReservedBytes: bigint
  readonly removedDiskBytes: bigint
}

export interface DiscardedReplica {
  readonly status: ReplicaExitStatus
  readonly removedCasBytes: bigint
  readonly removedImageBytes: bigint
  readonly more: boolean
}

type Action = NonNullable<MessageInitShape<typeof LocalReplicaMaintenanceRequestSchema>['action']>
/**
 * Maps the name of each result to the type of its value. The unset result has no name and drops
 * out.
 */
type Results = {
  [Result in LocalReplicaMaintenanceResponse['result'] as NonNullable<Result['case']>]: Result['value']
}

/**
 * 256 KiB, measured on the encoded answer.
 */
const MAX_ANSWER_BYTES = 256 * 1024
const PAGE = 32
const DISCARDED_EDIT = 5

/** Inspects and cleans up what shared projects have left on this device. One question at a time. */
export class ReplicaMaintenanceClient {
  readonly #send: MaintenanceTransport
  readonly #codec: BindingCheck
  #isClosed = false
  #isPending = false

  constructor(send: MaintenanceTransport, codec: BindingCheck) {
    this.#send = send
    this.#codec = codec
  }

  async list(after: string | undefined, signal?: AbortSignal): Promise<ReplicaPage> {
    // Identifiers are checked while the action is built, so a bad one fails before the device
    // hears of it.
    const action = { case: 'list' as const, value: { after: optionalId(after) } }
    const page = await this.#ask(action, 'page', signal)
    ensureAnswer(page.replicas.length <= PAGE)
    const replicas = page.replicas.map((replica) => readReplica(replica, this.#codec))
    const ids = replicas.map(({ replicaId }) => replicaId)
    ensureRising(ids, after)
    const nextAfter = page.nextAfter && requireIdentifier(page.nextAfter.value)
    // The next page has to begin beyond this one, or paging could go round in circles. The cursor
    // may lie past the last copy listed, and an empty page may have one as long as it is greater
    // than `after`.
    ensureAnswer(nextAfter === undefined || (nextAfter > (after ?? '') && nextAfter >= (ids.at(-1) ?? '')))
    return Object.freeze({ replicas, nextAfter })
  }

  async status(replicaId: string, signal?: AbortSignal): Promise<ReplicaStorageUsage> {
    const usage = await this.#ask({ case: 'status', value: idOf(replicaId) }, 'status', signal)
    return readUsage(usage, replicaId, this.#codec)
  }

  /** Removes what nothing refers to any more. */
  async collect(replicaId: string, signal?: AbortSignal): Promise<CollectedReplica> {
    const collected = await this.#ask({ case: 'collect', value: idOf(replicaId) }, 'collected', signal)
    const { removedBytes, removedObjects, removedTrees, more } = collected
    // The usage is the one after the removal, while the removed amounts stand beside it and have
    // limits of their own.
    const status = readUsage(collected.status, replicaId, this.#codec)
    ensureAnswer(removedBytes <= MAX_CACHE_BYTES && removedObjects <= REPLICA_LIMITS.objects)
    ensureAnswer(removedTrees <= REPLICA_LIMITS.trees)
    return Object.freeze({ status, removedBytes, removedObjects, removedTrees, more })
  }

  async drafts(replicaId: string, after: string | undefined, signal?: AbortSignal): Promise<DraftPage> {
    const value = { replicaId: idOf(replicaId), after: optionalId(after) }
    const page = await this.#ask({ case: 'drafts', value }, 'drafts', signal)
    ensureAnswer(page.drafts.length <= PAGE)
    const replica = readReplica(page.replica, this.#codec)
    ensureAnswer(replica.replicaId === replicaId)
    const drafts = page.drafts.map(readDraft)
    // A draft names its workspace only through its base version, so this is where it is tied to
    // the copy it was listed for.
    ensureAnswer(drafts.every(({ workspaceId }) => workspaceId === replica.workspaceId))
    const ids = drafts.map(({ assignmentId }) => assignmentId)
    ensureRising(ids, after)
    const nextAfter = page.nextAfter?.value
    // Stricter than in `list`: only a full page of 32 can have a next one, and the cursor is
    // exactly its last draft. A single draft with a cursor is refused, even if the cursor names
    // that draft.
    ensureAnswer(nextAfter === undefined || (drafts.length === PAGE && nextAfter === ids.at(-1)))
    return Object.freeze({ replica, drafts, nextAfter })
  }

  async draftStatus(replicaId: string, assignmentId: string, signal?: AbortSignal): Promise<DraftDiskStatus> {
    const value = { replicaId: idOf(replicaId), assignmentId: idOf(assignmentId) }
    const status = await this.#ask({ case: 'draftStatus', value }, 'draftStatus', signal)
    return readDraftStatus(status, replicaId, assignmentId)
  }

  async discardDraft(replicaId: string, assignmentId: string, signal?: AbortSignal): Promise<DiscardedDraft> {
    const value = { replicaId: idOf(replicaId), assignmentId: idOf(assignmentId) }
    const discarded = await this.#ask({ case: 'discardDraft', value }, 'discardedDraft', signal)
    const { releasedReservedBytes, removedDiskBytes } = discarded
    const status = readDraftStatus(discarded.status, replicaId, assignmentId)
    // An answer alone doesn't prove the removal; the draft and its disk must both be reported as
    // gone. An absent disk also reserves nothing, which `readDraftStatus` has checked.
    ensureAnswer(status.draft.disposition === 'discarded' && status.physical === 'absent')
    // A disk can't have filled more than was reserved for it: 40 MiB removed out of 512 MiB
    // released is fine, the reverse is not.
    ensureAnswer(releasedReservedBytes <= MAX_WORK_DISK_BYTES && removedDiskBytes <= releasedReservedBytes)
    return Object.freeze({ status, releasedReservedBytes, removedDiskBytes })
  }

  async externalEdits(replicaId: string, signal?: AbortSignal): Promise<readonly LocalWorkspaceEdit[]> {
    const { entries } = await this.#ask({ case: 'externalEdits', value: idOf(replicaId) }, 'externalEdits', signal)
    ensureAnswer(entries.length <= MAX_EXTERNAL_EDITS)
    const edits = entries.map((edit) => readExternalEdit(edit, replicaId, this.#codec))
    // Edits come without a promised order, so duplicates are found by counting the different
    // identifiers.
    ensureAnswer(new Set(edits.map(({ editId }) => editId?.value)).size === edits.length)
    return Object.freeze(edits)
  }

  async externalEditStatus(replicaId: string, editId: string, signal?: AbortSignal): Promise<LocalWorkspaceEdit> {
    const value = { replicaId: idOf(replicaId), editId: idOf(editId) }
    const status = await this.#ask({ case: 'externalEditStatus', value }, 'externalEditStatus', signal)
    const edit = readExternalEdit(status, replicaId, this.#codec)
    ensureAnswer(edit.editId?.value === editId)
    return edit
  }

  async discardExternalEdit(replicaId: string, editId: string, signal?: AbortSignal): Promise<LocalWorkspaceEdit> {
    const value = { replicaId: idOf(replicaId), editId: idOf(editId) }
    const discarded = await this.#ask({ case: 'discardExternalEdit', value }, 'discardedExternalEdit', signal)
    const edit = readExternalEdit(discarded, replicaId, this.#codec)
    // The edit that comes back must be the one asked for and have reached its final phase; any
    // other phase counts as a failed discard.
    ensureAnswer(edit.editId?.value === editId && edit.phase === DISCARDED_EDIT)
    return edit
  }

  async discardStatus(replicaId: string, signal?: AbortSignal): Promise<ReplicaExitStatus> {
    const status = await this.#ask({ case: 'discardStatus', value: idOf(replicaId) }, 'discardStatus', signal)
    return readExitStatus(status, replicaId, this.#codec)
  }

  /** Withdraws the consent under which the copy exists, and removes its files. */
  async discardReplica(replicaId: string, expectedGeneration: bigint, signal?: AbortSignal): Promise<DiscardedReplica> {
    const value = { replicaId: idOf(replicaId), expectedGeneration }
    const discarded = await this.#ask({ case: 'discardReplica', value }, 'discardedReplica', signal)
    const { removedCasBytes, removedImageBytes, more } = discarded
    const status = readExitStatus(discarded.status, replicaId, this.#codec)
    const { lifecycle, generation } = status.storage.replica
    ensureAnswer(removedCasBytes <= MAX_CACHE_BYTES && removedImageBytes <= MAX_DISKS_BYTES)
    // The copy counts as discarded even while files remain, and then `more` is true and `complete`
    // false; the two must differ. A generation below the expected one means that the answer is
    // about an older state of the copy.
    ensureAnswer(lifecycle === 'discarded' && generation >= expectedGeneration && more !== status.complete)
    return Object.freeze({ status, removedCasBytes, removedImageBytes, more })
  }

  /**
   * Doesn't stop a question under way. Its answer is dropped when it arrives, though the device
   * may have carried it out.
   */
  close(): void {
    this.#isClosed = true
  }

  async #ask<Case extends keyof Results>(
    action: Action,
    expected: Case,
    signal: AbortSignal | undefined,
  ): Promise<Results[Case]> {
    this.#ensureWanted(signal)
    // Refuses instead of queueing. It stands outside the `try`, because the `finally` would
    // otherwise clear the flag of the question still pending.
    if (this.#isPending) throw new Error('LOCAL_REPLICA_MAINTENANCE_BUSY')
    this.#isPending = true
    try {
      const response = await this.#send(create(LocalReplicaMaintenanceRequestSchema, { action }))
      // Asked again, as the client may have been closed or the signal aborted during the wait. The
      // transport isn't given the signal.
      this.#ensureWanted(signal)
      // Encoded and strictly decoded again, so that the size is known and the value comes from the
      // decoded message, not from the object the transport handed over.
      const bytes = toBinary(LocalReplicaMaintenanceResponseSchema, response)
      ensureAnswer(bytes.length <= MAX_ANSWER_BYTES)
      const { case: kind, value } = decodeStrict(LocalReplicaMaintenanceResponseSchema, bytes).result
      ensureAnswer(kind === expected)
      // Holds because the kind was compared with `expected` just before.
      return value as Results[Case]
    } finally {
      this.#isPending = false
    }
  }

  #ensureWanted(signal: AbortSignal | undefined): void {
    // An abort comes first and throws its own reason, even if the client is closed as well.
    signal?.throwIfAborted()
    if (this.#isClosed) throw new Error('LOCAL_REPLICA_MAINTENANCE_CLOSED')
  }
}

function idOf(id: string): { value: string } {
  return { value: requireIdentifier(id) }
}

function optionalId(id: string | undefined): { value: string } | undefined {
  return id === undefined ? undefined : idOf(id)
}

/**
 * Each identifier must be greater than the one before, the first greater than `after`. After "b",
 * the page "c", "d" passes, while "b", "c" and "c", "c" are refused. An empty page passes.
 */
function ensureRising(ids: readonly string[], after = ''): void {
  ensureAnswer(ids.every((id, index) => id > (ids[index - 1] ?? after)))
}
