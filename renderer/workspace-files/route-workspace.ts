import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import type { LocationQuery } from 'vue-router'
import { loadDefaultWorkspace, loadDesktopWorkspaces } from './desktop-workspace-client.ts'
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
    const named = await findWorkspace(workspaceId, workspacePath)
    return { ...context, workspace: named ?? (await loadDefaultWorkspace()), source: 'route' }
  }
  const last = readRememberedWorkspace()
  const remembered = last && (await findWorkspace(last.workspaceId, last.workspacePath))
  if (remembered) return { ...context, workspace: remembered, source: 'remembered-workspace' }
  return { ...context, workspace: await loadDefaultWorkspace(), source: 'default-workspace' }
}

/**
 * Looked up, not resolved: that would register a folder which the user has taken away, or which only an address has
 * named.
 */
async function findWorkspace(id: string | undefined, path: string | undefined): Promise<WorkspaceRecord | undefined> {
  const workspaces = await loadDesktopWorkspaces()
  const wanted = path && normalizeWorkspacePath(path)
  return (
    workspaces.find((workspace) => workspace.id === id) ??
    workspaces.find((workspace) => normalizeWorkspacePath(workspace.path) === wanted)
  )
}

/** A key that is repeated counts with its first value. */
function firstText(value: LocationQuery[string] | undefined): string | undefined {
  return [value].flat()[0]?.trim() || undefined
}
