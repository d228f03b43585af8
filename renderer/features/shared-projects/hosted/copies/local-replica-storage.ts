/*
 * Reports how much room this device's copies of one project take, or has them cleaned up, over one
 * shared request path. Each request names the project handle and a consent. The answer is strictly
 * decoded, matched to that consent and to the project's binding, and held to fixed limits before
 * the caller gets it.
 */
import { toBinary } from '@bufbuild/protobuf'
import { decodeStrict } from '@quillstead/agent-protocol/codec'
import {
  type LocalReplicaStorage as StorageRecord,
  LocalReplicaStorageSchema,
} from '@quillstead/agent-protocol/local_hosted_replica_storage'
import { MAX_PROJECT_CONTENT_BYTES } from '@quillstead/types/shared-project-limits'
import type { ExecuteHostedAction } from '../session/local-hosted-bridge.ts'
import { type BindingCheck, checkLocalReplicaBinding } from './local-replica-records.ts'
import { requireIdentifier } from '../require-identifier.ts'
import type { ReplicatedProject } from './workspace-edit-requests.ts'

export type { StorageRecord }

/** No copy of a project holds more, and neither does what is kept beside it. */
export const REPLICA_LIMITS = { objects: 200_000, trees: 8192, activeUploads: 16 }
const LAST_PHASE = 3

/** How much this device's copies of one project take, and how to have them cleaned up. */
export class LocalReplicaStorage {
  readonly #execute: ExecuteHostedAction
  readonly #project: ReplicatedProject
  readonly #codec: BindingCheck

  constructor(execute: ExecuteHostedAction, project: ReplicatedProject, codec: BindingCheck) {
    codec.validateWorkspaceHomeBinding(project.binding)
    requireIdentifier(project.projectHandle)
    this.#execute = execute
    this.#project = project
    this.#codec = codec
  }

  status(consentId: string): Promise<StorageRecord> {
    return this.#ask(consentId, 'status')
  }

  /** Removes what nothing refers to any more. */
  collect(consentId: string): Promise<StorageRecord> {
    return this.#ask(consentId, 'collect')
  }

  async #ask(consentId: string, kind: 'status' | 'collect'): Promise<StorageRecord> {
    const { projectHandle, binding, requireCurrent } = this.#project
    // Throws before anything is sent if the project is no longer current.
    requireCurrent()
    const value = {
      projectHandle,
      consentId: { value: requireIdentifier(consentId) },
      operation: { case: kind, value: {} },
    }
    const { replicaStorageResult } = await this.#execute({ case: 'replicaStorage', value })
    // The project may have stopped being current during the await, and its answer must not be used
    // then.
    requireCurrent()
    ensureStorage(replicaStorageResult)
    const record = decodeStrict(LocalReplicaStorageSchema, toBinary(LocalReplicaStorageSchema, replicaStorageResult))
    checkLocalReplicaBinding(record.canonicalReplicaBinding, consentId, binding, this.#codec)
    const { storedBytes, reservedBytes, objects, trees, activeUploads, collectionPhase } = record
    // Stored and reserved bytes share one limit, so each may be in range while the pair isn't: the
    // tests accept 40 GiB with 24 GiB reserved, and refuse 40 with 30.
    ensureStorage(storedBytes + reservedBytes <= MAX_PROJECT_CONTENT_BYTES)
    ensureStorage(objects <= REPLICA_LIMITS.objects && trees <= REPLICA_LIMITS.trees)
    ensureStorage(activeUploads <= REPLICA_LIMITS.activeUploads && collectionPhase <= LAST_PHASE)
    return record
  }
}

/**
 * Besides throwing, it narrows the type, so a missing result can't reach the decoding.
 */
function ensureStorage(condition: unknown): asserts condition {
  if (!condition) throw new Error('INVALID_LOCAL_REPLICA_STORAGE')
}
