/*
 * Answers requests about the copies that the signed-in user has on this device. Actions on one
 * copy first find it by its id and the current user, so a copy of somebody else is reported as not
 * there. The answers are put together from the row, the usage of the contents and the folders that
 * are open for editing. Discarding goes through fixed steps: check the generation, check for open
 * folders, revoke the consent, remove the copy, and then describe what is left from a fresh row.
 */
import type { WorkspaceSnapshotSchema } from '@quillstead/agent-protocol/hosted_project'
import {
  LocalReplicaLifecycle as Lifecycle,
  type LocalReplicaExitStatusSchema,
  type LocalReplicaMaintenanceResponseSchema,
  type LocalReplicaSchema,
  type LocalReplicaUsageSchema,
} from '@quillstead/agent-protocol/local_replica_maintenance'
import { DeviceFailure } from '../../failure.ts'
import type { DeviceHandlers } from '../../handlers.ts'
import type { ReplicaRow } from '../../ledger/tables/shared-projects.ts'
import type { Consents } from './consents.ts'
import type { Fields } from './local-project.ts'
import { type Removed, type Replicas, snapshotOf } from './replicas.ts'
import type { WorkspaceEdits } from './workspace-edits.ts'

export interface ReplicaMaintenanceDependencies {
  replicas: Replicas
  consents: Pick<Consents, 'revoke'>
  edits: Pick<WorkspaceEdits, 'open' | 'find' | 'discard'>
  principal(): string
}

type Response = NonNullable<Fields<typeof LocalReplicaMaintenanceResponseSchema>['result']>

const REPLICA_PAGE = 32

/**
 * Lets users see and remove what shared projects have left here, also without a connection. The agent works on the home
 * alone, so there are no drafts of its own and no disks that it has worked on.
 */
