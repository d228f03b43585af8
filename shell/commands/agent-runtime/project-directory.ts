/*
 * Lists local workspaces as projects, sorted by id and at most fifty at a time. The ids are
 * checked before the workspaces are fetched, and the account is compared again afterwards. Invalid
 * or duplicate entries fail the whole listing instead of being left out.
 */
import type { ProductContext } from '@quillstead/native-device-host/runtime/background-device-runtime'
import type { LocalProject, LocalProjectDirectoryPage } from '@quillstead/types/desktop-commands/agent'
import { isRuntimeIdentifier } from '@quillstead/types/uuid'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'

const PAGE_SIZE = 50

/** The workspaces of this computer as projects of the signed-in account. No path leaves the shell. */
export async function localProjectDirectory({
  context,
  currentContext,
  listWorkspaces,
  after,
  workspaceId,
}: {
  context: ProductContext
  currentContext(): ProductContext
  listWorkspaces(): Promise<readonly WorkspaceRecord[]>
  after?: unknown
  workspaceId?: unknown
}): Promise<LocalProjectDirectoryPage> {
  const owner = ownerOf(context)
  // Only undefined means not given, so null goes on to the check and is refused.
  const wanted = [after, workspaceId].filter((id) => id !== undefined)
  if (![...owner, ...wanted].every(isRuntimeIdentifier)) throw unavailable()

  const workspaces = await listWorkspaces()
  // The account may change while the list is awaited, so the comparison has to come after it.
  if (ownerOf(currentContext()).join() !== owner.join()) throw new Error('PROJECT_DIRECTORY_IDENTITY_CHANGED')

  const projects = workspaces.map((workspace) => projectOf(workspace, context))
  // The id is also the paging position: with duplicates, the second could fall behind `after` and
  // be skipped.
  if (new Set(projects.map(({ ref }) => ref.workspaceId)).size !== projects.length) throw unavailable()
  const listed = projects
    .filter(({ ref }) => after === undefined || ref.workspaceId > String(after))
    .filter(({ ref }) => workspaceId === undefined || ref.workspaceId === workspaceId)
    .toSorted((one, other) => (one.ref.workspaceId < other.ref.workspaceId ? -1 : 1))
  const items = listed.slice(0, PAGE_SIZE)
  // With 51 left, this is the id of the 50th; with exactly 50 it is null, so no empty page
  // follows.
  return { items, nextAfter: listed.length > PAGE_SIZE ? (items.at(-1)?.ref.workspaceId ?? null) : null }
}

function ownerOf({ deviceId, actor }: ProductContext): string[] {
  return [actor.tenantId, actor.principalId, deviceId]
}

function projectOf(
  { id, name: ownName, runtimeScopeId }: WorkspaceRecord,
  { deviceId, actor: { tenantId } }: ProductContext,
): LocalProject {
  // Folders may have tabs and line breaks in their names, which pages don't take.
  const name = ownName?.replaceAll(/[\p{Cc}\p{Cs}]/gu, ' ')
  // Measured after the replacement, which keeps emoji whole: with the `u` flag only unpaired
  // surrogates match.
  const isNamed = typeof name === 'string' && name.trim() !== '' && name.length <= 300
  if (!isRuntimeIdentifier(runtimeScopeId) || !isNamed || !/^[A-Za-z0-9_-]{1,256}$/.test(id)) throw unavailable()
  return { ref: { kind: 'local', tenantId, workspaceId: runtimeScopeId, deviceId }, name, selectionId: id }
}

function unavailable(): Error {
  return new Error('PROJECT_DIRECTORY_UNAVAILABLE')
}
