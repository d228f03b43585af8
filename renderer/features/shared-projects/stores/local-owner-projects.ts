/*
 * Joins project entries to local folders in two steps: the home of an entry gives an address key,
 * and the key finds the selection. The join has to be one to one in both directions, so a folder
 * that is absent from the result is either not shared or not clearly so.
 */
import type { ProjectDirectoryEntry } from '../hosted/cloud/collaboration-service-client.ts'
import { projectAddressKey } from '../hosted/cloud/project-reference.ts'
import type { ProjectAddress } from './project-addresses.ts'
import type { ProjectHomes } from './project-homes.ts'

/**
 * Which workspaces of this device are shared projects of the user, by the id of their selection. Where that isn't clear
 * without doubt, a workspace counts as its own.
 */
export function matchLocalOwnerProjects(
  entries: readonly ProjectDirectoryEntry[],
  homes: ProjectHomes,
  addresses: readonly ProjectAddress[],
): ReadonlyMap<string, ProjectDirectoryEntry> {
  // Groups keep two addresses with one key visible as a pair. A plain map would let the later one
  // replace the other and hide the doubt.
  const selections = Map.groupBy(
    addresses.filter(({ ref }) => ref.kind === 'local'),
    ({ ref }) => projectAddressKey(ref),
  )
  const owned = entries.flatMap((entry) => {
    const key = localKeyOf(entry, homes)
    const found = key === undefined ? undefined : selections.get(key)
    return found?.length === 1 ? [{ entry, selectionId: found[0]!.selectionId }] : []
  })
  // The other direction: two entries that lead to one selection rule each other out.
  const bySelection = Map.groupBy(owned, ({ selectionId }) => selectionId)
  return new Map(
    [...bySelection].flatMap(([id, [first, ...others]]) => (others.length === 0 ? [[id, first!.entry]] : [])),
  )
}

function localKeyOf({ ref, status, membership }: ProjectDirectoryEntry, homes: ProjectHomes): string | undefined {
  const home = ref && homes.get(ref.canonicalHomeBinding)
  const isOwner = membership.role === 'owner' && membership.canRead && membership.revokedAt === null
  // The role of owner isn't enough: the member also has to be the principal whom the home names as
  // its owner.
  if (!home || status === 'revoked' || !isOwner || home.ownerPrincipalId !== membership.principalId) return undefined
  const { tenantId, workspaceId, deviceId } = home
  return projectAddressKey({ kind: 'local', tenantId, workspaceId, deviceId })
}
