/*
 * Plays the device's side of maintenance in memory, behind a real client. A request is noted in
 * `asked`, changes the state if it discards something, is answered from that state, passes through
 * `tamper` and reaches the client as a message. Three private fields are the whole state, so the
 * answers to different questions agree with each other. The client checks these answers as it
 * would any others, which is why the numbers here have to fit its rules.
 */
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import {
  type LocalReplicaMaintenanceRequest,
  LocalReplicaMaintenanceResponseSchema,
} from '@quillstead/agent-protocol/local_replica_maintenance'
import { hostedProjectCodec } from '@quillstead/project-codec/codec'
import { digest, id, SAMPLE_SCOPE } from '@quillstead/project-codec/records.fixture'
import { sampleReplicaBinding } from '../hosted/copies/replica.fixture.ts'
import { ReplicaMaintenanceClient } from './replica-maintenance-client.ts'

type Answer = NonNullable<MessageInitShape<typeof LocalReplicaMaintenanceResponseSchema>['result']>
type Action = LocalReplicaMaintenanceRequest['action']

const MIB = 1024n * 1024n
export const REPLICA = id(11).value
const BASE = { workspaceId: SAMPLE_SCOPE.workspaceId, headRevision: 41n, treeDigest: digest(2) }

/** A device with one copy of a project, a draft of a task and an edit outside the application. For tests and pictures. */
export class SampleMaintenanceDevice {
  readonly asked: Action['case'][] = []
  /** Sees each answer first, and may fail instead. */
  tamper: (answer: Answer, action: Action) => Answer = (answer) => answer
  #hasDraft = true
  #hasEdit = true
  #lifecycle = 1

  readonly client = new ReplicaMaintenanceClient(async ({ action }) => {
    this.asked.push(action.case)
    // The state has changed before `tamper` is called. If that throws, a discard has happened
    // although its answer is lost.
    const result = this.tamper(this.#answer(action), action)
    return create(LocalReplicaMaintenanceResponseSchema, { result })
  }, hostedProjectCodec)

  #replica() {
    // Lifecycle 3 is read as discarded, and a discarded copy that still names a version is
    // refused.
    const available = this.#lifecycle === 3 ? undefined : BASE
    const canonicalReplicaBinding = sampleReplicaBinding()
    return { canonicalReplicaBinding, generation: 2n, lifecycle: this.#lifecycle, available }
  }

  #usage() {
    const replica = this.#replica()
    // Left out, the sizes and counts become zero in the message, as they must once `#exit` says
    // that the store is gone.
    if (this.#lifecycle === 3) return { replica }
    return { replica, storedBytes: 214n * MIB, reservedBytes: 16n * MIB, objects: 1840, trees: 12, activeUploads: 0 }
  }

  #draft() {
    const ids = { assignmentId: id(61), runId: id(62), attemptId: id(63) }
    // Disposition 1 is read as retained and 2 as discarded.
    return { ...ids, runAttemptEpoch: 1n, base: BASE, disposition: this.#hasDraft ? 1 : 2 }
  }

  #disk() {
    // Goes together with `physical`: 2 is a retained disk with 512 MiB, 1 an absent one, which
    // must reserve nothing.
    const reservedBytes = this.#hasDraft ? 512n * MIB : 0n
    return { replicaId: id(11), draft: this.#draft(), physical: this.#hasDraft ? 2 : 1, reservedBytes }
  }

  #edit() {
    const canonicalReplicaBinding = sampleReplicaBinding()
    // Phase 5 is the one the client takes as proof of a discarded edit.
    return { editId: id(20), phase: this.#hasEdit ? 2 : 5, canonicalReplicaBinding, baseline: BASE }
  }

  /**
   * Fits the client's rules after a removal only if the draft and the edit were discarded before,
   * since `complete` follows the lifecycle alone.
   */
  #exit() {
    const isGone = this.#lifecycle === 3
    return {
      storage: this.#usage(),
      casPresent: !isGone,
      native: {},
      retainedDrafts: this.#hasDraft ? 1n : 0n,
      externalEdits: this.#hasEdit ? 1 : 0,
      localApprovalWithdrawn: isGone,
      complete: isGone,
    }
  }

  #answer({ case: kind }: Action): Answer {
    // Comes before the switch, so that the answer to a discard already shows its result.
    if (kind === 'discardDraft') this.#hasDraft = false
    if (kind === 'discardExternalEdit') this.#hasEdit = false
    if (kind === 'discardReplica') this.#lifecycle = 3
    const sizes = { removedBytes: 96n * MIB, removedObjects: 310, removedTrees: 4, more: true }
    switch (kind) {
      case 'list':
        return { case: 'page', value: { replicas: [this.#replica()] } }
      case 'status':
        return { case: 'status', value: this.#usage() }
      case 'collect':
        return { case: 'collected', value: { status: this.#usage(), ...sizes } }
      case 'drafts':
        return { case: 'drafts', value: { replica: this.#replica(), drafts: [this.#draft()] } }
      case 'draftStatus':
        return { case: 'draftStatus', value: this.#disk() }
      case 'discardDraft': {
        const removed = { releasedReservedBytes: 512n * MIB, removedDiskBytes: 40n * MIB }
        return { case: 'discardedDraft', value: { status: this.#disk(), ...removed } }
      }
      case 'externalEdits':
        // A discarded edit leaves this list, but asking for its status still finds it, in phase 5.
        return { case: 'externalEdits', value: { entries: this.#hasEdit ? [this.#edit()] : [] } }
      case 'externalEditStatus':
        return { case: 'externalEditStatus', value: this.#edit() }
      case 'discardExternalEdit':
        return { case: 'discardedExternalEdit', value: this.#edit() }
      case 'discardReplica':
        return { case: 'discardedReplica', value: { status: this.#exit(), removedCasBytes: 214n * MIB } }
      default:
        return { case: 'discardStatus', value: this.#exit() }
    }
  }
}