export function createReplicaMaintenance(
  dependencies: ReplicaMaintenanceDependencies,
): Required<Pick<DeviceHandlers, 'replicaMaintenance'>> {
  const { replicas, consents, edits, principal } = dependencies

  // Asks for the user at each lookup, so a change of user counts from the next request on.
  const find = (id: { value: string } | undefined): ReplicaRow => replicas.find(id?.value ?? '', principal())

  function describe(replica: ReplicaRow): Fields<typeof LocalReplicaSchema> {
    const lifecycle = replicas.lifecycleOf(replica)
    return {
      canonicalReplicaBinding: replica.binding,
      generation: BigInt(replica.generation),
      lifecycle,
      available: availableOf(replica),
    }
  }

  // Undefined while no version is kept: before the first download has ended, and again after the
  // copy is discarded.
  function availableOf(replica: ReplicaRow): Fields<typeof WorkspaceSnapshotSchema> | undefined {
    const head = replicas.storeOf(replica.id).head()
    return head && snapshotOf(replica, head)
  }

  // `activeUploads` carries the number of current uses of the copy, whether they write or read.
  function usageOf(replica: ReplicaRow): Fields<typeof LocalReplicaUsageSchema> {
    const { bytes, reservedBytes, objects, trees, users } = replicas.usageOf(replica.id)
    return {
      replica: describe(replica),
      storedBytes: BigInt(bytes),
      reservedBytes: BigInt(reservedBytes),
      objects,
      trees,
      activeUploads: users,
    }
  }

  function exitStatus(replica: ReplicaRow): Fields<typeof LocalReplicaExitStatusSchema> {
    const storage = usageOf(replica)
    const externalEdits = edits.open(replica).length
    const lifecycle = replicas.lifecycleOf(replica)
    // The sizes are bigints, of which `0n` is falsy too. Trees needn't be asked about, because
    // `usageOf` gives none where there are no contents.
    const isEmpty = !storage.storedBytes && !storage.reservedBytes && !storage.objects && !storage.activeUploads
    // A consent that has merely run out counts as withdrawn as well. `complete` asks for more: the
    // copy must be discarded, with no folders and no contents left.
    const isWithdrawn = lifecycle !== Lifecycle.ACTIVE
    return {
      storage,
      casPresent: !isEmpty,
      native: {},
      externalEdits,
      localApprovalWithdrawn: isWithdrawn,
      // Nobody else has to agree.
      remoteRevocationConfirmed: isWithdrawn,
      complete: lifecycle === Lifecycle.DISCARDED && externalEdits === 0 && isEmpty,
    }
  }

  async function discard(replica: ReplicaRow, expectedGeneration: bigint): Promise<Removed> {
    // A user who saw generation 1 and asks for removal after a new consent has raised it to 2 gets
    // a conflict, and the renewed copy stays.
    if (BigInt(replica.generation) !== expectedGeneration) {
      throw new DeviceFailure('RUNTIME_CONFLICT', 'This copy has changed meanwhile')
    }
    if (edits.open(replica).length > 0) {
      throw new DeviceFailure('RUNTIME_PRECONDITION_FAILED', 'There are still folders in which its files are edited')
    }
    // Comes after both checks, so a refused request leaves the consent as it was.
    consents.revoke(replica.consent)
    return replicas.discard(replica.id)
  }

  async function answer({ case: name, value }: Action): Promise<Response> {
    switch (name) {
      case 'list': {
        // One row more than a page shows whether others follow. With 33 rows, 32 are sent and
        // `nextAfter` is the id of the 32nd; with exactly 32 there is no `nextAfter`.
        const rows = replicas.all(principal(), value.after?.value, REPLICA_PAGE + 1)
        const page = rows.slice(0, REPLICA_PAGE)
        const nextAfter = rows.length > page.length ? { value: page.at(-1)!.id } : undefined
        return { case: 'page', value: { replicas: page.map(describe), nextAfter } }
      }
      case 'status':
        return { case: 'status', value: usageOf(find(value)) }
      case 'collect': {
        const replica = find(value)
        // Removes nothing while the copy is in use, and the counts are then zero. The status is
        // read afterwards and shows what remains.
        const { bytes, objects, trees } = await replicas.collect(replica.id)
        const removed = { removedBytes: BigInt(bytes), removedObjects: objects, removedTrees: trees }
        return { case: 'collected', value: { status: usageOf(replica), ...removed } }
      }
      case 'drafts':
        return { case: 'drafts', value: { replica: describe(find(value.replicaId)) } }
      case 'draftStatus':
      case 'discardDraft':
        // Only for its failure: an unknown copy is reported as such before the missing draft is.
        find(value.replicaId)
        throw new DeviceFailure('RUNTIME_NOT_FOUND', 'There is no such draft on this device')
      case 'externalEdits':
        return { case: 'externalEdits', value: { entries: edits.open(find(value)) } }
      case 'externalEditStatus': {
        const edit = edits.find(find(value.replicaId), value.editId?.value ?? '')
        return { case: 'externalEditStatus', value: edit }
      }
      case 'discardExternalEdit': {
        const edit = await edits.discard(find(value.replicaId), value.editId?.value ?? '')
        return { case: 'discardedExternalEdit', value: edit }
      }
      case 'discardStatus':
        return { case: 'discardStatus', value: exitStatus(find(value)) }
      case 'discardReplica': {
        const { bytes } = await discard(find(value.replicaId), value.expectedGeneration)
        // The row is read again because discarding has changed its lifecycle and generation.
        // `find` still returns discarded copies, which this and a later `discardStatus` rely on.
        const status = exitStatus(find(value.replicaId))
        return { case: 'discardedReplica', value: { status, removedCasBytes: BigInt(bytes), more: !status.complete } }
      }
      default:
        throw new DeviceFailure('INVALID_REQUEST', 'The request asks for nothing')
    }
  }

  return {
    async replicaMaintenance({ action }) {
      return { result: await answer(action) }
    },
  }
}

/**
 * Taken from the handler's own parameter, so the cases above are checked against what the handler
 * can be given.
 */
type Action = Parameters<NonNullable<DeviceHandlers['replicaMaintenance']>>[0]['action']
