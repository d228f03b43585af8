import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { pickWorkspaceDirectory, registerDesktopWorkspace } from '../../workspace-files/desktop-workspace-client.ts'
import { hiddenWorkspacePaths } from '../../workspace-files/hidden-workspace-paths.ts'
import { rememberedWorkspace } from '../../workspace-files/remembered-workspace.ts'
import { ownWorkspaces } from './own-workspaces.ts'

/** Has the user choose a folder, in which their next task begins. Nothing when they change their mind. */
export async function addWorkspace(): Promise<WorkspaceRecord | undefined> {
  const path = await pickWorkspaceDirectory()
  if (!path) return undefined
  const workspace = await registerDesktopWorkspace({ path })
  hiddenWorkspacePaths.unhide(workspace.path)
  ownWorkspaces.add(workspace)
  rememberedWorkspace.remember(workspace)
  return workspace
}
