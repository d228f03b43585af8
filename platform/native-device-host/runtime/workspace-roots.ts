export interface DeviceWorkspaceRoot {
  runtimeScopeId: string
  path: string
}

/** The folders that the device may work in, named by the id under which conversations refer to them. */
export function deviceWorkspaceRoots(
  workspaces: readonly { runtimeScopeId: string; path: string }[],
): readonly DeviceWorkspaceRoot[] {
  return workspaces.map(({ runtimeScopeId, path }) => ({ runtimeScopeId, path }))
}
