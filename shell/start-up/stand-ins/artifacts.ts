/*
 * Builds the two objects through which artifacts are handed over, with every operation on them
 * refusing under a named capability. The options are ignored, so no file is read and no program is
 * run.
 */
import { unavailable } from '@quillstead/native-device-host/errors'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import type { ArtifactMaterializer } from '../../commands/agent-runtime/routes/artifacts.ts'
import type { ChildProcesses, HostSystem } from '../../host/desktop-host.ts'

export type { ArtifactMaterializer }

export function createAgentRuntimeArtifactMaterializer(_options: {
  root: string
  workspaceFiles: Pick<ArtifactMaterializer, 'materialize'>
  shell: HostSystem
  listOpenMethods(filePath: string): Promise<readonly object[]>
  execFile: ChildProcesses['run']
}): ArtifactMaterializer {
  // One refusing function serves all five methods, so exporting fails under the same capability
  // text as opening.
  const opening = unavailable('Opening artifacts')
  return { materialize: opening, methods: opening, open: opening, reveal: opening, exportTo: opening }
}

export function createArtifactWorkspaceFiles(_options: {
  stateRoot: string
  standaloneRoot: string
  listWorkspaces(): Promise<readonly WorkspaceRecord[]>
}): Pick<ArtifactMaterializer, 'materialize'> {
  // Has a text of its own, which tells a failed delivery from a failed opening.
  return { materialize: unavailable('Delivering artifacts into workspaces') }
}
