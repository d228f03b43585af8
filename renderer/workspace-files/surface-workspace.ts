import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { resolveDesktopWorkspace } from './desktop-workspace-client.ts'

/** What a panel knows of its conversation's workspace. All three names must mean the same one. */
export interface SurfaceWorkspaceNames {
  readonly workspaceId?: string
  /** The runtime scope id. */
  readonly runtimeWorkspaceId?: string
  readonly workspacePath?: string
}

/** Panels of files and terminals go nowhere else. */
export async function resolveSurfaceWorkspace(
  panel: 'Files' | 'Terminal',
  { workspaceId, runtimeWorkspaceId, workspacePath }: SurfaceWorkspaceNames,
): Promise<WorkspaceRecord> {
  if (![workspaceId, runtimeWorkspaceId, workspacePath].every((name) => name?.trim())) {
    throw new Error(`${panel} Surface is missing its workspace authority`)
  }
  const resolved = await resolveDesktopWorkspace({ workspaceId, workspacePath })
  if (resolved.runtimeScopeId !== runtimeWorkspaceId) {
    throw new Error(`${panel} Surface workspace authority is inconsistent`)
  }
  return resolved
}
