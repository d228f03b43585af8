import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import type { LocationQuery } from 'vue-router'
import { loadDefaultWorkspace, loadDesktopWorkspaces, resolveDesktopWorkspace } from './desktop-workspace-client.ts'
import { normalizeWorkspacePath } from './hidden-workspace-paths.ts'
import { readRememberedWorkspace } from './remembered-workspace.ts'

export interface RouteWorkspaceContext {
  /** The conversation that the route names. */
  sessionId?: string
  workspace: WorkspaceRecord
  /** Why it is this workspace. */
  source: 'route' | 'remembered-workspace' | 'default-workspace'
}

/** Finds the workspace in which something new begins. */
export async function resolveRouteWorkspaceContext({
  routeQuery = {},
}: { routeQuery?: LocationQuery } = {}): Promise<RouteWorkspaceContext> {
  const read = (...names: string[]) => names.map((name) => firstText(routeQuery[name])).find(Boolean)
  const sessionId = read('session_id', 'sessionId')
  const context = sessionId ? { sessionId } : {}

  const workspaceId = read('workspace_id', 'workspaceId')
  const workspacePath = read('workspace_path', 'workspacePath')
  if (workspaceId || workspacePath) {
    return { ...context, workspace: await resolveDesktopWorkspace({ workspaceId, workspacePath }), source: 'route' }
  }
  const remembered = await findRememberedWorkspace()
  if (remembered) return { ...context, workspace: remembered, source: 'remembered-workspace' }
  return { ...context, workspace: await loadDefaultWorkspace(), source: 'default-workspace' }
}

/** Looked up, not resolved: that would register a folder again which the user has taken away. */
async function findRememberedWorkspace(): Promise<WorkspaceRecord | undefined> {
  const remembered = readRememberedWorkspace()
  if (!remembered) return undefined
  const workspaces = await loadDesktopWorkspaces()
  const rememberedPath = normalizeWorkspacePath(remembered.workspacePath)
  return (
    workspaces.find(({ id }) => id === remembered.workspaceId) ??
    workspaces.find(({ path }) => normalizeWorkspacePath(path) === rememberedPath)
  )
}

/** A key that is repeated counts with its first value. */
function firstText(value: LocationQuery[string] | undefined): string | undefined {
  return [value].flat()[0]?.trim() || undefined
}
