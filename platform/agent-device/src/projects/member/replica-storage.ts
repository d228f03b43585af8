/*
 * Answers a page's `replicaStorage` action: finds the copy by consent and user, has it collected
 * if asked, and reports its usage.
 */
import { DeviceFailure } from '../../failure.ts'
import type { LocalCapability } from './local-project.ts'
import type { Replicas } from './replicas.ts'

/** How much a page's copy of a project takes, and how to have it cleaned up. */
export function createReplicaStorage(replicas: Replicas): LocalCapability {
  return {
    actions: {
      async replicaStorage({ projectHandle, consentId, operation }, page) {
        const { projectId, principalId } = page.project(projectHandle)
        const { id, project } = replicas.byConsent(consentId?.value ?? '', principalId)
        // The consent is named separately from the project, and a user can have copies of several
        // projects, so the two have to be compared before anything is collected.
        if (project !== projectId) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'The copy is of another project')
        if (operation.case === 'collect') await replicas.collect(id)
        // Read after collecting, which writes the phase reported below into the row.
        const { binding, collection } = replicas.find(id, principalId)
        const { bytes, reservedBytes, objects, trees, users } = replicas.usageOf(id)
        return {
          replicaStorageResult: {
            canonicalReplicaBinding: binding,
            storedBytes: BigInt(bytes),
            reservedBytes: BigInt(reservedBytes),
            objects,
            trees,
            activeUploads: users,
            collectionPhase: collection,
          },
        }
      },
    },
  }
}
