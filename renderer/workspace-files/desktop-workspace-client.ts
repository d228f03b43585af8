import type { WorkspaceCatalogChange, WorkspaceFileNode, WorkspaceRecord } from '@quillstead/types/workspace-files'
import { askDesktop, listenDesktopEvent } from '../shell/bridge/desktop-bridge.ts'
import { openLocalPathInSystem } from '../shell/bridge/local-files.ts'

/** Every registered workspace, the default one first. */
export function loadDesktopWorkspaces(): Promise<WorkspaceRecord[]> {
  return askDesktop('quillstead_workspace_list')
}

export function loadDefaultWorkspace(): Promise<WorkspaceRecord> {
  return askDesktop('quillstead_workspace_default')
}

/**
 * The workspace of that id, else of that path, which is registered if need be, else the default one. An id that nobody
 * knows leads to the default one too.
 */
export function resolveDesktopWorkspace(wanted: {
  workspaceId?: string
  workspacePath?: string
}): Promise<WorkspaceRecord> {
  return askDesktop('quillstead_workspace_resolve', wanted)
}

/** A folder that is registered already keeps its record. */
export function registerDesktopWorkspace({ path }: { path: string }): Promise<WorkspaceRecord> {
  return askDesktop('quillstead_workspace_register', { path })
}

/** A folder that the user has moved or renamed keeps its record, and with it all that belongs to it. */
export function relocateDesktopWorkspace(moved: { workspaceId: string; path: string }): Promise<WorkspaceRecord> {
  return askDesktop('quillstead_workspace_relocate', moved)
}

/** Lets the user choose a folder. Null when nothing was chosen. */
export function pickWorkspaceDirectory(): Promise<string | null> {
  return askDesktop('workspace_dir_pick_directory')
}

export const desktopWorkspaceClient = {
  list: loadDesktopWorkspaces,
  default: loadDefaultWorkspace,
  resolve: resolveDesktopWorkspace,
  register: registerDesktopWorkspace,
  pickDirectory: pickWorkspaceDirectory,
}

/** Shows the folder in the system's file manager. */
export function openWorkspaceDirectory({ workspacePath }: { workspacePath: string }): Promise<void> {
  return openLocalPathInSystem(workspacePath, { workspaceRoot: workspacePath })
}

/** Answers how to stop. */
export function subscribeWorkspaceCatalog(onChange: (change: WorkspaceCatalogChange) => void): Promise<() => void> {
  return listenDesktopEvent('workspace-catalog-changed', ({ payload }) => onChange(payload as WorkspaceCatalogChange))
}

/** Tells about one file or folder. One that doesn't exist is marked as missing. */
export async function getWorkspaceFileNode(place: { workspacePath: string; path: string }): Promise<WorkspaceFileNode> {
  return (await askDesktop('workspace_get_file_node', place)).node
}
