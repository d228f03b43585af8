import { unavailable } from '@quillstead/native-device-host/errors'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import type { ChildProcesses, HostSystem } from '../../host/desktop-host.ts'

export interface ArtifactMaterializer {
  materialize(request: object): Promise<object>
}

export function createAgentRuntimeArtifactMaterializer(_options: {
  root: string
  workspaceFiles: ArtifactMaterializer
  shell: HostSystem
  listOpenMethods(filePath: string): Promise<readonly object[]>
  execFile: ChildProcesses['run']
}): ArtifactMaterializer {
  return { materialize: unavailable('Opening artifacts') }
}

export function createArtifactWorkspaceFiles(_options: {
  stateRoot: string
  standaloneRoot: string
  listWorkspaces(): Promise<readonly WorkspaceRecord[]>
}): ArtifactMaterializer {
  return { materialize: unavailable('Delivering artifacts into workspaces') }
}
