import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { ownWorkspaces } from '../../../agent-runtime/workspaces/own-workspaces.ts'
import { loadDesktopWorkspaces } from '../../../workspace-files/desktop-workspace-client.ts'
import { workspaceName } from '../../../workspace-files/workspace-name.ts'
import { readSharingStatus } from './read-sharing-status.ts'

export type SharedFolder = Pick<WorkspaceRecord, 'name' | 'runtimeScopeId'>

/** The folder of this device that is shared as that project. Its device knows, also when the service has forgotten it. */
export async function findSharedFolder(projectId: string): Promise<SharedFolder | undefined> {
  const folders = (await ownWorkspaces.of(await loadDesktopWorkspaces())).filter(({ runtimeScopeId }) => runtimeScopeId)
  const found = await Promise.all(
    folders.map(async (folder) => {
      // A folder of which nobody can tell isn't it.
      const status = await readSharingStatus(folder.runtimeScopeId).catch(() => undefined)
      const isIt = status?.projectId === projectId && status.phase === 'active'
      return isIt ? { name: workspaceName(folder), runtimeScopeId: folder.runtimeScopeId } : undefined
    }),
  )
  return found.find(Boolean)
}
