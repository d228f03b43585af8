import { onScopeDispose, shallowRef, watch } from 'vue'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import type { HostedProjectReference } from '../hosted/cloud/project-reference.ts'

/** Where a shared project lives, and whose it is. */
export interface ProjectHome {
  deviceId: string
  tenantId: string
  workspaceId: string
  ownerPrincipalId: string
}

/** By the reference's binding. Null stands for one that can't be read. */
export type ProjectHomes = ReadonlyMap<string, ProjectHome | null>

/** Reads what references tell of homes. That takes the protocol, which is loaded when there is something to read. */
export function useProjectHomes(references: () => readonly HostedProjectReference[]) {
  const homes = shallowRef<ProjectHomes>(new Map())
  let reads = 0

  async function read(wanted: readonly HostedProjectReference[]): Promise<void> {
    const current = ++reads
    if (wanted.every(({ canonicalHomeBinding }) => homes.value.has(canonicalHomeBinding))) return
    const { readHomeBinding } = await import('../hosted/cloud/home-binding.ts')
    if (current !== reads) return
    homes.value = new Map(
      wanted.map((reference) => [reference.canonicalHomeBinding, homeOf(reference, readHomeBinding)]),
    )
  }

  watch(
    references,
    (wanted) => {
      read(wanted).catch((error: unknown) => getLogger('SharedProjects').warn('No home can be read', { error }))
    },
    { immediate: true },
  )
  onScopeDispose(() => void reads++)
  return homes
}

function homeOf(
  reference: HostedProjectReference,
  read: typeof import('../hosted/cloud/home-binding.ts').readHomeBinding,
): ProjectHome | null {
  try {
    const { scope } = read(reference).record
    return {
      deviceId: scope.home!.deviceId!.value,
      tenantId: scope.resourceTenantId!.value,
      workspaceId: scope.workspaceId!.value,
      ownerPrincipalId: scope.ownerPrincipalId!.value,
    }
  } catch {
    return null
  }
}
